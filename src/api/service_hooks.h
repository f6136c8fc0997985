// service_hooks.h
// Where the interface reaches the services above it. They fill these slots when the library starts,
// before the first connection exists. Each slot says what holds while it is empty.
#pragma once

#include "core/control_block.h"

using ZopIoCtlHook = ZOP_RC (*)(ZOP_HANDLE handle, u32 code, i32 input_length, void* input,
                                i32 output_length, void* output);

struct ZopLogonEntry;

struct ZopServiceHooks {
  // ---- Logon ----
  // Fills a zeroed record from vemlogon.ini and answers 1, or 0 with the reason in the message.
  // Empty: no entry is found.
  i32 (*read_logon_entry)(const VEM_UC* name, ZopLogonEntry* entry, VEM_UC (&message)[513]);
  // ZopTrustedLogon::put_identity for the system's user. Empty: TRUSTED=1 is refused.
  i32 (*put_single_login)(ZOP_HANDLE handle);

  // ---- Front end ----
  // The codes 1 and 2 of ZopIoCtlU. Empty: ZOP_CALL_NOT_SUPPORTED.
  ZopIoCtlHook front_end_control;
  // Is told the text of ZopSetSystemCodePageU. Empty: nobody is.
  void (*code_page_changed)(const VEM_UC* code_page);

  // ---- Remote objects ----
  // What ZopIoCtlU has set for their trace.
  SharedValue<u32> object_trace_option;
};

inline constinit ZopServiceHooks zop_service_hooks = {};

inline void zop_set_ioctl_hook(ZopIoCtlHook hook) { zop_service_hooks.front_end_control = hook; }
