#include "network/own_address_check.h"

#include <gtest/gtest.h>

#include <string>

#include "trace/error_record.h"

namespace own_address_check_test {

TEST(OwnAddress, MustLeadBackToThisHost) {
  u32 address = 0;
  EXPECT_EQ(NiMyAdrCheck(u"127.0.0.1", &address), 0);
  EXPECT_EQ(address, kLoopbackAddress);
  EXPECT_EQ(NiMyAdrVerify(u"127.0.0.1", &address), NIEMYHOST_VERIFY);
  EXPECT_EQ(std::u16string(ErrGetFld(ERR_FLD_ERROR)), u"verify own hostname (127.0.0.1) failed");
  EXPECT_EQ(NiMyAdrVerify(u"127.0.0.2", &address), 0);
  EXPECT_EQ(NiMyAdrCheck(u"192.0.2.1", &address), NIEMYHOST_VERIFY);
  EXPECT_EQ(NiMyAdrCheck(std::u16string(64, u'a').c_str(), &address), NIEINVAL);
}

}  // namespace own_address_check_test
