// segment_loader.h
// Loads a compiled-in segment into one side of a code page: a mapping point by point, a rule
// through conversion_rules.h, a build list by loading its entries in their order.
//
// Results are 0 or the first error. The mode is that of the side being built. The caller rolls a
// failed load back.
#pragma once

#include "codepages/table_load.h"

enum class SegmentClass { kTop, kOrdinary, kControlCodes };

// RSCPENOCONV for a name that the directory lacks. Every level of lists spends one of depth.
u32 rscpdlgs__get_segment_recursively(TableLoad& load, std::string_view name,
                                      SegmentClass segment_class, EntryMode mode, i32 depth);

u32 rscpdlms__enter_mapping_segment(TableLoad& load, const Segment& segment, EntryMode mode);

u32 report_missing_segment(std::string_view name);
u32 report_depth_spent(const TableLoad& load);
