// table_deltas.h
// A table that travels back and forth need not go whole every time. Both sides keep a copy of it as
// an object with an id; from then on a message carries only the log of what has changed. A table
// has one object on each connection that it was sent on, and each of them logs its changes.
//
// A table may be deleted, and a connection closed, at any moment between two calls. Where the
// partner's next call may rely on a table that it has brought, or got in a call back, its lines
// survive in one of the library's own, until this side's next message has withdrawn it. They do so
// too when the program changes a table that was only lent to it for a call. A call that comes first
// gets the survivor, as a new table of the program's.
//
// A call's tables. The changes in a reply belong to the lines that were sent. So when such a table
// changes before the reply has come, in whatever way, its lines are kept aside first. The reply's
// changes are played back on those, and then they take the place of the table's. Only the tables
// that the program names when it receives the reply take part in that, and only they are in the
// hands of a call back that comes first.
//
// Threads. A table has one owner, TABH::owner: the thread that has last changed it, named it in a
// call, a receive or an answer, or received it. Once another thread has read it, it is nobody's.
// That is settled before anything else of the table is looked at, and in one place: set_owner.
//
// A message works directly only on the tables that it names, as their thread is busy with it. Any
// other it changes only if that is its own thread's, and reads unless another thread's changes wait
// in the log. One that a call has brought goes with the connection, from thread to thread. And the
// message does so in one step under the lock: the changes to send are taken with copies of their
// lines, and those that arrive are played back when all have come. What it may not do ends the
// object, and the table goes whole the next time.
//
// The fields of a DELTA_HEAD are for this module alone, except for info, which the table's thread
// may read.
//
// A connection with deltas off ignores all of this.
//
// table_deltas.cpp         registers this side's tables and logs their changes
// delta_log_writer.cpp     sends that log
// delta_playback.cpp       does to the tables what the partner says
// delta_sent_tables.cpp    keeps the lines of this side's calls for their replies
// delta_served_calls.cpp   knows the tables that served calls have brought, and whose they are then
#pragma once

#include "call/delta_records.h"
#include "call/owned_table.h"
#include "core/control_block.h"

inline TABH* table_of(const DELTA_HEAD* head) {
  return reinterpret_cast<TABH* const*>(head)[-1];  // see TableExtension2
}
// Null for a table that has never been registered.
inline DELTA_HEAD* delta_head_get(const TABH* table) {
  return table && table->registered ? &table->extension->second->registration : nullptr;
}
// For a table that is about to be registered; null without memory.
DELTA_HEAD* delta_head_make(TABH* table);

// ---- Tables of this side -----------------------------------------------------------------------
// The id of the table's object on this connection, which is made or revived if need be; *is_new
// then says that its lines must go out. 0 and new when there can be none. info and is_new may be
// null. A new object takes the requested id if that is the next one or out of use. An unusable
// handle is a runtime error.
u32 ox_regtable(DELTA_HEAD* head, ZOP_HANDLE handle, const DELTA_INFO* info, bool* is_new,
                u32 requested_id);

// Whether the partner holds a copy that the log keeps up to date.
bool delta_is_shared(ZOP_HANDLE handle, const TABH* table);

// The tables' change hook: logs a DeltaOperation on all connections of the table. Answers 0. A log
// that finds no memory fails the connection's next message, and so does a missing copy of lines.
i32 ox_logentry(const DELTA_HEAD* registration, u32 operation, u32 line, u32 info);
void delta_install_hook();  // the first registration does it

// Logs kDeltaPop if the table, which may be null, is registered: it is about to leave this side.
inline void delta_hand_on(const TABH* table) {
  if (const DELTA_HEAD* head = delta_head_get(table)) ox_logentry(head, kDeltaPop, 0, 0);
}

// Before a client's call: whoever receives its answer, or serves its calls back, does so for the
// calling thread. If the partner's characters have changed their size, all tables go whole again.
void delta_call_begins(ZOP_HANDLE handle);
// The call that is being written has the object's table as a parameter.
void delta_note_sent(ZOP_HANDLE handle, u32 id);
// Before a message names a table, which may be null: it becomes this thread's.
void delta_take(const TABH* table);
// Before the reply is received: it may change only these tables of the call, or nothing at all.
void delta_expect_reply(ZOP_HANDLE handle, const ZOP_TABLE* tables);
void delta_drop_reply(ZOP_HANDLE handle);

// At the start of a message: the confirmations and withdrawals. At its end: the whole log.
IoCode delta_send_pending(ZOP_HANDLE handle);
IoCode ox_zopplog(ZOP_HANDLE handle);
IoCode delta_put_be32(ZOP_HANDLE handle, u16 id, u32 value);  // nothing for 0

// ---- What a partner sends ----------------------------------------------------------------------
// Ids, operations and lines may be anything. These raise no runtime error: they answer a
// partner_fault that they have reported, or ZOPGET_NO_MEMORY. A head, a table or a line that they
// give out is good until the receive ends if the message has named the table, or else under the
// lock.

// While the calling thread receives, its changes are not logged for this connection.
// Answers whether logging was suspended before.
bool delta_set_enabled(ZOP_HANDLE handle, bool suspend);
// Before logging resumes. Answers code, or else what has failed here.
GetCode delta_receive_done(ZOP_HANDLE handle, GetCode code, bool awaited_reply);

// Before the lines of any table that arrives whole, a rebuild excepted. id is that of its
// kIdDeltaRequest, or 0; table is null when the lines are dropped or no copy shall be kept. The
// object is registered and confirmed, or else rejected. Another object of the table ends here, as
// the partner's copy of that one no longer matches.
GetCode delta_receive_table(ZOP_HANDLE handle, u32 id, TABH* table, const DELTA_INFO* info);

// For kIdTableObject: the table that is this object, in *table. If that names one of the program's
// already, the lines and the object move there. DELTA_NO_OBJECT when the lines are gone. *is_copy
// becomes true when it is a new table, which the caller frees, as the program has changed its own.
GetCode delta_link_table(ZOP_HANDLE handle, u32 id, TABH** table, bool* is_copy);

enum ConfirmCode : u32 {
  kConfirmRequested = 0,  // the table has been sent with its id
  kConfirmReceived = 1,   // the partner holds the object
  kConfirmWithdrawn = 2,  // or no longer does
  kConfirmAccept = 3,     // the partner will be told that this side holds it
  kConfirmReject = 4,     // or that it doesn't; an id beyond the next is CALL_FUNCTION_OBJECT_ID
};
// An id that has never been given is DELTA_NO_OBJECT, unless it is withdrawn.
GetCode ox_confirm(ZOP_HANDLE handle, u32 id, ConfirmCode code);

// The width of the lines that a change has come for; 0 when the table is gone. DELTA_NO_OBJECT for
// an id that has never been given.
GetCode delta_expect_changes(ZOP_HANDLE handle, u32 id, u32* width);

// The table to play changes back on, while the caller holds the lock. Null when it is gone or
// another thread's: then drop the data.
DELTA_HEAD* delta_table_of(ZOP_HANDLE handle, u32 id);

// Plays one change back. *line is the line that takes the data which follows, and has the table's
// width; null when the operation has none or there is no table. line may be null.
// DELTA_INVALID_LINE for a line that isn't there.
GetCode ox_deltapb(ZOP_HANDLE handle, const DeltaLogEntry* change, void** line);

// All lines come anew: a table for them, or null when theirs is gone or another thread's; and the
// end, when they take their place. The old ones may go at once, unless changes wait for them.
GetCode delta_begin_rebuild(ZOP_HANDLE handle, u32 id, bool changes_wait, OwnedTable* lines);
GetCode delta_end_rebuild(ZOP_HANDLE handle, u32 id, TABH* lines);

// ---- A call that this side serves --------------------------------------------------------------

// Its head has been read, or its answer written.
void delta_note_call(ZOP_HANDLE handle);
// Whether its values may bring changes, which must be received though the program wants nothing.
bool delta_shares_tables(ZOP_HANDLE handle);

// The object has come as the table of that name, in the program's entry.
void delta_note_parameter(ZOP_HANDLE handle, u32 id, TextView name,
                          const ZOP_TABLE* entry = nullptr);
// Whether it has, under any name.
bool delta_is_parameter(ZOP_HANDLE handle, u32 id);

// For all tables of the reply, before the first is written. Changes reach the caller's copy of a
// table, not its parameter of that name: so a table that the call has not brought under this name
// alone goes whole. Its object is withdrawn, and so is that of the table which the call has brought
// under it, as the caller's takes the lines.
void delta_check_answer(ZOP_HANDLE handle, const TABH* table, TextView name);

// Before the answer's log is written: the tables that the call has lent are the program's now.
void delta_end_parameters(ZOP_HANDLE handle);

// ---- Upkeep ------------------------------------------------------------------------------------
// Forgets all objects of the connection, and its log; ids begin at 1 again.
void delta_detach_head(ZOP_HANDLE handle);
void delta_log_reset(ZOP_HANDLE handle);  // the log alone
void delta_mark_discarded(ZOP_HANDLE handle, u32 id);

// Tell tables that they have moved to another connection (ox_tDetachHook), and answer how many:
// those whose chain begins on this one, and those whose chain passes it later. The objects stay.
u32 delta_unlink_head(ZOP_HANDLE handle, ZOP_HANDLE other);
u32 delta_unlink_leaf(ZOP_HANDLE handle, ZOP_HANDLE other);

// For whoever holds the lock. Null for an id that has never been given.
const DeltaObject* get_object_by_handle(ZOP_HANDLE handle, u32 id);

// Where the last field of the table's lines ends; 0 when they go whole.
u32 delta_real_length(ZOP_HANDLE handle, u32 id, DELTA_HEAD* head);

// Objects whose tables are gone never take memory. With this switch the trace tells when the
// lowest ids go out of use and come back.
inline constinit SharedValue<u32> delta_compaction;
