#include "api/logon_check.h"

#include "api/test_opens.h"
#include "core/connection_memory.h"

namespace logon_check_test {

constexpr char kChange[] = "SUSR_USER_CHANGE_PASSWORD_ZOP";

class LogonCheck : public OpenTest {
 protected:
  // Time passes only while the library sleeps.
  LogonCheck() {
    platform::services.monotonic_ns = [] { return now_ns; };
    platform::services.sleep_until_ns = [](i64 end_ns) { now_ns = end_ns; };
    serve(kChange);
  }

  void demand_new_password(const VEM_UC* password, i32 answer = 0) {
    static const VEM_UC* given;
    static i32 result;
    given = password;
    result = answer;
    functions["ZOPPING"] = [this](auto&) {
      block_of(newest).logon.password_state = 1;
      return stand_in::Reply();
    };
    ZopRegisterPasswordChangerU([](void* failed, VEM_UC* buffer, u32 bytes) {
      if (!failed) store_text(buffer, bytes / sizeof(VEM_UC), given, 0);
      return result;
    });
  }

  std::size_t changes_asked_for() const {
    return std::ranges::count(calls, kChange, &stand_in::Call::function);
  }
  // Of the last change of a password.
  std::string parameter(const char* name) {
    const auto change =
        std::ranges::find(calls.rbegin(), calls.rend(), kChange, &stand_in::Call::function);
    return change != calls.rend() ? change->decode(change->parameters[name]) : "none";
  }

  // Of an open that must fail and leave nothing behind.
  std::string failure(const std::string& more = "") {
    EXPECT_EQ(open(kSystem + more), 0u);
    EXPECT_EQ(transport.count("close"), transport.count("open"));
    EXPECT_EQ(connections_in_use(), 0);
    return std::to_string(error.group) + " " + shown(error.key) + ": " + shown(error.message);
  }

  inline static i64 now_ns = 0;
};

TEST_F(LogonCheck, ProvesTheLogonAndLearnsTheReleaseWithoutSleeping) {
  std::string record(200, ' ');
  record.replace(111, 4, "46C ").replace(152, 4, "46D ");
  stand_in::Reply reply;
  reply.parameters["ZOPSI_EXPORT"] = Bytes(record.begin(), record.end());
  serve("ZOP_SYSTEM_INFO", reply);

  const ZopCntl& connection = block_of(open(kSystem + "TRACE=1"));
  ASSERT_EQ(called(), "ZOPPING ZOP_SYSTEM_INFO");
  EXPECT_EQ(calls[0].client + calls[0].user, "XXXME");
  EXPECT_EQ(narrow(connection.logon.client), "   ");
  EXPECT_EQ(shown(connection.partner.release) + shown(connection.partner.kernel_release), "46C46D");
  EXPECT_EQ(now_ns, 0);
  EXPECT_TRUE(contains(trace_file(), "<<< ZopOpenEx succesfull"));
  EXPECT_FALSE(contains(trace_file(), "=secret"));
}

TEST_F(LogonCheck, IsLeftOutOnRequestAndForPrograms) {
  EXPECT_NE(open(kSystem + "LCHECK=0"), 0u);
  EXPECT_NE(open("TYPE=E GWHOST=g GWSERV=3 TPNAME=t NEWPASS=new"), 0u);
  EXPECT_EQ(transport.count("write"), 0u);
}

TEST_F(LogonCheck, NoticesAQuickAnswerQuickly) {
  static decltype(ZopDriver::listen) listen;
  listen = transport.driver.listen;
  transport.driver.listen = [](ZopDriverBlock* block, u8* buffer, u32 room, u32* received) {
    return now_ns < 1'000'000 ? -1 : listen(block, buffer, room, received);
  };
  transport.install();
  EXPECT_NE(open(kSystem), 0u);
  EXPECT_LT(now_ns, 2'000'000);
}

TEST_F(LogonCheck, GivesUpAfterItsTime) {
  EXPECT_EQ(ZopSetSystemTimeoutU(1000), 0);
  EXPECT_EQ(ZopSetSystemTimeoutU(-2), 1);
  EXPECT_EQ(zop_settings.logon_timeout_s, 60);
  EXPECT_EQ(ZopSetSystemTimeoutU(5999), 0);

  const std::pair<const char*, std::string> silences[] = {
      {"ZOPPING", ""},
      {"ZOP_SYSTEM_INFO", "TRACE=1"},
      {"ZOP_SYSTEM_INFO", "TYPE=2 DEST=OLD GWHOST=g GWSERV=3300"},
      {"ZOP_PING", "NEWPASS=new"},
      {kChange, "NEWPASS=new"},
      {"ZOPPING", "USE_DIRODI=1"},
      {"SYSTEM_ZOP_VERSION_3_INIT", "USE_DIRODI=1"},
  };
  for (const auto& [function, more] : silences) {
    SCOPED_TRACE(function + (" " + more));
    const auto answering = std::exchange(
        functions[function], [&](auto&) { return server_answers = false, stand_in::Reply(); });
    now_ns = 0;
    EXPECT_EQ(failure(more), "103 ZOP_ERROR_LOGON_FAILURE: Timeout");
    EXPECT_NEAR(now_ns / 1e9, 5, 0.011);
    functions[function] = answering;
    server_answers = true;
  }
  EXPECT_TRUE(contains(trace_file(), ">>> Timeout during release check"));
}

TEST_F(LogonCheck, AsksAnEarlierSystemWhoItIs) {
  std::string record(200, ' ');
  record.replace(111, 4, "50F1");
  stand_in::Reply reply;
  reply.parameters["ZOPSI_EXPORT"] = Bytes(record.begin(), record.end());
  serve("ZOP_SYSTEM_INFO", reply);
  const ZOP_HANDLE handle = open("TYPE=2 DEST=OLD GWHOST=g GWSERV=3300" + kLogon);
  EXPECT_EQ(called(), "ZOP_SYSTEM_INFO");
  EXPECT_EQ(shown(block_of(handle).partner.release), "50F1");
}

TEST_F(LogonCheck, TellsWhyItWasRefused) {
  serve("ZOP_SYSTEM_INFO", raising("NOT_ALLOWED"));
  EXPECT_EQ(failure(), "105 NOT_ALLOWED: NOT_ALLOWED");
  serve("ZOPPING", failing("Name or password is incorrect"));
  EXPECT_EQ(failure(), "103 ZOP_ERROR_LOGON_FAILURE: Name or password is incorrect");
  serve("ZOPPING", failing("ERROR 00152"));
  EXPECT_EQ(
      failure(),
      "103 ZOP_ERROR_LOGON_FAILURE: See VEM table T100, message class 00, entry 152 for details");
}

TEST_F(LogonCheck, TellsTheSameWhenAskedLater) {
  const auto expect_the_same = [&](const std::string& connect_string) {
    SCOPED_TRACE(connect_string);
    EXPECT_EQ(open(connect_string), 0u);
    EXPECT_EQ(ZopOpenExU(text_from_utf8(connect_string).c_str(), nullptr), 0u);
    ZOP_ERROR_INFO_EX later;
    EXPECT_EQ(ZopLastErrorExU(&later), 0);
    EXPECT_EQ(later.group, error.group);
    EXPECT_EQ(shown(later.key) + ": " + shown(later.message),
              shown(error.key) + ": " + shown(error.message));
  };
  expect_the_same("TYPE=X");
  serve("ZOP_SYSTEM_INFO", raising("NOT_ALLOWED"));
  expect_the_same(kSystem);
  serve("ZOPPING", failing("Name or password is incorrect"));
  expect_the_same(kSystem);
  functions["ZOPPING"] = [&](auto&) {
    transport.failures["read"] = ZOPIO_ERROR_SYSERROR;
    return stand_in::Reply();
  };
  expect_the_same(kSystem);
}

TEST_F(LogonCheck, ChangesThePasswordFirst) {
  const ZOP_HANDLE handle = open(kSystem + "NEWPASS=better");
  ASSERT_EQ(called(), std::string("ZOP_PING ") + kChange + " ZOPPING");
  EXPECT_EQ(parameter("NEW_PASSWORD"), "BETTER");
  EXPECT_EQ(block_of(handle).logon.password_state, -2);
  ZopCloseU(handle);

  serve(kChange, raising("TOO_SIMPLE"));
  EXPECT_EQ(failure("NEWPASS=123"), "105 TOO_SIMPLE: TOO_SIMPLE");
}

TEST_F(LogonCheck, ANewPasswordIsTheOneThatTheNextLogonSends) {
  for (const auto& [more, old, changed] :
       {std::tuple("", "SECRET", "BETTER"), {"TOUPPER=0 ", "secret", "better"}}) {
    const ZOP_HANDLE handle = open(kSystem + more + "NEWPASS=\"better  \"");
    ASSERT_NE(handle, 0u);
    EXPECT_EQ(parameter("PASSWORD"), old);
    EXPECT_EQ(parameter("NEW_PASSWORD"), changed);
    ZopCloseU(handle);
  }
  const std::size_t changes = changes_asked_for();
  const std::string refusal =
      "103 ZOP_ERROR_LOGON_FAILURE: A new password must not begin with a blank";
  EXPECT_EQ(failure("NEWPASS=\" better\""), refusal);
  demand_new_password(u" better");
  EXPECT_EQ(failure(), refusal);
  EXPECT_EQ(changes_asked_for(), changes);
}

TEST_F(LogonCheck, AsksTheProgramForADemandedPassword) {
  demand_new_password(u"", 1);
  EXPECT_EQ(failure(), "103 ZOP_ERROR_LOGON_FAILURE: ON_ZOP_PASSWORD_EXPIRED failed");
  demand_new_password(u"123");
  serve(kChange, raising("TOO_SIMPLE"));
  EXPECT_EQ(failure(), "105 TOO_SIMPLE: TOO_SIMPLE");

  demand_new_password(u"");
  EXPECT_EQ(block_of(open(kSystem)).logon.password_state, 1);
  demand_new_password(u"fillsall9");
  serve(kChange);
  for (const char* more : {"", "USE_DIRODI=1"}) {
    EXPECT_EQ(block_of(open(kSystem + more)).logon.password_state, -2);
    EXPECT_EQ(parameter("NEW_PASSWORD"), "FILLSALL");
    calls.clear();
  }
}

using LogonValues = OpenTest;

TEST_F(LogonValues, TheTicketIsHandedOutOnce) {
  const ZOP_HANDLE handle = open(kSystem);
  ASSERT_TRUE(zop_assign(block_of(handle).logon.ticket, u"ticket"));
  VEM_UC ticket[7];
  EXPECT_EQ(ZopGetTicketU(handle, nullptr), ZOP_INVALID_PARAMETER);
  ASSERT_EQ(ZopGetTicketU(handle, ticket), ZOP_OK);
  EXPECT_EQ(narrow(ticket), "ticket");
  EXPECT_EQ(ZopGetTicketU(handle, ticket), ZOP_FAILURE);
  block_of(handle).role = kRoleServer;  // which judges each call by it
  ASSERT_TRUE(zop_assign(block_of(handle).logon.ticket, u"ticket"));
  for (int call = 0; call < 2; ++call) EXPECT_EQ(ZopGetTicketU(handle, ticket), ZOP_OK);
  EXPECT_EQ(ZopGetTicketU(0, ticket), ZOP_INVALID_HANDLE);
}

TEST_F(LogonValues, ATicketThatNoCallerHasRoomForIsRefused) {
  const ZOP_HANDLE handle = open(kSystem);
  for (const u32 units : {8698, 8699}) {
    ASSERT_TRUE(zop_assign(block_of(handle).logon.ticket, std::u16string(units, u't')));
    std::u16string room(9000, u'?');
    EXPECT_EQ(ZopGetTicketU(handle, room.data()), units == 8698 ? ZOP_OK : ZOP_FAILURE);
    EXPECT_EQ(room[8699], u'?');
  }
}

TEST_F(LogonCheck, ALateAnswerIsNotTakenForThatOfTheNextCall) {
  const ZOP_HANDLE handle = open(kSystem);
  transport.driver.listen = [](auto...) { return -1; };
  transport.install();
  VEM_UC command[ZOP_GUI_CONNECT_UNITS];
  EXPECT_EQ(ZopGuiPrepareU(handle, ZOP_GUI_BY_LIBRARY, 0, 1, nullptr, command, &error),
            ZOP_CANCELED);
  EXPECT_EQ(shown(error.message), "Timeout");
  serve("Z_REFUSED", raising("NO"));
  VEM_UC* exception;
  EXPECT_NE(ZopCallReceiveU(handle, u"Z_REFUSED", nullptr, nullptr, nullptr, &exception), ZOP_OK);
}

TEST_F(LogonValues, ANewEnqueueKeyLeavesWithTheNextCall) {
  const ZOP_HANDLE handle = open(kSystem);
  EXPECT_EQ(ZopSetEnqueueKeyU(handle, std::u16string(40, u'k').c_str()), ZOP_OK);
  EXPECT_EQ(ZopSetEnqueueKeyU(handle, u""), ZOP_OK);
  VEM_UC key[40], short_key[3];
  EXPECT_EQ(ZopGetEnqueueKeyU(handle, key, 40), ZOP_OK);
  EXPECT_EQ(narrow(key), std::string(32, 'k'));
  EXPECT_EQ(ZopGetEnqueueKeyU(handle, short_key, 3), ZOP_OK);
  EXPECT_EQ(narrow(short_key), "kk");
  EXPECT_EQ(ZopGetEnqueueKeyU(handle, nullptr, 3), ZOP_INVALID_PARAMETER);
  EXPECT_EQ(ZopSetEnqueueKeyU(0, key), ZOP_INVALID_HANDLE);

  ASSERT_EQ(ZopCallU(handle, u"ZOP_PING", nullptr, nullptr), ZOP_OK);
  const Bytes& sent = transport.pieces.back().bytes;
  EXPECT_TRUE(contains(std::string(sent.begin(), sent.end()), std::string(32, 'k')));
}

TEST_F(LogonValues, AClientIdIsServedInItsFormAndCut) {
  const ZOP_HANDLE handle = open(kSystem + "TRACE=1");
  ClientId& received = block_of(handle).client_id;
  received = {.bytes = {static_cast<u8*>(std::memcpy(zop_resize(nullptr, 6), "abcdef", 6)), 6},
              .received_extended = true};
  const auto get = [&](decltype(ZopGetClientIdU) function, u32 size) {
    char id[10];
    const ZOP_RC rc = function(handle, id, &size);
    return std::to_string(rc) + std::string(id, size);
  };
  EXPECT_EQ(get(ZopGetClientIdExU, 10), "0abcdef");
  EXPECT_EQ(get(ZopGetClientIdExU, 4), "0abcd");
  EXPECT_EQ(get(ZopGetClientIdU, 10), "0");
  zop_release(received.bytes);
  received.bytes.length = 6;
  EXPECT_EQ(get(ZopGetClientIdExU, 10), "11");
  EXPECT_EQ(ZopGetClientIdExU(handle, nullptr, nullptr), ZOP_INVALID_PARAMETER);
  EXPECT_TRUE(contains(trace_file(), "Get passport with length is 4\n"));
  EXPECT_TRUE(contains(trace_file(), "Received Passport is lost ?\n"));
}

}  // namespace logon_check_test
