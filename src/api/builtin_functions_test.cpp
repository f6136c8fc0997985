#include "api/builtin_functions.h"

#include "api/structure_installation.h"
#include "api/test_serving.h"

namespace builtin_functions_test {

using Texts = std::vector<std::u16string>;

class BuiltinFunctionTest : public ServingTest {
 protected:
  ZOP_RC ping2(const OwnedTable& in, const OwnedTable& out, TextView check = u" ",
               TextView one_way = u" ") {
    const ZOP_PARAMETER importing[] = {
        text_parameter(u"CHECK", check), text_parameter(u"ONE_WAY", one_way), {}};
    ZOP_TABLE tables[] = {entry(u"PINGIN", in), entry(u"PINGOUT", out), {}};
    return call(u"ZOP_PING2", importing, nullptr, tables);
  }
  Texts documentation(u32 units = 80) {
    const OwnedTable lines = text_table(units);
    ZOP_TABLE tables[] = {entry(u"DOCU", lines), {}};
    EXPECT_EQ(call(u"ZOP_DOCU", nullptr, nullptr, tables), ZOP_OK);
    return texts_of(lines.get());
  }
};

TEST_F(BuiltinFunctionTest, TellsTheSystemInTheCodePageOfEachConnection) {
  for (const auto& [info, start] : {std::pair(unicode_open_info(), u"0114103LITIE3"),
                                    std::pair(narrow_open_info(), u"0111100LITIE3")}) {
    reconnect(info);
    VEM_UC record[201] = {};
    const ZOP_PARAMETER exporting[] = {text_place(u"ZOPSI_EXPORT", record), {}};
    ASSERT_EQ(call(u"ZOP_SYSTEM_INFO", nullptr, exporting), ZOP_OK);
    EXPECT_EQ(std::u16string(record, 13), start);
    EXPECT_EQ(std::u16string(record + 111, 4), u"640 ");
  }
}

TEST_F(BuiltinFunctionTest, ChecksPingLinesAndSendsThemBack) {
  connect();
  Texts lines = {u"00112345678901234", u"00112345678901234", u"00212345678901234"};
  const OwnedTable out = text_table(17);
  EXPECT_EQ(ping2(text_table(17, lines), out, u"X", u"X"), ZOP_OK);
  EXPECT_EQ(texts_of(out.get()), Texts{});
  EXPECT_EQ(ping2(text_table(17, lines), out, u"X"), ZOP_OK);
  EXPECT_EQ(texts_of(out.get()), lines);
  lines[1] = lines[2];
  EXPECT_EQ(ping2(text_table(17, lines), out, u"X"), ZOP_SYS_EXCEPTION);
  EXPECT_EQ(ToldError::ask().message, u"00112345678901234");
  client = 0;
}

TEST_F(BuiltinFunctionTest, TakesWidthsForClaims) {
  connect();
  const Texts lines(50, u"00112345678901234");
  const OwnedTable narrow = text_table(3), wide = text_table(100'000);
  EXPECT_EQ(ping2(text_table(1000, lines), narrow), ZOP_OK);
  EXPECT_EQ(texts_of(narrow.get()), Texts(50, u"001"));
  EXPECT_EQ(documentation(1).size(), documentation(132).size());
  EXPECT_EQ(ping2(text_table(17, lines), wide), ZOP_SYS_EXCEPTION);
  reconnect();
  const Texts many(20'000, lines[0]);
  EXPECT_EQ(ping2(text_table(17, many), text_table(130)), ZOP_EXCEPTION);
  reconnect();
  EXPECT_EQ(ping2(text_table(1, lines), narrow, u"X"), ZOP_SYS_EXCEPTION);
}

TEST_F(BuiltinFunctionTest, ListsTheFunctionsFromLastToFirst) {
  const std::u16string full(79, u'a'), text = full + u"b\nc\n";
  ZopInstallFunctionU(u"Z_LONG", zop_ping_handler, text.c_str());
  ZopInstallFunctionU(ZOP_ANY_FUNCTION, zop_ping_handler, nullptr);
  connect();
  Texts lines = documentation();
  const Texts first = {ZOP_ANY_FUNCTION,
                       u"",
                       u"   documentation not availabale",
                       u" SYSTEM MESSAGE:  This function is reserved for the ZOP-library!",
                       u"",
                       u"",
                       u"Z_LONG",
                       u"",
                       u" " + full,
                       u" b",
                       u" c",
                       u"",
                       u"",
                       u"",
                       u"ZOP_TRUSTED_SYSTEM_SECURITY"};
  ASSERT_GT(lines.size(), first.size());
  EXPECT_EQ(Texts(lines.begin(), lines.begin() + first.size()), first);
  std::erase_if(lines, [](const auto& line) { return line.empty() || line[0] == u' '; });
  EXPECT_EQ(lines.size(), 17u);
  EXPECT_EQ(lines.back(), u"ZOP_SYSTEM_INFO");
}

TEST_F(BuiltinFunctionTest, ListsNoFunctionsOfOtherConnections) {
  prepare_server = [](ZopCntl& server) {
    ZopInstallFunctionExtU(server.handle, u"Z_OWN", zop_ping_handler, nullptr);
  };
  connect();
  ZopInstallFunctionExtU(client, u"Z_OTHER", zop_ping_handler, nullptr);
  const Texts lines = documentation();
  EXPECT_EQ(std::ranges::count(lines, u"Z_OWN"), 1);
  EXPECT_EQ(std::ranges::count(lines, u"Z_OTHER"), 0);
}

TEST_F(BuiltinFunctionTest, AnswersAProviderTestWithoutADescription) {
  ASSERT_EQ(zop_install_fields_structure(), ZOP_OK);
  connect();
  const OwnedTable fields = text_table(70), lines = text_table(17, {u"a"});
  ZOP_TABLE tables[] = {
      entry(u"ZOP_FIELDS", fields, zop_system_types.fields), entry(u"TAB", lines), {}};
  i32 length = -1;
  VEM_UC code_page[5] = {};
  const ZOP_PARAMETER exporting[] = {
      ZOP_PARAM(u"LENGTH", ZOPTYPE_INT, length), text_place(u"REAL_CP", code_page), {}};
  EXPECT_EQ(call(u"ZOP_DP_TEST", nullptr, exporting, tables), ZOP_OK);
  EXPECT_EQ(length, 0);
  EXPECT_EQ(TextView(code_page), u"4103");
  EXPECT_EQ(texts_of(lines.get()), Texts{u"a"});
}

}  // namespace builtin_functions_test
