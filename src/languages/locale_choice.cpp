#include "languages/locale_choice.h"

#include <algorithm>
#include <optional>

#include "base/profile_parameters.h"
#include "codepages/cache/converter_cache.h"
#include "codepages/converting/code_page_queries.h"
#include "codepages/host_hooks.h"
#include "languages/database_tables.h"
#include "languages/language_code_pages.h"
#include "languages/text_environment.h"
#include "text/fields.h"

namespace {

constexpr const VEM_UC* kModule = u"rscploc";

void warn(const VEM_UC* text, std::source_location place = std::source_location::current()) {
  rscpgwh_get_warning_hook()(0, kModule, static_cast<i32>(place.line()), text, -1);
}

// Where one question looks for its answer.
struct Sources {
  u32 tolerated;
  bool in_build;
  const LocaleTable* table = nullptr;  // takes the place of both the language map and the file

  LocaleRow find(VEM_UC language, CountryMode mode) const {
    LocaleRow row = {.language = language};
    strcpy_blankpadU16(row.platform, language_profile().platform, std::size(row.platform));
    std::ranges::fill(row.country, u' ');
    std::ranges::fill(row.modifier, u' ');
    std::ranges::fill(row.locale, u' ');
    if (mode == kBlankCountry) {
      warn(u"ignore default country and try TCP0C with '   '");
    } else if (!table &&
               rscpiGetMBCodePageForLanguage(&language, row.code_page, nullptr, in_build) == 0) {
      return row;
    } else {
      read_default_country(row.country);
    }
    if ((table ? table->look_up(&row, tolerated) : look_up_tcp0c(&row, tolerated)) != 0) {
      std::copy_n(kNoCodePage, 4, row.code_page);
      row.locale[0] = u'C';
    }
    return row;
  }

  void read_default_country(VEM_UC (&country)[3]) const {
    if (in_build) {
      const CacheLock lock;
      if (const CacheImage* const image = rscpgcb_get_ccc_buffer())
        std::ranges::copy(image->def_country, country);
    } else if (rscpldc_lookup_default_country(country, tolerated) != 0) {
      warn(u"Cannot read default country");
    }
  }

  // A code page that the text environment will take, or the code of the failure.
  u32 choose(VEM_UC language, VEM_UC* code_page) const {
    u32 result = 0;
    for (const CountryMode mode : {kDefaultCountry, kBlankCountry}) {
      std::ranges::copy(find(language, mode).code_page, code_page);
      const i32 length = fieldlenU16(code_page, 4);
      if (language != 0 && length > 0) return 0;
      result =
          report_fault(kModule, tolerated,
                       {RSCPENOOBJ, mode == kDefaultCountry ? 10 : 9, u"CPG", u"setlocale() failed",
                        FaultText(u"%.1s&%s&<stay_with_UTF-8_locale>&%.*s&", &language,
                                  kUnicodeCodePage, length, code_page)});
    }
    return result;
  }
};

// With rscp/rscploc/oldcache, the same language is not chosen twice in a row.
class LastChoice {
 public:
  std::optional<u32> result_for(VEM_UC language, const TextEnvironment& present) {
    const platform::LockGuard guard(lock_);
    if (!started_) start(present);
    if (wanted_ && language == language_ && std::ranges::equal(present.code_page, code_page_))
      return result_;
    return std::nullopt;
  }

  void note(VEM_UC language, bool succeeded) {
    const platform::LockGuard guard(lock_);
    language_ = succeeded ? language : u'?';
    result_ = succeeded ? 0 : RSCPEINTERN;
  }

 private:
  void start(const TextEnvironment& present) REQUIRES(lock_) {
    const VEM_UC* const value = ParamGet(u"rscp/rscploc/oldcache");
    wanted_ = value && (*value == u'1' || *value == u'y' || *value == u'Y');
    language_ = present.language;
    std::ranges::copy(present.code_page, code_page_);
    started_ = true;
  }

  platform::Lock lock_;
  bool started_ GUARDED_BY(lock_);
  bool wanted_ GUARDED_BY(lock_);
  VEM_UC language_ GUARDED_BY(lock_);
  // Of the text environment before the first choice.
  VEM_UC code_page_[4] GUARDED_BY(lock_);
  u32 result_ GUARDED_BY(lock_);
};

LastChoice last_choice;

}  // namespace

u32 rscpcls__codepage_and_locale_set(VEM_UC language, bool skip_tcp09, u32 tolerated,
                                     bool in_build) {
  TracedCall trace(u"rscpcls__codepage_and_locale_set");
  const TextEnvironment present = text_environment();
  if (const std::optional<u32> result = last_choice.result_for(language, present)) {
    rscpecl_error_clear();
    return trace.leave(*result);
  }
  u32 result = 0;
  if (skip_tcp09 || look_up_tcp09(language, present.code_page, tolerated) != 0) {
    VEM_UC code_page[4];
    result = Sources{tolerated, in_build}.choose(language, code_page);
    if (result == 0) result = set_text_environment(language, kUnicodeCodePage, code_page, nullptr);
  }
  last_choice.note(language, result == 0);
  return trace.leave(result);
}

u32 set_logon_code_pages(VEM_UC language, bool skip_tcp09) {
  const u32 result = rscpcls__codepage_and_locale_set(language, skip_tcp09, kTolerateAll);
  if (result == 0) copy_code_pages_to_logon_record();
  return result;
}

u32 rscpclg__codepage_and_locale_get(VEM_UC language, i32 mode, VEM_UC* code_page, VEM_UC* locale,
                                     u32 tolerated, bool in_build) {
  const LocaleRow row = Sources{tolerated, in_build}.find(
      language, mode < kBlankCountry ? kDefaultCountry : kBlankCountry);
  if (code_page) rtrimcpyU16(code_page, row.code_page, std::size(row.code_page));
  if (locale) rtrimcpyU16(locale, row.locale, std::size(row.locale));
  return 0;
}

u32 choose_code_page(VEM_UC language, const LocaleTable& table, VEM_UC* code_page) {
  return Sources{kTolerateAll, true, &table}.choose(language, code_page);
}

void known_code_page(VEM_UC language, const LocaleTable& table, VEM_UC* code_page) {
  std::ranges::copy(Sources{kTolerateAll, true, &table}.find(language, kDefaultCountry).code_page,
                    code_page);
}

FaultText language_and_code_page_text(const VEM_UC* language_and_code_page) {
  return FaultText(u"(%1.1s,%4.4s)", language_and_code_page, language_and_code_page + 1);
}

FaultText locale_key_text(const LocaleRow& row) {
  const i32 width = std::max(fieldlenU16(row.platform, std::size(row.platform)), 10);
  return FaultText(u"(%*.*s,%1.1s,%3.3s,%8.8s)", width, width, row.platform, &row.language,
                   row.country, row.modifier);
}
