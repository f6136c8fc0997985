#include "groups/attachment_state.h"

#include <algorithm>

#include "groups/message_header.h"
#include "network/message_packets.h"
#include "network/network_calls.h"

using message_server::attachment;

namespace {

constexpr VEM_UC kTraceModule[] = u"msxxi";

}  // namespace

i32 MsIBufAlloc(NiBufPacket** packet, i32, const VEM_UC* tag) {
  if (attachment.pooled > 0) {
    *packet = std::exchange(attachment.pool[--attachment.pooled], nullptr);
    return 0;
  }
  const i32 rc = NiBufAlloc2(packet, kMsPacketBytes, tag, MsIBufFree);
  if (rc == 0) return 0;
  TRACE_ERROR(u"%s: NiBufAlloc2 rc=%s", u"MsIBufAlloc", NiErrName(rc));
  return message_server::network_failure(rc);
}

void MsIBufFree(NiBufPacket** packet) {
  if (attachment.pooled < std::ssize(attachment.pool)) {
    attachment.pool[attachment.pooled++] = std::exchange(*packet, nullptr);
  } else {
    NiBufFree2(packet);
  }
}

i32 MsIBufInit() {
  if (attachment.current == nullptr) {
    if (const i32 rc = MsIBufAlloc(&attachment.current, kMsMostMessage, u"MS-BUF"); rc != 0)
      return rc;
  }
  attachment.current->data = attachment.current->start;
  MsIInitHeader(&attachment.header());
  return 0;
}

i32 message_server::within_time_limit(i32 timeout) {
  if (!attachment.patience) return timeout;
  const i32 left = attachment.patience->answer.remaining_ms();
  return timeout < 0 ? left : std::min(timeout, left);
}

void message_server::begin_next_answer() {
  if (!attachment.patience) return;
  Patience& patience = *attachment.patience;
  patience.answer = std::min(patience.answer_ms, patience.whole.remaining_ms());
}

void message_server::allow_for_servers(i32 listed) {
  constexpr i32 kMost = 600;  // others wait meanwhile
  if (!attachment.patience) return;
  attachment.patience->whole.extend(std::min(listed, kMost) * 1000);
  begin_next_answer();
}
