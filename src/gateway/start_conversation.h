// start_conversation.h
// The first call of an outgoing conversation: finds out where the partner is, connects to its
// gateway and gets a conversation id. STALLC (send_and_end.h) follows.
//
// Here and in all calls of the layer, a conversation id is 8 bytes, the result is a return code
// (cpic_codes.h) that is also stored in *rc unless that is null, and a failure leaves its reason in
// the thread's error record.
#pragma once

#include "gateway/conversation_table.h"

// What is not given (null or empty texts, a blank protocol letter, trace level -1) comes from the
// layer's defaults, then from the destination's entry in the side-info file. Without qap the
// conversation is not protected. A failure leaves no entry and no connection.
// Callers rely on: C_NO_DESTINATION and C_SIDE_INFO_DISABLED come back as return codes.
u32 VEM_STINIT3(u8* conversation_id, const VEM_UC* destination, const VEM_UC* lu, const VEM_UC* tp,
                const VEM_UC* gwhost, const VEM_UC* gwserv, VEM_UC protocol, i32 trace_level,
                const CpicQapData* qap, u32* rc);

// The same with protection left to the side-info file.
u32 VEM_CMINIT2(u8* conversation_id, const VEM_UC* destination, const VEM_UC* lu, const VEM_UC* tp,
                const VEM_UC* gwhost, const VEM_UC* gwserv, VEM_UC protocol, i32 trace_level,
                u32* rc);
u32 CMINIT(u8* conversation_id, const VEM_UC* destination, u32* rc);
