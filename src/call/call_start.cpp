#include "call/call_start.h"

#include "call/connect_header_writer.h"
#include "call/receive_reply.h"
#include "call/table_deltas.h"
#include "call/travelling_ids.h"
#include "core/hooks.h"
#include "zop/client.h"

void zop_install_calls() {
  zop_install_receive_handlers();
  zop_hooks.put_connect_header = zop_put_message_start;
  zop_hooks.put_message_end = zopext_ThConnect;
  zop_hooks.detach_deltas = delta_detach_head;
  zop_hooks.call = ZopCallU;
  zop_hooks.call_and_receive = [](ZOP_HANDLE handle, const VEM_UC* function) {
    return ZopCallReceiveU(handle, function, nullptr, nullptr, nullptr, nullptr);
  };
}
