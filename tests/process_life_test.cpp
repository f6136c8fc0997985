// The edges of a process's life: loading and unloading, the end of main, a fatal error, a fork.
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <pthread.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <latch>
#include <memory>
#include <thread>
#include <vector>

#include "base/named_locks.h"
#include "platform/failing_allocations.h"
#include "platform/platform.h"
#include "tables/runtime_error.h"
#include "zop/zop.h"

namespace {

using testing::ExitedWithCode;

// Appends lines to a table, reads them back and deletes it.
bool fill_and_check(ITAB_H table) {
  constexpr u32 kLines = 300;
  const u32 before = ItFillU(table);
  for (u32 line = before + 1; line <= before + kLines; ++line) {
    *static_cast<u32*>(ItAppLineU(table)) = line;
  }
  bool good = true;
  for (u32 line = 1; line <= before + kLines; ++line) {
    good = good && *static_cast<u32*>(ItGetLineU(table, line)) == line;
  }
  return ItDeleteU(table) == 0 && good;
}

ITAB_H new_table(u32 width = sizeof(u32)) { return ItCreateU(u"T", width, 0, 0); }

// ---- Loading and unloading -------------------------------------------------------------------

const std::string kLibrary =
    std::filesystem::read_symlink("/proc/self/exe").replace_filename("libzop.so");

template <typename Function>
Function* function_of(void* library, const char* name) {
  return reinterpret_cast<Function*>(dlsym(library, name));
}

void use_table(void* library) {
  const auto table = function_of<decltype(ItCreateU)>(library, "ItCreateU")(u"T", 4, 0, 0);
  EXPECT_NE(function_of<decltype(ItAppLineU)>(library, "ItAppLineU")(table), nullptr);
  function_of<decltype(ItDeleteU)>(library, "ItDeleteU")(table);
}

std::size_t free_thread_keys() {
  std::vector<pthread_key_t> keys;
  for (pthread_key_t key; pthread_key_create(&key, nullptr) == 0;) keys.push_back(key);
  for (const pthread_key_t key : keys) pthread_key_delete(key);
  return keys.size();
}

TEST(Unloading, TakesTheLibraryOutOfTheProcess) {
  for (int i = 0; i < 3; ++i) {
    void* const library = dlopen(kLibrary.c_str(), RTLD_NOW);
    ASSERT_NE(library, nullptr) << dlerror();
    use_table(library);
    ASSERT_EQ(dlclose(library), 0);
    ASSERT_EQ(dlopen(kLibrary.c_str(), RTLD_NOW | RTLD_NOLOAD), nullptr);
  }
}

TEST(Unloading, UsesUpNoThreadKeys) {
  const std::size_t keys = free_thread_keys();
  for (int i = 0; i < 5; ++i) {
    void* const library = dlopen(kLibrary.c_str(), RTLD_NOW);
    ASSERT_NE(library, nullptr) << dlerror();
    // A runtime error keeps its parameters under a key, and ends this thread alone.
    std::thread(function_of<decltype(ItCreateU)>(library, "ItCreateU"), u"T", 0, 0, 0).join();
    dlclose(library);
  }
  EXPECT_GE(free_thread_keys() + 1, keys);  // one, for noticing the ends of threads
}

TEST(Unloading, IsSurvivedByAThreadThatHasCalled) {
  std::thread([] {
    void* const library = dlopen(kLibrary.c_str(), RTLD_NOW);
    ASSERT_NE(library, nullptr) << dlerror();
    use_table(library);
    dlclose(library);
  }).join();
}

// ---- The end of main -------------------------------------------------------------------------

TEST(EndOfProcess, LeavesLocksAndThreadValuesToThoseWhoStillCall) {
  static ThrCSRec lock;
  static ThrKey key = kNoKey;
  ThrKeyGet(&key, nullptr);
  platform::library_notices.unload(false);

  ThrCSLock(&lock);
  EXPECT_EQ(lock.depth, 1);
  ThrCSUnlock(&lock);
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t) {
    threads.emplace_back([t]() mutable {
      EXPECT_EQ(ThrKeyVarSet(&key, &t), THR_ERR_OK);
      for (int i = 0; i < 50; ++i) EXPECT_TRUE(fill_and_check(new_table()));
      EXPECT_EQ(ThrKeyVarGet(&key), &t);
    });
  }
  for (std::thread& thread : threads) thread.join();
}

// The main thread's values need a lock, under which another thread makes its first call.
void exit_while_a_thread_begins() {
  static ThrCSRec lock;
  static ThrKey key = kNoKey;
  static std::latch locked(1), ending(1);
  ThrKeyGet(&key, [](void*) {
    ending.count_down();
    ThrCSLock(&lock);
    ThrCSUnlock(&lock);
  });
  ThrKeyVarSet(&key, &key);
  std::thread([] {
    ThrCSLock(&lock);
    locked.count_down();
    ending.wait();
    ThrGetCurrentId();
    ThrCSUnlock(&lock);
  }).detach();
  locked.wait();
  alarm(20);
  std::exit(0);
}

TEST(EndOfProcess, DoesNotHangOverAThreadThatBeginsToCall) {
  EXPECT_EXIT(exit_while_a_thread_begins(), ExitedWithCode(0), "");
}

// ---- A fatal error ---------------------------------------------------------------------------

TEST(FatalError, InTheMainThreadSaysWhyAndEndsWithFailure) {
  EXPECT_EXIT(new_table(0), ExitedWithCode(255), "TSV_TNEW_ENTRY_ZERO_LENGTH.*ox_tInitFlat");
  EXPECT_EXIT(
      {
        ox_zenukPar(2, u"%d bytes", 4711);
        ox_zenuk(u"here", u"NO_ROOM", 1, u"$Id: here.cpp#1 $");
      },
      ExitedWithCode(255), "NO_ROOM.*\n.*2: 4711 bytes");
}

TEST(FatalError, WithoutAnyMemoryEndsItsThreadAlone) {
  bool returned = false;
  std::thread([&returned] {
    const ITAB_H table = new_table();
    const std::unique_ptr<TABH, decltype(&ItDeleteU)> owner(table, ItDeleteU);
    const FailingAllocation no_memory(1, FailingAllocation::kAndAllLater);
    for (int line = 0; line < 1'000'000; ++line) ItAppLineU(table);
    returned = true;
  }).join();
  EXPECT_FALSE(returned);
}

// One sanitizer has a thread of its own; the other takes what the child's lost stacks held for
// leaks.
#if !defined(__SANITIZE_THREAD__) && !defined(__SANITIZE_ADDRESS__)
TEST(FatalError, InTheLastThreadEndsWithFailure) {
  // A child has only the thread that forked it. This one's stack is free of the test's frames.
  pid_t child = 0;
  std::thread([&child] {
    child = fork();
    if (child != 0) return;
    std::thread([first = pthread_self()] {
      pthread_join(first, nullptr);
      new_table(0);
    }).detach();
  }).join();
  int status = 0;
  waitpid(child, &status, 0);
  EXPECT_TRUE(ExitedWithCode(255)(status)) << status;
}
#endif

// ---- A fork ----------------------------------------------------------------------------------

TEST(Fork, OfOneThreadLetsBothSidesGoOn) {
  const ITAB_H table = new_table();
  *static_cast<u32*>(ItAppLineU(table)) = 1;
  const ThrId id = ThrGetCurrentId();

  const pid_t child = fork();
  EXPECT_EQ(ThrGetOsId(ThrGetCurrentId()), platform::thread_number());
  EXPECT_EQ(ThrGetIdByOsId(platform::thread_number()), id);
  EXPECT_TRUE(fill_and_check(table));
  EXPECT_TRUE(fill_and_check(new_table()));
  if (child == 0) _exit(HasFailure() ? 1 : 0);
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}

}  // namespace
