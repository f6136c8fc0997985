// method_calls.h
// The calling side of a remote object's method: the last four of RemObjCallbacks.
#pragma once

#include "call/call_context.h"
#include "zop/remote_objects.h"

// A connection has one, which its close frees. Since another thread may close it, the pointer that
// the program gets is no address: its bits are the ConnectionRef.
struct RemObjCall {
  ZopCallCtx context;
};

// Made at its first use. ZOP_OK, ZOP_FAILURE for an unknown handle, or ZOP_MEMORY_INSUFFICIENT.
ZOP_RC remObjGetCallCtx(ZOP_HANDLE handle, RemObjCall** call);

ZOP_RC remObjCallInit(ZOP_HANDLE handle, u32 self_type, const void* self, u32 self_size, u32 kind,
                      const VEM_UC* method, u32 method_number, RemObjCall** call);
ZOP_RC remObjExportParam(RemObjCall* call, u32 direction, const VEM_UC* name, i32 index,
                         const RemObjValue* value, const void* address);
ZOP_RC remObjCallSend(RemObjCall* call, void* method_data, RemObjDescribe describe, RemObjDone done,
                      i32 no_receive);
ZOP_RC remObjReceive(RemObjCall* call, void* method_data, RemObjDescribe describe, RemObjDone done);
