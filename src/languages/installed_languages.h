// installed_languages.h
// The languages of this instance and the code page of each, kept in the converter cache: the
// language map. It is built at the first question, and again in every new image of the cache.
#pragma once

#include "codepages/cache/cache_image.h"

// The languages are the system's, else those of zcsa/installed_languages, else all 49; one for
// which no code page can be chosen (locale_choice.h) is dropped. Leaves the text environment and
// the C locale alone. Answers 0.
u32 rscpblm__build_language_map();

// For a holder of the cache's lock: the image with its map built; null when that cannot be had.
const CacheImage* image_with_language_map() REQUIRES(converter_cache_lock);

// The place of a key in the map, which lies behind its end for a control character. Keys beyond
// ASCII share that of '#'.
std::size_t language_map_index(VEM_UC language);

// No program's call leads here yet.
i32 rscpnil__noof_installed_languages();
// To these two, English is installed when nothing is. The first fills a field of n units: 0, or
// RSCPETOOLONG and nothing written.
u32 rscpgil__get_installed_languages(VEM_UC* field, i32 n);
bool rscpiil__is_installed_language(const VEM_UC* language);

// The cache's and 0, else the profile's system language and RSCPENOOBJ.
u32 rscpgdl__get_default_language(VEM_UC* language);
