#include "gateway/other_gateway_connects.h"

#include <array>
#include <cstring>

#include "base/profile_parameters.h"
#include "gateway/appc_header.h"
#include "gateway/connect_steps.h"
#include "gateway/connect_to_gateway.h"
#include "gateway/counted_network_calls.h"
#include "gateway/cpic_texts.h"
#include "gateway/network_text_fields.h"
#include "network/address_texts.h"
#include "text/fields.h"
#include "trace/error_record.h"

namespace {

namespace request = gateway::request;
using cpic::HostText;
using gateway::CloseUnlessKept;

constexpr VEM_UC kTraceModule[] = u"gwxx";
constexpr VEM_UC kOldConnect[] = u"GwIOldConnect";
constexpr i32 kNoLimit = -1;

// ---- The old connect -------------------------------------------------------------------------
namespace datagram {
constexpr i32 kLength = 100;
constexpr u8 kStart[] = {4, 1};
constexpr u32 kReadAddress = 2, kReadPort = 6;
constexpr u32 kWriteAddress = 27, kWritePort = 31;
constexpr u32 kHost = 52;
constexpr u32 kProgram = 61;
constexpr u32 kHeaderVersion = 70;
constexpr u32 kConvId = 71;
constexpr u32 kOwnAddress = 79;
}  // namespace datagram

// One of the two ports that the gateway connects to.
class OwnPort {
 public:
  bool listen(const VEM_UC* purpose) {
    const i32 code = Ni2Listen(&number, &listener_);
    if (code == 0) return true;
    NiErrSet(code);
    TRACE_ERROR(u"%s: Ni2Listen (%s port) (rc=%s)", kOldConnect, purpose, NiErrName(code));
    return false;
  }

  bool accept(const VEM_UC* name, const platform::Deadline& deadline) {
    u32 partner = 0;
    const i32 code = GwNiAccept(listener_, deadline.remaining_ms(), &accepted_, &partner);
    if (code == 0) return true;
    NiErrSet(code);
    TRACE_ERROR(u"%s: NiAccept for %s socket failed, rc=%s", kOldConnect, name, NiErrName(code));
    return false;
  }

  NiHandle release() { return std::exchange(accepted_, -1); }

  u16 number = 65535;  // any free one

 private:
  NiHandle listener_ = -1;
  NiHandle accepted_ = -1;
  CloseUnlessKept close_listener_{&listener_};
  CloseUnlessKept close_accepted_{&accepted_};
};

bool send_datagram(const u8* message, const VEM_UC* host, const u32* address,
                   const VEM_UC* service) {
  const i32 code = address != nullptr ? NiDg2Send(message, datagram::kLength, address, service, 0)
                                      : NiDgSend(message, datagram::kLength, host, service, 0);
  if (code == 0) return true;
  NiErrSet(code);
  if (address != nullptr) {
    TRACE_ERROR(u"%s: NiDg2Send to %s / %s failed (rc=%s)", kOldConnect,
                network::AddressText(*address).text, service, NiErrName(code));
  } else {
    TRACE_ERROR(u"%s: NiDgSend to %s / %s failed (rc=%s)", kOldConnect, HostText(host).text,
                service, NiErrName(code));
  }
  return false;
}

// ---- The others ------------------------------------------------------------------------------
using Request = std::array<u8, request::kLength>;

Request bare_request(GwRequestType type) { return {request::kOwnForm, type}; }

i32 write_request(NiHandle hdl, const Request& message, i32 timeout) {
  return GwWrite(hdl, message.data(), request::kLength, timeout, nullptr);
}

// Host and service may come as fields: their first words count.
struct Names {
  Names(const VEM_UC* host_field, const VEM_UC* service_field) {
    if (host_field != nullptr) wordcpyU16(host, host_field, std::size(host) - 1);
    if (service_field != nullptr) wordcpyU16(service, service_field, std::size(service) - 1);
  }
  VEM_UC host[129] = {};
  VEM_UC service[21] = {};
};

}  // namespace

i32 GwIOldConnect(const VEM_UC* host, const u32* address, const VEM_UC* service,
                  const VEM_UC* own_host, const u32* own_address, const VEM_UC* program,
                  const u8* conversation_id, i32* read_hdl, i32* write_hdl, i32 timeout) {
  using namespace datagram;
  *read_hdl = *write_hdl = -1;
  OwnPort reading, writing;
  if (!reading.listen(u"read") || !writing.listen(u"write")) return GW_NI_ERROR;
  u32 resolved = 0;
  if (const i32 code = GwHostToAddr(own_host, &resolved)) {
    NiErrSet(code);
    TRACE_ERROR(u"%s: GwHostToAddr (rc=%s)", kOldConnect, NiErrName(code));
    return C_NIHOSTTOADDR;
  }

  u8 message[kLength] = {kStart[0], kStart[1]};
  std::memcpy(message + kReadAddress, &resolved, sizeof resolved);
  put16(message + kReadPort, reading.number);
  std::memcpy(message + kWriteAddress, &resolved, sizeof resolved);
  put16(message + kWritePort, writing.number);
  gateway::put_padded(message + kHost, appc::kShortName, own_host);
  gateway::put_padded(message + kProgram, appc::kShortName, program);
  message[kHeaderVersion] = appc::kOwnVersion;
  gateway::put_conversation_id(message + kConvId, conversation_id);
  std::memcpy(message + kOwnAddress, own_address != nullptr ? own_address : &resolved, sizeof(u32));
  TRACE(2, u"%s: prepare message with sin infos\n", kOldConnect);
  if (!send_datagram(message, host, address, service)) return NI_DG_SEND_FAILED;
  TRACE(2, u"%s: send message to gw_read\n", kOldConnect);

  const platform::Deadline deadline(timeout);
  if (!reading.accept(u"gwrd", deadline)) return GW_NI_ERROR;
  TRACE(2, u"%st: connect to gw_read o.k.\n", kOldConnect);
  if (!writing.accept(u"gwwr", deadline)) return GW_NI_ERROR;
  TRACE(2, u"%s: connect to gw_write o.k.\n", kOldConnect);
  *read_hdl = reading.release();
  *write_hdl = writing.release();
  return 0;
}

i32 GwDpNiConnect(i32* hdl) {
  constexpr VEM_UC kCall[] = u"GwDpNiConnect";
  VEM_UC service[] = u"vemgw00";
  ParamGetSystemNo(service + 5);
  if (const i32 code = GwNiBufConnect(u"localhost", service, kNoLimit, hdl)) {
    TRACE_ERROR(u"%s: GwBufConnect to localhost/%s failed (rc=%s)", kCall, service,
                NiErrName(code));
    return code;
  }
  CloseUnlessKept connection(hdl);
  if (const i32 code = write_request(*hdl, bare_request(GW_CONNECT_DISP), kNoLimit)) {
    TRACE_ERROR(u"%s: GwWrite to localhost/%s failed (rc=%s)", kCall, service, NiErrName(code));
    return code;
  }
  connection.keep();
  return 0;
}

i32 GwConnectVemWp(u16 short_number, const VEM_UC* host, const VEM_UC* service, i32* hdl,
                   u32 long_number, u32* gateway_process) {
  constexpr VEM_UC kCall[] = u"GwConnectVemWp";
  constexpr i32 kConnectTimeout = 30000;
  constexpr u32 kShortNumber = 2, kLongNumber = 4, kProcess = 4;
  *hdl = -1;
  if (host == nullptr) {
    TRACE_ERROR(u"%s: bad parameter gw_hostname=<null>", kCall);
    return GW_HOST_UNKNOWN;
  }
  if (service == nullptr) {
    TRACE_ERROR(u"%s: bad parameter gw_service=<null>", kCall);
    return GW_SERVICE_UNKNOWN;
  }
  const Names to(host, service);
  const HostText shown(to.host);
  TRACE(2, u"%s: connect to gateway >%s< >%s<\n", kCall, shown.text, to.service);
  if (const i32 code = GwNiConnect(to.host, to.service, kConnectTimeout, hdl)) {
    return gateway::report_failed_connect(kCall, u"GwConnect", to.host, to.service, code);
  }
  CloseUnlessKept connection(hdl);

  Request message = bare_request(GW_VEM_WP_CLIENT);
  put16(&message[kShortNumber], short_number);
  put32(&message[kLongNumber], long_number);
  if (const i32 code = write_request(*hdl, message, kNoLimit)) {
    NiErrSet(code);
    TRACE_ERROR(u"%s: GwWrite fo %s / %s failed, rc: %s", kCall, shown.text, to.service,
                NiErrName(code));
    return NI_WRITE_FAILED;
  }
  u8 answer[1128];
  i32 length = 0;
  if (gateway::read_answer(*hdl, answer, sizeof answer, kNoLimit, &length) != 0) {
    return NI_READ_FAILED;
  }

  connection.keep();
  if (length < request::kLength) {
    TRACE_ERROR(u"%s: incomplete answer from gateway %s / %s", kCall, shown.text, to.service);
    return INVALID_LEN;
  }
  if (const auto refusal = static_cast<i32>(get32(answer + request::kError))) {
    TRACE_ERROR(u"%s: received error code %d from gateway %s / %s", kCall, refusal, shown.text,
                to.service);
    gateway::take_error_record(answer, length);
    return refusal;
  }
  *gateway_process = get32(answer + kProcess);
  TRACE(2, u"%s: connect to gateway %s / %s (pid = %d) o.k.\n", kCall, shown.text, to.service,
        *gateway_process);
  return 0;
}

i32 GwCheck2(const VEM_UC* host, const VEM_UC* service, i32 timeout) {
  constexpr VEM_UC kCall[] = u"GwCheck2";
  const Names to(host, service);
  TRACE(2, u"%s: check gateway >%s< >%s<\n", kCall, HostText(to.host).text, to.service);
  const platform::Deadline deadline(timeout);
  NiHandle hdl = -1;
  const CloseUnlessKept connection(&hdl);
  if (const i32 code = GwNiConnect(to.host, to.service, timeout, &hdl)) {
    NiErrSet(code);
    TRACE(2, u"%s: no connect to gateway %s / %s\n", kCall, HostText(to.host).text, to.service);
    return gateway::connect_error(code);
  }
  if (const i32 code =
          write_request(hdl, bare_request(GW_CHECK_GATEWAY), deadline.remaining_ms())) {
    NiErrSet(code);
    TRACE_ERROR(u"%s: GwWrite failed, rc: %s", kCall, NiErrName(code));
    return NI_WRITE_FAILED;
  }
  TRACE(2, u"%s: connect to gw o.k.\n", kCall);
  return 0;
}

i32 GwInfo(const VEM_UC* host, const VEM_UC* service, u32* information) {
  constexpr VEM_UC kCall[] = u"GwInfo";
  constexpr i32 kConnectTimeout = 10, kWriteTimeout = 10000;
  constexpr i32 kInformation = 2;
  const Names to(host, service);
  const HostText shown(to.host);
  TRACE(2, u"%s: get information about gateway >%s< >%s<\n", kCall, shown.text, to.service);
  NiHandle hdl = -1;
  const CloseUnlessKept connection(&hdl);
  if (const i32 code = GwNiConnect(to.host, to.service, kConnectTimeout, &hdl)) {
    NiErrSet(code);
    TRACE(2, u"%s: no connect to gateway %s / %s (rc=%s)\n", kCall, shown.text, to.service,
          NiErrName(code));
    return gateway::connect_error(code);
  }
  Request message = bare_request(GW_SEND_INFO);
  if (const i32 code = write_request(hdl, message, kWriteTimeout)) {
    NiErrSet(code);
    TRACE_ERROR(u"%s: GwWrite to %s / %s failed, rc: %s", kCall, shown.text, to.service,
                NiErrName(code));
    return NI_WRITE_FAILED;
  }
  i32 length = 0;
  if (const i32 code =
          gateway::read_answer(hdl, message.data(), request::kLength, kNoLimit, &length)) {
    NiErrSet(code);
    TRACE_ERROR(u"%s: GwRead from %s / %s failed, rc: %s", kCall, shown.text, to.service,
                NiErrName(code));
    return NI_READ_FAILED;
  }
  if (length < kInformation + i32{sizeof *information}) return INVALID_LEN;
  std::memcpy(information, &message[kInformation], sizeof *information);
  return 0;
}
