// security_errors.h
// A failure is told three ways: as a code, in its session's error record, and in the thread's error
// record (trace/error_record.h), which the rest of the library shows and sends to partners.
#pragma once

#include <source_location>

#include "security/security_records.h"
#include "security/security_trace.h"

// ---- For callers of the layer ------------------------------------------------------------------
// "QAPERR_GSSAPI". The name of an unknown code is good until the thread's next call.
const char* QapErrName(i32 code);
const char* QapErrText(i32 code);  // null for 0 and for an unknown code

// Makes the thread's error record tell of the code, unless it already does.
void QapErrSet(i32 code);

template <class Char>
struct QapErrorInfo {
  const Char* name;
  const Char* function;
  const Char* module;
  const Char* text;
  const Char* description;
  const Char* gss_call;
  const Char* major_text;
  const Char* minor_text;
  const Char* argument;
  u32 line;
  i32 code;
};
using QAP_ERROR_INFO = QapErrorInfo<char>;

// The last error of a session (null: the default one); QAPERR_NOT_AVAIL unless it has that code.
// The texts are good until the session's next error.
i32 QapErrorInformation(QAP_HDL* session, i32 code, QAP_ERROR_INFO* info);

// What the GSS-API library said of the major (number 0) or minor (1) status of the session's last
// error, cut to the buffer. False when there is no such text.
bool QapGetErrorText(QAP_HDL* session, i32 number, char* buffer, u32 size);

// ---- Inside the layer, under its lock ----------------------------------------------------------
enum QapErrFlags : u32 {
  QAP_ERR_TRACE = 1,   // into the trace
  QAP_ERR_THREAD = 8,  // into the thread's error record
  QAP_ERR_LOG = 16,    // and from there into the system log
};

// Captures an error. Of those in one call, the first is the one that session and thread keep.
// Session, adapter and texts may be null; function, gss_call and module must be constants.
void QapPErrFunc(QAP_HDL* session, const QapAdapter* adapter, i32 code, const char* function,
                 const char* gss_call, GssStatus status, const char* description,
                 const QapArgument& argument, const char* module, u32 line, u32 flags);

// The same as sessions and names need it. Both answer the code.
i32 capture_gss_error(QAP_HDL* session, i32 code, const char* function, const char* gss_call,
                      GssStatus status, const char* description, const QapArgument& argument = {},
                      u32 flags = QAP_ERR_TRACE | QAP_ERR_THREAD,
                      std::source_location where = std::source_location::current());
inline i32 capture_error(QAP_HDL* session, i32 code, const char* function, const char* description,
                         const QapArgument& argument = {},
                         std::source_location where = std::source_location::current()) {
  return capture_gss_error(session, code, function, nullptr, {}, description, argument,
                           QAP_ERR_TRACE | QAP_ERR_THREAD, where);
}

// Traces an allocation that failed, and answers QAPERR_NO_RESOURCE.
i32 no_memory(std::size_t size, std::source_location where = std::source_location::current());

// The thread's error record, with this layer as its component. No text may be null.
void set_thread_error(i32 code, const char* text, const char* detail, const char* system_call,
                      const char* module, u32 line, bool log = false);
bool thread_error_is(i32 code);
