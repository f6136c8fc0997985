#include "tables/runtime_error.h"

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>

#include "base/threads.h"
#include "tables/attempt.h"
#include "text/formatted_text.h"
#include "text/text16.h"
#include "text/utf_converters.h"

namespace {

constexpr u32 kParameters = 9;
constexpr std::size_t kParameterCharacters = 200;

std::atomic<OxErrorHandler> installed_handler = nullptr;
ThrKey parameters_key = kNoKey;
std::atomic<bool> key_exists = false;

// A text as UTF-8, without the heap: it is often the lack of memory that is reported.
struct Narrow {
  explicit Narrow(const VEM_UC* text) {
    u8* out = reinterpret_cast<u8*>(bytes);
    if (text != nullptr)
      rscpUtf16ToUtf8(&text, text + strlenU16(text), &out, out + sizeof bytes - 1);
  }
  char bytes[3 * kParameterCharacters + 1] = {};
};

// Stands in when no handler is installed.
void report(const VEM_UC* function, const VEM_UC* error_id, u32 line, const VEM_UC* source_id,
            const VEM_UC* const* parameters, u32 parameter_count) {
  std::fprintf(stderr, "zop: runtime error %s in %s, line %u of %s\n", Narrow(error_id).bytes,
               Narrow(function).bytes, line, Narrow(source_id).bytes);
  for (u32 i = 0; i < parameter_count; ++i) {
    if (*parameters[i] == 0) continue;
    std::fprintf(stderr, "  parameter %u: %s\n", i + 1, Narrow(parameters[i]).bytes);
  }
  std::fflush(stderr);
}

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
    if (tables::attempting) throw tables::FailedAttempt();
    const OxErrorParameters* parameters = ox_zenukGetPar();
    const OxErrorHandler handler = installed_handler;
    call_handler(handler != nullptr ? handler : report, function, error_id, line, source_id,
                 parameters);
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
