// output_queue.h
// Writing on a buffered handle. What the socket does not take in time waits in the handle and goes
// out later, in order: with the next write, read, select or check.
//
// Results: 0 written, or queued where that is said; NIETIMEOUT not all written in time, the rest is
// kept; NIEQUE_FULL queued, but a limit is reached; else a failure, which ends the connection.
#pragma once

#include "network/buffered_handles.h"
#include "platform/platform.h"

// Writes or queues one message; *written (may be null) is then its whole length, else 0.
i32 NiBufWrite(NiBufExt* ext, const void* buffer, i32 length, i32 timeout, i32* written);

// The same with a message in a packet, which is taken over unless NIETIMEOUT says that the queue is
// full.
i32 NiBufSend(NiHandle hdl, NiBufPacket** packet, i32 timeout);

// ---- For the room ----------------------------------------------------------------------------
// A message is given as a packet, or as data and length with packet null.

// Writes a message now, ahead of the user's; the unsent rest is kept.
i32 NiBufIWrite(NiBufExt* ext, NiBufPacket** packet, const void* data, i32 length,
                const platform::Deadline& deadline);

// Puts a message behind the user's others. NIETIMEOUT: no place, nothing taken.
i32 NiBufPut(NiBufExt* ext, NiBufPacket** packet, const void* data, i32 length);

i32 NiBufReadyOut(NiBufExt* ext, const platform::Deadline& deadline);  // writes what is ready
i32 NiBufOut(NiBufExt* ext, const platform::Deadline& deadline);       // writes all that waits
// Ends handshakes, too. 0: free for a direct write. A handshake that has failed answers why.
i32 NiBufDrain(NiBufExt* ext, const platform::Deadline& deadline);

void NiBufRemove(NiBufExt* ext, bool discard);  // makes the oldest user packet ready, or drops it
void NiBufHandshake(NiBufExt* ext, bool up);    // starts or ends a talk of the layer's own
void NiBufDumpQueue(const NiBufExt* ext);       // into the trace

namespace network {

// NiBufWrite for a control message of the layer: also in a handshake whose user talks raw.
i32 write_own_message(NiBufExt* ext, const void* data, i32 length, i32 timeout, i32* written);

}  // namespace network
