// call_message_writer.h
// A call and its reply are one message each:
//
//   ZopCallCtx call;
//   ZopCallNew(&call, &kNoCallOps, handle, kCallOrdinary, kDetailPlain, 0, name, length);
//   zop_send_param_list(&call, importing, nullptr, tables);
//   ZopCallEnd(&call);
//
// and the same between ZopBackNew and ZopBackEnd. Each answers its first failure at once. What has
// been written then stays in the buffer, and the caller closes the connection.
#pragma once

#include "call/call_context.h"

// name_length is in units. The rest is for a remote object: its member by name (member_length in
// bytes) and id, and the object as put_object (parameter_writer.h) takes it.
IoCode ZopCallNew(ZopCallCtx* context, const ZopCallOps* ops, ZOP_HANDLE handle, CallKind kind,
                  CallDetail detail, u32 flags, const VEM_UC* name, u32 name_length,
                  const VEM_UC* member = nullptr, u32 member_length = 0, u32 member_id = 0,
                  u32 object_type = 0, const void* object = nullptr, u32 object_size = 0);
IoCode ZopBackNew(ZopCallCtx* context, const ZopCallOps* ops, ZOP_HANDLE handle, CallKind kind,
                  CallDetail detail);

// Any of the arrays may be null. An entry without a table is passed over. Callers rely on: the
// others end at the first without an address. An unknown type handle is a runtime error.
IoCode zop_send_param_list(ZopCallCtx* context, const ZOP_PARAMETER* first,
                           const ZOP_PARAMETER* second, const ZOP_TABLE* tables);

// Add the changes of shared tables (table_deltas.h), end the message and send it.
IoCode ZopCallEnd(ZopCallCtx* context);
IoCode ZopBackEnd(ZopCallCtx* context);

// This library's release, then the name of so many units.
IoCode zop_put_function_name(ZOP_HANDLE handle, const VEM_UC* name, u32 length);
