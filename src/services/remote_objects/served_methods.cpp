#include "services/remote_objects/served_methods.h"

#include <source_location>

#include "call/api_entry.h"
#include "call/call_message_writer.h"
#include "call/call_names.h"
#include "call/receive_reply.h"
#include "core/connection_ending.h"
#include "core/connection_errors.h"
#include "core/dialogue.h"
#include "core/thread_block.h"
#include "services/remote_objects/driver_reports.h"
#include "services/remote_objects/object_drivers.h"
#include "tables/raise.h"
#include "trace/trace.h"

namespace {

constexpr VEM_UC kNoThis[] = u"'this' not found";
constexpr VEM_UC kWithoutDriver[] = u"REMOBJ_METHOD_WITHOUT_DRIVER";

// What the driver hands back with each result.
struct Reply {
  static constexpr u32 kMagic = 0xAAAAAAAA;
  u32 magic = kMagic;
  ConnectionRef connection;
  ZopCallCtx context;
  ZOP_RC first_failure = ZOP_OK;
};

ServedMethod& call_of(const ZopRecvDesc& descriptor) {
  return static_cast<ServedMethod&>(*static_cast<RemObjRecvCtx*>(descriptor.context));
}

ZOP_RC abort_call(ConnectionRef connection, const VEM_UC* reason,
                  i32 line = std::source_location::current().line()) {
  if (connection.get() == nullptr) return zop_map_receive_rc(zop_check_still_open(connection));
  zop_set_message(u"Invoke failed: %.50s", reason);
  zopAbort_ex(connection.handle, zop_get_message(), kObjectsSource, line);
  return ZOP_FAILURE;
}

void take_object(ServedMethod& call, RemObjRecord* record) {
  // A second one would hand the first one's method data to another driver.
  if (call.self != nullptr) return call.fail(kUnexpectedParameter);
  if (record == nullptr) {
    report_object_error(u"REMOBJ_OBJECT_NOT_FOUND", u"attempting to call method of unknown 'this'");
    return call.fail(kNoThis);
  }
  call.self = record;
  call.driver = remObjGetDriver(record->driver);
}

void take_method(ServedMethod& call, const ZopRecvDesc& descriptor) {
  const RemObjDriver* const driver = call.driver;
  if (call.kind != 0) return call.fail(kUnexpectedParameter);
  if (driver == nullptr || driver->method_init == nullptr) return call.fail(kWithoutDriver);
  if (driver->method_call == nullptr) return call.fail(kNoThis);

  const u32 kind = descriptor.item_count != 0
                       ? descriptor.item_count
                       : kCallMethod << (descriptor.name_kind - kNamedMethod);
  if (run_driver(driver->method_init, call.connection.handle, call.self, kind, descriptor.name2,
                 descriptor.name2_length, &call.method_data) != 0) {
    report_object_error(u"REMOBJ_DRIVER_METHODINIT", u"driver cannot initialize method call");
    return call.fail(u"REMOBJ_DRIVER_METHODINIT");
  }
  call.kind = kind;
  call.describe = driver->describe;
  call.done = driver->parameter_done;
}

ZOP_RC receive(ServedMethod& call, ZopFindCallback find) {
  zop_forget_name(call.connection.handle);
  RemObjRecvCtx* const context = &call;
  const ReceiveResult result = ZopExtendedReceive(call.connection.handle, zop_methodSearch, find,
                                                  context, nullptr, nullptr, nullptr);
  // A call without reply has no message of its own: it ends where the next call begins, or where
  // the reply that this side awaits interrupts it.
  const bool is_cut = result == RCV_CALL || result == RCV_INTERRUPTED;
  const bool is_whole = result == RCV_OK || (is_cut && call.kind & kCallWithoutAnswer);
  if (ZopCntl* const connection = call.connection.get()) {
    connection->incoming.next_begun = result == RCV_CALL;
  }
  if (!is_whole || call.kind == 0) call.fail(kNoThis);
  return call.failure != nullptr ? abort_call(call.connection, call.failure) : ZOP_OK;
}

}  // namespace

ZOP_RC remObjInvoke(ZOP_HANDLE handle) {
  const CurrentConnection current(handle);
  const ZopCntl* const connection = zop_get_cntl(handle);
  if (connection == nullptr) return ZOP_FAILURE;
  if (object_table_for_partner(handle) == nullptr) {
    return abort_call(ConnectionRef::of(*connection), kNoThis);
  }
  ServedMethod call(*connection);
  if (const ZOP_RC rc = remObjReceiveInvoke(&call)) return rc;
  return remObjInvokeWith(&call);
}

ZOP_RC remObjReceiveInvoke(ServedMethod* call) { return receive(*call, zop_osearch); }

ZOP_RC remObjInvokeWith(ServedMethod* call) {
  const CurrentConnection current(call->connection.handle);
  Reply reply = {.connection = call->connection};
  const CallKind kind = call_kind_of(call->kind);
  if (ZopBackNew(&reply.context, &kNoCallOps, call->connection.handle, kind, kDetailTyped)) {
    return abort_call(call->connection, u"'ZopBackNew()' Failed");
  }
  alignas(std::max_align_t) u8 work[REMOBJ_WORK_BYTES] = {};
  i32 result = 0;
  const i32 failure = run_driver(call->driver->method_call, call->method_data, &reply,
                                 remObjInvokeReturn, work, &result);
  // A reply that lacks a result must not pass for a whole one, whatever the driver says.
  if (failure != 0 || reply.first_failure != ZOP_OK || call->connection.get() == nullptr) {
    return abort_call(call->connection, u"'pDriver->MethodCall()' Failed");
  }
  const IoCode code = ZopBackEnd(&reply.context);
  if (code != ZOPIO_OK) zop_close_after_failure(call->connection);
  return zop_map_receive_rc(code);
}

std::unique_ptr<ServedMethod> remObjReceiveThis(ZOP_HANDLE handle) {
  const CurrentConnection current(handle);
  const ZopCntl* const connection = zop_get_cntl(handle);
  std::unique_ptr<ServedMethod> call(connection ? new (std::nothrow) ServedMethod(*connection)
                                                : nullptr);
  if (call != nullptr && receive(*call, nullptr) != ZOP_OK) call.reset();
  return call;
}

void zop_methodSearch(ZopRecvDesc* descriptor) {
  ServedMethod& call = call_of(*descriptor);
  if (call.failure != nullptr) return;
  if (descriptor->name_kind == kNamedObject) {
    take_object(call, static_cast<RemObjRecord*>(descriptor->object_id));
  } else if (descriptor->name_kind >= kNamedMethod) {
    take_method(call, *descriptor);
  }
}

u32 zop_osearch(ZopRecvDesc* descriptor, ZopValueInfo* value, u32 direction) {
  ServedMethod& call = call_of(*descriptor);
  if (direction != descriptor->param_kind) TRACE(2, u"ZOP getinfo->inout != inout\n");
  if (call.driver == nullptr) call.fail(call.self != nullptr ? u"REMOBJ_NO_THIS" : kNoThis);
  if (call.kind == 0) call.fail(kUnexpectedParameter);
  return zop_oreceive(descriptor, value, descriptor->param_kind);
}

ZOP_RC remObjInvokeReturn(void* context, u32 direction, const VEM_UC* name, i32 index,
                          const RemObjValue* value, const void* address) {
  auto* const reply = static_cast<Reply*>(context);
  if (reply == nullptr || reply->magic != Reply::kMagic) {
    report_object_error(u"REMOBJ_ILLEGAL_CONTEXT",
                        u"call context illegal on return from method call");
    OX_RAISE(u"REMOBJ_ILLEGAL_CONTEXT");
  }
  if (reply->context.is_silent()) return ZOP_OK;
  const CurrentConnection current(reply->connection.handle);
  if (reply->first_failure != ZOP_OK) return reply->first_failure;
  if (reply->connection.get() == nullptr) return ZOP_INVALID_HANDLE;
  const AmidMessage composing(reply->connection.get(), &OpenCalls::composing);
  return reply->first_failure =
             export_method_parameter(reply->context, direction, name, index, value, address);
}
