#include "base/threads.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

#include "platform/failing_allocations.h"
#include "platform/platform.h"

namespace threads_test {

TEST(Threads, AreInMultithreadedModeOnceTheLibraryIsLoaded) { EXPECT_EQ(ThrIsMT(), 1u); }

TEST(Threads, KeepTheirIdUntilTheyUnregister) {
  const ThrId id = ThrGetCurrentId();
  EXPECT_EQ(ThrGetCurrentId(), id);
  EXPECT_EQ(ThrGetIdByOsId(platform::thread_number()), id);
  EXPECT_EQ(ThrGetOsId(id), platform::thread_number());

  EXPECT_EQ(ThrUnregisterSelf(), THR_ERR_OK);
  EXPECT_EQ(ThrGetOsId(id), 0u);
  EXPECT_EQ(ThrIdEqual(ThrGetCurrentId(), id), 0);
  EXPECT_EQ(ThrIdEqual(id, id), 1);
}

TEST(Threads, CodesHaveTheirTexts) {
  const struct {
    int code;
    std::u16string text;
  } cases[] = {{THR_ERR_OK, u"Operation completed successfully."},
               {THR_ERR_NOT_INIT, u"Thread library not yet initialized."},
               {THR_ERR_TIMEOUT, u"Operation timed out."},
               {16, u"Error code not defined by the thread library."},
               {-1, u"Error code not defined by the thread library."}};
  for (const auto& c : cases) EXPECT_EQ(ThrErrText(c.code), c.text);
}

TEST(Threads, IdIsWrittenAsTheSystemsNumber) {
  VEM_UC text[11];
  ThrIdToStr(text, ThrGetCurrentId());
  EXPECT_EQ(std::u16string(text), [] {
    const std::string number = std::to_string(platform::thread_number());
    return std::u16string(number.begin(), number.end());
  }());
  ThrIdToStr(text, 4711);
  EXPECT_EQ(std::u16string(text), u"0");
}

TEST(Threads, LeaveNothingBehindWhenTheyEnd) {
  static ThrKey key = kNoKey;
  static std::vector<void*> released;
  ThrKeyGet(&key, [](void* value) { released.push_back(value); });

  int block;
  ThrId id = kNoThread;
  std::thread([&] {
    ThrKeyVarSet(&key, &block);
    id = ThrGetCurrentId();
  }).join();
  EXPECT_EQ(released, std::vector<void*>{&block});
  EXPECT_EQ(ThrGetOsId(id), 0u);
}

TEST(Threads, IdsAreNeverGivenTwice) {
  ThrId last = ThrGetCurrentId();
  for (int i = 0; i < 50; ++i) {
    ThrId id = kNoThread;
    std::thread([&id] { id = ThrGetCurrentId(); }).join();
    EXPECT_GT(id, last);
    last = id;
  }
}

TEST(ThreadKeys, AreCreatedAtFirstUse) {
  ThrKey key = kNoKey;
  EXPECT_EQ(ThrKeyDel(&key), THR_ERR_INVALID_PARAM);
  EXPECT_EQ(ThrKeyVarGet(&key), nullptr);
  const ThrKey created = key;
  EXPECT_NE(created, kNoKey);
  EXPECT_EQ(ThrKeyVarSet(&key, &key), THR_ERR_OK);
  EXPECT_EQ(ThrKeyVarGet(&key), &key);
  EXPECT_EQ(key, created);
  EXPECT_EQ(ThrKeyGet(&key, nullptr), THR_ERR_EXISTS);
  EXPECT_EQ(ThrKeyDel(&key), THR_ERR_OK);
  EXPECT_EQ(key, kNoKey);
}

TEST(ThreadKeys, RunOutAndComeBackEmpty) {
  std::vector<ThrKey> keys;
  for (ThrKey key = kNoKey; ThrKeyVarSet(&key, &keys) == THR_ERR_OK; key = kNoKey) {
    keys.push_back(key);
  }
  ThrKey key = kNoKey;
  EXPECT_EQ(ThrKeyGet(&key, nullptr), THR_ERR_NO_RESOURCES);
  ThrKeyDel(&keys.at(7));
  EXPECT_EQ(ThrKeyGet(&key, nullptr), THR_ERR_OK);
  EXPECT_EQ(ThrKeyVarGet(&key), nullptr);
}

TEST(ThreadKeys, AreCreatedOnceByThreadsThatMeet) {
  ThrKey key = kNoKey;
  std::atomic<int> created = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&] {
      created += ThrKeyGet(&key, nullptr) == THR_ERR_OK;
      int mine;
      ThrKeyVarSet(&key, &mine);
      EXPECT_EQ(ThrKeyVarGet(&key), &mine);
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(created, 1);
}

// Two keys; the destructor of the second looks at both values and deletes its own key.
ThrKey first_key = kNoKey;
ThrKey second_key = kNoKey;
std::vector<const char*> destroyed;

void destroy_first(void* value) {
  destroyed.push_back(value != nullptr ? "first" : "first without a value");
}

void destroy_second(void* value) {
  EXPECT_EQ(ThrKeyVarGet(&second_key), value);
  EXPECT_NE(ThrKeyVarGet(&first_key), nullptr);
  destroyed.push_back("second");
  ThrKeyDel(&second_key);
}

TEST(ThreadKeys, DestructorsRunNewestFirstAndMayUseKeys) {
  int block;
  ThrKeyGet(&first_key, destroy_first);
  ThrKeyGet(&second_key, destroy_second);
  ThrKeyVarSet(&first_key, &block);
  ThrKeyVarSet(&second_key, &block);
  ThrKeyCallDestructors();
  EXPECT_EQ(destroyed, (std::vector{"second", "first"}));

  destroyed.clear();
  ThrKeyCallDestructors();
  EXPECT_EQ(destroyed, std::vector{"first without a value"});
}

TEST(SharedCounters, CountEveryChange) {
  u32 counter = 0;
  ThrGlobSet(&counter, 5);
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&counter] {
      for (int n = 0; n < 10'000; ++n) ThrGlobInc(&counter);
      for (int n = 0; n < 9'000; ++n) ThrGlobDec(&counter);
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(ThrGlobInc(&counter), 4006u);
}

// ---- Started threads -------------------------------------------------------------------------

u32 answer_id(void*) { return static_cast<u32>(ThrGetCurrentId()); }

std::atomic<bool> stop = false;
std::atomic<int> stack_frames = 0;

u32 sleep_until_stop(void*) {
  struct Frame {
    Frame() { ++stack_frames; }
    ~Frame() { --stack_frames; }
  } frame;
  while (!stop) platform::sleep_ms(1);
  return 9;
}

TEST(StartedThreads, AreJoinedWithTheirExitCode) {
  ThrId id;
  u32 code = 0;
  ASSERT_EQ(ThrCreateDefault(answer_id, nullptr, &id), THR_ERR_OK);
  EXPECT_EQ(ThrJoin(id, &code), THR_ERR_OK);
  EXPECT_EQ(code, static_cast<u32>(id));
  EXPECT_EQ(ThrJoin(id, &code), THR_ERR_INVALID_ID);
  EXPECT_EQ(ThrJoin(ThrGetCurrentId(), &code), THR_ERR_DEADLOCK);

  ThrCreateDefault([](void*) -> u32 { ThrExitThread(77); }, nullptr, &id);
  EXPECT_EQ(ThrJoin(id, &code), THR_ERR_OK);
  EXPECT_EQ(code, 77u);
}

TEST(StartedThreads, CanBeAskedWaitedForAndKilled) {
  ThrId waiting, ending, found;
  u32 code = 0;
  ThrCreateDefault(sleep_until_stop, nullptr, &waiting);
  ThrCreateDefault(answer_id, nullptr, &ending);
  EXPECT_EQ(ThrGetExitCode(waiting, &code), THR_ERR_STILL_ALIVE);
  EXPECT_EQ(ThrGetExitCode(ThrGetCurrentId(), &code), THR_ERR_STILL_ALIVE);
  EXPECT_EQ(ThrWaitAny(&found, &code), THR_ERR_OK);
  EXPECT_EQ(found, ending);

  EXPECT_EQ(ThrKill(waiting), THR_ERR_OK);
  EXPECT_EQ(ThrKill(waiting), THR_ERR_INVALID_ID);
  EXPECT_EQ(ThrWaitAny(&found, &code), THR_ERR_DEADLOCK);
  while (stack_frames > 0) platform::sleep_ms(1);  // it unwinds its stack

  ThrCreateDefault(sleep_until_stop, nullptr, &waiting);
  ThrCreateDefault(sleep_until_stop, nullptr, &waiting);
  stop = true;
  EXPECT_EQ(ThrJoin(kNoThread, &code), THR_ERR_OK);
  EXPECT_EQ(code, 9u);
  EXPECT_EQ(ThrGetOsId(waiting), 0u);
}

// The thread has left the table as far as it can, as at its end, but has not ended yet.
TEST(StartedThreads, AreForgottenWhenDetachedWhileTheyEnd) {
  static std::atomic<bool> leaving = false;
  ThrId id;
  const auto leave = [](void*) {
    ThrUnregisterSelf();
    leaving = true;
    return sleep_until_stop(nullptr);
  };
  ASSERT_EQ(ThrCreateDefault(leave, nullptr, &id), THR_ERR_OK);
  while (!leaving) platform::sleep_ms(1);
  EXPECT_EQ(ThrDetach(id), THR_ERR_OK);
  EXPECT_EQ(ThrGetOsId(id), 0u);
  stop = true;
}

// ---- Memory that runs out --------------------------------------------------------------------

TEST(StartedThreads, AnswerACodeWithoutMemory) {
  const auto road = []() -> i64 {
    ThrId id, ended;
    u32 code;
    if (const int started = ThrCreateDefault(answer_id, nullptr, &id)) return started;
    const int waited = ThrWaitAny(&ended, &code);
    if (waited != THR_ERR_OK) ThrJoin(id, &code);
    return waited;
  };
  // The heap is not counted: a thread frees its last blocks some time after it has been joined.
  bool failed = true;
  for (u64 n = 1; failed; ++n) {
    i64 code;
    {
      const FailingAllocation failure(n);
      code = road();
      failed = failure.happened();
    }
    EXPECT_TRUE(code == THR_ERR_OK || code == THR_ERR_NO_RESOURCES || code == THR_ERR_NO_MEMORY);
    EXPECT_EQ(road(), THR_ERR_OK) << n;
  }
}

TEST(Threads, HaveAnIdAndValuesAndEndWithoutMemory) {
  for (u64 n = 1; n <= 4; ++n) {
    std::thread([n] {
      static ThrKey key = kNoKey;
      static std::atomic<int> values = 0;
      const FailingAllocation failure(n, FailingAllocation::kAndAllLater);
      const ThrId id = ThrGetCurrentId();
      const int made = ThrKeyGet(&key, [](void* value) { values -= value != nullptr; });
      const int set = ThrKeyVarSet(&key, &key);
      values += set == THR_ERR_OK;
      ThrKeyCallDestructors();
      EXPECT_NE(id, kNoThread);
      EXPECT_TRUE(made == THR_ERR_OK || made == THR_ERR_EXISTS);
      EXPECT_TRUE(set == THR_ERR_OK || set == THR_ERR_NO_MEMORY);
      EXPECT_EQ(values, 0);
    }).join();
  }
}

// ---- Calls of the C runtime ------------------------------------------------------------------

TEST(ThreadSafeRuntime, WritesTimes) {
  const std::time_t time = 1'000'000'000;
  std::tm fields;
  VEM_UC text[26];
  ASSERT_NE(ThrGmtime(&time, &fields), nullptr);
  EXPECT_EQ(std::u16string(ThrAsctime(&fields, text)), u"Sun Sep  9 01:46:40 2001\n");
  fields.tm_year = 100'000;
  EXPECT_EQ(ThrAsctime(&fields, text), nullptr);
}

TEST(ThreadSafeRuntime, SplitsTexts) {
  VEM_UC text[] = u"  one, two,,three ";
  std::vector<std::u16string> tokens;
  for (VEM_UC* token = ThrWcstok(text, u" ,", nullptr); token != nullptr;
       token = ThrWcstok(nullptr, u" ,", nullptr)) {
    tokens.emplace_back(token);
  }
  EXPECT_EQ(tokens, (std::vector<std::u16string>{u"one", u"two", u"three"}));
  EXPECT_EQ(ThrWcstok(nullptr, u" ,", nullptr), nullptr);
}

TEST(ThreadSafeRuntime, CutsErrorTexts) {
  VEM_UC text[] = u"--------";
  EXPECT_EQ(std::u16string(ThrStrerror(34, text, 0)), u"--------");
  EXPECT_EQ(std::u16string(ThrStrerror(34, text, 7)), u"ERANGE");
  EXPECT_EQ(text[7], u'-');
}

TEST(ThreadSafeRuntime, GivesEachThreadItsOwnRandomNumbers) {
  const auto three = [] {
    return std::vector{ThrRand(nullptr), ThrRand(nullptr), ThrRand(nullptr)};
  };
  const std::vector<int> first = three();
  EXPECT_NE(three(), first);
  std::thread([&] { EXPECT_EQ(three(), first); }).join();
}

}  // namespace threads_test
