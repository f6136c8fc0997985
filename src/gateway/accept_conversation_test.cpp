#include "gateway/accept_conversation.h"

#include <gmock/gmock.h>

#include <fstream>
#include <sstream>

#include "gateway/program_arguments.h"
#include "gateway/protected_conversation.h"
#include "gateway/test_connects.h"
#include "platform/process.h"
#include "platform/test_folder.h"
#include "security/test_mechanisms.h"

namespace connect_test {
namespace accept_conversation_test {

constexpr u32 kForever = 0xFFFFFFFF;

std::string passing(const std::string& id = "S0000001") {
  return with(header(appc::VEM_REGTP, id), 78, "\0\7"s);
}
std::string protected_passing() { return with(passing(), 10, "\x20"); }

class AcceptConversation : public ConnectTest {
 protected:
  AcceptConversation() { platform::set_environment("ZOP_TRACE_DIR", folder.path.c_str()); }
  ~AcceptConversation() override { EXPECT_LE(cpic::conversations_in_use(), 0); }

  std::string error_file() const {
    std::stringstream text;
    text << std::ifstream(folder.path / "dev_zop.trc").rdbuf();
    return text.str();
  }

  u32 accept(const std::string& bytes) {
    peer.send(message(bytes));
    return VEM_CMACCPTP(handle, kForever, id, nullptr);
  }

  u32 accept_with(std::vector<std::u16string> arguments) {
    std::vector<const VEM_UC*> argv = {u"server"};
    for (const std::u16string& argument : arguments) argv.push_back(argument.c_str());
    argv.push_back(nullptr);
    VEM_CMACCP(argv.data());
    return STACCP(id, nullptr);
  }

  void expect_refusal(u32 appc_rc, u32 vem_rc) {
    const std::string bytes = next_message();
    ASSERT_GE(bytes.size(), 80u);
    EXPECT_EQ(bytes[1], appc::DEALLOCATE);
    EXPECT_EQ(bytes.substr(32, 8), four_bytes(appc_rc) + four_bytes(vem_rc));
  }

  const TestFolder folder;
  u32 handle = 0;
  u8 id[8] = {};
};

TEST_F(AcceptConversation, ARegistrationServesOneCallerAfterTheOther) {
  handle = register_orders();
  EXPECT_EQ(VEM_CMACCPTP(handle, 0, id, nullptr), CM_VEM_TIMEOUT_RETRY);
  for (const char* caller : {"S0000001", "S0000002"}) {
    peer.send(message(passing(caller)) + message("left over"));
    ASSERT_EQ(VEM_CMACCPTP(handle, kForever, id, nullptr), 0u);
    CpicConv* const conv = STISearchConv(bytes_of(caller), 0);
    ASSERT_NE(conv, nullptr);
    EXPECT_EQ(STISearchConv(id, 0), conv);
    EXPECT_EQ(conv->conn_idx, 7);
    EXPECT_EQ(STIR3LocCheckState(id, cpic_fn::CMSEND, conv, nullptr), 25u);
    u8 second[8];
    EXPECT_EQ(VEM_CMACCPTP(handle, 0, second, nullptr), 25u);

    STIDEAL(conv);
    EXPECT_EQ(next_request(), appc::VEM_ACCPTP);  // once, in spite of the time-out
    EXPECT_EQ(next_request(), appc::VEM_UNACCPTP);
  }
  EXPECT_EQ(VEM_CMUNREGTP(handle, nullptr), 0u);
}

TEST_F(AcceptConversation, TheEndOfAConversationDoesNotWait) {
  handle = register_orders();
  i64 shortest = 1000;
  for (int i = 0; i < 20; ++i) {
    ASSERT_EQ(accept(passing()), 0u);
    const i64 start = platform::monotonic_ns();
    STIDEAL(STISearchConv(id, 0));
    shortest = std::min(shortest, network_test::elapsed_ms(start));
  }
  EXPECT_LT(shortest, 9);
  EXPECT_EQ(VEM_CMUNREGTP(handle, nullptr), 0u);
}

TEST_F(AcceptConversation, WhatIsNoCallerEndsTheRegistration) {
  const struct {
    std::string bytes;
    u32 code;
    const char* error;
  } cases[] = {
      {header(appc::VEM_CANCTP, "H1      "), 18, "474"},
      {with(header(appc::VEM_CANCTP, "H1      "), 36, four_bytes(731)), 18, "731"},
      {header(appc::RECEIVE, "S0000001"), 20, ""},
      {with(passing(), 0, "\5"), 20, "246"},
      {"short", 20, "239"},
  };
  for (const auto& c : cases) {
    handle = register_orders();
    EXPECT_EQ(accept(c.bytes), c.code);
    EXPECT_EQ(error_field(ERR_FLD_RC), c.error);
    EXPECT_EQ(next_request(), appc::VEM_ACCPTP);
    EXPECT_TRUE(peer.at_end());
  }
}

TEST_F(AcceptConversation, AnIdThatIsTakenOrBlankRefusesOnlyThatCaller) {
  CpicConv* const other = new_conversation("S0000001");
  handle = register_orders();
  EXPECT_EQ(accept(passing()), 17u);
  EXPECT_EQ(error_field(ERR_FLD_RC), "736");
  EXPECT_EQ(accept(passing("        ")), 17u);
  EXPECT_EQ(error_field(ERR_FLD_RC), "736");
  EXPECT_EQ(next_request(), appc::VEM_ACCPTP);
  expect_refusal(17, 736);
  ASSERT_EQ(accept(passing("S0000002")), 0u);
  STIDEAL(STISearchConv(id, 0));
  STIDEAL(other);
  EXPECT_EQ(VEM_CMUNREGTP(handle, nullptr), 0u);
}

TEST_F(AcceptConversation, AFullTableRefusesOnlyThatCallerAndSaysSoInTheErrorFile) {
  VEM_CMMAXCONV(1);
  handle = register_orders();
  EXPECT_EQ(accept(passing()), 17u);
  EXPECT_EQ(error_field(ERR_FLD_RC), "466");
  EXPECT_EQ(next_request(), appc::VEM_ACCPTP);
  expect_refusal(17, 466);
  EXPECT_EQ(next_request(), appc::VEM_UNACCPTP);
  EXPECT_EQ(VEM_CMACCPTP(handle, 0, id, nullptr), CM_VEM_TIMEOUT_RETRY);
  EXPECT_EQ(next_request(), appc::VEM_ACCPTP);
  EXPECT_EQ(VEM_CMUNREGTP(handle, nullptr), 0u);
  EXPECT_THAT(error_file(),
              testing::HasSubstr("refuses a caller: max no of 1 conversations exceeded"));
}

TEST_F(AcceptConversation, NothingGoesOnInTheClearThatOneSideWantsProtected) {
  const std::string initiator_without_mode = with(std::string(776, 0), 775, "\1");
  const struct {
    u8 own_mode;
    std::string bytes;
    u32 code;
    const char* error;
  } cases[] = {
      {kQapModeOn, passing(), 17, "767"},
      {kQapModeOff, protected_passing(), 17, "765"},
      {kQapModeNotSet, protected_passing() + initiator_without_mode, 17, "765"},
      {kQapModeOn, protected_passing(), 20, "-1"},
      {kQapModeOn, protected_passing() + "..\xE2", 20, "777"},
  };
  for (const auto& c : cases) {
    const CpicQapData protection = {.mode = c.own_mode};
    const std::size_t written = error_file().size();
    handle = register_orders(&protection);
    EXPECT_EQ(accept(c.bytes), c.code);
    EXPECT_EQ(error_field(ERR_FLD_RC), c.error);
    const bool is_logged =
        error_file().find("refuses a caller: QAP ", written) != std::string::npos;
    EXPECT_EQ(is_logged, c.code == 17);  // the program hears of the others
    EXPECT_EQ(next_request(), appc::VEM_ACCPTP);
    expect_refusal(6, 766);
    EXPECT_EQ(next_request(), appc::VEM_UNACCPTP);
    EXPECT_EQ(VEM_CMUNREGTP(handle, nullptr), c.code == 17 ? 0u : 19u);
    EXPECT_EQ(next_request(), appc::VEM_UNREGTP);
  }
}

TEST_F(AcceptConversation, APartnerFillsOpenSettingsButNamesNoLibrary) {
  const LoadedMechanism mechanism;
  ASSERT_EQ(start_security(QAP_PROGRAM_PLAIN), QAP_OK);
  const CpicQapData protection = {.myname = u"p:me"};
  handle = register_orders(&protection);
  const std::string block = "..caller\0"s + std::string(764, 'x') + "\3\1\2";
  ASSERT_EQ(accept(protected_passing() + block), 0u);
  const CpicQapData& seen = *STISearchConv(id, 0)->qap_data;
  EXPECT_EQ(seen.partnername, u"caller"s);
  EXPECT_EQ(seen.myname, u"p:me"s);
  EXPECT_EQ(seen.lib, u""s);
  EXPECT_EQ(seen.qop, 3);
  STIDEAL(STISearchConv(id, 0));
  EXPECT_EQ(VEM_CMUNREGTP(handle, nullptr), 0u);
}

TEST_F(AcceptConversation, ACallersTraceLevelHoldsInATraceFileUntilTheNextWait) {
  handle = register_orders();
  ASSERT_EQ(accept(with(passing(), 11, "\2")), 0u);
  EXPECT_EQ(DpTrcGetLevel(), 0);  // or all would go to standard error
  STIDEAL(STISearchConv(id, 0));
  std::FILE* const file = std::tmpfile();
  DpTrcSetFile(file);
  ASSERT_EQ(accept(with(passing(), 11, "\2")), 0u);
  EXPECT_EQ(DpTrcGetLevel(), 2);
  STIDEAL(STISearchConv(id, 0));
  EXPECT_EQ(VEM_CMACCPTP(handle, 0, id, nullptr), CM_VEM_TIMEOUT_RETRY);
  EXPECT_EQ(DpTrcGetLevel(), 0);
  EXPECT_EQ(VEM_CMUNREGTP(handle, nullptr), 0u);
  DpTrcSetFile(nullptr);
  std::fclose(file);
}

TEST_F(AcceptConversation, AStartedProgramCallsItsGatewayBack) {
  auto gateway = answering();
  ASSERT_EQ(accept_with({u"overridden", service, u"C17", u"IDX=5", u"GWHOST=127.0.0.1"}), 0u);
  gateway.wait();
  EXPECT_EQ(request.substr(46, 12), "C17     \6\x0B\0\5"s);
  CpicConv* const conv = STISearchConv(bytes_of("C17     "), 0);
  ASSERT_NE(conv, nullptr);
  EXPECT_EQ(conv->conn_idx, 5);
  EXPECT_EQ(conv->state, kStateAccepted);

  const TestPeer first = std::move(peer);
  gateway = answering();
  EXPECT_EQ(accept_with({u"localhost", service, u"C17"}), 17u);
  gateway.wait();
  expect_refusal(17, 736);
  STIDEAL(conv);
  EXPECT_TRUE(first.at_end());
}

// The gateway would let it wait for ever. And a program that asks in a loop must not burn a
// processor.
TEST_F(AcceptConversation, AStartedProgramTakesItsConversationOnce) {
  const auto accept_served = [&](const std::string& answer) {
    const auto gateway = answering(message(answer));
    return accept_with({kHost, service, u"C17"});
  };
  EXPECT_EQ(accept_served(refusal(720)), 20u);
  ASSERT_EQ(accept_served(acceptance()), 0u);
  STIDEAL(STISearchConv(id, 0));
  const i64 start = platform::monotonic_ns();
  EXPECT_EQ(STACCP(id, nullptr), 20u);
  EXPECT_GE(network_test::elapsed_ms(start), 1000);
  EXPECT_EQ(error_field(ERR_FLD_ERROR), "no conversation found with id C17");
}

TEST_F(AcceptConversation, AStartedProgramThatCannotProtectSaysSoAndLeaves) {
  auto gateway = answering(message(with(acceptance(), 55, "\4")));
  EXPECT_EQ(accept_with({kHost, service, u"C17"}), 20u);
  EXPECT_EQ(error_field(ERR_FLD_RC), "-1");
  gateway.wait();
  expect_refusal(6, 766);
  EXPECT_TRUE(peer.at_end());
}

TEST_F(AcceptConversation, AProgramThatIsToldToProtectTakesNoCallerInTheClear) {
  auto gateway = answering();
  ASSERT_EQ(accept_with({kHost, service, u"C17", u"QAP_MODE=1"}), 17u);
  EXPECT_EQ(error_field(ERR_FLD_RC), "767");
  gateway.wait();
  expect_refusal(6, 766);

  platform::set_environment("QAP_MODE", "1");
  handle = register_orders();
  ASSERT_EQ(accept(passing()), 17u);
  EXPECT_EQ(error_field(ERR_FLD_RC), "767");
  EXPECT_EQ(VEM_CMUNREGTP(handle, nullptr), 0u);
}

TEST_F(AcceptConversation, SaysWhichArgumentIsMissing) {
  EXPECT_EQ(STACCP(id, nullptr), 19u);
  EXPECT_EQ(error_field(ERR_FLD_RC), "486");
  const std::pair<std::vector<std::u16string>, const char*> cases[] = {
      {{}, "488"}, {{u"h"}, "489"}, {{u"h", u"s"}, "490"}, {{u"h", u"s", u"TP=p"}, "488"}};
  for (const auto& [arguments, error] : cases) {
    EXPECT_EQ(accept_with(arguments), 20u);
    EXPECT_EQ(error_field(ERR_FLD_RC), error);
  }
}

TEST_F(AcceptConversation, ARegistrationByArgumentsEndsWithItsConversationOrItsTime) {
  for (const bool called : {true, false}) {
    auto gateway = answering(message(acceptance()) + (called ? message(passing()) : ""));
    const u32 code = accept_with(
        {u"TP=ORDERS", u"GWHOST=127.0.0.1", u"GWSERV=" + service, called ? u"" : u"TIMEOUT=0"});
    gateway.wait();
    EXPECT_EQ(code, called ? CM_OK : CM_VEM_TIMEOUT_RETRY);
    if (!called) {
      EXPECT_EQ(error_field(ERR_FLD_RC), std::to_string(TP_NOTREGISTERED));
    }
    STIDEAL(STISearchConv(id, 0));
    EXPECT_EQ(next_message().size(), 512u);
    EXPECT_EQ(next_request(), appc::VEM_ACCPTP);
    EXPECT_EQ(next_request(), appc::VEM_UNREGTP);
    EXPECT_TRUE(peer.at_end());
  }
}

}  // namespace accept_conversation_test
}  // namespace connect_test
