// option_list.h
// No program's call leads here yet.
// A text of key=value options as a sorted table that holds its own characters. Keys are kept in
// lower case and found in any.
#pragma once

#include "platform/types.h"

// Its entries point into its pool, so it cannot be copied.
struct ZopOptionList {
  static constexpr u32 kMostEntries = 128;
  static constexpr u32 kPoolUnits = 6144;
  struct Entry {
    const VEM_UC* key;
    const VEM_UC* value;  // null: removed
  };

  ZopOptionList() = default;
  ZopOptionList(const ZopOptionList&) = delete;
  ZopOptionList& operator=(const ZopOptionList&) = delete;

  u32 used = 0;  // of the pool
  u32 count = 0;
  Entry entries[kMostEntries];
  VEM_UC pool[kPoolUnits];
};

using OptionListError = VEM_UC[48];
// Beyond what it takes of the pool, an entry needs at most two quotes.
using OptionListText = VEM_UC[ZopOptionList::kPoolUnits + 2 * ZopOptionList::kMostEntries + 1];

// Replaces the content by the first 128 options of the text. Blanks, commas or semicolons separate
// them; a value with one of these stands in double quotes. 0, or 1 with an empty list.
i32 zop_opt_parse(ZopOptionList* list, const VEM_UC* text, OptionListError& error);

// Both answer 0, or 1 when there is no such entry. A removed value is null.
i32 zop_opt_get(const ZopOptionList* list, const VEM_UC* key, const VEM_UC** value);
i32 zop_opt_at(const ZopOptionList* list, u32 n, const VEM_UC** key, const VEM_UC** value);

// Null removes the value. 1, and nothing has changed, when the pool is full or a new key would be
// the 128th.
i32 zop_opt_set(ZopOptionList* list, const VEM_UC* key, const VEM_UC* value);

i32 zop_opt_to_string(const ZopOptionList* list, OptionListText& text);  // 0
