#include "languages/text_environment.h"

#include <algorithm>

#include "base/runtime_calls.h"
#include "codepages/cache/cache_queries.h"
#include "codepages/code_page_settings.h"
#include "codepages/converter_errors.h"
#include "codepages/error_box.h"
#include "host/system_log.h"
#include "platform/lock.h"
#include "text/fields.h"
#include "text/text16.h"

namespace {

using Text = std::u16string_view;

enum LocaleCategory : i32 { kCollation = 1, kCharacterClasses = 2, kNumbers = 4 };

platform::Lock environment_lock;
TextEnvironment environment GUARDED_BY(environment_lock);
ProcessLogonRecord logon GUARDED_BY(environment_lock);
LocaleHook locale_hook GUARDED_BY(environment_lock);
u32 failed_requests GUARDED_BY(environment_lock);
u32 failures_to_pass_over GUARDED_BY(environment_lock);

Text digits(const VEM_UC* code_page) { return {code_page, 4}; }

// A refusal is only believed when it stays; a list that is being changed refuses nothing.
bool code_page_accepted(const VEM_UC* code_page) {
  constexpr i32 kTries = 6;
  for (i32 i = 0; i < kTries; ++i) {
    const u32 answer = rscpcpa_codepage_allowed(code_page, nullptr, kTolerateAll);
    if (answer == 0 || answer == RSCPEBUSY) return true;
  }
  return false;
}

// Both categories, or none.
bool switch_c_locale(const VEM_UC* locale) {
  if (!collation_follows_locale()) return RstrSetlocale(kCharacterClasses, locale) != nullptr;
  VEM_UC collation[kLocaleNameLength + 1] = {};
  strncpyLenU16(collation, RstrSetlocale(kCollation, nullptr), kLocaleNameLength);
  if (!RstrSetlocale(kCollation, locale)) return false;
  if (RstrSetlocale(kCharacterClasses, locale)) return true;
  RstrSetlocale(kCollation, collation);
  return false;
}

bool c_locale_is(LocaleCategory category, Text locale) {
  const VEM_UC* const present = RstrSetlocale(category, nullptr);
  return present && present == locale;
}

void tell_locale_hook() { install_locale_hook(nullptr, 0, 0, 0); }

// The number of this failure when it is to be reported, else 0.
u32 count_failed_request() {
  const platform::LockGuard guard(environment_lock);
  const u32 count = ++failed_requests;
  if (failures_to_pass_over > 0) {
    --failures_to_pass_over;
    return 0;
  }
  failures_to_pass_over = count > 1000 ? 1000 : count > 50 ? 50 : count > 6 ? 20 : 0;
  return count;
}

void report_failed_request(const TextEnvironmentRequest& request) {
  const u32 count = count_failed_request();
  if (count == 0) return;
  const TextWriter writer = rscpgtw_get_text_writer(1);
  rscpebx_error_box(rscpges_get_error_stack(), writer);
  rscpesr_error_syslog_report(rscpges_get_error_stack());
  const FaultText text(u"%.1s&%.4s&%.80s&%ld&", &request.language, request.code_page,
                       request.locale, count);
  RslgWriteEntry(u' ', u"CPM", text.c_str());
  write_line(writer, u"%sTEXTENV OXIL error ignored", text.c_str());
}

}  // namespace

bool is_code_page(const VEM_UC* code_page) {
  return !isblankfieldU16(code_page, 4) && !isfillfieldU16(code_page, u'0', 4) &&
         !isfillfieldU16(code_page, 0, 4);
}

TextEnvironment text_environment() {
  const platform::LockGuard guard(environment_lock);
  return environment;
}

u32 get_text_environment(VEM_UC* language, VEM_UC* code_page, VEM_UC* locale,
                         VEM_UC* own_code_page) {
  const platform::LockGuard guard(environment_lock);
  if (language) *language = environment.language;
  if (code_page) rtrimcpyU16(code_page, environment.code_page, 4);
  if (locale) std::copy_n(environment.locale, Text(environment.locale).size() + 1, locale);
  if (own_code_page) rtrimcpyU16(own_code_page, logon.own_code_page, 4);
  return 0;
}

u32 set_text_environment(VEM_UC language, const VEM_UC* code_page, const VEM_UC* second_code_page,
                         const VEM_UC* locale) {
  if (language == 0 || !code_page || !*code_page || !second_code_page || !*second_code_page)
    return kTextEnvironmentIncomplete;
  VEM_UC field[4];
  strcpy_blankpadU16(field, code_page, 4);
  if (!code_page_accepted(field)) return kCodePageRefused;
  {
    const platform::LockGuard guard(environment_lock);
    if (locale && !switch_c_locale(locale)) return kLocaleRefused;
    environment.language = language;
    std::ranges::copy(field, environment.code_page);
    strcpy_blankpadU16(environment.second_code_page, second_code_page, 4);
    if (locale) strncpyLenU16(environment.locale, locale, kLocaleNameLength);
  }
  if (locale) tell_locale_hook();
  const platform::LockGuard guard(environment_lock);
  RstrSetlocale(kNumbers, u"C");
  return kTextEnvironmentSet;
}

void set_text_language(VEM_UC language) {
  const platform::LockGuard guard(environment_lock);
  environment.language = language;
}

u32 reset_text_environment() {
  VEM_UC code_page[4];
  get_process_code_page(code_page);
  return set_text_environment(language_profile().system_language, code_page, kNoCodePage, nullptr);
}

u32 force_text_environment() {
  const LanguageProfile profile = language_profile();
  TextEnvironment forced = {.language = profile.system_language};
  get_process_code_page(forced.code_page);
  std::copy_n(kNoCodePage, 4, forced.second_code_page);
  std::ranges::copy(profile.locale_ctype, forced.locale);
  {
    const platform::LockGuard guard(environment_lock);
    environment = forced;
  }
  tell_locale_hook();
  return reset_text_environment();
}

u32 install_locale_hook(LocaleHook hook, u64 first, u64 second, u64 third) {
  {
    const platform::LockGuard guard(environment_lock);
    if (hook) locale_hook = hook;
    hook = locale_hook;
  }
  // Outside the lock: the hook may take locks of its own.
  return hook ? hook(text_environment().locale, first, second, third) : 0;
}

void fill_unicode_code_page(TextEnvironmentRequest* request) {
  std::copy_n(kUnicodeCodePage, 4, request->unicode_code_page);
}

bool request_in_force(const TextEnvironmentRequest& request) {
  const platform::LockGuard guard(environment_lock);
  return request.language == environment.language &&
         digits(request.code_page) == digits(environment.code_page) &&
         Text(request.locale) == environment.locale &&
         c_locale_is(kCharacterClasses, request.locale) &&
         (!collation_follows_locale() || c_locale_is(kCollation, request.locale));
}

u32 apply_request_unchecked(const TextEnvironmentRequest& request) {
  return set_text_environment(request.language, kUnicodeCodePage, request.code_page, nullptr);
}

u32 apply_request(const TextEnvironmentRequest& request) {
  if (request_in_force(request)) return kTextEnvironmentSet;
  const u32 result = apply_request_unchecked(request);
  if (result != kTextEnvironmentSet && text_environment_errors_ignored())
    report_failed_request(request);
  return result;
}

u32 current_code_page(VEM_UC* code_page) {
  std::ranges::copy(text_environment().code_page, code_page);
  if (is_code_page(code_page)) return 0;
  get_process_code_page(code_page);
  return RSCPENOOBJ;
}

u32 current_second_code_page(VEM_UC* code_page) {
  std::ranges::copy(text_environment().second_code_page, code_page);
  if (is_code_page(code_page)) return 0;
  std::copy_n(u"1101", 4, code_page);
  return RSCPENOOBJ;
}

u32 current_language(VEM_UC* language) {
  *language = text_environment().language;
  return is_language(*language) ? 0 : logon_language(language);
}

u32 logon_language(VEM_UC* language) {
  profile_system_language(language);
  return RSCPENOOBJ;
}

u32 differences_from_profile() {
  const LanguageProfile profile = language_profile();
  const TextEnvironment present = text_environment();
  VEM_UC code_page[4];
  get_process_code_page(code_page);
  u32 differences = 0;
  if (profile.system_language != present.language) differences |= kOtherLanguage;
  if (digits(code_page) != digits(present.code_page)) differences |= kOtherCodePage;
  if (Text(profile.locale_ctype) != present.locale) differences |= kOtherLocale;
  return differences;
}

ProcessLogonRecord logon_record() {
  const platform::LockGuard guard(environment_lock);
  return logon;
}

void copy_code_pages_to_logon_record() {
  const platform::LockGuard guard(environment_lock);
  std::ranges::copy(environment.code_page, logon.code_page);
  std::ranges::copy(environment.second_code_page, logon.second_code_page);
}

u32 logon_own_code_page(VEM_UC* code_page) {
  const ProcessLogonRecord record = logon_record();
  if (!code_page || !is_code_page(record.own_code_page)) return RSCPENOOBJ;
  std::ranges::copy(record.own_code_page, code_page);
  return 0;
}
