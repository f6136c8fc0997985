#include "codepages/loading/code_page_loader.h"

#include <algorithm>

#include "codepages/cache/converter_cache.h"
#include "codepages/host_hooks.h"
#include "codepages/loading/code_page_files.h"
#include "codepages/loading/segment_loader.h"

namespace {

constexpr const VEM_UC* kModule = u"rscpdl";

// How each variant comes about: from which other one, and what it adds.
struct Recipe {
  u32 source;
  u32 mask;
};
constexpr Recipe kRecipes[4] = {{0, kOnlyOrdinarySegments | kOnlyUnicodeCharacters},
                                {0, kOnlyControlSegments | kOnlyUnicodeCharacters},
                                {0, kOnlyOrdinarySegments | kOnlyOwnCharacters},
                                {2, kOnlyControlSegments}};

u32 kind_of(bool output, u32 variant) { return table_kind(output, variant & 1, variant & 2); }

u32 root_of(const TableLoad& load) REQUIRES(converter_cache_lock) {
  if (!load.is_output()) return t1_number_of(load.input);
  return static_cast<u32>(reinterpret_cast<u8*>(load.output) - rscpgcb_get_ccc_buffer()->at(0));
}

// The slot is set only when its tables are complete.
u32 fill_and_keep(TableLoad& load) REQUIRES(converter_cache_lock) {
  if (const u32 result = load_page(load, kKeepFirst, kInclusionDepth)) {
    rscpcar__cache_alloc_rollback(true, u"overflow while loading control codes");
    return result;
  }
  u16 t1s, t3s;
  rscpcsr__counts_since_rollback_point(&t1s, nullptr, &t3s);
  load.row->slot(load.kind) = {root_of(load), load.characters, load.is_output() ? t3s : t1s};
  return 0;
}

u32 load_plain_variant(CatalogueRow* row, bool output) REQUIRES(converter_cache_lock) {
  TableLoad load{kind_of(output, 0), row, nullptr, nullptr, kRecipes[0].mask, kChangeInPlace};
  if (const u32 result = rscpnts__new_table_set(load.kind, &load.input, &load.output, kTolerateAll))
    return result;
  return fill_and_keep(load);
}

u32 derive_variant(CatalogueRow* row, bool output, u32 from, u32 to, u32 mask)
    REQUIRES(converter_cache_lock) {
  const TableSlot source = row->slot(kind_of(output, from));
  take_save_point();
  const TableMarks marks;
  const u32 root = output ? rscpct2__copy_t2(source.table) : rscpct1__copy_t1(source.table);
  if (root == 0) return report_image_full(kModule, 52);

  TableLoad load{kind_of(output, to), row, nullptr, nullptr, mask, kCopyOnWrite, source.characters};
  if (output) {
    load.output = rscpgcb_get_ccc_buffer()->t2(root);
  } else {
    load.input = rscpgcb_get_ccc_buffer()->t1(root);
    rscpmls__set_mark(static_cast<u16>(root));
  }
  return fill_and_keep(load);
}

u32 load_variant(CatalogueRow* row, bool output, u32 variant) REQUIRES(converter_cache_lock) {
  if (row->slot(kind_of(output, variant)).table != 0) return 0;
  if (variant == 0) return load_plain_variant(row, output);
  const auto [source, mask] = kRecipes[variant];
  if (const u32 result = load_variant(row, output, source)) return result;
  return output ? rscpdloc__load_output_ctrl_codes(row, source, variant, mask)
                : rscpdlic__load_input_ctrl_codes(row, source, variant, mask);
}

u32 report_source(const TableLoad& load, i32 location, const VEM_UC* text) {
  return report_fault(kModule, kTolerateAll,
                      {RSCPEINTERN, location, u"CPF", text, load.row->name()});
}

}  // namespace

u32 rscplcc__load_control_codes(u32 kind, CatalogueRow* row) {
  TracedCall trace(u"rscplcc__load_control_codes");
  const u32 result = load_variant(row, (kind & kOutputSide) != 0, variant_of(kind));
  if (result != RSCPETOOLONG) return trace.leave(result);
  CacheImage& image = *rscpgcb_get_ccc_buffer();
  image.was_overflow = 1;
  rscpepr_error_propagate();
  return trace.leave(
      report_fault(kModule, kTolerateAll,
                   {RSCPETOOLONG, 53, u"F1A", u"T1+T3 overlap with T2 after loading code page",
                    FaultText(u"cachesize&%ld&?&", image.length)}));
}

u32 rscpdlic__load_input_ctrl_codes(CatalogueRow* row, u32 from, u32 to, u32 mask) {
  return derive_variant(row, false, from, to, mask);
}

u32 rscpdloc__load_output_ctrl_codes(CatalogueRow* row, u32 from, u32 to, u32 mask) {
  return derive_variant(row, true, from, to, mask);
}

u32 load_page(TableLoad& load, EntryMode mode, i32 depth) {
  if (depth <= 1) return report_depth_spent(load);
  const VEM_UC source = load.row->source_of_code_page;
  if (source == u'0' || source == u'1' || source == u'3' || source == u'4') {
    report_source(load, source <= u'1' ? 21 : 23,
                  u"cp shall be read from DB, but no DB interface compiled");
  } else if (source != u' ' && source != u'2') {
    return report_source(load, 34, u"cp shall be read, but no source available");
  }
  const u32 result = load_compiled_in_page(load, mode, depth - 1);
  return result == RSCPENOOBJ ? load_page_file(load, mode) : result;
}

u32 load_compiled_in_page(TableLoad& load, EntryMode mode, i32 depth) {
  rscptd_thread_data()->loader_mark = true;
  if (load.row->segid[0] == u' ') {
    return report_fault(
        kModule, kTolerateAll,
        {RSCPEINTERN, 27, u"CPQ", u"code page is empty", load.row->name(), u"&no segid&"});
  }
  char top[kSegmentNameLength];
  std::ranges::copy(load.row->segid, top);
  const std::string_view name(top, kSegmentNameLength);
  if (load.find_segment(name) == nullptr) return RSCPENOOBJ;
  return load_segment(load, name, SegmentClass::kTop, mode, depth);
}
