// send_and_receive.h
// Data and the wish for the partner's answer in one request: the road of every ordinary call.
#pragma once

#include "gateway/cpic_codes.h"

// What a combined request does beside sending.
enum CpicOpcode : u32 {
  kOpFlush = 2,  // counts only without kOpReceive
  kOpSend = 4,   // is always taken as set
  kOpReceive = 8,
};

// Sends as STSEND does, but at once, and with kOpReceive receives as CMRCV does. A time-out notes
// `function` (cpic_fn) as the interrupted call. Results that are not wanted may be null.
u32 STISEND(const u8* conversation_id, const void* send_buffer, void* receive_buffer,
            const u32* send_length, const u32* requested_length, u32* data_received,
            u32* received_length, u32* status_received, u32* request_to_send, u32* rc, u8 function,
            u32 opcode);

// The same with one buffer for both.
u32 VEM_CMSENDRCV(const u8* conversation_id, void* buffer, const u32* send_length,
                  const u32* requested_length, u32* data_received, u32* received_length,
                  u32* status_received, u32* request_to_send, u32* rc, u32 opcode);
