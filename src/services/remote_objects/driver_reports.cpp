#include "services/remote_objects/driver_reports.h"

#include <cstdarg>

#include "core/cut_text.h"
#include "core/trace_files.h"
#include "text/text_case.h"

namespace {

using Message = CutText<1023>;

constexpr TextView kPasswordKey = u"passwd=";

struct ShortName {
  explicit ShortName(const VEM_UC* source) { set_text(text, remObjSourceName(source)); }
  VEM_UC text[9];
};

std::size_t find_password(TextView text) {
  for (std::size_t at = 0; at + kPasswordKey.size() <= text.size(); ++at) {
    if (strncasecmpU16(&text[at], kPasswordKey.data(), kPasswordKey.size()) == 0) return at;
  }
  return text.npos;
}

// A value ends at the next blank that is not within its quotes.
TextView behind_value(TextView text) {
  const std::size_t from = text.starts_with(u'"') ? text.find(u'"', 1) : 0;
  return text.substr(std::min(text.find(u' ', from), text.size()));
}

// Cut to its room, which is twice that of a message.
template <std::size_t N>
void mask_passwords(TextView text, VEM_UC (&masked)[N]) {
  std::size_t length = 0;
  const auto append = [&](TextView part) { length += part.copy(masked + length, N - 1 - length); };
  for (std::size_t at; (at = find_password(text)) != text.npos;) {
    append(text.substr(0, at));
    append(u" PASSWD=**** ");
    text = behind_value(text.substr(at + kPasswordKey.size()));
  }
  append(text);
  masked[length] = 0;
}

}  // namespace

void remObjDrvError(const VEM_UC* key, const VEM_UC* source, i32 line, const VEM_UC* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const Message message(text_or_empty(format).data(), arguments);
  va_end(arguments);
  zop_error_printf(0, u"**** %.8s:%-4d %s [%s]\n", ShortName(source).text, line, message.c_str(),
                   text_or_empty(key).data());
  zop_close_error_file();
}

void remObjDrvTrace(const VEM_UC* source, i32 line, const VEM_UC* format, ...) {
  if (!zop_traces_all()) return;
  va_list arguments;
  va_start(arguments, format);
  const Message message(text_or_empty(format).data(), arguments);
  va_end(arguments);
  VEM_UC masked[2048];
  mask_passwords(message.view(), masked);
  zop_trace_printf(u">>>> %.8s:%-4d %s\n", ShortName(source).text, line, masked);
}

void remObjDrvSetTrace(i32 level) { zop_set_trace(0, level); }

TextView remObjSourceName(const VEM_UC* source) {
  TextView path = text_or_empty(source);
  const std::size_t id = path.find(u"$Id:");
  if (id == path.npos) return path.substr(path.find_last_of(u"/\\") + 1);
  path = path.substr(0, path.find(u'#', id));
  return path.substr(path.rfind(u'/') + 1);
}
