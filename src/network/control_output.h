// control_output.h
// Where the layer's own messages and those of the application share the output of a socket.
//
// On a plain handle the reading thread answers pings while another thread may be writing. So the
// output is either taken by a message of the application, from its first byte to its last, or free
// for control messages. What the socket does not take of one of those stays in the record, and
// leaves ahead of all else with the next write or read.
#pragma once

#include "network/network_records.h"
#include "platform/platform.h"

namespace network {

// Writes a control message on a plain handle; *written counts its body bytes that left with this
// call. NIETIMEOUT: it was cut, or nothing of it has left or ever will, as when the application has
// the output. A message that was cut within its length goes on when it is written again.
i32 write_control_message(NiHdlRec* rec, const void* buffer, i32 length,
                          const platform::Deadline& deadline, i32* written);

// Writes the rest of a control message that was cut. 0 when there is none.
i32 finish_control_message(NiHdlRec* rec, const platform::Deadline& deadline);
u32 control_bytes_pending(NiHdlRec* rec);  // of its body

// For a reader, whose partner may wait for that rest: writes it until there is something to read.
void finish_control_message_before_input(NiHdlRec* rec, const platform::Deadline& deadline);

// Finishes it, too, and takes the output for a message of the application of that length.
i32 take_output(NiHdlRec* rec, u32 length, const platform::Deadline& deadline);
u32 unfinished_output(const NiHdlRec* rec);  // for any thread: not 0 while it is taken
// After each write of it: frees the output when the message is complete.
inline void note_output_progress(NiHdlRec* rec) {
  const u32 missing = rec->bytes_to_write != 0 ? rec->bytes_to_write : rec->hdr_to_write;
  rec->output_taken.store(missing, std::memory_order_release);
}

}  // namespace network
