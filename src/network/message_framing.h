// message_framing.h
// Messages on a connected handle: a signed 32-bit big-endian length, then the body.
//
// A write or read that runs out of time keeps in the handle's record what is missing, and the next
// call goes on there. Reads belong to one thread at a time, and so do writes and checks; on a
// plain handle that may be two threads at once (control_output.h).
#pragma once

#include "network/network_records.h"
#include "platform/platform.h"

// Writes one message, or in RAW_IO the bytes as they are. *written (may be null) counts the body
// bytes of this call alone. After NIETIMEOUT call again with the rest, which must be exactly what
// is missing.
i32 NiIWrite(NiHdlRec* rec, const void* buffer, i32 length, const platform::Deadline& deadline,
             NiTalkMode talk_mode, i32* written);

// Reads one message, or in RAW_IO what is there. NIETOO_SMALL: the buffer is full, the next call
// delivers more of the body. With a size of 0 it ends after the length header in the same way.
i32 NiIRead(NiHdlRec* rec, void* buffer, i32 size, const platform::Deadline& deadline,
            NiTalkMode talk_mode, i32* read);

// The same for every user, in messages. They go through the buffered layer when the handle has it.
// An unbuffered read answers pings itself and then returns NIEPING with nothing read. It
// hands out no part of what may be a control message before the whole has come.
i32 NiWrite(NiHandle hdl, const void* buffer, i32 length, i32 timeout, i32* written);
i32 NiRead(NiHandle hdl, void* buffer, i32 size, i32 timeout, i32* read);

// Bytes past all framing and buffering.
i32 NiRawWrite(NiHandle hdl, const void* buffer, i32 length, i32 timeout, i32* written);
i32 NiRawRead(NiHandle hdl, void* buffer, i32 size, i32 timeout, i32* read);

// Bytes of the current message still to read or to write.
i32 NiReadPending(NiHandle hdl);
i32 NiWritePending(NiHandle hdl);

// Single-read mode: one read of the socket a call, NIETIMEOUT while the message is incomplete.
i32 NiISetSingleRead(NiHandle hdl, u8 on);
u8 NiIGetSingleRead(NiHandle hdl);

const VEM_UC* talk_mode_name(u8 talk_mode);  // "MESG_IO", "RAW_IO", "ROUT_IO", else "???"

namespace network {

// Whether a read of a plain handle, or a raw one, finds input that no socket shows any more: the
// rest of a message that began like a control message.
inline bool holds_input(const NiHdlRec& rec, bool raw) {
  return rec.held_input != nullptr && (raw || rec.bytes_to_read == 0);
}

// NiIWrite for a control message of the layer on a plain handle, by the rules of control_output.h.
i32 write_own_message(NiHdlRec* rec, const void* data, i32 length, i32 timeout, i32* written);

}  // namespace network
