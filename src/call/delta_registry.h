// delta_registry.h
// The objects and the log of one connection, and the chain that joins the objects of one table.
// Only for the files of the delta manager (table_deltas.h).
//
// An object stands in the chain of a table exactly as long as its head points to that table's. It
// is removed when it leaves the chain; an id that has been given and has no object is a
// placeholder.
#pragma once

#include <algorithm>
#include <map>
#include <vector>

#include "call/delta_records.h"
#include "call/owned_table.h"
#include "call/table_delta_trace.h"
#include "core/connection_table.h"
#include "platform/lock.h"
#include "zop/parameters.h"

namespace deltas {
// Guards all registries, every DELTA_HEAD, and the lines of a table while a message works on them
// that has not named it. It is never held while a connection waits.
extern platform::Lock lock;

// Each step of a message raises it, and may change what has to be done before a table changes.
inline constinit std::atomic<u64> steps = 1;
}  // namespace deltas

struct DeltaRegistry {
  ZopCntl& connection;
  std::map<u32, DeltaObject> objects GUARDED_BY(deltas::lock);
  // As the trace has last told: all ids up to it are placeholders.
  u32 base GUARDED_BY(deltas::lock) = 0;

  std::vector<DeltaLogEntry> log GUARDED_BY(deltas::lock);
  u64 log_start GUARDED_BY(deltas::lock) = 0;            // entries that have left it
  u32 pending GUARDED_BY(deltas::lock) = 0;              // confirmations and withdrawals in it
  bool log_incomplete GUARDED_BY(deltas::lock) = false;  // for want of memory
  // Of the partner when it was given the copies.
  u32 char_size GUARDED_BY(deltas::lock) = connection.format.char_size;
  u64 served_call GUARDED_BY(deltas::lock) = 1;  // changes when one arrives and when it is answered

  // What the connection's own thread alone changes, and may read without the lock.
  u64 user = tables::this_thread();  // that thread, when it last sent
  u32 highest_id = 0;                // changed under the lock, where other threads read it
  u64 messages = 0;                  // that this side has sent
  std::vector<u32> sent;     // with calls that await their replies, the innermost call's last
  std::vector<u32> lent;     // to functions until they answer, the innermost call's last
  std::vector<u32> copies;   // that the receive under way has handed out, and that end with it
  bool takes_reply = false;  // that receive does
  bool drops_reply = false;  // which then changes nothing

  // Changes in a served call whose values the program has not read, and their lines. They wait
  // until its own values have been written, as these may be lines of the same tables.
  std::vector<ArrivedChange> unread;
  std::vector<u8> unread_lines;
  bool has_unread(u32 id) const {
    return std::ranges::any_of(unread, [id](auto& arrived) { return arrived.change.id == id; });
  }

  // The changes of the calling thread are the partner's.
  bool is_receiving() const { return connection.delta.receiving_thread == platform::thread_mark(); }
  u64 log_end() const REQUIRES(deltas::lock) { return log_start + log.size(); }
  bool has_given(u32 id) const { return id != 0 && id <= highest_id; }
  DeltaObject* find(u32 id) REQUIRES(deltas::lock) {
    const auto found = objects.find(id);
    return found != objects.end() ? &found->second : nullptr;
  }
};

namespace deltas {

// The connection if it is open, this thread may use it and its deltas are on.
ZopCntl* active_connection(ZOP_HANDLE handle);

DeltaRegistry* registry_of(ZOP_HANDLE handle);  // null when there is none
// Null without memory.
DeltaRegistry* make_registry(ZopCntl& connection) REQUIRES(lock);

// An object with its place.
struct Registration {
  DeltaRegistry* registry = nullptr;
  u32 id = 0;
  DeltaObject* object = nullptr;  // null: there is none

  explicit operator bool() const { return object != nullptr; }
  DeltaLink link() const { return {registry->connection.handle, id}; }
};
Registration find(DeltaLink link) REQUIRES(lock);
Registration first_of(const DELTA_HEAD& head) REQUIRES(lock);
Registration find_in_chain(const DELTA_HEAD& head, ZOP_HANDLE handle) REQUIRES(lock);

// Makes the id that of a fresh object of this table, which has no other one on the connection.
// Nothing without memory.
Registration enter(DeltaRegistry& registry, u32 id, DELTA_HEAD& head) REQUIRES(lock);
void remove(Registration registration) REQUIRES(lock);

// info may be null. Its first two fields count only with a locinfo.
void take_info(DELTA_HEAD& head, const DELTA_INFO* info) REQUIRES(lock);

// The table now belongs to this thread, or to nobody.
void set_owner(const DELTA_HEAD& head, u64 thread = tables::this_thread()) REQUIRES(lock);
bool is_own(const DELTA_HEAD& head);
// And not the connection's, as long as a call has brought it and has not left it to the program.
inline bool is_programs(const DeltaObject& object) { return !object.is_brought || object.is_left; }
// Whether a message of this thread that doesn't name the table may read it, and change it.
bool may_read(const Registration& registration) REQUIRES(lock);
bool may_change(const Registration& registration) REQUIRES(lock);
// This thread uses the connection, and gets the tables that a partner has brought to the last one.
void begin_step(DeltaRegistry& registry);
inline std::atomic_ref<u64> calm_of(const DELTA_HEAD& head) { return std::atomic_ref(head.calm); }

// Before the lines of a table change, or all go (delta_sent_tables.cpp).
void prepare_change(const DELTA_HEAD& head, u32 change) REQUIRES(lock);
// An empty table for lines of that one, and one with a copy of them. Null without memory.
OwnedTable make_alike(const TABH* table) REQUIRES(lock);
OwnedTable copy_lines(const TABH* table) REQUIRES(lock);
// The lines as they were sent, for the reply. It fails when they are null.
void keep_aside(Registration registration, OwnedTable lines) REQUIRES(lock);
// Whether the receive under way may change the table, as far as that is due to its call.
bool is_expected(Registration registration) REQUIRES(lock);

void append_to_log(DeltaRegistry& registry, const DeltaLogEntry& entry) REQUIRES(lock);
void log_rebuild(Registration registration) REQUIRES(lock);
// This side's table no longer follows the partner's copy.
void give_up(Registration registration) REQUIRES(lock);
void empty_log(DeltaRegistry& registry) REQUIRES(lock);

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
