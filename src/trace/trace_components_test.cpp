#include "trace/trace_components.h"

#include "trace/trace_test_fixture.h"

namespace trace_components_test {

std::u16string active() {
  VEM_UC buffer[41];
  return CTrcGetActiveComps(buffer, 41);
}

int level_of(DpHandle hdl) {
  i32 level = -1;
  CTrcGetParam(hdl, CTP_LEVEL, &level);
  return level;
}

std::string hook_calls;

TEST_F(TraceTest, registration_has_its_limits) {
  DpHandle hdl = nullptr;
  // The hook may already write through the new handle.
  static DpHandle* const registered = &hdl;
  const CTrcLevelHook hook = [](int level) {
    hook_calls += std::to_string(level);
    DpTrcBare(*registered, u"from the hook\n");
  };
  EXPECT_EQ(CTrcAddComp(u'm', &hdl, hook), 0);
  EXPECT_EQ(hook_calls, "2");  // its own level is 3, the global one 2
  EXPECT_EQ(file.written(), "M  from the hook\n");
  for (int i = 2; i < 40; ++i) EXPECT_EQ(CTrcAddComp(u'a', &hdl, nullptr), 0);
  testing::internal::CaptureStderr();
  EXPECT_EQ(CTrcAddComp(u'a', &hdl, nullptr), -1);
  EXPECT_EQ(hdl, stderr);
  EXPECT_EQ(CTrcOpenHdl(nullptr, 1, 1), stderr);
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              testing::StartsWith("*** ERROR => CTrcNewComp: too many comps\n"));
}

TEST_F(TraceTest, nothing_can_be_registered_behind_the_last_component) {
  DpHandle hdl = nullptr;
  EXPECT_EQ(CTrcNewComp(u'a', &hdl, nullptr, 1), 0);
  EXPECT_EQ(CTrcNewComp(u'b', &hdl, nullptr, 0), -1);
  EXPECT_EQ(hdl, nullptr);
  EXPECT_THAT(file.written(), testing::HasSubstr("CTrcNewComp called after CTrcLastComp"));
}

TEST(TraceComponents, need_a_trace_file) {
  DpHandle hdl = nullptr;
  testing::internal::CaptureStderr();
  EXPECT_EQ(CTrcAddComp(u'a', &hdl, nullptr), -1);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "*** ERROR => CTrcNewComp: not initialized\n");
  EXPECT_EQ(hdl, stderr);
  i32 level;
  EXPECT_EQ(CTrcGetParam(nullptr, CTP_LEVEL, &level), -1);
  EXPECT_EQ(CTrcSetComps(u"a", 1, 1, nullptr, nullptr), -1);
  EXPECT_EQ(CTrcPrintActive(), -1);
}

TEST_F(TraceTest, components_are_switched_by_their_letters) {
  EXPECT_EQ(active(), u"all");
  const DpHandle a = component(u'A'), b = component(u'B'), c = component(u'C');
  DpTraceLevel = 3;
  struct Case {
    const VEM_UC* text;
    u8 mode;
    int result;
    const VEM_UC* active;
  };
  const Case cases[] = {
      {u"aB", 3, 0, u"aB"},       {u"c", 1, 0, u"all, B"}, {u"Bc", 2, 0, u"ab"},
      {u"All", 1, -1, u"ab"},     {u"all", 2, -1, u"ab"},  {u"Allall", 3, -1, u"ab"},
      {u"All", 3, 0, u"All"},     {u"all", 3, 0, u"all"},  {u"Allb", 3, 0, u"All, b"},
      {u"allB", 3, 0, u"all, B"}, {u"", 3, 0, u""},
  };
  for (const Case& each : cases) {
    EXPECT_EQ(CTrcSetComps(each.text, each.mode, -1, nullptr, nullptr), each.result);
    EXPECT_EQ(active(), each.active);
    EXPECT_EQ(DpLockCount(), 0);
  }
  CTrcSetComps(u"AbC", 3, -1, nullptr, nullptr);
  EXPECT_EQ(active(), u"All, b");

  file.written();
  const VEM_UC* old_components = nullptr;
  i32 old_level = 0;
  EXPECT_EQ(CTrcSetComps(u"A", 3, 2, &old_components, &old_level), 0);
  EXPECT_EQ(old_components, std::u16string(u"All, b"));
  EXPECT_EQ(old_level, 3);
  EXPECT_EQ(file.written(),
            "*\n*  ACTIVE TRACE LEVEL           2\n*  ACTIVE TRACE COMPONENTS      A\n*\n");
  EXPECT_EQ(level_of(a), 2);
  EXPECT_EQ(level_of(b) + level_of(c), 0);
  VEM_UC buffer[41];
  EXPECT_EQ(CTrcGetActiveComps(buffer, 40), std::u16string(u"illegal parameter"));
}

TEST_F(TraceTest, parameters_of_components_and_of_the_main_file) {
  const DpHandle m = component(u'M');
  hook_calls.clear();
  const CTrcLevelHook hook = [](int level) { hook_calls += std::to_string(level); };
  EXPECT_EQ(CTrcSetParam(m, CTP_HOOKFUNC, reinterpret_cast<i64>(hook)), 0);
  EXPECT_EQ(CTrcSetParam(m, CTP_LEVEL, 1), 0);
  EXPECT_EQ(CTrcSetParam(m, CTP_LEVEL, 3), 0);
  EXPECT_EQ(CTrcSetParam(file.stream, CTP_LEVEL, 3), 0);
  EXPECT_EQ(hook_calls, "2123");
  EXPECT_THAT(file.written(), testing::HasSubstr("* SWITCH TRC-LEVEL to 3\n"));

  CTrcLevelHook known = nullptr;
  EXPECT_EQ(CTrcGetParam(m, CTP_HOOKFUNC, &known), 0);
  EXPECT_EQ(known, hook);
  std::FILE* stream = nullptr;
  EXPECT_EQ(CTrcGetParam(nullptr, CTP_FILEPOINTER, &stream), 0);
  EXPECT_EQ(stream, file.stream);

  EXPECT_EQ(CTrcSetParam(m, CTP_FILEPOINTER, 0), -1);
  EXPECT_EQ(CTrcSetParam(nullptr, CTP_LEVEL, 1), -1);
  EXPECT_EQ(CTrcSetParam(file.stream, CTP_HOOKFUNC, 0), -1);
  EXPECT_EQ(CTrcGetParam(file.stream, CTP_HOOKFUNC, &known), -1);
}

TEST_F(TraceTest, the_old_components_can_be_handed_back) {
  component(u'M');
  component(u'N');
  const VEM_UC* old = nullptr;
  ASSERT_EQ(CTrcSetComps(u"N", 3, -1, &old, nullptr), 0);
  ASSERT_EQ(CTrcSetComps(old, 3, -1, &old, nullptr), 0);
  EXPECT_EQ(active(), u"All, n");
  EXPECT_EQ(std::u16string(old), u"N");
}

TEST_F(TraceTest, indents_change_singly_or_together_and_never_fall_below_zero) {
  const DpHandle a = component(u'A'), m = component(u'M');
  const auto indent_of = [](DpHandle hdl) {
    std::FILE* stream;
    VEM_UC letter;
    i32 level, indent = -1;
    CTrcGetHdlInfo(hdl, &stream, &letter, &level, &indent);
    return indent;
  };
  const auto indents = [&] { return std::pair(indent_of(a), indent_of(m)); };
  CTrcSetIndentAll(2);
  CTrcAddIndent(m, 3);
  CTrcAddIndent(file.stream, 1);
  EXPECT_EQ(indents(), std::pair(2, 5));
  CTrcAddIndentAll(-4);
  EXPECT_EQ(indents(), std::pair(0, 1));
}

}  // namespace trace_components_test
