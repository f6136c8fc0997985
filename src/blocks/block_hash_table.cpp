#include "blocks/block_hash_table.h"

#include <algorithm>

struct HtTable {
  struct Entry {
    Entry* next;  // in the chain of used entries or of free ones
    Entry* previous;
    Entry* bucket_next;
    Entry* bucket_previous;
    Entry** bucket;
    const VEM_UC* key;
  };

  u32 entry_count;
  u32 key_length;
  u32 bucket_count;
  u64 stride;
  Entry** buckets;
  Entry* first_free;
  Entry* first_used;
};

namespace {

using Entry = HtTable::Entry;
static_assert(sizeof(Entry) == 48 && sizeof(HtTable) == 48);

void* data_of(Entry* entry) { return entry != nullptr ? entry + 1 : nullptr; }

Entry** bucket_of(HtTable* table, const VEM_UC* key) {
  u32 hash = 0;
  for (u32 i = 0; i < table->key_length; ++i) hash ^= (hash << 5) ^ key[i];
  return &table->buckets[hash % table->bucket_count];
}

Entry* find(const HtTable* table, Entry* entry, const VEM_UC* key) {
  while (entry != nullptr && memcmpU16(entry->key, key, table->key_length) != 0) {
    entry = entry->bucket_next;
  }
  return entry;
}

}  // namespace

i32 HtInit(void* block, u32 /*ignored*/, u32 n, u32 key_length, u32 data_size, HtTable** table) {
  const bool aligned = reinterpret_cast<std::uintptr_t>(block) % 8 == 0;
  if (!aligned || n < 2) return BT_BAD_ARGUMENT;
  HtTable* const t = *table = static_cast<HtTable*>(block);
  *t = {.entry_count = n,
        .key_length = key_length,
        .bucket_count = HtBuckets(n),
        .stride = align8(sizeof(Entry) + u64{data_size}),
        .buckets = at_offset<Entry*>(block, sizeof(HtTable))};
  std::fill_n(t->buckets, t->bucket_count, nullptr);
  u8* const entries = reinterpret_cast<u8*>(t->buckets + t->bucket_count);
  for (u32 i = n; i-- > 0;) {
    Entry* const entry = at_offset<Entry>(entries, i * t->stride);
    *entry = {.next = t->first_free};
    t->first_free = entry;
  }
  return BT_OK;
}

i32 HtInsert(HtTable* table, const VEM_UC* key, void** data) {
  Entry** const bucket = bucket_of(table, key);
  if (find(table, *bucket, key) != nullptr) return BT_KEY_PRESENT;
  Entry* const entry = table->first_free;
  if (entry == nullptr) return BT_FULL;
  table->first_free = entry->next;
  *entry = {.next = table->first_used, .bucket_next = *bucket, .bucket = bucket, .key = key};
  if (entry->next != nullptr) entry->next->previous = entry;
  if (entry->bucket_next != nullptr) entry->bucket_next->bucket_previous = entry;
  table->first_used = *bucket = entry;
  *data = data_of(entry);
  return BT_INSERTED;
}

void* HtFind(HtTable* table, const VEM_UC* key) {
  return data_of(find(table, *bucket_of(table, key), key));
}

i32 HtDelete(HtTable* table, void* data) {
  Entry* const entry = static_cast<Entry*>(data) - 1;
  (entry->previous != nullptr ? entry->previous->next : table->first_used) = entry->next;
  if (entry->next != nullptr) entry->next->previous = entry->previous;
  (entry->bucket_previous != nullptr ? entry->bucket_previous->bucket_next : *entry->bucket) =
      entry->bucket_next;
  if (entry->bucket_next != nullptr) entry->bucket_next->bucket_previous = entry->bucket_previous;
  entry->next = table->first_free;
  table->first_free = entry;
  return BT_OK;
}

void* HtFirst(HtTable* table) { return data_of(table->first_used); }
