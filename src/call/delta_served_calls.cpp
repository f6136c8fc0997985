// Which tables a served call has brought, and so may be answered by their changes (table_deltas.h).

#include <functional>
#include <utility>

#include "call/delta_registry.h"
#include "call/served_tables.h"
#include "call/table_deltas.h"
#include "core/call_statistics.h"

using namespace deltas;
using platform::LockGuard;

namespace {

u64 hash_of(TextView name) { return std::hash<TextView>{}(name) | 1; }

// The program has the table until it answers, for good, or as a copy that nobody else knows.
void lend(Registration at, const ZOP_TABLE& entry) REQUIRES(lock) {
  DeltaObject& object = *at.object;
  DeltaRegistry& registry = *at.registry;
  const bool was_lent = std::exchange(object.is_left, false);
  try {
    if (entry.newitab == kMadeByValue) {
      registry.copies.push_back(at.id);
    } else if (entry.itmode == ZOP_ITMODE_KEEPALIVE) {
      object.ends_with = 0;
    } else if (was_lent || entry.newitab == kMadeByReference) {
      registry.lent.push_back(at.id);
      object.ends_with = registry.connection.calls.owed;
    }
  } catch (const std::bad_alloc&) {
    registry.log_incomplete = true;
  }
}

}  // namespace

void delta_call_begins(ZOP_HANDLE handle) {
  const ZopCntl* connection = active_connection(handle);
  DeltaRegistry* registry = connection ? connection->delta.registry : nullptr;
  if (!registry || !zop_stx_is_calling(*connection)) return;
  const LockGuard guard(lock);
  // A partner that was taken for one of one byte a character may have turned out to have two. Its
  // copies then lack the fields and the characters that only this side knows.
  const u32 char_size = connection->format.char_size;
  if (std::exchange(registry->char_size, char_size) == char_size) return;
  for (auto& [id, object] : registry->objects) give_up({registry, id, &object});
}

void delta_note_call(ZOP_HANDLE handle) {
  DeltaRegistry* registry = registry_of(handle);
  if (!registry) return;
  const LockGuard guard(lock);
  ++registry->served_call;
}

bool delta_shares_tables(ZOP_HANDLE handle) {
  const ZopCntl* connection = active_connection(handle);
  const DeltaRegistry* registry = connection ? connection->delta.registry : nullptr;
  if (!registry) return false;
  const LockGuard guard(lock);
  return !registry->objects.empty();
}

void delta_note_parameter(ZOP_HANDLE handle, u32 id, TextView name, const ZOP_TABLE* entry) {
  if (id == 0) return;
  const LockGuard guard(lock);
  const Registration known = find({handle, id});
  if (!known) return;
  DeltaRegistry& registry = *known.registry;
  DeltaObject& object = *known.object;
  const bool is_repeated =
      std::exchange(object.brought_in, registry.served_call) == registry.served_call;
  object.brought_as = is_repeated ? 0 : hash_of(name);
  if (entry) lend(known, *entry);
}

void delta_end_parameters(ZOP_HANDLE handle) {
  const ZopCntl* connection = active_connection(handle);
  DeltaRegistry* registry = connection ? connection->delta.registry : nullptr;
  if (!registry) return;
  const LockGuard guard(lock);
  for (std::vector<u32>& lent = registry->lent; !lent.empty(); lent.pop_back()) {
    DeltaObject* object = registry->find(lent.back());
    if (!object || object->ends_with == 0) continue;
    if (object->ends_with < connection->calls.owed) return;
    object->ends_with = 0;
    object->is_left = true;
    if (object->withdrawn) remove({registry, lent.back(), object});
  }
}

bool delta_is_parameter(ZOP_HANDLE handle, u32 id) {
  const LockGuard guard(lock);
  const Registration known = find({handle, id});
  return known && known.object->brought_in == known.registry->served_call;
}

void delta_check_answer(ZOP_HANDLE handle, const TABH* table, TextView name) {
  const ZopCntl* connection = active_connection(handle);
  if (!table || !connection || !connection->delta.registry) return;
  DeltaRegistry& registry = *connection->delta.registry;
  const u64 called = hash_of(name);
  const DELTA_HEAD* head = delta_head_get(table);
  const LockGuard guard(lock);
  if (const Registration known = head ? find_in_chain(*head, handle) : Registration{}) {
    const DeltaObject& object = *known.object;
    if (object.brought_in == registry.served_call && object.brought_as == called) return;
    if (!registry.has_unread(known.id)) give_up(known);
  }
  for (auto& [id, object] : registry.objects) {
    const bool may_take_the_lines = object.brought_in == registry.served_call &&
                                    (object.brought_as == called || object.brought_as == 0);
    if (may_take_the_lines) give_up({&registry, id, &object});
  }
}
