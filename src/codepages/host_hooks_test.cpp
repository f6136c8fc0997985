#include "codepages/host_hooks.h"

#include <gtest/gtest.h>

#include <chrono>

#include "codepages/cache/cache_check.h"
#include "codepages/test_lines.h"

namespace host_hooks_test {

TEST(HostHooks, RoutineRecordsStayOffStandardError) {
  testing::internal::CaptureStderr();
  for (const VEM_UC* id : {u"CPS", u"CPT", u"E10", u"E12", u"E14"}) write_syslog(u'i', id, u"text");
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "Syslog: i E14 : text" + std::string(60, ' ') + "\r\n");
}

TEST(HostHooks, MemoryIsFilledAndFreedOnlyWithTheMark) {
  auto* const block = static_cast<u8*>(rscpHooks.alloc(0, 0, u"RSCPML  ", 3, 7, -1));
  EXPECT_EQ(rscpHooks.free(0, block, 0, -1), -1);
  EXPECT_EQ(std::count(block, block + 3, 7), 3);
  EXPECT_EQ(rscpHooks.free(0, block, kFreeMark, -1), 0);
}

TEST(HostHooks, NullRestoresTheDefault) {
  rscpHooks.profile_parameter.set([](const VEM_UC* name) { return name; });
  EXPECT_NE(rscpHooks.profile_parameter(u"rscp/intu"), nullptr);
  EXPECT_NE(rscpHooks.profile_parameter.set(nullptr), nullptr);
  EXPECT_EQ(rscpHooks.profile_parameter(u"rscp/intu"), nullptr);
}

TEST(HostHooks, WithoutAHostThePageIsTheLibrarysOwn) {
  VEM_UC page[] = u"-----";
  EXPECT_EQ(rscpHooks.default_code_page(page), RSCPENOOBJ);
  EXPECT_EQ(narrow(page, 5), "4103-");
}

TEST(HostHooks, SleepCountsInSeconds) {
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(rscpHooks.sleep(-1), -1);  // which is not "for ever"
  EXPECT_EQ(rscpHooks.sleep(1), 1);
  EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::seconds(1));
}

TEST(HostHooks, TheTimeStampPassesTheCachesCheck) {
  VEM_UC stamp[16];
  rscpHooks.timestamp(stamp);
  EXPECT_TRUE(rscpcd__check_date(stamp));
}

TEST(HostHooks, CallsAreTracedOnlyWhileTheFlagIsSet) {
  static u8 flags[2];
  rscpHooks.trace_flags.set(flags);
  rscpHooks.trace_enter.set([](const VEM_UC* name, i32, const VEM_UC*, i32, TraceCookie* cookie) {
    write_line(keep_line, u"%s", name);
    *cookie += 5;
  });
  rscpHooks.trace_leave.set([](u32 result, const VEM_UC*, i32, TraceCookie* cookie) {
    write_line(keep_line, u"%d %I64d", result, *cookie);
  });
  rscpli__load_init(kTolerateAll);
  flags[1] = 1;
  rscpli__load_init(kTolerateAll);
  EXPECT_EQ(take_lines(), (Lines{"rscpli__load_init", "0 5"}));
}

TEST(HostHooks, TheAbsentDatabaseSpeaksAtItsTraceLevel) {
  const auto said_at = [](i32 level) {
    rscpstl_set_trace_level(level);
    testing::internal::CaptureStderr();
    EXPECT_EQ(rscpf1t__flush_one_table(u"TCP00") | rscpgdi__general_db_init(), 0u);
    EXPECT_FALSE(database_connected());
    EXPECT_EQ(rscpctdd__check_tabin_DD(u"TCP00"), 2u);
    return std::ranges::count(testing::internal::GetCapturedStderr(), '\n');
  };
  for (const i32 level : {0, 1, 2}) EXPECT_EQ(said_at(level), 2 * level);

  VEM_UC description[10];
  describe_database_table(u"TCP00", description, std::size(description));
  EXPECT_EQ(narrow(description), "no info   ");
}

}  // namespace host_hooks_test
