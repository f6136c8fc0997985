// iso_languages.h
// The protocol names a language by a key of one character, programs by two ISO letters.
#pragma once

#include "platform/types.h"

// Both as strings. A code of one character is the key itself. 0, or 1 for an empty or unknown code.
i32 zop_iso_lang_to_key(const VEM_UC* iso, VEM_UC key[2]);

// An unknown key stays, with a blank behind it. Answers 0.
i32 zop_key_to_iso_lang(const VEM_UC* key, VEM_UC iso[3]);
