// The tables of this side's calls until their replies have come (table_deltas.h).
#include <cstring>
#include <utility>

#include "call/delta_registry.h"
#include "call/owned_table.h"
#include "call/table_deltas.h"
#include "platform/clocks.h"
#include "tables/attempt.h"
#include "tables/table_operations.h"

using namespace deltas;
using platform::LockGuard;

namespace {

bool is_receiving(const Registration& at) {
  return at.registry->connection.delta.receiving_thread == this_thread();
}

// Whether the reply may bring changes to the lines as they are. While a later call is served that
// has brought the table, its function may change it like any other of its tables.
bool needs_lines(const Registration& at) REQUIRES(lock) {
  const DeltaObject& object = *at.object;
  const u64 served = at.registry->served_call;
  const bool is_served = object.brought_in == served && served != object.sent_during;
  const bool is_with_call = object.sent_in != 0 && !object.withdrawn;
  return is_with_call && !object.aside && !is_served && !is_receiving(at);
}

// False while another thread's message is at work on the lines, or on those kept aside for it.
bool take_over(const DELTA_HEAD& head, bool to_delete) {
  const LockGuard guard(lock);
  bool is_partners = false;
  for (Registration at = first_of(head); at; at = find(at.object->next)) {
    const bool is_in_use = at.object->is_touched && (to_delete || !at.object->aside);
    if (is_in_use && at.registry->toucher != this_thread()) return false;
    is_partners = is_partners || is_receiving(at);
  }
  if (!is_partners) head.thread = this_thread();
  return true;
}

std::optional<DeltaLink> next_to_keep(const DELTA_HEAD& head) {
  const LockGuard guard(lock);
  for (Registration at = first_of(head); at; at = find(at.object->next)) {
    if (needs_lines(at)) return at.link();
  }
  std::atomic_ref(head.ready_thread).store(this_thread(), std::memory_order_relaxed);
  return {};
}

void keep_lines(const TABH* table, DeltaLink link) {
  OwnedTable copy = copy_to_keep(table);
  const LockGuard guard(lock);
  const Registration at = find(link);
  if (at && needs_lines(at)) keep_aside(at, std::move(copy));
}

struct Answered {
  TABH* table;
  std::shared_ptr<TABH> lines;
};

// The next table of the innermost call whose lines the reply replaces.
std::optional<Answered> next_answered(DeltaRegistry& registry, bool succeeded) {
  const u32 call = registry.connection.calls.awaited;
  const LockGuard guard(lock);
  while (!registry.sent.empty()) {
    const Registration at = find({registry.connection.handle, registry.sent.back()});
    const u32 sent_in = at ? at.object->sent_in : 0;
    if (sent_in != 0 && sent_in < call) break;
    registry.sent.pop_back();
    if (sent_in == 0) continue;
    const bool has_reply = succeeded && is_expected(at) && !at.object->confirmation_requested;
    at.object->sent_in = 0;
    if (!at.object->aside) continue;
    claim(*at.object->head);
    if (has_reply) return Answered{table_of(at.object->head), std::exchange(at.object->aside, {})};
    give_up(at);
  }
  return {};
}

// Behind a call back. What the program has listed it leaves to the call until the reply.
void note_tables_left(DeltaRegistry& registry) {
  const LockGuard guard(lock);
  for (const u32 id : registry.sent) {
    DeltaObject* object = registry.find(id);
    if (!object || object->sent_in != registry.connection.calls.awaited) continue;
    object->is_left = is_expected({&registry, id, object});
  }
}

GetCode end_call(DeltaRegistry& registry, GetCode code) {
  while (const std::optional<Answered> answered = next_answered(registry, code == ZOPGET_OK)) {
    ox_tSwapLines(answered->table, answered->lines.get());
  }
  const LockGuard guard(lock);
  return code == ZOPGET_OK && registry.log_incomplete ? ZOPGET_NO_MEMORY : code;
}

}  // namespace

namespace deltas {

void prepare_change(const DELTA_HEAD& head) {
  const std::atomic_ref ready_thread(head.ready_thread);
  if (ready_thread.load(std::memory_order_relaxed) == this_thread()) return;
  while (!take_over(head, false)) platform::sleep_ms(1);
  while (const std::optional<DeltaLink> link = next_to_keep(head)) {
    keep_lines(table_of(&head), *link);
  }
}

void prepare_deletion(const DELTA_HEAD& head) {
  while (!take_over(head, true)) platform::sleep_ms(1);
}

OwnedTable copy_to_keep(const TABH* table) {
  OwnedTable copy(ItCreateU(u"as sent", table->line_width, 0, 0));
  if (!copy || !delta_head_make(copy.get())) return nullptr;
  copy->extension->second->registration.info = table->extension->second->registration.info;
  copy->record_width = table->record_width;
  copy->received_length = table->received_length;
  copy->holds_received = table->holds_received;
  const bool is_whole = tables::attempt([&] {
    for (u32 line = 1; line <= table->line_count; ++line) {
      std::memcpy(ox_tappend(copy.get(), nullptr), ox_tget(table, line), table->line_width);
    }
  });
  return is_whole ? std::move(copy) : nullptr;
}

void keep_aside(Registration at, OwnedTable copy) {
  at.object->aside = std::move(copy);
  if (at.object->aside) return;
  // The reply has nothing to change, and so must fail.
  at.registry->log_incomplete = true;
  at.object->sent_in = 0;
  give_up(at);
}

bool is_expected(Registration registration) {
  const DeltaRegistry& registry = *registration.registry;
  if (registry.drops_reply) return false;
  const u32 call = registry.connection.calls.awaited;
  if (!registry.expected || registration.object->sent_in != call) return true;
  const ZOP_TABLE* table = *registry.expected;
  while (table && table->name && table->ithandle != table_of(registration.object->head)) ++table;
  return table && table->name;
}

}  // namespace deltas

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
  known.object->is_left = false;
}

void delta_expect_reply(ZOP_HANDLE handle, const ZOP_TABLE* tables) {
  if (DeltaRegistry* registry = registry_of(handle)) registry->expected = tables;
}

void delta_drop_reply(ZOP_HANDLE handle) {
  if (DeltaRegistry* registry = registry_of(handle)) registry->drops_reply = true;
}

GetCode delta_receive_done(ZOP_HANDLE handle, GetCode code, bool awaited_reply) {
  DeltaRegistry* registry = registry_of(handle);
  if (!registry) return code;
  if (awaited_reply && !registry->sent.empty()) {
    if (code == ZOPGET_CALL) {
      note_tables_left(*registry);
    } else if (code != ZOPGET_INTERRUPTED) {
      code = end_call(*registry, code);
    }
  }
  registry->expected.reset();
  registry->drops_reply = false;
  return code;
}
