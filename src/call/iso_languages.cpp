#include "call/iso_languages.h"

#include "codepages/language_keys.h"

i32 zop_iso_lang_to_key(const VEM_UC* iso, VEM_UC key[2]) {
  if (iso[0] == 0) return 1;
  VEM_UC found = iso[0];
  if (iso[1] != 0 && iso[1] != u' ' && rscpikl_iso_to_langkey(&found, iso) != 0) return 1;
  key[0] = found;
  key[1] = 0;
  return 0;
}

i32 zop_key_to_iso_lang(const VEM_UC* key, VEM_UC iso[3]) {
  VEM_UC letters[2];
  const bool known = rscplki_langkey_to_iso(letters, *key) == 0;
  iso[0] = known ? letters[0] : *key;
  iso[1] = known ? letters[1] : u' ';
  iso[2] = 0;
  return 0;
}
