#include "codepages/converting/code_page_queries.h"

#include <gtest/gtest.h>

#include "codepages/loading/internal_characters.h"
#include "codepages/test_host.h"

namespace code_page_queries_test {

TEST(CodePageQueries, DescribeAPage) {
  const TestHost host;
  EXPECT_EQ(rscpcpe_code_page_exists(u"1100"), RSCPENOCONV);
  EXPECT_EQ(host.last_error(), "CCC not proper initialized");
  ASSERT_EQ(rscpi_init(kTolerateAll), 0u);
  const struct {
    const VEM_UC* page;
    u32 unit;
    CodePageFamily family;
    VEM_UC letter;
    SpaceKind space;
  } cases[] = {
      {u"1100", 1, kFamilyAscii, u'A', kSpaceAscii},
      {u"0100", 1, kFamilyEbcdic, u'E', kSpaceEbcdic},
      {u"8000", 1, kFamilyAscii, u'A', kSpaceJapanese},
      {u"4102", 2, kFamily16BigEndian, u'U', kSpace16BigEndian},
      {u"4105", 4, kFamily32LittleEndian, u'U', kSpace32LittleEndian},
  };
  for (const auto& [page, unit, family, letter, space] : cases) {
    SCOPED_TRACE(std::string(page, page + 4));
    CatalogueRow row;
    ASSERT_EQ(GetCPInfo(page, &row), 0u);
    EXPECT_EQ(rscpLengthOfBasicChar(page), unit);
    EXPECT_EQ(rscpKindiOfCP(page), family);
    EXPECT_EQ(rscpKindiOfCPA(page), letter);
    EXPECT_EQ(rscprsk__row_space_kind(row), space);
  }
  EXPECT_EQ(rscpIsStacking(u"6100"), 1);
  EXPECT_EQ(rscpKindiOfCPA("0999"), u'E');
  EXPECT_EQ(rscpKindiOfCPA("\xF4\xF3\xF9\xF9"), u'U');
  EXPECT_EQ(rscpcpk__code_page_known(u"9999"), RSCPENOCONV);
  EXPECT_EQ(host.last_error(), "character code \"9999\" unknown");
}

TEST(CodePageQueries, ReportsCarryTheModulesShortName) {
  const TestHost host;
  EXPECT_EQ(rscpldc_lookup_default_country(nullptr, kTolerateAll), RSCPENOCONV);
  const std::u16string_view name = rscpcmn__module_name(1);
  EXPECT_EQ(std::u16string_view(newest_error(rscpges_get_error_stack())->module, name.size()),
            name);
  EXPECT_EQ(rscpcmn__module_name(0), u"@(#) $Id: " + std::u16string(name));
}

TEST(InternalCharacters, MapBothWays) {
  ASSERT_EQ(rscpi_init(kTolerateAll), 0u);
  EXPECT_EQ(rscpvtu__vemchar_to_uchar(kInternalNumberSign), u'#');
  EXPECT_EQ(rscputv__uchar_to_vemchar(u' '), kInternalBlank);
  EXPECT_EQ(rscputv__uchar_to_vemchar(0x1F600), 0);

  u32 character = 1;
  u16 number = 0;
  EXPECT_EQ(rscpvtus__vemchar_to_uchar_chk(&character, kInternalNull), 0u);
  EXPECT_EQ(character, 0u);
  EXPECT_EQ(rscpvtus__vemchar_to_uchar_chk(&character, 0), RSCPENOCONV);
  EXPECT_EQ(rscpvtus__vemchar_to_uchar_chk(&character, 65535), RSCPENOCONV);
  EXPECT_EQ(rscputvs__uchar_to_vemchar_chk(&number, 0), 0u);
  EXPECT_EQ(number, kInternalNull);
  EXPECT_EQ(rscputvs__uchar_to_vemchar_chk(&number, 0x1F600), RSCPENOCONV);
}

}  // namespace code_page_queries_test
