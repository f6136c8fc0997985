#include "gateway/cpic_texts.h"

#include <algorithm>
#include <span>
#include <string_view>

#include "gateway/cpic_setup.h"
#include "gateway/error_texts.h"
#include "gateway/gateway_value_names.h"
#include "gateway/network_text_fields.h"
#include "gateway/program_arguments.h"
#include "network/address_texts.h"
#include "text/digits.h"
#include "text/formatted_text.h"
#include "trace/error_record.h"

namespace {

struct NamedValue {
  u32 value;
  const VEM_UC* name;
};
#define NAMED(value) \
  { value, u"" #value }

namespace functions {
using namespace cpic_fn;
constexpr NamedValue kNames[] = {NAMED(CM_NO_FUNCTION),
                                 NAMED(CMINIT),
                                 NAMED(CMACCP),
                                 NAMED(CMALLC),
                                 NAMED(CMSEND),
                                 NAMED(CMRCV),
                                 NAMED(CMDEAL),
                                 NAMED(CMSTPN),
                                 NAMED(CMSPLN),
                                 NAMED(CMSCSP),
                                 NAMED(CMSCSU),
                                 NAMED(CMSCST),
                                 NAMED(CMCFM),
                                 NAMED(CMFLUS),
                                 NAMED(CMCFMD),
                                 NAMED(CMPTR),
                                 NAMED(CMETPN),
                                 NAMED(CMELUN),
                                 NAMED(CMEMN),
                                 NAMED(CMSMN),
                                 NAMED(CM_GET_SIDE_INFO),
                                 NAMED(CM_SET_KEEP_SESSION),
                                 NAMED(CM_VEM_SYNC),
                                 NAMED(CMSRT),
                                 NAMED(CMSCT),
                                 NAMED(CM_ACCPTP),
                                 NAMED(CM_REGTP),
                                 NAMED(CM_UNREGTP),
                                 NAMED(CM_QAPNAME),
                                 NAMED(CM_ACLKEY),
                                 NAMED(CM_QAPNAMETOACLKEY),
                                 NAMED(CM_ACLKEYTOQAPNAME),
                                 NAMED(CM_SENDERROR),
                                 NAMED(CM_QAPMODE),
                                 NAMED(CM_UNACCPTP),
                                 NAMED(CM_CANCEL),
                                 NAMED(CM_CANCELED)};
}  // namespace functions

constexpr NamedValue kStatusNames[] = {NAMED(CM_NO_STATUS_RECEIVED), NAMED(CM_SEND_RECEIVED),
                                       NAMED(CM_CONFIRM_RECEIVED), NAMED(CM_CONFIRM_SEND_RECEIVED),
                                       NAMED(CM_CONFIRM_DEALLOC_RECEIVED)};
constexpr NamedValue kDataNames[] = {NAMED(CM_NO_DATA_RECEIVED), NAMED(CM_DATA_RECEIVED),
                                     NAMED(CM_COMPLETE_DATA_RECEIVED),
                                     NAMED(CM_INCOMPLETE_DATA_RECEIVED)};
constexpr NamedValue kRequestToSendNames[] = {NAMED(CM_REQ_TO_SEND_NOT_RECEIVED),
                                              NAMED(CM_REQ_TO_SEND_RECEIVED)};
constexpr NamedValue kCancelNames[] = {NAMED(VEM_CM_CANCEL_HARD), NAMED(VEM_CM_CANCEL_SOFT)};
#undef NAMED

const VEM_UC* name_in(std::span<const NamedValue> names, u32 value, VEM_UC* buffer) {
  const auto found = std::ranges::find(names, value, &NamedValue::value);
  return cpic::write_name(found != names.end() ? found->name : nullptr, value, buffer);
}

}  // namespace

const VEM_UC* cpic::write_name(const VEM_UC* name, u32 value, VEM_UC* buffer) {
  if (buffer == nullptr) return nullptr;
  if (name == nullptr) {
    sprintfU16(buffer, u"%d", value);
  } else {
    buffer[std::u16string_view(name).copy(buffer, kCpicNameRoom - 1)] = 0;
  }
  return buffer;
}

const VEM_UC* CpicFuncName(u8 function, VEM_UC* buffer) {
  return name_in(functions::kNames, function, buffer);
}
const VEM_UC* CpicRcName(u32 rc, VEM_UC* buffer) {
  return GwCmRcText(static_cast<i32>(rc), buffer);
}
const VEM_UC* VemRcName(i32 error, VEM_UC* buffer) {
  return cpic::write_name(cpic::error_row(error).name, static_cast<u32>(error), buffer);
}
const VEM_UC* CpicStatusName(u32 status_received, VEM_UC* buffer) {
  return name_in(kStatusNames, status_received, buffer);
}
const VEM_UC* CpicDataName(u32 data_received, VEM_UC* buffer) {
  return name_in(kDataNames, data_received, buffer);
}
const VEM_UC* CpicRtsName(u32 request_to_send, VEM_UC* buffer) {
  return name_in(kRequestToSendNames, request_to_send, buffer);
}
const VEM_UC* CpicCancelName(u32 cancel_type, VEM_UC* buffer) {
  return name_in(kCancelNames, cancel_type, buffer);
}

const VEM_UC* CpicErrText(i32 error) { return cpic::error_row(error).text; }
const VEM_UC* CpicErrDetail(i32 error) { return cpic::error_row(error).detail; }

const VEM_UC* CpicErrInfoText() {
  return ErrHasInfo() ? ErrGetInfoTxt() : u"no VEM ErrInfo available";
}

i32 VEM_ICMGERR_RC(u32* error) {
  if (error != nullptr) *error = static_cast<u32>(leading_number(ErrGetFld(ERR_FLD_RC)));
  if (ErrHasInfo()) return CM_OK;
  TRACE(2, u"VEM_ICMGERR: no VEM ErrInfo available\n");
  return CM_PRODUCT_SPECIFIC_ERROR;
}

u32 CpicFieldToU16(VEM_UC* target, u32* length, u32 room, const void* source, u32 source_length,
                   bool terminate, bool stop_at_blank) {
  return GwCpNetToU16(target, length, room, source, source_length, terminate, stop_at_blank);
}

cpic::IdText::IdText(const u8* conversation_id) : text() {
  CpicFieldToU16(text, nullptr, std::size(text), conversation_id, appc::kIdLength, true, false);
}

cpic::HostText::HostText(const VEM_UC* host) : text() {
  VEM_UC masked[2 * kMaxGatewayHost];  // a mask may be longer than what it hides
  if (NiSecStr2(host, masked, std::size(masked)) != 0) return;
  std::u16string_view(masked).copy(text, std::size(text) - 1);
}
