// io_trace.h
// A line in the thread's trace for each operation of a transport, with the bytes that it moves.
#pragma once

#include "core/control_block.h"
#include "core/settings.h"
#include "trace/trace.h"

namespace io_trace {
void write(ZopCntl* connection, const VEM_UC* operation, const void* data, u32 length);
}

// Call it whether tracing is on or not; that costs three loads. Connection, operation and data may
// be null. Data are dumped with "*" for secrets, which takes knowing where containers begin:
//   - call it once for each piece, in their order, before io.cursor or `state` change for the next;
//   - tell zop_trace_message_begins of each message's start.
inline void zop_trace_io(ZopCntl* connection, const VEM_UC* operation, const void* data,
                         u32 length) {
  if (connection == nullptr) return;
  if (connection->traced || zop_settings.delta_trace_level >= 2 || trace::is_on(2)) [[unlikely]] {
    io_trace::write(connection, operation, data, length);
  }
}

// The driver's name of the conversation. Unchanged when the handle or the driver has none.
void zop_get_driver_info(ZOP_HANDLE handle, ConversationId* info);

// Its eight bytes as a string: zop_conversation_text(id).data().
std::array<VEM_UC, 9> zop_conversation_text(const ConversationId& id);
