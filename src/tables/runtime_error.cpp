#include "tables/runtime_error.h"

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdlib>

#include "base/threads.h"
#include "text/formatted_text.h"

namespace {

constexpr u32 kParameters = 9;
constexpr std::size_t kParameterCharacters = 200;

std::atomic<OxErrorHandler> installed_handler = nullptr;
ThrKey parameters_key = kNoKey;
std::atomic<bool> key_exists = false;

void call_handler(OxErrorHandler handler, const VEM_UC* function, const VEM_UC* error_id, u32 line,
                  const VEM_UC* source_id, const OxErrorParameters* parameters) {
  const VEM_UC* texts[kParameters];
  std::fill(std::begin(texts), std::end(texts), u"");
  if (parameters == nullptr) {
    handler(function, error_id, line, source_id, texts, 1);
    return;
  }
  for (u32 i = 0; i < kParameters; ++i) {
    if (parameters->slots[i].length > 0) texts[i] = parameters->slots[i].text;
  }
  handler(function, error_id, line, source_id, texts, kParameters);
}

}  // namespace

OxErrorHandler ox_zenukSetHandler(OxErrorHandler handler) {
  return installed_handler.exchange(handler);
}

void unchecked::ox_zenukPar(u32 n, const VEM_UC* format, ...) {
  OxErrorParameters* parameters = ox_zenukGetPar();
  if (parameters == nullptr || n < 1 || n > kParameters) return;

  VEM_UC text[1000] = {};
  va_list arguments;
  va_start(arguments, format);
  vswprintfU16(text, std::size(text), format, arguments);
  va_end(arguments);

  // A text that was too long may have come without its end.
  VEM_UC* end = std::find(text, text + kParameterCharacters, u'\0');
  if (end == text) return;
  OxErrorParameters::Slot& slot = parameters->slots[n - 1];
  slot.length = static_cast<u32>(end - text);
  *std::copy(text, end, slot.text) = u'\0';
}

void ox_zenuk(const VEM_UC* function, const VEM_UC* error_id, u32 line, const VEM_UC* source_id) {
  {
    struct Release {  // a handler may throw
      ~Release() { ox_zenukParFree(nullptr); }
    } release;
    const OxErrorParameters* parameters = ox_zenukGetPar();
    if (OxErrorHandler handler = installed_handler) {
      call_handler(handler, function, error_id, line, source_id, parameters);
    }
  }
  ThrExitThread(-1);
}

void ox_assert(const VEM_UC* function, u32 line, const VEM_UC* source_id) {
  ox_zenuk(function, u"OXIL_ASSERT", line, source_id);
}

OxErrorParameters* ox_zenukGetPar() {
  const int code = ThrKeyGet(&parameters_key, ox_zenukParFree);
  if (code != THR_ERR_OK && code != THR_ERR_EXISTS) return nullptr;
  key_exists = true;

  void* parameters = ThrKeyVarGet(&parameters_key);
  if (parameters == nullptr) {
    parameters = std::calloc(1, sizeof(OxErrorParameters));
    if (parameters != nullptr && ThrKeyVarSet(&parameters_key, parameters) != THR_ERR_OK) {
      std::free(parameters);
      parameters = nullptr;
    }
  }
  return static_cast<OxErrorParameters*>(parameters);
}

void ox_zenukParFree(void* parameters) {
  if (key_exists) {
    if (parameters == nullptr) parameters = ThrKeyVarGet(&parameters_key);
    if (parameters != nullptr) ThrKeyVarSet(&parameters_key, nullptr);
  }
  std::free(parameters);
}

void ox_zenukKeyDelete() {
  if (key_exists.exchange(false)) ThrKeyDel(&parameters_key);
}
