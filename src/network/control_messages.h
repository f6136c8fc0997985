// control_messages.h
// What two layers tell each other inside ordinary messages: pings, their answers, error reports and
// opcodes. A receiver knows them by their content alone.
#pragma once

#include "network/network_records.h"

enum NiOpcode : u8 {
  NIOP_ERROR = 0,         // an error report: a code and the sender's error information
  NIOP_REQUEST = 1,       // answered at once ...
  NIOP_ANSWER = 2,        // ... with this
  NIOP_PING = 3,          // also what the short message of a ping stands for
  NIOP_PASS_FIRST = 4,    // a partner wants to hand a connection over, with preset parameters, ...
  NIOP_PASS_PROCESS = 5,  // (the answer: the process id of the receiver)
  NIOP_PASS_DONE = 6,     // (the connection has arrived)
  NIOP_PASS_SECOND = 7,   // ... with others preset, ...
  NIOP_PASS_PARAMETERS = 8  // ... or with 6 bytes of parameters
};

// What a control message says. data points into the message.
struct NiControlMessage {
  u8 version = 0;  // of the sender; 0 for pings and their answers
  i32 code = 0;    // NIEPING: a ping was answered; NIEOPCODE: a ping; else of an error report
  u8 opcode = 0;
  const u8* data = nullptr;
  u32 length = 0;
  const u8* error_info = nullptr;  // the sender's error information, as it travels
  u32 error_info_length = 0;
};

// Whether a message is one, without any other effect. message may be null.
bool is_control_message(const void* buffer, u32 length, NiControlMessage* message = nullptr);

// Whether the first bytes of a message of that length leave it open.
bool may_become_control_message(const void* beginning, u32 known, u32 length);

// The same as the first, answering 0 or NIEINVAL for data of the application. The error information
// of an error report becomes the thread's; when it is too long for that, the thread has none. Each
// result may be null.
i32 NiGetMsg(const void* buffer, u32 length, u8* version, i32* code, u8* opcode, const u8** data,
             u32* data_length);

// Send the thread's error information with a code or an opcode, and clear it.
i32 NiISendErr(NiHdlRec* rec, i32 timeout, i32 code, u8 opcode, const void* data, i32 length);
i32 NiSendErr(NiHdlRec* rec, i32 timeout, i32 code);
i32 NiSendMsg(NiHdlRec* rec, i32 timeout, u8 opcode, const void* data, i32 length);

// Send a ping, or with answer 1 the answer to one. On an unbuffered handle with half a message of
// the application still to be written they answer NIETIMEOUT and send nothing.
i32 NiICheck(NiHdlRec* rec, i32 timeout, u8 answer);
// Goes on where the last call ended when *sent is not 0. sent may be null.
i32 NiICheckEx(NiHdlRec* rec, i32 timeout, u8 answer, u32* sent);
// Sends a ping, or takes one answer that came; NI_NO_ANSWER when none came since the last call.
i32 NiICheck2(NiHdlRec* rec, i32 timeout, u32* pending);
i32 NiICheck2Cancel(NiHdlRec* rec);

// No program's call leads here yet.
// The same for every user.
i32 NiCheck(NiHandle hdl, i32 timeout);
i32 NiCheck1(NiHandle hdl, i32 timeout);
i32 NiCheckEx(NiHandle hdl, i32 timeout, u8 answer, u32* sent);
i32 NiCheck2(NiHandle hdl, i32 timeout, u32* pending);
i32 NiCheck2Cancel(NiHandle hdl);
