// delta_registry.h
// The objects and the log of one connection, and the chain that joins the objects of one table.
// Only for the files of the delta manager (table_deltas.h).
//
// An object stands in the chain of a table exactly as long as its head points to that table's. It
// is removed when it leaves the chain; an id that has been given and has no object is a
// placeholder.
#pragma once

#include <map>
#include <vector>

#include "call/delta_records.h"
#include "call/table_delta_trace.h"
#include "core/connection_table.h"
#include "platform/lock.h"

struct DeltaRegistry {
  ZopCntl& connection;
  std::map<u32, DeltaObject> objects;
  u32 highest_id = 0;
  u32 base = 0;  // as the trace has last told: all ids up to it are placeholders

  std::vector<DeltaLogEntry> log;
  u64 log_start = 0;            // entries that have left it
  u32 pending = 0;              // confirmations and withdrawals among its entries
  bool log_incomplete = false;  // for want of memory

  u32 calling_thread = 0;  // of a client's last call

  u64 messages = 0;     // that this side has sent; these two need no lock
  u64 served_call = 1;  // changes when one arrives and when it is answered

  u64 log_end() const { return log_start + log.size(); }
  bool has_given(u32 id) const { return id != 0 && id <= highest_id; }
  DeltaObject* find(u32 id) {
    const auto found = objects.find(id);
    return found != objects.end() ? &found->second : nullptr;
  }
};

namespace deltas {

// Guards all registries and every DELTA_HEAD; all below needs it, unless it says otherwise. It is
// never held while a table changes or a connection writes.
extern platform::Lock lock;

// Needs no lock. Not 0, and unlike a thread's id never that of an earlier thread.
u32 this_thread();

// Needs no lock: the connection if it is open, this thread may use it and its deltas are on.
ZopCntl* active_connection(ZOP_HANDLE handle);

// Null without memory.
DeltaRegistry* make_registry(ZopCntl& connection);

// An object with its place.
struct Registration {
  DeltaRegistry* registry = nullptr;
  u32 id = 0;
  DeltaObject* object = nullptr;  // null: there is none

  explicit operator bool() const { return object != nullptr; }
  DeltaLink link() const { return {registry->connection.handle, id}; }
};
Registration find(DeltaLink link);
Registration first_of(const DELTA_HEAD& head);
Registration find_in_chain(const DELTA_HEAD& head, ZOP_HANDLE handle);

// Makes the id that of a fresh object of this table, which has no other one on the connection.
// Nothing without memory.
Registration enter(DeltaRegistry& registry, u32 id, DELTA_HEAD& head);
void remove(Registration registration);

// info may be null. Its first two fields count only with a locinfo.
void take_info(DELTA_HEAD& head, const DELTA_INFO* info);

// The table now belongs to the calling thread.
void claim(const DELTA_HEAD& head);
// Whether the calling thread may read and write the object's table.
bool may_touch(Registration registration);

void append_to_log(DeltaRegistry& registry, const DeltaLogEntry& entry);
void log_rebuild(Registration registration);
// This side's table no longer follows the partner's copy.
void give_up(Registration registration);
void empty_log(DeltaRegistry& registry);

constexpr bool is_notice(u32 operation) {
  return operation == kDeltaConfirm || operation == kDeltaReject || operation == kDeltaDiscard;
}

template <class Record = std::monostate>
void trace_step(const DeltaRegistry& registry, DeltaEvent event, u32 id, Record record = {}) {
  if (delta_traces_steps(registry.connection)) [[unlikely]] {
    delta_trace(event, id, record, registry.connection.handle);
  }
}

}  // namespace deltas
