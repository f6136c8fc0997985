// method_parameters.h
// The parameters of a method call and of its reply, between a driver and the connection.
#pragma once

#include "call/call_context.h"
#include "call/receive_descriptor.h"
#include "zop/remote_objects.h"

// As RemObjCallbacks::export_param. After a failure of the writing the connection is closed.
ZOP_RC export_method_parameter(ZopCallCtx context, u32 direction, const VEM_UC* name, i32 index,
                               const RemObjValue* value, const void* address);

// Of a call and of its reply, by the CallFlags of its method.
constexpr CallKind call_kind_of(u32 flags) {
  return flags & kCallWithoutAnswer ? kCallQueued : kCallOrdinary;
}

// The context of a receive with the two callbacks below.
struct RemObjRecvCtx {
  RemObjDescribe describe;  // null: nothing is wanted
  RemObjDone done;          // may be null
  void* method_data;
  RemObjValue value;  // that is being received

  // The first rule that the partner has broken. The rest of its message is read and dropped, so
  // that it can be told; whoever runs the receive then ends the connection.
  const VEM_UC* failure;
  void fail(const VEM_UC* reason) {
    if (failure == nullptr) failure = reason;
  }
};

inline constexpr VEM_UC kUnexpectedParameter[] = u"REMOBJ_PARAMETER_STATE";

// A ZopFindCallback and a ZopErrorCallback: both ask the driver for the place.
u32 zop_oreceive(ZopRecvDesc* descriptor, ZopValueInfo* value, u32 direction);
u32 remObjMessage(ZopRecvDesc* descriptor);
