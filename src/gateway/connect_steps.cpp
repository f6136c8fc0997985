#include "gateway/connect_steps.h"

#include <cstring>

#include "gateway/appc_header.h"
#include "gateway/counted_network_calls.h"
#include "gateway/cpic_texts.h"
#include "trace/error_record_exchange.h"

namespace gateway {
namespace {

constexpr VEM_UC kTraceModule[] = u"gwxx";

template <class... A>
void log_entry(const VEM_UC* id, const VEM_UC* call, const VEM_UC* step, Format<A...> format,
               A... arguments) {
  const trace::LocationBracket bracket(kTraceModule, __LINE__);
  if (trace::is_on(1)) DpTrcLog(id, call, step, format, arguments...);
  DpSysLog(id, call, step, format, arguments...);
}

// Reads as long as the answer is `again`. A gateway that never stops cannot outlast the deadline.
i32 read_while(i32 again, NiHandle hdl, u8* buffer, i32 size, const platform::Deadline& deadline,
               i32* length) {
  for (;;) {
    const i32 code = GwRead(hdl, buffer, size, deadline.remaining_ms(), length);
    if (code != again) return code;
    if (deadline.remaining_ms() == 0) return NIETIMEOUT;
  }
}

}  // namespace

i32 connect_error(i32 ni_code) {
  if (ni_code == NIEHOST_UNKNOWN) return GW_HOST_UNKNOWN;
  return ni_code == NIESERV_UNKNOWN ? GW_SERVICE_UNKNOWN : GW_NI_ERROR;
}

i32 report_failed_connect(const VEM_UC* call, const VEM_UC* step, const VEM_UC* host,
                          const VEM_UC* service, i32 ni_code) {
  NiErrSet(ni_code);
  const cpic::HostText shown(host);
  TRACE_ERROR(u"%s: %s to %s / %s failed (rc=%s)", call, step, shown.text, service,
              NiErrName(ni_code));
  log_entry(u"S0T", call, step, u"% 4.4d", ni_code);
  DpTrcCallHook(shown.text, -1);
  log_entry(u"S0R", call, step, u"");
  log_entry(u"S0S", call, step, u"%s", service);
  return ni_code == NIECONN_REFUSED ? GW_CONNECT_FAILED : connect_error(ni_code);
}

i32 read_answer(NiHandle hdl, u8* buffer, i32 size, const platform::Deadline& deadline,
                i32* length) {
  return read_while(NIEPING, hdl, buffer, size, deadline, length);
}

i32 drop_rest(NiHandle hdl, const platform::Deadline& deadline) {
  u8 rest[4096];
  i32 length = 0;
  return read_while(NIETOO_SMALL, hdl, rest, sizeof rest, deadline, &length);
}

bool take_error_record(const u8* answer, i32 length) {
  if (length <= request::kLength) return false;
  ErrCpNetToInt(answer + request::kLength, static_cast<u32>(length - request::kLength));
  return true;
}

void put_conversation_id(u8* field, const u8* conversation_id) {
  if (conversation_id != nullptr) {
    std::memcpy(field, conversation_id, appc::kIdLength);
  } else {
    std::memset(field, ' ', appc::kIdLength);
  }
}

}  // namespace gateway
