// call_trace.h
// What the functions of the interface write into the thread's trace: a head, a line for each
// argument, and at their end the result. Callers ask zop_is_trace_on first, except for
// zop_trace_return. Every pointer may be null. Passwords are never written.
#pragma once

#include "core/open_records.h"
#include "core/trace_files.h"
#include "zop/open_options.h"
#include "zop/structures.h"

// ---- The end of every function -----------------------------------------------------------------
constexpr i32 kAskIfTraced = -1;

namespace call_trace {
ZOP_RC write_result(ZOP_HANDLE handle, const VEM_UC* function, ZOP_RC code, const u32* normal_codes,
                    i32 traced);
}

// Answers the code. ZOP_OK and the normal codes (null, or a list that ends with 0) are only traced,
// if traced is 1 or kAskIfTraced finds so. Any other goes into the error file.
inline ZOP_RC zop_trace_return(ZOP_HANDLE handle, const VEM_UC* function, ZOP_RC code,
                               const u32* normal_codes, i32 traced) {
  if (code == ZOP_OK && (traced == kAskIfTraced ? !zop_is_trace_on(handle) : traced == 0)) {
    return code;
  }
  return call_trace::write_result(handle, function, code, normal_codes, traced);
}

// ---- Connections -------------------------------------------------------------------------------
void zop_trc_open(const ZOP_OPTIONS* options);
void zop_trc_connect(const VEM_UC* system_name, const VEM_UC* message_server, const VEM_UC* group,
                     const VEM_UC* client, const VEM_UC* user, const VEM_UC* language, i32 trace,
                     const VEM_UC* application_server, i32 system_number);
// Afterwards; handle 0: it has failed.
void zop_trc_register_program(const ZopRegistration& registration, ZOP_HANDLE handle);
void zop_trc_accept(const VEM_UC* const* argv);
void zop_trc_accept_ext(const VEM_UC* command_line);

void zop_trc_cancel(ZOP_HANDLE handle, i32 type);
void zop_trc_close(ZOP_HANDLE handle);
void zop_trc_abort(ZOP_HANDLE handle, const VEM_UC* text);
// The same two when the library does it.
void zop_trc_close_int(ZOP_HANDLE handle, const VEM_UC* file, i32 line);
void zop_trc_abort_int(ZOP_HANDLE handle, const VEM_UC* text, const VEM_UC* file, i32 line);
void zop_trc_abort_done(i32 traced);  // only with 1

// ---- Calls -------------------------------------------------------------------------------------
void zop_trc_call(ZOP_HANDLE handle, const VEM_UC* function, const ZOP_PARAMETER* parameters,
                  const ZOP_TABLE* tables);
void zop_trc_call_ex(ZOP_HANDLE handle, const VEM_UC* function, const ZOP_PARAMETER* parameters,
                     const ZOP_PARAMETER* changing, const ZOP_TABLE* tables);
void zop_trc_indirect_call(ZOP_HANDLE handle, const VEM_UC* function,
                           const ZOP_PARAMETER* parameters, const ZOP_TABLE* tables,
                           const VEM_UC* tid);
void zop_trc_receive(ZOP_HANDLE handle, const ZOP_PARAMETER* parameters, const ZOP_TABLE* tables,
                     const VEM_UC* const* exception);
void zop_trc_receive_ex(ZOP_HANDLE handle, const ZOP_PARAMETER* parameters,
                        const ZOP_PARAMETER* changing, const ZOP_TABLE* tables,
                        const VEM_UC* const* exception);
void zop_trc_get_name(ZOP_HANDLE handle, const VEM_UC* function);
void zop_trc_get_data(ZOP_HANDLE handle, const ZOP_PARAMETER* parameters, const ZOP_TABLE* tables);
void zop_trc_send_data(ZOP_HANDLE handle, const ZOP_PARAMETER* parameters, const ZOP_TABLE* tables);
void zop_trc_raise(ZOP_HANDLE handle, const VEM_UC* exception);

// ---- Structures --------------------------------------------------------------------------------
void zop_trc_install_structure(const VEM_UC* name, const ZOP_TYPE_ELEMENT* elements, u32 entries);
void zop_trc_install_structure(const VEM_UC* name, const ZOP_TYPE_ELEMENT2* elements, u32 entries);
void zop_trc_install_unicode_structure(const VEM_UC* name, const ZOP_UNICODE_TYPE_ELEMENT* elements,
                                       u32 entries);
void zop_trc_install_structure_done(const VEM_UC* name, bool is_new, ZOP_TYPEHANDLE type);
