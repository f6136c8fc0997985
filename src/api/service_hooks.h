// service_hooks.h
// Where the interface reaches the services above it. They fill these slots when the library starts,
// before the first connection exists. A slot that may stay empty says what holds then.
#pragma once

#include "core/control_block.h"

using ZopIoCtlHook = ZOP_RC (*)(ZOP_HANDLE handle, u32 code, i32 input_length, void* input,
                                i32 output_length, void* output);

struct ZopLogonEntry;

struct ZopServiceHooks {
  // ---- Logon ----
  // Fills a zeroed record from vemlogon.ini and answers 1, or 0 with the reason in the message.
  i32 (*read_logon_entry)(const VEM_UC* name, ZopLogonEntry* entry, VEM_UC (&message)[513]);
  // ZopTrustedLogon::put_identity for the system's user.
  i32 (*put_single_login)(ZOP_HANDLE handle);

  // ---- Front end ----
  // The codes 1 and 2 of ZopIoCtlU. Empty: ZOP_CALL_NOT_SUPPORTED.
  ZopIoCtlHook front_end_control;
  // Is told the text of ZopSetSystemCodePageU. Empty: nobody is.
  void (*code_page_changed)(const VEM_UC* code_page);
  // Starts it: 0, or a failure with or without a message. A null program is the usual one. The code
  // page, unless null, becomes VEM_CODEPAGE for that process alone. Both texts come empty, with
  // ZOP_GUI_MESSAGE_UNITS and ZOP_GUI_CONNECT_UNITS of room.
  i32 (*start_front_end)(const VEM_UC* program, const VEM_UC* command, const VEM_UC* system_id,
                         i32 system_number, VEM_UC* message, VEM_UC* connect_string,
                         const VEM_UC* code_page);

  // ---- Remote objects ----
  // What ZopIoCtlU has set for their trace.
  SharedValue<u32> object_trace_option;
  // Makes one for the partner; a result above 0 is a failure. The interface and the id may be null;
  // the message has room for 512 units and a terminator.
  i32 (*create_object)(ZOP_HANDLE handle, const VEM_UC* class_name, const VEM_UC* interface_name,
                       const Uuid* id, VEM_UC* message, void** object, u32* type);
  // Serves a whole call of SYSTEM_INVOKE.
  ZOP_RC (*invoke_method)(ZOP_HANDLE handle);

  // ---- Domains ----
  // 0 with the fingerprint, and the name completed.
  i32 (*domain_fingerprint)(VEM_UC* domain, u32 domain_units, VEM_UC* text, u32 text_units);
};

inline constinit ZopServiceHooks zop_service_hooks = {};

// Defined by the services. The first runs under the library's lock and only stores pointers.
void zop_attach_services();
void zop_detach_services();

inline void zop_set_ioctl_hook(ZopIoCtlHook hook) { zop_service_hooks.front_end_control = hook; }
