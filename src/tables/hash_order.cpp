#include "tables/hash_order.h"

#include <algorithm>

#include "tables/table_records.h"
#include "tables/tagged_storage.h"

namespace {

TsvHashOrder* order_of(const TABH* table) {
  const TsvHash* index = table->body == nullptr ? nullptr : table->body->index.hash;
  return index == nullptr ? nullptr : index->order;
}

void append(TsvHashOrder* order, u32 slot) {
  order->links[slot] = {order->last, kNoSlot};
  (order->last == kNoSlot ? order->first : order->links[order->last].next) = slot;
  order->last = slot;
}

// Writes the order down for a table that has lost no line yet.
TsvHashOrder* make_order(TABH* table) {
  TsvHashOrder* order = ox_hsOrderNew(table->body->index.hash);
  order->first = order->last = kNoSlot;
  for (u32 slot = 0; slot < table->line_count; ++slot) append(order, slot);
  table->index_kind = kHashOrder;
  return order;
}

}  // namespace

// ---- Reading the order --------------------------------------------------------------------------

u32 ox_hsPhysOfPos(const TABH* table, u32 position) {
  const TsvHashOrder* order = order_of(table);
  if (order == nullptr) return position;
  u32 slot;
  if (position < table->line_count / 2) {
    slot = order->first;
    for (; position > 0; --position) slot = order->links[slot].next;
  } else {
    slot = order->last;
    for (; position < table->line_count - 1; ++position) slot = order->links[slot].prev;
  }
  return slot;
}

u32 ox_hsPosOfPhys(const TABH* table, u32 slot) {
  const TsvHashOrder* order = order_of(table);
  if (order == nullptr) return slot;
  u32 position = 0;
  for (; slot != order->first; slot = order->links[slot].prev) ++position;
  return position;
}

u32 ox_hsFirst(const TABH* table) {
  if (is_empty(table)) return kNoSlot;
  const TsvHashOrder* order = order_of(table);
  return order == nullptr ? 0 : order->first;
}

u32 ox_hsLast(const TABH* table) {
  if (is_empty(table)) return kNoSlot;
  const TsvHashOrder* order = order_of(table);
  return order == nullptr ? table->line_count - 1 : order->last;
}

u32 ox_hsNext(const TABH* table, u32 slot) {
  if (slot == kBeforeFirstSlot) return ox_hsFirst(table);
  if (const TsvHashOrder* order = order_of(table)) return order->links[slot].next;
  return slot + 1 < table->line_count ? slot + 1 : kNoSlot;
}

u32 ox_hsPrev(const TABH* table, u32 slot) {
  if (const TsvHashOrder* order = order_of(table)) return order->links[slot].prev;
  return slot > 0 ? slot - 1 : kNoSlot;
}

// ---- Changing it --------------------------------------------------------------------------------

u32 take_slot(TABH* table) {
  const u32 new_slot = table->line_count++;
  TsvHashOrder* order = order_of(table);
  if (order == nullptr) return new_slot;
  u32 slot = order->freeHead;
  if (slot == kNoSlot) {
    slot = new_slot;
  } else {
    order->freeHead = order->links[slot].next;
  }
  append(order, slot);
  return slot;
}

void ox_hsOrderUnlink(TABH* table, u32 slot) {
  TsvHashOrder* order = order_of(table);
  if (order == nullptr) order = make_order(table);
  const auto [prev, next] = order->links[slot];
  (prev == kNoSlot ? order->first : order->links[prev].next) = next;
  (next == kNoSlot ? order->last : order->links[next].prev) = prev;
  order->links[slot] = {prev == kNoSlot ? kBeforeFirstSlot : prev, order->freeHead};
  order->freeHead = slot;
}

void ox_hsOrderFromLinear(TsvHash* index, const TsvLinear* linear) {
  TsvHashOrder* order = index->order == nullptr ? ox_hsOrderNew(index) : index->order;
  order->first = order->last = kNoSlot;
  for (u32 i = 0; i < linear->fill; ++i) append(order, linear->entries[i]);
}

// ---- The list itself ----------------------------------------------------------------------------

TsvHashOrder* ox_hsOrderNew(TsvHash* index) {
  OwnedBlock<TsvHashOrder> order(HshMemGet<TsvHashOrder>(nullptr, 1));
  order->freeHead = kNoSlot;
  order->links = HshMemGet<TsvHashOrder::Links>(nullptr, index->size);
  return index->order = order.release();
}

void copy_order(TsvHash* index, const TsvHashOrder* order) {
  TsvHashOrder* copy = ox_hsOrderNew(index);
  TsvHashOrder::Links* links = copy->links;
  *copy = *order;
  copy->links = links;
  std::copy_n(order->links, index->size, links);
}

void free_order(TsvHash* index) {
  if (index->order == nullptr) return;
  rstg_free_tagged(index->order->links);
  rstg_free_tagged(index->order);
  index->order = nullptr;
}
