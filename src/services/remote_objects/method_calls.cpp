#include "services/remote_objects/method_calls.h"

#include <bit>

#include "call/api_entry.h"
#include "call/call_message_writer.h"
#include "call/call_names.h"
#include "call/receive_reply.h"
#include "call/small_containers.h"
#include "core/connection_ending.h"
#include "core/connection_memory.h"
#include "core/thread_block.h"
#include "core/value_types.h"
#include "services/remote_objects/driver_reports.h"
#include "services/remote_objects/method_parameters.h"
#include "services/remote_objects/remote_instances.h"

namespace {

constexpr RemObjCallbacks kCallbacks = {
    .error = remObjDrvError,
    .trace = remObjDrvTrace,
    .create_instance = remObjCreateInstanceCall,
    .set_trace = remObjDrvSetTrace,
    .call_init = remObjCallInit,
    .export_param = remObjExportParam,
    .call_send = remObjCallSend,
    .receive = remObjReceive,
};

bool names_a_member(u32 kind) {
  kind &= ~kCallWithoutAnswer;
  return kind == kCallMethod || kind == kCallGetProperty || kind == kCallSetProperty;
}

// Through the partner's calls back.
ZOP_RC await_reply(ConnectionRef connection, RemObjRecvCtx context) {
  while (connection.get() != nullptr) {
    zop_forget_name(connection.handle);
    const ReceiveResult result = ZopExtendedReceive(connection.handle, nullptr, zop_oreceive,
                                                    &context, remObjMessage, nullptr, nullptr);
    if (context.failure != nullptr) {
      zop_set_message(u"Invoke failed: %.50s", context.failure);
      break;
    }
    if (result == RCV_OK || result == RCV_EXCEPTION) {
      if (connection.get() != nullptr) zop_note_reply(connection.handle);
      return result == RCV_OK ? ZOP_OK : ZOP_EXCEPTION;
    }
    if (result != RCV_CALL) break;
    if (const ZOP_RC rc = zop_offer_call(connection.handle)) {
      if (rc != ZOP_NOT_FOUND) zop_close_after_failure(connection);
      return rc;
    }
    ZopCntl* const block = connection.get();
    if (const ZOP_RC rc = block ? zop_allow(*block, Use::kReceiveReply) : ZOP_OK) return rc;
  }
  // Or the reply would pass for that of a later call.
  zop_close_after_failure(connection);
  return ZOP_FAILURE;
}

// Null when it is gone. A failure may free it, so all work is done on a copy.
const ZopCallCtx* begun_call(ConnectionRef ref) {
  const ZopCntl* const connection = ref.get();
  const auto* const call = connection ? static_cast<RemObjCall*>(connection->object_call) : nullptr;
  return call != nullptr ? &call->context : nullptr;
}

// Null also when it has been sent.
const ZopCallCtx* composed_call(ConnectionRef ref) {
  const ZopCallCtx* const call = begun_call(ref);
  if (call != nullptr && ref.get()->calls.composing) return call;
  zop_set_message(u"No method call has been begun");
  return nullptr;
}

}  // namespace

void ZopGetDriverCallBackU(uint32_t kind, uint32_t size, const RemObjCallbacks** callbacks) {
  if (callbacks == nullptr) return;
  *callbacks = kind == 1 && size <= sizeof kCallbacks ? &kCallbacks : nullptr;
}

ZOP_RC remObjGetCallCtx(ZOP_HANDLE handle, RemObjCall** call) {
  ZopCntl* const connection = zop_get_usable_cntl(handle);
  if (connection == nullptr) return ZOP_FAILURE;
  if (!connection->object_call) connection->object_call = zop_resize(nullptr, sizeof(RemObjCall));
  *call = static_cast<RemObjCall*>(connection->object_call);
  return *call != nullptr ? ZOP_OK : ZOP_MEMORY_INSUFFICIENT;
}

ZOP_RC remObjCallInit(ZOP_HANDLE handle, u32 self_type, const void* self, u32 self_size, u32 kind,
                      const VEM_UC* method, u32 method_number, RemObjCall** call) {
  if (call == nullptr) return ZOP_INVALID_PARAMETER;
  *call = nullptr;
  const CurrentConnection current(handle);
  RemObjCall* record;
  if (const ZOP_RC rc = remObjGetCallCtx(handle, &record)) {
    report_object_error(u"REMOBJ_NO_CALL_CTX", u"cannot allocate a call context");
    return rc;
  }
  if (!names_a_member(kind)) {
    report_object_error(u"REMOBJ_NO_CALL_CTX", u"CALL not supported in UNICODE enviroment");
    return ZOP_CALL_NOT_SUPPORTED;
  }
  if (self == nullptr || self_size != fitting_length(self_type, self_size)) {
    return ZOP_INVALID_PARAMETER;
  }
  if (const ZOP_RC rc = zop_allow(*zop_get_cntl(handle), Use::kCall)) return rc;

  const ConnectionRef connection = ConnectionRef::of(*zop_get_cntl(handle));
  const CallKind call_kind = call_kind_of(kind);
  zop_forget_name(handle);
  ZopCallCtx context;
  if (const IoCode failure = ZopCallNew(&context, &kNoCallOps, handle, call_kind, kDetailTyped,
                                        kind, nullptr, 0, method, bytes_in(text_or_empty(method)),
                                        method_number, self_type, self, self_size)) {
    report_object_error(u"REMOBJ_CALL_INIT_ERROR", u"cannot initialize ZOP call");
    zop_close_after_failure(connection);
    return zop_map_receive_rc(failure);
  }
  record->context = context;
  *call = std::bit_cast<RemObjCall*>(connection);
  return ZOP_OK;
}

ZOP_RC remObjExportParam(RemObjCall* call, u32 direction, const VEM_UC* name, i32 index,
                         const RemObjValue* value, const void* address) {
  if (call == nullptr) return ZOP_INVALID_PARAMETER;
  const auto connection = std::bit_cast<ConnectionRef>(call);
  const CurrentConnection current(connection.handle);
  const ZopCallCtx* const context = composed_call(connection);
  if (context == nullptr) return ZOP_FAILURE;
  return export_method_parameter(*context, direction, name, index, value, address);
}

ZOP_RC remObjCallSend(RemObjCall* call, void* method_data, RemObjDescribe describe, RemObjDone done,
                      i32 no_receive) {
  if (call == nullptr) return ZOP_INVALID_PARAMETER;
  const auto connection = std::bit_cast<ConnectionRef>(call);
  const CurrentConnection current(connection.handle);
  const ZopCallCtx* const begun = composed_call(connection);
  if (begun == nullptr) return ZOP_FAILURE;
  ZopCallCtx context = *begun;
  if (const IoCode failure = ZopCallEnd(&context)) {
    report_object_error(u"REMOBJ_CALL_DO_ERROR", u"error during sending call");
    zop_close_after_failure(connection);
    return zop_map_receive_rc(failure);
  }
  if (no_receive || context.kind == kCallQueued) return ZOP_OK;
  return await_reply(connection, {describe, done, method_data});
}

ZOP_RC remObjReceive(RemObjCall* call, void* method_data, RemObjDescribe describe,
                     RemObjDone done) {
  if (call == nullptr) return ZOP_INVALID_PARAMETER;
  const auto connection = std::bit_cast<ConnectionRef>(call);
  const CurrentConnection current(connection.handle, TurnFor::kInput);
  const ZopCallCtx* const context = begun_call(connection);
  if (context == nullptr) return ZOP_FAILURE;
  if (context->kind == kCallQueued) return ZOP_OK;
  if (const ZOP_RC rc = zop_allow(*connection.get(), Use::kReceiveReply)) return rc;
  return await_reply(connection, {describe, done, method_data});
}
