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
                           "USER=Somebody USER=Me", "OTHER=\"USER=x\",USER=Me"}) {
    EXPECT_EQ(parse(text), "ok") << text;
    EXPECT_EQ(shown(params->user), "Me") << text;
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
      log_of("passwd=\"a b\" NEWPASS=n password=p DEST=100%s X509CERT=c MYVEMSSO2=t EXTIDDATA=e "
             "ASHOST=/H/r/P/hush/H/app GWHOST=\"gw /P/hush\" GRT_DATA=/H/r/W/hush"),
      " Got following connect_param string: \n   PASSWD=******* NEWPASS=******* PASSWORD=******* "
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
  EXPECT_TRUE(contains(log_of("TYPE=F PROFILE_NAME=p"),
                       "\n\nInitialize FZOP-Fallback> TYPE=3 ASHOST=other SYSNR =47\n\n"));
  EXPECT_EQ(params->type, u'3');
  EXPECT_EQ(shown(params->ashost) + shown(params->sysnr) + shown(params->profile_name), "other47");
}

}  // namespace connect_string_test
