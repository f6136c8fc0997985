#include "text/checked_copy.h"

#include <gtest/gtest.h>

#include <string>

namespace checked_copy_test {

TEST(CheckedCopy, RepairsLoneSurrogates) {
  const struct {
    std::u16string source;
    std::ptrdiff_t room;
    i32 result;
    std::u16string copy;
    std::ptrdiff_t taken;
  } cases[] = {
      {u"a\xD83D\xDE00z", 9, 0, u"a\xD83D\xDE00z", 4},
      {u"a\xD83Dz\xDE00", 9, 2048, u"a#z#", 4},
      {u"\xDE00\xD83D", 9, 512, u"##", 2},
      {u"a\xD83D\xDE00", 2, 32, u"a", 1},
      {u"\xDE00z", 1, 32, u"#", 1},
      {u"", 0, 0, u"", 0},
  };
  for (const auto& c : cases) {
    VEM_UC target[9];
    const VEM_UC* in = c.source.data();
    VEM_UC* out = target;
    EXPECT_EQ(rscpu66r_u16_check_copy(&in, in + c.source.size(), &out, out + c.room), c.result);
    EXPECT_EQ(std::u16string(target, out), c.copy);
    EXPECT_EQ(in - c.source.data(), c.taken);
  }
}

}  // namespace checked_copy_test
