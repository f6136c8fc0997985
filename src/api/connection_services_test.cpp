#include "api/connection_services.h"

#include "api/password_change.h"
#include "api/test_serving.h"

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

}  // namespace connection_services_test
