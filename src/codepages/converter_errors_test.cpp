#include "codepages/converter_errors.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <thread>

#include "codepages/error_box.h"
#include "codepages/host_hooks.h"
#include "codepages/test_lines.h"
#include "text/formatted_text.h"
#include "text/test_output.h"

namespace converter_errors_test {

class ConverterErrors : public testing::Test {
 protected:
  ConverterErrors() {
    set_text_writer(1, keep_line);
    rscpecl_error_clear();
  }
  static u32 fail(u32 code, i32 location, std::u16string_view first = {},
                  std::u16string_view second = {}) {
    errno = 0;
    return rscpe__error(code, u'C', kTolerateAll, u"rscpmc", location, 1234, u"what happened",
                        u"F24", first.data(), first.size(), second.data(), second.size());
  }
  Lines box() {
    take_lines();
    rscpebx_error_box(&stack, keep_line);
    return take_lines();
  }
  rscpErrStack_t& stack = *rscpges_get_error_stack();
};

TEST_F(ConverterErrors, AChainKeepsItsFirstFourAndItsLast) {
  const u32 recorded_before = errors_recorded();
  for (i32 location = 1; location <= 6; ++location) {
    if (location > 1) rscpepr_error_propagate();
    EXPECT_EQ(fail(RSCPENOOBJ, location), RSCPENOOBJ);
  }
  EXPECT_EQ(stack.count, 6);
  EXPECT_EQ(stack.entries[3].location, 4);
  EXPECT_EQ(newest_error(&stack)->location, 6);

  fail(RSCPEBUSY, 7);
  EXPECT_EQ(stack.count, 1);
  EXPECT_EQ(errors_recorded() - recorded_before, 7u);
  EXPECT_EQ(first_error_code(&stack), RSCPEBUSY);
  EXPECT_EQ(first_error_code(nullptr), RSCPEINVAL);
  rscpecl_error_clear();
  EXPECT_EQ(newest_error(&stack), nullptr);
}

TEST_F(ConverterErrors, AnEndlessChainStaysInsideTheStack) {
  for (i32 i = 0; i < 33'000; ++i) rscpepa_error_push_area(u'N');
  fail(RSCPENOOBJ, 7);
  EXPECT_EQ(stack.entries[4].location, 7);
}

TEST_F(ConverterErrors, EachThreadHasItsOwnStackAndSecret) {
  fail(RSCPENOOBJ, 1);
  {
    const SecretConversion secret;
    const SecretConversion inner(false);
    std::thread([] {
      EXPECT_FALSE(rscptd_thread_data()->hide_data);
      fail(RSCPEBUSY, 2);
    }).join();
    EXPECT_TRUE(rscptd_thread_data()->hide_data);
  }
  EXPECT_FALSE(rscptd_thread_data()->hide_data);
  EXPECT_EQ(first_error_code(&stack), RSCPENOOBJ);
}

TEST_F(ConverterErrors, NamesTheModule) {
  const std::pair<const VEM_UC*, const char*> cases[] = {
      {u" $Id: //source/pages/rscpmc.c#31 $ a/b", "rscpmc  "},
      {u"@(#) $Id: /source/rscploca2.c#1 $", "rscploca"},
      {u"vemlcp", "vemlcp  "},
      {nullptr, "?modul? "}};
  for (const auto& [given, name] : cases) {
    rscpe__error(RSCPENOOBJ, u'C', kTolerateAll, given, 1, 1, nullptr, u"F24", u"abc", -1, nullptr,
                 -1);
    EXPECT_EQ(narrow(stack.entries[0].module), name);
  }
  EXPECT_EQ(newest_error_text(), "?text?");
  EXPECT_EQ(stack.entries[0].parameter1_length, 3);
}

TEST_F(ConverterErrors, GraveCodesAreLoggedAtOnceWithTheirCausesAndOnlyOnce) {
  fail(RSCPETOOLONG, 5, u"cause&");
  fail(4, 5);
  rscpe__error(RSCPEINVAL, u'I', kTolerateAll, u"m", 1, 1, u"t", u"F24", nullptr, 0, nullptr, 0);
  EXPECT_EQ(take_lines(), Lines{});

  rscpefe_error_file_errno(2, u"S1100.CPA", 0);
  fail(RSCPETOOLONG, 5, u"cause&");
  rscpepr_error_propagate();
  fail(RSCPEINVAL, 17, std::u16string(50, u'a'), u"bbbbbb");
  rscpesr_error_syslog_report(&stack);
  EXPECT_EQ(take_lines(), (Lines{"Syslog: k F24 : " + std::string(50, 'a') + "bbbrscpmc   17",
                                 "Syslog: k F24 : cause&" + std::string(47, ' ') + "rscpmc    5",
                                 "Syslog: S1100.CPA"}));
}

TEST_F(ConverterErrors, TheBoxShowsTheChain) {
  rscpeqa_error_sql(-60, u"dead\nlock", 9);
  fail(RSCPENOCONV, 12, u"1100&");
  EXPECT_EQ(box(),
            (Lines{".------------------------------============----------------------------.",
                   "|                              RSCP - Error                            |",
                   "| Error from:             Codepage handling (RSCP)                     |",
                   "| code: 2048  RSCPENOCONV  Wanted conversion not available.            |",
                   "| what happened                                                        |",
                   "| module: rscpmc   no:   12 line:  1234                    T100: TS012 |",
                   "| TSL01: F24  p3: 1100&                                                |",
                   "|----------------------------------------------------------------------|",
                   "| Error propagation from: Database management (SQL)                    |",
                   "| SQL error     -60                                                    |",
                   "| dead lock                                                            |",
                   "`----------------------------------------------------------------------'"}));
  fail(RSCPENOCONV, 12);
  EXPECT_EQ(stack.sql_code, 0);
}

TEST_F(ConverterErrors, EveryAreaKeepsTheWidthOfTheBox) {
  const std::u16string name(30, u'n');
  rscpeta_error_rtab(4, 1, 2, name.c_str(), name.c_str());
  rscpena_error_ntab(5);
  rscpesa_error_rsql(6);
  rscpefe_error_file_errno(-1, u"file", 4);
  fail(4, 1, std::u16string(40, u'a'), std::u16string(7, u'b'));
  const Lines lines = box();
  EXPECT_EQ(lines.size(), 24u);
  for (const std::string& line : lines)
    EXPECT_EQ(line.size(), line.starts_with("| table") ? 71u : 72u) << line;

  rscpesr_error_syslog_report(&stack);
  EXPECT_EQ(take_lines().back(), "Syslog: p1: " + std::string(30, 'n'));
}

TEST_F(ConverterErrors, ALongParameterIsCutAndErrnoIsKept) {
  errno = ENOENT;
  report_fault(u"m", kTolerateAll,
               {RSCPENOOBJ, 1, u"F24", u"t", FaultText(u"%s", std::u16string(300, u'x').c_str())});
  EXPECT_EQ(stack.entries[0].parameter1_length, 64);
  const Lines lines = box();
  EXPECT_TRUE(has_line(lines, "| TSL01: F24  p3: " + std::string(64, 'x') + "|"));
  EXPECT_TRUE(lines[lines.size() - 2].starts_with("| errno     2  No such file"));
}

TEST_F(ConverterErrors, TheOnErrorLevelPrintsAndCallsBack) {
  static int calls;
  set_error_callback({[](std::FILE* stream) { calls += stream == stderr; }});
  for (const auto& [level, before, lines, called] :
       {std::array{-1, 0, 0, 0}, {1, 0, 8, 0}, {7, 1, 8, 1}, {0, 2, 0, 1}}) {
    EXPECT_EQ(rscpsoe_set_on_error(level), before);
    fail(RSCPENOOBJ, 1);
    EXPECT_EQ(std::ssize(take_lines()), lines);
    EXPECT_EQ(calls, called);
  }
}

TEST_F(ConverterErrors, ErrorTracingShowsTheBoxWhileItIsOn) {
  for (const bool on : {true, false}) {
    set_error_tracing(on);
    testing::internal::CaptureStderr();
    fail(RSCPENOOBJ, 1);
    const std::string said = testing::internal::GetCapturedStderr();
    EXPECT_EQ(said.starts_with("rscpe__error tracing:\n\n.-----"), on);
    EXPECT_EQ(said.empty(), !on);
  }
}

TEST_F(ConverterErrors, TracesForTheHost) {
  rscpHooks.developer_trace.set([] { return true; });
  rscpHooks.warning.set(
      [](i32, const VEM_UC*, i32, const VEM_UC* text, i32) { write_line(keep_line, u"%s", text); });
  fail(RSCPENOOBJ, 3, u"a", u"b");
  write_error_trace(&stack, keep_line);
  EXPECT_EQ(take_lines(), (Lines{"rscpe__error 128 at rscpmc(3;1234) \"what happened\" (a,b)",
                                 "what happened (a,b)", "  at rscpmc locat=3 line=1234"}));
  EXPECT_TRUE(written_by([&](std::FILE* file) {
                rscpebs_error_box_stream(&stack, file);
              }).starts_with("\n.-----"));
}

TEST_F(ConverterErrors, ACodeThatIsNotToleratedEndsTheProcess) {
  set_text_writer(1, nullptr);
  const ConverterFault busy = {RSCPEBUSY, 1, u"F24", u"locked"};
  EXPECT_EQ(report_fault(u"m", RSCPEBUSY | RSCPEIO, busy), RSCPEBUSY);
  EXPECT_DEATH(report_fault(u"m", RSCPEIO, busy), "RSCP - Error.*locked.*Syslog: k F24");

  rscpHooks.abort.set([](i32 severity, const VEM_UC* message_class, i32 number, i32, i32,
                         const VEM_UC*, i32, const VEM_UC*, i32) {
    fprintfU16(stderr, u"host %d %s %d", severity, message_class, number);
  });
  EXPECT_DEATH(report_fault(u"m", 0, busy), "host 8 TS 9");
}

}  // namespace converter_errors_test
