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
#include "platform/test_folder.h"
#include "stand_in/gateway.h"
#include "stand_in/kerberos_realm.h"
#include "stand_in/message_server.h"
#include "tables/runtime_error.h"
#include "text/utf8.h"
#include "zop/zop.h"

namespace process_life_test {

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
    std::thread(function_of<decltype(ZopInitU)>(library, "ZopInitU")).join();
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

#define IN_LIBRARY(name) function_of<decltype(name)>(library, #name)

// The library writes its files into a folder of the test's own, and has a gateway to talk to.
class LoadedLibrary : public testing::Test {
 protected:
  LoadedLibrary() { platform::set_environment("ZOP_TRACE_DIR", folder.path.c_str()); }

  static void* load() { return dlopen(kLibrary.c_str(), RTLD_NOW); }
  static std::ptrdiff_t entries_of(const char* directory) {
    return std::distance(std::filesystem::directory_iterator(directory), {});
  }

  // A server and its client, with a structure, a call and a failure. False when something fails.
  static bool work(void* library, u16 gateway_port) {
    const std::u16string port = text_from_utf8(std::to_string(gateway_port));
    const std::u16string id = u"ID" + text_from_utf8(std::to_string(platform::thread_number()));
    const ZOP_TYPE_ELEMENT field = {u"N", ZOPTYPE_INT, 4};
    ZOP_TYPEHANDLE type;
    ZOP_ERROR_INFO_EX error;
    const ZOP_HANDLE server =
        IN_LIBRARY(ZopAcceptExtU)((u"-g 127.0.0.1 -x " + port + u" -a " + id).c_str());
    const bool waits = IN_LIBRARY(ZopListenU)(server) == ZOP_RETRY;
    const ZOP_HANDLE client = IN_LIBRARY(ZopOpenExU)(
        (u"TYPE=E LCHECK=0 GWHOST=127.0.0.1 GWSERV=" + port + u" TPNAME=" + id).c_str(), &error);
    const bool good = waits && client != 0 &&
                      IN_LIBRARY(ZopInstallStructureU)(u"S", &field, 1, &type) == ZOP_OK &&
                      IN_LIBRARY(ZopCallU)(client, u"ZOP_PING", nullptr, nullptr) == ZOP_OK &&
                      IN_LIBRARY(ZopListenU)(client) == ZOP_RETRY &&  // only now the call leaves
                      IN_LIBRARY(ZopDispatchU)(server) == ZOP_OK &&
                      IN_LIBRARY(ZopReceiveU)(client, nullptr, nullptr, nullptr) == ZOP_OK &&
                      IN_LIBRARY(ZopAcceptExtU)(u"-a") == 0;
    for (const ZOP_HANDLE handle : {client, server}) {
      if (handle != 0) IN_LIBRARY(ZopCloseU)(handle);
    }
    return good;
  }

  static bool log_on(void* library, u16 message_server_port, const std::u16string& group) {
    const std::u16string port = text_from_utf8(std::to_string(message_server_port));
    const ZOP_HANDLE client = IN_LIBRARY(ZopOpenExU)(
        (u"Y5NAME=TST MSHOST=127.0.0.1 CLIENT=001 USER=TESTER PASSWD=SECRET LANG=E MSSERV=" + port +
         u" GROUP=" + group)
            .c_str(),
        nullptr);
    if (client != 0) IN_LIBRARY(ZopCloseU)(client);
    return client != 0;
  }

  static void use_table_object(void* library) {
    using namespace zop_com;
    void* made = nullptr;
    ASSERT_EQ(IN_LIBRARY(ZopCreateItabObjU)(CLSID_CVEMzopITab, nullptr, 0, IID_IVEMzop, &made),
              S_OK);
    auto* const table = static_cast<IVEMzop*>(made);
    EXPECT_EQ(table->Create(u"T", ZOPTYPE_INT, 1), S_OK);
    table->Release();
  }

  TestFolder folder;
};

TEST_F(LoadedLibrary, WithTablesAloneWritesNoFileAndLoadsNothing) {
  const auto is_loaded = [] {
    return dlopen("zizever16od71.so", RTLD_NOW | RTLD_NOLOAD) != nullptr;
  };
  void* const library = load();
  use_table(library);
  EXPECT_FALSE(is_loaded());
  IN_LIBRARY(ZopInitU)();
  EXPECT_TRUE(is_loaded());
  dlclose(library);
  EXPECT_TRUE(std::filesystem::is_empty(folder.path));
}

TEST_F(LoadedLibrary, EndsTheProcessAtARuntimeError) {
  void* const library = load();
  EXPECT_EXIT(IN_LIBRARY(ItCreateU)(u"T", 0, 0, 0), testing::KilledBySignal(SIGABRT),
              "TSV_TNEW_ENTRY_ZERO_LENGTH");
  EXPECT_TRUE(std::filesystem::exists(folder.path / "dev_zop.trc"));
}

TEST_F(LoadedLibrary, CanBeUsedAndUnloadedWithoutGrowth) {
  const auto cycles = [](int count) {
    std::optional<stand_in::Gateway> gateway;
    const u16 server = stand_in::place_gateway(
        [&](u16 at) { gateway.emplace(stand_in::GatewayOptions{.port = at}); });
    const stand_in::MessageServer message_server(
        {{{"PUBLIC"}, {.name = "OLD", .favourite_port = server, .version = 1}}, {{"a", server}}});
    for (int cycle = 0; cycle < count; ++cycle) {
      void* const library = load();
      ASSERT_TRUE(work(library, gateway->port()));
      for (const auto group : {u"PUBLIC", u"OLD"})
        ASSERT_TRUE(log_on(library, message_server.port(), group));
      use_table_object(library);
      dlclose(library);
      ASSERT_EQ(dlopen(kLibrary.c_str(), RTLD_NOW | RTLD_NOLOAD), nullptr);
    }
  };
  const auto in_use = [] {
    return std::tuple(entries_of("/proc/self/fd"), entries_of("/proc/self/map_files"),
                      free_thread_keys());
  };
  cycles(3);
  const auto before = in_use();
#ifdef __SANITIZE_ADDRESS__
  // This sanitizer keeps exit handlers of its own for every load, but finds lost blocks by itself.
  cycles(20);
#else
  const i64 blocks = heap_blocks_in_use();
  cycles(200);
  EXPECT_LT(heap_blocks_in_use() - blocks, 20);  // the loader keeps a few
#endif
  EXPECT_EQ(in_use(), before);
}

TEST_F(LoadedLibrary, LetsTheProcessEndWhileThreadsCallAndBeginToCall) {
  const auto run = [](int round) {
    alarm(60);
    const u16 port = (new stand_in::Gateway)->port();
    void* const library = load();
    static std::latch working(2);
    const auto keep_working = [=] {
      for (bool is_first = true;; is_first = false) {
        if (!work(library, port)) _exit(3);
        if (is_first) working.count_down();
      }
    };
    if (!work(library, port)) _exit(3);
    if (round % 2 == 0) {
      std::thread(keep_working).detach();
      std::thread(keep_working).detach();
      working.wait();
    }
    std::thread([=] {
      std::this_thread::sleep_for(std::chrono::microseconds(20 * round));
      IN_LIBRARY(ZopInstallFunctionU)(u"Z_LATE", nullptr, nullptr);
    }).detach();
    std::exit(0);
  };
  for (int round = 0; round < 12; ++round) EXPECT_EXIT(run(round), ExitedWithCode(0), "") << round;
}

// Whatever a thread may do without any other call. Its first one makes the library stay.
TEST_F(LoadedLibrary, StaysForAThreadThatOnlyAsksAboutAConnection) {
  using Call = void (*)(void* library, ZOP_HANDLE handle);
  static constexpr Call kCalls[] = {
      [](void* library, ZOP_HANDLE handle) {
        ZOP_STATISTIC statistic;
        IN_LIBRARY(ZopStatisticU)(handle, &statistic);
      },
      [](void* library, ZOP_HANDLE handle) {
        u32 size = 0;
        IN_LIBRARY(ZopGetClientIdU)(handle, nullptr, &size);
      },
      [](void* library, ZOP_HANDLE handle) {
        u32 size = 0;
        IN_LIBRARY(ZopGetClientIdExU)(handle, nullptr, &size);
      },
      [](void* library, ZOP_HANDLE handle) {
        VEM_UC key[33];
        IN_LIBRARY(ZopGetEnqueueKeyU)(handle, key, 33);
      },
      [](void* library, ZOP_HANDLE handle) { IN_LIBRARY(ZopSetEnqueueKeyU)(handle, u"KEY"); },
      [](void* library, ZOP_HANDLE handle) { IN_LIBRARY(ZopGetTicketU)(handle, nullptr); },
      [](void* library, ZOP_HANDLE handle) { IN_LIBRARY(ZopGetCallInfoU)(handle, nullptr); },
      [](void* library, ZOP_HANDLE handle) { IN_LIBRARY(ZopGetLuwInfoU)(handle, nullptr); },
      [](void* library, ZOP_HANDLE handle) { IN_LIBRARY(ZopGuiCheckU)(handle); },
      [](void* library, ZOP_HANDLE handle) {
        IN_LIBRARY(ZopInstallExternalLogonHandlerU)(handle, nullptr);
      },
      [](void* library, ZOP_HANDLE handle) { IN_LIBRARY(ZopSetTraceU)(handle, 0); },
      [](void* library, ZOP_HANDLE handle) {
        char traced;
        IN_LIBRARY(ZopIoCtlU)(handle, ZOP_IOCTL_IS_TRACED, 0, nullptr, 1, &traced);
      },
      [](void* library, ZOP_HANDLE handle) { IN_LIBRARY(RemObjReleaseObjectU)(handle, nullptr); },
      [](void* library, ZOP_HANDLE handle) { IN_LIBRARY(ZopCloseU)(handle); },
      [](void* library, ZOP_HANDLE handle) { IN_LIBRARY(ZopAbortU)(handle, nullptr); },
  };
  const auto run = [](Call call) {
    const std::u16string port = text_from_utf8(std::to_string((new stand_in::Gateway)->port()));
    void* const library = load();
    const ZOP_HANDLE handle =
        IN_LIBRARY(ZopAcceptExtU)((u"-g 127.0.0.1 -x " + port + u" -a ID").c_str());
    if (handle == 0) _exit(3);
    std::thread(call, library, handle).join();
    dlclose(library);
    _exit(dlopen(kLibrary.c_str(), RTLD_NOW | RTLD_NOLOAD) != nullptr ? 0 : 4);
  };
  for (std::size_t i = 0; i < std::size(kCalls); ++i) {
    EXPECT_EXIT(run(kCalls[i]), ExitedWithCode(0), "") << i;
  }
}

// Kerberos takes its locks down when the process ends, and aborts at their next use.
TEST_F(LoadedLibrary, LetsTheProcessEndWhileThreadsUseKerberos) {
  const stand_in::KerberosRealm realm;
  const auto run = [] {
    alarm(60);
    void* const library = load();
    static std::latch working(3);
    const auto convert = [to_key = IN_LIBRARY(ZopQapNameToAclKeyU)] {
      u8 key[100];
      u32 length;
      return to_key(u"libgssapi_krb5.so.2", u"p:alice", key, sizeof key, &length, nullptr);
    };
    IN_LIBRARY(ZopInitU)();
    for (int thread = 0; thread < 3; ++thread) {
      std::thread([=] {
        if (convert() != ZOP_OK) _exit(3);
        for (working.count_down();;) convert();
      }).detach();
    }
    working.wait();
    // The streams are flushed last, when all libraries have ended: this one takes its time.
    const auto linger = [](void*, const char*, std::size_t size) -> ssize_t {
      usleep(50'000);
      return static_cast<ssize_t>(size);
    };
    std::fputc('x', fopencookie(nullptr, "w", {.write = linger}));
    std::exit(0);
  };
  EXPECT_EXIT(run(), ExitedWithCode(0), "");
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

// ---- A fatal error where the rooms are linked statically and no handler is set ----------------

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

// As a child does whose next program cannot be started. The sanitizers work at an exit themselves.
#if !defined(__SANITIZE_THREAD__) && !defined(__SANITIZE_ADDRESS__)
template <typename Work>
void fork_beside(Work mostly_under_a_lock) {
  std::latch working(1);
  const std::jthread worker([&](const std::stop_token& token) {
    mostly_under_a_lock();
    working.count_down();
    while (!token.stop_requested()) mostly_under_a_lock();
  });
  working.wait();
  std::fflush(nullptr);
  for (int round = 0; round < 30; ++round) {
    const pid_t child = fork();
    if (child == 0) {
      alarm(20);
      std::exit(0);
    }
    int status = -1;
    waitpid(child, &status, 0);
    ASSERT_EQ(status, 0) << round;
  }
}

TEST(Fork, AmongThreadsLetsTheChildExit) {
  fork_beside([] { ThrGetOsId(ThrGetCurrentId()); });
}

TEST_F(LoadedLibrary, LetsTheChildOfAForkExitBesideAThreadWithTablesAlone) {
  void* const library = load();
  IN_LIBRARY(ZopInitU)();
  fork_beside([library] { use_table(library); });
}
#endif

}  // namespace process_life_test
