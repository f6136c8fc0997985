// delta_records.h
// What the delta manager (table_deltas.h) keeps of a table's copy and of a change to it.
#pragma once

#include "call/owned_table.h"
#include "tables/table_change_log.h"
#include "zop/types.h"

enum DeltaOperation : u32 {
  kDeltaConfirm = 0,
  kDeltaReject = 1,
  kDeltaPlaybackStart = 2,
  kDeltaPlaybackEnd = 3,
  kDeltaAppend = kLineAppended,
  kDeltaDelete = kLineDeleted,
  kDeltaInsert = kLineInserted,
  kDeltaUpdate = kLineChanged,
  kDeltaFree = kTableCleared,
  kDeltaDiscard = kTableDeleted,
  kDeltaRebuild = kTableRebuilt,
  kDeltaCorrection = kLineCorrected,
  kDeltaPop = 12,  // the table is handed on: its changes go out, then the object ends
};

// On the wire: operation, id, line.
struct DeltaLogEntry {
  u32 id;
  u32 operation;
  u32 line;
  u32 info;  // the line's slot + 1
};

// What the partner has done to a table, until that is played back.
struct ArrivedChange {
  DeltaLogEntry change;
  std::size_t line = 0;  // where its data begin in the bytes that belong to all of them
  u32 length = 0;
  bool is_rebuild = false;     // the table comes whole, with these lines
  OwnedTable lines = nullptr;  // null: it is gone, or another thread's
  bool is_withdrawal = false;  // of the partner's copy
};

// As an entry's info: a slot behind all storage, for a line that has been deleted since.
constexpr u32 kLineIsGone = 0xFFFFFFFF;

// An object by its connection and id; both 0 for none.
struct DeltaLink {
  ZOP_HANDLE handle;
  u32 id;
  bool operator==(const DeltaLink&) const = default;
};

constexpr u32 kValidRegistration = 5;  // DELTA_HEAD::va

// One table on one connection.
struct DeltaObject {
  DELTA_HEAD* head;  // null for a placeholder, whose table is gone or never was
  DeltaLink next;    // the same table on a further connection
  bool rebuild_pending;
  bool discarded;
  bool confirmation_requested;
  bool withdrawn;
  bool playback_running;
  bool changed;     // or about to be, in a way that the partner has not been told
  u64 since;        // entries of the log before this one belong to an earlier life of the id
  bool is_brought;  // by a call: the table goes with the connection, whichever thread uses that

  u64 named_in;         // the last message of this side that had the table as a parameter
  u64 brought_in;       // the last served call that had the table as a parameter
  u64 brought_as;       // the hash of that parameter's name; 0 when there were several
  u32 ends_with;        // the served call, counted from 1, that lends it to the program
  bool is_left;         // to the program, as that call has been answered, until a withdrawal
  OwnedTable survivor;  // the table, if the program has changed or deleted its own since

  u32 sent_in;       // the call of this side that awaits its reply, counted from 1
  u64 sent_during;   // the served call at that time
  bool may_return;   // in a call of the partner's, which has got the table in a call back
  bool is_named;     // by the last receive of its reply
  OwnedTable aside;  // the lines as they were sent, if the table has changed since

  bool is_shared() const { return !discarded && !confirmation_requested && !withdrawn; }
};
