#include "base/named_locks.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

#include "platform/platform.h"

namespace named_locks_test {

TEST(NamedLock, LetsOneThreadInAtATime) {
  static ThrCSRec lock;
  int counter = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 6; ++i) {
    threads.emplace_back([&counter] {
      for (int n = 0; n < 20'000; ++n) {
        ThrCSLock(&lock);
        ThrCSLock(&lock);
        ThrCSUnlock(&lock);
        ++counter;
        ThrCSUnlock(&lock);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(counter, 120'000);
  EXPECT_EQ(lock.depth, 0);
}

TEST(Mutex, KeepsOthersOutUntilItIsLeft) {
  ThrMutex mutex;
  ASSERT_EQ(ThrMtxInit(&mutex, u"name"), THR_ERR_OK);
  const auto is_free = [&mutex] {
    bool entered;
    std::thread([&] {
      entered = platform::lock_try_enter(&mutex);
      if (entered) platform::lock_leave(&mutex);
    }).join();
    return entered;
  };
  EXPECT_EQ(ThrMtxLock(&mutex), THR_ERR_OK);
  EXPECT_FALSE(is_free());
  EXPECT_EQ(ThrMtxUnlock(&mutex), THR_ERR_OK);
  EXPECT_TRUE(is_free());
}

TEST(NamedLock, IsFreeOnlyAfterTheLastUnlock) {
  static ThrCSRec lock;
  static std::atomic<bool> entered = false;
  ThrCSLock(&lock);
  ThrCSLock(&lock);
  EXPECT_EQ(lock.depth, 2);
  std::thread other([] {
    ThrCSLock(&lock);
    entered = true;
    ThrCSUnlock(&lock);
  });
  ThrCSUnlock(&lock);
  platform::sleep_ms(20);
  EXPECT_FALSE(entered);
  ThrCSUnlock(&lock);
  other.join();
  EXPECT_TRUE(entered);
}

TEST(NamedLock, IsSetUpOnceAndTakenBack) {
  static ThrCSRec lock;
  EXPECT_EQ(ThrCSUnlock(&lock), THR_ERR_NOT_INIT);
  EXPECT_EQ(ThrCSDelete(&lock), THR_ERR_NOT_INIT);
  EXPECT_EQ(ThrCSLock(&lock), THR_ERR_OK);
  EXPECT_EQ(ThrCSInit(&lock, u"tag"), THR_ERR_EXISTS);
  EXPECT_EQ(lock.tag, nullptr);
  ThrCSUnlock(&lock);
  EXPECT_EQ(ThrCSDelete(&lock), THR_ERR_OK);
  EXPECT_EQ(ThrCSInit(&lock, u"tag"), THR_ERR_OK);
  EXPECT_EQ(std::u16string(lock.tag), u"tag");
  EXPECT_EQ(ThrCSDelete(&lock), THR_ERR_OK);
}

TEST(NamedLock, EndsTheProcessAtAnUnlockTooMany) {
  static ThrCSRec lock;
  ThrCSLock(&lock);
  ThrCSUnlock(&lock);
  EXPECT_DEATH(ThrCSUnlock(&lock), "ThrCSUnlock: PANIC: #unlock > #lock, tag: \"not set\"");
}

TEST(NamedLock, DoesNothingInSingleThreadedMode) {
  ThrExit();
  static ThrCSRec lock;
  ThrMutex mutex = {};
  EXPECT_EQ(ThrMtxDelete(&mutex), THR_ERR_NOT_INIT);
  EXPECT_EQ(ThrCSLock(&lock), THR_ERR_OK);
  EXPECT_EQ(lock.magic, 0u);
  EXPECT_EQ(ThrCSInit(&lock, nullptr), THR_ERR_OK);
  EXPECT_EQ(ThrCSLock(&lock), THR_ERR_OK);
  EXPECT_EQ(lock.depth, 0);
  EXPECT_EQ(ThrCSDelete(&lock), THR_ERR_OK);
  EXPECT_EQ(ThrCSInit(&lock, nullptr), THR_ERR_EXISTS);
  EXPECT_EQ(ThrMtxDelete(&mutex), THR_ERR_OK);
  ThrInitMT();
}

}  // namespace named_locks_test
