// Part of every test program: it stands before the allocator of the C library or of a sanitizer.
#include "platform/failing_allocations.h"

#include <dlfcn.h>
#include <link.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <new>

// The allocator is called before a sanitizer is ready to watch.
#define UNWATCHED __attribute__((no_sanitize("address", "thread", "undefined")))
#define REPLACEMENT __attribute__((visibility("default"))) UNWATCHED

namespace {

struct Plan {
  u64 countdown;  // 0: no failure lies ahead
  bool lasting;
  bool happened;
};
constinit thread_local Plan plan = {};
i64 blocks_in_use = 0;

UNWATCHED void count_blocks(i64 change) {
  __atomic_fetch_add(&blocks_in_use, change, __ATOMIC_RELAXED);
}

UNWATCHED bool fails_now() {
  if (plan.countdown == 0 || --plan.countdown > 0) return false;
  if (plan.lasting) plan.countdown = 1;
  plan.happened = true;
  errno = ENOMEM;
  return true;
}

}  // namespace

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)

extern "C" [[gnu::weak]] void __lsan_ignore_object(const void*);

namespace {

// The search for leaks spares the loader's blocks, but can no longer tell them by their caller.
UNWATCHED void* spared_if_loaders(void* block, const void* caller) {
  constexpr u64 kLoaderSize = 1 << 20;  // at most; no library lies above it
  const bool is_loaders = reinterpret_cast<u64>(caller) - _r_debug.r_ldbase < kLoaderSize;
  if (is_loaders && __lsan_ignore_object != nullptr) __lsan_ignore_object(block);
  return block;
}

}  // namespace

extern "C" {
void* __interceptor_malloc(size_t);
void* __interceptor_calloc(size_t, size_t);
void* __interceptor_realloc(void*, size_t);
int __sanitizer_install_malloc_and_free_hooks(void (*)(const volatile void*, size_t),
                                              void (*)(const volatile void*));

// Also keeps the sanitizer's marks off the real stack, where a killed thread would leave them
// behind.
REPLACEMENT const char* __asan_default_options() { return "detect_stack_use_after_return=1"; }

REPLACEMENT void* malloc(size_t size) noexcept {
  if (fails_now()) return nullptr;
  return spared_if_loaders(__interceptor_malloc(size), __builtin_return_address(0));
}
REPLACEMENT void* calloc(size_t count, size_t size) noexcept {
  if (fails_now()) return nullptr;
  return spared_if_loaders(__interceptor_calloc(count, size), __builtin_return_address(0));
}
REPLACEMENT void* realloc(void* block, size_t size) noexcept {
  return size != 0 && fails_now() ? nullptr : __interceptor_realloc(block, size);
}
}

namespace {

const int hooks_installed =
    __sanitizer_install_malloc_and_free_hooks([](const volatile void*, size_t) { count_blocks(1); },
                                              [](const volatile void*) { count_blocks(-1); });

template <class... Tag>
auto sanitizers_new(const char* symbol) {
  return reinterpret_cast<void* (*)(size_t, Tag...)>(dlsym(RTLD_NEXT, symbol));
}

}  // namespace

// A sanitizer's operator new does not go through malloc, and its delete wants no other's blocks.
REPLACEMENT void* operator new(size_t size) {
  static const auto next = sanitizers_new("_Znwm");
  return fails_now() ? throw std::bad_alloc() : next(size);
}
REPLACEMENT void* operator new[](size_t size) {
  static const auto next = sanitizers_new("_Znam");
  return fails_now() ? throw std::bad_alloc() : next(size);
}
REPLACEMENT void* operator new(size_t size, const std::nothrow_t& tag) noexcept {
  static const auto next = sanitizers_new<const std::nothrow_t&>("_ZnwmRKSt9nothrow_t");
  return fails_now() ? nullptr : next(size, tag);
}
REPLACEMENT void* operator new[](size_t size, const std::nothrow_t& tag) noexcept {
  static const auto next = sanitizers_new<const std::nothrow_t&>("_ZnamRKSt9nothrow_t");
  return fails_now() ? nullptr : next(size, tag);
}

#else

namespace {

void* counted(void* block) {
  if (block != nullptr) count_blocks(1);
  return block;
}

}  // namespace

extern "C" {
void* __libc_malloc(size_t);
void* __libc_calloc(size_t, size_t);
void* __libc_realloc(void*, size_t);
void* __libc_memalign(size_t, size_t);
void __libc_free(void*);

REPLACEMENT void* malloc(size_t size) noexcept {
  return fails_now() ? nullptr : counted(__libc_malloc(size));
}
REPLACEMENT void* calloc(size_t count, size_t size) noexcept {
  return fails_now() ? nullptr : counted(__libc_calloc(count, size));
}
REPLACEMENT void* aligned_alloc(size_t alignment, size_t size) noexcept {
  return fails_now() ? nullptr : counted(__libc_memalign(alignment, size));
}
REPLACEMENT void free(void* block) noexcept {
  if (block != nullptr) count_blocks(-1);
  __libc_free(block);
}
REPLACEMENT void* realloc(void* block, size_t size) noexcept {
  if (block == nullptr) return malloc(size);
  if (size != 0) return fails_now() ? nullptr : __libc_realloc(block, size);
  free(block);
  return nullptr;
}
}

#endif

FailingAllocation::FailingAllocation(u64 n, Extent extent) {
  plan = {.countdown = n, .lasting = extent == kAndAllLater};
}
FailingAllocation::~FailingAllocation() { plan = {}; }
bool FailingAllocation::happened() const { return plan.happened; }

i64 heap_blocks_in_use() { return __atomic_load_n(&blocks_in_use, __ATOMIC_RELAXED); }

namespace {

// Exit statuses of an attempt, which a road that ends its process will hardly choose.
enum Verdict { kSurvived = 100, kRoadIsShorter, kFaulty };

struct Attempt {
  const std::function<i64()>& road;
  i64 success;
  std::initializer_list<i64> failure_codes;
  u64 n;
  FailingAllocation::Extent extent;

  // One walk with the failure and one without. Answers whether the first met the failure.
  bool walk_twice() const {
    i64 code;
    bool happened;
    {
      const FailingAllocation failure(n, extent);
      code = road();
      happened = failure.happened();
    }
    EXPECT_TRUE(code == success || (happened && std::ranges::count(failure_codes, code) > 0))
        << "the road answers " << code;
    EXPECT_EQ(road(), success) << "in the walk after the failure";
    return happened;
  }

  Verdict judge() const {
    const bool happened = walk_twice();
    walk_twice();  // what is made once and kept, on either way, is there now
    const i64 before = heap_blocks_in_use();
    walk_twice();
    const i64 leaked_blocks = heap_blocks_in_use() - before;
    EXPECT_LE(leaked_blocks, 0);
    if (testing::Test::HasFailure()) return kFaulty;
    return happened ? kSurvived : kRoadIsShorter;
  }

  // The status of a child process that has judged.
  int run() const {
    std::fflush(nullptr);
    const pid_t child = fork();
    if (child == 0) {
      Verdict verdict = kFaulty;
      try {
        verdict = judge();
      } catch (const std::exception& exception) {
        ADD_FAILURE() << "the road throws " << exception.what();
      }
      std::fflush(nullptr);
      _exit(verdict);
    }
    int status = -1;
    while (child > 0 && waitpid(child, &status, 0) < 0 && errno == EINTR) continue;
    return status;
  }
};

}  // namespace

testing::AssertionResult survives_failing_allocations(const std::function<i64()>& road, i64 success,
                                                      std::initializer_list<i64> failure_codes) {
  for (u64 n = 1;; ++n) {
    for (const auto extent : {FailingAllocation::kAlone, FailingAllocation::kAndAllLater}) {
      const int status = Attempt{road, success, failure_codes, n, extent}.run();
      const int verdict = WIFEXITED(status) ? WEXITSTATUS(status) : -1;
      if (verdict == kRoadIsShorter) return testing::AssertionSuccess();
      if (verdict == kSurvived) continue;
      testing::AssertionResult result = testing::AssertionFailure();
      result << "allocation " << n << " fails";
      if (extent == FailingAllocation::kAndAllLater) result << " with all later ones";
      if (verdict != kFaulty) result << ", and the process ends with wait status " << status;
      return result;
    }
  }
}
