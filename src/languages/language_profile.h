// language_profile.h
// No program's call leads here yet, except to language_profile and is_language.
// What the profile parameters say about languages and locale. The library does not read them by
// itself: until its host calls read_language_profile, the queries answer their defaults.
#pragma once

#include <string_view>

#include "platform/types.h"

constexpr i32 kMostLanguages = 256;  // in a list of language keys
constexpr i32 kLocaleNameLength = 255;

// All zero before the profile is read; then a parameter without a value leaves blanks.
struct LanguageProfile {
  VEM_UC code_page[4];                         // of the process, at that time
  VEM_UC system_language;                      // zcsa/system_language
  VEM_UC second_language;                      // zcsa/second_language
  VEM_UC installed_languages[kMostLanguages];  // zcsa/installed_languages
  VEM_UC platform[16];                         // the key into TCP0C; nothing names one here
  VEM_UC locale_ctype[kLocaleNameLength + 1];  // oxil/locale_ctype, else "C"; terminated
};

u32 read_language_profile();  // 0
LanguageProfile language_profile();

inline bool is_language(VEM_UC key) { return key != 0 && key != u' '; }

// Both answer 0, or 'E' and RSCPENOOBJ. The second language, when only the first is set, is
// English, and German beside English.
u32 profile_system_language(VEM_UC* language);
u32 profile_second_language(VEM_UC* language);

// Lists of keys go into a field of n units: 0, or RSCPETOOLONG and nothing written when more than
// blanks would be lost.
u32 copy_language_keys(VEM_UC* field, i32 n, std::u16string_view keys);
u32 all_language_keys(VEM_UC* field, i32 n);
u32 profile_installed_languages(VEM_UC* field, i32 n);  // "E" and RSCPENOOBJ when there are none
bool profile_has_language(VEM_UC language);

// Switches. Each reads its parameter at its first use, for the life of the process.
bool collation_follows_locale();  // unless oxil/set_textenv/skip_all begins with other than 0
bool text_environment_wanted();   // unless the same is a number other than 0
bool text_environment_errors_ignored();  // unless oxil/set_textenv/ignore_errors begins with 0
bool mnls_conversion_wanted();   // install/codepage/MNLS_CONVERSION, unless it begins with 0
bool front_conversion_wanted();  // install/codepage/FRONT_CONVERSION, likewise

constexpr bool is_unicode_system() { return true; }
// A server makes a table of a leaf view; this library only says that it cannot. 1.
u32 leaf_view_to_table();
