#include "gateway/register_program.h"

#include "gateway/accept_conversation.h"
#include "gateway/test_connects.h"
#include "network/network_calls.h"

namespace connect_test {
namespace register_program_test {

class RegisterProgram : public ConnectTest {
 protected:
  ~RegisterProgram() override { EXPECT_EQ(cpic::conversations_in_use(), 0); }

  static void break_connection() { NiShutdownHandle(cpic::conversation_at(0)->ni_hdl, 2); }

  u8 id[8] = {};
};

TEST_F(RegisterProgram, RegistersAndWithdraws) {
  const u32 handle = register_orders();
  EXPECT_EQ(request[1], 11);
  EXPECT_EQ(cpic::own_name().text, u"ORDERS"s);
  const std::string own_id = "H" + std::to_string(cpic::conversation_at(0)->ni_hdl) + "       ";

  EXPECT_EQ(VEM_CMUNACCPTP(handle, nullptr), 25u);
  EXPECT_EQ(error_field(ERR_FLD_ERROR),
            "Invalid register state (INIT) to perform function VEM_CMUNACCPTP");
  EXPECT_EQ(VEM_CMACCPTP(handle, 0, id, nullptr), CM_VEM_TIMEOUT_RETRY);
  EXPECT_EQ(VEM_CMUNACCPTP(handle, nullptr), 0u);
  EXPECT_EQ(VEM_CMUNREGTP(handle, nullptr), 0u);
  EXPECT_EQ(VEM_CMUNREGTP(handle, nullptr), 19u);

  EXPECT_EQ(next_message().substr(40, 8), own_id.substr(0, 8));
  EXPECT_EQ(next_request(), appc::VEM_UNACCPTP);
  EXPECT_EQ(next_request(), appc::VEM_UNREGTP);
  EXPECT_TRUE(peer.at_end());
}

// Or a server whose gateway has gone without a word would wait for ever.
TEST_F(RegisterProgram, HasASilentGatewayAskedWhetherItIsStillThere) {
  const u32 handle = register_orders();
  const struct {
    i32 level, option;
    u32 value;
  } expected[] = {{SI_SOL_SOCKET, SI_SO_KEEPALIVE, 1},
                  {SI_IPPROTO_TCP, SI_TCP_KEEPIDLE, 300},
                  {SI_IPPROTO_TCP, SI_TCP_KEEPINTVL, 60},
                  {SI_IPPROTO_TCP, SI_TCP_KEEPCNT, 5}};
  for (const auto& [level, option, value] : expected) {
    u32 found = 0;
    u32 unused = 0;
    EXPECT_EQ(platform::socket_option(static_cast<i32>(handle), level, option, &found, &unused), 0);
    EXPECT_EQ(found, value) << option;
  }
  EXPECT_EQ(VEM_CMUNREGTP(handle, nullptr), 0u);
}

TEST_F(RegisterProgram, RefusesBadNames) {
  const std::u16string cases[][4] = {
      {u"", u"h", u"s", u"parameter=tpname / value=<NULL>"},
      {u"A*", u"h", u"s", u"parameter=tpname / value=A*"},
      {std::u16string(65, u'p'), u"h", u"s", u"parameter=tp_name_length / value=65 (max: 64)"},
      {u"p", u"", u"s", u"parameter=gwhost /"},
      {u"p", std::u16string(2049, u'h'), u"s", u"parameter=gwhost_length"},
      {u"p", u"h", u"", u"parameter=gwserv"},
  };
  for (const auto& [tpname, host, gwserv, text] : cases) {
    u32 handle = 0;
    EXPECT_EQ(VEM_CMREGTP(tpname.c_str(), host.c_str(), gwserv.c_str(), &handle, nullptr), 19u);
    EXPECT_NE(std::u16string(ErrGetFld(ERR_FLD_ERROR)).find(text), text.npos)
        << error_field(ERR_FLD_ERROR);
  }
}

TEST_F(RegisterProgram, ARefusalCostsNoConnection) {
  for (const std::string& answer : {refusal(720), with(acceptance(), 54, "\7"), "short"s}) {
    u32 handle = 0;
    auto gateway = answering(message(answer));
    EXPECT_EQ(VEM_CMREGTP(u"ORDERS", kHost, service.c_str(), &handle, nullptr), 20u);
    gateway.wait();
    peer.receive(4 + 512);
    EXPECT_TRUE(peer.at_end());
  }
}

TEST_F(RegisterProgram, ALostWaitEndsTheRegistration) {
  const u32 handle = register_orders();
  EXPECT_EQ(VEM_CMACCPTP(handle, 0, id, nullptr), CM_VEM_TIMEOUT_RETRY);
  break_connection();
  EXPECT_EQ(VEM_CMUNACCPTP(handle, nullptr), 20u);
  EXPECT_EQ(error_field(ERR_FLD_COMPONENT), "NI (network interface)");
}

TEST_F(RegisterProgram, ALostRegistrationKeepsItsHandleUntilItsOwnerHasHeard) {
  const u32 handle = register_orders();
  peer.send(message(header(appc::VEM_REGTP, "S0000001")));
  ASSERT_EQ(VEM_CMACCPTP(handle, 5, id, nullptr), 0u);
  EXPECT_EQ(VEM_CMUNREGTP(handle, nullptr), 19u);
  break_connection();
  ErrClear();
  STIDEAL(STISearchConv(id, 0));
  EXPECT_FALSE(ErrHasInfo());

  const u32 other = register_orders();
  EXPECT_NE(other, handle);
  EXPECT_EQ(VEM_CMACCPTP(handle, 5, id, nullptr), 20u);
  EXPECT_EQ(VEM_CMUNREGTP(other, nullptr), 0u);
}

TEST_F(RegisterProgram, CountsAndCancelsRegistrations) {
  std::vector<u32> n(4, 9);
  const auto count = [&](const std::string& numbers) {
    const auto gateway = answering(message(acceptance()) + message(numbers));
    return VEM_CMNOREGTP(u"ORD*", kHost, service.c_str(), &n[0], &n[1], &n[2], &n[3], nullptr);
  };
  EXPECT_EQ(count("\1\6\0\1\0\2\0\3"s), 0u);
  EXPECT_EQ(request[1], 14);
  EXPECT_EQ(n, (std::vector<u32>{262, 1, 2, 3}));
  EXPECT_EQ(count("sixsix"), 20u);
  EXPECT_EQ(count("nine nine"), 20u);
  EXPECT_EQ(n, std::vector<u32>(4, 0));

  auto gateway = answering(message(acceptance()) + message("\0\5\0\4\7\7\7\7"s));
  EXPECT_EQ(VEM_CMCANCREGTP(u"ORD*", kHost, service.c_str(), &n[0], &n[1], nullptr), 0u);
  gateway.wait();
  EXPECT_EQ(request[1], 16);
  EXPECT_EQ(n, (std::vector<u32>{5, 4, 0, 0}));
}

}  // namespace register_program_test
}  // namespace connect_test
