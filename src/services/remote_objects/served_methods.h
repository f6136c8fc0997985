// served_methods.h
// The serving side of a method call: SYSTEM_INVOKE, from behind its name to the end of the reply.
// Whatever fails, the partner's connection is aborted with "Invoke failed: " and the reason.
#pragma once

#include <memory>

#include "core/connection_table.h"
#include "services/remote_objects/method_parameters.h"
#include "services/remote_objects/object_table.h"

// ZopServiceHooks::invoke_method.
ZOP_RC remObjInvoke(ZOP_HANDLE handle);

// ---- Its steps ---------------------------------------------------------------------------------
// One incoming call. Its objects stay as long as it lives.
struct ServedMethod : RemObjRecvCtx {
  explicit ServedMethod(const ZopCntl& served)
      : RemObjRecvCtx{}, connection(ConnectionRef::of(served)), hold(ox_zoprot(served.handle)) {}

  const ConnectionRef connection;
  const ObjectTableHold hold;
  RemObjRecord* self = nullptr;
  const RemObjDriver* driver = nullptr;
  u32 kind = 0;  // CallFlags, once the driver has taken the method
};

// Reads the call and, if that has succeeded, runs and answers it.
ZOP_RC remObjReceiveInvoke(ServedMethod* call);
ZOP_RC remObjInvokeWith(ServedMethod* call);

// Reads a call without its parameters. Null after a failure.
std::unique_ptr<ServedMethod> remObjReceiveThis(ZOP_HANDLE handle);

// The callbacks of the receive, and the RemObjReturn that the driver gets.
void zop_methodSearch(ZopRecvDesc* descriptor);
u32 zop_osearch(ZopRecvDesc* descriptor, ZopValueInfo* value, u32 direction);
ZOP_RC remObjInvokeReturn(void* context, u32 direction, const VEM_UC* name, i32 index,
                          const RemObjValue* value, const void* address);
