#include "gateway/connect_to_gateway.h"

#include <cstring>
#include <string_view>

#include "base/microsecond_clocks.h"
#include "gateway/appc_header.h"
#include "gateway/connect_steps.h"
#include "gateway/counted_network_calls.h"
#include "gateway/cpic_texts.h"
#include "gateway/network_text_fields.h"
#include "gateway/other_gateway_connects.h"
#include "text/ascii_and_ebcdic.h"
#include "text/text16.h"
#include "trace/error_record.h"

namespace {

namespace request = gateway::request;
using cpic::HostText;
using platform::Deadline;

constexpr VEM_UC kTraceModule[] = u"gwxx";
constexpr VEM_UC kConnect[] = u"GwIConnect";
constexpr std::u16string_view kHop = u"/H/";
constexpr i32 kLongestAnswer = request::kLength + ERR_MAX_LENGTH;
constexpr u32 kWholeText = 65535;

// What follows the answer when a program is registered or asked about; the rest is blank.
namespace register_info {
constexpr i32 kLength = 512;
constexpr u32 kHost = 0, kHostWidth = 128;
constexpr u32 kProgram = 128, kProgramWidth = 64;
}  // namespace register_info

// The connection, and the names of its other end for traces.
struct Link {
  NiHandle hdl;
  const VEM_UC* host;
  const VEM_UC* service;
};

const VEM_UC* or_else(const VEM_UC* text, const VEM_UC* otherwise) {
  return text != nullptr ? text : otherwise;
}

template <class Value>
void store(Value* result, std::type_identity_t<Value> value) {
  if (result != nullptr) *result = value;
}

// Names the host by the address when it has no name yet.
i32 settle_host(const VEM_UC* call, const VEM_UC** host, const u32* address) {
  if (*host != nullptr && **host != 0) return 0;
  if (address == nullptr) return GW_HOST_UNKNOWN;
  *host = GwAddrToHost(address);
  if (*host != nullptr) return 0;
  TRACE_ERROR(u"%s: GwAddrToHost failed", call);
  return C_NIADDRTOHOST;
}

i32 report_failed_write(const VEM_UC* call, const VEM_UC* step, const Link& link, i32 ni_code) {
  NiErrSet(ni_code);
  TRACE_ERROR(u"%s: %s %s / %s failed, rc: %s", call, step, HostText(link.host).text, link.service,
              NiErrName(ni_code));
  return NI_WRITE_FAILED;
}

i32 write_message(const VEM_UC* step, const Link& link, const u8* message, i32 length,
                  const Deadline& deadline) {
  const i32 code = GwWrite(link.hdl, message, length, deadline.remaining_ms(), nullptr);
  return code == 0 ? 0 : report_failed_write(kConnect, step, link, code);
}

// A refusal counts even when its error record is too long.
i32 read_connect_answer(NiHandle hdl, u8* answer, i32* length, const Deadline& deadline) {
  const i32 code = gateway::read_answer(hdl, answer, kLongestAnswer, deadline, length);
  if (code != NIETOO_SMALL) return code;
  return get32(answer + request::kError) != 0 ? 0 : gateway::drop_rest(hdl, deadline);
}

// A name that is cut would be another program's.
bool put_whole_name(u8* field, u32 width, const VEM_UC* name, const VEM_UC* field_name) {
  const u32 result =
      GwCpU16ToNet(field, nullptr, width, or_else(name, u""), kWholeText, true, false);
  if (result == CONV_OK) return true;
  ErrSet(u"GWLIB (TCP/IP) with Unicode", 3, kTraceModule, __LINE__,
         u"converting to/from net format failed", C_NET_CONVERSION, u"field = %s, rc=%d",
         field_name, result);
  ErrTrace(DpTrcHandle);
  return false;
}

i32 send_register_info(const Link& link, const VEM_UC* own_host, const VEM_UC* program,
                       const Deadline& deadline) {
  using namespace register_info;
  u8 info[kLength];
  std::memset(info, ' ', sizeof info);
  if (!put_whole_name(info + kHost, kHostWidth, own_host, u"my_hostname") ||
      !put_whole_name(info + kProgram, kProgramWidth, program, u"my_service")) {
    return C_NET_CONVERSION;
  }
  return write_message(u"GwWrite", link, info, kLength, deadline);
}

bool names_a_program(u8 type) {
  return type == GW_REGISTER_TP || type == GW_GET_NO_REGISTER_TP || type == GW_CANCEL_REGISTER_TP;
}

// The datagram of the old connect cannot pass a router: a route must be nothing but its host.
i32 settle_old_host(const VEM_UC** host) {
  const std::u16string_view route = *host;
  if (route.size() <= kHop.size() || !route.starts_with(kHop)) return 0;
  if (GwRouteHostCount(*host) != 1) {
    TRACE_ERROR(u"%s: no old connect with route %s", kConnect, HostText(*host).text);
    return GW_ROUTE_CONNECT_DIS;
  }
  const VEM_UC* const last = GwRouteHost(*host);
  if (last == nullptr || *last == 0) {
    TRACE_ERROR(u"%s: no host in route (%s)", kConnect, HostText(*host).text);
    return GW_NO_HOST_IN_ROUTE;
  }
  *host = last;
  return 0;
}

}  // namespace

i32 GwIConnect(u8 type, const VEM_UC* host, const u32* address, const VEM_UC* service,
               const VEM_UC* own_host, const u32* own_address, const VEM_UC* program,
               const u8* conversation_id, i32* hdl, i32* hdl2, u8* header_version,
               u32* ping_pong_us, u8* accept_info, i32 timeout, u8 compatibility, u8* qap_accepted,
               u16 gateway_index, const VEM_UC* code_page, VEM_UC* gateway_code_page) {
  *hdl = *hdl2 = -1;
  if (const i32 code = settle_host(kConnect, &host, address)) return code;
  TRACE(2, u"%s: connect to gateway %s / %s (timeout=%d)\n", kConnect, HostText(host).text, service,
        timeout);
  const Deadline deadline(timeout);
  if (const i32 code = GwNiConnect(host, service, timeout, hdl)) {
    return gateway::report_failed_connect(kConnect, u"GwConnect", host, service, code);
  }
  gateway::CloseUnlessKept connection(hdl);
  const Link link = {*hdl, host, service};
  store(qap_accepted, 0);

  u8 message[kLongestAnswer];
  i32 length = 0;
  if (const i32 code =
          GwIGenConnBuffer(message, sizeof message, &length, type, own_host, own_address, program,
                           conversation_id, gateway_index, code_page)) {
    return code;
  }
  const u32 start = ping_pong_us != nullptr ? PfStatClock() : 0;
  if (const i32 code = write_message(u"GwWrite to", link, message, length, deadline)) return code;

  if (const i32 ni_code = read_connect_answer(*hdl, message, &length, deadline)) {
    if (compatibility == 0 || (type != GW_NORMAL_CLIENT && type != GW_REMOTE_GATEWAY)) {
      NiErrSet(ni_code);
      TRACE_ERROR(u"%s: GwRead to %s / %s failed, rc: %s", kConnect, HostText(host).text, service,
                  NiErrName(ni_code));
      return NI_READ_FAILED;
    }
    NiCloseHandle(std::exchange(*hdl, -1));
    connection.keep();  // the next one
    if (const i32 code = settle_old_host(&host)) return code;
    TRACE(2, u"%s: new connect to %s / %s failed rc=%s, try old one\n", kConnect,
          HostText(host).text, or_else(service, u"null"), NiErrName(ni_code));
    store(ping_pong_us, 0);
    store(header_version, appc::kOwnVersion);
    store(accept_info, 0);
    if (gateway_code_page != nullptr) memsetU16(gateway_code_page, 0, request::kCodePageWidth);
    return GwIOldConnect(host, address, service, own_host, own_address, program, conversation_id,
                         hdl, hdl2, timeout);
  }

  u8 echo = 0;
  if (const i32 code = GwIConnCheckAnsw(message, length, header_version, accept_info, &echo,
                                        qap_accepted, gateway_code_page)) {
    TRACE_ERROR(u"%s: GwIConnCheckAnsw to %s / %s failed, rc: %d", kConnect, HostText(host).text,
                service, code);
    connection.keep();
    return code;
  }
  if (ping_pong_us != nullptr) *ping_pong_us = PfClockDelta(start, PfStatClock());
  if (echo != 0) {
    if (const i32 code = write_message(u"GwWrite", link, message, length, deadline)) return code;
  }
  if (names_a_program(type)) {
    if (const i32 code = send_register_info(link, own_host, program, deadline)) return code;
  }

  TRACE(2, u"%s: connect to gateway %s / %s o.k.\n", kConnect, HostText(host).text, service);
  if (ping_pong_us != nullptr) TRACE(2, u"%s: %d usec for ping pong\n", kConnect, *ping_pong_us);
  connection.keep();
  *hdl2 = *hdl;
  return 0;
}

i32 GwIAsyncConnSend(u8 type, const VEM_UC* host, const u32* address, const VEM_UC* service,
                     const VEM_UC* own_host, const u32* own_address, const VEM_UC* program,
                     i32* hdl, i32* hdl2, const u8** request, i32* request_length, i32* written,
                     i32 connect_timeout, i32 write_timeout, const VEM_UC* code_page) {
  constexpr VEM_UC kCall[] = u"GwIAsyncConnSend";
  thread_local u8 message[request::kLength];

  *hdl = *hdl2 = -1;
  if (const i32 code = settle_host(kCall, &host, address)) return code;
  TRACE(2, u"%s: connect to gateway %s / %s (timeout=%d)\n", kCall, HostText(host).text, service,
        connect_timeout);
  const i32 connected = GwNiBufConnect(host, service, connect_timeout, hdl);
  if (connected != 0 && connected != NIECONN_PENDING) {
    return gateway::report_failed_connect(kCall, u"GwBufConnect", host, service, connected);
  }
  gateway::CloseUnlessKept connection(hdl);
  if (const i32 code = GwIGenConnBuffer(message, sizeof message, request_length, type, own_host,
                                        own_address, program, nullptr, appc::kNoIndex, code_page)) {
    return code;
  }
  *request = message;
  *written = 0;

  i32 result = GW_CONNECT_TIMEOUT;
  if (connect_timeout == 0) {
    TRACE(2, u"%s: async connect to %s\n", kCall, HostText(host).text);
  } else {
    const i32 code = GwWrite(*hdl, message, *request_length, write_timeout, written);
    if (code != 0 && code != NIETIMEOUT) {
      return report_failed_write(kCall, u"GwWrite to", {*hdl, host, service}, code);
    }
    result = code == 0 ? VEM_O_K : GW_TIMEOUT;
  }
  connection.keep();
  *hdl2 = *hdl;
  return result;
}

i32 GwIGenConnBuffer(u8* buffer, i32 size, i32* length, u8 type, const VEM_UC* own_host,
                     const u32* own_address, const VEM_UC* program, const u8* conversation_id,
                     u16 gateway_index, const VEM_UC* code_page) {
  using namespace gateway::request;
  if (size < kLength) return INVALID_LEN;
  u32 address = 0;
  if (own_address != nullptr) {
    address = *own_address;
  } else if (const i32 code = GwHostToAddr(own_host, &address)) {
    NiErrSet(code);
    TRACE_ERROR(u"%s: GwHostToAddr (%s) failed (rc=%s)", u"GwIGenConnBuffer",
                or_else(own_host, u"<null>"), NiErrName(code));
    return C_NIHOSTTOADDR;
  }

  std::memset(buffer, 0, kLength);
  buffer[kForm] = kOwnForm;
  buffer[kType] = type;
  std::memcpy(buffer + kAddress, &address, sizeof address);
  GwCpU16ToNet(buffer + kLongProgram, nullptr, kLongProgramWidth, or_else(program, u""), kWholeText,
               true, false);
  gateway::put_padded(buffer + kCodePage, kCodePageWidth, or_else(code_page, u"1100"));
  gateway::put_padded(buffer + kHost, appc::kShortName, own_host);
  gateway::put_padded(buffer + kProgram, appc::kShortName, program);
  gateway::put_conversation_id(buffer + kConvId, conversation_id);
  buffer[kHeaderVersion] = appc::kOwnVersion;
  buffer[kAcceptInfo] = GW_ACCEPT_EINFO | GW_ACCEPT_PING | GW_ACCEPT_CONN_EINFO;
  put16(buffer + kIndex, gateway_index);
  *length = kLength;
  return 0;
}

i32 GwIConnCheckAnsw(const u8* answer, i32 length, u8* header_version, u8* accept_info, u8* echo,
                     u8* qap_accepted, VEM_UC* code_page) {
  using namespace gateway::request;
  constexpr VEM_UC kCall[] = u"GwIConnCheckAnsw";
  if (length < kLength) {
    TRACE_ERROR(u"%s: incomplete answer from gateway", kCall);
    return INVALID_LEN;
  }
  if (const auto refusal = static_cast<i32>(get32(answer + kError))) {
    TRACE_ERROR(u"%s: received error code %d from gateway", kCall, refusal);
    if (gateway::take_error_record(answer, length)) ErrTrace(DpTrcHandle);
    return refusal;
  }

  const u8 flags = answer[kAcceptInfo];
  TRACE(2, u"%s: rem appchdr version: %d\n", kCall, answer[kHeaderVersion]);
  TRACE(2, u"%s: rem accept info: 0x%x\n", kCall, flags);
  store(header_version, answer[kHeaderVersion]);
  store(accept_info, flags);
  *echo = answer[kEcho] != 0;
  if (code_page != nullptr && (flags & GW_ACCEPT_CODE_PAGE) != 0) {
    rscpb7_bytes_to_u16(code_page, answer + kCodePage, kCodePageWidth);
    TRACE(2, u"%s: rem code page: >%.*s<\n", kCall, kCodePageWidth, code_page);
  } else {
    if (code_page != nullptr) memsetU16(code_page, 0, kCodePageWidth);
    TRACE(2, u"%s: rem echo data: %d\n", kCall, answer[kEcho]);
  }
  if ((flags & GW_ACCEPT_QAP) != 0) {
    TRACE(2, u"%s: found GW_ACCEPT_QAP\n", kCall);
    store(qap_accepted, 1);
  }
  return 0;
}

const VEM_UC* GwRouteHost(const VEM_UC* route) {
  const VEM_UC* const marker = route != nullptr ? ox_strrstrU16(route, u"H/") : nullptr;
  return marker != nullptr ? marker + 2 : nullptr;
}

i32 GwRouteHostCount(const VEM_UC* route) {
  const std::u16string_view text = or_else(route, u"");
  i32 count = 0;
  for (auto at = text.find(kHop); at != text.npos; at = text.find(kHop, at + 1)) ++count;
  return count;
}
