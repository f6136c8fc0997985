#include "base/events_semaphores_rwlocks.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <thread>
#include <vector>

#include "platform/platform.h"

namespace events_semaphores_rwlocks_test {

void wait_until(const std::function<bool()>& condition) {
  while (!condition()) platform::sleep_ms(1);
}

u32 writers_waiting_for(ThrRwl& lock) {
  std::lock_guard guard(lock.mutex);
  return lock.waiting_writers;
}

TEST(Event, LetsOneWaiterGoOnForEachSignal) {
  ThrEvt event;
  ThrEvtInit(&event);
  EXPECT_EQ(ThrEvtWait(&event, 0), THR_ERR_TIMEOUT);
  ThrEvtSet(&event);
  EXPECT_EQ(ThrEvtWaitKeep(&event, 0), THR_ERR_OK);
  EXPECT_EQ(ThrEvtWait(&event, 0), THR_ERR_OK);
  EXPECT_EQ(ThrEvtWait(&event, 5), THR_ERR_TIMEOUT);

  std::thread waiter([&event] { EXPECT_EQ(ThrEvtWait(&event, kThrForever), THR_ERR_OK); });
  ThrEvtSet(&event);
  waiter.join();
  ThrEvtSet(&event);
  ThrEvtReset(&event);
  EXPECT_EQ(ThrEvtWait(&event, 0), THR_ERR_TIMEOUT);
}

TEST(Semaphore, GivesOutItsUnits) {
  ThrSem semaphore;
  ThrSemInit(&semaphore, 2);
  EXPECT_EQ(ThrSemWait(&semaphore, 2), THR_ERR_NOT_SUPPORTED);
  std::atomic<int> taken = 0;
  const auto take_two = [&] {
    for (int i = 0; i < 2; ++i) {
      ThrSemWait(&semaphore, 1);
      ++taken;
    }
  };
  std::thread first(take_two);
  std::thread second(take_two);
  wait_until([&] { return taken == 2; });
  platform::sleep_ms(5);
  EXPECT_EQ(taken, 2);
  ThrSemPost(&semaphore, 2);
  first.join();
  second.join();
  EXPECT_EQ(semaphore.count, 0u);
}

TEST(ReaderWriterLock, PrefersWriters) {
  ThrRwl lock;
  ThrRwlInit(&lock);
  EXPECT_EQ(ThrRwlReadLock(&lock, 0), THR_ERR_OK);
  EXPECT_EQ(ThrRwlReadLock(&lock, 0), THR_ERR_OK);
  EXPECT_EQ(ThrRwlWriteLock(&lock, 0), THR_ERR_TIMEOUT);
  EXPECT_EQ(lock.waiting_writers, 0u);

  std::atomic<bool> written = false;
  std::thread writer([&] {
    EXPECT_EQ(ThrRwlWriteLock(&lock, kThrForever), THR_ERR_OK);
    written = true;
    ThrRwlUnlock(&lock);
  });
  wait_until([&] { return writers_waiting_for(lock) == 1; });
  EXPECT_EQ(ThrRwlReadLock(&lock, 0), THR_ERR_TIMEOUT);
  ThrRwlUnlock(&lock);
  EXPECT_FALSE(written);
  ThrRwlUnlock(&lock);
  EXPECT_EQ(ThrRwlReadLock(&lock, kThrForever), THR_ERR_OK);
  EXPECT_TRUE(written);
  writer.join();
}

TEST(ReaderWriterLock, ReadersKeepTheirTimeLimit) {
  ThrRwl lock;
  ThrRwlInit(&lock);
  ThrRwlWriteLock(&lock, 0);
  ThrRwlUnlock(&lock);
  ThrRwlWriteLock(&lock, 0);
  std::thread([&lock] { EXPECT_EQ(ThrRwlReadLock(&lock, 20), THR_ERR_TIMEOUT); }).join();
}

TEST(ReaderWriterLock, AWriterThatGivesUpLetsReadersIn) {
  ThrRwl lock;
  ThrRwlInit(&lock);
  ThrRwlReadLock(&lock, 0);
  std::atomic<bool> gave_up = false;
  std::thread writer([&] {
    EXPECT_EQ(ThrRwlWriteLock(&lock, 50), THR_ERR_TIMEOUT);
    gave_up = true;
  });
  wait_until([&] { return gave_up || writers_waiting_for(lock) == 1; });
  EXPECT_EQ(ThrRwlReadLock(&lock, kThrForever), THR_ERR_OK);
  writer.join();
}

TEST(ReaderWriterLock, AWriterThatIsKilledLetsReadersIn) {
  static ThrRwl lock;
  ThrRwlInit(&lock);
  ThrRwlReadLock(&lock, 0);
  const ThrRoutine write = [](void*) { return static_cast<u32>(ThrRwlWriteLock(&lock, 60'000)); };
  ThrId writer;
  ThrCreateDefault(write, nullptr, &writer);
  wait_until([] { return writers_waiting_for(lock) == 1; });
  EXPECT_EQ(ThrKill(writer), THR_ERR_OK);
  EXPECT_EQ(ThrRwlReadLock(&lock, 10'000), THR_ERR_OK);
}

TEST(Synchronisers, AreNotDeletedOnceTheLayerHasStopped) {
  ThrEvt event;
  ThrSem semaphore;
  ThrRwl lock;
  const auto codes = [&] {
    return std::vector{ThrEvtDelete(&event), ThrSemDelete(&semaphore), ThrRwlDelete(&lock)};
  };
  EXPECT_EQ(codes(), std::vector<int>(3, THR_ERR_OK));
  ThrExit();
  EXPECT_EQ(codes(), std::vector<int>(3, THR_ERR_NOT_INIT));
  ThrInitMT();
}

}  // namespace events_semaphores_rwlocks_test
