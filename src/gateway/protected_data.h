// protected_data.h
// The data of a protected conversation on its way through the secure layer, and the handshake with
// the partner that the layer may need first: at the start, and whenever it renews its context.
#pragma once

#include <algorithm>

#include "gateway/conversation_table.h"

// Protect what is to be sent, and unprotect what has come. They answer 0, 20 or the gateway's
// return code; rc may be null. The result is good until the conversation's next call of either.
//
// A handshake can end the conversation (cpic::EntryWatch), and fails when it takes longer than a
// connect may, or a renewal longer than the old context lasts. Its messages are built in the
// entry's buffer at `header`, which afterwards holds the header of the last answer. An id that
// begins with a zero gets the gateway's.
//
// With an extension, the first message opens the conversation: `header` holds its header.
//
// CM_VEM_TIMEOUT_RETRY, from the first only within a receive: its time is over, and the handshake
// goes on when the same data, which are at conv->data() again, are offered the next time.
u32 STIQapOut(u8* conversation_id, CpicConv* conv, u8* header, const void* data, i32 length,
              const u8** result, i32* result_length, const u8* extension, u32* rc);
// `header` holds that of the answer that has brought the data. CM_VEM_TIMEOUT_RETRY: the receive's
// time is over within a handshake, which goes on with the next answer.
u32 STIQapIn(u8* conversation_id, CpicConv* conv, u8* header, const void* data, i32 length,
             const u8** result, i32* result_length, u32* rc);

namespace cpic {

// The earlier of two time-outs in milliseconds, of which -1 never comes.
inline i32 sooner(i32 a, i32 b) {
  return static_cast<i32>(std::min(static_cast<u32>(a), static_cast<u32>(b)));
}

// After an answer to a handshake has not come: CM_VEM_TIMEOUT_RETRY while there is time for it,
// else 20, with that recorded.
u32 check_time(const VEM_UC* call, const platform::Deadline& handshake_end);

}  // namespace cpic
