#include "languages/installed_languages.h"

#include <algorithm>
#include <limits>
#include <new>

#include "base/profile_parameters.h"
#include "codepages/cache/converter_cache.h"
#include "codepages/language_keys.h"
#include "languages/locale_choice.h"
#include "languages/text_environment.h"
#include "text/ascii_and_ebcdic.h"

namespace {

using Text = std::u16string_view;

enum MapSource : u8 { kNotMapped = 0, kKnown = 1, kWorking = 2 };

constexpr u32 kListRoom = 333;  // behind the keys, for the list of languages and code pages

Text configured_languages(const CacheImage& image) {
  if (image.system_languages_offset != 0 && image.system_languages_length != 0)
    return {image.at<VEM_UC>(image.system_languages_offset), image.system_languages_length};
  const VEM_UC* const parameter = ParamGet(u"zcsa/installed_languages");
  return Text(parameter ? parameter : rscplka_langkey_alphabet())
      .substr(0, std::numeric_limits<u16>::max());
}

// A language whose code page finds no place in the table stays without an entry.
void map_language(CacheImage& image, VEM_UC language, const VEM_UC* code_page, MapSource source) {
  const std::size_t index = language_map_index(language);
  if (index >= std::size(image.langMBCPMap) || !is_code_page(code_page)) return;
  u8 slot = 0;
  while (slot < image.mb_cp_count &&
         !std::equal(code_page, code_page + 4, image.mb_code_pages[slot]))
    ++slot;
  if (slot == std::size(image.mb_code_pages)) return;
  if (slot == image.mb_cp_count)
    std::copy_n(code_page, 4, image.mb_code_pages[image.mb_cp_count++]);
  image.langMBCPMap[index] = {static_cast<u8>(slot + 1), source};
}

void map_installed_languages(CacheImage& image, Text languages, const LocaleTable& table) {
  VEM_UC* const installed = image.at<VEM_UC>(image.instance_languages_offset);
  std::fill_n(installed, languages.size(), u' ');
  for (const VEM_UC language : languages) {
    VEM_UC code_page[4];
    if (choose_code_page(language, table, code_page) != 0) {
      rscpesr_error_syslog_report(rscpges_get_error_stack());
    } else if (language != u' ') {
      map_language(image, language, code_page, kWorking);
      installed[image.instance_languages_length++] = language;
    }
  }
}

void map_other_languages(CacheImage& image, const LocaleTable& table) {
  for (const VEM_UC language : Text(rscplka_langkey_alphabet())) {
    if (image.langMBCPMap[language_map_index(language)].source != kNotMapped) continue;
    VEM_UC code_page[4];
    known_code_page(language, table, code_page);
    map_language(image, language, code_page, kKnown);
  }
}

// One entry without languages: the code page of the text serves them all.
void write_code_page_list(CacheImage& image, u32 offset) {
  VEM_UC code_page[4];
  current_code_page(code_page);
  u8 list[6] = {1};
  std::ranges::copy(code_page, list + 1);
  std::ranges::copy(list, image.at(offset));
  image.lc_list_offset = offset;
  image.lc_list_size = sizeof list;
}

void build_map(CacheImage& image, const LocaleTable& table) REQUIRES(converter_cache_lock) {
  image.layout_version = kLayoutThreeQuarterCooked;
  image.mb_cp_state = kListNotBuilt;
  image.instance_languages_length = 0;
  image.lc_list_offset = image.lc_list_size = 0;
  std::ranges::fill(image.langMBCPMap, LanguageMapEntry{});

  const Text languages = configured_languages(image);
  const auto size = static_cast<u32>(languages.size() * sizeof(VEM_UC));
  image.instance_languages_offset = take_long_code_room(size + kListRoom, 4, u"rscpmc2", 85);
  if (image.instance_languages_offset != 0) {
    map_installed_languages(image, languages, table);
    map_other_languages(image, table);
    write_code_page_list(image, image.instance_languages_offset + size);
  }
  image.instance_languages_state = image.mb_cp_state = kListBuilt;
  image.layout_version = kLayoutComplete;
}

// For a holder of the cache's lock.
Text installed_languages() REQUIRES(converter_cache_lock) {
  const CacheImage* const image = image_with_language_map();
  if (!image || image->instance_languages_offset == 0) return {};
  return {image->at<VEM_UC>(image->instance_languages_offset), image->instance_languages_length};
}

}  // namespace

u32 rscpblm__build_language_map() {
  const CacheLock lock;
  CacheImage* const image = rscpgcb_get_ccc_buffer();
  if (!image || image->instance_languages_state != kListNotBuilt ||
      image->layout_version != kLayoutComplete)
    return 0;
  try {
    build_map(*image, LocaleTable());
  } catch (const std::bad_alloc&) {
    // Only reading the table takes memory, so the image is untouched: the next question tries
    // again.
  }
  return 0;
}

const CacheImage* image_with_language_map() {
  rscpblm__build_language_map();
  const CacheImage* const image = rscpgcb_get_ccc_buffer();
  return image && image->instance_languages_state == kListBuilt ? image : nullptr;
}

std::size_t language_map_index(VEM_UC language) {
  return static_cast<u8>(rscpb7_u16_to_byte(language) - ' ');
}

i32 rscpnil__noof_installed_languages() {
  const CacheLock lock;
  return static_cast<i32>(installed_languages().size());
}

u32 rscpgil__get_installed_languages(VEM_UC* field, i32 n) {
  const CacheLock lock;
  const Text languages = installed_languages();
  return copy_language_keys(field, n, languages.empty() ? u"E" : languages);
}

bool rscpiil__is_installed_language(const VEM_UC* language) {
  VEM_UC field[kMostLanguages];
  if (rscpgil__get_installed_languages(field, kMostLanguages) != 0) return false;
  const Text languages(field, kMostLanguages);
  const std::size_t place = languages.find(*language);
  return place != Text::npos && place <= languages.find(u' ');
}

u32 rscpgdl__get_default_language(VEM_UC* language) {
  if (const ImageGuard image; image && is_language(image->def_language)) {
    *language = image->def_language;
    return 0;
  }
  profile_system_language(language);
  return RSCPENOOBJ;
}
