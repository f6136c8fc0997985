#include "languages/partner_code_page.h"

#include "languages/test_languages.h"

namespace partner_code_page_test {

using namespace std::string_view_literals;
using PartnerCodePage = LanguagesTest;

// The result, and the code page or "----" when none is written.
template <typename Function, typename... Arguments>
std::string ask(Function function, Arguments... arguments) {
  VEM_UC code_page[] = u"----";
  const u32 result = function(code_page, arguments...);
  return std::to_string(result) + " " + system_name(code_page);
}

TEST_F(PartnerCodePage, FromTheFixedTable) {
  const std::tuple<VEM_UC, const VEM_UC*, const char*> cases[] = {
      {u'J', u"1100", "0 8000"}, {u'J', u"0120", "2048 ----"}, {u'R', u"0100", "0 0500"},
      {u'7', u"8000", "0 1100"}, {u'd', u"1100", "0 1401"},    {u'x', u"4110", "0 4110"},
      {u'J', u"6300", "0 6300"}, {u'J', u"1180", "0 1180"},    {u'J', u"6100", "0 8000"},
      {u'Z', u"1160", "0 1160"}, {u' ', u"1160", "0 1160"},    {u'x', u"1100", "16 ----"},
      {0, u"1100", "16 ----"}};
  for (const auto& [language, present, expected] : cases)
    EXPECT_EQ(ask(rscpLCgetCtry, language, present, u""), expected) << int{language};
  EXPECT_EQ(take_lines(), Lines{});
}

TEST(PartnerCodePageWithoutCache, TheFixedTableStillAnswers) {
  EXPECT_EQ(ask(rscpLCgetCtry, u'J', u"1100", u"ABC"), "0 8000");
  u32 size;
  EXPECT_EQ(rscpLCListGetSize(&size), RSCPEINTERN);
}

TEST_F(PartnerCodePage, ALegacyCallerHasItsOwnList) {
  const auto callers = u"AB\0A1401E$$\0ABC\0A1160DE$$\0EIGHTLEN\0A1500E$$\0CUT\0A1610E$$"sv;
  image().legacy_callers_offset = store(callers);
  image().legacy_callers_length = callers.size();
  const std::tuple<VEM_UC, const VEM_UC*, const char*> cases[] = {
      {u'E', u"ABC   x", "0 1160"}, {u'J', u"ABC", "2048 ----"},      {u' ', u"ABC", "0 8000"},
      {u'E', u"abc", "0 1100"},     {u'E', u"EIGHTLENGTH", "0 1500"}, {u'E', u"CUT", "0 1100"}};
  for (const auto& [language, system, expected] : cases)
    EXPECT_EQ(ask(rscpLCgetCtry, language, u"8000", system), expected) << system_name(system);
}

TEST_F(PartnerCodePage, ListsAsText) {
  const std::tuple<const VEM_UC*, VEM_UC, const char*> cases[] = {
      {u"A1100DE$1401$8000J$$", u'J', "0 8000"},
      {u"A1100DE$$", u'1', "2048 ----"},
      {u"A1100DE$$8000J$$", u'J', "2048 ----"},
      {u"A$$", u'D', "2048 ----"},
      {u"A1100DE$", u'D', "16 ----"},
      {u"A11$0D$$", u'D', "16 ----"},
      {u"", u'D', "16 ----"}};
  for (const auto& [list, language, expected] : cases) {
    EXPECT_EQ(ask(readLClistA, list, language), expected) << system_name(list);
    EXPECT_EQ(ask(rscpLCgetCdst, list, language, u"1160", u"dest"), expected);
  }
  EXPECT_EQ(ask(rscpLCgetCdst, u"B1100D$$", u'D', u"1160", u"dest"), "16 ----");
  EXPECT_EQ(ask(rscpLCgetCdst, u"B1100D$$", u' ', u"1160", u"dest"), "0 1160");
}

TEST_F(PartnerCodePage, ListsAsBytes) {
  const std::tuple<const char*, VEM_UC, const char*> cases[] = {
      {"\0021100\002DE8000\001J", u'J', "0 8000"},
      {"\0011100\002DE8000\001J", u'J', "2048 ----"},
      {"\0021100\0008000\001J", u'J', "128 1100"},
      {"\063", u'J', "16 ----"},
      {"\063", u' ', "0 1160"},
      {"\0011100\001D", 0x144, "2048 ----"}};
  for (const auto& [list, language, expected] : cases)
    EXPECT_EQ(ask(rscpLCgetC, reinterpret_cast<const u8*>(list), language, u"1160", u"ABC"),
              expected);
}

TEST_F(PartnerCodePage, TheInstancesOwnList) {
  u32 size = 0;
  std::vector<u8> list(6, 9);
  EXPECT_EQ(rscpLCListGetSize(&size), 0u);
  EXPECT_EQ(size, 6u);
  EXPECT_EQ(rscpLCListGet(list.data(), 5), RSCPETOOLONG);
  EXPECT_EQ(list[0], 9);
  EXPECT_EQ(rscpLCListGet(list.data(), 6), 0u);
  EXPECT_EQ(list, (std::vector<u8>{1, '4', '1', '0', '3', 0}));
  image().instance_languages_state = kListNotPossible;
  EXPECT_EQ(rscpLCListGet(list.data(), 6), RSCPEINTERN);
}

TEST_F(PartnerCodePage, TheTraceComesInPieces) {
  rscpso_set_option(kOptionTraceLanguages, 1, kTolerateAll);
  ask(rscpLCgetCtry, u'\a', u"1100", u"ABC");
  EXPECT_EQ(take_lines(), (Lines{"rscpLCgetCtry;10: RSCPEINVAL (language unknown);sid=ABC lang=`",
                                 ".'(7x) conCP=1100."}));
  ask(readLClistA, std::u16string(300, u'A').c_str(), u'D');
  EXPECT_EQ(take_lines(), Lines{"INTERNAL ERROR: trc buf overflow rscpmc2;5"});

  const std::string list = "\0011100\377" + std::string(255, 'k');
  ask(rscpLCgetC, reinterpret_cast<const u8*>(list.data()), u'D', u"1160", u"ABC");
  const Lines pieces = take_lines();
  EXPECT_EQ(pieces.size(), 5u);
  EXPECT_EQ(pieces.back(), "kkkkkkkk");
}

}  // namespace partner_code_page_test
