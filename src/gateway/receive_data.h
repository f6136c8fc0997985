// receive_data.h
// Receiving the partner's data and status.
#pragma once

#include "gateway/cpic_codes.h"

// Receives up to *requested_length bytes (32000 at most), after a held send has left in the same
// request. What arrives beyond that is kept for the next receives.
//
// CM_VEM_TIMEOUT_RETRY: the next receive waits for the same answer; with a time-out of 0 the first
// one only posts the request. With 17, 18, 26, 27 and a failed connection (20) the conversation is
// gone; data may come with 18. With any other code it is still to be ended.
u32 CMRCV(const u8* conversation_id, void* buffer, const u32* requested_length, u32* data_received,
          u32* received_length, u32* status_received, u32* request_to_send, u32* rc);

// With pending_only it asks for nothing, and reads only what the gateway sends by itself.
u32 STIRCV(const u8* conversation_id, void* buffer, const u32* requested_length, u32* data_received,
           u32* received_length, u32* status_received, u32* request_to_send, u32 pending_only,
           u32* rc);
inline constexpr auto& VEM_CMRCV2 = STIRCV;
