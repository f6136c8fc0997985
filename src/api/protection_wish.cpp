#include "api/protection_wish.h"

#include "base/protection_keywords.h"
#include "core/open_records.h"
#include "text/system_names.h"

namespace {

constexpr TextView kUsualQuality = u"8";  // as the secure layer is set
constexpr std::size_t kLongestName = std::extent_v<decltype(ZopOpenOptions::qap_lib)> - 1;

constexpr struct Part {
  const VEM_UC* keyword;
  TextView ProtectionWish::*text;
} kParts[] = {{u"QAP_PARTNERNAME", &ProtectionWish::partner_name},
              {u"QAP_MYNAME", &ProtectionWish::own_name},
              {u"QAP_LIB", &ProtectionWish::library},
              {u"QAP_QOP", &ProtectionWish::quality}};

// Some places keep the quotes around a name that holds blanks.
TextView trimmed(TextView text) {
  text = without_leading_blanks(without_trailing_blanks(text));
  return text.size() > 1 && text.ends_with(u'"') ? without_quotes(text) : text;
}

// Callers rely on: 0 leaves the quality open.
TextView said(TextView text) {
  text = trimmed(text);
  return text == u"0" ? TextView() : text;
}

TextView quality_of_environment() {
  const TextView text = said(text_or_empty(environment_text(u"QAP_QOP")));
  return text == u"1" || text == u"2" || text == u"3" ? text : kUsualQuality;
}

}  // namespace

bool add_wish(ProtectionWish& wish, const ProtectionWish& other) {
  const TextView mode = trimmed(other.mode);
  if (!mode.empty() && mode != u"0" && mode != u"1") {
    return fail_with(u"QAP_MODE value invalid. Valid are only 1 and 0");
  }
  if (!wish.mode.empty() && !mode.empty() && wish.mode != mode) {
    return asks_for_protection(wish)
               ? fail_with(u"QAP_MODE=1 not available: this destination is not a protected one")
               : fail_with(u"QAP_MODE=0 not available: this destination is a protected one");
  }
  if (wish.mode.empty()) wish.mode = mode;
  for (const auto& [keyword, text] : kParts) {
    const TextView first = said(wish.*text), second = said(other.*text);
    if (asks_for_protection(wish) && !first.empty() && !second.empty() && first != second) {
      return fail_with(u"%s is asked for with two different values", keyword);
    }
    wish.*text = first.empty() ? second : first;
  }
  return true;
}

bool complete_wish(ProtectionWish& wish, const MissingNames& missing) {
  if (!asks_for_protection(wish)) return true;
  if (wish.library.empty()) wish.library = text_or_empty(environment_text(u"QAP_LIB"));
  const bool serves = missing.library != nullptr && missing.partner_name == nullptr;
  if (wish.library.empty() && serves) {
    wish.library = text_or_empty(environment_text(u"qap_gssapi_lib"));
  }
  if (wish.quality.empty()) wish.quality = quality_of_environment();
  if (quality_in(wish.quality) < 0) return fail_with(kWrongQuality);
  if (missing.library && wish.library.empty()) return fail_with(u"%s", missing.library);
  if (missing.partner_name && wish.partner_name.empty()) {
    return fail_with(u"%s", missing.partner_name);
  }
  for (const auto& [keyword, text] : kParts) {
    if ((wish.*text).size() > kLongestName) return refuse_long_name(keyword);
  }
  return true;
}

bool begins_protection(TextView argument) {
  const TextView start = behind_unseen(argument).substr(0, 2);
  return start == u"-S" || start == u"-Q" || start == u"-L" || names_protection(argument);
}

// Also in "-t -Llib" with a blank that is none, which would be one option.
bool hides_protection(TextView argument) {
  for (std::size_t at = 0; at < argument.size(); ++at) {
    const TextView marks = at == 0 ? kUnseen : kInvisible;
    if (marks.find(argument[at]) != marks.npos && begins_protection(argument.substr(at))) {
      return true;
    }
  }
  return false;
}
