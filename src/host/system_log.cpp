#include "host/system_log.h"

#include <algorithm>
#include <iterator>
#include <string_view>

#include "base/continuous_local_time.h"
#include "platform/platform.h"
#include "text/formatted_text.h"

namespace {

constexpr std::size_t kModuleName = 8;
thread_local constinit VEM_UC module_name[kModuleName + 1] = {};

void skip(std::u16string_view prefix, std::u16string_view* text) {
  if (text->starts_with(prefix)) text->remove_prefix(prefix.size());
}

}  // namespace

void RslgTimeStamp(VEM_UC* stamp) {
  const std::time_t now = platform::wall_clock_seconds();
  std::tm local = {};
  localtime_r_cont(&now, &local);
  VEM_UC digits[17];
  snprintfTruncU16(digits, std::size(digits), u"%04d%02d%02d%02d%02d%02d00", local.tm_year + 1900,
                   local.tm_mon + 1, local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec);
  std::copy_n(digits, 16, stamp);
}

const VEM_UC* RslgModuleName(const VEM_UC* identification) {
  std::u16string_view name(identification);
  for (const VEM_UC* prefix : {u"@(#)", u" ", u"$Id:", u" "}) skip(prefix, &name);
  if (name.starts_with(u'/')) name.remove_prefix(name.rfind(u'/') + 1);
  const std::size_t length = std::min(name.find_first_of(u". #\t"), name.size());
  if (length >= kModuleName) return name.data();
  std::fill_n(module_name, kModuleName, u' ');
  name.copy(module_name, length);
  return module_name;
}
