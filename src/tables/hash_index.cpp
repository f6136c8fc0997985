#include "tables/hash_index.h"

#include <algorithm>
#include <cstring>
#include <memory>

#include "tables/hash_order.h"
#include "tables/raise.h"
#include "tables/table_operations.h"
#include "tables/table_storage.h"
#include "tables/tagged_storage.h"

namespace {

constexpr u32 kSmallestSize = 8;
constexpr u32 kKeyLengthMask = 0x3FFFF;

struct FreeHash {
  void operator()(TsvHash* index) const { ox_hsFree(index); }
};
using OwnedHash = std::unique_ptr<TsvHash, FreeHash>;

TsvHash* index_of(const TABH* table) { return table->body->index.hash; }

// ---- Chains -------------------------------------------------------------------------------------
u32* bucket(const TsvHash* index, u32 hash) { return &index->buckets[hash & index->mask]; }

// Follows the chain of a hash to the first line for which matches(line) holds, or to its end.
template <class Matches>
u32* find_link(const TABH* table, u32 hash, Matches matches) {
  const TsvHash* index = index_of(table);
  u32* link = bucket(index, hash);
  while (*link != kNoSlot) {
    TsvHashEntry* entry = &index->chain[*link];
    if (entry->hash == hash && matches(tsvLineAddr(table, *link))) break;
    link = &entry->link;
  }
  return link;
}

void append_to_chain(TsvHash* index, u32* end, u32 slot, u32 hash) {
  *end = slot;
  index->chain[slot] = {hash, kNoSlot};
}

// A line that was never hashed is in no chain.
void remove_from_chain(TsvHash* index, u32 slot) {
  u32* link = bucket(index, index->chain[slot].hash);
  while (*link != slot && *link != kNoSlot) link = &index->chain[*link].link;
  if (*link == slot) *link = index->chain[slot].link;
}

// Sets the number of buckets and entries. Chains and added buckets are up to the caller.
void resize(TsvHash* index, u32 size) {
  index->buckets = HshMemGet(index->buckets, size);
  index->chain = HshMemGet(index->chain, size);
  index->size = size;
  index->mask = size - 1;
}

void clear_buckets(TsvHash* index, u32 from) {
  std::fill(index->buckets + from, index->buckets + index->size, kNoSlot);
}

}  // namespace

// ---- By key -------------------------------------------------------------------------------------

void ox_hsInsert(TABH* table, const TsvKeyComponent* keys, u32 count, const void* key, u32* slot,
                 int* inserted) {
  const u32 hash = ox_hsKeyHash(keys, count, key);
  u32* link = ox_hsFindLink(table, keys, count, key, hash);
  *inserted = *link == kNoSlot;
  if (*inserted) {
    *slot = take_slot(table);
    append_to_chain(index_of(table), link, *slot, hash);
  }
}

void ox_hsDelete(TABH* table, const TsvKeyComponent* keys, u32 count, const void* key, u32* slot,
                 int* found) {
  *found = 0;
  if (is_empty(table)) return;
  u32* link = ox_hsFindLink(table, keys, count, key, ox_hsKeyHash(keys, count, key));
  if (*link == kNoSlot) return;
  *found = 1;
  *slot = *link;
  ox_hsOrderUnlink(table, *slot);
  *link = index_of(table)->chain[*slot].link;
}

void ox_hsRead(TABH* table, const TsvKeyComponent* keys, u32 count, const void* key, u32* slot,
               int* found) {
  *found = 0;
  if (is_empty(table)) return;
  const u32 hash = ox_hsKeyHash(keys, count, key);
  u32* link = ox_hsFindLink(table, keys, count, key, hash);
  if (*link == kNoSlot) return;
  *found = 1;
  *slot = *link;

  // Keys that are read often come first in their chain.
  TsvHash* index = index_of(table);
  u32* head = bucket(index, hash);
  if (index->tag == 0 && link != head) {
    *link = index->chain[*slot].link;
    index->chain[*slot].link = *head;
    *head = *slot;
  }
}

void ox_hsFindWithCompare(TABH* table, const void* key, u32 hash, TsvHashCompare compare, u32* slot,
                          int* found) {
  *found = 0;
  if (is_empty(table)) return;
  const u32 match = *find_link(table, hash, [&](u8* line) { return compare(key, line) == 1; });
  if (match == kNoSlot) return;
  *found = 1;
  *slot = match;
}

u32* ox_hsFindLink(TABH* table, const TsvKeyComponent* keys, u32 count, const void* key, u32 hash) {
  return find_link(table, hash, [&](const u8* line) {
    return std::all_of(keys, keys + count, [&](const TsvKeyComponent& part) {
      return std::memcmp(line + part.offset, static_cast<const u8*>(key) + part.offset,
                         part.length & kKeyLengthMask) == 0;
    });
  });
}

u32 ox_hsKeyHash(const TsvKeyComponent* keys, u32 count, const void* line) {
  u32 hash = 0;
  for (u32 i = 0; i < count; ++i) {
    hash = ox_hsHash(static_cast<const u8*>(line) + keys[i].offset, keys[i].length & kKeyLengthMask,
                     hash);
  }
  return hash;
}

// The hash "lookup2" that Bob Jenkins published in 1996.
u32 ox_hsHash(const void* bytes, u32 length, u32 initial) {
  u32 a = 0x9E3779B9, b = a, c = initial;
  const auto mix = [&] {
    constexpr u32 kShifts[3][3] = {{13, 8, 13}, {12, 16, 5}, {3, 10, 15}};
    for (const auto& shift : kShifts) {
      a = (a - b - c) ^ (c >> shift[0]);
      b = (b - c - a) ^ (a << shift[1]);
      c = (c - a - b) ^ (b >> shift[2]);
    }
  };

  const u8* next = static_cast<const u8*>(bytes);
  const auto sum = [&](u32 first, u32 last) {  // of bytes, the first one lowest
    u32 word = 0;
    for (u32 i = first; i < last; ++i) word |= u32{next[i]} << (8 * (i - first));
    return word;
  };
  u32 left = length;
  for (; left >= 12; left -= 12, next += 12) {
    a += sum(0, 4);
    b += sum(4, 8);
    c += sum(8, 12);
    mix();
  }
  a += sum(0, std::min(left, 4u));
  b += sum(4, std::min(left, 8u));
  c += length + (sum(8, left) << 8);
  mix();
  return c;
}

// ---- Without keys -------------------------------------------------------------------------------

void ox_hsAddNoHashUpd(TABH* table, u32 n) {
  const u32 allocated = table->body == nullptr ? 0 : table->body->allocated_lines;
  if (u64{table->line_count} + n > allocated) {
    OX_RAISE(u"ITAB_WRONG_LINE_ALLOC", table->line_count, n, allocated, kSessionMemory);
  }
  hash_index_of(table);
  ox_hsRehash(table, n);
  for (u32 i = 0; i < n; ++i) take_slot(table);
}

void ox_hsUpdate(TABH* table, const TsvKeyComponent* keys, u32 count, u32 slot, u32 n) {
  TsvHash* index = index_of(table);
  for (; n > 0; --n, slot = ox_hsNext(table, slot)) {
    if (slot >= (index->order == nullptr ? table->line_count : index->size)) {
      OX_RAISE(u"TABLE_LINE_NOT_EXISTING", slot);
    }
    const void* line = tsvLineAddr(table, slot);
    const u32 hash = ox_hsKeyHash(keys, count, line);
    u32* link = ox_hsFindLink(table, keys, count, line, hash);
    if (*link != kNoSlot) {
      OX_RAISE(u"ITAB_DUPLICATE_KEY");
    }
    append_to_chain(index, link, slot, hash);
  }
}

void ox_hsDeleteLast(TABH* table) {
  const u32 slot = ox_hsLast(table);
  ox_hsOrderUnlink(table, slot);  // first, as it may fail
  remove_from_chain(index_of(table), slot);
}

// ---- Making, growing and freeing ----------------------------------------------------------------

TsvHash* ox_hsNew(u32 tag, u32 expected_lines) {
  OwnedHash index(HshMemGet<TsvHash>(nullptr, 1));
  index->tag = tag;
  resize(index.get(), ox_hsSizeFor(expected_lines));
  clear_buckets(index.get(), 0);
  return index.release();
}

TsvHash* hash_index_of(TABH* table) {
  TsvHash*& index = ox_tabhStoreInit(table)->index.hash;
  if (index == nullptr) index = ox_hsNew(0, table->first_block_lines);
  return index;
}

u32 ox_hsSizeFor(u32 expected_lines) {
  u32 size = kSmallestSize;
  while (size < expected_lines && size < 0x80000000) size *= 2;
  return size;
}

void ox_hsRehash(TABH* table, u32 extra_lines) {
  const u64 lines = u64{table->line_count} + extra_lines;
  u32 doublings = 0;
  while (u64{index_of(table)->size} << doublings <= lines) ++doublings;
  if (doublings == 0 || ox_hsGrow(index_of(table), doublings)) return;

  const u32 line_count = table->line_count;
  ox_tclear(table);
  OX_RAISE(u"TABLE_HASH_OVERFLOW", line_count, doublings, kSessionMemory);
}

int ox_hsGrow(TsvHash* index, u32 doublings) {
  if (index->size >= 0xFFFFFFFF >> doublings) return 0;
  const u32 old_size = index->size;
  const u32 size = old_size << doublings;
  if (index->order != nullptr) index->order->links = HshMemGet(index->order->links, size);
  resize(index, size);
  clear_buckets(index, old_size);

  for (u32 i = 0; i < old_size; ++i) {
    for (u32* link = &index->buckets[i]; *link != kNoSlot;) {
      const u32 slot = *link;
      TsvHashEntry* entry = &index->chain[slot];
      u32* target = bucket(index, entry->hash);
      if (target == &index->buckets[i]) {
        link = &entry->link;
      } else {
        *link = entry->link;
        entry->link = *target;
        *target = slot;
      }
    }
  }
  return 1;
}

void ox_hsReset(TABH* table) {
  const u32 tag = index_of(table)->tag;
  ox_hsFreeForTable(table);  // should memory be short now, the next line makes the index
  table->body->index.hash = ox_hsNew(tag, table->first_block_lines);
}

TsvHash* ox_hsCopy(u32 tag, const TsvHash* index) {
  OwnedHash copy(ox_hsNew(tag, index->size));
  std::copy_n(index->buckets, index->size, copy->buckets);
  std::copy_n(index->chain, index->size, copy->chain);
  if (index->order != nullptr) copy_order(copy.get(), index->order);
  return copy.release();
}

void ox_hsFree(TsvHash* index) {
  free_order(index);
  rstg_free_tagged(index->buckets);
  rstg_free_tagged(index->chain);
  rstg_free_tagged(index);
}

void ox_hsFreeForTable(TABH* table) {
  ox_hsFree(index_of(table));
  table->body->index.hash = nullptr;
}

void ox_hsStorInfo(const TABH* table, u64* allocated, u64* used) {
  *allocated = *used = 0;
  if (table->body == nullptr || index_of(table) == nullptr) return;
  u64 fixed = sizeof(TsvHash);
  u64 per_line = sizeof(u32) + sizeof(TsvHashEntry);
  if (index_of(table)->order != nullptr) {
    fixed += sizeof(TsvHashOrder);
    per_line += sizeof(TsvHashOrder::Links);
  }
  *allocated = fixed + per_line * index_of(table)->size;
  *used = fixed + per_line * table->line_count;
}

void* HshMemGet(void* old, u64 count, u64 width) {
  const u64 bytes = count * width;
  void* memory = allocate_tagged(bytes, 0, old);
  if (memory == nullptr) {
    OX_RAISE(u"SYSTEM_NO_ROLL", bytes);
  }
  return memory;
}
