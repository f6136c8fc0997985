#include "blocks/prefix_list.h"

#include <limits>

#include "text/formatted_text.h"

namespace {

struct ListEntry {
  u32 record;
  u32 previous;
  u32 next;
};
static_assert(sizeof(ListEntry) == 12 && sizeof(PtlList) == 32);

ListEntry& entry_at(PtlList* list, u32 offset) { return *at_offset<ListEntry>(list, offset); }
PtKeyRecord& key_at(PtlList* list, u32 offset) { return *at_offset<PtKeyRecord>(list, offset); }

}  // namespace

i32 PtlInit(void* block, const void* key_base, u32 n, u32 key_length, VEM_UC wildcard,
            VEM_UC second_character, PtlList** list) {
  const bool aligned = reinterpret_cast<std::uintptr_t>(block) % 8 == 0;
  if (!aligned || PtlCalcSize(n) > std::numeric_limits<u32>::max()) return BT_BAD_ARGUMENT;
  PtlList* const l = *list = static_cast<PtlList*>(block);
  *l = {.key_length = key_length,
        .wildcard = wildcard,
        .second_character = second_character,
        .key_base = key_base};
  constexpr u32 kEntrySlots = sizeof(PtlList);
  const u32 key_slots = kEntrySlots + static_cast<u32>(FlCalcSize(sizeof(ListEntry), n));
  FlInit(at_offset<u32>(l, kEntrySlots), l, sizeof(ListEntry), n, nullptr);
  FlInit(at_offset<u32>(l, key_slots), l, sizeof(PtKeyRecord), n, nullptr);
  l->free_entries = kEntrySlots + 4 * (n + 1);
  l->free_keys = key_slots + 4 * (n + 1);
  return BT_OK;
}

i32 PtlInsert(PtlList* list, const VEM_UC* key, const void* data, u32* record) {
  // There are as many entries as key records, and both come and go together.
  const u32 entry = take_free(list, &list->free_entries);
  if (entry == 0) return BT_FULL;
  *record = take_free(list, &list->free_keys);
  PtKeyRecord& r = key_at(list, *record);
  r.list_entry = entry;
  r.key = offset_from(list->key_base, key);
  r.data = offset_from(list->key_base, data);
  entry_at(list, entry) = {.record = *record, .previous = 0, .next = list->first_entry};
  if (list->first_entry != 0) entry_at(list, list->first_entry).previous = entry;
  list->first_entry = entry;
  ++list->key_count;
  return BT_OK;
}

i32 PtlDelete(PtlList* list, u32 record) {
  if (list->key_count == 0) return BT_EMPTY;
  const u32 entry = key_at(list, record).list_entry;
  const ListEntry& e = entry_at(list, entry);
  (e.previous != 0 ? entry_at(list, e.previous).next : list->first_entry) = e.next;
  if (e.next != 0) entry_at(list, e.next).previous = e.previous;
  give_back(list, &list->free_entries, entry);
  give_back(list, &list->free_keys, record);
  --list->key_count;
  return BT_OK;
}

i32 PtlFind(PtlList* list, const VEM_UC* key, u32* record) {
  *record = 0;
  for (u32 entry = list->first_entry; entry != 0; entry = entry_at(list, entry).next) {
    const u32 candidate = entry_at(list, entry).record;
    const VEM_UC* const stored = key_of(key_at(list, candidate), list->key_base);
    if (!keys_match(stored, key, list->key_length, list->wildcard)) continue;
    *record = candidate;
    return BT_OK;
  }
  return BT_NOT_FOUND;
}

i32 PtlDump(PtlList* list, std::FILE* stream) {
  fprintfU16(stream, u"PTL: %d keys.\n", list->key_count);
  i32 index = 0;
  for (u32 entry = list->first_entry; entry != 0; entry = entry_at(list, entry).next) {
    fprintfU16(stream, u"#%3d  ", index++);
    print_key(stream, key_of(key_at(list, entry_at(list, entry).record), list->key_base),
              list->key_length);
  }
  return BT_OK;
}
