#include "gateway/gateway_messages.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include "core/transport_wait.h"
#include "gateway/conversation_steps.h"
#include "gateway/cpic_setup.h"
#include "gateway/gateway_value_names.h"
#include "gateway/header_versions.h"
#include "gateway/message_trace.h"
#include "network/close_and_shutdown.h"
#include "network/network_calls.h"
#include "platform/clocks.h"
#include "security/frames.h"
#include "trace/error_record_exchange.h"

using cpic::HostText;
using cpic::Name;

namespace {

constexpr VEM_UC kSend[] = u"STIAsSendToGw";
constexpr VEM_UC kReceive[] = u"STIAsRcvFromGw";

// A read whose time is over still looks behind the pings that have arrived, but not for ever.
constexpr u32 kMaxLatePings = 64;

void record_network_failure(const VEM_UC* call, const VEM_UC* step, i32 code) {
  NiErrSet(code);
  ErrTrace(DpTrcHandle);
  TRACE(1, u"%s: %s failed\n", call, step);
}

// Data that is only signed is readable on the wire, but must not be in a trace.
i32 shown_length(const CpicConv* conv, std::span<const u8> data) {
  return static_cast<i32>(conv->qap_state == QAP_ENABLED ? traceable_length(data) : data.size());
}

// In the form of version 6, where the trace knows the places of passwords.
void trace_request(const CpicConv* conv, u8* header, const u8* extension, u8 version, u32 length) {
  header[appc::kVersion] = version;
  if (conv->trace_appchdr != 0) STIAnalyzeAppcHdr(header, extension, kToGateway);
  if (conv->trace_raw != 0) {
    const u32 data = length - appc::kHeaderLength;
    const i32 shown = shown_length(conv, {header + appc::kHeaderLength, data});
    STITraceRaw(header, conv->protocol, i32{appc::kHeaderLength} + shown, kToGateway, 1);
  }
  header[appc::kVersion] = appc::kOwnVersion;
}

// ---- Waiting for the gateway -------------------------------------------------------------------

constexpr WaitKind kGatewayWait = {network::break_off_calls, NiUnsent, network::forget_left_call};

i32 lose_patience(NiHandle hdl) {
  network::break_off_calls(hdl);
  return NIECONN_BROKEN;
}

i32 read_from(const CpicConv* conv, u8* buffer, i32 room, i32 timeout, i32* length) {
  const NiHandle hdl = conv->ni_hdl2;
  if (timeout == 0) return NiRead(hdl, buffer, room, timeout, length);
  // A message that is written in the meantime leaves behind the handshake.
  const bool is_handshake = !conv->handshake_end.unlimited();
  TransportWait waiting(is_handshake ? TransportWait::kWrites : TransportWait::kReads,
                        &kGatewayWait, hdl);
  if (waiting.is_patient()) return NiRead(hdl, buffer, room, timeout, length);
  while (!waiting.has_lost_patience(*length)) {
    i32 more = 0;
    const i32 code = NiRead(hdl, buffer + *length, room - *length, TransportWait::kSliceMs, &more);
    *length += more;
    if (code != NIETIMEOUT) return code;
  }
  return lose_patience(hdl);
}

i32 write_to(NiHandle hdl, const u8* message, i32 length) {
  TransportWait waiting(TransportWait::kWrites, &kGatewayWait, hdl);
  if (waiting.is_patient()) return NiWrite(hdl, message, length, -1, nullptr);
  while (!waiting.has_lost_patience(i64{length} << 32 | NiUnsent(hdl))) {
    i32 written = 0;
    const i32 code = NiWrite(hdl, message, length, TransportWait::kSliceMs, &written);
    message += written;
    length -= written;
    if (code != NIETIMEOUT) return code;
  }
  return lose_patience(hdl);
}

bool is_gateway_ping(const u8* message, i32 length, i32 header_length) {
  return length == header_length && message[appc::kRequest] == appc::VEM_PING;
}

// The next message that is no ping, into the inbox. Answers the network's code.
i32 read_message(CpicConv* conv, const platform::Deadline& deadline, i32* length) {
  for (u32 late_pings = 0; late_pings < kMaxLatePings;) {
    i32 more = 0;
    const i32 code =
        read_from(conv, conv->inbox() + conv->hdr_received,
                  i32{CpicConv::kInboxSize} - conv->hdr_received, deadline.remaining_ms(), &more);
    if (code == NIETIMEOUT) {
      TRACE(2, u"%s: timeout during NiRead (%d bytes received)\n", kReceive, more);
      conv->hdr_received += more;
      return code;
    }
    if (code == NIEPING) {
      if (deadline.unlimited()) {
        TRACE(2, u"%s: NIEPING during read\n", kReceive);
      } else {
        TRACE(2, u"%s: NIEPING during read, timeout value adjusted: %ld msecs\n", kReceive,
              deadline.remaining_ms());
      }
    } else {
      *length = std::exchange(conv->hdr_received, 0) + more;
      if (code != 0 || !is_gateway_ping(conv->inbox(), *length, conv->hdr_len)) return code;
      TRACE(2, u"%s: ping received\n", kReceive);
      if (!deadline.unlimited()) {
        TRACE(2, u"%s: timeout value adjusted: %ld msecs\n", kReceive, deadline.remaining_ms());
      }
    }
    if (deadline.remaining_ms() == 0) ++late_pings;
  }
  return NIETIMEOUT;
}

// What has been read is no answer: says why.
i32 refuse_message(const CpicConv* conv, i32 network_code, i32 length) {
  if (conv->trace_raw != 0) {
    STITraceRaw(conv->inbox(), conv->protocol, std::min(length, conv->hdr_len), kFromGateway, 1);
  }
  if (network_code == NIETOO_SMALL) {
    cpic::fail<INVALID_LEN>(CM_PRODUCT_SPECIFIC_ERROR);
  } else if (network_code != 0) {
    record_network_failure(kReceive, u"NiRead", network_code);
  } else if (length < conv->hdr_len) {
    CPIC_LOG(u"S95", kReceive, u"NiRead", u"% 3.3d", errno);
    cpic::fail<READ_FROM_GW_FAILED>(CM_PRODUCT_SPECIFIC_ERROR, length);
  } else {
    const u8 version = conv->inbox()[appc::kVersion];
    CPIC_LOG(u"S1C", kReceive, u"wr version", u"%3.3d%3.3d", conv->gw_version, version);
    cpic::fail<WRONG_APPCHDR_VERSION>(CM_PRODUCT_SPECIFIC_ERROR, conv->gw_version, version,
                                      HostText(conv->gwhost.get()).text,
                                      HostText(conv->gwserv.get()).text);
    return kAnswerOfWrongVersion;
  }
  return kAnswerFailed;
}

// Copies the answer's header out of the inbox, as one of version 6.
void take_header(const CpicConv* conv, u8* header, i32 data_length) {
  std::memcpy(header, conv->inbox(), appc::kCommIdx);
  const bool has_indexes = conv->hdr_len >= i32{appc::kHeaderLength};
  put32(header + appc::kCommIdx, has_indexes ? get32(conv->inbox() + appc::kCommIdx) : 0xFFFF'FFFF);
  if (trace::is_on(2)) {
    if (conv->trace_raw != 0) {
      STITraceRaw(header, conv->protocol, appc::kHeaderLength, kFromGateway, 1);
      const std::span data(cpic::answer_data(conv), static_cast<u32>(data_length));
      STITraceRaw(data.data(), conv->protocol, shown_length(conv, data), kFromGateway, 0);
    }
    if (conv->trace_appchdr != 0) STIAnalyzeAppcHdr(header, nullptr, kFromGateway);
  }
  header[appc::kVersion] = appc::kOwnVersion;
}

void trace_codes(const u8* header) {
  TRACE(2, u"%s: appc rc = %s , vem rc = %s\n", kReceive,
        Name(CpicRcName, get32(header + appc::kAppcRc)).text,
        Name(VemRcName, get32(header + appc::kVemRc)).text);
}

// For a refusal that comes without a usable record of its own.
void record_codes(const CpicConv* conv, const u8* header) {
  const u32 code = get32(header + appc::kAppcRc);
  ErrSetLocation(u"VEM-Gateway on host %s / %s", HostText(conv->gwhost.get()).text,
                 HostText(conv->gwserv.get()).text);
  cpic::fail<C_RETURN_CODES>(code, kReceive, Name(CpicRcName, code).text,
                             Name(VemRcName, get32(header + appc::kVemRc)).text);
  cpic::set_local_error_location();
}

void take_error_record(const CpicConv* conv, const u8* header, i32 length) {
  if (ErrCpNetToInt(cpic::answer_data(conv), static_cast<u32>(length)) == ERR_OK) {
    ErrTrace(DpTrcHandle);
  } else {
    record_codes(conv, header);
  }
  TRACE(2, u"%s: Receive (with errinfo) from Gateway o.k.\n", kReceive);
  trace_codes(header);
}

void note_return_code(CpicConv* conv, const u8* header, u32 code, i32 data_length) {
  if (code == CM_OK) return;
  if (code == CM_CANCEL_REQUEST) {
    // One with data is a lie: the partner wants an answer, and both sides would wait for ever.
    conv->canceled = data_length == 0;
    TRACE(2, u"%s: cancel request received\n", kReceive);
    return;
  }
  if (code != CM_DEALLOCATED_NORMAL) record_codes(conv, header);
  trace_codes(header);
}

void drop_input(CpicConv* conv, i32 silence_ms) {
  constexpr VEM_UC kCall[] = u"StIReadPendingData";
  const platform::Deadline deadline(1000);
  conv->hdr_received = 0;
  // Large enough for the first piece of most messages to be all, so that secrets are recognised.
  u8 bytes[4096];
  bool within_message = NiReadPending(conv->ni_hdl) > 0;
  do {
    i32 length = 0;
    const bool at_start = !within_message;
    const i32 code = NiRead(conv->ni_hdl, bytes, sizeof bytes,
                            at_start ? silence_ms : deadline.remaining_ms(), &length);
    if (at_start && length > 0 && is_gateway_ping(bytes, length, conv->hdr_len)) {
      TRACE(2, u"%s: ping received\n", kCall);
    } else if (length > 0) {
      TRACE(2, u"%s: read pending data, %d bytes\n", kCall, length);
      if (at_start && conv->qap_state != QAP_ENABLED) {
        STITraceRaw(bytes + conv->hdr_len, conv->protocol, length - conv->hdr_len, kFromGateway, 0);
      }
    }
    if (code != 0 && code != NIETOO_SMALL && code != NIEPING && code != NIETIMEOUT) return;
    within_message = NiReadPending(conv->ni_hdl) > 0;
    if (code == NIETIMEOUT && !within_message) return;
  } while (deadline.remaining_ms() != 0);
}

}  // namespace

u32 STIAsSendToGw(CpicConv* conv, u8* header, const u8* extension, u8 gw_version, i32, u32 length) {
  if (conv->ni_hdl == -1) return cpic::fail<GW_DISCONNECTED>(CM_PRODUCT_SPECIFIC_ERROR);
  if (trace::is_on(2)) trace_request(conv, header, extension, gw_version, length);
  conv->is_answered = false;
  i32 total = static_cast<i32>(length);
  if (gw_version != appc::kOwnVersion) header = GwOutCheck(header, gw_version, &total);
  if (const i32 code = write_to(conv->ni_hdl, header, total); code != 0) {
    record_network_failure(kSend, u"NiWrite", code);
    return CM_PRODUCT_SPECIFIC_ERROR;
  }
  TRACE(2, u"%s: Send to Gateway o.k.\n", kSend);
  return CM_OK;
}

i32 STIAsRcvFromGw(CpicConv* conv, u8* header, void* data, i32 max_data, i32* received, i32 timeout,
                   u32* appc_rc) {
  *received = 0;
  if (conv->ni_hdl2 == -1) {
    cpic::fail<GW_DISCONNECTED>(CM_PRODUCT_SPECIFIC_ERROR);
    return kAnswerFailed;
  }
  if (cpic::provide_buffer(conv) != CM_OK) return kAnswerFailed;
  TRACE(2, u"%s: timeout value: %ld\n", kReceive, timeout);

  i32 length = 0;
  i32 code = read_message(conv, timeout, &length);
  if (code == NIETIMEOUT) return kAnswerTimedOut;
  const i32 data_length = length - conv->hdr_len;
  if (code == 0 && data_length > i32{appc::kMaxBlock}) code = NIETOO_SMALL;
  if (code != 0 || data_length < 0 || conv->inbox()[appc::kVersion] != conv->gw_version) {
    return refuse_message(conv, code, length);
  }

  conv->is_answered = true;
  take_header(conv, header, data_length);
  *appc_rc = get32(header + appc::kAppcRc);
  if ((header[appc::kInfo] & appc::WITH_ERR_INFO) != 0) {
    *received = conv->hdr_len;
    take_error_record(conv, header, data_length);
    return kAnswerRead;
  }
  *received = length;
  TRACE(2, u"%s: Receive from Gateway o.k.\n", kReceive);
  if (data != nullptr && max_data > 0) {
    std::memcpy(data, cpic::answer_data(conv), static_cast<u32>(std::min(data_length, max_data)));
  }
  note_return_code(conv, header, *appc_rc, data_length);
  return kAnswerRead;
}

u32 STISendToGw(u8 request, const u8* conversation_id, CpicConv* conv) {
  constexpr VEM_UC kCall[] = u"STISendToGw";
  cpic::ShortRequest message(conv, request, appc::SYNC_CPIC_FUNCTION);
  std::memcpy(message.header() + appc::kConvId, conversation_id, appc::kIdLength);
  put32(message.header() + appc::kValue, appc::kHeaderLength);
  const u32 code = cpic::send_message(conv, message.header(), appc::kHeaderLength);
  if (code == CM_OK) {
    TRACE(2, u"%s: send request %s to gateway\n", kCall, Name(GwFunctionText, request).text);
  } else {
    TRACE(1, u"%s, STIAsSendToGw failed , rc = %d\n", kCall, code);
  }
  return code;
}

u32 STISendErrInfo(CpicConv* conv, const u8* conversation_id, u8 version, u8 request, u32 vem_rc,
                   u32 appc_rc) {
  cpic::ShortRequest message(conv, request, appc::SYNC_CPIC_FUNCTION);
  u8* const header = message.header();
  header[appc::kProtocol] = appc::EXT;
  put32(header + appc::kAppcRc, appc_rc);
  put32(header + appc::kVemRc, vem_rc);
  std::memcpy(header + appc::kConvId, conversation_id, appc::kIdLength);
  put16(header + appc::kConnIdx, appc::kNoIndex);
  {
    const cpic::KeptError own;
    u32 length = 0;
    if (ErrHasInfo()) {
      TRACE(2, u"%s: %s\n", u"STISendErrInfo", ErrGetInfoTxt());
      ErrReplace(ERR_FLD_LOCATION, u"CPIC (TCP/IP) on host %s", cpic::settings.own_host);
      if (ErrCpIntToNet(message.data(), &length, message.kDataRoom) != ERR_OK) length = 0;
    }
    if (length != 0) header[appc::kInfo] |= appc::WITH_ERR_INFO;
    put16(header + appc::kErrorInfoLength, static_cast<u16>(length));
    STIAsSendToGw(conv, header, nullptr, version, GwAppcHdrLen(version),
                  appc::kHeaderLength + length);
  }
  if (ErrHasInfo()) ErrReplace(ERR_FLD_LOCATION, cpic::kComponent);
  return CM_OK;
}

void StIReadPendingData(CpicConv* conv) { drop_input(conv, 10); }

void cpic::drop_arrived_data(CpicConv* conv) { drop_input(conv, 0); }

void cpic::build_header(u8* header, const CpicConv* conv, u8 request, u8 info) {
  std::memset(header, 0, appc::kHeaderLength);
  header[appc::kVersion] = appc::kOwnVersion;
  header[appc::kRequest] = request;
  header[appc::kProtocol] = conv->protocol;
  put16(header + appc::kUid, 0xFFFF);
  header[appc::kInfo] = info;
  std::memcpy(header + appc::kConvId, conv->convid, appc::kIdLength);
  put16(header + appc::kCommIdx, appc::kNoIndex);
  put16(header + appc::kConnIdx, conv->conn_idx);
}

u32 cpic::adopt_header_version(CpicConv* conv, u8 version) {
  const i32 length = GwAppcHdrLen(version);
  if (length == 0) {
    return fail<WRONG_APPCHDR_VERSION>(CM_PRODUCT_SPECIFIC_ERROR, appc::kOwnVersion, version,
                                       HostText(conv->gwhost.get()).text,
                                       HostText(conv->gwserv.get()).text);
  }
  conv->gw_version = version;
  conv->hdr_len = length;
  return CM_OK;
}
