#include "host/system_identification.h"

#include <gtest/gtest.h>

#include <string>

#include "platform/platform.h"

namespace system_identification_test {

TEST(SystemIdentification, NamesTheSystemAndCutsLongNames) {
  platform::services.own_host_name = [](std::string* name) {
    name->assign(100, 'h');
    return true;
  };
  SystemIdentification system;
  EXPECT_EQ(NTUname(&system), 0);
  EXPECT_EQ(system.system_name, std::u16string(u"Windows NT"));
  EXPECT_EQ(system.node_name, std::u16string(63, u'h'));
  EXPECT_NE(std::u16string(system.machine).find(u"AMD64 Level "), std::u16string::npos);

  platform::services.own_host_name = [](std::string*) { return false; };
  NTUname(&system);
  EXPECT_EQ(system.node_name, std::u16string(u"unknown"));
}

}  // namespace system_identification_test
