#include "api/protection_wish.h"

#include "base/protection_keywords.h"
#include "security/protection_quality.h"
#include "text/system_names.h"

namespace {

constexpr std::size_t kLongestName = std::extent_v<decltype(ZopOpenOptions::qap_lib)> - 1;

constexpr struct Name {
  const VEM_UC* keyword;
  TextView ProtectionWish::*text;
} kNames[] = {{u"QAP_PARTNERNAME", &ProtectionWish::partner_name},
              {u"QAP_MYNAME", &ProtectionWish::own_name},
              {u"QAP_LIB", &ProtectionWish::library}};

// Some places keep the quotes around a name that holds blanks.
TextView trimmed(TextView text) {
  text = without_leading_blanks(without_trailing_blanks(text));
  return text.size() > 1 && text.ends_with(u'"') ? without_quotes(text) : text;
}

}  // namespace

i32 quality_in(TextView text) {
  text = trimmed(text);
  return text.empty() ? 0 : short_number_in(text, 1);
}

bool add_wish(ProtectionWish& section, const ProtectionWish& asked, bool serves) {
  if (!asked.is_asked_for) return true;
  if (!section.is_asked_for) {
    return fail_with(u"QAP_MODE=1 not available: this destination is not a protected one");
  }
  for (const auto& [keyword, text] : kNames) {
    const TextView own = trimmed(section.*text), other = trimmed(asked.*text);
    if (own.empty()) {
      section.*text = other;
    } else if (text != &ProtectionWish::library && !other.empty() && own != other) {
      return fail_with(u"%s is not that of this destination", keyword);
    }
  }
  section.quality = stronger_qop(qop_or_usual(section.quality), asked.quality, serves);
  return true;
}

bool complete_wish(ProtectionWish& wish, const MissingNames& missing, bool serves) {
  if (!wish.is_asked_for) return true;
  for (const auto& [keyword, text] : kNames) wish.*text = trimmed(wish.*text);
  if (wish.library.empty()) wish.library = text_or_empty(environment_text(u"QAP_LIB"));
  if (wish.library.empty() && serves) {
    wish.library = text_or_empty(environment_text(u"qap_gssapi_lib"));
  }
  wish.quality = qop_or_usual(wish.quality);
  if (wish.quality < 0 || wish.quality > 9) {
    return fail_with(u"QAP_QOP value invalid. Valid are only single digits");
  }
  if (missing.library && wish.library.empty()) {
    return fail_with(u"%s%s", missing.library, missing.hint);
  }
  if (missing.partner_name && wish.partner_name.empty()) {
    return fail_with(u"%s%s", missing.partner_name, missing.hint);
  }
  for (const auto& [keyword, text] : kNames) {
    if ((wish.*text).size() > kLongestName) return refuse_long_name(keyword);
  }
  return true;
}

bool asks_for_protection(TextView argument) {
  if (argument.find(u'=') != argument.npos && protection_in_line(argument)) return true;
  argument.remove_prefix(std::min(argument.find_first_not_of(kUnseen), argument.size()));
  const TextView word = argument.substr(0, argument.find_first_of(kUnseen));
  const TextView option = word.substr(0, 2), value = word.substr(option.size());
  if (option == u"-S") return value.empty() || value.substr(1, 1) == u":";
  if (option == u"-Q") return value.empty() || isdigitU16(value[0]);
  return option == u"-L" && (value.empty() || value.find(u".so") != value.npos);
}

// Also in "-t -Llib.so" with a blank that is none, which would be one option.
bool hides_protection(TextView text) {
  for (std::size_t at = 0; at < text.size(); ++at) {
    const TextView marks = at == 0 ? kUnseen : kInvisible;
    if (marks.find(text[at]) != marks.npos && asks_for_protection(text.substr(at))) return true;
  }
  return false;
}
