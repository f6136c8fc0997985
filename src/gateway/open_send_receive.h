// open_send_receive.h
// No program's call leads here yet.
// Opening a conversation, its security values, the first data and their answer in one request.
#pragma once

#include "gateway/send_and_receive.h"

// The partner comes from the layer's defaults and the side-info file. The buffer holds the data to
// send (with kOpSend) and takes the answer (with kOpReceive), for which it waits without limit.
// Lengths and the type may be null for 0. Only the result 0 leaves a conversation.
u32 VEM_CMVINIT(u8* conversation_id, const VEM_UC* destination, const VEM_UC* password,
                const u32* password_length, const VEM_UC* user_id, const u32* user_id_length,
                const u32* security_type, void* buffer, u32* send_length,
                const u32* requested_length, u32* data_received, u32* received_length,
                u32* status_received, u32* request_to_send, u32* rc, u32 opcode);
