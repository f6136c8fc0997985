// cancel_conversation.h
// Giving up a call that has run out of time, and telling the partner why a conversation ends.
#pragma once

#include "gateway/cpic_codes.h"

// Cancels the send or receive that has timed out (else 25), and waits without limit for the gateway
// to confirm. After 0 the conversation can go on; any other answer of the gateway ends it. A
// protected conversation always ends, with 18.
u32 VEM_CMCANCEL(const u8* conversation_id, const u32* cancel_type, u32* rc);

// The other side, which has got CM_CANCEL_REQUEST, confirms and may send again.
u32 VEM_CMCANCELED(const u8* conversation_id, u32* rc);

// Sends the two codes and the thread's error record to the partner, and ends the conversation.
u32 VEM_CMSENDERRINFO(const u8* conversation_id, u32 vem_rc, u32 appc_rc, u32* rc);
