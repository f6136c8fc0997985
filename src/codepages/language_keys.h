// language_keys.h
// A language is named by a key of one unit inside the system and by an ISO code of two outside.
// 49 languages have keys of their own; any other code is packed into a key from U+AC00 on.
//
// The operations answer 0, or 1 when there is no counterpart; the output is then left alone.
#pragma once

#include "platform/types.h"

i32 rscplki_langkey_to_iso(VEM_UC* iso, VEM_UC key);
i32 rscpikl_iso_to_langkey(VEM_UC* key, const VEM_UC* iso);  // the code's case does not matter

// The keys of the 49 languages, zero-terminated.
constexpr int kLanguageKeyCount = 49;
const VEM_UC* rscplka_langkey_alphabet();

// The packing alone, also of codes that have a key of their own, and with the case as it is.
i32 rscplk_pack_key(VEM_UC* key, const VEM_UC* iso);
i32 rscplk_unpack_key(VEM_UC* iso, VEM_UC key);
