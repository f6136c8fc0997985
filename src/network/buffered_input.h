// buffered_input.h
// Reading on a buffered handle. Control messages (control_message_actions.h) stay unseen by the
// reader; an error report becomes the connection's error.
#pragma once

#include "network/buffered_handles.h"
#include "platform/platform.h"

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
