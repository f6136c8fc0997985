#include "text/system_names.h"

#include <algorithm>
#include <atomic>
#include <new>

#include "platform/platform.h"
#include "text/utf8.h"

std::string system_name(const VEM_UC* name) {
  return name != nullptr ? utf8_from_text(name).value_or("") : "";
}

std::string system_path(const VEM_UC* path) {
  std::string result = system_name(path);
  std::replace(result.begin(), result.end(), '\\', '/');
  return result;
}

std::u16string text_from_system(std::string_view text) { return text_from_utf8(text); }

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

const VEM_UC* environment_text(const VEM_UC* name) try {
  const char* value = platform::environment(system_name(name).c_str());
  return value == nullptr ? nullptr : intern(text_from_system(value));
} catch (const std::bad_alloc&) {
  return nullptr;
}

const VEM_UC* lasting_text(std::u16string_view text) try {
  return intern(std::u16string(text));
} catch (const std::bad_alloc&) {
  return nullptr;
}
