#include "languages/migration_languages.h"

#include "codepages/code_page_settings.h"
#include "languages/database_tables.h"
#include "languages/language_profile.h"
#include "languages/test_languages.h"

namespace migration_languages_test {

std::u16string_view system_pages;

class Migration : public LanguagesTest {
 protected:
  u32 ask(i32 capacity, i32 mode = 0) {
    return GetDBMigrateCodePagesLangs(pages, 8, &page_count, languages, capacity, &count, keep_line,
                                      mode);
  }
  static void offer(std::u16string_view list) {
    system_pages = list;
    rscprcl__register_cp_list_provider([](VEM_UC* code_pages, i32, u32* n, void*) {
      *n = system_pages.copy(code_pages, system_pages.size()) / 4;
      return *n > 0 ? 0 : RSCPEBUSY;
    });
  }
  VEM_UC pages[8 * 4];
  u32 page_count, count;
  MigrationLanguage languages[256] = {};
};

TEST_F(Migration, KeepsOneByteOrderOfEachUnicodeForm) {
  const std::tuple<const VEM_UC*, const char*, i32> cases[] = {
      {u"1100", "1100", 0},
      {u"410341021100", "41031100", 0},
      {u"41004102410141031100", "410141031100", 1},
      {u"41024100", "41024100", -1}};
  for (const auto& [offered, kept, index] : cases) {
    offer(offered);
    ASSERT_EQ(ask(256), 0u);
    EXPECT_EQ(narrow(pages, 4 * page_count), kept);
    EXPECT_EQ(languages[48].code_page_index, index);
  }
}

TEST_F(Migration, TheProfilesLanguagesComeFirst) {
  platform::set_environment("zcsa_installed_languages", "J x");
  read_language_profile();
  ASSERT_EQ(ask(3, kWithMigrationTables), 0u);
  EXPECT_EQ(count, 50u);
  EXPECT_TRUE(languages[0].language == u'J' && languages[1].language == u'x' &&
              languages[2].language == u'&' && languages[3].language == 0);
  const Lines lines = take_lines();
  ASSERT_EQ(lines.size(), 7u);
  EXPECT_EQ(lines[1], "  matches           :  0");
}

TEST_F(Migration, Failures) {
  offer(u"");
  EXPECT_EQ(ask(300), RSCPEINVAL);
  EXPECT_EQ(newest_error_text(), "Too large language map");
  EXPECT_EQ(ask(256), RSCPEINVAL);
  EXPECT_EQ(newest_error_text(), "GetDBCodePages returned 256");
  EXPECT_EQ(count, 0u);
}

TEST_F(Migration, ItsControlTableIsMissing) {
  u8 is_missing = 0;
  EXPECT_EQ(read_migration_control(&is_missing), RSCPENOOBJ);
  EXPECT_EQ(is_missing, 1);
  EXPECT_EQ(newest_error_text(), "no DB => no UMGCCTL");
  report_migration_control(keep_line);
  EXPECT_EQ(take_lines(), (Lines{"As there is no database connect included in this module,",
                                 "  the cache for UMGCCTL is empty."}));
}

}  // namespace migration_languages_test
