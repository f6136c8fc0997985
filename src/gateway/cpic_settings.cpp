#include "gateway/cpic_settings.h"

#include <algorithm>
#include <string_view>

#include "gateway/conversation_steps.h"
#include "gateway/cpic_setup.h"
#include "gateway/cpic_trace.h"
#include "gateway/network_text_fields.h"
#include "gateway/other_gateway_connects.h"
#include "gateway/program_arguments.h"
#include "network/network_handles.h"
#include "text/digits.h"
#include "text/fields.h"

namespace {

using cpic::answer;
using cpic::missing_argument;
using gateway::copy_text;
using std::u16string_view;

constexpr i32 kNoLimit = -1;

u32 succeed(const VEM_UC* call, u32* rc) {
  TRACE(2, u"%s: ok\n", call);
  return answer(rc, CM_OK);
}

// ---- Routes ----------------------------------------------------------------------------------
constexpr VEM_UC kAnalyzeRoute[] = u"STIAnalyzeRoute";
constexpr u16string_view kDispatcherService = u"vemdp";
constexpr u16string_view kGatewayService = u"vemgw";

// When the route ends in the marker and a value, takes both off it.
bool take_last(u16string_view* route, u16string_view marker, u16string_view* value) {
  const std::size_t start = route->rfind(u'/') + 1;
  if (!route->substr(0, start).ends_with(marker)) return false;
  *value = route->substr(start);
  *route = route->substr(0, start - marker.size());
  return true;
}

bool refuse_route(const VEM_UC* reason) {
  TRACE(1, u"%s: %s\n", kAnalyzeRoute, reason);
  return false;
}

// ---- Protocols -------------------------------------------------------------------------------
struct ProtocolLetter {
  VEM_UC letter;
  VEM_UC code;
};
constexpr ProtocolLetter kProtocols[] = {
    {u'C', appc::CPIC}, {u'E', appc::EXT}, {u'F', appc::NE}, {u'I', appc::INT}, {u'R', appc::REG}};

// 0 for a value that is none.
u8 translate_protocol(VEM_UC value, bool to_code) {
  for (const auto [letter, code] : kProtocols) {
    if (value == (to_code ? letter : code)) return static_cast<u8>(to_code ? code : letter);
  }
  return 0;
}

// ---- The others ------------------------------------------------------------------------------
template <CpicError kMissing>
u32 give_argument(const VEM_UC* call, const VEM_UC* parameter, i32 index, const VEM_UC** result,
                  u32* rc) {
  if (result == nullptr) return answer(rc, missing_argument(call, parameter));
  const i32 count = cpic::argument_count();
  if (count < 0) return answer(rc, cpic::fail<C_NO_VEM_CMACCP>(CM_PRODUCT_SPECIFIC_ERROR));
  if (count == 0) return answer(rc, cpic::fail<C_NO_PROGRAM_NAME_ARG>(CM_PRODUCT_SPECIFIC_ERROR));
  const VEM_UC* const argument = cpic::argument(index);
  if (argument == nullptr) return answer(rc, cpic::fail<kMissing>(CM_PRODUCT_SPECIFIC_ERROR));
  *result = argument;
  return succeed(call, rc);
}

u32 set_timeout(const VEM_UC* call, const VEM_UC* name, i32 timeout, i32* setting, u32* rc) {
  if (timeout < kNoLimit) {
    cpic::illegal_number(call, u"timeout", static_cast<u32>(timeout), u"%ld");
    return answer(rc, CM_PRODUCT_SPECIFIC_ERROR);
  }
  if (timeout == kNoLimit) {
    TRACE(2, u"%s: set %s to VEM_CMBLOCK\n", call, name);
  } else {
    TRACE(2, u"%s: set %s to %ld msec\n", call, name, timeout);
  }
  *setting = timeout;
  return succeed(call, rc);
}

u32 search_conversation(const VEM_UC* call, const u8* conversation_id, CpicConv** conv) {
  if (conversation_id == nullptr) return missing_argument(call, u"convid");
  CPIC_BANNER(call, conversation_id);
  *conv = STISearchConv(conversation_id, 1);
  if (*conv != nullptr) return CM_OK;
  return cpic::illegal_argument(call, u"conversation_ID", cpic::IdText(conversation_id).text);
}

u32 find_connection(const VEM_UC* call, const u8* conversation_id, const i32* result,
                    NiHandle* hdl) {
  if (conversation_id != nullptr && result == nullptr) return missing_argument(call, u"handle");
  CpicConv* conv = nullptr;
  if (const u32 code = search_conversation(call, conversation_id, &conv)) return code;
  if (conv->ni_hdl2 == -1) {
    TRACE(1, u"%s: no connection to gateway\n", call);
    return CM_PRODUCT_SPECIFIC_ERROR;
  }
  *hdl = conv->ni_hdl2;
  return CM_OK;
}

}  // namespace

bool STIAnalyzeRoute(const VEM_UC* route, const VEM_UC* tp, VEM_UC* lu_out, VEM_UC* tp_out,
                     VEM_UC* gwhost_out, VEM_UC* gwserv_out) {
  // Copies, since the results may overwrite the arguments; one unit more shows what is too long.
  VEM_UC route_copy[cpic::kMaxLuName + 2];
  VEM_UC tp_copy[cpic::kMaxTpName + 2];
  if (wordcpyU16(route_copy, route, cpic::kMaxLuName + 1) > i32{cpic::kMaxLuName}) {
    return refuse_route(u"route too long");
  }
  wordcpyU16(tp_copy, tp != nullptr ? tp : u"", cpic::kMaxTpName + 1);

  u16string_view gwhost = route_copy;
  u16string_view service = tp_copy;
  const bool has_service = take_last(&gwhost, u"/S/", &service);
  u16string_view routers = gwhost;
  u16string_view host;
  if (!take_last(&routers, u"/H/", &host)) return refuse_route(u"no host in route");
  if (!has_service && service.size() < kGatewayService.size() + 2) {
    return refuse_route(u"no service found");
  }
  if (service.size() > cpic::kMaxGatewayService) return refuse_route(u"service too long");

  copy_text(lu_out, host);
  if (has_service) copy_text(tp_out, service);
  copy_text(gwhost_out, gwhost);
  copy_text(gwserv_out, service);
  if (!has_service || service.starts_with(kDispatcherService)) {
    std::ranges::copy(kGatewayService, gwserv_out);
  }
  TRACE(2,
        u"%s: parameters of route:\n%s: lu: %s\n%s: tp: %s\n%s: gw_hostname: %s\n"
        u"%s: gw_service: %s\n",
        kAnalyzeRoute, kAnalyzeRoute, lu_out, kAnalyzeRoute, has_service ? tp_out : tp_copy,
        kAnalyzeRoute, cpic::HostText(gwhost_out).text, kAnalyzeRoute, gwserv_out);
  return true;
}

bool STICheckProtocol(VEM_UC letter) {
  constexpr VEM_UC kCall[] = u"STICheckProtocol";
  if (translate_protocol(letter, true) != 0) return true;
  CPIC_LOG(u"S97", kCall, u"wrong protocol", u"% 2.2d", letter);
  cpic::fail_in_call<WRONG_COMM_TYPE>(CM_PARAMETER_ERROR, kCall, 0, letter);
  return false;
}

u8 STIConvProtocol(VEM_UC value, u32* rc, u8 to_internal) {
  constexpr VEM_UC kCall[] = u"STIConvProtocol";
  const u8 result = translate_protocol(value, to_internal != 0);
  if (result == 0) CPIC_LOG(u"S97", kCall, u"wrong protocol", u"% 2.2d", value);
  answer(rc, result != 0 ? CM_OK : cpic::illegal_number(kCall, u"prot", value, u"0x%X"));
  return result;
}

u32 STSLTP(const VEM_UC* name, const i32* length, u32* rc) {
  constexpr VEM_UC kCall[] = u"STSLTP";
  if (name == nullptr) return answer(rc, missing_argument(kCall, u"tpname"));
  if (length == nullptr) return answer(rc, missing_argument(kCall, u"namelen"));
  const auto units = static_cast<u32>(*length);
  if (units > cpic::kMaxTpName) {
    CPIC_LOG(u"S9C", kCall, u"wrong TP-Name", u"% 2.2d", *length);
    return answer(rc, cpic::too_long(kCall, u"TP_name_length", units, cpic::kMaxTpName));
  }
  cpic::set_own_name({name, units});
  return succeed(kCall, rc);
}

u32 VEM_CMGETOWNNAME(VEM_UC* buffer, i32* length, u32* rc) {
  constexpr VEM_UC kCall[] = u"VEM_CMGETOWNNAME";
  if (buffer == nullptr) return answer(rc, missing_argument(kCall, u"own_name"));
  if (length == nullptr) return answer(rc, missing_argument(kCall, u"own_name_length"));
  if (*length < 1) {
    return answer(rc, cpic::illegal_number(kCall, u"own_name_length", static_cast<u32>(*length)));
  }
  const cpic::OwnName name = cpic::own_name();
  TRACE(2, u"\n*************** %s ***************\n%s: my own name: %s (length=%d)\n", kCall, kCall,
        name.text, name.length);
  const u32 units = std::min(name.length, static_cast<u32>(*length - 1));
  copy_text(buffer, {name.text, units});
  *length = static_cast<i32>(units);
  return answer(rc, CM_OK);
}

u32 VEM_CMGWHOST(const VEM_UC** gwhost, u32* rc) {
  return give_argument<C_NO_HOST_ARG>(u"VEM_CMGWHOST", u"gwhost", 1, gwhost, rc);
}

u32 VEM_CMGWSERV(const VEM_UC** gwserv, u32* rc) {
  return give_argument<C_NO_SERV_ARG>(u"VEM_CMGWSERV", u"gwserv", 2, gwserv, rc);
}

i32 STIGetArgIdx() {
  const VEM_UC* const index = CpicArgValue(u"IDX=", 0);
  return index != nullptr ? leading_number(index) : appc::kNoIndex;
}

u32 VEM_CMUSEUDS(i32 on) {
  if (on < 0) return CM_PARAMETER_ERROR;
  cpic::settings.use_uds = on > 0;
  TRACE(2, u"%s: use unix domain sockets = %s\n", u"VEM_CMUSEUDS", on > 0 ? u"TRUE" : u"FALSE");
  return CM_OK;
}

u32 VEM_CMUSESIDEINFO(i32 on, u32* rc) {
  cpic::settings.use_side_info = on != 0;
  TRACE(2, u"%s: enable sideinfo access %s\n", u"VEM_CMUSESIDEINFO",
        on != 0 ? u"enabled" : u"disabled");
  return answer(rc, CM_OK);
}

u32 VEM_CMTIMEOUT(u32 timeout, u32* rc) {
  return set_timeout(u"VEM_CMTIMEOUT", u"timeout", static_cast<i32>(timeout),
                     &STIGetGlob()->timeout, rc);
}

u32 VEM_CMCONNECTTIMEOUT(u32 timeout, u32* rc) {
  return set_timeout(u"VEM_CMCONNECTTIMEOUT", u"connect timeout", static_cast<i32>(timeout),
                     &STIGetGlob()->connect_timeout, rc);
}

u32 VEM_CMTIMEOUT2(const u8* conversation_id, i32 timeout, u32* rc) {
  constexpr VEM_UC kCall[] = u"VEM_CMTIMEOUT2";
  CpicConv* conv = nullptr;
  if (const u32 code = search_conversation(kCall, conversation_id, &conv)) return answer(rc, code);
  const u32 code = set_timeout(kCall, u"timeout", timeout, &conv->timeout, rc);
  if (code == CM_OK) conv->own_timeout = 1;
  return code;
}

u32 VEM_CMHANDLE(const u8* conversation_id, i32* socket, u32* rc) {
  constexpr VEM_UC kCall[] = u"VEM_CMHANDLE";
  NiHandle hdl = -1;
  if (const u32 code = find_connection(kCall, conversation_id, socket, &hdl)) {
    return answer(rc, code);
  }
  return NiHdlToSock(hdl, socket) == 0 ? succeed(kCall, rc) : answer(rc, CM_PRODUCT_SPECIFIC_ERROR);
}

u32 VEM_CMNIHANDLE(const u8* conversation_id, i32* hdl, u32* rc) {
  constexpr VEM_UC kCall[] = u"VEM_CMNIHANDLE";
  const u32 code = find_connection(kCall, conversation_id, hdl, hdl);
  return code == CM_OK ? succeed(kCall, rc) : answer(rc, code);
}

u32 STSRT(const u8* conversation_id, const u32* receive_type, u32* rc) {
  constexpr VEM_UC kCall[] = u"STSRT";
  if (conversation_id == nullptr) return answer(rc, missing_argument(kCall, u"convid"));
  if (receive_type == nullptr) return answer(rc, missing_argument(kCall, u"rcvtype"));
  CpicConv* conv = nullptr;
  if (const u32 code = cpic::find_conversation(conversation_id, cpic_fn::CMSRT, &conv)) {
    return answer(rc, code);
  }
  if (*receive_type <= 1) return succeed(kCall, rc);
  CPIC_LOG(u"S9F", kCall, u"wrong type", u"% 9.9d", *receive_type);
  return answer(rc, cpic::illegal_number(kCall, u"receive_type", *receive_type));
}

u32 VEM_STINFO(const VEM_UC* gwhost, const VEM_UC* gwserv, u32 gwinfo[2], u32* rc) {
  constexpr VEM_UC kCall[] = u"VEM_STINFO";
  cpic::set_trace_up(kCall);
  if (gwhost == nullptr) return answer(rc, missing_argument(kCall, u"gwhost"));
  if (gwinfo == nullptr) return answer(rc, missing_argument(kCall, u"gwinfo"));
  if (const u32 code = cpic::ensure_set_up(false)) return answer(rc, code);
  u32 information = 0;
  if (GwInfo(gwhost, gwserv, &information) != 0) {
    return answer(
        rc, cpic::fail<GW_CONNECT_FAILED>(CM_PRODUCT_SPECIFIC_ERROR, cpic::HostText(gwhost).text,
                                          cpic::HostText(gwserv).text));
  }
  const auto* const bytes = reinterpret_cast<const u8*>(&information);
  gwinfo[0] = get16(bytes);
  gwinfo[1] = get16(bytes + 2);
  return succeed(kCall, rc);
}
