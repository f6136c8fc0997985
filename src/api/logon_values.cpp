// What a program can ask of a connection's logon (zop/logon.h): ticket, enqueue key and client id.

#include <cstring>

#include "api/connect_string.h"
#include "core/call_trace.h"
#include "core/connection_memory.h"
#include "core/last_error.h"
#include "zop/logon.h"

namespace {

constexpr std::size_t kLongestEnqueueKey = 32;
// The caller tells no size and the partner chooses the length. No open could use a longer one.
constexpr std::size_t kLongestTicket = std::extent_v<OptionValue> - 1;

ZOP_RC hand_out_ticket(ZOP_HANDLE handle, VEM_UC* target) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) {
    zop_error_printf(handle, u"Error where> handle OK, but ctl block lost\nthread problem?\n");
    return ZOP_INVALID_HANDLE;
  }
  if (!target) return ZOP_INVALID_PARAMETER;
  OwnedText& ticket = connection->logon.ticket;
  if (!ticket.data) {
    ZOP_TRACE(handle, u"No ticket for handle %u\n", handle);
    return ZOP_FAILURE;
  }
  const TextView text = text_within(ticket.data, ticket.length);
  if (text.size() > kLongestTicket) {
    zop_set_message(u"The partner's ticket has more than %u characters", u32{kLongestTicket});
    return ZOP_FAILURE;
  }
  *std::ranges::copy(text, target).out = 0;
  // A server's logon handler needs it for each call. It goes with its caller.
  if (connection->role != kRoleServer) zop_release(ticket);
  return ZOP_OK;
}

ZOP_RC copy_client_id(ZOP_HANDLE handle, bool ClientId::*received, void* target, u32* size) {
  if (!size) return ZOP_INVALID_PARAMETER;
  const ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return ZOP_INVALID_HANDLE;
  if (!target) return ZOP_INVALID_PARAMETER;
  const ClientId& id = connection->client_id;
  const u32 length = id.*received ? std::min(*size, id.bytes.length) : 0;
  *size = id.bytes.data ? length : 0;
  if (*size != 0) std::memcpy(target, id.bytes.data, *size);
  return *size == length ? ZOP_OK : ZOP_MEMORY_INSUFFICIENT;
}

void trace_client_id(ZOP_HANDLE handle, ZOP_RC rc, bool had_room, u32 copied) {
  const VEM_UC* outcome = u"";
  if (rc == ZOP_MEMORY_INSUFFICIENT) {
    zop_trace_puts(u"   Received Passport is lost ?\n");
    outcome = u"failed ";
  } else if (copied != 0) {
    zop_trace_printf(u"  Get passport with length is %u\n", copied);
    outcome = u"succeed ";
  } else {
    zop_trace_puts(had_room ? u"   Nothing received\n" : u"   client_id_size is 0\n");
  }
  zop_trace_printf(u"<* ZopGetClientIdEx [%u] %s*>\n", handle, outcome);
}

}  // namespace

ZOP_RC ZopGetTicketU(ZOP_HANDLE handle, VEM_UC* ticket) {
  const CurrentConnection current(handle, TurnFor::kLook);
  static constexpr u32 kNormal[] = {ZOP_FAILURE, 0};
  ZOP_TRACE(handle, u"\n>>> %s [%u] ...\n", u"ZopGetTicket", handle);
  return zop_trace_return(handle, u"ZopGetTicket", hand_out_ticket(handle, ticket), kNormal,
                          kAskIfTraced);
}

ZOP_RC ZopGetEnqueueKeyU(ZOP_HANDLE handle, VEM_UC* key, uint32_t units) {
  const CurrentConnection current(handle, TurnFor::kLook);
  static constexpr VEM_UC kName[] = u"ZopGetEnqueueKey";
  const ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return zop_with_reason(kName, ZOP_INVALID_HANDLE);
  if (units == 0) return ZOP_OK;
  if (!key) return zop_with_reason(kName, ZOP_INVALID_PARAMETER);
  store_text(key, units,
             text_within(connection->enqueue_key, kLongestEnqueueKey).substr(0, units - 1), 0);
  return ZOP_OK;
}

ZOP_RC ZopSetEnqueueKeyU(ZOP_HANDLE handle, const VEM_UC* key) {
  const CurrentConnection current(handle);
  static constexpr VEM_UC kName[] = u"ZopSetEnqueueKey";
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return zop_with_reason(kName, ZOP_INVALID_HANDLE);
  if (!key) return zop_with_reason(kName, ZOP_INVALID_PARAMETER);
  if (key[0] == 0) return ZOP_OK;
  set_text(connection->enqueue_key, text_within(key, kLongestEnqueueKey));
  connection->state.message_started = false;  // the key travels in the connect header
  return ZOP_OK;
}

ZOP_RC ZopGetClientIdU(ZOP_HANDLE handle, void* id, uint32_t* bytes) {
  const CurrentConnection current(handle, TurnFor::kLook);
  return zop_with_reason(u"ZopGetClientId",
                         copy_client_id(handle, &ClientId::received_plain, id, bytes));
}

ZOP_RC ZopGetClientIdExU(ZOP_HANDLE handle, void* id, uint32_t* bytes) {
  const CurrentConnection current(handle, TurnFor::kLook);
  ZOP_TRACE(handle, u">>>> ZopGetClientIdEx [%u]\n", handle);
  const bool had_room = bytes && *bytes != 0;
  const ZOP_RC rc = copy_client_id(handle, &ClientId::received_extended, id, bytes);
  if ((rc == ZOP_OK || rc == ZOP_MEMORY_INSUFFICIENT) && zop_is_trace_on(handle)) {
    trace_client_id(handle, rc, had_room, *bytes);
  }
  return zop_with_reason(u"ZopGetClientIdEx", rc);
}
