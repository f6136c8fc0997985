// table_delta_trace.h
// The steps of the delta manager and of tables on their way, each as a line of the protocol trace.
//
//   delta_trace_at(connection, 2, kDeltaGetLog, change.id, &change);
#pragma once

#include <variant>

#include "call/delta_records.h"
#include "core/control_block.h"

// Behind each: the record that it shows, if any.
enum DeltaEvent : u32 {
  kDeltaRegistered = 0,  // head
  kDeltaLogged = 1,      // log entry, as the next three
  kDeltaSent = 2,
  kDeltaSentUrgently = 3,
  kDeltaPlayedBack = 4,
  kDeltaConfirmationRequested = 5,
  kDeltaConfirmed = 6,
  kDeltaLogDropped = 7,
  kDeltaWithdrawn = 8,
  kDeltaRelocated = 9,        // head
  kDeltaIgnored = 10,         // log entry
  kDeltaHeadRegistered = 11,  // head

  kDeltaSendObject = 12,
  kDeltaSendRequest = 13,  // head
  kDeltaSendConfirm = 14,
  kDeltaSendWithdraw = 15,
  kDeltaSendLog = 16,  // head, as the next three
  kDeltaSendLogMore = 17,
  kDeltaSendFull = 18,
  kDeltaSendData = 19,
  kDeltaSendName = 20,  // name
  kDeltaSendWideName = 21,
  kDeltaSendPosition = 22,  // number
  kDeltaSendInfo = 23,      // head, as the next five
  kDeltaSendUsedLength = 24,
  kDeltaSendLine = 25,
  kDeltaSendCutLine = 26,
  kDeltaSendPiece = 27,
  kDeltaSendPiecesEnd = 28,

  kDeltaSearchTable = 29,  // number: the mode
  kDeltaCreateTable = 30,  // head
  kDeltaGetRequest = 31,
  kDeltaGetConfirm = 32,
  kDeltaGetWithdraw = 33,
  kDeltaGetLog = 34,  // log entry, as the next three
  kDeltaGetLogMore = 35,
  kDeltaGetFull = 36,
  kDeltaGetData = 37,
  kDeltaGetName = 38,  // name
  kDeltaGetWideName = 39,
  kDeltaGetPosition = 40,    // number
  kDeltaGetUsedLength = 41,  // number
  kDeltaGetLine = 42,        // head, as the next three
  kDeltaGetCutLine = 43,
  kDeltaGetPiece = 44,
  kDeltaGetPiecesEnd = 45,
};

// Nothing ({}), a null pointer or one of another kind is traced as a missing record.
using DeltaRecord =
    std::variant<std::monostate, const DELTA_HEAD*, const DeltaLogEntry*, TextView, u32>;

// Writes the line, whatever the connection's level.
void delta_trace(DeltaEvent event, u32 id, DeltaRecord record, ZOP_HANDLE handle);

// From that delta trace level on: 2 for most events, 3 for those of single lines.
template <class Record = std::monostate>
void delta_trace_at(const ZopCntl& connection, u32 level, DeltaEvent event, u32 id,
                    Record record = {}) {
  if (connection.delta.trace_level >= level) [[unlikely]] {
    delta_trace(event, id, record, connection.handle);
  }
}

// Whether the events up to kDeltaHeadRegistered are wanted.
inline bool delta_traces_steps(const ZopCntl& connection) {
  return connection.traced || connection.delta.trace_level >= 2;
}

const VEM_UC* delta_op_name(u32 operation);

// List the objects of all connections, and of one. current, or else the handle's registry, is
// marked. The second answers 0, as a ConnectionVisitor.
void delta_dump_all(const DeltaRegistry* current, ZOP_HANDLE handle);
i32 delta_dump_handle(ZOP_HANDLE handle, ZopCntl* connection, void* unused, void* current);
