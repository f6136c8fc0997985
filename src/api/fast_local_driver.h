// fast_local_driver.h
// Connections through shared memory (kTypeSharedMemory) have their driver in a library that is not
// part of this one, zidadoz.dll. It is loaded at their first use.
#pragma once

#include "core/transport_driver.h"

// As that library hands over its driver: the operations of ZopDriver, in their order.
using RegisterFastDriver =
    u32(u32 driver_id, decltype(ZopDriver::open) open, decltype(ZopDriver::accept) accept,
        decltype(ZopDriver::write) write, decltype(ZopDriver::read) read,
        decltype(ZopDriver::flush_write) flush_write, decltype(ZopDriver::flush_read) flush_read,
        decltype(ZopDriver::close) close, decltype(ZopDriver::wait) wait,
        decltype(ZopDriver::async_wait) async_wait, decltype(ZopDriver::abort) abort,
        decltype(ZopDriver::error_info) error_info, decltype(ZopDriver::listen) listen,
        decltype(ZopDriver::info) info, decltype(ZopDriver::option) option,
        decltype(ZopDriver::control) control, decltype(ZopDriver::cancel) cancel, u32 buffer_size);

// What that library's ZopRegisterSharedMemory is given; good during that call. It answers 0, or
// ZOP_VERSION_MISMATCH for a record that it does not know.
struct FastDriverRegistration {
  u64 size;
  const char* profile;  // UTF-8, as the error text
  RegisterFastDriver* register_driver;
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
