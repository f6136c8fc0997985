// What a partner says about the tables of which both sides keep a copy (table_deltas.h).
#include <cstring>
#include <utility>

#include "call/delta_registry.h"
#include "call/partner_fault.h"
#include "call/table_deltas.h"
#include "core/call_statistics.h"
#include "core/dialogue.h"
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
    if (!known.registry->takes_reply) object.aside.reset();
    trace_step(*known.registry, kDeltaWithdrawn, known.id);
    if (object.is_left && object.sent_in == 0) remove(known);
  } else if (code == kConfirmAccept && object.is_shared()) {
    append_to_log(*known.registry, {known.id, kDeltaConfirm, 0, 0});
  }
}

// Changes reach the tables of this side's calls in any case. Of others, one that this side has
// changed too takes none, as its lines are no longer those that the partner means; unless the
// program already has it from this very call.
bool takes_changes(const Registration& at) REQUIRES(lock) {
  const DeltaObject& object = *at.object;
  if (!is_expected(at)) return false;
  if (object.sent_in != 0) return true;
  return may_change(at) && (!object.changed || object.brought_in == at.registry->served_call);
}

// Whether a message may have the table as a parameter.
bool may_be_named(const Registration& at) REQUIRES(lock) {
  return at.object->sent_in != 0 || may_read(at) || !zop_stx_is_calling(at.registry->connection);
}

// The lines for the message: those of the table, or those kept aside. A table of an outstanding
// call may be elsewhere, unless the program has left it to the receive. One that is only at rest
// gives a copy. Null without memory.
TABH* lines_of(const Registration& at) REQUIRES(lock) {
  DeltaObject& object = *at.object;
  TABH* const table = table_of(object.head);
  const bool may_be_elsewhere = object.sent_in != 0 && !(object.is_named && is_own(*object.head));
  const bool is_at_rest =
      object.sent_in == 0 && may_read(at) && is_programs(object) && !is_own(*object.head);
  // A server's threads have agreed who of them changes its tables.
  const bool is_passed_on =
      tables::is_anothers(table) && !zop_stx_is_calling(at.registry->connection);
  if ((may_be_elsewhere || (is_at_rest && !is_passed_on)) && !object.aside) {
    keep_aside(at, copy_lines(table));
  }
  if (object.aside) return object.aside.get();
  return object.withdrawn ? nullptr : table;
}

// Whether the receive under way has named the table, and so has it to itself.
bool is_in_hand(const Registration& at) REQUIRES(lock) {
  const DeltaObject& object = *at.object;
  const DeltaRegistry& registry = *at.registry;
  if (object.aside || !is_own(*object.head)) return false;
  if (!registry.takes_reply) return object.brought_in == registry.served_call;
  return object.is_named && object.sent_in == registry.connection.calls.awaited;
}

void append_lines(TABH* target, const TABH* source) {
  ox_tRefreshFlat(target);
  const u32 width = std::min(target->line_width, source->line_width);
  for (u32 line = 1; line <= source->line_count; ++line) {
    std::memcpy(ox_tappend(target, nullptr), ox_tget(source, line), width);
  }
}

GetCode relocate(Registration old, const TABH* from, TABH* target, bool is_copy) REQUIRES(lock) {
  DELTA_HEAD* head = delta_head_make(target);
  if (!head) return ZOPGET_NO_MEMORY;
  DeltaRegistry& registry = *old.registry;
  if (const Registration other = find_in_chain(*head, registry.connection.handle)) {
    give_up(other);
    remove(other);
  }
  const bool changed = old.object->changed;
  // One of them may be from.
  const OwnedTable kept[] = {std::move(old.object->aside), std::move(old.object->survivor)};
  take_info(*head, &from->extension->second->registration.info);
  const Registration moved = enter(registry, old.id, *head);  // its entry is there already
  head->lo = 1;
  if (changed) log_rebuild(moved);
  if (is_copy) registry.copies.push_back(old.id);
  trace_step(registry, kDeltaRelocated, old.id, head);
  return tables::attempt([&] { append_lines(target, from); }) ? ZOPGET_OK : ZOPGET_NO_MEMORY;
}

GetCode hand_out(Registration known, TABH* lines, TABH** table, bool* is_copy) REQUIRES(lock) {
  if (!*table && known.object->survivor) {
    known.object->since = known.registry->log_end();  // so that it isn't withdrawn
    known.object->survivor.release();                 // but the program's from now on
    *is_copy = true;
  } else if (!*table && known.object->aside) {
    *table = ItCreateU(u"as sent", lines->line_width, 0, 0);
    if (!*table) return ZOPGET_NO_MEMORY;
    *is_copy = true;
  }
  if (*table && *table != lines) return relocate(known, lines, *table, *is_copy);
  set_owner(*known.object->head);
  *table = lines;
  return ZOPGET_OK;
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
    entered.object->is_brought = !zop_awaits_reply(*connection);
    append_to_log(*registry, {id, kDeltaConfirm, 0, 0});
  } else {
    reject(*registry, id);
  }
  return registry->log_incomplete ? ZOPGET_NO_MEMORY : ZOPGET_OK;
}

GetCode delta_link_table(ZOP_HANDLE handle, u32 id, TABH** table, bool* is_copy) {
  const ZopCntl* connection = zop_get_usable_cntl(handle);
  if (!connection) return ZOPGET_NO_HANDLE;
  if (!connection->delta.off) {
    const LockGuard guard(lock);
    const Registration known = find({handle, id});
    const bool is_there = known && known.object->is_shared() && may_be_named(known);
    if (TABH* lines = is_there ? lines_of(known) : nullptr) {
      return hand_out(known, lines, table, is_copy);
    }
  }
  return no_object(*connection, id);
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
  if (!has_given(*connection, id)) {
    // The partner gives up what came with a call whose values nobody here has read.
    return code == kConfirmWithdrawn ? ZOPGET_OK : no_object(*connection, id);
  }
  const LockGuard guard(lock);
  if (const Registration known = find({handle, id})) apply_confirmation(known, code);
  return ZOPGET_OK;
}

GetCode delta_expect_changes(ZOP_HANDLE handle, u32 id, u32* width) {
  const ZopCntl* connection = active_connection(handle);
  if (connection && !has_given(*connection, id)) return no_object(*connection, id);
  const LockGuard guard(lock);
  const Registration known = connection ? find({handle, id}) : Registration{};
  const bool is_there = known && !known.object->discarded && !known.object->withdrawn;
  *width = is_there ? table_of(known.object->head)->line_width : 0;
  return ZOPGET_OK;
}

GetCode delta_begin_rebuild(ZOP_HANDLE handle, u32 id, bool changes_wait, OwnedTable* lines) {
  u32 width;
  if (const GetCode failure = delta_expect_changes(handle, id, &width)) return failure;
  const LockGuard guard(lock);
  const Registration known = width != 0 ? find({handle, id}) : Registration{};
  if (!known || !takes_changes(known)) return ZOPGET_OK;
  TABH* const table = lines_of(known);
  if (table) *lines = make_alike(table);
  if (!*lines) return ZOPGET_NO_MEMORY;
  // Else a large table would take its memory twice.
  if (!changes_wait && is_in_hand(known)) ox_tSwapLines(table, lines->get());
  return ZOPGET_OK;
}

GetCode delta_end_rebuild(ZOP_HANDLE handle, u32 id, TABH* lines) {
  const LockGuard guard(lock);
  const DELTA_HEAD* head = delta_table_of(handle, id);
  if (!head) return ZOPGET_OK;
  if (!lines) {
    give_up(find({handle, id}));
    return ZOPGET_OK;
  }
  const u32 width = table_of(head)->line_width;  // another one if the object has moved
  if (width != lines->line_width) return partner_fault(handle, u"CALL_FUNCTION_TABINFO", {width});
  ox_tSwapLines(table_of(head), lines);
  return ZOPGET_OK;
}

DELTA_HEAD* delta_table_of(ZOP_HANDLE handle, u32 id) {
  if (!active_connection(handle)) return nullptr;
  const LockGuard guard(lock);
  const Registration known = find({handle, id});
  if (!known || known.object->discarded || known.object->withdrawn) return nullptr;
  TABH* lines = nullptr;
  if (takes_changes(known)) {
    lines = lines_of(known);
  } else {
    give_up(known);
  }
  return lines ? &lines->extension->second->registration : nullptr;
}

GetCode ox_deltapb(ZOP_HANDLE handle, const DeltaLogEntry* change, void** line) {
  if (line) *line = nullptr;
  const ZopCntl* connection = active_connection(handle);
  if (connection && !has_given(*connection, change->id)) return no_object(*connection, change->id);
  const LockGuard guard(lock);
  const DELTA_HEAD* head = delta_table_of(handle, change->id);
  if (!head) {
    ZOP_TRACE(handle, u"==== ox_deltapb: handle %u, id %u do not exist any more\n", handle,
              change->id);
    return ZOPGET_OK;
  }
  // Tables have no use for the start and the end of a playback; dumps show this mark.
  find({handle, change->id}).object->playback_running = change->operation != kDeltaRebuild;
  i32 result = 0;
  if (!tables::attempt(
          [&] { result = ox_tOp(table_of(head), change->operation, change->line, line); })) {
    return ZOPGET_NO_MEMORY;
  }
  if (result == 0) return ZOPGET_OK;
  return partner_fault(handle, u"DELTA_INVALID_LINE",
                       {change->id, change->operation, change->line, change->info});
}
