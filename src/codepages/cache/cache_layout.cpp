#include "codepages/cache/cache_layout.h"

#include <algorithm>
#include <cstdlib>

#include "codepages/cache/cache_parameters.h"
#include "codepages/cache/catalogue_readers.h"
#include "codepages/cache/legacy_callers.h"
#include "codepages/converter_errors.h"
#include "codepages/host_hooks.h"

namespace {

constexpr const VEM_UC* kModule = u"rscpmc";

constinit CacheImage* image_in_the_making = nullptr;

void start_header(CacheImage& image, u16 max_vem_code) REQUIRES(converter_cache_lock) {
  image.mark = kCacheMark;
  std::ranges::copy(kCacheEyeCatcher, image.eye_catcher);
  image.layout_version = kLayoutHalfCooked;
  rscpHooks.timestamp(image.createdate);
  std::ranges::copy(image.createdate, image.lastreorgdate);
  image.reorg_done = 1;
  rscpnca_note_cache_address();
  image.max_vem_code = max_vem_code;
  image.max_enhanced_uchar = kMaxEnhancedCharacter;

  const VEM_UC* const mbc_in_sbcs = rscpHooks.profile_parameter(u"rscp/mbc_in_sbcs");
  image.mbc_in_sbcs = mbc_in_sbcs != nullptr && mbc_in_sbcs[0] == u'1';
  image.mbc_copy = number_parameter(u"rscp/mbc_copy").value_or(2);
  image.intu = 2;

  std::ranges::fill(image.def_country, u' ');
  for (auto& code_page : image.db_code_pages) std::ranges::fill(code_page, u' ');
}

u32 enter_catalogue(CacheImage& image, u32 mask) REQUIRES(converter_cache_lock) {
  if (const u32 result = read_TCP00(mask)) return result;
  if (!std::ranges::is_sorted(image.rows(), {}, &CatalogueRow::name))
    std::ranges::sort(image.rows(), {}, &CatalogueRow::name);
  image.tcp01_offset = CacheImage::kFirstRow + static_cast<u32>(image.rows().size_bytes());
  for (const auto read : {read_TCP01, read_TCP0D, read_TCPDB, read_TCP0I, read_ZOPDES})
    if (const u32 result = read(mask)) return result;
  rscpcir__consolidate_TCP0I_ZOPDES();
  return 0;
}

}  // namespace

constinit std::atomic<bool> cache_database_flag = true;
constinit std::atomic<bool> cache_protection_flag = true;

CacheImage* rscpgcb_get_ccc_buffer() {
  return image_in_the_making ? image_in_the_making : current_image_slot.load()->image;
}

FreshImage::FreshImage(u32 size) : image_(static_cast<CacheImage*>(std::calloc(size, 1))) {
  image_in_the_making = image_;
}

FreshImage::~FreshImage() {
  std::free(image_in_the_making);
  image_in_the_making = nullptr;
}

bool FreshImage::publish() {
  if (!publish_image(image_)) return false;
  image_in_the_making = nullptr;
  return true;
}

u32 report_no_memory_for_image(u32 mask) {
  return report_fault(kModule, mask,
                      {RSCPEINTERN, 12, u"F33", u"cannot malloc for char code convert cache"});
}

u32 report_cache_damaged(i32 location, u32 mask) {
  return report_fault(kModule, mask,
                      {RSCPEINTERN, location, u"F36", u"char code converter damaged"});
}

u32 rscpcla_cache_layout(u32 size, u32 cache07_size, u16 max_vem_code, u32 mask) {
  CacheImage& image = *rscpgcb_get_ccc_buffer();
  start_header(image, max_vem_code);
  image.length = image.first_t7 = image.end_t7 = size;
  image.cache07_size = cache07_size;
  image.first_t2 = image.end_t2 = size - std::min(cache07_size, size);

  if (const u32 result = enter_catalogue(image, mask)) return result;

  image.layout_version = kLayoutThreeQuarterCooked;
  const u32 end_of_map = image.tcp01_offset + 3 * (image.tcp01_mappings + 1u);
  image.first_t1 = image.end_t1 = (end_of_map + kT1Size - 1) / kT1Size * kT1Size;
  image.reorg_version = 1;
  image.layout_version = kLayoutComplete;
  image.protection = cache_protection_flag;
  return 0;
}

void log_image(const VEM_UC* id, u32 size, std::u16string_view reason) {
  write_syslog(u'i', id,
               FaultText(u"RSCPCCC %9ld%.*s", size, static_cast<int>(reason.size()),
                         reason.empty() ? u"" : reason.data()));
}
