// Invalidation and reorganisation of the converter cache; declared in converter_cache.h.

#include <algorithm>
#include <cstdio>

#include "codepages/cache/cache_layout.h"
#include "codepages/cache/cache_parameters.h"
#include "codepages/cache/cache_report.h"
#include "codepages/cache/converter_cache.h"
#include "codepages/converter_errors.h"
#include "codepages/host_hooks.h"
#include "text/fields.h"
#include "text/formatted_text.h"

namespace {

constexpr const VEM_UC* kModule = u"rscpmc";

constexpr const VEM_UC* kDatabaseTables[] = {
    u"TCP00", u"TCP01", u"TCP02", u"TCP03",     u"TCP07",  u"TCP09",   u"TCP0C",   u"TCP0D",
    u"TCPDB", u"TCP0F", u"TCP0I", u"TCPSBUILD", u"TCPSEG", u"TCPSPTL", u"TCPSPTS", u"TCPSRULE"};

constinit u32 seen_dictionary_generation = 0;
constinit std::atomic<u32> calls_under_way = 0;

std::u16string_view text_of(const VEM_UC* text, i32 length) {
  if (text == nullptr) return {};
  return length < 0 ? std::u16string_view(text) : std::u16string_view(text, length);
}

bool cache_is_usable() {
  return cache_state() == kCacheInitialised || cache_state() == kCacheWrongVersion;
}

// Nothing is wrong with a cache that has not been started.
u32 refuse_unusable_cache(u32 mask) {
  if (cache_state() == kCacheFresh) return 0;
  return report_fault(
      kModule, mask,
      {RSCPEINTERN, 40, u"F44", u"CCC in illegal state", FaultText(u"%d&", cache_state())});
}

void invalidate(std::u16string_view reason, std::u16string_view default_reason)
    REQUIRES(converter_cache_lock) {
  CacheImage& image = *rscpgcb_get_ccc_buffer();
  if (reason.empty()) reason = default_reason;
  rscpMemToField(image.reorg_reason, std::size(image.reorg_reason), reason.data(),
                 static_cast<i32>(reason.size()));
  // In this order, or a reader could take the old tables for those of the new version.
  image.reorg_done = 0;
  ++image.reorg_version;
}

void announce_reorganisation(const CacheImage& old) {
  if (switch_parameter(u"rscp/ccc/dump")) {
    std::fputs("rscpmc:rscpnr__need_reorg()\n      : Last state before reorganizing:\n", stderr);
    rscpcs_cache_status(0xFFFF, [](const VEM_UC* line, i32 length) {
      fprintfU16(stderr, u"%*.*s\r\n", length, length, line);
    });
  }
  constexpr int kReasonLength = std::extent_v<decltype(old.reorg_reason)>;
  log_image(u"E14", old.length, {old.reorg_reason, kReasonLength});
  write_line(rscpgtw_get_text_writer(2), u"CCC cache with %ld bytes reorganizing because of %.*s.",
             old.length, kReasonLength, old.reorg_reason);
}

struct Measures {
  u32 size;
  u32 cache07_size;
  u32 max_vem_code;
};

Measures measures_of(const CacheImage& old) {
  const bool stated = old.cache07_size != 0 && old.cache07_size < old.length / 2;
  return {old.length, stated ? old.cache07_size : old.length - old.end_t2, old.max_vem_code};
}

bool header_is_sound(const CacheImage& old) {
  return cache_sizes_usable(old.length, measures_of(old).cache07_size) &&
         vemcode_max_usable(old.max_vem_code) && uchar_max_usable(old.max_enhanced_uchar) &&
         std::u16string_view(old.eye_catcher, 11) == kCacheEyeCatcher &&
         old.layout_version != kLayoutHalfCooked && old.layout_version != kLayoutThreeQuarterCooked;
}

// What is believed even of a damaged header.
void inherit_essentials(CacheImage& image, const CacheImage& old) {
  image.noof_reorgs = old.noof_reorgs + 1;
  for (int table = 0; table < kCatalogueTableCount; ++table)
    image.records_read[table] += old.records_read[table];
  image.trace_languages = old.trace_languages.load();
  image.trace_conversions = old.trace_conversions.load();
}

void inherit_history_and_settings(CacheImage& image, const CacheImage& old) {
  image.mark = old.mark;
  image.max_vem_code = old.max_vem_code;
  image.max_enhanced_uchar = old.max_enhanced_uchar;
  std::ranges::copy(old.createdate, image.createdate);
  image.reorg_version = old.reorg_version.load();
  image.dd_reorg_version = old.dd_reorg_version;
  image.dd_reorg_done = old.dd_reorg_done;
  image.attaches = old.attaches;
  image.lookups = old.lookups;
  image.bytes_in = old.bytes_in;
  image.bytes_out = old.bytes_out;
  image.fill_space = old.fill_space.load();
  image.fill_bytes = old.fill_bytes.load();
  image.trunc_bytes = old.trunc_bytes.load();
  image.mbc_in_sbcs = old.mbc_in_sbcs.load();
  image.mbc_copy = old.mbc_copy.load();
  image.intu = old.next_intu != 0 ? old.next_intu : old.intu;
  image.verbose = old.verbose.load();
  image.err_trace = old.err_trace.load();
}

// Above any version that the damaged header may have handed out.
u32 version_after_damage(const CacheImage& old) {
  constexpr u32 kIncredible = 1'000'000;
  const u32 version = old.reorg_version;
  return 1 + std::max({1u, version < kIncredible ? version : 0,
                       old.noof_reorgs < kIncredible ? old.noof_reorgs : 0});
}

u32 give_cache_up(u32 result) {
  converter_cache_state = kCacheFailed;
  return result;
}

u32 replace_image(const CacheImage& old, u32 mask) REQUIRES(converter_cache_lock) {
  const bool sound = header_is_sound(old);
  Measures measures = measures_of(old);
  if (!sound) {
    if (const u32 result = find_cachesizes(&measures.size, &measures.cache07_size))
      return give_cache_up(result);
    find_vemcode_max(&measures.max_vem_code);
  }

  FreshImage image(measures.size);
  if (!image) return report_no_memory_for_image(mask);
  if (const u32 result =
          rscpcla_cache_layout(measures.size, round_up_cache_size(measures.cache07_size),
                               static_cast<u16>(measures.max_vem_code), mask)) {
    return give_cache_up(result);
  }
  inherit_essentials(*image, old);
  if (sound) {
    inherit_history_and_settings(*image, old);
  } else {
    image->reorg_version = version_after_damage(old);
  }
  if (!image.publish()) return report_no_memory_for_image(mask);

  converter_cache_state = kCacheInitialised;
  if (!sound) {
    log_image(u"E10", measures.size);
    write_line(rscpgtw_get_text_writer(2), u"CCC cache with %ld bytes reorganized.", measures.size);
  }
  return 0;
}

u32 follow_dictionary(CacheImage& image) {
  if (seen_dictionary_generation >= image.dd_reorg_version) return 0;
  if (const u32 result = rscpgdi__general_db_init()) return result;
  seen_dictionary_generation = image.dd_reorg_version;
  image.dd_reorg_done = 1;
  return 0;
}

}  // namespace

u32 rscpict3_invalidate_convert_tables(const void*, i32, const VEM_UC* reason, i32 reason_length,
                                       u32 mask) {
  const CacheLock lock;
  if (!cache_is_usable()) return refuse_unusable_cache(mask);
  u32 result = 0;
  for (const VEM_UC* table : kDatabaseTables)
    if (const u32 flushed = rscpf1t__flush_one_table(table)) result = flushed;
  invalidate(text_of(reason, reason_length), u"rscpict3_invalidate_convert_tables");
  return result;
}

u32 rscpict4_invalidate_convert_tables(const VEM_UC* table, i32 table_length, const void*, i32,
                                       const VEM_UC* reason, i32 reason_length, u32 mask) {
  if (!text_of(table, table_length).starts_with(u"DD"))
    return rscpict3_invalidate_convert_tables(nullptr, 0, reason, reason_length, mask);
  const CacheLock lock;
  if (!cache_is_usable()) return refuse_unusable_cache(mask);
  CacheImage& image = *rscpgcb_get_ccc_buffer();
  ++image.dd_reorg_version;
  image.dd_reorg_done = 0;
  invalidate(text_of(reason, reason_length), u"rscpict4_invalidate_convert_tables");
  return 0;
}

// The lock is recursive, so it makes no difference whether the caller has it.
u32 rscpnr__need_reorg(bool, u32 mask) {
  const CacheLock lock;
  if (cache_state() == kCacheFailed) return report_cache_damaged(43, mask);
  if (!cache_is_usable()) return 0;

  const CacheImage& old = *rscpgcb_get_ccc_buffer();
  rscpnca_note_cache_address();
  rscpstl_set_trace_level(static_cast<i32>(old.verbose));
  if (old.reorg_done == 0) {
    announce_reorganisation(old);
    if (const u32 result = replace_image(old, mask)) return result;
    rscpssr__set_text_env_reinit();
  }
  return follow_dictionary(*rscpgcb_get_ccc_buffer());
}

u32 reorganise_cache_if_needed(u32 mask) {
  const TracedBlock trace(u"rscpmreorg");
  ++calls_under_way;
  const u32 result = rscpnr__need_reorg(false, mask);
  --calls_under_way;
  return result;
}

u32 nested_reorganisations() { return calls_under_way; }
