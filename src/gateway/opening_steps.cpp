#include "gateway/opening_steps.h"

#include <algorithm>
#include <cstring>

#include "gateway/connect_to_gateway.h"
#include "gateway/cpic_settings.h"
#include "gateway/network_text_fields.h"
#include "gateway/protected_conversation.h"
#include "gateway/register_program.h"
#include "text/record_texts.h"
#include "text/system_names.h"
#include "text/text16.h"

namespace cpic {
namespace {

void take_entry_settings(const VEM_UC* call, const Partner& partner, CpicConv* conv) {
  if (partner.buffering) {
    set_buffer_state(call, conv,
                     *partner.buffering != 0 ? CPIC_BUFFER_EMPTY : CPIC_BUFFER_DISABLED);
  }
  conv->connect_timeout = partner.connect_timeout.value_or(conv->connect_timeout);
  conv->trace_raw = partner.trace_raw.value_or(conv->trace_raw);
  conv->trace_appchdr = partner.trace_appchdr.value_or(conv->trace_appchdr);
}

u32 start_protection(const VEM_UC* call, const CpicQapData& wanted, CpicConv* conv) {
  if (wanted.mode != kQapModeOn) return CM_OK;
  *conv->qap_data = wanted;
  if (const u32 code = STIQapGetEnv(conv, 1, 1); code != CM_OK) return code;
  const bool accepts = conv->qap_data->role == kQapAcceptor;
  const u32 code = accepts ? STIQapSetUpAccp(conv) : STIQapSetUpInit(conv, call);
  if (code != CM_OK) {
    TRACE(1, u"%s:%s failed %d\n", call, accepts ? u"STIQapSetUpAccp" : u"STIQapSetUpInit", code);
  }
  return code;
}

u32 put_long_name(u8* field, u32 width, const VEM_UC* name) {
  return GwCpU16ToNet(field, nullptr, width, name, static_cast<u32>(strlenU16(name)), true, true);
}

// The LU may be cut, since STSPLN tells it again in full. A TP that is cut is another program.
u32 put_long_names(const Partner& partner, u8 request, u8* extension) {
  namespace ext = appc::extension;
  constexpr u32 kFailed = CM_PRODUCT_SPECIFIC_ERROR;
  const bool is_plain = request == appc::INITIALIZE_CONVERSATION;
  u32 result = put_long_name(extension + ext::kLongLu, ext::kLongLuWidth, partner.lu);
  if (!gateway::is_converted(result)) {
    return fail<C_NET_CONVERSION>(
        kFailed, is_plain ? u"vem_params->vem_cminit.long_LU_name" : u"vem_cminit.long_LU_name",
        result);
  }
  // It ends at a blank in the message, so this would be another program, too.
  if (up_to_blank(partner.tp) != without_trailing_blanks(partner.tp)) {
    return illegal_argument(is_plain ? u"VEM_STINIT3" : u"VEM_CMVINIT", u"tpname", partner.tp);
  }
  result = put_long_name(extension + ext::kLongTp, ext::kLongTpWidth, partner.tp);
  if (result == CONV_OK) return CM_OK;
  return fail<C_NET_CONVERSION>(
      kFailed, is_plain ? u"vem_params->vem_cminit.long_TP_name" : u"vem_cminit.long_TP_name",
      result);
}

const VEM_UC* user_name() {
  if (const VEM_UC* name = environment_text(u"USERNAME")) return name;
  return settings.own_host[0] != 0 ? settings.own_host : u"?";
}

}  // namespace

u32 connect_to_partner(const VEM_UC* call, const Partner& partner, CpicConv** result) {
  u32 code = CM_OK;
  const u8 protocol = STIConvProtocol(partner.gateway.protocol, &code, 1);
  i32 index = -1;
  if (code == CM_OK) code = STINewConv(call, &index);
  if (code != CM_OK) return code;

  CpicConv* const conv = *result = conversation_at(index);
  conv->protocol = protocol;
  take_entry_settings(call, partner, conv);
  if (code = provide_buffer(conv); code != CM_OK) return end_conversation(conv, code);
  code = connect_entry(call, conv, GW_NORMAL_CLIENT, partner.gateway.host, partner.service,
                       own_name().text, nullptr, nullptr);
  if (code != CM_OK) return code;
  code = start_protection(call, partner.qap, conv);
  return code == CM_OK ? code : end_conversation(conv, code);
}

u32 build_opening(CpicConv* conv, u8 request, const Partner& partner, u8* extension) {
  namespace ext = appc::extension;
  u8* const header = conv->header();
  build_header(header, conv, request, appc::WITH_GW_VEM_PARAMS_HDR | appc::SYNC_CPIC_FUNCTION);
  header[appc::kTraceLevel] = static_cast<u8>(
      std::clamp(std::max(partner.trace_level.value_or(0), DpTrcGetLevel()), 0, 255));
  gateway::put_padded(header + appc::kDestination, appc::kShortName, partner.destination);
  gateway::put_padded(header + appc::kLu, appc::kShortName, partner.lu);
  gateway::put_padded(header + appc::kTp, appc::kShortName, partner.tp);
  header[appc::kProtocolLetter] = static_cast<u8>(partner.gateway.protocol);
  header[appc::kClientInfo] = appc::EXTERNAL_CLIENT;
  put16(header + appc::kCommIdx, static_cast<u16>(index_of(conv)));

  std::memset(extension, 0, ext::kLength);
  gateway::put_padded(extension + ext::kUserName, ext::kUserWidth, user_name());
  const u32 code = put_long_names(partner, request, extension);
  return code == CM_OK ? code : end_conversation(conv, code);
}

}  // namespace cpic
