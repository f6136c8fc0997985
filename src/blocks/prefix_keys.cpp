#include "blocks/prefix_keys.h"

#include <algorithm>

#include "text/character_classes.h"
#include "text/formatted_text.h"

bool keys_match(const VEM_UC* a, const VEM_UC* b, u32 n, VEM_UC wildcard) {
  return std::equal(a, a + n, b, [wildcard](VEM_UC x, VEM_UC y) {
    return x == y || x == wildcard || y == wildcard;
  });
}

void print_key(std::FILE* stream, const VEM_UC* key, u32 n) {
  for (u32 i = 0; i < n; ++i) fprintfU16(stream, u"%c", isprintU16(key[i]) ? key[i] : u'.');
  fprintfU16(stream, u"\n");
}
