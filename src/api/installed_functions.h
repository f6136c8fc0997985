// installed_functions.h
// The functions that this process serves, in one table for all connections (ZopInstallFunctionU).
// Its first rows are the library's own. Any thread may call; call_dispatch.h runs the handlers.
#pragma once

#include <span>
#include <vector>

#include "platform/lock.h"
#include "text/record_texts.h"
#include "zop/server.h"

struct InstalledFunction {
  VEM_UC name[32];
  ZOP_HANDLE owner;  // not 0: only this connection may call it
  u32 owner_serial;  // the row ends with its connection, and no later one inherits it
  ZOP_ONCALL handler;
  const VEM_UC* documentation;  // the installer's; may be null
};

// What every server answers, in the order of the rows.
struct LibraryFunction {
  const VEM_UC* name;
  ZOP_ONCALL handler;
  const VEM_UC* documentation;
};
std::span<const LibraryFunction> zop_builtin_functions();  // ZOP_SYSTEM_INFO to ZOP_DP_TEST
std::span<const LibraryFunction> zop_system_functions();   // SYSTEM_CREATE_INSTANCE and the rest

// Starts the library, and at the first call makes the table with the library's rows. ZOP_OK, or
// ZOP_FAILURE without memory; the next call tries again.
ZOP_RC zop_function_list_init();
ZOP_RC zop_install_system_functions();  // its last step

// Replaces the first row that the owner would call under that name, or appends one. ZOP_OK;
// ZOP_INVALID_PARAMETER for a name that no call can have, ZOP_INVALID_HANDLE, ZOP_FAILURE.
ZOP_RC zop_install_function(const VEM_UC* name, ZOP_HANDLE owner, ZOP_ONCALL handler,
                            const VEM_UC* documentation);

// ZOP_OK, or ZOP_INVALID_PARAMETER with a message: no function can have it.
ZOP_RC zop_check_function_name(TextView name);

// Whether the row is everybody's, or the connection's. A unit may call what the connection may that
// has brought it.
bool zop_may_call(ZOP_HANDLE handle, const InstalledFunction& row);
// The handler of the first such row of that name, or null.
ZOP_ONCALL zop_find_handler(const VEM_UC* name, ZOP_HANDLE handle);

// A copy of all rows. May throw std::bad_alloc.
std::vector<InstalledFunction> zop_installed_functions();

// ---- The table itself: a row is good as long as the lock is held --------------------------------
inline constinit platform::Lock zop_function_list_lock = {};

// ZOP_OK or ZOP_MEMORY_INSUFFICIENT.
ZOP_RC zop_function_list_create() REQUIRES(zop_function_list_lock);
// Null without memory.
InstalledFunction* zop_function_list_append() REQUIRES(zop_function_list_lock);
// From 1; null beyond the end.
InstalledFunction* zop_function_list_get(u32 n) REQUIRES(zop_function_list_lock);
InstalledFunction* zop_function_list_find(const VEM_UC* name, ZOP_HANDLE owner)
    REQUIRES(zop_function_list_lock);
void zop_function_list_delete(u32 n) REQUIRES(zop_function_list_lock);
u32 zop_function_list_count() REQUIRES(zop_function_list_lock);
bool zop_function_list_handle() REQUIRES(zop_function_list_lock);  // whether it exists
void zop_function_list_free();                                     // takes the lock itself
