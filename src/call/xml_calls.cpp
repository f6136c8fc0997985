#include "call/xml_calls.h"

#include <array>

#include "call/api_entry.h"
#include "call/call_message_writer.h"
#include "call/call_names.h"
#include "call/small_containers.h"
#include "core/connection_ending.h"
#include "core/container_ids.h"

namespace {

std::array<ZOP_PARAMETER, 2> array_of(XmlParameter parameter) {
  return {{{parameter.name.data(), units_in(parameter.name), ZOPTYPE_XMLDATA, sizeof(char*),
            parameter.text}}};
}

IoCode send_document(ZOP_HANDLE handle, XmlParameter request) {
  constexpr TextView kFunction = u"XML FUNCTION";
  ZopCallCtx call;
  IoCode code = ZopCallNew(&call, &kNoCallOps, handle, kCallOrdinary, kDetailPlain, kCallXml,
                           kFunction.data(), units_in(kFunction));
  if (code == ZOPIO_OK) code = put_empty(handle, kIdXmlLastPart);
  if (code == ZOPIO_OK) code = zop_send_param_list(&call, array_of(request).data(), {}, {});
  if (code == ZOPIO_OK) code = put_empty(handle, kIdXmlLastPart);
  return code == ZOPIO_OK ? ZopCallEnd(&call) : code;
}

}  // namespace

ZOP_RC zop_call_function_with_xml(ZOP_HANDLE handle, const VEM_UC* function, XmlParameter request,
                                  XmlParameter answer, VEM_UC** exception) {
  return ZopCallReceiveU(handle, function, array_of(request).data(), array_of(answer).data(),
                         nullptr, exception);
}

ZOP_RC zop_call_with_xml(ZOP_HANDLE handle, XmlParameter request, XmlParameter answer,
                         VEM_UC** exception) {
  const ApiEntry entry(handle, u"zop_call_with_xml", kRefuseBroken, kNormalAfterReceive);
  if (entry.refusal) return entry.answer(entry.refusal);
  zop_forget_name(handle);
  zop_count_calls(handle, kCallSent);
  if (send_document(handle, request) != ZOPIO_OK) {
    zop_close_after_failure(entry.ref);
    return entry.answer(ZOP_FAILURE);
  }
  return entry.answer(ZopReceiveU(handle, array_of(answer).data(), nullptr, exception));
}
