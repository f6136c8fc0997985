#include "codepages/cache/catalogue_rows.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "codepages/cache/legacy_callers.h"
#include "codepages/test_host.h"

namespace catalogue_rows_test {

using namespace std::string_literals;

class CatalogueRows : public testing::Test, public TestHost {
 protected:
  static void start() { ASSERT_EQ(rscpi_init(kTolerateAll), 0u); }

  // Enters a changed copy of a page's record in the place of the last row.
  static const CatalogueRow& enter(const VEM_UC* page, const VEM_UC* major, i32 fields) {
    WideCatalogueRecord record = *rscpf5cw__codepage_row(u"1100");
    std::copy_n(page, 4, record.codepage);
    std::copy_n(major, 2, record.major);
    --image().noof_char_codes;
    rscpll00__enter_TCP00(record, fields, u'2');
    return image().rows().back();
  }

  static std::u16string database_pages() {
    return {image().db_code_pages[0], 4u * image().db_cp_count};
  }

  static void setting(const VEM_UC* key, const VEM_UC* value, VEM_UC active = u'X') {
    SettingRecord record{.active = active};
    rscpStrToField(record.key, key, std::size(record.key));
    rscpStrToField(record.timestamp, u"20040916", std::size(record.timestamp));
    rscpStrToField(record.value, value, std::size(record.value));
    rscpll0i__enter_TCP0I(record);
  }

  static void destination(const VEM_UC* name, const VEM_UC* options, VEM_UC type = u'3') {
    DestinationRecord record{.type = type};
    rscpStrToField(record.name, name, std::size(record.name));
    rscpStrToField(record.options, options, std::size(record.options));
    rscplldes__enter_ZOPDES(record);
  }
};

TEST_F(CatalogueRows, ARowKnowsUnitAndBlankOfItsPage) {
  start();
  const struct {
    const VEM_UC* page;
    int unit_bits, family;
    std::string blank;
  } cases[] = {{u"0100", 8, 1, "\x40"},  {u"1100", 8, 4, " "},         {u"4102", 16, 0, "\0 "s},
               {u"4103", 16, 0, " \0"s}, {u"4104", 32, 0, "\0\0\0 "s}, {u"4110", 8, 0, " "}};
  for (const auto& [page, unit_bits, family, blank] : cases) {
    const CatalogueRow& row = *image().find_row(page);
    EXPECT_EQ(row.unit_bits, unit_bits);
    EXPECT_EQ(row.family, family);
    EXPECT_EQ(std::string(row.blank, row.blank + row.blank_length), blank);
    EXPECT_EQ(row.source_of_code_page, u'2');
    EXPECT_EQ(std::u16string(row.segid, 5), page + u"T"s);
  }
  EXPECT_EQ(image().find_row(u"6100")->piled, 1);
  EXPECT_EQ(image().find_row(u"1100")->flags, CatalogueRow::kShortcutFlag);
}

TEST_F(CatalogueRows, AnOlderRecordGetsDefaultsAndCorrections) {
  start();
  const CatalogueRow& row = enter(u"8600", u"03", 10);
  EXPECT_EQ(row.major, 0);
  EXPECT_EQ(row.ambiguous, 1);
  EXPECT_EQ(row.flags, 0u);
  EXPECT_EQ(row.segid[0], u' ');

  EXPECT_EQ(enter(u"6210", u"34", 24).major, 34);
  EXPECT_EQ(written, "");
  EXPECT_EQ(enter(u"6200", u"34", 24).major, 39);
  EXPECT_EQ(enter(u"4000", u"00", 24).blank[1], 0x20);
  EXPECT_TRUE(
      wrote("E16 : code page 4000&set major to 19&" + std::string(22, ' ') + "rscpll  081"));
}

TEST_F(CatalogueRows, AReservingNumberDoesNotWidenTheMap) {
  start();
  const u16 mappings = image().tcp01_mappings;
  VEM_UC row[kCharacterRowLength];
  rscpStrToField(row, u"65300the_last_one", kCharacterRowLength);
  EXPECT_EQ(rscpll01__enter_TCP01(row, kTolerateAll), 0u);
  EXPECT_EQ(image().tcp01_mappings, mappings);
  EXPECT_EQ(image().max_vem_code, 65300u);
  for (const NumberedCharacter* one = numbered_characters(); one->number != 0; ++one)
    ASSERT_EQ(image().character_of_number(one->number), one->value);
}

TEST_F(CatalogueRows, TheHostMayNameCountryLanguageAndDatabasePages) {
  profile = {{u"zcsa/system_language", u"DE"},
             {u"rscp/override/TCP0D", u"CH"},
             {u"rscp/operride/TCPDB", u"41034102110"}};
  write_file("TCPDB.DAT", "1100\n");
  start();
  EXPECT_EQ(std::u16string(image().def_country, 3) + image().def_language, u"CH D");
  EXPECT_EQ(database_pages(), u"41034102");
  EXPECT_EQ(image().TCPDB_count, 2);
  EXPECT_FALSE(wrote("TCPDB&"));

  rscpll0d__enter_TCP0D(u"US E");
  profile.clear();
  rscpll0de__end_TCP0D();
  EXPECT_EQ(last_error(), "TCP0D: multiple default countries");
}

TEST_F(CatalogueRows, DatabasePagesComeFromAFileAndNeverMoreThanFifty) {
  write_file("TCPDB.DAT", "TCPDB\n1100\r\n11000\n4103\n4102");
  testing::internal::CaptureStderr();
  start();
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "TCPDB.DAT line 3: format error: \"11000\".\n"
            "Database table TCPDB not empty. See note 42305\n");
  EXPECT_EQ(database_pages(), u"410311004102");
  for (int i = 0; i < 60; ++i) rscplldb__enter_TCPDB(u"4102");
  EXPECT_EQ(image().db_cp_count, 50);
}

TEST_F(CatalogueRows, SettingsSetSwitchesAndLanguages) {
  start();
  setting(u"utf8gui", u"enforce");
  setting(u"utf8gui", u"Y", u' ');
  setting(u"rtlinltr", u"E");
  setting(u"bidi_ctrl_filter", u"");
  EXPECT_EQ(last_error(), "TCP0I(bidi_ctrl_filter) not valid");
  EXPECT_EQ(image().utf8gui_allow, 3u);
  EXPECT_EQ(image().rtlinltr_allow, 1u);
  EXPECT_EQ(image().bidi_ctrl_filter, 0u);
  setting(u"processed_languages", u"DEJ");
  EXPECT_EQ(std::u16string(image().at<VEM_UC>(image().system_languages_offset),
                           image().system_languages_length),
            u"DEJ");

  image().first_t7 = image().end_t2 + 4;
  setting(u"processed_languages", u"DEFG");
  EXPECT_EQ(newest_error(rscpges_get_error_stack())->location, 74);
  EXPECT_EQ(image().system_languages_length, 3);
  EXPECT_EQ(image().first_t7, image().end_t2 + 4);
}

TEST_F(CatalogueRows, CallersAndDestinationsBecomeOneList) {
  start();
  setting(u"zopMDMPinc_ABC", u"FIRST");
  setting(u"zopMDMPinc_ABC", u"SECOND");
  setting(u"zopMDMPinc_XYZ", u"NOWHERE");
  setting(u"zopMDMPinc_", u"FIRST");
  destination(u"FIRST", u"R=Y,m=<=1A1100DE$$,");
  destination(u"SECOND", u"I=ABC,R=Y,m=<=1A1500R$$,");
  destination(u"THIRD", u"R=Y,m=<=1A8000J$$,I=JAP,");
  destination(u"OPEN1", u"I=O1,R=Y,m=<=1A8000J$$");
  destination(u"OPEN2", u"R=Y,m=<=1A8000J$$,I=O2");
  destination(u"OTHER", u"I=O3,R=Y,m=<=1A8000J$$,", u'T');
  destination(u"OTHER", u"I=O4,d=1,R=Y,m=<=1A8000J$$,");
  rscpcir__consolidate_TCP0I_ZOPDES();
  EXPECT_EQ(std::u16string(image().at<VEM_UC>(image().legacy_callers_offset),
                           image().legacy_callers_length),
            u"ABC\0A1100DE$$\0JAP\0A8000J$$\0"s);
  EXPECT_EQ(written,
            "TCP0I legacy caller. duplicate for sid `ABC' with timestmp=`20040916': omit!\n"
            "TCP0I legacy caller. sid(0) or destination(5) empty: omit.\n"
            "ZOPDES legacy caller. zopdest `OPEN1': Lang.CP without `,' termination.\n"
            "ZOPDES legacy caller. zopdest `OPEN2': SID without `,' termination.\n"
            "TCP0I/ZOPDES consolidation. TCP0I: destination `NOWHERE' for `XYZ' not in ZOPDES: "
            "omit.\n"
            "TCP0I/ZOPDES consolidation. ZOPDES: SID `ABC' already picked up: omit.\n");

  destination(u"THIRD", u"R=Y,m=<=1A8000J$$,I=JAP,");
  image().first_t7 = image().end_t2;
  rscpcir__consolidate_TCP0I_ZOPDES();
  EXPECT_EQ(image().legacy_callers_length, 0);
  EXPECT_TRUE(wrote("(len=26): not stored due to CCC overflow"));
}

}  // namespace catalogue_rows_test
