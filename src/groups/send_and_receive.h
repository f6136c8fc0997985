// send_and_receive.h
// Messages to the message server and, through it, to its other clients. A failure of the connection
// ends the attachment.
#pragma once

#include "groups/attachment.h"
#include "platform/clocks.h"

// ---- Sending ---------------------------------------------------------------------------------
// Each answers 0, kMsQueued, or why nothing was sent. A body in two parts travels as one. A reply
// that is too long goes out empty, with the error number MSEREPLYTOOLARGE.

// Requests and replies between clients need a key, and a sender that is not anonymous.
i32 MsSndName(const void* data, i32 length, const VEM_UC* name, const MsKey& key, u8 flag);
i32 MsSnd2Name(const void* data1, i32 length1, const void* data2, i32 length2, const VEM_UC* name,
               const MsKey& key, u8 flag);

// No program's call leads here yet.
// To all clients of some types. The Ack forms wait for the server's word on it, without limit.
i32 MsSndType(const void* data, i32 length, u8 types);
i32 MsSnd2Type(const void* data1, i32 length1, const void* data2, i32 length2, u8 types);
i32 MsSndTypeAck(const void* data, i32 length, u8 types);
i32 MsSnd2TypeAck(const void* data1, i32 length1, const void* data2, i32 length2, u8 types);

// To one client of some types. A request waits without limit to learn its name (40 units).
i32 MsSndTypeOnce(const void* data, i32 length, u8 types, u8 flag, VEM_UC* receiver);
i32 MsISndTypeOnce(const void* data, i32 length, u8 types, u8 flag, VEM_UC* receiver);

i32 MsSndAdmin(const void* block, i32 length, const MsKey& key);  // administration_blocks.h
i32 MsSndNameOrType(const VEM_UC* name, u8 types, bool soft);     // announces a shutdown

// What they rest on. An acknowledgement's key replaces the given one.
i32 MsISnd2(const void* data1, i32 length1, const void* data2, i32 length2, const VEM_UC* name,
            u8 types, MsKey* key, u8 flag, u8 iflag, i32 error);

// ---- Receiving -------------------------------------------------------------------------------
// The next message for this client; answers its error number, MSENOMSG when none came, or
// MSEWAKEUP. The body is good until the next send, receive or detach. sender gets 40 units that
// blanks fill. Whatever is not wanted may be null.
i32 MsIReceive(const u8** body, i32* length, MsKey* key, u8* flag, VEM_UC* sender, i32 timeout);
inline i32 MsReceive(const u8** body, i32* length, MsKey* key, u8* flag, VEM_UC* sender,
                     i32 timeout) {
  return MsIReceive(body, length, key, flag, sender, timeout);
}

// ---- The current packet and the connection ---------------------------------------------------
i32 MsINiWrite(NiHandle hdl, i32 length);
i32 MsINiRead(NiHandle hdl, i32 timeout, i32* length, i32* ni_code);  // in the own version
i32 MsIReadFromHdl(NiHandle hdl, i32* length, i32 timeout);           // passes wake-ups by

namespace message_server {

struct Message {
  const u8* body = nullptr;
  i32 length = 0;
  MsKey key = {};
  u8 flag = 0;
  VEM_UC sender[kMsNameLength] = {};
};

// MsReceive, but wake-ups do not end the wait.
i32 receive_until(const platform::Deadline& deadline, Message* message);

// Ends the attachment if the code, of a send or a receive, says that the answer or its rest is
// still to come. Answers the code.
i32 detach_unless_answered(i32 code);

// Waits for the answer to the question just sent: the first message that fits(message), or one with
// an error number. When it does not come (MSENOMSG) the attachment ends, or it would be taken for
// the answer to the next question.
template <class Fits>
i32 await_answer(const platform::Deadline& deadline, Message* answer, Fits fits) {
  do {
    const i32 rc = receive_until(deadline, answer);
    if (rc != 0 && rc != MSEMOREDATA) return detach_unless_answered(rc);
    if (fits(*answer)) return rc;
  } while (deadline.remaining_ms() != 0);
  return detach_with(MSENOMSG);
}

// The same for an answer that must be one message.
template <class Fits>
i32 await_whole_answer(const platform::Deadline& deadline, Message* answer, Fits fits) {
  return detach_unless_answered(await_answer(deadline, answer, fits));
}

}  // namespace message_server
