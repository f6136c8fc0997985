#include "gateway/program_arguments.h"

#include <algorithm>
#include <atomic>
#include <memory>
#include <new>
#include <span>
#include <string>
#include <vector>

#include "gateway/cpic_trace.h"
#include "platform/lasting.h"
#include "platform/lock.h"
#include "text/digits.h"

using platform::LockGuard;
using std::u16string_view;

namespace {

struct Arguments {
  std::unique_ptr<const VEM_UC*[]> texts;
  i32 count = -1;
};
constinit platform::Lock lock = {};
constinit platform::Lasting<Arguments> kept GUARDED_BY(lock);
using Texts = std::vector<std::unique_ptr<std::u16string>>;
constinit platform::Lasting<Texts> handed_out GUARDED_BY(lock);  // each text once
constinit std::atomic<bool> trace_level_sought = false;

using ArgumentList = std::span<const VEM_UC* const>;
constinit thread_local const VEM_UC* const* thread_arguments = nullptr;

ArgumentList list_of(const VEM_UC* const* argv) {
  std::size_t count = 0;
  while (argv[count] != nullptr) ++count;
  return {argv, count};
}

ArgumentList arguments_in_force() REQUIRES(lock) {
  if (thread_arguments != nullptr) return list_of(thread_arguments);
  return {kept->texts.get(), static_cast<std::size_t>(std::max(kept->count, 0))};
}

const VEM_UC* keep_text(u16string_view text) try {
  const LockGuard guard(lock);
  for (const auto& known : *handed_out) {
    if (*known == text) return known->c_str();
  }
  return handed_out->emplace_back(std::make_unique<std::u16string>(text))->c_str();
} catch (const std::bad_alloc&) {
  return nullptr;
}

Arguments copy_of(const VEM_UC* const* argv) {
  if (argv == nullptr) return {};
  Arguments copy = {.count = static_cast<i32>(list_of(argv).size())};
  copy.texts.reset(new (std::nothrow) const VEM_UC*[copy.count]);
  if (copy.texts == nullptr) return {};
  for (i32 i = 0; i < copy.count; ++i) {
    copy.texts[i] = keep_text(argv[i]);
    if (copy.texts[i] == nullptr) return {};
  }
  return copy;
}

}  // namespace

i32 VEM_CMACCP(const VEM_UC* const* argv) {
  constexpr VEM_UC kCall[] = u"VEM_CMACCP";
  cpic::keep_arguments(argv);
  CpicTrcFromArgs();
  cpic::set_trace_up(kCall);
  TRACE(2, u"%s(..)\n", kCall);
  return 0;
}

void CpicTrcFromArgs() {
  if (trace_level_sought.exchange(true)) return;
  if (const VEM_UC* level = CpicArgValue(u"CPIC_TRACE=", 0)) {
    DpTrcSetLevel(leading_number(level));
  }
}

const VEM_UC* CpicArgValue(const VEM_UC* prefix, i32 index) {
  const u16string_view key = prefix;
  const LockGuard guard(lock);
  const ArgumentList arguments = arguments_in_force();
  for (std::size_t i = 1; i < arguments.size(); ++i) {
    if (u16string_view(arguments[i]).starts_with(key)) return arguments[i] + key.size();
  }
  return index != 0 ? cpic::argument(index) : nullptr;
}

VEM_UC* CpicProgBaseName(VEM_UC* path) {
  if (path == nullptr) return nullptr;
  const u16string_view name = cpic::base_name(path);
  VEM_UC* const start = path + (name.data() - path);
  start[name.size()] = 0;
  return start;
}

namespace cpic {

void keep_arguments(const VEM_UC* const* argv) {
  Arguments copy = copy_of(argv);
  const LockGuard guard(lock);
  *kept = std::move(copy);
}

void forget_arguments() {
  const LockGuard guard(lock);
  *kept = {};
  *handed_out = Texts();
}

i32 argument_count() {
  const LockGuard guard(lock);
  return thread_arguments != nullptr ? static_cast<i32>(arguments_in_force().size()) : kept->count;
}

const VEM_UC* argument(i32 index) {
  const LockGuard guard(lock);
  const ArgumentList arguments = arguments_in_force();
  return index >= 0 && index < std::ssize(arguments) ? arguments[index] : nullptr;
}

ThreadArguments::ThreadArguments(const VEM_UC* const* argv) { thread_arguments = argv; }
ThreadArguments::~ThreadArguments() { thread_arguments = nullptr; }

u16string_view base_name(u16string_view path) {
  path.remove_prefix(path.find_last_of(u">:/\\]") + 1);  // "not found" + 1 is 0
  return path.substr(0, path.find_first_of(u".;"));
}

}  // namespace cpic
