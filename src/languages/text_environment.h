// text_environment.h
// The language, the code pages and the C locale that are in force in the process. It starts empty.
// A code page is 4 units without a terminator; blanks, zeros and "0000" mean none.
#pragma once

#include "languages/language_profile.h"

constexpr VEM_UC kUnicodeCodePage[] = u"4103";
constexpr VEM_UC kNoCodePage[] = u"0000";

bool is_code_page(const VEM_UC* code_page);

struct TextEnvironment {
  VEM_UC language;
  VEM_UC code_page[4];                   // of the text
  VEM_UC second_code_page[4];            // the language's own, other than Unicode
  VEM_UC locale[kLocaleNameLength + 1];  // terminated
};
TextEnvironment text_environment();
// The same in parts, each of which may be null. The texts are terminated: code pages have 5 units,
// without trailing blanks, the locale 256. The own code page is that of the logon record. 0.
u32 get_text_environment(VEM_UC* language, VEM_UC* code_page, VEM_UC* locale,
                         VEM_UC* own_code_page);

// ---- Setting -----------------------------------------------------------------------------------
enum TextEnvironmentResult : u32 {
  kTextEnvironmentSet = 0,
  kLocaleRefused = 1,              // by the C library
  kTextEnvironmentIncomplete = 2,  // no language, or a code page that is missing or empty
  kCodePageRefused = 4,            // the text's can only be kUnicodeCodePage
};

// A code page may end early with a terminator. A locale, where given, becomes that of the C
// library's character classes and (collation_follows_locale) of its collation; numbers are always
// put to "C". A failure changes nothing.
u32 set_text_environment(VEM_UC language, const VEM_UC* code_page, const VEM_UC* second_code_page,
                         const VEM_UC* locale);
void set_text_language(VEM_UC language);

// To the profile's system language and the code page of the process. The second form stores them,
// with the profile's locale, even when they are then refused.
u32 reset_text_environment();
u32 force_text_environment();

// Is told of every locale that is stored; the three values are 0 then.
using LocaleHook = u32 (*)(const VEM_UC* locale, u64 first, u64 second, u64 third);
// Null keeps the present hook. Calls the hook at once and answers its result; 0 without one.
u32 install_locale_hook(LocaleHook hook, u64 first, u64 second, u64 third);

// ---- Requests ----------------------------------------------------------------------------------
struct TextEnvironmentRequest {
  VEM_UC language;
  VEM_UC locale[kLocaleNameLength + 1];  // terminated
  VEM_UC code_page[4];
  VEM_UC unicode_code_page[4];
};

// No program's call leads here yet.
void fill_unicode_code_page(TextEnvironmentRequest* request);
bool request_in_force(const TextEnvironmentRequest& request);  // here and in the C library
// Sets its language, with its code page as the second one; its locale is not set.
u32 apply_request_unchecked(const TextEnvironmentRequest& request);
// The same unless it is in force. Failures are reported, the more rarely the more there are.
u32 apply_request(const TextEnvironmentRequest& request);

// ---- Questions: 0, or RSCPENOOBJ with a fallback -----------------------------------------------
u32 current_code_page(VEM_UC* code_page);         // else that of the process
u32 current_second_code_page(VEM_UC* code_page);  // else "1101"
u32 current_language(VEM_UC* language);           // else the logon language
u32 logon_language(VEM_UC* language);  // always the fallback: the profile's system language

enum ProfileDifference : u32 { kOtherLanguage = 1, kOtherCodePage = 2, kOtherLocale = 4 };
u32 differences_from_profile();

// ---- The logon record of the process -----------------------------------------------------------
// No program's call leads here yet.
// Nobody logs on to this library, so its first two fields stay zero.
struct ProcessLogonRecord {
  VEM_UC language;
  VEM_UC own_code_page[4];
  VEM_UC code_page[4];
  VEM_UC second_code_page[4];
};
ProcessLogonRecord logon_record();
void copy_code_pages_to_logon_record();
u32 logon_own_code_page(VEM_UC* code_page);  // RSCPENOOBJ, and nothing written, when there is none
