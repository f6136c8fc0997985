#include "codepages/cache/cache_check.h"

#include <cstring>

#include "codepages/cache/converter_cache.h"
#include "codepages/converter_errors.h"
#include "codepages/host_hooks.h"

namespace {

// Errors or warnings: where they go, and how many there were.
struct Findings {
  FindingWriter writer;
  void* context;
  u32 count = 0;

  template <typename... Values>
  void operator()(const VEM_UC* format, Values... values) {
    const FaultText text(format, values...);
    writer(text, static_cast<i32>(std::u16string_view(text.c_str()).size()), context);
    ++count;
  }
};

struct Field {
  const VEM_UC* name;
  u32 value;
};

void check_history(const CacheImage& image, Findings& error, Findings& warning) {
  const u32 version = image.layout_version;
  if (version == kLayoutHalfCooked) {
    warning(u"CCC version is in half cooked state: %ld", version);
  } else if (version == kLayoutThreeQuarterCooked) {
    warning(u"CCC version is in three-quarter cooked state: %ld", version);
  } else if (version != kLayoutComplete) {
    error(u"CCC version is bad: %ld = 0x%lX", version, version);
  }
  if (!rscpcd__check_date(image.createdate))
    error(u"CCC createdate damaged: %16.16s", image.createdate);
  if (!rscpcd__check_date(image.lastreorgdate))
    error(u"CCC lastreorgdate damaged: %16.16s", image.lastreorgdate);
  if (image.reorg_version == 0) warning(u"CCC reorg_version too small: 0");
  if (image.reorg_done == 0) warning(u"CCC reorg_done: FALSE: Still waiting for re-org.");

  const VEM_UC* const reason = image.reorg_reason;
  if (reason[0] == u' ') {
    warning(u"CCC reorg_reason empty? \"%-36.36s\"", reason);
  } else if (reason[0] != 0 && reason[0] < u' ') {
    u8 bytes[4];
    std::memcpy(bytes, reason, sizeof bytes);
    error(u"CCC reorg_reason damaged: \"%-36.36s\" (0x%02X%02X%02X%02X...)", reason, bytes[0],
          bytes[1], bytes[2], bytes[3]);
  }
  if (image.was_overflow != 0) warning(u"CCC was_overflow: TRUE: Still waiting for re-org.");
}

void check_sizes(const CacheImage& image, Findings& error, Findings& warning) {
  if (image.length < 20'000) error(u"CCC length too small: %ld", image.length);
  if (image.length < 400'000) warning(u"CCC length small: %ld", image.length);
  if (image.length > kLargestImage) error(u"CCC length too large: %ld", image.length);
  if (image.cache07_size > image.length / 2)
    warning(u"CCC cache07 too large: %ld", image.cache07_size);
}

void check_areas(const CacheImage& image, Findings& error) {
  const auto inside = [&](Field at) {
    if (at.value > image.length)
      error(u"CCC: %s > length: %9ld (0x%lX)", at.name, at.value, at.value);
  };
  const auto aligned = [&](Field at) {
    if (at.value % kT1Size != 0)
      error(u"CCC: %s not alligned for T1: %9ld (0x%lX)", at.name, at.value, at.value);
  };
  const auto ordered = [&](Field low, Field high) {
    if (low.value > high.value)
      error(u"CCC: %s > %s: %9ld (0x%lX) <=! %9ld (0x%lX)", low.name, high.name, low.value,
            low.value, high.value, high.value);
  };
  const Field first_t1{u"first_t1", image.first_t1}, end_t1{u"end_t1", image.end_t1};
  const Field first_t2{u"first_t2", image.first_t2}, end_t2{u"end_t2", image.end_t2};
  const Field first_t7{u"first_t7", image.first_t7}, end_t7{u"end_t7", image.end_t7};
  inside(first_t1);
  aligned(first_t1);
  ordered(first_t1, end_t1);
  inside(end_t1);
  aligned(end_t1);
  inside(first_t2);
  ordered(first_t2, end_t2);
  inside(end_t2);
  inside(first_t7);
  ordered(end_t2, first_t7);
  ordered(first_t7, end_t7);
  inside(end_t7);
}

void check_tables(const CacheImage& image, Findings& error, Findings& warning) {
  const u32 lowest_t3 = 2 * (image.first_t1 / kT1Size);
  const u32 highest_t3 = 2 * (image.end_t1 / kT1Size) - 1;
  for (const Field spare : {Field{u"frag_t3", image.frag_t3}, Field{u"free_t3", image.free_t3}})
    if (spare.value != 0 && (spare.value < lowest_t3 || spare.value > highest_t3))
      warning(u"CCC: %s not in T1 area: %9ld <=! %9ld <=! %9ld", spare.name, lowest_t3, spare.value,
              highest_t3);

  const auto fits = [&](Field tables, u32 smallest) {
    if (tables.value > image.length / smallest)
      error(u"CCC: %s too large: %ld", tables.name, tables.value);
  };
  fits({u"noof_t1", image.noof_t1}, kT1Size);
  fits({u"noof_t2", image.noof_t2}, 1024);
  fits({u"noof_t3", image.noof_t3}, kT3Size);
}

void check_settings(const CacheImage& image, Findings& warning) {
  const struct {
    const VEM_UC* name;
    u32 value;
    u32 highest;
  } settings[] = {
      {u"mbc_copy", image.mbc_copy, 2},        {u"intu", image.intu, 2},
      {u"verbose", image.verbose, 2},          {u"err_trace", image.err_trace, 2},
      {u"TCPDB_count", image.TCPDB_count, 30}, {u"db_cp_count", image.db_cp_count, 30},
      {u"mb_cp_count", image.mb_cp_count, 30}, {u"loaded_f1_count", image.loaded_f1_count, 70},
  };
  for (const auto& [name, value, highest] : settings)
    if (value > highest) warning(u"CCC: %s strange value: %9ld (0x%lX)", name, value, value);
}

}  // namespace

u32 rscpqc_quality_check(FindingWriter error_writer, void* error_context,
                         FindingWriter warning_writer, void* warning_context, i32, u32* errors,
                         u32* warnings) {
  TracedCall trace(u"rscpqc_quality_check");
  Findings error{error_writer, error_context};
  Findings warning{warning_writer, warning_context};
  const CacheLock lock;
  const CacheImage* const image = rscpgcb_get_ccc_buffer();
  const bool readable = image && reinterpret_cast<std::uintptr_t>(image) % 8 == 0;
  if (readable) {
    check_history(*image, error, warning);
    check_sizes(*image, error, warning);
    check_areas(*image, error);
    check_tables(*image, error, warning);
    check_settings(*image, warning);
  } else {
    if (image) error(u"rscpmp is not alligned!  %p", image);
    error(u"rscpqc_quality_check aborted.");
    error.count = 1;
  }
  if (errors) *errors = error.count;
  if (warnings) *warnings = warning.count;
  return trace.leave(readable ? 0 : 1);
}

bool rscpcd__check_date(const VEM_UC* stamp) {
  constexpr std::u16string_view kHighest = u"2999193929595900";
  return std::equal(kHighest.begin(), kHighest.end(), stamp,
                    [](VEM_UC highest, VEM_UC unit) { return unit >= u'0' && unit <= highest; });
}
