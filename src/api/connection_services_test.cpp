#include "api/connection_services.h"

#include <thread>

#include "api/password_change.h"
#include "api/test_library.h"
#include "api/test_serving.h"
#include "stand_in/test_mechanism.h"
#include "text/system_names.h"
#include "trace/trace.h"

namespace connection_services_test {

class ConnectionServiceTest : public ServingTest {};

TEST_F(ConnectionServiceTest, ChangesAPasswordWithoutTracingIt) {
  static std::u16string received;
  static int failures_told = 0;
  ZopInstallFunctionU(
      u"SUSR_USER_CHANGE_PASSWORD_ZOP",
      [](ZOP_HANDLE handle) {
        VEM_UC user[20] = {}, old[20] = {}, fresh[20] = {};
        const ZOP_PARAMETER importing[] = {text_place(u"BNAME", user),
                                           text_place(u"PASSWORD", old),
                                           text_place(u"NEW_PASSWORD", fresh),
                                           {}};
        ZopGetDataU(handle, importing, nullptr);
        received = trimmed(user) + u" " + trimmed(old) + u" " + trimmed(fresh);
        return fresh[0] == u' ' ? ZopRaiseU(handle, u"WEAK")
                                : ZopSendDataU(handle, nullptr, nullptr);
      },
      nullptr);
  ZopRegisterPasswordChangerU([](void* failed, VEM_UC*, u32) { return failures_told += !!failed; });
  EXPECT_EQ(ZopRegisterPasswordChangerU(nullptr), ZOP_INVALID_PARAMETER);
  zop_settings.trace_dump_level = 1;

  for (const auto& [release, scrambled] : {std::pair(u"46B", 0u), {u"46C", 3u}, {u"640", 3u}}) {
    reconnect();
    ASSERT_EQ(call(u"ZOP_PING"), ZOP_OK);
    ZopCntl& connection = block_of(client);
    set_text(connection.partner.release, release);
    connection.traced = true;
    sent_by(kRoleClient);
    EXPECT_EQ(zop_changepass(&connection, client, u"ME", u"~~~~~~~~~~", u"^^^^"), ZOP_OK);
    EXPECT_EQ(received, u"ME ~~~~~~~~ ^^^^");
    EXPECT_EQ(containers(sent_by(kRoleClient), kIdScrambledValue).size(), scrambled);
    EXPECT_FALSE(connection.scramble_values || connection.secret_call);
  }
  EXPECT_EQ(zop_changepass(&block_of(client), client, u"ME", u"~~~~", u" "), ZOP_EXCEPTION);
  EXPECT_EQ(failures_told, 1);
  hang_up();
  const std::string trace = trace_file();
  EXPECT_TRUE(contains(trace, "Exception 'WEAK' by SUSR_USER_CHANGE_PASSWORD_ZOP"));
  for (const char* secret : {"~~", "~.~", "7E007E00", "^^", "^.^", "5E005E00"}) {
    EXPECT_FALSE(contains(trace, secret)) << secret;
  }
}

TEST_F(ConnectionServiceTest, TellsTheStatisticsOfAClient) {
  connect();
  ASSERT_EQ(call(u"ZOP_PING"), ZOP_OK);
  set_text(block_of(client).statistics.caller, u"SOMEONE");
  ZOP_STATISTIC record;
  ASSERT_EQ(ZopStatisticU(client, &record), ZOP_OK);
  EXPECT_EQ(TextView(record.function), u"ZOP_PING");
  EXPECT_EQ(record.calls, 1);
  EXPECT_EQ(record.sent_bytes, sent_by(kRoleClient).size());
  EXPECT_EQ(record.caller[0], 0);
  EXPECT_EQ(ZopStatisticU(client, nullptr), ZOP_INVALID_PARAMETER);
  EXPECT_EQ(ZopStatisticU(0, &record), ZOP_INVALID_HANDLE);
}

TEST_F(ConnectionServiceTest, NeverCallsAConnectionProtectedThatHasNoConversation) {
  ScriptedTransport local(16000, kTypeSharedMemory);
  u32 mode = 7;
  EXPECT_EQ(ZopQapModeU(local.open(), &mode), ZOP_OK);
  EXPECT_EQ(mode, 0u);
  EXPECT_EQ(ZopQapModeU(999, &mode), ZOP_FAILURE);
}

TEST_F(ConnectionServiceTest, KnowsNoNamesWithoutProtection) {
  connect();
  u32 mode;
  VEM_UC name[10];
  u8 key[10];
  EXPECT_EQ(ZopQapPartnerNameU(client, name, 10), ZOP_FAILURE);
  ZOP_ERROR_INFO_EX error;
  EXPECT_EQ(ZopQapNameToAclKeyU(u"missing", u"p:me", key, 10, &mode, &error), ZOP_FAILURE);
  EXPECT_EQ(error.group, ZOP_ERROR_COMMUNICATION);
  EXPECT_EQ(ZopQapAclKeyToNameU(nullptr, nullptr, 0, nullptr, 0, nullptr), ZOP_FAILURE);
}

using ServicesWithoutAConnection = UnstartedLibraryTest;

TEST_F(ServicesWithoutAConnection, TranslateLanguages) {
  VEM_UC key[2], iso[3];
  ASSERT_EQ(ZopIsoLangToVemU(u"ES", key), ZOP_OK);
  EXPECT_EQ(TextView(key), u"S");
  ASSERT_EQ(ZopVemLangToIsoU(key, iso), ZOP_OK);
  EXPECT_EQ(TextView(iso), u"ES");
  EXPECT_EQ(ZopIsoLangToVemU(u"\u00C4\u00D6", key), ZOP_FAILURE);
  EXPECT_EQ(ZopIsoLangToVemU(nullptr, key), ZOP_INVALID_PARAMETER);
  EXPECT_EQ(ZopVemLangToIsoU(key, nullptr), ZOP_INVALID_PARAMETER);
}

TEST_F(ServicesWithoutAConnection, MakeIdsThatDiffer) {
  Uuid first = {}, second = {};
  ASSERT_EQ(ZopCreateUuidU(first.data()), ZOP_OK);
  ASSERT_EQ(ZopCreateUuidU(second.data()), ZOP_OK);
  EXPECT_NE(first, second);
  EXPECT_EQ(ZopCreateUuidU(nullptr), ZOP_INVALID_PARAMETER);
}

TEST_F(ServicesWithoutAConnection, SendTheThreadsDeveloperTraceIntoItsStreamAlone) {
  static constexpr VEM_UC kTraceModule[] = u"test";
  const std::filesystem::path path = folder.path / "own.trc";
  EXPECT_EQ(ZopSetKernoTraceFileU(nullptr), 0);
  std::thread([&] {
    ZopInitU();
    std::FILE* const stream = std::fopen(path.c_str(), "w");
    ZopSetKernoTraceLevelU(0);
    ASSERT_EQ(ZopSetKernoTraceFileU(stream), 1);
    TRACE_ERROR(u"at level 0");
    ZopSetKernoTraceLevelU(3);
    TRACE_ERROR(u"at level 3");
    std::thread([] { TRACE_ERROR(u"another's"); }).join();
    std::fclose(stream);
  }).join();
  TRACE_ERROR(u"another's");
  std::string text;
  std::getline(std::ifstream(path), text, '\0');
  EXPECT_FALSE(contains(text, "at level 0"));
  EXPECT_TRUE(contains(text, "at level 3")) << text;
  EXPECT_FALSE(contains(text, "another's")) << text;
}

TEST_F(ServicesWithoutAConnection, TurnANameIntoItsKeyAndBack) {
  const std::u16string library = text_from_system(stand_in::kPlainMechanism);
  u8 key[100];
  u32 length;
  VEM_UC name[100];
  ZOP_ERROR_INFO_EX error;
  ASSERT_EQ(ZopQapNameToAclKeyU(library.c_str(), u"p:me", key, 100, &length, &error), ZOP_OK)
      << testing::PrintToString(error.message);
  ASSERT_EQ(ZopQapAclKeyToNameU(library.c_str(), key, length, name, 100, &error), ZOP_OK);
  EXPECT_EQ(TextView(name), u"p:me");
}

}  // namespace connection_services_test
