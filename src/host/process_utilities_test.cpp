#include "host/process_utilities.h"

#include <gtest/gtest.h>
#include <pthread.h>
#include <sys/resource.h>

#include <atomic>
#include <csignal>
#include <string>
#include <thread>

#include "platform/platform.h"

namespace process_utilities_test {

TEST(ProcessUtilities, ArgumentsAreKeptUntilTheyAreFreed) {
  i32 count = 0;
  VEM_UC** const arguments = NTGetArgv(&count);
  ASSERT_GE(count, 1);
  EXPECT_TRUE(std::u16string(arguments[0]).ends_with(u"host_tests"));
  EXPECT_EQ(arguments[count], nullptr);
  EXPECT_EQ(NTGetArgv(&count), arguments);
  NTFreeArgv();
  EXPECT_TRUE(std::u16string(NTGetArgv(&count)[0]).ends_with(u"host_tests"));
  NTFreeArgv();
}

TEST(ProcessUtilities, ArgumentsAreReadAgainWhenThereWasNoDescriptor) {
  rlimit before;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &before), 0);
  const rlimit none = {0, before.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &none), 0);
  i32 count = -1;
  VEM_UC** const arguments = NTGetArgv(&count);
  setrlimit(RLIMIT_NOFILE, &before);
  EXPECT_EQ(arguments, nullptr);
  EXPECT_EQ(count, 0);
  EXPECT_NE(NTGetArgv(&count), nullptr);
  EXPECT_GE(count, 1);
  NTFreeArgv();
}

TEST(ProcessUtilities, ProcessorsAreChosenFromAList) {
  const u32 self = platform::process_number();
  EXPECT_EQ(NTSetProcessCpu(self, u""), 1);
  testing::internal::CaptureStderr();
  EXPECT_EQ(NTSetProcessCpu(self, u"0,65,x1,99999999999"), 0);
  EXPECT_EQ(NTSetProcessCpu(0, u"1"), 0);
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "[NTSetProcessCpu] Can't set affinity mask (PID:" + std::to_string(self) +
                ") (RC=22)\n[NTSetProcessCpu] Can't open process (PID:0) (RC=3)\n");
  std::u16string all;
  for (VEM_UC tens : std::u16string_view(u"0123456")) {
    for (VEM_UC ones : std::u16string_view(u"0123456789")) all += {u' ', tens, ones, u','};
  }
  EXPECT_NE(NTSetProcessCpu(self, all.c_str()), 0);
  EXPECT_GE(NTGetProcessCpuTime(self), 0);
  EXPECT_EQ(NTGetProcessCpuTime(0), -1);
}

TEST(ProcessUtilities, PrioritiesAreNamed) {
  const u32 self = platform::process_number();
  EXPECT_EQ(NTSetProcessPrio(self, u""), 0);
  EXPECT_EQ(NTSetProcessPrio(self, u"normal"), 1);
  EXPECT_EQ(NTSetProcessPrio(self, u"LOW"), 1);
  testing::internal::CaptureStderr();
  EXPECT_EQ(NTSetProcessPrio(0, u"Low"), 0);
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "[NTSetProcessPrio] Can't open process (PID:0) (RC=3)\n");
}

TEST(ProcessUtilities, ShortWaitsAreExact) {
  for (u64 microseconds : {0, 300, 1500}) EXPECT_GE(NTMicroSleep(microseconds), microseconds);
}

TEST(ProcessUtilities, SignalsDoNotShortenWaits) {
  struct sigaction action = {};
  action.sa_handler = [](int) {};
  sigaction(SIGUSR1, &action, nullptr);
  std::atomic<bool> waited = false;
  std::thread interrupting([&waited, waiting = pthread_self()] {
    while (!waited) {
      pthread_kill(waiting, SIGUSR1);
      platform::sleep_ms(10);
    }
  });
  ThrEvt event;
  ThrEvtInit(&event);
  constexpr i64 kNanoseconds = 100'000'000;
  const i64 start = platform::monotonic_ns();
  EXPECT_EQ(NTSleepMs(100), 0u);
  const i64 middle = platform::monotonic_ns();
  EXPECT_EQ(NTWaitAlertable(&event, 100), kWaitTimeout);
  EXPECT_GE(middle - start, kNanoseconds);
  EXPECT_GE(platform::monotonic_ns() - middle, kNanoseconds);
  waited = true;
  interrupting.join();
}

TEST(ProcessUtilities, DatabaseKind) {
  platform::set_environment("DBMS_TYPE", "ORA");
  EXPECT_EQ(NTGetDbmsKind(), 2);
  platform::set_environment("DBMS_TYPE", "db2");
  EXPECT_EQ(NTGetDbmsKind(), 2);
}

TEST(ProcessUtilities, EventsGoToTheSystemsLog) {
  static std::string logged;
  platform::services.log_event = [](platform::EventType type, const char* from, const char* text) {
    logged = std::to_string(type) + ' ' + from + ' ' + text;
  };
  NTReportEvent(u"gr\u00fcn", 2);
  EXPECT_EQ(logged, "2 VEMxxxxx gr\u00fcn");
}

TEST(ProcessUtilities, NamesAndConversionsKeepToTheirBuffers) {
  EXPECT_EQ(std::u16string(NTGlobalObjectName(u"clock")), u"Global\\clock");
  EXPECT_EQ(std::u16string(NTGlobalObjectName(std::u16string(300, u'n').c_str())).size(), 263u);
  char bytes[4];
  NTwcstombs(bytes, u"\u00e4\u00f6", sizeof bytes);
  EXPECT_STREQ(bytes, "\u00e4");
  VEM_UC units[3];
  NTmbstowcs(units, "\u00e4bc", std::size(units));
  EXPECT_EQ(std::u16string(units), u"\u00e4b");
}

}  // namespace process_utilities_test
