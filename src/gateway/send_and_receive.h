// send_and_receive.h
// Data and the wish for the partner's answer in one request: the road of every ordinary call.
#pragma once

#include "gateway/delivery.h"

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

namespace cpic {

// STISEND for a conversation that has no answer due and no data to fetch, with checked arguments.
u32 send_and_receive(CpicConv* conv, const void* data, u32 length, const Receipt& receipt,
                     u8 function, u32 opcode);

// What a header says of such a request, and the trailer behind its data.
u8 vector_of(u32 opcode);
void put_trailer(u8* trailer, u32 send_length, u32 receive_maximum);
constexpr bool is_known_opcode(u32 opcode) {
  return (opcode & ~(kOpFlush | kOpSend | kOpReceive)) == 0;
}

}  // namespace cpic
