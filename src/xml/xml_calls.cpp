#include "xml/xml_calls.h"

#include <array>
#include <cstring>

#include "call/api_entry.h"
#include "call/call_message_writer.h"
#include "call/call_names.h"
#include "call/small_containers.h"
#include "core/container_ids.h"

namespace {

// A length of 0 lets the library provide the block of an answer.
std::array<ZOP_PARAMETER, 2> array_of(TextView name, const void* variable, u64 length = 0) {
  return {{{name.empty() ? u"" : name.data(), units_in(name), ZOPTYPE_XMLDATA,
            static_cast<u32>(length), const_cast<void*>(variable)}}};
}

u64 length_of(const char* document) { return document != nullptr ? std::strlen(document) : 0; }

}  // namespace

ZOP_RC zop_call_function_with_xml(ZOP_HANDLE handle, const VEM_UC* function, XmlParameter request,
                                  XmlParameter answer, VEM_UC** exception) {
  const u64 length = length_of(request.text != nullptr ? *request.text : nullptr);
  if (length > UINT32_MAX) return ZOP_INVALID_PARAMETER;
  return ZopCallReceiveU(handle, function, array_of(request.name, request.text, length).data(),
                         array_of(answer.name, answer.text).data(), nullptr, exception);
}

IoCode zop_xml_call(ZOP_HANDLE handle, const char* document) {
  constexpr TextView kFunction = u"XML FUNCTION";
  const u64 length = length_of(document);
  if (length > UINT32_MAX) return ZOPIO_ERROR_NOMEM;
  ZopCallCtx call;
  IoCode code = ZopCallNew(&call, &kNoCallOps, handle, kCallOrdinary, kDetailPlain, kCallXml,
                           kFunction.data(), units_in(kFunction));
  if (code == ZOPIO_OK) code = put_empty(handle, kIdXmlLastPart);
  if (code == ZOPIO_OK) {
    code = zop_send_param_list(&call, array_of({}, &document, length).data(), {}, {});
  }
  if (code == ZOPIO_OK) code = put_empty(handle, kIdXmlLastPart);
  return code == ZOPIO_OK ? ZopCallEnd(&call) : code;
}

ZOP_RC XMLZopCallReceive(ZOP_HANDLE handle, const char* document, char** answer,
                         VEM_UC** exception) {
  const ApiEntry entry(handle, u"XMLZopCallReceive", kRefuseBroken, kNormalAfterReceive,
                       Use::kCall);
  if (entry.refusal) return entry.answer(entry.refusal);
  zop_forget_name(handle);
  if (zop_xml_call(handle, document) != ZOPIO_OK) {
    zop_close_after_failure(entry.ref);
    return entry.answer(ZOP_FAILURE);
  }
  return entry.answer(ZopReceiveU(handle, array_of({}, answer).data(), nullptr, exception));
}
