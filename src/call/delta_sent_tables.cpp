// The tables of this side's calls until their replies have come (table_deltas.h).
#include <cstring>
#include <utility>

#include "call/delta_registry.h"
#include "call/owned_table.h"
#include "call/table_deltas.h"
#include "tables/attempt.h"
#include "tables/table_change_log.h"
#include "tables/table_index_policy.h"
#include "tables/table_storage.h"

using namespace deltas;
using platform::LockGuard;

namespace {

// Whether a reply may bring changes to the lines as they are. While a later call is served that
// has brought the table, its function may change it like any other of its tables.
bool awaits_changes(const Registration& at) REQUIRES(lock) {
  const DeltaObject& object = *at.object;
  const u64 served = at.registry->served_call;
  const bool is_served = object.brought_in == served && served != object.sent_during;
  const bool is_with_call = object.sent_in != 0 && !object.withdrawn;
  return is_with_call && !object.aside && !is_served && !at.registry->is_receiving();
}

// Whether the partner's next call may rely on the lines as they are. Of a kept table that has been
// changed since the last message, nobody knows these any more.
bool must_survive(const Registration& at, bool is_deleted) REQUIRES(lock) {
  const DeltaObject& object = *at.object;
  const bool is_answered = object.brought_in != at.registry->served_call;
  const bool is_known = object.is_brought || object.may_return;
  const bool is_kept = is_known && !object.changed && is_answered;
  const bool is_relied_on = object.is_left || (is_deleted && is_kept);
  return is_relied_on && object.is_shared() && object.sent_in == 0 && !at.registry->is_receiving();
}

// The object gets a table of the library's own, until the next message has withdrawn it.
void let_survive(Registration at, OwnedTable lines) REQUIRES(lock) {
  if (!lines) return give_up(at);
  DeltaObject& object = *enter(*at.registry, at.id, lines->extension->second->registration).object;
  set_owner(*object.head, 0);
  object.is_brought = true;
  object.survivor = std::move(lines);
  append_to_log(*at.registry, {at.id, kDeltaReject, 0, 0});
}

OwnedTable take_lines(TABH* table) REQUIRES(lock) {
  OwnedTable taken = make_alike(table);
  if (taken) exchange_lines(taken.get(), table);
  return taken;
}

bool is_listed(const ZOP_TABLE* tables, const TABH* table) {
  while (tables && tables->name && tables->ithandle != table) ++tables;
  return tables && tables->name;
}

// The innermost call has been answered, or never will be. What has been kept aside, and changed by
// the reply, takes the place of the tables' lines.
void end_call(DeltaRegistry& registry, bool succeeded) REQUIRES(lock) {
  const u32 call = registry.connection.calls.awaited;
  for (; !registry.sent.empty(); registry.sent.pop_back()) {
    const Registration at = find({registry.connection.handle, registry.sent.back()});
    if (!at || at.object->sent_in == 0) continue;
    if (at.object->sent_in < call) return;
    const bool has_reply = succeeded && is_expected(at) && !at.object->confirmation_requested;
    at.object->sent_in = 0;
    if (!at.object->aside) continue;
    if (has_reply) {
      ox_tSwapLines(table_of(at.object->head), std::exchange(at.object->aside, {}).get());
    } else {
      give_up(at);
    }
  }
}

}  // namespace

namespace deltas {

void prepare_change(const DELTA_HEAD& head, u32 change) {
  set_owner(head);
  const bool is_deleted = change == kDeltaDiscard;
  TABH* const table = table_of(&head);
  Registration last;  // that needs the lines: it gets them as they are, if they go
  const auto give_last = [&](bool lines_go) UNCHECKED_LOCKING {
    if (!last) return;
    OwnedTable lines = lines_go ? take_lines(table) : copy_lines(table);
    last.object->sent_in != 0 ? keep_aside(last, std::move(lines))
                              : let_survive(last, std::move(lines));
  };
  for (Registration at = first_of(head); at; at = find(at.object->next)) {
    const bool is_needed = must_survive(at, is_deleted) || (!is_deleted && awaits_changes(at));
    if (!is_needed) {
      at.object->changed |= !at.object->aside && !at.registry->is_receiving();
      continue;
    }
    give_last(false);
    last = at;
  }
  give_last(is_deleted || change == kLinesGoSoon);
}

OwnedTable make_alike(const TABH* table) {
  OwnedTable made(ItCreateU(u"as sent", table->line_width, 0, 0));
  if (!made || !delta_head_make(made.get())) return nullptr;
  made->extension->second->registration.info = table->extension->second->registration.info;
  made->record_width = table->record_width;
  made->received_length = table->received_length;
  made->holds_received = table->holds_received;
  return made;
}

OwnedTable copy_lines(const TABH* table) {
  OwnedTable copy = make_alike(table);
  if (!copy || is_empty(table)) return copy;
  if (!tables::attempt([&] { tsvAppendBody(copy.get(), table->line_count); })) return nullptr;
  for (u32 line = 1; line <= table->line_count; ++line) {
    std::memcpy(tsvLineAddr(copy.get(), line - 1),
                tsvLineAddr(table, ox_tGetPhysLineNr(table, line)), table->line_width);
  }
  copy->line_count = table->line_count;
  return copy;
}

void keep_aside(Registration at, OwnedTable lines) {
  at.object->aside = std::move(lines);
  if (at.object->aside) return;
  // The reply has nothing to change, and so must fail.
  at.registry->log_incomplete = true;
  at.object->sent_in = 0;
  give_up(at);
}

bool is_expected(Registration registration) {
  const DeltaRegistry& registry = *registration.registry;
  const DeltaObject& object = *registration.object;
  if (registry.drops_reply) return false;
  return !registry.takes_reply || object.is_named ||
         object.sent_in != registry.connection.calls.awaited;
}

}  // namespace deltas

void delta_take(const TABH* table) {
  const DELTA_HEAD* head = delta_head_get(table);
  if (!head || is_own(*head)) return;
  const LockGuard guard(lock);
  set_owner(*head);
}

void delta_note_sent(ZOP_HANDLE handle, u32 id) {
  if (id == 0) return;
  const LockGuard guard(lock);
  const Registration known = find({handle, id});
  if (!known) return;
  DeltaRegistry& registry = *known.registry;
  try {
    registry.sent.push_back(id);
  } catch (const std::bad_alloc&) {
    registry.log_incomplete = true;
    return;
  }
  known.object->sent_in = registry.connection.calls.awaited;
  known.object->sent_during = registry.served_call;
  known.object->is_named = false;
  known.object->may_return |= registry.connection.calls.owed != 0;
  ++steps;  // the program may still be composing the call
}

void delta_expect_reply(ZOP_HANDLE handle, const ZOP_TABLE* tables) {
  for (const ZOP_TABLE* table = tables; table && table->name; ++table) delta_take(table->ithandle);
  DeltaRegistry* registry = registry_of(handle);
  if (!registry) return;
  registry->takes_reply = true;
  const LockGuard guard(lock);
  for (const u32 id : registry->sent) {
    DeltaObject* object = registry->find(id);
    if (!object || object->sent_in != registry->connection.calls.awaited) continue;
    object->is_named = is_listed(tables, table_of(object->head));
  }
}

void delta_drop_reply(ZOP_HANDLE handle) {
  if (DeltaRegistry* registry = registry_of(handle)) registry->drops_reply = true;
}

GetCode delta_receive_done(ZOP_HANDLE handle, GetCode code, bool awaited_reply) {
  DeltaRegistry* registry = registry_of(handle);
  if (!registry) return code;
  const LockGuard guard(lock);
  const bool has_ended = awaited_reply && code != ZOPGET_CALL && code != ZOPGET_INTERRUPTED;
  if (has_ended && !registry->sent.empty()) {
    end_call(*registry, code == ZOPGET_OK);
    if (code == ZOPGET_OK && registry->log_incomplete) code = ZOPGET_NO_MEMORY;
  }
  for (const u32 id : std::exchange(registry->copies, {})) {
    if (const Registration copy = find({handle, id})) give_up(copy);
  }
  registry->takes_reply = registry->drops_reply = false;
  return code;
}
