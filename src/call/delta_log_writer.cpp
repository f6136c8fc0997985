// Sends a connection's log (table_deltas.h). What an entry asks for is settled under the lock and
// written without it, since a write may wait for long and may close the connection.
#include <utility>

#include "call/delta_registry.h"
#include "call/small_containers.h"
#include "call/structure_types.h"
#include "call/table_deltas.h"
#include "call/table_writer.h"
#include "core/connection_errors.h"
#include "core/error_file.h"
#include "tables/raise.h"

using namespace deltas;
using platform::LockGuard;

namespace {

// With a head it is a change of that table, else a confirmation or a withdrawal.
struct Due {
  DeltaLogEntry entry;
  DELTA_HEAD* head;
};

std::optional<Due> settle(DeltaRegistry& registry, std::size_t index) REQUIRES(lock) {
  const DeltaLogEntry entry = registry.log[index];
  DeltaObject* object = registry.find(entry.id);
  if (entry.id == 0 || (object && registry.log_start + index < object->since)) return {};
  if (is_notice(entry.operation)) return Due{entry, nullptr};
  if (!object || !object->is_shared()) return {};
  if (entry.operation == kDeltaPop) {
    object->discarded = true;
    return Due{entry, nullptr};
  }
  if (object->head->thread != this_thread()) {
    object->withdrawn = true;
    return Due{{entry.id, kDeltaReject, 0, 0}, nullptr};
  }
  if (object->rebuild_pending && entry.operation != kDeltaRebuild) return {};
  object->changed = false;
  touch({&registry, entry.id, object});
  if (std::exchange(object->rebuild_pending, false)) claim(*object->head);
  return Due{entry, object->head};
}

// Empties the log behind its last entry.
std::optional<Due> next_due(DeltaRegistry& registry, std::size_t* index) {
  const LockGuard guard(lock);
  while (*index < registry.log.size()) {
    if (const std::optional<Due> due = settle(registry, (*index)++)) return due;
  }
  empty_log(registry);
  return {};
}

std::optional<DeltaLogEntry> next_notice(DeltaRegistry& registry, std::size_t* index) {
  const LockGuard guard(lock);
  for (; registry.pending != 0 && *index < registry.log.size(); ++*index) {
    DeltaLogEntry& entry = registry.log[*index];
    if (entry.id == 0 || !is_notice(entry.operation)) continue;
    const std::optional<Due> due = settle(registry, *index);
    entry.id = 0;  // sent
    --registry.pending;
    if (due) return due->entry;
  }
  return {};
}

IoCode put_notice(const ZopCntl& connection, const DeltaLogEntry& entry) {
  const bool confirms = entry.operation == kDeltaConfirm;
  delta_trace_at(connection, 2, confirms ? kDeltaSendConfirm : kDeltaSendWithdraw, entry.id);
  return delta_put_be32(connection.handle, confirms ? kIdDeltaConfirm : kIdDeltaWithdraw, entry.id);
}

IoCode delta_put_register(const DeltaRegistry& registry, const Due& due) {
  const auto& [entry, head] = due;
  const ZOP_HANDLE handle = registry.connection.handle;
  TABH* table = table_of(head);
  trace_step(registry, kDeltaSent, entry.id, &entry);
  delta_trace_at(registry.connection, 2, kDeltaSendFull, entry.id, head);
  if (const IoCode failure =
          put_numbers(handle, kIdDeltaFull, kDeltaRebuild, entry.id, table->line_count)) {
    return failure;
  }
  return zop_send_table_delta(handle, table->extension->second,
                              delta_real_length(handle, entry.id, head));
}

IoCode delta_put_operations(const DeltaRegistry& registry, const Due& due) {
  const auto& [entry, head] = due;
  const ZopCntl& connection = registry.connection;
  const ZOP_HANDLE handle = connection.handle;
  const TABH* table = table_of(head);
  void* line = nullptr;
  // By its slot: the line's number may have changed since.
  const i32 access = ox_tLineAccess(table, entry.operation, entry.info, &line);
  if (access < 0) {
    if (connection.delta.trace_level > 0) delta_dump_all(&registry, handle);
    OX_RAISE_AS(u"ox_zopplog", u"DELTA_INVALID_LINE", entry.id, entry.operation, entry.line,
                entry.info);
  }
  trace_step(registry, access > 0 ? kDeltaIgnored : kDeltaSent, entry.id, &entry);
  if (access > 0) return ZOPIO_OK;

  delta_trace_at(connection, 2, line ? kDeltaSendLogMore : kDeltaSendLog, entry.id, head);
  const IoCode result = put_numbers(handle, line ? kIdDeltaLogMore : kIdDeltaLog, entry.operation,
                                    entry.id, entry.line);
  if (result != ZOPIO_OK || !line) return result;

  delta_trace_at(connection, 2, kDeltaSendData, entry.id, head);
  const ZOP_TYPEHANDLE type = zop_line_type_of(*head);
  const u32 length =
      zop_length_to_send(connection, table, type, delta_real_length(handle, entry.id, head), line);
  if (connection.format.char_size != sizeof(VEM_UC)) {
    return zopSendTableEntryLib(handle, kIdDeltaData, nullptr, line, length, type);
  }
  return ox_zopput(handle, kIdDeltaData, line, length);
}

IoCode put_due(const DeltaRegistry& registry, const Due& due) {
  if (due.head) {
    return due.entry.operation == kDeltaRebuild ? delta_put_register(registry, due)
                                                : delta_put_operations(registry, due);
  }
  trace_step(registry, kDeltaSent, due.entry.id, &due.entry);
  return put_notice(registry.connection, due.entry);
}

bool is_complete(const DeltaRegistry& registry) {
  const LockGuard guard(lock);
  return !registry.log_incomplete;
}

// The call that is being dropped may hold changes and confirmations for any object. One that the
// partner has passed over in an earlier message is unknown there, and cannot be withdrawn.
void withdraw_all(DeltaRegistry& registry) {
  const LockGuard guard(lock);
  for (auto& [id, object] : registry.objects) {
    if (object.messages_before + 1 == registry.messages) object.confirmation_requested = false;
    give_up({&registry, id, &object});
  }
}

// Lets the tables go whose lines have been written, also when the connection has failed or gone.
struct LettingGo {
  ZOP_HANDLE handle;
  ~LettingGo() {
    if (DeltaRegistry* registry = registry_of(handle)) let_go(*registry);
  }
};

// Null when there is nothing to send. A log that will never be sent is dropped.
DeltaRegistry* sending_registry(ZOP_HANDLE handle) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return nullptr;
  DeltaRegistry* registry = connection->delta.registry;
  if (!registry) return nullptr;
  const bool drops_call = std::exchange(registry->call_unread, false);
  if (!active_connection(handle)) {
    delta_log_reset(handle);
    return nullptr;
  }
  if (drops_call) withdraw_all(*registry);
  return registry;
}

}  // namespace

IoCode delta_put_be32(ZOP_HANDLE handle, u16 id, u32 value) {
  return value != 0 ? put_numbers(handle, id, value) : ZOPIO_OK;
}

IoCode delta_send_pending(ZOP_HANDLE handle) {
  DeltaRegistry* registry = sending_registry(handle);
  if (!registry) return ZOPIO_OK;
  for (std::size_t index = 0; const auto notice = next_notice(*registry, &index);) {
    trace_step(*registry, kDeltaSentUrgently, notice->id, &*notice);
    if (const IoCode failure = put_notice(registry->connection, *notice)) return failure;
  }
  return ZOPIO_OK;
}

IoCode ox_zopplog(ZOP_HANDLE handle) {
  DeltaRegistry* registry = sending_registry(handle);
  if (!registry) return ZOPIO_OK;
  ++registry->messages;
  if (!is_complete(*registry)) {
    zop_error_printf(handle, u"DELTA_NOMEM in ox_logentry\n");
    return zop_fail(registry->connection, ZOPIO_ERROR_NOMEM);
  }
  const LettingGo letting_go = {handle};
  for (std::size_t index = 0; const auto due = next_due(*registry, &index);) {
    if (const IoCode failure = put_due(*registry, *due)) return failure;
  }
  return ZOPIO_OK;
}
