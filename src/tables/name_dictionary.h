// name_dictionary.h
// No program's call leads here yet, except to hash_of_name.
// Names and their numbers, found by either. It has no lock: its user takes turns.
#pragma once

#include <string_view>

#include "tables/fast_index.h"

u32 hash_of_name(std::u16string_view name);

struct NameDictionary {
  i32 next_id;
  FastIndex* by_name;
  FastIndex* by_id;
};

NameDictionary* name_dictionary_new();  // null when memory is short
void name_dictionary_free(NameDictionary* dictionary);

// Keeps a copy of the name. 0, or 1 when memory is short or the name or the id is taken.
int name_dictionary_add(NameDictionary* dictionary, const VEM_UC* name, i32 id);

// A new name is added with the next id, from 0x40000000 on. -1 when that fails or the ids are used
// up.
i32 name_dictionary_id(NameDictionary* dictionary, const VEM_UC* name);

const VEM_UC* name_dictionary_name(NameDictionary* dictionary, i32 id);  // or null
