#include "codepages/cache/cache_parameters.h"

#include <algorithm>

#include "codepages/converter_errors.h"
#include "codepages/host_hooks.h"
#include "text/digits.h"
#include "text/system_names.h"

namespace {

constexpr const VEM_UC* kModule = u"rscpmc";
constexpr i32 kDefaultCacheSize = 6'000'000;

std::optional<i32> number_of(const VEM_UC* text) {
  if (text == nullptr) return std::nullopt;
  return leading_number(text);
}

u32 at_least(u32 least, const VEM_UC* name) {
  return std::max<i32>(number_parameter(name).value_or(0), least);
}

}  // namespace

std::optional<i32> number_parameter(const VEM_UC* name) {
  return number_of(rscpHooks.profile_parameter(name));
}

bool switch_parameter(const VEM_UC* name) {
  const VEM_UC* const value = rscpHooks.profile_parameter(name);
  return value != nullptr && value[0] != u'0';
}

u32 find_cachesizes(u32* size, u32* cache07_size) {
  const i32 wanted = number_parameter(u"rsts/ccc/cachesize").value_or(kDefaultCacheSize);
  if (wanted < i32{kSmallestCache}) {
    return report_fault(kModule, kTolerateAll,
                        {RSCPEINTERN, 11, u"F24", u"VEMPARAM(rsts/ccc/cachesize) too small",
                         FaultText(u"cachesize&%ld&%ld&", wanted, kSmallestCache)});
  }
  *size = std::min(round_up_cache_size(wanted), kLargestImage);

  const VEM_UC* const text = rscpHooks.profile_parameter(u"rsts/ccc/cache07");
  const i32 wanted07 = text != nullptr && text[0] != 0 ? leading_number(text) : *size / 10;
  if (wanted07 < i32{kSmallestCache07}) {
    return report_fault(kModule, kTolerateAll,
                        {RSCPEINTERN, 11, u"F24", u"VEMPARAM(rsts/ccc/cache07) too small",
                         FaultText(u"cache07&%ld&?&", wanted07)});
  }
  *cache07_size = round_up_cache_size(wanted07);
  return 0;
}

u32 find_vemcode_max(u32* highest) {
  *highest = at_least(kLeastMaxVemCode, u"rscp/ccc/max_intern_code");
  return 0;
}

u32 find_uchar_max(u32* highest) {
  *highest = at_least(kMaxEnhancedCharacter, u"rscp/ccc/max_intern_uchar");
  return 0;
}

void rscprpp_read_pua_parameter(const VEM_UC* name, VEM_UC* value) {
  const VEM_UC* const given = rscpHooks.profile_parameter(name);
  if (given == nullptr) return;
  std::u16string_view digits = given;
  if (digits.size() != 4) return write_syslog(u'i', u"E16", FaultText(u"%s&length != 4&", name));
  const u32 character = take_hex_number(&digits, 4);
  if (character < 0xE000 || character > 0xF8FF)
    return write_syslog(u'i', u"E16", FaultText(u"%s&range:E000..F8FF&", name));
  *value = static_cast<VEM_UC>(character);
}

std::optional<i32> on_error_level_parameter() {
  const std::optional<i32> level = number_parameter(u"rscp/on_error");
  return level ? level : number_of(environment_text(u"RSCP_ON_ERROR"));
}

std::optional<i32> trace_level_parameter() {
  const std::optional<i32> level = number_of(environment_text(u"RSCPTRACE"));
  return level ? level : number_parameter(u"rdisp/TRACE");
}
