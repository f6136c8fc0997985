#include "text/error_number_texts.h"

#include <gtest/gtest.h>

#include <string>

namespace error_number_texts_test {

TEST(ErrorNumberTexts, AreFoundFromTheFirstToTheLast) {
  const struct {
    u32 number;
    const VEM_UC* text;
  } cases[] = {
      {0, u""},
      {1, u""},
      {2, u"ENOENT*: No such file or directory OR: The system cannot find the file specified.  "},
      {34, u"ERANGE*: Result too large"},
      {10009, u"WSAEBADF: "},
      {10061, u"WSAECONNREFUSED: Connection refused"},
      {11004, u"WSANO_DATA: Valid name, no data record of requested type"},
      {12345, u""},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(std::u16string(NTErrorText(c.number)), c.text);
  }
}

}  // namespace error_number_texts_test
