#include "gateway/message_trace.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "core/connection_table.h"
#include "core/container_ids.h"
#include "core/thread_block.h"
#include "gateway/conversation_table.h"
#include "gateway/cpic_texts.h"
#include "gateway/gateway_value_names.h"
#include "network/address_texts.h"
#include "trace/hex_dump.h"
#include "trace/trace_files.h"

using namespace appc;
using cpic::Name;

namespace {

// ---- The header's fields ---------------------------------------------------------------------
void show(const VEM_UC* label, const VEM_UC* text) { TRACE(1, u">> %-12.12s: %s\n", label, text); }
void show(const VEM_UC* label, i32 number) { TRACE(1, u">> %-12.12s: %d\n", label, number); }
void show_number(const VEM_UC* label, const u8* at) { show(label, static_cast<i32>(get32(at))); }

template <class Namer>
void show_named(const VEM_UC* label, const u8* at, Namer namer) {
  TRACE(1, u">> %-12.12s: %d (%s)\n", label, get32(at), Name(namer, get32(at)).text);
}

void show_field(const VEM_UC* label, const u8* field, u32 width) {
  VEM_UC text[extension::kLongLuWidth + 1] = {};
  CpicFieldToU16(text, nullptr, std::size(text), field, width, true, false);
  show(label, cpic::HostText(text).text);  // an LU may be a route
}

void show_common_fields(const u8* header, u8 direction) {
  const u8 request = header[kRequest];
  const bool has_indexes = header[kVersion] >= 2;
  show(u"reqtype", direction == kToGateway ? u"APPC_REQ" : u"APPC_RESPONSE");
  show(u"function", Name(GwFunctionText, request).text);
  show(u"CommIdx", has_indexes ? get16(header + kCommIdx) : -1);
  show(u"ConnIdx", has_indexes ? get16(header + kConnIdx) : -1);
  show(u"Version", header[kVersion]);
  show(u"Trace", header[kTraceLevel]);
  show(u"Protocol", Name(GwClientTypeText, header[kProtocol]).text);
  show(u"UID", static_cast<i16>(get16(header + kUid)));
  show(u"Mode", header[kMode]);
  show_named(u"VemRc", header + kVemRc, VemRcName);
  show_named(u"AppcRc", header + kAppcRc, CpicRcName);
  show(u"ConvId", cpic::IdText(header + kConvId).text);
  if (request == VEM_INIT || request == VEM_SEND || request == AVEM_SEND) {
    show(u"Vector", Name(GwVectorText, header[kVector]).text);
  }
  if (header[kInfo] != 0) show(u"Info", Name(GwAppcInfoText, header[kInfo]).text);
  if (header[kInfo2] != 0) show(u"Info2", Name(GwAppcInfo2Text, header[kInfo2]).text);
  if (header[kInfo3] != 0) show(u"Info3", Name(GwAppcInfo3Text, header[kInfo3]).text);
}

void show_opening(const u8* header, const u8* more) {
  show_field(u"DEST", header + kDestination, kShortName);
  show_field(u"LU", header + kLu, kShortName);
  show_field(u"TP", header + kTp, kShortName);
  show_field(u"CType", header + kProtocolLetter, 1);
  show(u"Cli Info", Name(GwClientInfoText, header[kClientInfo]).text);
  if (more == nullptr) return;
  show_field(u"long TP", more + extension::kLongTp, extension::kLongTpWidth);
  if ((header[kInfo2] & WITH_LONG_LU_NAME) != 0) {
    show_field(u"long LU", more + extension::kLongLu, extension::kLongLuWidth);
  }
  if ((header[kInfo] & WITH_HOSTADDR) != 0) {
    u32 address;
    std::memcpy(&address, more + extension::kHostAddress, sizeof address);
    show(u"hostadr", network::AddressText(address).text);
  }
}

// A setter's text and its length.
void show_text(const VEM_UC* label, const VEM_UC* length_label, const u8* header, u32 length_at) {
  show_field(label, header + kValue, std::min(get32(header + length_at), length_at - kValue));
  show_number(length_label, header + length_at);
}

void show_request(const u8* header, const u8* more) {
  constexpr u32 kNewMode = kValue + 2;
  switch (header[kRequest]) {
    case INITIALIZE_CONVERSATION:
    case VEM_INIT:
      return show_opening(header, more);
    case SEND_DATA:
    case ASEND_DATA:
      return show_number(u"Send Length", header + kValue);
    case RECEIVE:
    case ARECEIVE:
      return show_number(u"Req Length", header + kValue);
    case VEM_SEND:
    case AVEM_SEND:
      if (more == nullptr) return;
      if (header[kVector] & F_V_SEND_DATA) show_number(u"Send Length", more + trailer::kSendLength);
      if (header[kVector] & F_V_RECEIVE)
        show_number(u"Req Length", more + trailer::kReceiveMaximum);
      return;
    case SET_TP_NAME:
      show_text(u"TP", u"TP len", header, kNameLength);
      if (more != nullptr) show_field(u"long TP", more, extension::kLongTpWidth);
      return;
    case SET_PARTNER_LU_NAME:
      show_text(u"LU", u"LU len", header, kNameLength);
      if (more != nullptr) show_field(u"long LU", more, extension::kLongLuWidth);
      return;
    case SET_SECURITY_USER_ID:
      return show_text(u"Sec Usr", u"SecUsrLn", header, kUserIdLength);
    case SET_SECURITY_TYPE:
      return show_number(u"Sec Type", header + kValue);
    case SET_CONVERSATION_TYPE:
      return show_number(u"Conv Type", header + kValue);
    case VEM_SET_UID:
      show(u"new UID", static_cast<i16>(get16(header + kValue)));
      return show(u"new Mode", header[kNewMode]);
  }
}

void show_answer(const u8* header) {
  const u8 request = header[kRequest];
  if (request == SEND_DATA || request == ASEND_DATA) {
    return show_named(u"Req to Send", header + kSendRequestToSend, CpicRtsName);
  }
  const bool is_combined = request == VEM_SEND && (header[kVector] & F_V_RECEIVE) != 0;
  if (request == ACCEPT_CONVERSATION) {
    show(u"Cli Info", Name(GwClientInfoText, header[kAcceptedClientInfo]).text);
  } else if (request != RECEIVE && request != ARECEIVE && !is_combined) {
    return;
  }
  show_named(u"Data rec", header + kDataReceived, CpicDataName);
  show_number(is_combined ? u"Rec Length" : u"Rec Ln", header + kReceivedLength);
  show_named(u"Stat rec", header + kStatusReceived, CpicStatusName);
  show_named(u"ReqToSnd", header + kRequestToSend, CpicRtsName);
}

// ---- Dumps -----------------------------------------------------------------------------------
// The data are mostly containers, cut anywhere: whatever looks like a secret one is overwritten.
void hide_secret_containers(std::span<u8> data) {
  constexpr std::size_t kHead = 4;  // id and length; the id stands behind the content again
  for (std::size_t at = 0; at + kHead < data.size(); ++at) {
    const u16 id = get16(&data[at]);
    if (!is_secret_container(id)) continue;
    const std::size_t end = at + kHead + get16(&data[at + 2]);
    if (end + 2 <= data.size() && get16(&data[end]) != id) continue;
    std::fill(data.data() + at + kHead, data.data() + std::min(end, data.size()), '*');
    at = end + 1;
  }
}

// Such a call, as the change of a password, has its secrets in ordinary containers.
bool is_within_secret_call() {
  const ZopThreadGlobals* const thread = thread_block::current;
  const ZopCntl* const connection = thread ? thread->current.get() : nullptr;
  return connection != nullptr && connection->secret_call;
}

}  // namespace

void STIAnalyzeAppcHdr(const u8* header, const u8* extension, u8 direction) {
  if (!trace::is_on(1)) return;
  const trace::LineBracket in_one_piece(1);
  TRACE(1, u"%s: analyze appc hdr\n", u"STIAnalyzeAppcHdr");
  show_common_fields(header, direction);
  if (direction != kToGateway) return show_answer(header);
  show_request(header, (header[kInfo] & WITH_GW_VEM_PARAMS_HDR) != 0 ? extension : nullptr);
}

void STITraceRaw(const void* message, u8 protocol, i32 length, u8 direction, u8 with_header) {
  constexpr u32 kShownBelowLevel3 = 512;
  const DpHandle file = DpTrcHandle;
  if (length <= 0 || !trace::is_on(2) || CTrcGetLevel(file) < 2) return;
  const bool is_sent = direction == kToGateway;
  const VEM_UC* const data_title = is_sent ? u"send raw data to gateway (user data)"
                                           : u"received raw data from gateway (user data)";
  const u8 mode = protocol == CPIC ? DP_HEX_EBCDIC : DP_HEX_PLAIN;

  u8 copy[CpicConv::kBufferSize];
  const u32 size = std::min<u32>(length, sizeof copy);
  const u32 data_at = with_header != 0 ? std::min(size, kHeaderLength) : 0;
  const u32 end = trace::is_on(3) ? size : std::min(size, data_at + kShownBelowLevel3);
  std::memcpy(copy, message, size);
  hide_secret_containers({copy + data_at, copy + size});
  if (is_within_secret_call()) std::fill(copy + data_at, copy + size, '*');

  if (with_header == 0) return DpTrcHexConn(file, data_title, copy, end, mode);
  dump_gateway_packet_part(file,
                           is_sent ? u"send raw data to gateway (appc header)"
                                   : u"received raw data from gateway (appc header)",
                           copy, size, 0, data_at, DP_HEX_PLAIN);
  dump_gateway_packet_part(file, data_title, copy, size, data_at, end, mode);
}
