#include "host/quality_of_service.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <memory>
#include <string>

namespace quality_of_service_test {

TEST(QualityOfService, PolicyHasTheLayoutOfItsProviders) {
  const std::string locator = "APP=XY";
  const std::unique_ptr<QosPolicy, void (*)(void*)> policy(
      NTQosPolicyBuild("name", locator.c_str()), std::free);
  ASSERT_EQ(policy->length, 40u + 16 + 12 + 12);
  EXPECT_EQ(policy->policies, policy.get() + 1);
  const std::string objects(reinterpret_cast<const char*>(policy.get() + 1), 16 + 12 + 12);
  using namespace std::string_literals;
  EXPECT_EQ(objects, "\xEB\x03\0\0\x28\0\0\0\x01\0\0\0\x1C\0\x03\0"s + "\0\x0B\x01\x01"s +
                         "APP=XY\0\0"s + "\0\x09\x02\x01"s + "name\0\0\0\0"s);
  EXPECT_EQ(NTQosPolicyBuild(nullptr, "x"), nullptr);
  const std::unique_ptr<QosPolicy, void (*)(void*)> cut(
      NTQosPolicyBuild("", std::string(70000, 'a').c_str()), std::free);
  EXPECT_EQ(cut->length, 40u + 16 + 132 + 8);
}

}  // namespace quality_of_service_test
