// api_entry.h
// What most exported functions that take a connection begin and end with.
//
//   const ApiEntry entry(handle, u"ZopSendData", Use::kAnswer);
//   if (entry.refusal) return entry.answer(entry.refusal);
//   return entry.answer(work(*entry.connection));
#pragma once

#include <source_location>

#include "core/call_trace.h"
#include "core/connection_table.h"
#include "core/dialogue.h"
#include "core/last_error.h"

enum EntryFlags : u32 {
  kAcceptBroken = 0,
  kRefuseBroken = 1,   // a connection that is broken or closed gives ZOP_CLOSED
  kTraceNameOnly = 2,  // the entry is traced without its handle
  kOnlyLooks = 4,      // the function only reads the block, and may do so at any time
  kOutermost = 8,      // no other function of the interface has called it
};

// Whether the calling thread may work on the connection: ZOP_OK, ZOP_NOT_INITIALIZED,
// ZOP_NOT_OWNER, ZOP_CLOSED, ZOP_INVALID_HANDLE, or in safe mode ZOP_MEMORY_INSUFFICIENT. It traces
// the entry, and the caller the result. *connection is null after a refusal.
ZOP_RC zop_api_check_handle(ZOP_HANDLE handle, const VEM_UC* api_name, u32 flags, bool* traced,
                            ZopCntl** connection);

// Results that do not go into the error file.
inline constexpr u32 kNormalAfterReceive[] = {ZOP_CALL, ZOP_EXCEPTION, ZOP_CLOSED, 0};
inline constexpr u32 kNormalAfterWaiting[] = {ZOP_SYSTEM_CALLED, ZOP_CLOSED, 0};

class ApiEntry {
  static constexpr TurnFor turn_for(u32 flags, Use use) {
    if ((flags & kOnlyLooks) != 0) return TurnFor::kLook;
    return use == Use::kReceiveReply || use == Use::kTakeCall ? TurnFor::kInput : TurnFor::kWork;
  }
  const CurrentConnection current_;

 public:
  ApiEntry(ZOP_HANDLE connection_handle, const VEM_UC* api_name, u32 flags = kAcceptBroken,
           const u32* normal_codes = nullptr, Use use = Use::kAny)
      : current_(connection_handle, turn_for(flags, use)),
        handle(connection_handle),
        name(api_name),
        normal_codes_(normal_codes) {
    if (current_.is_outermost()) flags |= kOutermost;
    refusal = zop_api_check_handle(handle, name, flags, &traced, &connection);
    if (connection == nullptr) return;
    ref = ConnectionRef::of(*connection);
    refusal = zop_allow(*connection, use);
  }
  ApiEntry(ZOP_HANDLE connection_handle, const VEM_UC* api_name, Use use)
      : ApiEntry(connection_handle, api_name, kAcceptBroken, nullptr, use) {}

  ZOP_RC answer(ZOP_RC code) const {
    if (code != ZOP_OK) zop_name_failed(ref);
    return zop_trace_return(handle, name, code, normal_codes_, traced);
  }

  const ZOP_HANDLE handle;
  const VEM_UC* const name;
  ZOP_RC refusal;
  bool traced;
  ZopCntl* connection;  // good until something has been read or written; then ask ref
  ConnectionRef ref = {};

 private:
  const u32* const normal_codes_;
};

// ZOP_INVALID_PARAMETER, with the reason in the trace or else the error file, when an entry's
// length is not the one that its type has. The array and the function's name may be null.
ZOP_RC zop_check_param_array(const ZOP_PARAMETER* parameters, ZOP_HANDLE handle,
                             const VEM_UC* function);

// What a failed write means to the program.
ZOP_RC zop_map_receive_rc(IoCode code);

// Closes a connection whose message cannot be finished, unless the failure has freed it.
void zop_close_after_failure(ConnectionRef connection,
                             u32 line = std::source_location::current().line());
