// call_hooks.h
// Where the calls reach the rooms above them. Those fill these slots when the library starts,
// before the first connection exists. Only tests of this room alone leave any empty; a slot
// that allows it says what holds then.
#pragma once

#include "core/control_block.h"

struct ZopCallCtx;

constexpr u32 kNoMemoryForObject = 1;  // of find_object; any other code: the id names nothing

struct ZopCallHooks {
  // Runs the function that is installed for the incoming call, whose name ox_ZopGetName
  // (call_names.h) tells. ZOP_OK: it has been served. ZOP_NOT_FOUND, only when no function has run:
  // the call is the program's. Empty: every call is.
  ZOP_RC (*dispatch_internal)(ZOP_HANDLE handle);

  // Asks the gateway for this program's name and writes its container. Empty: it is left out.
  IoCode (*put_own_name)(ZOP_HANDLE handle);

  // Sends a parameter of ZOPTYPE_XMLDATA; 0 when done.
  u32 (*send_xml)(ZopCallCtx* context, const ZOP_PARAMETER* parameter);

  // Remote objects; each answers 0 when done.
  // The id under which the partner may use a local object.
  u32 (*register_object)(ZOP_HANDLE handle, void* object, u32 type, u32 flags, Uuid* id);
  // The local object or a new proxy behind an id, and its type.
  u32 (*find_object)(ZOP_HANDLE handle, const Uuid& id, u32 type, void** object, u32* object_type);
  // Stores the reference in a parameter; fails when its size does not fit.
  u32 (*store_object)(u32 type, void* target, u32 size, void* object);
};

inline constinit ZopCallHooks zop_call_hooks = {};
