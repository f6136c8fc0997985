// buffered_input.h
// Reading on a buffered handle, and what the layer does with control messages: it answers pings,
// turns error reports into the connection's error and acts on opcodes, unseen by the reader.
#pragma once

#include "network/buffered_handles.h"
#include "platform/platform.h"

// Acts on one received message of any handle, buffered or not. 0: no control message, the data is
// the reader's. Otherwise *length becomes 0 and the answer is NIEOPCODE (done), NIEPING (the answer
// to a keep-alive), the code of an error report, or that of a failure.
i32 NiProcMsg(NiHdlRec* rec, const void* data, u32* length);

// Reads one message. NIETOO_SMALL: the buffer is full, the rest is for the next call. NIEACCEPT: a
// connection waits for NiAccept. NIEPING: the partner answered a keep-alive.
i32 NiBufRead(NiBufExt* ext, void* buffer, i32 size, i32 timeout, i32* read);

// The same without a copy: the caller owns the packet and frees it with NiBufFree.
i32 NiBufReceive(NiHandle hdl, NiBufPacket** packet, i32 timeout);

// ---- For the room ----------------------------------------------------------------------------
// Takes what the socket has, until something is there for the reader, a control message was handled
// (0 in both cases), or the time is over. Reads nothing while the last message still waits.
i32 NiBufIn(NiBufExt* ext, const platform::Deadline& deadline);

// Ends handshakes, then reads until something is there for the reader (direction 1) or writes all
// output (direction 2). Output keeps moving while it reads.
i32 NiBufWait(NiBufExt* ext, const platform::Deadline& deadline, i32 direction);

namespace network {

// The part of NiProcMsg that hands connections over: opcodes 4 to 8 with their data. It is only
// called for a buffered handle whose partner is local; the data of opcode 8 is a whole NiPassInfo
// with 1 or 2 sockets. pass_connection.cpp supplies it.
i32 process_hand_over(NiHdlRec* rec, u8 opcode, const u8* data, u32 length);

}  // namespace network
