// gateway_messages.h
// One request out and one answer in, on a conversation's connection. Nothing here ends a
// conversation; failures are recorded for the thread.
#pragma once

#include "gateway/conversation_table.h"

// Sends length bytes from the header on as one message, without a time limit: 0 or 20. The header
// is of version 6 with appc::kHeaderRoom bytes in front of it, and is used up. The extension, when
// there is one, lies within the message.
u32 STIAsSendToGw(CpicConv* conv, u8* header, const u8* extension, u8 gw_version,
                  i32 gw_header_length, u32 length);

enum CpicReadResult : i32 {
  kAnswerRead = 0,
  kAnswerFailed = -1,
  kAnswerOfWrongVersion = -2,
  kAnswerTimedOut = -3,  // the next call goes on where this one stopped
};

// Reads the next answer to its end and passes over pings; timeout in ms, -1 waits without limit.
// Its header goes to `header` in the form of version 6, at most max_data bytes of its data to
// `data` (may be null). *received is hdr_len plus the length of all its data, which stays at
// cpic::answer_data until the next read. An error record that comes in place of data becomes the
// thread's. After a failure the connection is of no more use.
i32 STIAsRcvFromGw(CpicConv* conv, u8* header, void* data, i32 max_data, i32* received, i32 timeout,
                   u32* appc_rc);

// A request about a registration, which gets no answer here: 0 or 20.
u32 STISendToGw(u8 request, const u8* conversation_id, CpicConv* conv);

// Sends the two codes with the thread's error record, which stays. Always 0.
u32 STISendErrInfo(CpicConv* conv, const u8* conversation_id, u8 version, u8 request, u32 vem_rc,
                   u32 appc_rc);

// Reads and drops what the gateway still sends, until it is silent for 10 ms, but for a second at
// most. Closing with unread bytes would reset the connection and could destroy the last reply.
void StIReadPendingData(CpicConv* conv);

namespace cpic {

// The same for a connection that stays open: waits only for the rest of a message that has begun.
void drop_arrived_data(CpicConv* conv);

// Writes a header with what all requests of the conversation share, and zeros.
void build_header(u8* header, const CpicConv* conv, u8 request, u8 info = 0);

// STIAsSendToGw in the conversation's own version.
inline u32 send_message(CpicConv* conv, u8* header, u32 length, const u8* extension = nullptr) {
  return STIAsSendToGw(conv, header, extension, conv->gw_version, conv->hdr_len, length);
}

inline const u8* answer_data(const CpicConv* conv) { return conv->inbox() + conv->hdr_len; }

// Takes the version that the gateway announced at the connect, with its header length: 0, or 20 for
// one that is not known.
[[nodiscard]] u32 adopt_header_version(CpicConv* conv, u8 version);

}  // namespace cpic
