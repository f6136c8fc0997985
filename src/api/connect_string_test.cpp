#include "api/connect_string.h"

#include "api/connect_log.h"
#include "api/test_opens.h"
#include "tables/scarce_memory.h"

namespace connect_string_test {

class ConnectString : public LibraryTest {
 protected:
  // The failure's message, or "ok".
  std::string parse(const std::string& text, VEMIsHandle* log = nullptr) {
    params.emplace();
    ZOP_ERROR_INFO_EX error = {};
    const i32 result = zop_openex_parse(text_from_utf8(text).c_str(), &*params, &error, log);
    return result == 0 ? "ok" : shown(error.message);
  }
  std::string log_of(const std::string& text) {
    VEMIsHandle* log;
    VEMIsCreateU(0, 0, &log);
    parse(text, log);
    zop_log_dump(log);
    VEMIsCloseU(log);
    return trace_file();
  }

  std::optional<ZopConnectParams> params;
};

TEST_F(ConnectString, TakesEveryWayToWriteAPair) {
  for (const char* text : {"USER=Me", "user:Me", " ;, User Me,", "USER = Me;", "USER :\"Me\"LANG=E",
                           "USER\t=\r\nMe\tLANG=E", "LANG=E\nUSER=Me\n", "USER=Somebody USER=Me",
                           "OTHER=\"USER=x\",USER=Me"}) {
    EXPECT_EQ(parse(text), "ok") << text;
    EXPECT_EQ(shown(params->user), "Me") << text;
  }
}

TEST_F(ConnectString, AWishForProtectionIsHeededOrRefused) {
  const std::string invalid = "QAP_MODE value invalid. Valid are only 1 and 0";
  const std::string misspelt = "QAP_MODE is misspelt in connect_param in ZopOpenEx";
  const auto missing = [](const std::string& key) {
    return "Value for ID '" + key + "' not found";
  };
  const std::pair<std::string, std::string> cases[] = {
      {"TRACE=1\tQAP_MODE=1", "ok"},
      {"TRACE=1\r\nqap_mode : 1 ", "ok"},
      {"PASSWD=\"LANG=E\" QAP_MODE=\"1 \"", "ok"},
      {"QAP_MODE=01", invalid},
      {"QAP_MODE=\" 1\"", "ok"},
      {"QAP_MODE=on", invalid},
      {"TRACE= QAP_MODE=1", missing("TRACE")},
      {"TRACE qap_mode = 1", missing("TRACE")},
      {"TRACE,QAP_MODE=1", missing("TRACE")},
      {"\"QAP_MODE\"=1", misspelt},
      {"'QAP_MODE=1'", misspelt},
      {"\uFEFFQAP_MODE=1", "ok"},
      {"TRACE=1 \uFEFFQAP_MODE=1", misspelt},
      {"TRACE=1 \u00A0QAP_MODE=1", misspelt},
      {"\u200BQAP_MODE=1", misspelt},
      {"QAP-MODE=1", misspelt},
      {"TRACE=1\u00A0QAP_MODE=1", missing("TRACE")}};
  for (const auto& [text, result] : cases) {
    EXPECT_EQ(parse(text), result) << text;
    EXPECT_EQ(params->qap_mode == u'1', result == "ok") << text;
  }
}

TEST_F(ConnectString, IgnoresKeywordsThatItDoesNotKnowAndTakesValuesAsTheyStand) {
  ASSERT_EQ(
      parse("app.name=Orders APP-NAME=x GR\u00D6SSE=1 OLD_QAP_MODE=1 QAP_NOTE=x QAP_MODE=\" \" "
            "PASSWD=lang=x"),
      "ok");
  EXPECT_EQ(params->qap_mode, 0);
  EXPECT_EQ(shown(params->passwd), "lang=x");
  EXPECT_EQ(parse("PASSWD= LANG=EN"), "Value for ID 'PASSWD' not found");
}

TEST_F(ConnectString, RefusesNamesThatWouldLeadElsewhereWhenCut) {
  const std::pair<std::string, std::size_t> names[] = {
      {"SYSNR", 2},    {"CLIENT", 3},     {"MSSERV", 13},   {"DEST", 32},
      {"GWSERV", 32},  {"TPHOST", 32},    {"TPNAME", 64},   {"GROUP", 64},
      {"Y5NAME", 100}, {"GRT_DATA", 100}, {"ASHOST", 2048}, {"GWHOST", 2048}};
  for (const auto& [key, longest] : names) {
    const std::string name(longest, '1');
    EXPECT_EQ(parse(key + "=\"" + name + "  \""), "ok") << key;
    EXPECT_EQ(parse(key + "=" + name + "2"), "Max. length for ID/Value exceeded '" + key + "...'");
  }
}

TEST_F(ConnectString, CutsValuesButKeepsCredentialsWhole) {
  const std::string longest(8698, 't');
  ASSERT_EQ(parse("PASSWD=\"a b;cdefg\" TYPE=Extern MYVEMSSO2=first MYVEMSSO2=" + longest), "ok");
  EXPECT_EQ(shown(params->passwd), "a b;cdef");
  EXPECT_EQ(params->type, u'E');
  EXPECT_EQ(narrow(params->myvemsso2.data), longest);
  EXPECT_EQ(params->myvemsso2.length, longest.size());
}

TEST_F(ConnectString, SaysWhatIsWrong) {
  const std::pair<std::string, std::string> cases[] = {
      {"", "ok"},
      {std::string(21, 'K') + "=1", "ok"},
      {"LANG=E " + std::string(22, 'K') + "=1", "Max. length for ID/Value exceeded 'LANG...'"},
      {"user=" + std::string(8699, 'u'), "Max. length for ID/Value exceeded 'USER...'"},
      {"USER=", "Value for ID 'USER' not found"},
      {"USER", "Value for ID 'USER' not found"},
      {"USER=,LANG=E", "Value for ID 'USER' not found"},
      {"USER=\"\"", "Value for ID 'USER' not found"},
      {"LANG=E USER  ", "Value for ID 'LANG' not found"},
      {"USER=\"me", "Missing second \" in value for ID 'USER='"},
      {"PASSWD=my secretb",
       "Value for ID '*******' not found; a value with blanks needs double quotes"},
      {"PASSWD=my secretb=\"", "Missing second \" in value for ID '*******='"},
      {"PCS=3 ICCE=3", "Wrong value for PCS parameter: 3, but allowed are only 1 and 2"},
      {"ICCE=x", "Wrong value for ICCE parameter: x, but allowed are only 0 and 1"},
      {"EXTIDDATA=me", "Missing EXTIDTYPE=... in connect_param in ZopOpenEx"},
      {"TYPE=F", "Missing PROFILE_NAME=... in connect_param in ZopOpenEx"},
      {"MYVEMSSO=old", ""}};
  for (const auto& [text, message] : cases) EXPECT_EQ(parse(text), message) << text.substr(0, 40);
}

TEST_F(ConnectString, FailsWithoutMemoryForACredential) {
  const ScarceMemory memory(0);
  EXPECT_EQ(parse("X509CERT=abc"), "No memory for the value of ID 'X509CERT'");
}

TEST_F(ConnectString, LogsAllButItsSecrets) {
  EXPECT_TRUE(contains(
      log_of("passwd=\"a b\" NEWPASS=n hush=p DEST=100%s X509CERT=c MYVEMSSO2=t EXTIDDATA=e "
             "ASHOST=/H/r/P/hush/H/app GWHOST=\"gw /P/hush\" GRT_DATA=/H/r/W/hush"),
      " Got following connect_param string: \n   PASSWD=******* NEWPASS=******* *******=******* "
      "DEST=100%s "
      "X509CERT=... MYVEMSSO2=... EXTIDDATA=... ASHOST=/H/r/P/***/H/app GWHOST=gw /P/*** "
      "GRT_DATA=/H/r/W/*** \n"))
      << trace_file();
}

TEST_F(ConnectString, FastLocalFallsBackWhenBothVariablesAreSet) {
  zop_settings.fallback_host = u"other";
  EXPECT_EQ(parse("TYPE=F PROFILE_NAME=p"), "ok");
  EXPECT_EQ(params->type, u'F');

  zop_settings.fallback_sysnr = u"4711";
  EXPECT_EQ(parse("TYPE=F PROFILE_NAME=p"), "Max. length for ID/Value exceeded 'SYSNR...'");

  zop_settings.fallback_sysnr = u"47";
  EXPECT_TRUE(contains(log_of("TYPE=F PROFILE_NAME=p"),
                       "\n\nInitialize FZOP-Fallback> TYPE=3 ASHOST=other SYSNR =47\n\n"));
  EXPECT_EQ(params->type, u'3');
  EXPECT_EQ(shown(params->ashost) + shown(params->sysnr) + shown(params->profile_name), "other47");
}

}  // namespace connect_string_test
