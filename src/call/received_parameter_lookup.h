// received_parameter_lookup.h
// The callbacks with which the exported functions receive (receive_reply.h): they find the
// program's place for each name that arrives, and take an exception.
#pragma once

#include <unordered_map>

#include "call/receive_descriptor.h"
#include "text/text16.h"
#include "zop/server.h"

// The context of such a receive. Any array may be null.
struct ZopFindCtx {
  const ZOP_PARAMETER* first;
  const ZOP_PARAMETER* second;
  ZOP_TABLE* tables;
  bool create_tables;  // a server's: their newitab must start as 0. A client brings its own
  bool dynamic;        // the callback is asked, until it hands out arrays
  ZOP_ON_PARAMETER callback;
  void* user_data;
  bool took_table;  // the callback has handed out a single one
  // Many names are found by an index, made once the entries passed have cost as much as it does.
  u32 passed;
  std::unordered_map<TextView, const ZOP_PARAMETER*> index;
};

inline bool zop_receive_is_dynamic(const ZopFindCtx* context) { return context->dynamic; }

// The first entry of that name in the two arrays, or null.
const ZOP_PARAMETER* find_parameter(ZopFindCtx& places, TextView name);

// A ZopFindCallback. Callers rely on: the search ends at a parameter without an address.
u32 zop_find_param(ZopRecvDesc* descriptor, ZopValueInfo* value, u32 kind);

// Describes a place of the program's. A ZOPTYPE_STRUCTURE takes, and uses up, the fields that the
// partner has described. An unknown type handle is a runtime error.
void zop_set_param_value_info(ZopRecvDesc* descriptor, ZopValueInfo* value, void* address,
                              u32 length, ZOP_TYPEHANDLE type);

// A ZopErrorCallback: keeps the exception as the thread's last one, and copies its key into the
// receive's buffer of ZOP_KEY_UNITS. 0, or ZOP_MEMORY_INSUFFICIENT when the thread has no block.
u32 zop_clear_thread_call(ZopRecvDesc* descriptor);

// For the remote objects.
inline void zop_copy_string16(VEM_UC* target, const VEM_UC* source, u32 length) {
  strncpyLenU16(target, source, length);
}
