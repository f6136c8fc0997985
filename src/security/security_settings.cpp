#include "security/security_settings.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <new>

#include "base/profile_parameters.h"
#include "platform/process.h"
#include "security/security_trace.h"
#include "text/record_texts.h"
#include "text/system_names.h"

namespace {

constexpr char kTraceModule[] = "qapxxpar";
constexpr char kStart[] = "QapInit";
constexpr std::size_t kLongestIniValue = 254;
constexpr i32 kHighestWatermark = 21600;

constinit LibraryName library_name = {};

i32 leading_number(const char* text, i32 when_none) {
  char* end;
  const i64 number = std::strtoll(text, &end, 10);
  if (end == text) return when_none;
  return static_cast<i32>(
      std::clamp<i64>(number, std::numeric_limits<i32>::min(), std::numeric_limits<i32>::max()));
}

i32 number_from_environment(const char* variable, i32 when_none) {
  return leading_number(or_empty(platform::environment(variable)), when_none);
}

const char* level_name(i32 level) {
  constexpr const char* kNames[] = {"None", "Authentication Level", "Integrity Level",
                                    "Privacy Level"};
  return kNames[level];
}

void read_lifetimes() REQUIRES(qap_lock) {
  qap.refresh_watermark = std::clamp(number_from_environment("QAP_REF_WATERMARK", 0),
                                     kQapLowestWatermark, kHighestWatermark);
  QAP_TRACE(2, "%s(): security context refresh watermark at %s\n", kStart,
            QapLifetimeText(qap.refresh_watermark));

  const i32 wanted = number_from_environment("QAP_CTX_LIFETIME", -1);
  qap.context_lifetime = wanted < 0    ? GSS_C_INDEFINITE
                         : wanted == 0 ? 0
                                       : std::max<u32>(wanted, qap.refresh_watermark + 10);
  QAP_TRACE(2, "%s(): will ask for security context lifetime %s\n", kStart,
            wanted < 0    ? "indefinite"
            : wanted == 0 ? "mechanism default"
                          : QapLifetimeText(qap.context_lifetime));
}

QapQopLimits limits_in_environment() {
  QapQopLimits limits = {.min = QAP_QOP_INTEGRITY, .max = QAP_QOP_PRIVACY, .use = QAP_QOP_PRIVACY};
  const i32 level = usual_qop();
  if (is_level(level)) limits = {std::min(level, limits.min), limits.max, level};
  return limits;
}

// Tells show of each parameter that it has looked for.
template <class Show>
QapQopLimits limits_in(const QapParameters& parameters, QapQopLimits limits, Show show) {
  const auto read = [&](const char* key, i32 usual, i32 lowest, i32 highest) {
    const QapParameter given = parameters.QapIProfileParam(key, std::to_string(usual).c_str());
    const i32 level = std::clamp(given.value, lowest, highest);
    show(key, given, level);
    return level;
  };
  limits.max = read("data_protection/max", limits.max, QAP_QOP_OPEN, QAP_QOP_PRIVACY);
  limits.min = read("data_protection/min", limits.min, QAP_QOP_OPEN, limits.max);
  limits.use =
      read("data_protection/use", std::max(limits.use, limits.min), limits.min, limits.max);
  return limits;
}

void choose_library(const char* name, LibrarySource source) {
  copy_cut(library_name.text, name);
  library_name.source = source;
}

}  // namespace

QapParameters::QapParameters(const char* ini_file) {
  if (ini_file != nullptr) file_.emplace(text_from_system(ini_file).c_str());
}

QapParameter QapParameters::QapIProfileParam(const char* key, const char* default_text) const {
  if (default_text == nullptr) {
    QAP_TRACE_ERROR("QapIProfileParam(): p_default = (NULL) ???\n");
    default_text = "";
  }
  const std::u16string key16 = text_from_system(key);
  std::optional<std::u16string> given;
  if (file_) {
    // Callers rely on: "void" is as good as a missing key.
    const auto value = file_->value(u"qap", key16.c_str());
    if (value && *value != u"void") given = value->substr(0, kLongestIniValue);
  } else if (const VEM_UC* const value = ParamGet((u"qap/" + key16).c_str()); value && *value) {
    given = value;
  }
  QapParameter parameter = {.text = given ? system_name(given->c_str()) : default_text,
                            .found = given.has_value()};
  // Or "high" would count as 0, and leave data without the usual protection.
  parameter.value = leading_number(parameter.text.c_str(), leading_number(default_text, 0));
  QAP_TRACE(4, "  <<- QapIProfileParam(): (%s) %s/%s = \"%s\" value=%d\n",
            given ? "custom" : "default", "qap", key, parameter.text.c_str(), parameter.value);
  return parameter;
}

void read_security_environment() {
  read_lifetimes();
  qap.qop = limits_in_environment();
  if (const i32 level = usual_qop(); is_level(level)) {
    QAP_TRACE(1, "%s(): from environment QAP_QOP=%d (%s)\n", kStart, level, level_name(level));
  }
}

void read_protection_limits(const QapParameters& parameters, bool trace_defaults) {
  const auto show = [&](const char* key, const QapParameter& given, i32 level) {
    if (!given.found && !trace_defaults) return;
    QAP_TRACE(1, "%s(): %s %s/%s=%s, using %d (%s)\n", kStart, given.found ? "  found" : "missing",
              "qap", key, given.found ? given.text.c_str() : " ", level, level_name(level));
  };
  qap.qop = limits_in(parameters, qap.qop, show);
}

QapQopLimits expected_limits(bool serves) {
  const platform::LockGuard guard(qap_lock);
  if (qap.initialised) return qap.qop;
  const QapQopLimits limits = limits_in_environment();
  if (serves) return limits;
  try {
    return limits_in(QapParameters(nullptr), limits, [](auto&&...) {});
  } catch (const std::bad_alloc&) {  // then the open fails too
    return limits;
  }
}

const LibraryName& QapIGssapiLibName(const QapParameters& parameters) {
  if (library_name.source != LibrarySource::kNone) return library_name;
  if (const QapParameter given = parameters.QapIProfileParam("gssapi_lib", "");
      !given.text.empty()) {
    choose_library(given.text.c_str(), LibrarySource::kParameter);
  } else if (const char* const variable = platform::environment("QAP_LIB")) {
    choose_library(variable, LibrarySource::kEnvironment);
  } else {
    choose_library("qapgss64.dll", LibrarySource::kBuiltIn);
  }
  return library_name;
}

i32 QapISetGssapiLibName(const char* name) {
  name = or_empty(name);
  if (std::strlen(name) >= sizeof library_name.text) return QAPERR_NO_RESOURCE;
  if (name == library_name.text) {  // as QapGetParam has handed it out
    library_name.source = LibrarySource::kCaller;
  } else {
    choose_library(name, *name != 0 ? LibrarySource::kCaller : LibrarySource::kNone);
  }
  return QAP_OK;
}

const char* source_name(LibrarySource source) {
  constexpr const char* kNames[] = {
      "pure inspiration?!?", "builtin default", "environment variable QAP_LIB",
      "profile parameter \"qap/gssapi_lib\"", "user/application supplied"};
  return kNames[static_cast<int>(source)];
}

std::unique_ptr<char[]> QapStrDup(const char* text, i32 count) {
  text = or_empty(text);
  const std::size_t length = count < 1 ? std::strlen(text) : strnlen(text, count);
  std::unique_ptr<char[]> copy(new (std::nothrow) char[length + 1]);
  if (copy != nullptr) copy_cut({copy.get(), length + 1}, {text, length});
  return copy;
}
