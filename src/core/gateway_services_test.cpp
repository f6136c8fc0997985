#include "core/gateway_services.h"

#include <gtest/gtest.h>

namespace gateway_services_test {

TEST(GatewayServices, AreNamedByTwoDigits) {
  const std::pair<GatewayServiceName, TextView> cases[] = {
      {GatewayServiceName(5), u"vemgw05"},
      {GatewayServiceName(17, true), u"vemgw17s"},
      {GatewayServiceName(TextView(u"5")), u"vemgw05"},
      {GatewayServiceName(TextView(u"17"), true), u"vemgw17s"}};
  for (const auto& [name, expected] : cases) EXPECT_EQ(name.text, expected);
}

TEST(GatewayServices, OnlyWholeNamesBecomePorts) {
  const TextView cases[][2] = {{u"vemgw17", u"3317"},      {u"vemgw00s", u"4800"},
                               {u"vemgw", u"vemgw"},       {u"vemgw1", u"vemgw1"},
                               {u"vemgw123", u"vemgw123"}, {u"vemgwab", u"vemgwab"},
                               {u"vemdp00", u"vemdp00"},   {u"vemgw00st", u"vemgw00st"}};
  for (const auto& [name, expected] : cases) {
    std::u16string service(name);
    turn_service_into_port(service.data());
    EXPECT_EQ(service.c_str(), expected);
  }
}

}  // namespace gateway_services_test
