#include "codepages/log_lines.h"

#include <gtest/gtest.h>

#include "codepages/cache/converter_cache.h"
#include "codepages/test_lines.h"

namespace log_lines_test {

void say(const VEM_UC* text) { write_line(write_log_line, u"%s", text); }

TEST(LogLines, WaitUntilTheThreadHasLeftTheCachesLock) {
  set_log_writer(keep_line);
  say(u"before");
  EXPECT_EQ(take_lines(), Lines{"before"});
  {
    const CacheLock lock;
    {
      const CacheLock again;
      say(u"");
      say(u"one");
    }
    say(u"two");
    EXPECT_EQ(take_lines(), Lines{});
  }
  EXPECT_EQ(take_lines(), (Lines{"", "one", "two"}));

  const std::u16string long_line(400, u'x');
  {
    const CacheLock lock;
    for (int i = 0; i < 3; ++i) say(long_line.c_str());
    write_held_log_lines();
    EXPECT_EQ(take_lines().size(), 2u);
    say(u"still held");
    EXPECT_EQ(take_lines(), Lines{});
  }
  EXPECT_EQ(take_lines(), Lines{"still held"});

  set_log_writer(nullptr);
  set_text_writer(1, keep_line);
  say(u"to writer 1");
  EXPECT_EQ(take_lines(), Lines{"to writer 1"});
}

}  // namespace log_lines_test
