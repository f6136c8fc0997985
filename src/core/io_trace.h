// io_trace.h
// A line in the thread's trace for each operation of a transport, with the bytes that it moves.
#pragma once

#include "core/control_block.h"
#include "core/settings.h"
#include "trace/trace.h"

namespace io_trace {
void write(ZopCntl& connection, const VEM_UC* operation, const void* data, u32 length);
}

// The whole process is traced, but of the bytes only those of connections that ask for it.
inline constinit SharedValue<bool> zop_traces_without_bytes;
// Whether new connections are traced with their bytes, though they don't ask for it.
inline bool zop_traces_all_bytes() { return zop_traces_all() && !zop_traces_without_bytes; }

// A protected connection's partner can ask for a trace before it has proved who it is.
inline bool zop_hides_bytes(const ZopCntl& connection) {
  return connection.qap_protected && connection.follows_wish && !zop_traces_all_bytes();
}

inline bool zop_is_io_traced(const ZopCntl& connection) {
  return connection.traced || zop_settings.delta_trace_level >= 2 || trace::is_on(2);
}

// Connection, operation and data may be null. Data at the start of the connection's buffer are a
// piece of a message and pass its dump_filter, which must hear of every piece: so call this whether
// tracing is on or not. That costs three loads.
inline void zop_trace_io(ZopCntl* connection, const VEM_UC* operation, const void* data,
                         u32 length) {
  if (connection == nullptr) return;
  if (zop_is_io_traced(*connection)) [[unlikely]] {
    io_trace::write(*connection, operation, data, length);
  } else if (length != 0) {
    connection->dump_filter.lose_track();
  }
}

// The driver's name of the conversation. Unchanged for an unknown handle, and when the driver
// cannot be asked.
void zop_get_driver_info(ZOP_HANDLE handle, ConversationId* info);

// Its eight bytes as a string: zop_conversation_text(id).data().
std::array<VEM_UC, 9> zop_conversation_text(const ConversationId& id);
