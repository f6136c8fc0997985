// send_and_end.h
// Reaching the partner, sending to it, and ending the conversation.
//
// After CM_VEM_TIMEOUT_RETRY the same call is to be repeated and then only waits. When the
// connection fails (20), or the gateway answers 17, 18, 26 or 27, the conversation is gone.
#pragma once

#include "gateway/conversation_table.h"

// Has the gateway connect the conversation to its partner. Any refusal ends the conversation.
u32 STALLC(const u8* conversation_id, u32* rc);

// Sends up to 32000 bytes. The first send after a receive is held and leaves with the next request;
// every sixth in a row waits for the gateway. 25 while a receive waits for its answer, received
// data is not yet fetched, or a cancel is not confirmed.
u32 STSEND(const u8* conversation_id, const void* buffer, const u32* send_length,
           u32* request_to_send, u32* rc);

// Sends what is held, and has the gateway pass on what it holds.
u32 STFLUS(const u8* conversation_id, u32* rc);

// Sends what is held and ends the conversation, whatever fails. 0 also for one that is gone.
u32 STDEAL(const u8* conversation_id, u32* rc);

namespace cpic {

// Sends the held data ahead of more, and holds nothing until the next receive. A failure ends the
// conversation.
u32 send_held_data(const VEM_UC* call, CpicConv* conv);

// STDEAL, but CM_VEM_TIMEOUT_RETRY while the partner is busy, and has yet to answer in a handshake
// before the held data can leave: call it again. Below 0 it waits for that.
u32 deallocate_within(const u8* conversation_id, i32 handshake_timeout);

}  // namespace cpic
