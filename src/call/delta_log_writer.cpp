// Sends a connection's log (table_deltas.h). What its entries ask for is taken in one step under
// the lock, and written without it, since a write may wait for long and may close the connection.
#include <cstring>
#include <new>
#include <optional>

#include "call/delta_reader.h"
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

struct CopiedLine {
  std::size_t start;  // in DueChanges::lines
  u32 length;
  ZOP_TYPEHANDLE type;
};

// A change or a notice, with all that it takes to write it.
struct Due {
  DeltaLogEntry entry;
  std::optional<CopiedLine> line = {};
  bool lacks_line = false;
  TABH* table = nullptr;      // to go whole: one that the message has named, or else
  OwnedTable copy = nullptr;  // this copy
};

struct DueChanges {
  std::vector<Due> entries;
  std::vector<u8> lines;
};

// ---- Under the lock ----------------------------------------------------------------------------

// The id has begun another life since.
bool is_outdated(DeltaRegistry& registry, std::size_t index) REQUIRES(lock) {
  const DeltaObject* object = registry.find(registry.log[index].id);
  return object && registry.log_start + index < object->since;
}

// The partner learns of a withdrawal now, and no longer relies on a table that has been left to the
// program, or that outlives the program's.
void end_left(DeltaRegistry& registry, const DeltaLogEntry& notice) REQUIRES(lock) {
  DeltaObject* object = notice.operation == kDeltaReject ? registry.find(notice.id) : nullptr;
  if (object && (object->survivor || object->is_left)) remove({&registry, notice.id, object});
}

Due due_table(const Registration& at, const DeltaLogEntry& entry) REQUIRES(lock) {
  DELTA_HEAD* const head = at.object->head;
  at.object->rebuild_pending = false;
  trace_step(*at.registry, kDeltaSent, entry.id, &entry);
  delta_trace_at(at.registry->connection, 2, kDeltaSendFull, entry.id, head);
  Due due = {.entry = entry, .table = table_of(head)};
  if (at.object->named_in == at.registry->messages) return due;
  due.copy = copy_lines(due.table);
  if (!due.copy) throw std::bad_alloc();
  due.table = due.copy.get();
  return due;
}

CopiedLine copy_line(const Registration& at, const void* line, std::vector<u8>& lines)
    REQUIRES(lock) {
  constexpr std::size_t kAlignment = 8;
  const ZopCntl& connection = at.registry->connection;
  DELTA_HEAD* const head = at.object->head;
  delta_trace_at(connection, 2, kDeltaSendData, at.id, head);
  const ZOP_TYPEHANDLE type = zop_line_type_of(*head);
  const u32 used = delta_real_length(connection.handle, at.id, head);
  const u32 length = zop_length_to_send(connection, table_of(head), type, used, line);
  const std::size_t start = (lines.size() + kAlignment - 1) / kAlignment * kAlignment;
  lines.resize(start + length);
  std::memcpy(&lines[start], line, length);
  return {start, length, type};
}

void take_change(const Registration& at, const DeltaLogEntry& entry, DueChanges& due)
    REQUIRES(lock) {
  if (at.object->rebuild_pending && entry.operation != kDeltaRebuild) return;
  at.object->changed = false;
  if (entry.operation == kDeltaRebuild) return due.entries.push_back(due_table(at, entry));

  void* line = nullptr;
  // By its slot: the line's number may have changed since.
  const i32 access = ox_tLineAccess(table_of(at.object->head), entry.operation, entry.info, &line);
  trace_step(*at.registry, access > 0 ? kDeltaIgnored : kDeltaSent, entry.id, &entry);
  if (access > 0) return;
  delta_trace_at(at.registry->connection, 2, line ? kDeltaSendLogMore : kDeltaSendLog, entry.id,
                 at.object->head);
  due.entries.push_back({.entry = entry, .lacks_line = access < 0});
  if (line) due.entries.back().line = copy_line(at, line, due.lines);
}

void take_entry(DeltaRegistry& registry, std::size_t index, DueChanges& due) REQUIRES(lock) {
  DeltaLogEntry entry = registry.log[index];
  if (entry.id == 0 || is_outdated(registry, index)) return;
  if (!is_notice(entry.operation)) {
    const Registration at = {&registry, entry.id, registry.find(entry.id)};
    if (!at || !at.object->is_shared()) return;
    if (entry.operation == kDeltaPop) {
      at.object->discarded = true;
    } else if (may_read(at)) {
      return take_change(at, entry, due);
    } else {
      at.object->withdrawn = true;
      entry = {entry.id, kDeltaReject, 0, 0};
    }
  }
  trace_step(registry, kDeltaSent, entry.id, &entry);
  due.entries.push_back({entry});
  end_left(registry, entry);
}

// Throws std::bad_alloc, also when an entry has been lost before.
DueChanges take_log(DeltaRegistry& registry) {
  const LockGuard guard(lock);
  ++registry.messages;
  if (registry.log_incomplete) throw std::bad_alloc();
  DueChanges due;
  for (std::size_t i = 0; i < registry.log.size(); ++i) take_entry(registry, i, due);
  empty_log(registry);
  return due;
}

// The next confirmation or withdrawal, which is then gone from the log.
std::optional<DeltaLogEntry> next_notice(DeltaRegistry& registry, std::size_t* index) {
  const LockGuard guard(lock);
  while (registry.pending != 0 && *index < registry.log.size()) {
    const std::size_t at = (*index)++;
    DeltaLogEntry& entry = registry.log[at];
    if (entry.id == 0 || !is_notice(entry.operation)) continue;
    const bool is_due = !is_outdated(registry, at);
    const DeltaLogEntry notice = entry;
    entry.id = 0;
    --registry.pending;
    if (!is_due) continue;
    end_left(registry, notice);
    return notice;
  }
  return {};
}

// ---- Without it --------------------------------------------------------------------------------

IoCode put_notice(const ZopCntl& connection, const DeltaLogEntry& entry) {
  const bool confirms = entry.operation == kDeltaConfirm;
  delta_trace_at(connection, 2, confirms ? kDeltaSendConfirm : kDeltaSendWithdraw, entry.id);
  return delta_put_be32(connection.handle, confirms ? kIdDeltaConfirm : kIdDeltaWithdraw, entry.id);
}

IoCode delta_put_register(ZOP_HANDLE handle, const Due& due) {
  TableExtension2* const extension = due.table->extension->second;
  if (const IoCode failure =
          put_numbers(handle, kIdDeltaFull, kDeltaRebuild, due.entry.id, due.table->line_count)) {
    return failure;
  }
  return zop_send_table_delta(handle, extension,
                              delta_real_length(handle, due.entry.id, &extension->registration));
}

IoCode delta_put_operations(const ZopCntl& connection, const Due& due, const u8* lines) {
  const DeltaLogEntry& entry = due.entry;
  const ZOP_HANDLE handle = connection.handle;
  if (due.lacks_line) {
    if (connection.delta.trace_level > 0) delta_dump_all(nullptr, handle);
    OX_RAISE_AS(u"ox_zopplog", u"DELTA_INVALID_LINE", entry.id, entry.operation, entry.line,
                entry.info);
  }
  const IoCode result = put_numbers(handle, due.line ? kIdDeltaLogMore : kIdDeltaLog,
                                    entry.operation, entry.id, entry.line);
  if (result != ZOPIO_OK || !due.line) return result;
  const auto& [start, length, type] = *due.line;
  if (connection.format.char_size != sizeof(VEM_UC)) {
    return zopSendTableEntryLib(handle, kIdDeltaData, nullptr, lines + start, length, type);
  }
  return ox_zopput(handle, kIdDeltaData, lines + start, length);
}

IoCode put_due(const ZopCntl& connection, const Due& due, const u8* lines) {
  if (due.table) return delta_put_register(connection.handle, due);
  const u32 operation = due.entry.operation;
  if (is_notice(operation) || operation == kDeltaPop) return put_notice(connection, due.entry);
  return delta_put_operations(connection, due, lines);
}

// Null when there is nothing to send. A log that will never be sent is dropped.
DeltaRegistry* sending_registry(ZOP_HANDLE handle) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return nullptr;
  DeltaRegistry* registry = connection->delta.registry;
  if (!registry) return nullptr;
  if (!active_connection(handle)) {
    delta_log_reset(handle);
    return nullptr;
  }
  begin_step(*registry);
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
  if (const GetCode failure = zop_play_back_unread(handle)) {
    const bool lacks_memory = failure == ZOPGET_NO_MEMORY;
    return zop_fail(registry->connection, lacks_memory ? ZOPIO_ERROR_NOMEM : ZOPIO_ERROR_INTERNAL);
  }
  DueChanges due;
  try {
    due = take_log(*registry);
  } catch (const std::bad_alloc&) {
    zop_error_printf(handle, u"DELTA_NOMEM in ox_logentry\n");
    return zop_fail(registry->connection, ZOPIO_ERROR_NOMEM);
  }
  for (const Due& entry : due.entries) {
    if (const IoCode failure = put_due(registry->connection, entry, due.lines.data())) {
      return failure;
    }
  }
  return ZOPIO_OK;
}
