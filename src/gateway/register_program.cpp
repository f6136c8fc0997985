#include "gateway/register_program.h"

#include <charconv>
#include <initializer_list>
#include <string_view>

#include "gateway/connect_steps.h"
#include "gateway/connect_to_gateway.h"
#include "gateway/conversation_steps.h"
#include "gateway/cpic_settings.h"
#include "gateway/cpic_setup.h"
#include "gateway/cpic_trace.h"
#include "gateway/gateway_value_names.h"
#include "gateway/protected_conversation.h"
#include "network/handle_options.h"

namespace {

using cpic::answer;
using cpic::missing_argument;

constexpr i32 GW_NO_REGISTRATION_LN = 8;  // the answer to both questions: four 16-bit numbers

// The id of a registration's entry: "H" and its network handle, of which there are far too few to
// fill the seven places.
struct RegistrationId {
  explicit RegistrationId(NiHandle hdl) { std::to_chars(text + 1, std::end(text), hdl); }
  const u8* bytes() const { return reinterpret_cast<const u8*>(text); }
  char text[appc::kIdLength] = {'H', ' ', ' ', ' ', ' ', ' ', ' ', ' '};
};

struct ProgramAtGateway {
  const VEM_UC* tpname;
  const VEM_UC* gwhost;
  const VEM_UC* gwserv;
};

struct Result {
  const VEM_UC* parameter;
  u32* value;
};

void trace_banner(const VEM_UC* call) { TRACE(2, u"\n*************** %s ***************\n", call); }

u32 check_pointers(const VEM_UC* call, const ProgramAtGateway& names,
                   std::initializer_list<Result> results) {
  if (names.tpname == nullptr) return missing_argument(call, u"tpname");
  if (names.gwhost == nullptr) return missing_argument(call, u"gwhost");
  for (const Result& result : results) {
    if (result.value == nullptr) return missing_argument(call, result.parameter);
  }
  return CM_OK;
}

// Only a question may ask about many programs at once.
u32 check_names(const VEM_UC* call, const ProgramAtGateway& names, bool is_question) {
  const std::u16string_view tpname = names.tpname;
  const std::u16string_view gwhost = names.gwhost;
  if (tpname.empty()) return missing_argument(call, is_question ? u"tp" : u"tpname");
  if (tpname.size() > cpic::kMaxTpName) {
    return cpic::too_long(call, u"tp_name_length", tpname.size(), cpic::kMaxTpName);
  }
  if (!is_question && tpname.find(u'*') != tpname.npos) {
    return cpic::illegal_argument(call, u"tpname", names.tpname);
  }
  if (gwhost.empty()) return missing_argument(call, u"gwhost");
  if (gwhost.size() > cpic::kMaxGatewayHost) {
    return cpic::too_long(call, u"gwhost_length", gwhost.size(), cpic::kMaxGatewayHost);
  }
  if (names.gwserv == nullptr || *names.gwserv == 0) return missing_argument(call, u"gwserv");
  return CM_OK;
}

// How a registration and both questions begin: a new entry with a connection of that type.
u32 connect_about(const VEM_UC* call, GwRequestType type, const ProgramAtGateway& names,
                  CpicConv** conv) {
  trace_banner(call);
  ErrClear();
  if (const u32 code = cpic::ensure_set_up(false)) return code;
  if (const u32 code = check_names(call, names, type != GW_REGISTER_TP)) return code;
  TRACE(2, u"%s: tpname: >%s<\n%s: gwhost: >%s<\n%s: gwserv: >%s<\n", call, names.tpname, call,
        cpic::HostText(names.gwhost).text, call, names.gwserv);
  i32 index = -1;
  if (const u32 code = STINewConv(call, &index)) return code;
  *conv = cpic::conversation_at(index);
  return cpic::connect_entry(call, *conv, type, names.gwhost, names.gwserv, names.tpname, nullptr,
                             nullptr);
}

u32 register_program(const ProgramAtGateway& names, u32* handle, const CpicQapData* qap_data) {
  constexpr VEM_UC kCall[] = u"VEM_CMREGTP2";
  cpic::set_trace_up(kCall);
  if (const u32 code = check_pointers(kCall, names, {{u"handle", handle}})) return code;
  CpicConv* conv = nullptr;
  if (const u32 code = connect_about(kCall, GW_REGISTER_TP, names, &conv)) return code;
  if (qap_data != nullptr) {
    *conv->qap_data = *qap_data;
    TRACE(2, u"%s: QAP data stored\n", kCall);
  }
  conv->protocol = appc::REG;
  conv->state = kStateRegistration;
  conv->reg_state = REG_INIT;

  i32 socket = -1;
  if (const i32 code = NiHdlToSock(conv->ni_hdl2, &socket)) {
    TRACE(1, u"%s: NiHdlToSock failed (%d/%d)\n", kCall, conv->ni_hdl2, code);
    cpic::close_and_free(conv);
    return CM_PRODUCT_SPECIFIC_ERROR;
  }
  const RegistrationId id(conv->ni_hdl2);
  if (!cpic::claim_conversation_id(conv, id.bytes())) {  // a gateway has given it to a conversation
    cpic::record_duplicate_id(conv, id.bytes());
    cpic::close_and_free(conv);
    return CM_PRODUCT_SPECIFIC_ERROR;
  }
  cpic::set_own_name(names.tpname);
  *handle = static_cast<u32>(socket);
  TRACE(2, u"%s: handle: (%d/%d)\n%s: ok\n", kCall, socket, conv->ni_hdl2, kCall);
  return CM_OK;
}

u32 report_network_failure(i32 ni_code) {
  NiErrSet(ni_code);
  ErrTrace(DpTrcHandle);
  return CM_PRODUCT_SPECIFIC_ERROR;
}

u32 read_counts(const VEM_UC* call, NiHandle hdl, std::initializer_list<Result> counts) {
  u8 numbers[GW_NO_REGISTRATION_LN];
  i32 length = 0;
  if (const i32 code =
          gateway::read_answer(hdl, numbers, sizeof numbers, STIGetGlob()->timeout, &length)) {
    return report_network_failure(code);
  }
  if (length != GW_NO_REGISTRATION_LN) {
    TRACE(1, u"%s: readlen(%d) <> GW_NO_REGISTRATION_LN(%d)\n", call, length,
          GW_NO_REGISTRATION_LN);
    return CM_PRODUCT_SPECIFIC_ERROR;
  }
  const u8* number = numbers;
  for (const Result& count : counts) {
    *count.value = get16(number);
    number += sizeof(u16);
  }
  return CM_OK;
}

u32 ask_gateway(const VEM_UC* call, GwRequestType type, const ProgramAtGateway& names,
                std::initializer_list<Result> counts) {
  cpic::set_trace_up(call);
  if (const u32 code = check_pointers(call, names, counts)) return code;
  for (const Result& count : counts) *count.value = 0;
  CpicConv* conv = nullptr;
  if (const u32 code = connect_about(call, type, names, &conv)) return code;
  const u32 code = read_counts(call, conv->ni_hdl, counts);
  cpic::close_and_free(conv);
  return code;
}

bool send_unless_lost(u8 request, CpicConv* conv) {
  return conv->gw_lost == 0 && STISendToGw(request, conv->convid, conv) == CM_OK;
}

// The connection stays open for the registration's next caller.
void give_connection_back(CpicConv* conv, CpicConv* registration) {
  constexpr VEM_UC kCall[] = u"STIDEAL";
  cpic::drop_arrived_data(conv);
  if (!send_unless_lost(appc::VEM_UNACCPTP, conv)) {
    TRACE(1, u"%s: failed to send REG_INIT request\n", kCall);
    registration->gw_lost = 1;
  }
  TRACE(2, u"%s: conv[%d].reg_state (reg_hook) = REG_INIT\n", kCall, conv->reg_hook);
  registration->reg_state = REG_INIT;
  STIInitConv(conv);
}

}  // namespace

u32 VEM_CMREGTP2(const VEM_UC* tpname, const VEM_UC* gwhost, const VEM_UC* gwserv, u32* handle,
                 const CpicQapData* qap_data, u32* rc) {
  return answer(rc, register_program({tpname, gwhost, gwserv}, handle, qap_data));
}

u32 VEM_CMUNREGTP(u32 handle, u32* rc) {
  constexpr VEM_UC kCall[] = u"VEM_CMUNREGTP";
  CpicConv* conv = nullptr;
  if (const u32 code = cpic::find_registration(kCall, handle, cpic_fn::CM_UNREGTP, &conv)) {
    return answer(rc, code);
  }
  if (conv->reg_state != REG_INIT && conv->reg_state != REG_WAITING) {
    return answer(rc, cpic::wrong_registration_state(kCall, conv, CM_PARAMETER_ERROR));
  }
  const NiHandle hdl = conv->ni_hdl;
  send_unless_lost(appc::VEM_UNREGTP, conv);
  if (const i32 code = cpic::close_and_free(conv)) {
    TRACE(1, u"%s: NiCloseHandle failed\n", kCall);
    return answer(rc, report_network_failure(code));
  }
  TRACE(2, u"%s: handle: (%d/%d)\n%s: ok\n", kCall, handle, hdl, kCall);
  return answer(rc, CM_OK);
}

u32 VEM_CMUNACCPTP(u32 handle, u32* rc) {
  constexpr VEM_UC kCall[] = u"VEM_CMUNACCPTP";
  CpicConv* conv = nullptr;
  if (const u32 code = cpic::find_registration(kCall, handle, cpic_fn::CM_ACCPTP, &conv)) {
    return answer(rc, code);
  }
  if (conv->reg_state != REG_WAITING) {
    return answer(rc, cpic::wrong_registration_state(kCall, conv, CM_PROGRAM_STATE_CHECK));
  }
  TRACE(2, u"%s: handle  = >%d<\n", kCall, handle);
  if (!send_unless_lost(appc::VEM_UNACCPTP, conv)) {
    TRACE(1, u"%s: failed to send REG_INIT request\n", kCall);
    TRACE(2, u"%s: ==> VEM_CMUNREGTP(%d)\n", kCall, handle);
    cpic::close_and_free(conv);
    return answer(rc, CM_PRODUCT_SPECIFIC_ERROR);
  }
  conv->reg_state = REG_INIT;
  conv->timeouts = 0;
  TRACE(2, u"%s: send REG_INIT request\n%s: ok\n", kCall, kCall);
  return answer(rc, CM_OK);
}

u32 VEM_CMNOREGTP(const VEM_UC* tpname, const VEM_UC* gwhost, const VEM_UC* gwserv, u32* total,
                  u32* init, u32* waiting, u32* running, u32* rc) {
  constexpr VEM_UC kCall[] = u"VEM_CMNOREGTP";
  const u32 code = ask_gateway(kCall, GW_GET_NO_REGISTER_TP, {tpname, gwhost, gwserv},
                               {{u"reg_total", total},
                                {u"reg_init", init},
                                {u"reg_waiting", waiting},
                                {u"reg_running", running}});
  if (code == CM_OK) {
    TRACE(2, u"%s: %s ( %d / %d / %d / %d )\n%s: ok\n", kCall, tpname, *total, *init, *waiting,
          *running, kCall);
  }
  return answer(rc, code);
}

u32 VEM_CMCANCREGTP(const VEM_UC* tpname, const VEM_UC* gwhost, const VEM_UC* gwserv, u32* total,
                    u32* canceled, u32* rc) {
  constexpr VEM_UC kCall[] = u"VEM_CMCANCREGTP";
  const u32 code = ask_gateway(kCall, GW_CANCEL_REGISTER_TP, {tpname, gwhost, gwserv},
                               {{u"reg_total", total}, {u"reg_canceled", canceled}});
  if (code == CM_OK) {
    TRACE(2, u"%s: %s (total=%d canceled=%d)\n%s: ok\n", kCall, tpname, *total, *canceled, kCall);
  }
  return answer(rc, code);
}

void STIDEAL(CpicConv* conv) {
  if (conv == nullptr) return;
  const cpic::KeptError kept;
  if (conv->qap_state == QAP_ENABLED) STIQapDone(conv);

  CpicConv* const registration = cpic::conversation_at(conv->reg_hook);
  if (registration != nullptr && conv->reg_own == 0)
    return give_connection_back(conv, registration);
  if (registration != nullptr) STIInitConv(registration);  // it ends with its only conversation

  if (conv->reg_state != REG_NOT_USED && !send_unless_lost(appc::VEM_UNREGTP, conv)) {
    TRACE(1, u"%s: failed to send REG_INIT request\n", u"STIDEAL");
  }
  if (conv->ni_hdl != -1) {
    conv->may_close_at_once ? cpic::drop_arrived_data(conv) : StIReadPendingData(conv);
  }
  cpic::close_and_free(conv);
}

namespace cpic {

u32 find_registration(const VEM_UC* call, u32 handle, u8 function, CpicConv** registration) {
  trace_banner(call);
  const auto socket = static_cast<i32>(handle);
  NiHandle hdl = -1;
  if (socket < 0 || NiSockToHdl(socket, &hdl) != 0) return illegal_number(call, u"handle", handle);
  return find_conversation(RegistrationId(hdl).bytes(), function, registration);
}

u32 wrong_registration_state(const VEM_UC* call, const CpicConv* registration, u32 code) {
  return fail<C_REG_STATE_CHECK>(
      code, Name(GwRegStateText, static_cast<i32>(registration->reg_state)).text, call);
}

void withdraw_registration(CpicConv* registration) {
  const KeptError kept;
  send_unless_lost(appc::VEM_UNREGTP, registration);
  close_and_free(registration);
}

i32 close_and_free(CpicConv* conv) {
  const NiHandle first = conv->ni_hdl;
  const NiHandle second = conv->ni_hdl2;
  // The entry goes first: who gets a handle's number next may need the id that is made of it.
  STIInitConv(conv);
  if (second != -1 && second != first) NiCloseHandle(second);
  return first != -1 ? NiCloseHandle(first) : 0;
}

u32 connect_entry(const VEM_UC* call, CpicConv* conv, u8 type, const VEM_UC* gwhost,
                  const VEM_UC* gwserv, const VEM_UC* program, const u8* conversation_id,
                  u8* is_protected) {
  const VEM_UC* const own_host = settings.own_host[0] != 0 ? settings.own_host : u"Unknown";
  const u16 index = conversation_id != nullptr ? static_cast<u16>(STIGetArgIdx()) : appc::kNoIndex;
  u8 version = 0;
  u32 code = CM_PRODUCT_SPECIFIC_ERROR;
  if (const i32 error = GwIConnect(
          type, gwhost, nullptr, gwserv, own_host, &settings.own_address, program, conversation_id,
          &conv->ni_hdl, &conv->ni_hdl2, &version, nullptr, nullptr, conv->connect_timeout,
          settings.gw_compatibility, is_protected, index, nullptr, nullptr)) {
    CPIC_LOG(u"S90", call, u"GwIConnect", u"% 2.2d", error);
    ErrTrace(DpTrcHandle);
  } else {
    NiNoticeSilence(conv->ni_hdl2);
    code = remember_gateway(conv, gwhost, gwserv);
    if (code == CM_OK) code = adopt_header_version(conv, version);
  }
  if (code != CM_OK) close_and_free(conv);
  return code;
}

}  // namespace cpic
