#include "core/turn.h"

#include <gtest/gtest.h>

#include <chrono>
#include <latch>
#include <semaphore>
#include <thread>

#include "platform/clocks.h"

namespace turn_test {

std::atomic<int> broken_off;
constexpr WaitKind kTransport = {[](i32) { ++broken_off; }, [](i32) { return i64{0}; }, [](i32) {}};

// A thread that waits until the test lets it go on, and then leaves the end to others.
class Waiter {
 public:
  Waiter(Turn& turn, Wait wait)
      : thread_([this, &turn, wait] {
          turn.take(TurnFor::kWork);
          const Wait outer = turn.begin_wait(wait);
          waits_.count_down();
          goes_on.acquire();
          turn.end_wait(outer);
          has_let_end = turn.let_end();
          turn.give_back();
        }) {
    waits_.wait();
  }
  ~Waiter() {
    goes_on.release();
    thread_.join();
  }

  std::counting_semaphore<> goes_on{0};
  std::atomic<bool> has_let_end = false;

 private:
  std::latch waits_{1};
  std::thread thread_;
};

bool is_admitted(Turn& turn, TurnFor purpose) {
  const bool is_taken = turn.take_at_once(purpose);
  if (is_taken) turn.give_back();
  return is_taken;
}

TEST(Turn, AWaitAdmitsWhoeverDoesNotDisturbIt) {
  constexpr Wait kForReply = {.kind = &kTransport},
                 kServing = {.kind = &kTransport, .serves = true},
                 kForCaller = {.kind = &kTransport, .is_for_caller = true};
  const struct {
    TurnFor purpose;
    bool amid_wait_for_reply, while_serving, amid_wait_for_caller;
  } cases[] = {{TurnFor::kLook, true, true, true},
               {TurnFor::kWork, true, false, true},
               {TurnFor::kInput, false, false, false},
               {TurnFor::kIfIdle, false, false, false},
               {TurnFor::kIfSpare, false, false, true}};
  Turn turns[3];
  const Waiter reply(turns[0], kForReply), serving(turns[1], kServing),
      caller(turns[2], kForCaller);
  for (const auto& expected : cases) {
    SCOPED_TRACE(static_cast<int>(expected.purpose));
    EXPECT_EQ(is_admitted(turns[0], expected.purpose), expected.amid_wait_for_reply);
    EXPECT_EQ(is_admitted(turns[1], expected.purpose), expected.while_serving);
    EXPECT_EQ(is_admitted(turns[2], expected.purpose), expected.amid_wait_for_caller);
  }
}

TEST(Turn, WhoEndsBreaksTheWaitOffAndHasTheNextTurn) {
  Turn turn;
  broken_off = 0;
  std::atomic<bool> has_ended = false;
  Waiter waiter(turn, {&kTransport});
  std::thread ender([&] {
    turn.take(TurnFor::kEnding);
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    has_ended = true;
    turn.give_back();
  });
  while (broken_off == 0) std::this_thread::yield();
  std::thread third([&] {
    turn.take(TurnFor::kWork);
    EXPECT_TRUE(has_ended);
    turn.give_back();
  });
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  waiter.goes_on.release();
  ender.join();
  third.join();
  while (!waiter.has_let_end) std::this_thread::yield();
  EXPECT_EQ(broken_off, 1);
}

// He may have left by longjmp, or by an exception of the program's code that breaks the wait off.
TEST(Turn, TheClaimOfWhoEndsLapses) {
  constexpr WaitKind kThrows = {[](i32) { throw 1; }};
  Turn turn;
  const Waiter waiter(turn, {&kThrows});
  std::thread([&] { EXPECT_THROW(turn.take(TurnFor::kEnding), int); }).join();
  EXPECT_FALSE(is_admitted(turn, TurnFor::kWork));
  const i64 start = platform::monotonic_ns();
  turn.take(TurnFor::kWork);
  turn.give_back();
  EXPECT_GT(platform::monotonic_ns() - start, 1'000'000'000);
}

// However the partner goes on: a little when others wait for the turn, and else longer.
TEST(Turn, WhoEndsMayWaitForThePartnerForSoLong) {
  Turn turn;
  turn.take(TurnFor::kEnding);
  const Wait outer = turn.begin_wait({&kTransport});
  std::thread other([&] {
    turn.take(TurnFor::kWork);
    turn.give_back();
  });
  const i64 start = platform::monotonic_ns();
  while (turn.may_go_on_ending()) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  EXPECT_NEAR(static_cast<double>(platform::monotonic_ns() - start) / 1e6, kPatienceMs, 300);
  turn.end_wait(outer);
  turn.give_back();
  other.join();
}

}  // namespace turn_test
