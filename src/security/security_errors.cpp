#include "security/security_errors.h"

#include <algorithm>
#include <new>
#include <string_view>

#include "security/call_frame.h"
#include "text/formatted_text.h"
#include "text/record_texts.h"
#include "trace/error_record.h"

namespace {

constexpr char kTraceModule[] = "qapxxall";
constexpr VEM_UC kComponent[] = u"QAP (secure network layer)";
constexpr i32 kComponentVersion = 5;
constexpr char kErrorPrefix[] = "*** ERROR => ";

struct CodeRow {
  i32 code;
  const char* name;
  const char* text;
};

#define CODE(name, text) {name, #name, text}
constexpr CodeRow kCodes[] = {
    {QAP_OK, "VEM_O_K", nullptr},
    CODE(QAPERR_INIT, "Resource problem or gssapi library invalid/missing"),
    CODE(QAPERR_NO_SEC, "BUG: QAP not active -- the app mustn't call this routine"),
    CODE(QAPERR_NO_RESOURCE, "Resource shortage -- memory allocation failed"),
    CODE(QAPERR_GSSAPI, "An operation failed at the GSS-API level"),
    CODE(QAPERR_QOP_UNAVAIL, "Installed product lacks requested protection level"),
    CODE(QAPERR_AUTH_FAILED, "Authentication failure, no peer name available"),
    CODE(QAPERR_FUNC_ARGS, "(bug) Invalid arguments supplied for QAP-API call"),
    CODE(QAPERR_NI, "NI layer returned an error"),
    CODE(QAPERR_INTERNAL, "(bug) QAP-layer is confused."),
    CODE(QAPERR_DEAD, "The referenced session has already been shut down"),
    CODE(QAPERR_INVALID_FRAME, "A received frame is invalid/truncated or is no QAP-frame"),
    CODE(QAPERR_CONTEXT_EXPIRED, "The security context of the current session has expired"),
    CODE(QAPERR_TRY_LATER, "(bug) information not yet available -- must be handled gracefully"),
    CODE(QAPERR_NOT_AVAIL, "(bug) The requested service/info is not available"),
    CODE(QAPERR_WRONG_FRAME, "(bug) Received frame(-type) unexpected for current state"),
    CODE(QAPERR_NAME_TOO_LONG, "Name exceeds the size of the internal static buffer"),
    CODE(QAPERR_INVALID_NAME, "The supplied name looks invalid (syntax error?)"),
    CODE(QAPERR_INVALID_NAMETYPE, "Nametype prefix is not recognized or missing"),
    CODE(QAPERR_SESSION_ACTIVE, "(bug) Invalid operation for an active session was requested"),
    CODE(QAPERR_MISSING_FEATURE, "Established context lacks requested data protection services"),
    CODE(QAPERR_BUFFER_TOO_SMALL, "(bug) The requested information exceeds the buffer size"),
    CODE(QAPERR_INIT_FIRST, "(bug) QapInit() has to be called first!"),
    CODE(QAPERR_WRONG_TRANSPORT, "(bug) A session handle is used with inappropriate API calls"),
    CODE(QAPERR_BAD_QAP_HDL, "(bug) Bad/invalid session handle passed to QAP-call"),
    CODE(QAPERR_SHLIBS_UNSUP, "Runtime loading of shared libs not avail on this platform"),
    CODE(QAPERR_INSECURE, "A message with insufficient data protection was received"),
    CODE(QAPERR_OVERSECURE, "A message with excessive data protection was received"),
    CODE(QAPERR_SHUTDOWN_MSG, "Peer has terminated the session and sent a notification"),
    CODE(QAPERR_SHUTDOWN, "Peer has terminated the session"),
    CODE(QAPERR_REFRESH_WRONG_CRED, "The new security context authenticated a different user"),
    CODE(QAPERR_UNKNOWN_PARAM, "(bug) The specified parameter type is unknown/undefined"),
    CODE(QAPERR_PARAM_DENIED, "(bug) A parameter can't be set/changed in current state"),
    CODE(QAPERR_BAD_QOP_VALUE, "(bug) An invalid QOP value was requested"),
    CODE(QAPERR_BAD_NT_PREFIX, "The nametype prefix is garbled or missing in name"),
    CODE(QAPERR_BAD_MECH_PREFIX, "The mechanism prefix is garbled or missing in name"),
    CODE(QAPERR_PLAUSI, "Releasing a gssapi object failed.  (bug in QAP or GSSAPI)"),
    CODE(QAPERR_UNKNOWN_MECH, "The mechanism within the name is not known/available"),
    CODE(QAPERR_STRANGE_GSSAPI, "(bug) The GSS-API mechanism exercises unexpected behaviour"),
    CODE(QAPERR_WRONG_TARGET, "The target's name differs from the name that you provided"),
    CODE(QAPERR_AUTH_MISMATCH, "Authenticated user differs from expected peer (ACLentry)"),
    CODE(QAPERR_EXPNAME_UNSUPP, "The loaded gssapi library doesn't support exported names"),
    CODE(QAPERR_UNICODE_MISSING,
         "This function is not implementted for the VEM UNICODE environment"),
    CODE(QAPERR_UNICODE_CONVERSION,
         "A printable string could not be converted from UNICODE to 8-bit chars"),
    CODE(QAPERR_THREAD_MALFUNCT, "The QAP Mutex could not be initialized"),
};
#undef CODE

const CodeRow* row_of(i32 code) {
  const CodeRow* const row = std::ranges::find(kCodes, code, &CodeRow::code);
  return row != std::end(kCodes) ? row : nullptr;
}

// The part of a major status that says most.
OM_uint32 telling_part(OM_uint32 major) {
  const OM_uint32 routine_error = major & GSS_C_ROUTINE_ERROR_BITS;
  if (routine_error == 0) return major;
  if (routine_error == GSS_S_FAILURE) {
    if (major & GSS_C_CALLING_ERROR_BITS) return major & GSS_C_CALLING_ERROR_BITS;
    if (major & GSS_C_SUPPLEMENTARY_BITS) return major & GSS_C_SUPPLEMENTARY_BITS;
  }
  return routine_error;
}

// Writes the library's words for one status into the record.
void display_status(const QapAdapter& adapter, gss_status_type_t kind, OM_uint32 status,
                    QapErrRec* record) REQUIRES(qap_lock) {
  const bool major = kind == GSS_C_GSS_CODE;
  const char* const which = major ? "maj" : "min";
  char* const text = major ? record->major_text : record->minor_text;
  OM_uint32 place_in_series = 0;
  gss_buffer_desc words = {};
  if (!gss(adapter)
           .display_status(status, kind, adapter.mechanism, &place_in_series, &words)
           .complete()) {
    QAP_TRACE(1, "%s%s: gss_display_status(%s,%s_stat=0x%08lx) failed%s\n", kErrorPrefix,
              "QapPErrFunc", adapter.short_name, which, status, major ? "!" : "");
    record->display_failed = true;
  }
  if (words.length == 0 || words.value == nullptr) {
    snprintfTrunc(text, QapErrRec::kStatusTextSize, "GSS-API(%s): Unknown Code 0x%08lx", which,
                  status);
  } else {
    snprintfTrunc(text, QapErrRec::kStatusTextSize, "GSS-API(%s): %.*s", which,
                  static_cast<i32>(std::min<std::size_t>(words.length, 300)),
                  static_cast<const char*>(words.value));
  }
  if (words.value == nullptr) return;
  if (const GssStatus released = gss(adapter).release_buffer(&words); !released.complete()) {
    // Without the adapter: asking for the words of this failure would bring another buffer.
    QapPErrFunc(nullptr, nullptr, QAPERR_PLAUSI, "QapPErrFunc", "gss_release_buffer", released,
                "Cleanup: trying to release buffer failed", {}, kTraceModule, __LINE__,
                QAP_ERR_TRACE);
  }
}

void describe_argument(const QapArgument& argument, QapErrRec* record) {
  char value[261];
  switch (argument.kind) {
    case QapArgument::kText:
      if (argument.value == nullptr) return;
      copy_cut(value, argument.as_text());
      break;
    case QapArgument::kPointer:
      snprintfTrunc(value, sizeof value, "address = %p", argument.value);
      break;
    case QapArgument::kNumber:
      snprintfTrunc(value, sizeof value, argument.number_format(),
                    static_cast<u32>(argument.length));
      break;
    default:
      return;
  }
  snprintfTrunc(record->argument, sizeof record->argument, "%.100s=\"%s\"",
                argument.name != nullptr ? argument.name : "arg", value);
}

void trace_error(const QapErrRec& error, const QapArgument& argument) {
  if (!trace::is_on(1)) return;
  const trace::LineBracket keeps_lines_together(1);
  QapTrace(1, "%s%s()==%s  [%.15s %u]\n", kErrorPrefix, error.function, QapErrName(error.code),
           error.module, error.line);
  for (const char* const text : {error.major_text, error.minor_text}) {
    if (*text != 0) QapTrace(1, "      %s\n", text);
  }
  if (argument.kind == QapArgument::kBytes) {
    const std::size_t limit = trace::is_on(3) ? argument.length : trace::is_on(2) ? 1024 : 256;
    QapPHexDump(error.description, argument.value, argument.length, limit);
  } else if (argument.kind == QapArgument::kUserData) {
    QapPHexDump(error.description, argument.value, argument.length, 0);
  } else {
    for (const char* const text : {error.description, error.argument}) {
      if (*text != 0) QapTrace(1, "    %s\n", text);
    }
  }
}

// The three things that say most of an error, in one line.
void tell_thread(const QapErrRec& error, bool log) {
  const bool has_major = *error.major_text != 0;
  const bool has_minor = *error.minor_text != 0;
  const char* const what = has_major ? error.major_text : QapErrName(error.code);
  const char* why = has_minor ? error.minor_text : error.description;
  if (*why == 0 && !has_major) why = or_empty(QapErrText(error.code));
  const char* subject = error.argument;
  if (*subject == 0 && has_major && has_minor) subject = error.description;

  char text[256];
  snprintfTrunc(text, sizeof text, "%.60s: %.70s%s%.120s", what, why,
                *why != 0 && *subject != 0 ? ": " : "", subject);
  set_thread_error(error.code, text, error.function, error.gss_call, error.module, error.line, log);
}

}  // namespace

const char* QapErrName(i32 code) {
  if (const CodeRow* const row = row_of(code)) return row->name;
  thread_local char name[64];
  snprintfTrunc(name, sizeof name, "Unknown errorcode %d", code);
  return name;
}

const char* QapErrText(i32 code) {
  const CodeRow* const row = row_of(code);
  return row != nullptr ? row->text : nullptr;
}

void QapErrSet(i32 code) {
  if (thread_error_is(code)) return;
  set_thread_error(code, QapErrName(code), or_empty(QapErrText(code)), "", "", 0);
}

i32 QapErrorInformation(QAP_HDL* session, i32 code, QAP_ERROR_INFO* info) {
  QAP_TRACE(3, "->> %s(qap_hdl=%p, rc=%d, &error_info=%p)\n", __func__, session, code, info);
  if (info == nullptr) return QAPERR_FUNC_ARGS;
  *info = {};
  const QapCall call(__func__, nullptr, QapCall::kNoSession);
  if (call.refusal() != QAP_OK) return call.refusal();
  if (session == nullptr) session = default_session();
  if (!is_session(session)) return QAPERR_BAD_QAP_HDL;
  const QapErrRec* const error = session->error.get();
  if (error == nullptr || error->code != code) return QAPERR_NOT_AVAIL;
  *info = {.name = QapErrName(code),
           .function = error->function,
           .module = error->module,
           .text = or_empty(QapErrText(code)),
           .description = error->description,
           .gss_call = error->gss_call,
           .major_text = error->major_text,
           .minor_text = error->minor_text,
           .argument = error->argument,
           .line = error->line,
           .code = code};
  return QAP_OK;
}

bool QapGetErrorText(QAP_HDL* session, i32 number, char* buffer, u32 size) {
  QAP_TRACE(3, "%s(qap_hdl=%p, number=%d, buffer=%p, buffer_len=%u)\n", __func__, session, number,
            buffer, size);
  const QapCall call(__func__, nullptr, QapCall::kNoSession);
  if (call.refusal() != QAP_OK || buffer == nullptr || size == 0) return false;
  if (!is_session(session) || !session->error || number < 0 || number > 1) return false;
  const char* const text = number == 0 ? session->error->major_text : session->error->minor_text;
  if (*text == 0) return false;
  copy_cut({buffer, size}, text);
  return true;
}

void QapPErrFunc(QAP_HDL* session, const QapAdapter* adapter, i32 code, const char* function,
                 const char* gss_call, GssStatus status, const char* description,
                 const QapArgument& argument, const char* module, u32 line, u32 flags)
    REQUIRES(qap_lock) {
  QapErrRec error = {.function = or_empty(function),
                     .module = or_empty(module),
                     .gss_call = or_empty(gss_call),
                     .status = status,
                     .line = line,
                     .code = code};
  copy_cut(error.description, or_empty(description));
  describe_argument(argument, &error);
  if (adapter != nullptr && status.major != 0) {
    display_status(*adapter, GSS_C_GSS_CODE, telling_part(status.major), &error);
  }
  if (adapter != nullptr && status.minor != 0) {
    display_status(*adapter, GSS_C_MECH_CODE, status.minor, &error);
  }
  if (flags & QAP_ERR_TRACE) trace_error(error, argument);

  if (is_session(session) && std::exchange(session->error_captured, true)) return;
  if (flags & QAP_ERR_THREAD) tell_thread(error, flags & QAP_ERR_LOG);
  if (!is_session(session)) return;
  session->last_status = status;
  session->error.reset(new (std::nothrow) QapErrRec(error));
  if (!session->error) {
    no_memory(sizeof error);
    QAP_TRACE_ERROR("%s: unable to save error information\n", __func__);
  }
}

i32 capture_gss_error(QAP_HDL* session, i32 code, const char* function, const char* gss_call,
                      GssStatus status, const char* description, const QapArgument& argument,
                      u32 flags, std::source_location where) REQUIRES(qap_lock) {
  QapPErrFunc(session, qap.adapter, code, function, gss_call, status, description, argument,
              kTraceModule, where.line(), flags);
  return code;
}

i32 no_memory(std::size_t size, std::source_location where) {
  if (trace::is_on(1)) {
    QapTraceErr(kTraceModule, where.line(), "QapPXAlloc(size=%lu) failed!\n",
                static_cast<u32>(size));
  }
  return QAPERR_NO_RESOURCE;
}

void set_thread_error(i32 code, const char* text, const char* detail, const char* system_call,
                      const char* module, u32 line, bool log) {
  // Together they stay within the 500 units of a record.
  VEM_UC text16[256], detail16[80], system_call16[32], module16[16];
  ErrISetSys(kComponent, kComponentVersion, widen_cut(module16, module), static_cast<i32>(line),
             log, widen_cut(text16, text), code, widen_cut(detail16, detail),
             widen_cut(system_call16, system_call), 0, nullptr, nullptr, nullptr, nullptr);
}

bool thread_error_is(i32 code) {
  char digits[12];
  VEM_UC digits16[12];
  snprintfTrunc(digits, sizeof digits, "%d", code);
  return std::u16string_view(ErrGetFld(ERR_FLD_COMPONENT)) == kComponent &&
         std::u16string_view(ErrGetFld(ERR_FLD_RC)) == widen_cut(digits16, digits);
}
