#include "gateway/protected_conversation.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "gateway/conversation_steps.h"
#include "gateway/cpic_setup.h"
#include "gateway/cpic_trace.h"
#include "gateway/network_text_fields.h"
#include "gateway/program_arguments.h"
#include "text/formatted_text.h"
#include "text/system_names.h"

namespace {

using cpic::answer;
using cpic::missing_argument;
using cpic::secure_layer;
using std::u16string_view;

constexpr VEM_UC kGetEnv[] = u"STIQapGetEnv";
constexpr VEM_UC kInit[] = u"STIQapInit";

u32 code_of(bool succeeded) { return succeeded ? CM_OK : CM_PRODUCT_SPECIFIC_ERROR; }

u32 not_available(const VEM_UC* call) {
  return cpic::fail<C_QAP_NOT_AVAILABLE>(CM_PRODUCT_SPECIFIC_ERROR, call);
}

u32 start_layer(const VEM_UC* call, const VEM_UC* library, bool as_initiator) {
  if (secure_layer.start == nullptr) return not_available(call);
  return code_of(secure_layer.start(call, library, as_initiator));
}

// ---- Settings --------------------------------------------------------------------------------
struct Sources {
  bool arguments;
  bool environment = true;
};

// Null when no source has it.
const VEM_UC* find_setting(const VEM_UC* name, Sources sources) {
  if (sources.arguments) {
    VEM_UC prefix[32];
    sprintfU16(prefix, u"%s=", name);
    if (const VEM_UC* const value = CpicArgValue(prefix, 0)) {
      TRACE(2, u"%s: %s from cmdline\n", kGetEnv, name);
      return value;
    }
  }
  const VEM_UC* const value = sources.environment ? environment_text(name) : nullptr;
  if (value != nullptr) TRACE(2, u"%s: %s from env\n", kGetEnv, name);
  return value;
}

// A number that a byte cannot hold must not turn into a weaker setting, as 256 would into "off".
void read_number(const VEM_UC* name, Sources sources, u8* setting) {
  const VEM_UC* const value = find_setting(name, sources);
  if (value == nullptr) return;
  const bool by_word = name == u16string_view(u"QAP_ROLE") && value == u16string_view(u"INITIATOR");
  const u32 number = by_word ? u32{kQapInitiator} : static_cast<u32>(cpic::decimal_value(value));
  *setting = static_cast<u8>(std::min<u32>(number, 0xFF));
  TRACE(2, u"%s: %s=%d\n", kGetEnv, name, *setting);
}

u32 read_text(const VEM_UC* name, Sources sources, VEM_UC* setting) {
  const VEM_UC* const value = *setting == 0 ? find_setting(name, sources) : nullptr;
  if (value == nullptr) return CM_OK;
  const u16string_view text = value;
  if (text.size() > CpicQapData::kMaxText) {
    return cpic::too_long(kGetEnv, name, text.size(), CpicQapData::kMaxText);
  }
  gateway::copy_text(setting, text);
  TRACE(2, u"%s: %s=%s\n", kGetEnv, name, setting);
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
  if (!secure_layer.partner_name(session, &found)) return CM_PRODUCT_SPECIFIC_ERROR;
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
  std::span<const u8> found;
  if (!secure_layer.partner_key(session, &found)) return CM_PRODUCT_SPECIFIC_ERROR;
  if (std::ssize(found) > size) return too_small(kCall, u"aclkey", size, found.size());
  std::ranges::copy(found, key);
  *key_length = static_cast<u32>(found.size());
  TRACE(2, u"%s: Aclkey len = %d\n%s: ok\n", kCall, *key_length, kCall);
  return CM_OK;
}

// `missing` names an argument that is null, if there is one.
u32 prepare_conversion(const VEM_UC* call, const VEM_UC* library, const VEM_UC* missing) {
  cpic::set_trace_up(call);
  TRACE(2, u"\n*************** %s ***************\n", call);
  if (missing != nullptr) return missing_argument(call, missing);
  if (const u32 code = cpic::ensure_set_up(false)) return code;
  return start_layer(call, library, false);
}

}  // namespace

u32 STIQapGetEnv(CpicConv* conv, u8 from_arguments, u8 library_from_environment) {
  CpicQapData& own = *conv->qap_data;
  const Sources sources = {from_arguments == 1};
  if (own.mode == kQapModeNotSet) read_number(u"QAP_MODE", sources, &own.mode);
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
  if (const u32 code = start_layer(kInit, own.lib, role == kQapInitiator)) return code;
  strip_quotes(u"QAP_PARTNERNAME", own.partnername);
  strip_quotes(u"QAP_MYNAME", own.myname);
  conv->qap_hdl = secure_layer.open_session(own, role);
  if (conv->qap_hdl == nullptr) return CM_PRODUCT_SPECIFIC_ERROR;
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
  QAP_HDL* const session = std::exchange(conv->qap_hdl, nullptr);
  return session != nullptr ? secure_layer.end_session(session) : 0;
}

u32 STIQapOut(u8* conversation_id, CpicConv* conv, u8* header, const void* data, i32 length,
              const u8** result, i32* result_length, const u8* extension, u32* rc) {
  if (secure_layer.protect == nullptr) return answer(rc, not_available(u"STIQapOut"));
  return secure_layer.protect(conversation_id, conv, header, data, length, result, result_length,
                              extension, rc);
}

u32 STIQapIn(u8* conversation_id, CpicConv* conv, u8* header, const void* data, i32 length,
             const u8** result, i32* result_length, u32* rc) {
  if (secure_layer.unprotect == nullptr) return answer(rc, not_available(u"STIQapIn"));
  return secure_layer.unprotect(conversation_id, conv, header, data, length, result, result_length,
                                rc);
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
  if (code == CM_OK) code = code_of(secure_layer.name_to_key(name, key, size, key_length));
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
  if (code == CM_OK) code = code_of(secure_layer.key_to_name(key, key_length, name, size));
  if (code == CM_OK) {
    TRACE(2, u"%s: QAP Name = %s\n%s: Aclkey len = %d\n%s: ok\n", kCall, name, kCall, key_length,
          kCall);
  }
  return answer(rc, code);
}
