#include "tables/platform_description.h"

#include <gtest/gtest.h>

#include <string>

#include "platform/platform.h"

namespace platform_description_test {

TEST(PlatformDescription, FillsTheRecordForPartners) {
  platform::services.own_host_name = [](std::string* name) {
    *name = "a-host-with-a-name-of-40-characters-in-all";
    return true;
  };
  platform::set_environment("VEM_CODEPAGE", "41035");
  ox_cglobInit(0);

  std::u16string expected(200, u' ');
  const struct {
    std::size_t offset;
    std::u16string_view text;
  } fields[] = {{0, u"0111100LITIE3"},
                {45, u"a-host-w"},
                {111, u"640 "},
                {115, u"  562"},
                {120, u"Windows NT"},
                {152, u"640 "},
                {156, u"a-host-with-a-name-of-40-charact"}};
  for (const auto& field : fields) expected.replace(field.offset, field.text.size(), field.text);
  EXPECT_EQ(std::u16string(ox_GetSysFormat(), 200), expected);

  EXPECT_EQ(default_codepage(), std::u16string(u"4103"));
  ox_SetCodepage(nullptr);
  EXPECT_EQ(default_codepage(), std::u16string(u"4103"));
}

}  // namespace platform_description_test
