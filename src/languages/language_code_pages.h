// language_code_pages.h
// The code page of a language, out of the language map (installed_languages.h). A code page is 4
// units without a terminator; a locale, where one is asked for, is always empty.
#pragma once

#include "platform/types.h"

// The one other than Unicode. RSCPETOOLONG, with the code page of the text environment, when the
// map has none; RSCPENOCONV, with that of English, for a key above 0x80. A caller inside the build
// of the map says so, and gets RSCPEBUSY and no output.
u32 rscpiGetMBCodePageForLanguage(const VEM_UC* language, VEM_UC* code_page, VEM_UC* locale,
                                  bool in_build = false);

// "4103" for every language; 0.
u32 rscpiUnicodeCodePageForLanguage(const VEM_UC* language, VEM_UC* code_page, VEM_UC* locale);
