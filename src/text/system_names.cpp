#include "text/system_names.h"

#include <algorithm>
#include <atomic>

#include "platform/platform.h"
#include "text/utf_converters.h"

std::string system_name(const VEM_UC* name) {
  if (name == nullptr) return {};
  const std::u16string_view text(name);
  std::string result(3 * text.size(), '\0');  // a unit takes at most three bytes
  const VEM_UC* in = text.data();
  u8* const start = reinterpret_cast<u8*>(result.data());
  u8* out = start;
  if (rscpUtf16ToUtf8(&in, in + text.size(), &out, start + result.size()) != CONV_OK) return {};
  result.resize(static_cast<std::size_t>(out - start));
  return result;
}

std::string system_path(const VEM_UC* path) {
  std::string result = system_name(path);
  std::replace(result.begin(), result.end(), '\\', '/');
  return result;
}

std::u16string text_from_system(std::string_view text) {
  static constexpr VEM_UC kReplacement = 0xFFFD;
  std::u16string result(text.size(), u'\0');  // a byte gives at most one unit
  const u8* in = reinterpret_cast<const u8*>(text.data());
  const u8* const end = in + text.size();
  VEM_UC* out = result.data();
  VEM_UC* const out_end = out + result.size();
  // A form cut off by the end stops the converter; its first byte is replaced here.
  while (rscpUtf8ToUtf16(&in, end, &out, out_end, &kReplacement, nullptr) != CONV_OK) {
    *out++ = kReplacement;
    in++;
  }
  result.resize(static_cast<std::size_t>(out - result.data()));
  return result;
}

namespace {

// Values that have been handed out: callers keep the pointers, so each stays for good. A list that
// only grows can be read and extended without a lock.
struct InternedText {
  std::u16string text;
  InternedText* next;
};
std::atomic<InternedText*> interned_texts;

const VEM_UC* intern(std::u16string text) {
  InternedText* head = interned_texts.load(std::memory_order_acquire);
  for (const InternedText* entry = head; entry != nullptr; entry = entry->next) {
    if (entry->text == text) return entry->text.c_str();
  }
  auto* added = new InternedText{std::move(text), head};
  while (!interned_texts.compare_exchange_weak(added->next, added, std::memory_order_release,
                                               std::memory_order_relaxed)) {
  }
  return added->text.c_str();
}

}  // namespace

const VEM_UC* environment_text(const VEM_UC* name) {
  const char* value = platform::environment(system_name(name).c_str());
  return value == nullptr ? nullptr : intern(text_from_system(value));
}
