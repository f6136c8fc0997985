#include "gateway/protected_conversation.h"

#include <algorithm>
#include <string_view>

#include "gateway/conversation_steps.h"
#include "gateway/cpic_setup.h"
#include "gateway/cpic_trace.h"
#include "gateway/network_text_fields.h"
#include "gateway/program_arguments.h"
#include "gateway/secure_layer_calls.h"
#include "security/names_and_keys.h"
#include "security/sessions.h"
#include "security/text16_calls.h"
#include "text/digits.h"
#include "text/formatted_text.h"
#include "text/record_texts.h"
#include "text/system_names.h"

namespace {

using cpic::answer;
using cpic::check_secure_call;
using cpic::missing_argument;
using cpic::SecureLayerGuard;
using std::u16string_view;

constexpr VEM_UC kGetEnv[] = u"STIQapGetEnv";
constexpr VEM_UC kInit[] = u"STIQapInit";

// ---- Settings --------------------------------------------------------------------------------
struct Sources {
  bool arguments;
  bool environment = true;
};

// Null when no source has it.
const VEM_UC* find_setting(const VEM_UC* variable, Sources sources) {
  if (sources.arguments) {
    VEM_UC prefix[32];
    sprintfU16(prefix, u"%s=", variable);
    if (const VEM_UC* const value = CpicArgValue(prefix, 0)) {
      TRACE(2, u"%s: %s from cmdline\n", kGetEnv, variable);
      return value;
    }
  }
  const VEM_UC* const value = sources.environment ? environment_text(variable) : nullptr;
  if (value != nullptr) TRACE(2, u"%s: %s from env\n", kGetEnv, variable);
  return value;
}

// Only 0 and 1 are modes. Any other text becomes a number that is refused: "yes" must count neither
// as "off" nor as "not set".
u8 mode_in(u16string_view text) {
  text = without_leading_blanks(without_trailing_blanks(text));
  if (text == u"0") return kQapModeOff;
  if (text == u"1") return kQapModeOn;
  return static_cast<u8>(std::clamp(leading_number(text), kQapModeNotSet + 1, 0xFF));
}

// A number that a byte cannot hold must not turn into a weaker setting, as 256 would into "off".
void read_number(const VEM_UC* variable, Sources sources, u8* setting) {
  const VEM_UC* const value = find_setting(variable, sources);
  if (value == nullptr) return;
  const bool by_word =
      variable == u16string_view(u"QAP_ROLE") && value == u16string_view(u"INITIATOR");
  const u32 number = by_word ? u32{kQapInitiator} : static_cast<u32>(leading_number(value));
  *setting = static_cast<u8>(std::min<u32>(number, 0xFF));
  TRACE(2, u"%s: %s=%d\n", kGetEnv, variable, *setting);
}

u32 read_text(const VEM_UC* variable, Sources sources, VEM_UC* setting) {
  const VEM_UC* const value = *setting == 0 ? find_setting(variable, sources) : nullptr;
  if (value == nullptr) return CM_OK;
  const u16string_view text = value;
  if (text.size() > CpicQapData::kMaxText) {
    return cpic::too_long(kGetEnv, variable, text.size(), CpicQapData::kMaxText);
  }
  gateway::copy_text(setting, text);
  TRACE(2, u"%s: %s=%s\n", kGetEnv, variable, setting);
  return CM_OK;
}

void strip_quotes(const VEM_UC* name, VEM_UC* setting) {
  u16string_view text = setting;
  if (!text.starts_with(u'"')) return;
  TRACE(2, u"%s: strip off quotes %s\n", kInit, name);
  text.remove_prefix(1);
  if (text.ends_with(u'"')) text.remove_suffix(1);
  gateway::copy_text(setting, text);
}

// ---- Sessions --------------------------------------------------------------------------------
u32 set_quality(QAP_HDL* session, i32 min, i32 use) {
  return check_secure_call(kInit, u"QapSetQOP", QapSetQOP(session, min, QAP_QOP_MAX_DEFAULT, use));
}

u32 nobody_to_prove() {
  cpic::fail<C_NO_QAP_NAME_ARG>(CM_PRODUCT_SPECIFIC_ERROR);
  ErrReplace(ERR_FLD_DETAIL, u"QAP_PARTNERNAME");
  return CM_PRODUCT_SPECIFIC_ERROR;
}

u32 give_role(QAP_HDL* session, const CpicQapData& own, u8 role) {
  constexpr u32 kMutualAuthentication = 1;
  if (own.myname[0] != 0) {
    const i32 code = QapSetMyNameU(session, own.myname);
    if (code != QAP_OK) return check_secure_call(kInit, u"QapSetIdentity", code);
  }
  if (role == kQapInitiator) {
    if (own.partnername[0] == 0) return nobody_to_prove();
    const i32 code = QapSessionInitiatorU(session, kMutualAuthentication, 0, own.partnername);
    if (code != QAP_OK) return check_secure_call(kInit, u"QapSessionInitiator", code);
    return own.qop != 0 ? set_quality(session, own.qop, own.qop) : CM_OK;
  }
  const u32 code = own.qop != 0 ? set_quality(session, own.qop, own.qop)
                                : set_quality(session, QAP_QOP_DEFAULT, QAP_QOP_MAX_DEFAULT);
  if (code != CM_OK) return code;
  return check_secure_call(kInit, u"QapSessionAcceptor", QapSessionAcceptor(session, 0));
}

// A session without a role would pass data in the clear, so none of that kind is left.
u32 open_session(const CpicQapData& own, u8 role, QAP_HDL** session) {
  const SecureLayerGuard guard;
  u32 code = check_secure_call(kInit, u"QapSessionInit", QapSessionInit(session));
  if (code != CM_OK) return code;
  code = give_role(*session, own, role);
  if (code != CM_OK) QapSessionDone(session);
  return code;
}

// ---- Questions -------------------------------------------------------------------------------
u32 find_session(const VEM_UC* call, const u8* conversation_id, u8 function, QAP_HDL** session) {
  CPIC_BANNER(call, conversation_id);
  CpicConv* conv = nullptr;
  if (const u32 code = cpic::find_conversation(conversation_id, function, &conv)) return code;
  const cpic::IdText id(conversation_id);
  if (conv->qap_state == QAP_OFF) {
    return cpic::fail<C_QAP_DISABLED>(CM_PRODUCT_SPECIFIC_ERROR, id.text, cpic::own_name().text);
  }
  *session = conv->qap_hdl;
  if (*session != nullptr) return CM_OK;
  return cpic::fail<C_QAP_INV_HANDLE>(CM_PRODUCT_SPECIFIC_ERROR, id.text);
}

u32 too_small(const VEM_UC* call, const VEM_UC* parameter, i32 size, std::size_t length) {
  return cpic::fail<C_AREA_TOO_SMALL>(CM_PRODUCT_SPECIFIC_ERROR, parameter, call, size,
                                      static_cast<i32>(length));
}

u32 give_partner_name(const u8* conversation_id, VEM_UC* name, i32 size) {
  constexpr VEM_UC kCall[] = u"VEM_CMQAPNAME";
  if (conversation_id == nullptr) return missing_argument(kCall, u"convid");
  if (name == nullptr) return missing_argument(kCall, u"qapname");
  QAP_HDL* session = nullptr;
  if (const u32 code = find_session(kCall, conversation_id, cpic_fn::CM_QAPNAME, &session)) {
    return code;
  }
  const VEM_UC* found = nullptr;
  const SecureLayerGuard guard;
  if (const u32 code =
          check_secure_call(kCall, u"QapGetPeerName", QapGetPeerNameU(session, &found))) {
    return code;
  }
  const u16string_view text = found;
  if (std::ssize(text) >= size) return too_small(kCall, u"qapname", size, text.size());
  gateway::copy_text(name, text);
  TRACE(2, u"%s: QAP Name = %s\n%s: ok\n", kCall, name, kCall);
  return CM_OK;
}

u32 give_partner_key(const u8* conversation_id, u8* key, i32 size, u32* key_length) {
  constexpr VEM_UC kCall[] = u"VEM_CMACLKEY";
  if (conversation_id == nullptr) return missing_argument(kCall, u"convid");
  if (key == nullptr) return missing_argument(kCall, u"aclkey");
  if (key_length == nullptr) return missing_argument(kCall, u"retlen");
  QAP_HDL* session = nullptr;
  if (const u32 code = find_session(kCall, conversation_id, cpic_fn::CM_ACLKEY, &session)) {
    return code;
  }
  const u8* found = nullptr;
  u32 length = 0;
  const SecureLayerGuard guard;
  const i32 code = QapGetPeerAclKey(session, &found, &length);
  if (code != QAP_OK) return check_secure_call(kCall, u"QapGetPeerAclKey", code);
  if (i64{length} > size) return too_small(kCall, u"aclkey", size, length);
  std::copy_n(found, length, key);
  *key_length = length;
  TRACE(2, u"%s: Aclkey len = %d\n%s: ok\n", kCall, *key_length, kCall);
  return CM_OK;
}

// `missing` names an argument that is null, if there is one.
u32 prepare_conversion(const VEM_UC* call, const VEM_UC* library, const VEM_UC* missing) {
  cpic::set_trace_up(call);
  TRACE(2, u"\n*************** %s ***************\n", call);
  if (missing != nullptr) return missing_argument(call, missing);
  if (const u32 code = cpic::ensure_set_up(false)) return code;
  return cpic::start_secure_layer(call, library, false);
}

u32 room_of(i32 size) { return static_cast<u32>(std::max(size, 0)); }

}  // namespace

u32 STIQapGetEnv(CpicConv* conv, u8 from_arguments, u8 library_from_environment) {
  CpicQapData& own = *conv->qap_data;
  const Sources sources = {from_arguments == 1};
  if (own.mode == kQapModeNotSet) {
    if (const VEM_UC* const value = find_setting(u"QAP_MODE", sources)) {
      own.mode = mode_in(value);
      TRACE(2, u"%s: QAP_MODE=%d\n", kGetEnv, own.mode);
    }
  }
  if (const u32 code = STQapCheckMode(own.mode)) {
    TRACE(1, u"%s: invalid mode (%d)\n", kGetEnv, own.mode);
    return code;
  }
  if (own.mode == kQapModeOff) return CM_OK;

  if (const u32 code = read_text(u"QAP_PARTNERNAME", sources, own.partnername)) return code;
  if (const u32 code = read_text(u"QAP_MYNAME", sources, own.myname)) return code;
  const Sources library_sources = {sources.arguments, library_from_environment != 0};
  if (const u32 code = read_text(u"QAP_LIB", library_sources, own.lib)) return code;
  if (own.qop == 0) read_number(u"QAP_QOP", sources, &own.qop);
  if (own.role == kQapRoleNotSet) read_number(u"QAP_ROLE", sources, &own.role);
  return CM_OK;
}

u32 STQapCheckMode(u8 mode) {
  constexpr VEM_UC kCall[] = u"STQapCheckMode";
  if (mode <= kQapModeNotSet) return CM_OK;
  CPIC_LOG(u"S97", kCall, u"wrong qapmode", u"% 2.2d", mode);
  return cpic::illegal_number(kCall, u"qap_mode", mode, u"0x%X");
}

u32 STIQapInit(CpicConv* conv, u8 role) {
  if (conv->qap_state == QAP_ENABLED) return CM_OK;
  CpicQapData& own = *conv->qap_data;
  if (const u32 code = cpic::start_secure_layer(kInit, own.lib, role == kQapInitiator)) return code;
  strip_quotes(u"QAP_PARTNERNAME", own.partnername);
  strip_quotes(u"QAP_MYNAME", own.myname);
  if (const u32 code = open_session(own, role, &conv->qap_hdl)) return code;
  conv->qap_state = QAP_ENABLED;
  TRACE(2, u"%s: set qap state to QAP_ENABLED\n", kInit);
  return CM_OK;
}

u32 STIQapSetUpInit(CpicConv* conv, const VEM_UC*) {
  conv->qap_state = QAP_OFF;
  conv->qap_hdl = nullptr;
  return conv->qap_data->mode == kQapModeOff ? CM_OK : STIQapInit(conv, kQapInitiator);
}

u32 STIQapSetUpAccp(CpicConv* conv) { return STIQapInit(conv, kQapAcceptor); }

i32 STIQapDone(CpicConv* conv) {
  if (conv->qap_hdl == nullptr) return QAP_OK;
  const SecureLayerGuard guard;
  const i32 code = QapSessionDone(&conv->qap_hdl);
  check_secure_call(u"STIQapDone", u"QapSessionDone", code);
  return code;
}

u32 VEM_CMQAPMODE(const u8* conversation_id, u8* mode, u32* rc) {
  constexpr VEM_UC kCall[] = u"VEM_CMQAPMODE";
  if (conversation_id == nullptr) return answer(rc, missing_argument(kCall, u"convid"));
  if (mode == nullptr) return answer(rc, missing_argument(kCall, u"qap_mode"));
  CPIC_BANNER(kCall, conversation_id);
  *mode = kQapModeNotSet;
  CpicConv* conv = nullptr;
  if (const u32 code = cpic::find_conversation(conversation_id, cpic_fn::CM_QAPMODE, &conv)) {
    return answer(rc, code);
  }
  if (conv->qap_state != QAP_ENABLED && conv->qap_state != QAP_OFF) {
    return answer(rc, cpic::fail<C_QAP_INV_STATE>(CM_PARAMETER_ERROR, kCall, conv->qap_state));
  }
  *mode = conv->qap_state == QAP_ENABLED ? kQapModeOn : kQapModeOff;
  TRACE(2, u"%s: qap mode : %s\n%s: ok\n", kCall, *mode == kQapModeOn ? u"ON" : u"OFF", kCall);
  return answer(rc, CM_OK);
}

u32 VEM_CMQAPNAME(const u8* conversation_id, VEM_UC* name, i32 size, u32* rc) {
  return answer(rc, give_partner_name(conversation_id, name, size));
}

u32 VEM_CMACLKEY(const u8* conversation_id, u8* key, i32 size, u32* key_length, u32* rc) {
  return answer(rc, give_partner_key(conversation_id, key, size, key_length));
}

u32 VEM_CMNAMETOACLKEY(const VEM_UC* library, const VEM_UC* name, u8* key, i32 size,
                       u32* key_length, u32* rc) {
  constexpr VEM_UC kCall[] = u"VEM_CMNAMETOACLKEY";
  const VEM_UC* const missing = key == nullptr          ? u"aclkey"
                                : key_length == nullptr ? u"retlen"
                                                        : nullptr;
  u32 code = prepare_conversion(kCall, library, missing);
  if (code == CM_OK) {
    code = check_secure_call(kCall, u"QapNameToAclKeyU_r",
                             QapNameToAclKeyU_r(name, key, room_of(size), key_length));
  }
  if (code == CM_OK) {
    TRACE(2, u"%s: QAP Name   = %s\n%s: Aclkey len = %d\n%s: ok\n", kCall, name, kCall, *key_length,
          kCall);
  }
  return answer(rc, code);
}

u32 VEM_CMACLKEYTONAME(const VEM_UC* library, const u8* key, u32 key_length, VEM_UC* name, i32 size,
                       u32* rc) {
  constexpr VEM_UC kCall[] = u"VEM_CMACLKEYTONAME";
  const VEM_UC* const missing = key == nullptr ? u"aclkey" : name == nullptr ? u"qapname" : nullptr;
  u32 code = prepare_conversion(kCall, library, missing);
  if (code == CM_OK) {
    code = check_secure_call(kCall, u"QapAclKeyToNameU_r",
                             QapAclKeyToNameU_r(key, key_length, name, room_of(size)));
  }
  if (code == CM_OK) {
    TRACE(2, u"%s: QAP Name = %s\n%s: Aclkey len = %d\n%s: ok\n", kCall, name, kCall, key_length,
          kCall);
  }
  return answer(rc, code);
}
