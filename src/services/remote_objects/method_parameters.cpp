#include "services/remote_objects/method_parameters.h"

#include "call/api_entry.h"
#include "call/parameter_writer.h"
#include "call/received_parameter_lookup.h"
#include "call/small_containers.h"
#include "call/table_deltas.h"
#include "call/type_codes.h"
#include "services/remote_objects/driver_reports.h"
#include "services/remote_objects/object_drivers.h"
#include "text/formatted_text.h"

namespace {

constexpr u32 kNameUnits = 128;
constexpr u32 kTaken = 0;
constexpr u32 kNotWanted = 1;

bool is_table(const RemObjValue& value) {
  return value.form >= kDescribedByHandle && value.table_mark == ~0u;
}

// ---- Sending ------------------------------------------------------------------------------------

// The partner reads nothing behind it, so the changes of shared tables go first.
IoCode put_exception(ZOP_HANDLE handle, TextView key) {
  if (const IoCode failure = ox_zopplog(handle)) return failure;
  return put_text(handle, kIdException, key.substr(0, kNameUnits));
}

// Other values of a wrong length are for the partner to refuse.
bool is_misfit(const RemObjValue& value) {
  return form_of(value.type) == kFormObject && value.leng != fitting_length(value.type, value.leng);
}

IoCode put_parameter(ZopCallCtx& context, u32 direction, const VEM_UC* name, i32 index,
                     const RemObjValue& value, const void* address) {
  ZopSentParameter parameter = {
      .direction = direction,
      .type = is_table(value)                     ? u32{ZOPTYPE_ITAB}
              : zop_type_is_installed(value.type) ? u32{ZOPTYPE_STRUCTURE}
                                                  : value.type,
      .decimals = value.form == kDescribedWithDecimals ? value.decimals : kNoDecimals,
      .length = value.leng,
      .type_handle = value.type,
      .address = const_cast<void*>(address)};
  if (name == nullptr) {
    parameter.index2 = index;
  } else if (context.direction == kDirectionReply) {
    parameter.name = name;
    parameter.name_length = units_in(text_within(name, kNameUnits));
  } else {
    parameter.name_buffer = name;
    parameter.index1 = index;
  }
  return zop_send_params(&context, &parameter);
}

// ---- Receiving ----------------------------------------------------------------------------------

RemObjRecvCtx& context_of(const ZopRecvDesc& descriptor) {
  return *static_cast<RemObjRecvCtx*>(descriptor.context);
}

bool ask_driver(RemObjRecvCtx& context, u32 direction, const VEM_UC* name, i32 index, i32 naming,
                void** address) {
  context.value = {};
  *address = nullptr;
  return context.describe != nullptr &&
         run_driver(context.describe, context.method_data, direction, name, index, naming,
                    &context.value, address) == 0;
}

u32 tell_stored(void* receive_context, DescriptionKind*) {
  const auto& context = *static_cast<RemObjRecvCtx*>(receive_context);
  if (context.done != nullptr) run_driver(context.done, context.method_data, &context.value);
  return 0;
}

}  // namespace

ZOP_RC export_method_parameter(ZopCallCtx context, u32 direction, const VEM_UC* name, i32 index,
                               const RemObjValue* value, const void* address) {
  const bool raises = direction == REMOBJ_EXCEPTION;
  if (raises ? name == nullptr : value == nullptr || address == nullptr || is_misfit(*value)) {
    return ZOP_INVALID_PARAMETER;
  }
  const ZopCntl* const connection = zop_get_cntl(context.handle);
  if (connection == nullptr) return ZOP_INVALID_HANDLE;
  const ConnectionRef ref = ConnectionRef::of(*connection);
  const IoCode code = raises ? put_exception(context.handle, name)
                             : put_parameter(context, direction, name, index, *value, address);
  if (code == ZOPIO_OK) return ZOP_OK;
  report_object_error(u"REMOBJ_NO_CALL_CTX", u"cannot export parameter");
  zop_close_after_failure(ref);
  return zop_map_receive_rc(code);
}

u32 zop_oreceive(ZopRecvDesc* descriptor, ZopValueInfo* value, u32 direction) {
  RemObjRecvCtx& context = context_of(*descriptor);
  VEM_UC text[std::extent_v<decltype(descriptor->name)> + 1];
  const VEM_UC* name = nullptr;
  i32 index = kNoParameterIndex;
  switch (descriptor->name_kind) {
    case kNamedByText:
      set_text(text, TextView(descriptor->name, descriptor->name_length));
      name = text;
      break;
    case kNamedByWideText:
      name = descriptor->name2;
      index = static_cast<i32>(descriptor->member_id);
      break;
    case kNamedByIndex:
      index = static_cast<i32>(descriptor->param_id);
      break;
    default:
      context.fail(kUnexpectedParameter);
  }
  // Else the partner could pass a value of its own for the place of an exception's text.
  if (direction == REMOBJ_EXCEPTION) context.fail(kUnexpectedParameter);
  void* address;
  if (context.failure != nullptr ||
      !ask_driver(context, direction, name, index, descriptor->name_kind, &address)) {
    return kNotWanted;
  }
  descriptor->dynamic = true;
  zop_set_param_value_info(descriptor, value, address, context.value.leng, context.value.type);
  value->kind = is_table(context.value) ? kParameterTable : kParameterChanging;
  value->move = tell_stored;
  value->move_context = &context;
  return kTaken;
}

u32 remObjMessage(ZopRecvDesc* descriptor) {
  RemObjRecvCtx& context = context_of(*descriptor);
  VEM_UC name[std::extent_v<decltype(descriptor->exception)> + 1];
  set_text(name, TextView(descriptor->exception, descriptor->exception_length));
  void* address;
  if (!ask_driver(context, REMOBJ_EXCEPTION, name, kNoParameterIndex, -1, &address)) {
    return kNotWanted;
  }
  const TextView key(descriptor->message_id, descriptor->message_id_length);
  TextView message(descriptor->message, descriptor->message_length);
  if (message == key) message = u"";
  VEM_UC text[sizeof descriptor->message_id + sizeof descriptor->message];
  snprintfTruncU16(text, std::size(text), u"%.*s%s%.*s", units_in(key), key.data(),
                   key.empty() || message.empty() ? u"" : u": ", units_in(message), message.data());
  if (address != nullptr && !is_table(context.value)) {
    store_text(static_cast<VEM_UC*>(address), context.value.leng / sizeof(VEM_UC), text, u' ');
  }
  return tell_stored(&context, nullptr);
}
