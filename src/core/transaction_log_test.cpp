#include "core/transaction_log.h"

#include <set>
#include <thread>

#include "core/test_traces.h"
#include "platform/threads.h"

namespace transaction_log_test {

constexpr i64 kHour = 3600;

struct TransactionLog : ProtocolTraceTest {
  TransactionLog() { platform::set_environment("TZOP_LOG", "1"); }
  ~TransactionLog() override { zop_tlog_log_exit(); }

  std::filesystem::path file(int date) const {
    return folder.path / ("tzop" + std::to_string(date) + ".log");
  }
  void make_files(std::initializer_list<int> dates) const {
    for (const int date : dates) std::ofstream{file(date)};
  }
  std::set<int> dates() const {
    std::set<int> found;
    for (const auto& entry : std::filesystem::directory_iterator(folder.path)) {
      found.insert(std::stoi(entry.path().filename().string().substr(4)));
    }
    return found;
  }
  static void mark() { zop_tlog_log_write(kTlogCheck, u"TID", 1, 0, 0); }
};

TEST_F(TransactionLog, WritesOneBannerAndALineForEachStep) {
  ASSERT_TRUE(zop_tlog_log_open());
  zop_tlog_log_write(kTlogRecord, u"0A0B0C0D0E0F101112131415", 1, 0, 0);
  zop_tlog_log_write(kTlogShip, u"%s%n", 0, 3, 12.4);
  zop_tlog_log_write(kTlogCommit, nullptr, 0, 3, 1);
  zop_tlog_log_write(kTlogError, u"zop0", 0, -1, 815);
  zop_tlog_log_write(ZopTlogKind{11}, nullptr, 0, 3, 1);
  char thread[20];
  std::snprintf(thread, sizeof thread, " | %7u | ", platform::thread_number());
  const auto line = [&](const char* kind, const char* rest) {
    return std::string("2024/03/15 12:00:00 | ") + kind + thread + rest + " | \n";
  };
  EXPECT_EQ(text_of_file(file(20240315)),
            "2024/03/15 12:00:00 >>>>>> LOGFILE OPENED >>>>>>\n"
            "     Date/Time      |  Func  |  Thr-ID |           TID            | RC |"
            "            TimeDiff        |\n" +
                line("RECRDC", "0A0B0C0D0E0F101112131415 | >>") +
                line("CALLRC", "                    %s%n |  3 | after      12 milliseconds") +
                line("COMMIT", "                  <NULL> |    | after       1 milliseconds") +
                line("ERROR ", "                    zop0 | -1 | line      815             ") +
                line("UNKNOW", "                  <NULL> |    | after       1 milliseconds"));
}

TEST_F(TransactionLog, ALogThatIsNotWantedNeitherMakesNorDeletesFiles) {
  platform::set_environment("TZOP_LOG", "0");
  platform::set_environment("TZOP_LOG_DAYS", "1");
  make_files({20240314, 20240315});
  EXPECT_FALSE(zop_tlog_log_open());
  platform::set_environment("TZOP_LOG", "1");
  mark();
  zop_tlog_log_exit();
  EXPECT_EQ(dates(), std::set({20240314, 20240315}));
  EXPECT_EQ(text_of_file(file(20240315)), "");
}

TEST_F(TransactionLog, DeletesOnlyFilesThatItHasFoundWithinItsDays) {
  platform::set_environment("TZOP_LOG_DAYS", "2");
  make_files({20240311, 20240312, 20240313, 20240314, 20240315});
  ASSERT_TRUE(zop_tlog_log_open());
  EXPECT_EQ(dates(), std::set({20240311, 20240312, 20240314, 20240315}));
}

TEST_F(TransactionLog, EachMidnightBeginsAFileAndDropsTheOldest) {
  platform::set_environment("TZOP_LOG_DAYS", "2");
  make_files({20240313, 20240314});
  mark();
  EXPECT_EQ(dates(), std::set({20240313, 20240314, 20240315}));
  for (const int hours : {12, 36}) {
    set_second(kStart + hours * kHour);
    mark();
  }
  EXPECT_TRUE(text_of_file(file(20240317)).starts_with("2024/03/17 00:00:00 >>>>>> LOGFILE"));
  zop_tlog_close();
  EXPECT_EQ(dates(), std::set({20240316, 20240317}));
}

TEST_F(TransactionLog, GoesOnInTodaysFileAfterTheClockWasSetBack) {
  set_second(kStart + 24 * kHour);
  mark();
  set_second(kStart);
  mark();
  EXPECT_EQ(count(text_of_file(file(20240316)), "CHECK"), 1u);
  EXPECT_EQ(count(text_of_file(file(20240315)), "CHECK"), 1u);
}

TEST_F(TransactionLog, NoNumberOfDaysKeepsAllFiles) {
  platform::set_environment("TZOP_LOG_DAYS", "-1");
  make_files({20240314});
  mark();
  zop_tlog_close();
  EXPECT_EQ(dates(), std::set({20240314, 20240315}));
}

TEST_F(TransactionLog, ADayOf25HoursHasOneBanner) {
  platform::set_environment("TZ", "CET-1CEST,M3.5.0,M10.5.0/3");
  tzset();
  constexpr i64 kMidnight = 1'729'980'000;  // 27 October 2024
  for (const i64 second : {i64{0}, 24 * kHour + 1, 25 * kHour - 1}) {
    set_second(kMidnight + second);
    mark();
  }
  EXPECT_EQ(count(text_of_file(file(20241027)), "OPENED"), 1u);
  EXPECT_EQ(count(text_of_file(file(20241027)), "CHECK"), 3u);
}

TEST_F(TransactionLog, LinesOfThreadsStayWholeWhileItIsUnloaded) {
  {
    std::jthread writers[3];
    for (auto& writer : writers) {
      writer = std::jthread([] {
        for (int i = 0; i < 100; ++i) mark();
      });
    }
    for (int i = 0; i < 20; ++i) zop_tlog_log_exit();
  }
  EXPECT_EQ(count(text_of_file(file(20240315)), " TID | >> | \n"), 300u);
}

}  // namespace transaction_log_test
