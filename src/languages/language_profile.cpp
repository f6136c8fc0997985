#include "languages/language_profile.h"

#include <algorithm>
#include <cstdio>

#include "base/profile_parameters.h"
#include "codepages/code_page_settings.h"
#include "codepages/converter_errors.h"
#include "codepages/language_keys.h"
#include "platform/lock.h"
#include "text/fields.h"
#include "text/formatted_text.h"
#include "text/text16.h"

namespace {

platform::Lock profile_lock;
LanguageProfile current_profile GUARDED_BY(profile_lock);

// The code page is always that of the library's own text; a profile that asks for another is told.
void report_ignored_parameters() {
  i32 location = 0;
  for (const VEM_UC* name : {u"install/codepage/appl_server", u"install/codepage/db/transp",
                             u"install/codepage/db/non_transp"}) {
    ++location;
    const VEM_UC* value = nullptr;
    const VEM_UC* standard = nullptr;
    ParamGetInfo(name, &value, &standard, {}, {}, {}, {}, {}, {}, {}, {}, {}, {});
    if (value && standard && std::u16string_view(value) != standard)
      report_fault(u"vemlcp", kTolerateAll,
                   {RSCPEINTERN, location, u"CP6", FaultText(u"VEMPARAM(%s) ignored", name),
                    FaultText(u"%s not used", name)});
  }
}

bool switch_value(const VEM_UC* variable, bool when_unset) {
  const VEM_UC* const value = ParamGet(variable);
  return value ? value[0] != u'0' : when_unset;
}

constexpr const VEM_UC* kSkipAllVariable = u"oxil/set_textenv/skip_all";

}  // namespace

u32 read_language_profile() {
  report_ignored_parameters();
  LanguageProfile profile = {};
  get_process_code_page(profile.code_page);
  strcpy_blankpadU16(&profile.system_language, ParamGet(u"zcsa/system_language"), 1);
  strcpy_blankpadU16(&profile.second_language, ParamGet(u"zcsa/second_language"), 1);
  strcpy_blankpadU16(profile.installed_languages, ParamGet(u"zcsa/installed_languages"),
                     kMostLanguages);
  const VEM_UC* const locale = ParamGet(u"oxil/locale_ctype");
  strncpyLenU16(profile.locale_ctype, locale ? locale : u"C", kLocaleNameLength);

  const platform::LockGuard guard(profile_lock);
  current_profile = profile;
  return 0;
}

LanguageProfile language_profile() {
  const platform::LockGuard guard(profile_lock);
  return current_profile;
}

u32 profile_system_language(VEM_UC* language) {
  const VEM_UC key = language_profile().system_language;
  *language = is_language(key) ? key : u'E';
  return is_language(key) ? 0 : RSCPENOOBJ;
}

u32 profile_second_language(VEM_UC* language) {
  const LanguageProfile profile = language_profile();
  if (is_language(profile.second_language)) {
    *language = profile.second_language;
    return 0;
  }
  *language = profile.system_language == u'E' ? u'D' : u'E';
  return is_language(profile.system_language) ? 0 : RSCPENOOBJ;
}

u32 copy_language_keys(VEM_UC* field, i32 n, std::u16string_view keys) {
  if (keys.find_first_not_of(u' ', count_of(n)) != keys.npos) return RSCPETOOLONG;
  strncpy_blankpadU16(field, n, keys.data(), static_cast<i32>(keys.size()));
  return 0;
}

u32 all_language_keys(VEM_UC* field, i32 n) {
  return copy_language_keys(field, n, rscplka_langkey_alphabet());
}

u32 profile_installed_languages(VEM_UC* field, i32 n) {
  if (n < 1) return RSCPETOOLONG;
  const LanguageProfile profile = language_profile();
  if (is_language(profile.installed_languages[0]))
    return copy_language_keys(field, n, {profile.installed_languages, kMostLanguages});
  copy_language_keys(field, n, u"E");
  return RSCPENOOBJ;
}

bool profile_has_language(VEM_UC language) {
  const LanguageProfile profile = language_profile();
  return is_language(profile.installed_languages[0]) &&
         fieldchrU16(profile.installed_languages, language, kMostLanguages);
}

bool collation_follows_locale() {
  static const bool skipped = switch_value(kSkipAllVariable, false);
  return !skipped;
}

bool text_environment_wanted() {
  static const bool skipped = [] {
    const VEM_UC* const value = ParamGet(kSkipAllVariable);
    i32 number = 0;
    return value && sscanfU16(value, u"%d", &number) == 1 && number != 0;
  }();
  return !skipped;
}

bool text_environment_errors_ignored() {
  static const bool ignored = switch_value(u"oxil/set_textenv/ignore_errors", true);
  return ignored;
}

bool mnls_conversion_wanted() {
  static const bool wanted = switch_value(u"install/codepage/MNLS_CONVERSION", false);
  return wanted;
}

bool front_conversion_wanted() {
  static const bool wanted = switch_value(u"install/codepage/FRONT_CONVERSION", false);
  return wanted;
}

u32 leaf_view_to_table() {
  std::fputs("vemlcp:  No ox_UcLeafViewToItab\n", stderr);
  return 1;
}
