#include "security/call_frame.h"

#include <algorithm>

#include "text/formatted_text.h"

namespace {

void trace_argument(const QapArgument& argument) {
  constexpr const char* kDirections[] = {"    ", " in:", "out:"};
  const char* const direction = kDirections[argument.direction];
  switch (argument.kind) {
    case QapArgument::kPointer:
      return QapTrace(1, "    %s &%s = %p\n", direction, argument.name, argument.value);
    case QapArgument::kNumber: {
      char number[64];
      snprintfTrunc(number, sizeof number, argument.number_format(),
                    static_cast<u32>(argument.length));
      return QapTrace(1, "    %s %s = %s\n", direction, argument.name, number);
    }
    case QapArgument::kText:
      if (argument.value == nullptr) return;
      return QapTrace(1, "    %s %s = \"%.*s\"\n", direction, argument.name,
                      static_cast<i32>(argument.as_text().size()), argument.as_text().data());
    case QapArgument::kBytes:
      return QapPHexDump(argument.name, argument.value, argument.length,
                         trace::is_on(4) ? argument.length : 1024);
    case QapArgument::kUserData:
      return QapPHexDump(argument.name, argument.value, argument.length, 0);
    case QapArgument::kNone:
      return;
  }
}

}  // namespace

void QapTraceReturn(QAP_HDL* session, const char* function, i32 code,
                    std::initializer_list<QapArgument> arguments) {
  const bool failed = code != QAP_OK;
  const auto is_shown = [&](const QapArgument& argument) {
    return argument.kind != QapArgument::kNone &&
           !(failed && argument.direction == QapArgument::kOut);
  };
  const bool is_new_error = failed && !thread_error_is(code);
  if (is_new_error) {
    const QapArgument* const first = std::ranges::find_if(arguments, is_shown);
    QapPErrFunc(session, qap.adapter, code, function, nullptr, {}, nullptr,
                first != arguments.end() ? *first : QapArgument{}, "qapxx", 0, QAP_ERR_THREAD);
  }
  if (!trace::is_on(failed ? 1 : 2)) return;
  const trace::LineBracket keeps_lines_together(1);
  QapTrace(1, "%s%s()==%s\n", is_new_error ? "<<- ERROR: " : "<<- ", function, QapErrName(code));
  for (const QapArgument& argument : arguments) {
    if (is_shown(argument)) trace_argument(argument);
  }
}

QapCall::QapCall(const char* function, QAP_HDL* session, Takes takes, Needs needs)
    : function_(function) {
  if (needs != kNothing && !qap.initialised) {
    refusal_ = QAPERR_INIT_FIRST;
    return;
  }
  if (needs == kActive && !qap.active) {
    refusal_ = QAPERR_NO_SEC;
    return;
  }
  if (takes == kNoSession) return;
  if (takes == kSessionOrDefault && session == nullptr) {
    session = default_session();
    if (session == nullptr) return;
  }
  if (!is_session(session)) {
    refusal_ = finish(QAPERR_BAD_QAP_HDL);
    return;
  }
  session_ = session;
  session->error_captured = false;
  session->last_status = {};
  if (session->start_number != qap_start_number) refusal_ = finish(QAPERR_NO_SEC);
}
