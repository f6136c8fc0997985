#include "codepages/cache/cache_queries.h"

#include <algorithm>
#include <cstring>

#include "codepages/cache/converter_cache.h"
#include "codepages/converter_errors.h"
#include "codepages/host_hooks.h"

namespace {

constexpr const VEM_UC* kModule = u"rscpmi";

u32 attach(CacheImage** image) REQUIRES(converter_cache_lock) {
  static u32 stamp = kNeverAttached;
  return rscpmia_attach_current_cache(image, &stamp);
}

u32 read_option(const VEM_UC* module, u32 CacheImage::* option, u32* value) {
  *value = 0;
  const CacheLock lock;
  CacheImage* image = rscpgcb_get_ccc_buffer();
  if (!image)
    return report_fault(module, kTolerateAll, {RSCPETOOLONG, 10, u"F44", u"Still no shm for CCC"});
  if (const u32 error = attach(&image)) return error;
  *value = image->*option;
  return 0;
}

std::span<const ShiftPair> shift_pairs(const CacheImage* image) {
  if (!image) return {};
  return {image->shift_pairs,
          std::min<std::size_t>(image->noof_iso2022_pairs, std::size(image->shift_pairs))};
}

template <typename Matches>
i32 find_shift_pair(Matches matches) {
  const ImageGuard image;
  const auto pairs = shift_pairs(image.get());
  const auto found = std::ranges::find_if(pairs, matches);
  return found == pairs.end() ? -1 : static_cast<i32>(found - pairs.begin());
}

bool same_bytes(const u8* a, u32 a_length, const u8* b, u32 b_length) {
  return a_length == b_length && std::equal(a, a + a_length, b);
}

}  // namespace

u32 rscpmia_attach_current_cache(CacheImage** cache, u32* stamp) {
  if (!rscpgcb_get_ccc_buffer()->serves(*stamp))
    if (const u32 error = reorganise_cache_if_needed(kTolerateAll)) return error;
  *cache = rscpgcb_get_ccc_buffer();
  *stamp = (*cache)->reorg_version;
  return 0;
}

u32 rscpGetDBCodePages(VEM_UC* code_pages, i32 capacity, u32* count, void*) {
  TracedCall trace(u"rscpGetDBCodePages");
  const CacheLock lock;
  CacheImage* image = rscpgcb_get_ccc_buffer();
  if (!image) {
    *count = 0;
    report_fault(
        kModule, kTolerateAll,
        {RSCPEBUSY, 3, u"CP6", u"Shared mem CCC not yet initialized", u"CCC not yet initialized"});
    return trace.leave(RSCPEBUSY, u"CCC not init");
  }
  if (const u32 error = attach(&image)) return trace.leave(error);

  const u32 known = std::min<u32>(image->db_cp_count, std::size(image->db_code_pages));
  *count = std::min<u32>(known, std::max(capacity, 0));
  if (*count > 0)
    std::memcpy(code_pages, image->db_code_pages, *count * sizeof image->db_code_pages[0]);
  const FaultText summary(u"%ld code pages", known);
  u32 result = 0;
  if (*count < known)
    result =
        report_fault(kModule, kTolerateAll,
                     {RSCPETOOLONG, 4, u"CP8", u"Too many code pages for output", summary, u"&"});
  return trace.leave(result, summary);
}

u32 rscpcpa_codepage_allowed(const VEM_UC* code_page, VEM_UC* allowed, u32 tolerated) {
  if (allowed) std::ranges::copy(u"4103.", allowed);
  const std::u16string_view name(code_page, 4);
  if (name == u"4103") return 0;
  return report_fault(kModule, tolerated,
                      {RSCPENOOBJ, 1, u"CP3", u"code page not allowed", name, u"&UTF-16&"});
}

u32 rscpgug__get_utf8gui(u32* allow) {
  return read_option(kModule, &CacheImage::utf8gui_allow, allow);
}

u32 rscpgrl__get_rtlinltr(u32* allow) {
  return read_option(kModule, &CacheImage::rtlinltr_allow, allow);
}

u32 rscpgbf__get_bidi_ctrl_filter(u32* filter) {
  return read_option(u"rscpmi2", &CacheImage::bidi_ctrl_filter, filter);
}

bool rscpi2p__iso2022_pair(i32 index, u32* start_length, const u8** start, u32* back_length,
                           const u8** back) {
  const ImageGuard image;
  const auto pairs = shift_pairs(image.get());
  if (index < 0 || index >= std::ssize(pairs)) return false;
  const ShiftPair& pair = pairs[index];
  *start_length = pair.start_length;
  *start = pair.start;
  *back_length = pair.back_length;
  *back = pair.back;
  return true;
}

i32 rscpi2b__iso2022_find_back(u32 length, const u8* back) {
  return find_shift_pair(
      [&](const ShiftPair& pair) { return same_bytes(pair.back, pair.back_length, back, length); });
}

i32 rscpi2f__iso2022_find_pair(i32 start_length, const u8* start, i32 back_length, const u8* back) {
  return find_shift_pair([&](const ShiftPair& pair) {
    return same_bytes(pair.start, pair.start_length, start, start_length) &&
           same_bytes(pair.back, pair.back_length, back, back_length);
  });
}

std::array<VEM_UC, 4> rscpicp__internal_code_page() { return {u'4', u'1', u'0', u'2'}; }

std::array<VEM_UC, 4> rscpicpa__attach_internal_code_page() {
  const CacheLock lock;
  if (CacheImage* image = rscpgcb_get_ccc_buffer()) attach(&image);
  return rscpicp__internal_code_page();
}
