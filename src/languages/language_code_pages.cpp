#include "languages/language_code_pages.h"

#include <algorithm>

#include "codepages/cache/cache_queries.h"
#include "codepages/cache/converter_cache.h"
#include "codepages/converter_errors.h"
#include "languages/installed_languages.h"
#include "languages/text_environment.h"

namespace {

u32 fail(const ConverterFault& fault,
         std::source_location place = std::source_location::current()) {
  return report_fault(u"rscpmi2", kTolerateAll, fault, place);
}

u32 read_map(const CacheImage& image, VEM_UC language, VEM_UC* code_page) {
  const std::size_t index = language_map_index(language);
  if (index >= std::size(image.langMBCPMap))
    return fail({RSCPETOOLONG, 16, u"F44", u"langMBCPMap: illegal language"});
  const u8 slot = image.langMBCPMap[index].slot;
  if (slot == 0)
    return fail({RSCPETOOLONG, 15, u"F44", u"langMBCPMap: no c.p. assigned", {&language, 1}, u"&"});
  if (slot > image.mb_cp_count) return fail({RSCPETOOLONG, 14, u"F44", u"langMBCPMap invalid"});
  std::ranges::copy(image.mb_code_pages[slot - 1], code_page);
  return 0;
}

u32 look_up(VEM_UC language, VEM_UC* code_page, bool in_build) {
  const CacheLock lock;
  CacheImage* image = rscpgcb_get_ccc_buffer();
  if (!image) return fail({RSCPETOOLONG, 11, u"F44", u"Still no shm for CCC"});
  if (in_build) {
    if (image->mb_cp_state != kListBuilt)
      return fail({RSCPEBUSY, 17, u"F44", u"rscpiGetMBCodePageForLanguage recursive"});
  } else {
    static u32 stamp = kNeverAttached;
    if (const u32 error = rscpmia_attach_current_cache(&image, &stamp)) return error;
    rscpblm__build_language_map();
  }
  return read_map(*image, language, code_page);
}

}  // namespace

u32 rscpiGetMBCodePageForLanguage(const VEM_UC* language, VEM_UC* code_page, VEM_UC* locale,
                                  bool in_build) {
  if (*language > 0x80) {
    fail({RSCPENOCONV, 12, u"CPH", u"No TCP0C for new languages", {language, 1}, u"&"});
    rscpiGetMBCodePageForLanguage(u"E", code_page, locale);
    return RSCPENOCONV;
  }
  const u32 result = look_up(*language, code_page, in_build);
  if (in_build && result == RSCPEBUSY) return result;
  if (result != 0) current_code_page(code_page);
  if (locale) *locale = 0;
  return result;
}

u32 rscpiUnicodeCodePageForLanguage(const VEM_UC*, VEM_UC* code_page, VEM_UC* locale) {
  std::copy_n(kUnicodeCodePage, 4, code_page);
  if (locale) *locale = 0;
  return 0;
}
