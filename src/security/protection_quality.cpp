#include "security/protection_quality.h"

#include <algorithm>
#include <tuple>

#include "security/security_settings.h"
#include "text/digits.h"
#include "text/system_names.h"

namespace {

i32 level_of(i32 request, bool serves) {
  // clang-format off
  switch (request) {
    case QAP_QOP_MIN_DEFAULT: return expected_limits(serves).min;
    case QAP_QOP_DEFAULT:     return expected_limits(serves).use;
    case QAP_QOP_MAX_DEFAULT: return expected_limits(serves).max;
    default:                  return request;
  }
  // clang-format on
}

}  // namespace

i32 usual_qop() {
  const VEM_UC* const given = environment_text(u"QAP_QOP");
  const i32 level = given != nullptr ? leading_number(given) : 0;
  return is_level(level) ? level : QAP_QOP_DEFAULT;
}

i32 qop_or_usual(i32 request) {
  return request == QAP_QOP_NONE || request == QAP_QOP_DEFAULT ? usual_qop() : request;
}

i32 stronger_qop(i32 a, i32 b, bool serves) {
  // Of two that come to the same, the level itself is sure, and a server takes no less than it.
  const auto strength = [=](i32 request) {
    return std::tuple(static_cast<u32>(level_of(request, serves)), is_level(request), request);
  };
  return std::max(a, b, [&](i32 x, i32 y) { return strength(x) < strength(y); });
}
