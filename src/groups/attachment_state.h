// attachment_state.h
// What the client knows of its one attachment, and the packets that carry its messages. Packets go
// round through a small pool, so a steady exchange allocates nothing.
#pragma once

#include <optional>

#include "groups/message_records.h"
#include "network/network_records.h"
#include "platform/clocks.h"

using MsExitFunction = void (*)(NiHandle hdl);

// A packet for any message, whatever the size asked for; kMsNetworkFailed without memory.
i32 MsIBufAlloc(NiBufPacket** packet, i32 size, const VEM_UC* tag);
void MsIBufFree(NiBufPacket** packet);  // where such a packet goes without references
i32 MsIBufInit();                       // makes sure of a current packet, and gives it a new header

namespace message_server {

// How long one who asks is ready to wait.
struct Patience {
  i32 answer_ms;              // for each answer
  platform::Deadline whole;   // for all of them together
  platform::Deadline answer;  // for the next one
};

struct AttachmentState {
  NiHandle hdl = kNoHandle;
  bool is_attached = false;
  bool has_started_network = false;
  u8 peer_version = kMsVersion;
  i32 most_body = kMsMostBody;
  i32 last_ni_code = 0;
  MsExitFunction exit_function = nullptr;

  u32 short_timeout = 3000;  // a send, and a read once there is something to read
  u32 long_timeout = 5000;   // the connect, and the answer to a login
  u32 retry_timeout = 0;     // a second attempt to send; 0: none
  std::optional<Patience> patience;

  VEM_UC own_name[kMsNameLength + 1] = {};  // blanks fill it
  u8 own_types = 0;
  u8 domain = 0;

  // Of the server, for error texts. A route stands here without its passwords.
  VEM_UC host[128] = {};
  VEM_UC service[32] = {};

  NiBufPacket* current = nullptr;  // the message being built, or the last one received
  NiBufPacket* pool[3] = {};
  i32 pooled = 0;

  MsHead& header() const { return *reinterpret_cast<MsHead*>(current->data); }
  u8* body() const { return current->data + kMsHeadLength; }
};
inline constinit AttachmentState attachment;

// While it lives, the server has so long for each answer, and for all of them together, to which
// each application server that it lists adds a second, up to ten minutes. Once one is overdue,
// nothing more is received and no login begins.
class [[nodiscard]] TimeLimit {
 public:
  TimeLimit(i32 first_answer_ms, i32 answer_ms, i32 whole_ms) {
    attachment.patience = {answer_ms, whole_ms, first_answer_ms};
  }
  ~TimeLimit() { attachment.patience.reset(); }
  TimeLimit(const TimeLimit&) = delete;
  TimeLimit& operator=(const TimeLimit&) = delete;
};

void begin_next_answer();            // after one has come
void allow_for_servers(i32 listed);  // each leads to further questions
i32 within_time_limit(i32 timeout);  // cut to what is left
inline bool is_out_of_time() { return within_time_limit(NI_BLOCK) == 0; }

// Notes the network's code, and answers kMsNetworkFailed.
inline i32 network_failure(i32 ni_code) {
  attachment.last_ni_code = ni_code;
  return kMsNetworkFailed;
}

}  // namespace message_server
