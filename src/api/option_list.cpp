#include "api/option_list.h"

#include <span>

#include "text/formatted_text.h"
#include "text/record_texts.h"
#include "text/text_case.h"

namespace {

using Entry = ZopOptionList::Entry;

constexpr TextView kSeparators = u" ,;";

bool has_room(const ZopOptionList& list, std::size_t units) {
  return list.used + units < ZopOptionList::kPoolUnits;
}

// Null when the pool is full.
VEM_UC* zop_opt_store(ZopOptionList& list, TextView text) {
  if (!has_room(list, text.size())) return nullptr;
  VEM_UC* const copy = list.pool + list.used;
  list.used += store_text(copy, text.size() + 1, text, 0) + 1;
  return copy;
}

// Whether a comes before b.
bool zop_opt_compare(const VEM_UC* a, const VEM_UC* b) { return strcasecmpU16(a, b) < 0; }

// The number of entries when the key is not there.
u32 zop_opt_index(const ZopOptionList& list, const VEM_UC* key) {
  const std::span entries(list.entries, list.count);
  const auto found = std::ranges::lower_bound(entries, key, zop_opt_compare, &Entry::key);
  const bool is_there = found != entries.end() && !zop_opt_compare(key, found->key);
  return is_there ? static_cast<u32>(found - entries.begin()) : list.count;
}

// Equal keys stay in their order.
void zop_opt_sort(ZopOptionList& list) {
  std::ranges::stable_sort(list.entries, list.entries + list.count, zop_opt_compare, &Entry::key);
}

void append(ZopOptionList& list, VEM_UC* key, const VEM_UC* value) {
  list.entries[list.count++] = {strlwrU16(key), value};
}

VEM_UC* first_of(VEM_UC* text, TextView units) {
  while (*text != 0 && units.find(*text) == units.npos) ++text;
  return text;
}
VEM_UC* first_not_of(VEM_UC* text, TextView units) {
  while (units.find(*text) != units.npos) ++text;
  return text;
}

bool zop_opt_split(ZopOptionList& list, VEM_UC* text, OptionListError& error) {
  while (list.count < ZopOptionList::kMostEntries) {
    VEM_UC* const key = first_not_of(text, kSeparators);
    if (*key == 0) break;
    VEM_UC* const equals = first_of(key, u"=");
    if (*equals == 0) {
      sprintfU16(error, u"no value for option %.8s", key);
      return false;
    }
    key[without_trailing_blanks({key, equals}).size()] = 0;

    VEM_UC* value = first_not_of(equals + 1, u" ");
    const bool quoted = *value == u'"';
    if (quoted) ++value;
    text = first_of(value, quoted ? u"\"" : kSeparators);
    if (quoted && *text == 0) {
      sprintfU16(error, u"string not terminated at %.6s...", value);
      return false;
    }
    if (*text != 0) *text++ = 0;
    append(list, key, value);
  }
  zop_opt_sort(list);
  return true;
}

}  // namespace

i32 zop_opt_parse(ZopOptionList* list, const VEM_UC* text, OptionListError& error) {
  list->used = list->count = 0;
  VEM_UC* const copy = zop_opt_store(*list, text_or_empty(text));
  set_text(error, copy ? u"" : u"options too long");
  if (copy && zop_opt_split(*list, copy, error)) return 0;
  list->used = list->count = 0;
  return 1;
}

i32 zop_opt_at(const ZopOptionList* list, u32 n, const VEM_UC** key, const VEM_UC** value) {
  if (n >= list->count) return 1;
  *key = list->entries[n].key;
  *value = list->entries[n].value;
  return 0;
}

i32 zop_opt_get(const ZopOptionList* list, const VEM_UC* key, const VEM_UC** value) {
  return zop_opt_at(list, zop_opt_index(*list, key), &key, value);
}

i32 zop_opt_set(ZopOptionList* list, const VEM_UC* key, const VEM_UC* value) {
  if (const u32 index = zop_opt_index(*list, key); index < list->count) {
    const VEM_UC* const copy = value ? zop_opt_store(*list, value) : nullptr;
    if (value && !copy) return 1;
    list->entries[index].value = copy;
    return 0;
  }
  if (!value) return 0;
  if (list->count + 1 >= ZopOptionList::kMostEntries ||
      !has_room(*list, TextView(key).size() + 1 + TextView(value).size())) {
    return 1;
  }
  VEM_UC* const key_copy = zop_opt_store(*list, key);
  append(*list, key_copy, zop_opt_store(*list, value));
  zop_opt_sort(*list);
  return 0;
}

i32 zop_opt_to_string(const ZopOptionList* list, OptionListText& text) {
  VEM_UC* end = text;
  for (const auto& [key, value] : std::span(list->entries, list->count)) {
    if (!value) continue;
    const TextView quote =
        TextView(value).find_first_of(kSeparators) != TextView::npos ? u"\"" : u"";
    for (const TextView part :
         std::initializer_list<TextView>{key, u"=", quote, value, quote, u" "}) {
      end = std::ranges::copy(part, end).out;
    }
  }
  *end = 0;
  return 0;
}
