#include "trace/output_watch.h"

#include "trace/trace_test_fixture.h"

namespace output_watch_test {

TEST(OutputWatch, wildcards) {
  struct Case {
    const VEM_UC* text;
    const VEM_UC* pattern;
    bool prefix;
    bool matches;
  };
  const Case cases[] = {
      {u"", u"", false, true},          {u"a", u"", false, false},
      {u"a", u"", true, true},          {u"abc", u"a?c", false, true},
      {u"abc", u"ab", false, false},    {u"abc", u"ab", true, true},
      {u"abc", u"abcd", true, false},   {u"abc", u"abc*", false, true},
      {u"aXbXc", u"a*X?", false, true}, {u"aabab", u"*ab", false, true},
      {u"a*c", u"a\\*c", false, true},  {u"abc", u"a\\*c", false, false},
      {u"abc", u"ab\\", false, false},  {u"ABC", u"abc", false, false},
      {u"ab", u"a*b*c", true, false},   {u"a1b2b3c", u"a*b?c", false, true},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(DpWildMatch(c.text, c.pattern, c.prefix, false), c.matches)
        << testing::PrintToString(std::u16string(c.pattern));
  }
  EXPECT_TRUE(DpWildMatch(u"ABc", u"aB?", false, true));

  EXPECT_TRUE(DpTrcPatternMatch(u"a long line", u"l?n"));
  EXPECT_TRUE(DpTrcPatternMatch(u"a * here", u"\\* h"));
  EXPECT_FALSE(DpTrcPatternMatch(u"a long line", u"?long"));  // tried only at the start
  EXPECT_FALSE(DpTrcPatternMatch(u"", u"a"));
}

std::u16string found;

TEST_F(TraceTest, lines_that_match_a_pattern_are_reported) {
  // A callback may trace and change the patterns.
  const DpPatternCallback callback = [](DpHandle hdl, const VEM_UC* pattern) {
    found += pattern;
    DpTrcDelPattern(pattern);
    DpTrcBare(hdl, u"(called)");
  };
  DpTrcAddPattern(u"err*7", callback);
  DpTrcAddPattern(u"moved up", nullptr);
  DpTrcAddPattern(u"error", nullptr);
  DpTrcBare(file.stream, u"no match");
  DpTrcBare(file.stream, u"some error 17");
  EXPECT_EQ(found, u"err*7");
  EXPECT_EQ(file.written(),
            "no matchsome error 17\nDpTrc: found match for pattern >err*7< in output\n(called)"
            "\nDpTrc: found match for pattern >error< in output\n");

  DpTrcClearPatterns();
  for (int i = 0; i < 32; ++i) EXPECT_EQ(DpTrcAddPattern(u"x", nullptr), 0);
  EXPECT_EQ(DpTrcAddPattern(u"x", nullptr), -1);
  DpTrcClearPatterns();
  DpTrcBare(file.stream, u"x");
  EXPECT_EQ(file.written(), "x");
}

TEST_F(TraceTest, callback_may_name_its_pattern_and_close_the_file) {
  static int calls = 0;
  const DpPatternCallback callback = [](DpHandle hdl, const VEM_UC* pattern) {
    ++calls;
    DpTrcBare(hdl, u"%s was here", pattern);
    CTrcClose(hdl);
  };
  DpTrcAddPattern(u"error", callback);
  DpTrcAddPattern(u"error", callback);
  DpTrcBare(std::tmpfile(), u"an error");
  EXPECT_EQ(calls, 1);
  DpTrcClearPatterns();
}

TEST_F(TraceTest, large_file_is_reported_every_few_seconds) {
  static int calls = 0;
  DpTrcSetMaxSize(10, [](DpHandle, u32) { ++calls; });
  DpTrcBare(file.stream, u"0123456789 and more");
  EXPECT_THAT(file.written(), testing::HasSubstr("\nDpTrc: maximum file size reached: "));
  now += 5;
  DpTrcBare(file.stream, u"too early");
  EXPECT_EQ(file.written(), "too early");
  ++now;
  DpTrcBare(file.stream, u"again");
  EXPECT_EQ(calls, 2);
  DpTrcResetMaxSize();
}

TEST_F(TraceTest, file_beyond_32_bits_is_large) {
  static u32 reported = 0;
  DpTrcSetMaxSize(0x80000000, [](DpHandle, u32 size) { reported = size; });
  std::FILE* const huge = std::tmpfile();
  std::fseek(huge, 0x140000000, SEEK_SET);  // takes no space on the disk
  DpTrcBare(huge, u"the end");
  EXPECT_EQ(reported, 0xFFFFFFFF);
  DpTrcResetMaxSize();
  std::fclose(huge);
}

}  // namespace output_watch_test
