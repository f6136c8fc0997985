// locale_choice.h
// No program's call leads here yet, except to choose_code_page and known_code_page.
// Which code page other than Unicode, and which locale, belong to a language. The language map of
// the converter cache is asked first, then TCP0C (locale_table_file.h) with the default country. A
// language that neither knows has the code page "0000" and the locale "C".
//
// in_build says that the caller holds the cache's lock and is building the language map, which must
// then not be built again, nor the cache reorganised.
#pragma once

#include "codepages/converter_errors.h"
#include "languages/locale_table_file.h"

// Puts the text environment into force for the language, with its code page as the second one.
// When TCP0C leaves the code page empty, the blank country is tried. 0, or RSCPENOOBJ when that has
// none either, and for the language 0.
u32 rscpcls__codepage_and_locale_set(VEM_UC language, bool skip_tcp09, u32 tolerated,
                                     bool in_build = false);
// The same, and its code pages go into the logon record.
u32 set_logon_code_pages(VEM_UC language, bool skip_tcp09);

enum CountryMode : i32 { kDefaultCountry = 1, kBlankCountry = 2 };  // 0 counts as 1, more as 2

// Only asks. Both outputs are terminated and may be null: code_page has 5 units, locale 256. With
// the blank country the language map is passed over. Answers 0.
u32 rscpclg__codepage_and_locale_get(VEM_UC language, i32 mode, VEM_UC* code_page, VEM_UC* locale,
                                     u32 tolerated, bool in_build = false);

// For the build of the language map, under the cache's lock: what the two operations above find
// there, out of a table that has been read, and without a change to the process. 4 units each.
u32 choose_code_page(VEM_UC language, const LocaleTable& table, VEM_UC* code_page);
void known_code_page(VEM_UC language, const LocaleTable& table, VEM_UC* code_page);

// For messages: "(E,1100)" of a key with a code page behind it, and the key of a row.
FaultText language_and_code_page_text(const VEM_UC* language_and_code_page);
FaultText locale_key_text(const LocaleRow& row);
