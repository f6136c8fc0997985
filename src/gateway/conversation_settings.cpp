#include "gateway/conversation_settings.h"

#include <algorithm>
#include <cstring>

#include "gateway/conversation_steps.h"
#include "gateway/cpic_setup.h"
#include "gateway/network_text_fields.h"
#include "platform/error_numbers.h"
#include "text/text16.h"

using namespace cpic;

namespace {

constexpr VEM_UC kSync[] = u"STSYNC";

// ---- Setters ---------------------------------------------------------------------------------
// The start of the text and its length stand in the header; a name follows once more in full.
struct TextSetter {
  const VEM_UC* call;
  u8 function;
  u8 request;
  const VEM_UC* parameter;
  const VEM_UC* length_parameter;
  const VEM_UC* trace_label;  // null: the text is secret
  u32 limit;
  const VEM_UC* limit_name;
  struct {
    const VEM_UC *id, *text, *format;
  } log;
  u32 length_at = appc::kNameLength;  // the header's field ends here
  u32 data_length = 0;                // the full name takes the first `limit` bytes
  u8 info2 = 0;
  bool is_terminated = false;  // the length only travels, and does not cut the text
  const VEM_UC* field_name;
};

constexpr TextSetter kTpName = {
    .call = u"STSTPN",
    .function = cpic_fn::CMSTPN,
    .request = appc::SET_TP_NAME,
    .parameter = u"tpname",
    .length_parameter = u"namelen",
    .trace_label = u"tpname",
    .limit = kMaxTpName,
    .limit_name = u"tp_name_length",
    .log = {u"S9C", u"wrong TP-Name", u"% 2.2d"},
    .data_length = kMaxTpName,
    .is_terminated = true,
    .field_name = u"vem_params->long_TP_name",
};
constexpr TextSetter kLuName = {
    .call = u"STSPLN",
    .function = cpic_fn::CMSPLN,
    .request = appc::SET_PARTNER_LU_NAME,
    .parameter = u"luname",
    .length_parameter = u"namelen",
    .trace_label = u"partner luname",
    .limit = kMaxLuName,
    .limit_name = u"lu_name_length",
    .log = {u"S9B", u"wrong LU-Name", u"% 2.2d"},
    .data_length = kMaxLuName + 16,
    .info2 = appc::WITH_LONG_LU_NAME,
    .field_name = u"vem_params->vem_cmspln.long_LU_name",
};
constexpr TextSetter kPassword = {
    .call = u"STSCSP",
    .function = cpic_fn::CMSCSP,
    .request = appc::SET_SECURITY_PASSWORD,
    .parameter = u"password",
    .length_parameter = u"passwordlen",
    .trace_label = nullptr,
    .limit = appc::extension::kPasswordWidth,
    .limit_name = u"security_password_length",
    .log = {u"S9D", u"wrong length", u"% 9.9d"},
    .field_name = u"appc_hdr->nparams.cmscsp.security_password",
};
constexpr TextSetter kUserId = {
    .call = u"STSCSU",
    .function = cpic_fn::CMSCSU,
    .request = appc::SET_SECURITY_USER_ID,
    .parameter = u"user",
    .length_parameter = u"userlen",
    .trace_label = u"userid",
    .limit = appc::extension::kUserWidth,
    .limit_name = u"security_user_ID_length",
    .log = {u"S9D", u"wrong length", u"% 9.9d"},
    .length_at = appc::kUserIdLength,
    .field_name = u"appc_hdr->nparams.cmscsu.security_user_ID",
};

struct TypeSetter {
  const VEM_UC* call;
  u8 function;
  u8 request;
  const VEM_UC* parameter;
  u32 limit;
  const VEM_UC* limit_name;
  const VEM_UC* log_format;
};
constexpr TypeSetter kSecurityType = {u"STSCST",  cpic_fn::CMSCST,  appc::SET_SECURITY_TYPE,
                                      u"sectype", kMaxSecurityType, u"security_type",
                                      u"% 9.9d"};
constexpr TypeSetter kConversationType = {
    u"STSCT", cpic_fn::CMSCT, appc::SET_CONVERSATION_TYPE, u"conv_type", 1, u"conversation_type",
    u"% 3.3d"};

void trace_value(const TextSetter& setter, std::u16string_view text) {
  if (!trace::is_on(2) || setter.trace_label == nullptr) return;
  VEM_UC terminated[kMaxLuName + 1] = {};
  text.copy(terminated, kMaxLuName);
  TRACE(2, u"%s: %s: %s\n", setter.call, setter.trace_label, HostText(terminated).text);
}

// Answers the converter's result for the field that must hold the whole text.
u32 put_text(const TextSetter& setter, std::u16string_view text, ShortRequest* request) {
  u8* const header = request->header();
  const u32 length = static_cast<u32>(text.size());
  const u32 result = GwCpU16ToNet(header + appc::kValue, nullptr, setter.length_at - appc::kValue,
                                  text.data(), length, 0, 0);
  if (setter.data_length == 0) return result;
  header[appc::kInfo] = appc::WITH_GW_VEM_PARAMS_HDR;
  header[appc::kInfo2] = setter.info2;
  std::memset(request->data(), 0, setter.data_length);
  return GwCpU16ToNet(request->data(), nullptr, setter.limit, text.data(), length, 0, 0);
}

u32 set(const TextSetter& setter, const u8* conversation_id, const VEM_UC* value,
        const u32* length) {
  const VEM_UC* const call = setter.call;
  if (conversation_id == nullptr) return missing_argument(call, u"convid");
  if (value == nullptr) return missing_argument(call, setter.parameter);
  if (length == nullptr) return missing_argument(call, setter.length_parameter);
  CpicConv* conv;
  if (const u32 code = begin_call(call, conversation_id, setter.function, &conv)) return code;
  if (*length > setter.limit) {
    CPIC_LOG(setter.log.id, call, setter.log.text, setter.log.format, *length);
    return too_long(call, setter.limit_name, *length, setter.limit);
  }

  const std::u16string_view text(value, setter.is_terminated
                                            ? std::min<std::size_t>(strlenU16(value), setter.limit)
                                            : *length);
  trace_value(setter, text);
  ShortRequest request(conv, setter.request);
  if (const u32 result = put_text(setter, text, &request); result != CONV_OK) {
    return fail<C_NET_CONVERSION>(CM_PARAMETER_ERROR, setter.field_name, result);
  }
  put32(request.header() + setter.length_at, *length);
  return trace_outcome(call, send_request(call, conv, request.header(), setter.data_length,
                                          setter.data_length != 0 ? request.data() : nullptr));
}

u32 set(const TypeSetter& setter, const u8* conversation_id, const u32* type) {
  const VEM_UC* const call = setter.call;
  if (conversation_id == nullptr) return missing_argument(call, u"convid");
  if (type == nullptr) return missing_argument(call, setter.parameter);
  CpicConv* conv;
  if (const u32 code = begin_call(call, conversation_id, setter.function, &conv)) return code;
  if (*type > setter.limit) {
    CPIC_LOG(u"S9F", call, u"wrong type", setter.log_format, *type);
    return illegal_number(call, setter.limit_name, *type);
  }
  ShortRequest request(conv, setter.request);
  put32(request.header() + appc::kValue, *type);
  return trace_outcome(call, send_request(call, conv, request.header()));
}

// ---- Questions -------------------------------------------------------------------------------
u32 extract_tp_name(const u8* conversation_id, VEM_UC* name, u32* length) {
  constexpr VEM_UC kCall[] = u"STETPN";
  if (conversation_id == nullptr) return missing_argument(kCall, u"convid");
  if (name == nullptr) return missing_argument(kCall, u"tpname");
  if (length == nullptr) return missing_argument(kCall, u"namelen");
  *length = 0;
  CpicConv* conv;
  Answer answer;
  u32 code = begin_call(kCall, conversation_id, cpic_fn::CMETPN, &conv);
  // Callers rely on: a time-out counts as that of a receive, which lets other calls pass.
  if (code == CM_OK)
    code = ask_gateway(kCall, conv, appc::EXTRACT_TP_NAME, cpic_fn::CMRCV, &answer);
  if (code != CM_OK) return code;
  take_conn_idx(kCall, conv, answer);

  if (!answer.data.empty()) {
    const u32 bytes =
        std::min(get32(answer.header + appc::kValue), static_cast<u32>(answer.data.size()));
    const u32 result = GwCpNetToU16(name, length, kMaxTpName, answer.data.data(), bytes, 0, 0);
    if (result != CONV_OK && result != CONV_TARGET_FULL) {
      return end_conversation(
          conv, fail<C_NET_CONVERSION>(CM_PRODUCT_SPECIFIC_ERROR, u"TP_name", result));
    }
    TRACE(2, u"TP_Name: >%*.*s<\n", *length, *length, name);
  }
  return is_over(answer.rc) ? end_conversation(conv, answer.rc) : trace_outcome(kCall, CM_OK);
}

}  // namespace

u32 STSTPN(const u8* conversation_id, const VEM_UC* tp_name, const u32* length, u32* rc) {
  return answer(rc, set(kTpName, conversation_id, tp_name, length));
}

u32 STSPLN(const u8* conversation_id, const VEM_UC* lu_name, const u32* length, u32* rc) {
  return answer(rc, set(kLuName, conversation_id, lu_name, length));
}

u32 STSCSP(const u8* conversation_id, const VEM_UC* password, const u32* length, u32* rc) {
  return answer(rc, set(kPassword, conversation_id, password, length));
}

u32 STSCSU(const u8* conversation_id, const VEM_UC* user_id, const u32* length, u32* rc) {
  return answer(rc, set(kUserId, conversation_id, user_id, length));
}

u32 STSCST(const u8* conversation_id, const u32* security_type, u32* rc) {
  return answer(rc, set(kSecurityType, conversation_id, security_type));
}

u32 STSCT(const u8* conversation_id, const u32* conversation_type, u32* rc) {
  return answer(rc, set(kConversationType, conversation_id, conversation_type));
}

u32 STETPN(const u8* conversation_id, VEM_UC* tp_name, u32* length, u32* rc) {
  return answer(rc, extract_tp_name(conversation_id, tp_name, length));
}

u32 STSYNC(const u8* conversation_id, u32* rc) {
  CpicConv* conv;
  const u32 code = begin_call(kSync, conversation_id, cpic_fn::CM_VEM_SYNC, &conv);
  return answer(rc, code == CM_OK ? synchronise(conv) : code);
}

u32 cpic::synchronise(CpicConv* conv) {
  Answer answer;
  const u32 code = ask_gateway(kSync, conv, appc::VEM_SYNC, cpic_fn::CM_VEM_SYNC, &answer);
  return code == CM_OK ? trace_outcome(kSync, end_if_over(conv, answer.rc)) : code;
}
