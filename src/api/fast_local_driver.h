// fast_local_driver.h
// Connections through shared memory (kTypeSharedMemory) have their driver in a library that is not
// part of this one, zidadoz.dll. It is loaded at their first use.
#pragma once

#include "core/transport_driver.h"

// What that library's ZopRegisterSharedMemory is given; good during that call. It answers 0, or
// ZOP_VERSION_MISMATCH for a record that it does not know.
struct FastDriverRegistration {
  u64 size;
  const char* profile;  // UTF-8, as the error text
  u32 (*register_driver)(u32 driver_id, const ZopDriver& driver);
  void (*set_error_text)(const char* text);
  i32 (*report_event)(ZopDriverBlock* block, i32 event);
  i32 (*put_into_buffer)(ZopDriverBlock* block, const void* bytes, u32 length);
  i32 (*is_traced)(ZopDriverBlock* block);
  i32 (*wait_timeout)(ZopDriverBlock* block);
};
static_assert(sizeof(FastDriverRegistration) == 64);

// 0 when the driver is registered, by this call or with the profile of an earlier one. Else 1 with
// the thread's message set, and the next call tries again. Any thread may call.
i32 zop_load_fast_driver(const VEM_UC* profile);

// When the library is unloaded, and no connection is left.
void zop_unload_fast_driver();
