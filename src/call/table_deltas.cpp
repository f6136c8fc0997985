// The tables of this side: their registration, and the log of their changes.
#include "call/table_deltas.h"

#include <utility>

#include "call/delta_registry.h"
#include "call/structure_types.h"
#include "core/trace_files.h"
#include "platform/notices.h"
#include "tables/attempt.h"
#include "tables/raise.h"
#include "tables/table_operations.h"
#include "tables/table_storage.h"

using namespace deltas;
using platform::LockGuard;

namespace {

// Behind so many entries, a table that changes again goes whole.
constexpr std::size_t kLongestLog = 500;

u32 id_for_new_object(DeltaRegistry& registry, u32 requested) REQUIRES(lock) {
  if (registry.has_given(requested)) {
    const DeltaObject* object = registry.find(requested);
    if (!object || object->discarded || object->withdrawn) return requested;
  }
  return registry.highest_id + 1;  // 0 when they are used up
}

// What a line held must not go out once it is deleted: the program may have removed it so that the
// partner doesn't see it. Follows the line back through the log, as its number changes.
void forget_line(Registration at, u32 line) REQUIRES(lock) {
  DeltaRegistry& registry = *at.registry;
  for (u64 end = registry.log_end(); end > std::max(at.object->since, registry.log_start); --end) {
    DeltaLogEntry& entry = registry.log[end - 1 - registry.log_start];
    if (entry.id != at.id || entry.line == 0 || entry.line > line) continue;
    const bool adds = entry.operation == kDeltaAppend || entry.operation == kDeltaInsert;
    if (entry.operation == kDeltaDelete) {
      ++line;
    } else if (entry.line == line) {
      entry.info = kLineIsGone;
      if (adds) return;
    } else if (adds) {
      --line;
    }
  }
}

bool wants_changes(const DeltaObject& object) {
  return !object.discarded && !object.withdrawn && !object.rebuild_pending && !object.aside &&
         !(object.confirmation_requested && object.changed);
}

void log_change(Registration at, const DeltaLogEntry& change) REQUIRES(lock) {
  DeltaObject& object = *at.object;
  if (!wants_changes(object)) return;
  if (at.registry->is_receiving()) {
    // Both sides have changed it, and what has been logged here no longer fits the lines.
    if (object.changed && !object.confirmation_requested) log_rebuild(at);
    return;
  }
  if (object.confirmation_requested) return;  // the confirmation will ask for a rebuild
  if (change.operation == kDeltaDelete) forget_line(at, change.line);
  if (change.operation != kDeltaRebuild) append_to_log(*at.registry, change);
  if (change.operation == kDeltaRebuild || at.registry->log.size() > kLongestLog) log_rebuild(at);
}

// What happens to a table as a whole, or is said about it.
void log_event(Registration at, u32 operation) REQUIRES(lock) {
  if (at.object->is_shared()) append_to_log(*at.registry, {at.id, operation, 0, 0});
  if (operation == kDeltaPop) at.object->ends_with = 0;
  if (operation == kDeltaDiscard) remove(at);
}

bool is_change(u32 operation) { return !is_notice(operation) && operation != kDeltaPop; }

void log_everywhere(const DELTA_HEAD& head, u32 operation, u32 line, u32 info) REQUIRES(lock) {
  bool wanted = !is_change(operation);
  for (Registration at = first_of(head), next; at; at = next) {
    next = find(at.object->next);
    if (is_change(operation)) {
      log_change(at, {at.id, operation, line, info});
      wanted = wanted || wants_changes(*at.object);
    } else {
      log_event(at, operation);
    }
  }
  if (!wanted) calm_of(head) = steps.load();
}

u32 tell_of_move(ZOP_HANDLE handle, ZOP_HANDLE other, bool where_chain_begins) {
  const ZopCntl* connection = active_connection(handle);
  if (!connection || !connection->delta.registry) return 0;
  const LockGuard guard(lock);
  u32 told = 0;
  for (const auto& [id, object] : connection->delta.registry->objects) {
    if (object.discarded || (object.head->lgHANDLE == handle) != where_chain_begins) continue;
    ox_tDetachHook(table_of(object.head), other);
    ++told;
  }
  return told;
}

}  // namespace

DELTA_HEAD* delta_head_make(TABH* table) {
  TableExtension2* extension = nullptr;
  if (!tables::attempt([&] { extension = ox_tabhExt2Init(table); })) return nullptr;
  return &extension->registration;
}

u32 ox_regtable(DELTA_HEAD* head, ZOP_HANDLE handle, const DELTA_INFO* info, bool* is_new,
                u32 requested_id) {
  ZopCntl* connection = zop_get_usable_cntl(handle);
  if (!connection || connection->state.closed) {
    {
      const LockGuard guard(lock);
      zop_error_printf(handle, u"ox_regtable:(%p (h:%d,i:%d v:%d), %d, %p(%d)\n", head,
                       head->lgHANDLE, head->lgLOGO, u32{head->va}, handle, info, requested_id);
    }
    OX_RAISE(u"DELTA_NO_ZOP_HANDLE", handle);
  }
  if (is_new) *is_new = true;
  if (connection->delta.off) return 0;

  const LockGuard guard(lock);
  take_info(*head, info);
  set_owner(*head);
  const Registration known = find_in_chain(*head, handle);
  // An earlier call that awaits its reply goes on with the partner's present copy.
  const u32 sent_in = known ? known.object->sent_in : 0;
  const bool is_free = sent_in == 0 || sent_in == connection->calls.awaited;
  // The partner has other lines by now.
  if (known && known.registry->has_unread(known.id)) return 0;
  if (known && known.object->is_shared() && is_free && !known.object->aside) {
    if (is_new) *is_new = false;
    known.object->named_in = known.registry->messages + 1;
    return known.id;
  }
  DeltaRegistry* registry = make_registry(*connection);
  if (!registry) return 0;
  const u32 id = known ? known.id : id_for_new_object(*registry, requested_id);
  const Registration entered = id != 0 ? enter(*registry, id, *head) : Registration{};
  if (entered) entered.object->brought_in = 0;  // the served call's parameter has lost it
  return entered.id;
}

bool delta_is_shared(ZOP_HANDLE handle, const TABH* table) {
  const DELTA_HEAD* head = delta_head_get(table);
  if (!head || !active_connection(handle)) return false;
  const LockGuard guard(lock);
  const Registration known = find_in_chain(*head, handle);
  return known && known.object->is_shared();
}

i32 ox_logentry(const DELTA_HEAD* registration, u32 operation, u32 line, u32 info) {
  const DELTA_HEAD& head = *registration;
  // Filling a table takes the lock only until the table is due to go whole.
  if (is_change(operation) && is_own(head) && calm_of(head) == steps) return 0;
  platform::announce_thread();  // it may do nothing but change a table
  const LockGuard guard(lock);
  if (operation == kTableUsed) {
    set_owner(head, 0);
  } else if (operation >= kLinesChangeSoon || operation == kDeltaUpdate ||
             operation == kDeltaDiscard) {
    prepare_change(head, operation);
  }
  if (operation == kDeltaConfirm || operation == kDeltaReject) {
    if (const Registration at = first_of(head)) {
      append_to_log(*at.registry, {at.id, operation, line, info});
    }
  } else if (operation < kLinesChangeSoon) {
    log_everywhere(head, operation, line, info);
  }
  return 0;
}

void delta_install_hook() { ox_tSetChangeHook(ox_logentry); }

bool delta_set_enabled(ZOP_HANDLE handle, bool suspend) {
  ZopCntl* connection = zop_get_usable_cntl(handle);
  if (!connection) return false;
  DeltaHead& delta = connection->delta;
  const bool before = delta.receiving_thread != nullptr;
  delta.receiving_thread = suspend ? platform::thread_mark() : nullptr;
  if (delta.registry) begin_step(*delta.registry);
  return before && !delta.off;
}

// ---- Upkeep ------------------------------------------------------------------------------------

void delta_detach_head(ZOP_HANDLE handle) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection || !connection->delta.registry) return;
  const LockGuard guard(lock);
  DeltaRegistry* registry = connection->delta.registry;
  while (!registry->objects.empty()) {
    auto& [id, object] = *registry->objects.begin();
    if (delta_traces_steps(*connection)) {
      zop_trace_printf(u"==== Delta  %3ld detaching (%s) hZop [%u] ID %u\n", id,
                       object.head->lgHANDLE == handle ? u"head" : u"leaf", handle, id);
    }
    remove({registry, id, &object});
  }
  delete std::exchange(connection->delta.registry, nullptr);
}

void delta_log_reset(ZOP_HANDLE handle) {
  ZopCntl* connection = zop_get_usable_cntl(handle);
  if (!connection || !connection->delta.registry) return;
  connection->delta.receiving_thread = nullptr;
  const LockGuard guard(lock);
  DeltaRegistry& registry = *connection->delta.registry;
  for (const DeltaLogEntry& entry : registry.log) {
    // The partner's copy will never catch up.
    DeltaObject* object = registry.find(entry.id);
    if (object && object->changed) object->withdrawn = true;
  }
  empty_log(registry);
}

void delta_mark_discarded(ZOP_HANDLE handle, u32 id) {
  if (!active_connection(handle)) return;
  const LockGuard guard(lock);
  if (const Registration known = find({handle, id})) known.object->discarded = true;
}

u32 delta_unlink_head(ZOP_HANDLE handle, ZOP_HANDLE other) {
  return tell_of_move(handle, other, true);
}

u32 delta_unlink_leaf(ZOP_HANDLE handle, ZOP_HANDLE other) {
  return tell_of_move(handle, other, false);
}

const DeltaObject* get_object_by_handle(ZOP_HANDLE handle, u32 id) {
  if (zop_handle_unusable(handle)) OX_RAISE(u"DELTA_NO_ZOP_HANDLE", handle);
  const LockGuard guard(lock);
  const Registration known = find({handle, id});
  static const DeltaObject placeholder = {.discarded = true};
  const bool is_given = known.registry && known.registry->has_given(id);
  return is_given && !known ? &placeholder : known.object;
}

u32 delta_real_length(ZOP_HANDLE handle, u32 id, DELTA_HEAD* head) {
  // Since the table was sent, a reply may have brought fields that this program does not know.
  if (table_of(head)->holds_received) return 0;
  if (head->info.va_ulen & 1) return head->info.ulen;
  const RuntimeDataId type = head->info.XTYP;
  u32 length = 0;
  u32 used = 0;
  const i32 result = zop_type_lengths(kOwnLayout, type, &length, &used);
  ZOP_TRACE(handle,
            u"Delta (%d): ID %u XTYP %02x%06x%08x GetRealLength returns %d, usedLen %d "
            u"totalLen %d\n",
            handle, id, runtime_data_kind(type), runtime_data_index(type),
            runtime_data_offset(type), result, used, length);
  const LockGuard guard(lock);
  head->info.va_ulen |= 1;
  return head->info.ulen = length == table_of(head)->line_width ? used : 0;
}
