// What a partner says about the tables of which both sides keep a copy (table_deltas.h).
#include <cstring>
#include <utility>

#include "call/delta_registry.h"
#include "call/partner_fault.h"
#include "call/table_deltas.h"
#include "core/call_statistics.h"
#include "core/trace_files.h"
#include "tables/attempt.h"
#include "tables/table_operations.h"

using namespace deltas;
using platform::LockGuard;

namespace {

GetCode no_object(const ZopCntl& connection, u32 id) {
  if (connection.delta.trace_level > 0) delta_dump_all(nullptr, connection.handle);
  return partner_fault(connection.handle, u"DELTA_NO_OBJECT", {id});
}

bool has_given(const ZopCntl& connection, u32 id) {
  return connection.delta.registry && connection.delta.registry->has_given(id);
}

void reject(DeltaRegistry& registry, u32 id) REQUIRES(lock) {
  if (DeltaObject* object = registry.find(id)) object->withdrawn = true;
  if (id > registry.highest_id) trace_step(registry, kDeltaRegistered, id);
  registry.highest_id = std::max(registry.highest_id, id);
  append_to_log(registry, {id, kDeltaReject, 0, 0});
}

void apply_confirmation(Registration known, ConfirmCode code) REQUIRES(lock) {
  DeltaObject& object = *known.object;
  if (code == kConfirmRequested) {
    object.confirmation_requested = true;
    trace_step(*known.registry, kDeltaConfirmationRequested, known.id);
  } else if (code == kConfirmReceived) {
    const bool was_requested = std::exchange(object.confirmation_requested, false);
    trace_step(*known.registry, kDeltaConfirmed, known.id);
    if (was_requested && object.changed && object.is_shared()) log_rebuild(known);
  } else if (code == kConfirmWithdrawn) {
    object.withdrawn = true;
    // A reply may give up the copy behind its changes. Otherwise it will bring the table whole.
    if (!known.registry->expected) object.aside.reset();
    trace_step(*known.registry, kDeltaWithdrawn, known.id);
  } else if (code == kConfirmAccept && object.is_shared()) {
    append_to_log(*known.registry, {known.id, kDeltaConfirm, 0, 0});
  }
}

// Whether the table belongs to the thread that receives, or to the one that it does so for.
bool is_own(const Registration& at) REQUIRES(lock) {
  const u32 thread = at.object->head->thread;
  return thread == this_thread() || thread == at.registry->connection.delta.calling_thread;
}

// Changes reach the tables of this side's calls in any case. Of others, a client's own changes win.
bool takes_changes(const Registration& at) REQUIRES(lock) {
  const DeltaObject& object = *at.object;
  if (!is_expected(at)) return false;
  if (object.sent_in != 0) return true;
  const bool is_clients = zop_stx_is_calling(at.registry->connection) && object.changed &&
                          object.brought_in != at.registry->served_call;
  return is_own(at) && !is_clients;
}

// Whether a message may have the table as a parameter.
bool may_be_named(const Registration& at) REQUIRES(lock) {
  return at.object->sent_in != 0 || at.object->is_kept || is_own(at) ||
         !zop_stx_is_calling(at.registry->connection);
}

// The lines for the message: those of the table, or those kept aside. A call back must not touch a
// table of the outer call that the program may have handed on. Null without memory.
DELTA_HEAD* lines_of(const Registration& at) REQUIRES(lock) {
  const DeltaObject& object = *at.object;
  const bool may_be_elsewhere = object.sent_in != 0 && !at.registry->expected && !object.is_left;
  if (may_be_elsewhere && !object.aside) keep_aside(at, copy_to_keep(table_of(object.head)));
  if (object.aside) return &object.aside->extension->second->registration;
  return object.withdrawn ? nullptr : object.head;
}

// The table that changes are played back on. Null when there is none.
DELTA_HEAD* playable(ZOP_HANDLE handle, u32 id) REQUIRES(lock) {
  const Registration known = find({handle, id});
  if (!known || known.object->discarded || known.object->withdrawn) return nullptr;
  if (!takes_changes(known)) {
    give_up(known);
    return nullptr;
  }
  DELTA_HEAD* head = lines_of(known);
  const u32 caller = known.registry->connection.delta.calling_thread;
  if (head == known.object->head && !known.object->is_touched) {
    claim(*head, caller != 0 ? caller : this_thread());
  }
  if (head) touch(known);
  return head;
}

void copy_lines(TABH* target, const TABH* source) {
  ox_tRefreshFlat(target);
  const u32 width = std::min(target->line_width, source->line_width);
  for (u32 line = 1; line <= source->line_count; ++line) {
    std::memcpy(ox_tappend(target, nullptr), ox_tget(source, line), width);
  }
}

GetCode relocate(ZOP_HANDLE handle, u32 id, const DELTA_HEAD& from, TABH* target, bool is_copy) {
  DELTA_HEAD* head = delta_head_make(target);
  if (!head) return ZOPGET_NO_MEMORY;
  {
    const LockGuard guard(lock);
    const Registration old = find({handle, id});
    if (!old) return ZOPGET_NO_MEMORY;  // to touch it: another thread has deleted it
    if (const Registration other = find_in_chain(*head, handle)) {
      give_up(other);
      remove(other);
    }
    const bool changed = old.object->changed;
    take_info(*head, &from.info);
    const Registration moved = enter(*old.registry, id, *head);  // its entry is there already
    head->lo = 1;
    if (changed) log_rebuild(moved);
    moved.object->ends_soon = is_copy;
    touch(moved);
    trace_step(*moved.registry, kDeltaRelocated, id, head);
  }
  const bool copied = tables::attempt([&] { copy_lines(target, table_of(&from)); });
  return copied ? ZOPGET_OK : ZOPGET_NO_MEMORY;
}

}  // namespace

GetCode delta_receive_table(ZOP_HANDLE handle, u32 id, TABH* table, const DELTA_INFO* info) {
  ZopCntl* connection = active_connection(handle);
  if (!connection || (id == 0 && !delta_head_get(table))) return ZOPGET_OK;
  DELTA_HEAD* head = table ? delta_head_make(table) : nullptr;
  if (table && !head) return ZOPGET_NO_MEMORY;

  const LockGuard guard(lock);
  if (const Registration other = head ? find_in_chain(*head, handle) : Registration{};
      other && other.id != id) {
    give_up(other);
    // A server that answers with a table of its own is likely to delete it, and could tell so only
    // after the next call has relied on it.
    head = nullptr;
  }
  if (id == 0) return ZOPGET_OK;

  DeltaRegistry* registry = make_registry(*connection);
  if (!registry) return ZOPGET_NO_MEMORY;
  if (head) {
    take_info(*head, info);
    const Registration entered = enter(*registry, id, *head);
    if (!entered) return ZOPGET_NO_MEMORY;
    entered.object->is_lent = entered.object->is_kept = registry->caller != 0;
    append_to_log(*registry, {id, kDeltaConfirm, 0, 0});
  } else {
    reject(*registry, id);
  }
  return registry->log_incomplete ? ZOPGET_NO_MEMORY : ZOPGET_OK;
}

std::shared_ptr<TABH> delta_kept_aside(ZOP_HANDLE handle, u32 id) {
  const LockGuard guard(lock);
  const Registration known = find({handle, id});
  return known ? known.object->aside : nullptr;
}

GetCode delta_link_table(ZOP_HANDLE handle, u32 id, TABH** table, bool* is_copy) {
  const ZopCntl* connection = zop_get_usable_cntl(handle);
  if (!connection) return ZOPGET_NO_HANDLE;
  const DELTA_HEAD* head = nullptr;
  std::shared_ptr<TABH> aside;
  if (!connection->delta.off) {
    const LockGuard guard(lock);
    const Registration known = find({handle, id});
    if (known && known.object->is_shared() && may_be_named(known)) {
      head = lines_of(known);
      if (head) touch(known);
      aside = known.object->aside;
      known.object->is_lent = !aside && known.registry->caller != 0;
      if (head && !aside) claim(*head);
    }
  }
  if (!head) return no_object(*connection, id);
  if (!*table && aside) {
    *table = ItCreateU(u"as sent", aside->line_width, 0, 0);
    if (!*table) return ZOPGET_NO_MEMORY;
    *is_copy = true;
  }
  if (*table && *table != table_of(head)) return relocate(handle, id, *head, *table, *is_copy);
  *table = table_of(head);
  return ZOPGET_OK;
}

GetCode ox_confirm(ZOP_HANDLE handle, u32 id, ConfirmCode code) {
  ZopCntl* connection = active_connection(handle);
  if (!connection) return ZOPGET_OK;
  if (code == kConfirmReject) {
    const DeltaRegistry* registry = connection->delta.registry;
    const u32 next_id = registry ? registry->highest_id + 1 : 1;
    if (id == 0 || (id != next_id && !has_given(*connection, id))) {
      return partner_fault(handle, u"CALL_FUNCTION_OBJECT_ID", {id, next_id});
    }
    return delta_receive_table(handle, id, nullptr, nullptr);
  }
  if (!has_given(*connection, id)) return no_object(*connection, id);
  const LockGuard guard(lock);
  if (const Registration known = find({handle, id})) apply_confirmation(known, code);
  return ZOPGET_OK;
}

GetCode delta_find_table(ZOP_HANDLE handle, u32 id, DELTA_HEAD** head) {
  *head = delta_table_of(handle, id);
  const ZopCntl* connection = active_connection(handle);
  return !connection || has_given(*connection, id) ? ZOPGET_OK : no_object(*connection, id);
}

DELTA_HEAD* delta_table_of(ZOP_HANDLE handle, u32 id) {
  if (!active_connection(handle)) return nullptr;
  const LockGuard guard(lock);
  return playable(handle, id);
}

GetCode ox_deltapb(ZOP_HANDLE handle, const DeltaLogEntry* change, void** line) {
  if (line) *line = nullptr;
  DELTA_HEAD* head = nullptr;
  if (const GetCode failure = delta_find_table(handle, change->id, &head)) return failure;
  if (!head) {
    ZOP_TRACE(handle, u"==== ox_deltapb: handle %u, id %u do not exist any more\n", handle,
              change->id);
    return ZOPGET_OK;
  }
  {
    // Tables have no use for the start and the end of a playback; dumps show this mark.
    const LockGuard guard(lock);
    if (const Registration known = find({handle, change->id})) {
      known.object->playback_running = change->operation != kDeltaRebuild;
    }
  }
  i32 result = 0;
  if (!tables::attempt(
          [&] { result = ox_tOp(table_of(head), change->operation, change->line, line); })) {
    return ZOPGET_NO_MEMORY;
  }
  if (result == 0) return ZOPGET_OK;
  return partner_fault(handle, u"DELTA_INVALID_LINE",
                       {change->id, change->operation, change->line, change->info});
}
