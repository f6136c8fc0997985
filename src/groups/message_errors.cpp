#include "groups/message_errors.h"

#include <string_view>

#include "groups/attachment_state.h"
#include "groups/message_names.h"
#include "network/network_calls.h"
#include "text/formatted_text.h"
#include "trace/error_record.h"

using message_server::attachment, message_server::long_text;

namespace {

constexpr VEM_UC kModule[] = u"msxxi";
constexpr VEM_UC kComponent[] = u"MS (message handling interface, multithreaded)";

std::u16string_view recorded(ErrField field) { return ErrGetFld(field); }

template <class... A>
i32 report(i32 code, i32 line, i32 trace_level, A... arguments) {
  unchecked::ErrSet(kComponent, kMsVersion, kModule, line, long_text(code), code, nullptr,
                    arguments...);
  if (trace::is_on(trace_level)) {
    const trace::LineBracket bracket(trace_level);
    ErrTrace(DpTrcHandle);
  }
  return code;
}

}  // namespace

void MsSetErrInfo(i32 code) {
  if (code == kMsNetworkFailed && attachment.last_ni_code != 0) {
    NiErrSet(attachment.last_ni_code);
    return;
  }
  if (message_server::thread_has_better_error(kComponent, code)) return;

  VEM_UC text[ERR_MAX_LENGTH];
  VEM_UC* end = text;
  for (const VEM_UC* next = long_text(code); *next != 0; ++next) {
    const bool is_placeholder = *next == u'%';
    *end++ = is_placeholder ? u'?' : *next;
    if (is_placeholder) ++next;
  }
  *end = 0;
  ErrSet(kComponent, kMsVersion, nullptr, 0, text, code, nullptr);
}

namespace message_server {

bool thread_has_better_error(const VEM_UC* component, i32 code) {
  if (!ErrHasInfo()) return false;
  if (recorded(ERR_FLD_LOCATION) != ErrGetLocation()) return true;
  VEM_UC digits[12];
  sprintfU16(digits, u"%d", code);
  return recorded(ERR_FLD_COMPONENT) == component && recorded(ERR_FLD_RC) == digits;
}

i32 report_wrong_server(i32 trace_level) {
  return report(MSEWRONGSERVER, __LINE__, trace_level, attachment.host, attachment.service);
}

i32 report_incomplete_header(i32 length) {
  return report(MSEHEADERINCOMPLETE, __LINE__, 2, length);
}

i32 report_destroyed_message(i32 length) {
  return report(MSEMSGDESTROYED, __LINE__, 1, length, attachment.host, attachment.service);
}

i32 report_no_memory(i32 bytes) { return report(MSENOMEM, __LINE__, 1, bytes); }

i32 report_refused_login(i32 code) {
  VEM_UC text[24 + kMsTextUnits];
  snprintfTruncU16(text, std::size(text), u"mserrno received (%s)", Name(MsErrorText, code).text);
  report(kMsLoginRefused, __LINE__, 1, text);
  return code;
}

}  // namespace message_server
