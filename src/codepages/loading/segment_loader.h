// segment_loader.h
// Loads a compiled-in segment into one side of a code page: a mapping point by point, a rule
// through conversion_rules.h, a build list by loading its entries in their order.
//
// Results are 0 or the first error. The mode is that of the side being built. The caller rolls a
// failed load back.
#pragma once

#include "codepages/loading/table_load.h"

enum class SegmentClass { kTop = 0, kOrdinary = 1, kControlCodes = 2 };

// RSCPENOCONV for a name that the directory lacks. Every level of lists spends one of depth.
u32 load_segment(TableLoad& load, std::string_view name, SegmentClass segment_class, EntryMode mode,
                 i32 depth) REQUIRES(converter_cache_lock);

u32 load_mapping(TableLoad& load, const Segment& segment, EntryMode mode)
    REQUIRES(converter_cache_lock);

inline i32 rscpdlc2__compare_build_order(const BuildEntry* a, const BuildEntry* b) {
  return a->order - b->order;
}
// Of two rows of a database table, by their units 10 and 11.
inline i32 rscpdlc1__compare_keys(const VEM_UC* a, const VEM_UC* b) {
  return a[10] != b[10] ? a[10] - b[10] : a[11] - b[11];
}

u32 report_missing_segment(std::string_view name);
u32 report_depth_spent(const TableLoad& load);
