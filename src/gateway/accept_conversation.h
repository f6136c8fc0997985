// accept_conversation.h
// How a server program comes by a conversation. Its first call on it must be a receive. Results are
// return codes; rc may be null.
#pragma once

#include "gateway/cpic_codes.h"

// Takes the conversation that the program's arguments (program_arguments.h) name:
//   host service id, or GWHOST= GWSERV= CONVID=   of a program that the gateway has started
//   TP= GWHOST= GWSERV= [TIMEOUT=seconds]         registers for one conversation and waits for it
u32 STACCP(u8* conversation_id, u32* rc);
inline constexpr auto& CMACCP = STACCP;

// Waits for a caller of a registered program (register_program.h); with the sign bit set, without
// limit. After CM_VEM_TIMEOUT_RETRY, and after CM_DEALLOCATED_ABEND (that caller was refused), the
// registration stands and can wait again. 19 and 25 change nothing. After any other failure it is
// gone and the handle must not be used again; CM_DEALLOCATED_NORMAL: the gateway has ended it.
u32 VEM_CMACCPTP(u32 handle, u32 seconds, u8* conversation_id, u32* rc);

namespace cpic {

// Such a wait as a time-out: -1 for one without limit, and never more than the largest number.
i32 in_milliseconds(i32 seconds);

}  // namespace cpic
