// Protected conversations with the test mechanism: the messages of the handshake, and the calls
// that a remote call does not use.
#include "gateway/protected_data.h"

#include <fstream>
#include <future>

#include "gateway/accept_conversation.h"
#include "gateway/conversation_steps.h"
#include "gateway/open_send_receive.h"
#include "gateway/protected_conversation.h"
#include "gateway/register_program.h"
#include "gateway/send_and_receive.h"
#include "gateway/test_conversation.h"
#include "platform/process.h"
#include "platform/test_folder.h"
#include "security/test_mechanisms.h"
#include "security/test_sessions.h"
#include "stand_in/gateway.h"

namespace protected_data_test {

using namespace conversation_test;
using namespace session_test;

// The conversation is the acceptor, and the test its initiator.
class ProtectedData : public ConversationTest {
 protected:
  void connect_protected() {
    connect();
    *conv->qap_data = {.lib = u"libtest_mechanism.so", .mode = kQapModeOn};
    ASSERT_EQ(STIQapSetUpAccp(conv), CM_OK);
  }
  void SetUp() override {
    connect_protected();
    ASSERT_EQ(QapSessionInit(&client.handle), QAP_OK);
    ASSERT_EQ(QapSessionInitiator(client, 1, 0, "p:server"), QAP_OK);
  }

  // The frame of the next request that has a trailer.
  std::string frame_sent() {
    last = request();
    return last.size() >= 88 ? last.substr(80, last.size() - 88) : "";
  }

  // Lets the conversation receive while the partner sends `before` and a new INIT in one block.
  Received receive_after_handshake(const std::string& before, const std::string& data, u32 rc = 0,
                                   u32 room = 100) {
    answer(answer_with(0, before + client.output(data).frame));
    auto received = std::async(std::launch::async, [=, this] { return receive(room); });
    EXPECT_EQ(number_at(request(), 48), appc::kMaxBlock);
    EXPECT_EQ(client.input(frame_sent()).code, QAP_OK);
    answer(answer_with(rc, client.output(data).frame));
    return received.get();
  }

  const LoadedMechanism mechanism;
  Session client;  // made before the start, so without a handle
  std::string last;
};

TEST_F(ProtectedData, ABlockComesWholeAndIsHandedOutInPieces) {
  EXPECT_EQ(receive_after_handshake("", "0123456", 0, 4), (Received{CM_OK, "0123", 3, 0}));
  EXPECT_EQ(request_of(last), appc::VEM_SEND);
  EXPECT_EQ(last[10], 40);
  EXPECT_EQ(last.substr(30, 2), "\5\x0C");
  EXPECT_EQ(last.substr(40, 12), "C0000001" + four_bytes(34048));
  EXPECT_EQ(last.substr(last.size() - 8), four_bytes(last.size() - 88) + four_bytes(34048));
  EXPECT_EQ(receive(4), (Received{CM_OK, "456", 2, 1}));
  EXPECT_TRUE(nothing_was_sent());
}

TEST_F(ProtectedData, HeldDataOutlastsAHandshake) {
  ASSERT_EQ(send("held"), CM_OK);
  auto flushed = std::async(std::launch::async, [this] { return STFLUS(id, nullptr); });
  answer(answer_with(0, client.input(frame_sent()).frame));
  answer(answer_with(0, client.input(frame_sent()).frame));
  EXPECT_EQ(flushed.get(), CM_OK);
  const std::string sent = request();
  EXPECT_EQ(sent[10], appc::GW_QAP_ACTIVE);
  EXPECT_EQ(client.input(sent.substr(80)).data, "held");
}

TEST_F(ProtectedData, NoDataIsLostBeforeARenewalNorWithTheEndAfterIt) {
  ASSERT_EQ(receive_after_handshake("", "first").data, "first");
  const std::string early(30000, 'e'), late(30000, 'l');
  const std::string before = client.output(early).frame;
  mechanism->clock += 35500;
  EXPECT_TRUE(receive_after_handshake(before, late, CM_DEALLOCATED_NORMAL, 30000).data == early);
  EXPECT_TRUE(receive(30000) == (Received{CM_DEALLOCATED_NORMAL, late, 2, 1}));
  EXPECT_TRUE(is_gone());
}

TEST_F(ProtectedData, AReceiveThatRunsOutOfTimeLeavesTheHandshakeToTheNext) {
  ASSERT_EQ(receive_after_handshake("", "first").data, "first");
  const std::string before = client.output("before ").frame;
  mechanism->clock += 35500;
  answer(answer_with(0, before + client.output("x").frame));
  set_timeout(200);
  EXPECT_EQ(receive(), Received{CM_VEM_TIMEOUT_RETRY});
  request();
  EXPECT_EQ(client.input(frame_sent()).code, QAP_OK);
  answer(answer_with(0, client.output("and after").frame));
  EXPECT_EQ(receive().data, "before and after");
}

// The reply of a server whose context nears its end.
TEST_F(ProtectedData, ABusyPartnerMayTakeAsLongForARenewalAsTheOldContextLasts) {
  for (const bool answers : {true, false}) {
    SCOPED_TRACE(answers);
    if (!answers) {
      mechanism->context_lifetime = 2;
      connect_protected();
      QapSessionDone(&client.handle);
      ASSERT_EQ(QapSessionInit(&client.handle), QAP_OK);
      ASSERT_EQ(QapSessionInitiator(client, 1, 0, "p:server"), QAP_OK);
    }
    ASSERT_EQ(receive_after_handshake("", "call").data, "call");
    mechanism->clock += answers ? 35500 : 1;
    conv->connect_timeout = 5;
    ASSERT_EQ(send("reply"), CM_OK);
    auto flushed = std::async(std::launch::async, [this] { return STFLUS(id, nullptr); });
    const std::string asked = frame_sent();
    platform::sleep_ms(100);
    if (answers) {
      answer(answer_with(0, client.input(asked).frame));
      answer(answer_with(0, client.input(frame_sent()).frame));
    }
    EXPECT_EQ(flushed.get(), answers ? CM_OK : CM_PRODUCT_SPECIFIC_ERROR);
    if (answers) {
      EXPECT_EQ(client.input(request().substr(80)).data, "reply");
    }
  }
}

TEST_F(ProtectedData, WhoOnlyLooksDoesNotWaitForABusyPartner) {
  ASSERT_EQ(receive_after_handshake("", "call").data, "call");
  mechanism->clock += 35500;
  conv->connect_timeout = -1;
  ASSERT_EQ(send("reply"), CM_OK);
  set_timeout(0);
  EXPECT_EQ(receive(), Received{CM_VEM_TIMEOUT_RETRY});
  const i64 start = platform::monotonic_ns();
  for (int i = 0; i < 10; ++i) EXPECT_EQ(receive(), Received{CM_VEM_TIMEOUT_RETRY});
  EXPECT_LT(network_test::elapsed_ms(start), 900);

  for (int steps = 0; steps < 2; ++steps) {
    answer(answer_with(0, client.input(frame_sent()).frame));
    ASSERT_EQ(NiPeek(conv->ni_hdl, 5000), 0);
    EXPECT_EQ(receive(), Received{CM_VEM_TIMEOUT_RETRY});
  }
  EXPECT_EQ(client.input(frame_sent()).data, "reply");
  answer(answer_with(0, client.output("next").frame));
  ASSERT_EQ(NiPeek(conv->ni_hdl, 5000), 0);
  EXPECT_EQ(receive().data, "next");
}

// That of the main thread; empty where a sanitizer keeps one of its own.
std::string_view heap_of_c_library() {
  std::ifstream map("/proc/self/maps");
  std::uintptr_t start = 0, end = 0;
  for (std::string line; std::getline(map, line);) {
    if (line.ends_with("[heap]")) std::sscanf(line.c_str(), "%lx-%lx", &start, &end);
  }
  return {reinterpret_cast<const char*>(start), end - start};
}

// It may be a logon.
TEST_F(ProtectedData, HeldDataIsNotLeftInTheHeap) {
  constexpr std::string_view kTicket = "a logon ticket";
  char secret[5000] = {};  // of a size that nothing else uses
  const u32 length = sizeof secret;
  std::ranges::copy(kTicket, secret + length / 2);
  u32 unused;
  ASSERT_EQ(STSEND(id, secret, &length, &unused, nullptr), CM_OK);
  conv->connect_timeout = 5;
  EXPECT_EQ(STFLUS(id, nullptr), CM_PRODUCT_SPECIFIC_ERROR);
  EXPECT_TRUE(is_gone());
  const std::string_view heap = heap_of_c_library();
  if (heap.empty()) GTEST_SKIP() << "there is no such heap";
  EXPECT_EQ(heap.find(kTicket), heap.npos);
}

TEST_F(ProtectedData, NeitherSilenceNorChatterOutlastsTheTimeForAHandshake) {
  std::string of_unknown_type = forged(FR_REJECTED);  // which is answered
  of_unknown_type[8] = 20;
  for (const int frames : {1, 2000}) {
    for (const bool sends : {false, true}) {
      SCOPED_TRACE(std::to_string(frames) + (sends ? " to a sender" : " to a receiver"));
      connect_protected();
      conv->connect_timeout = 5;
      for (int i = 0; i < frames; ++i) answer(answer_with(0, of_unknown_type));
      if (sends) {
        ASSERT_EQ(send("held"), CM_OK);
        EXPECT_EQ(STFLUS(id, nullptr), CM_PRODUCT_SPECIFIC_ERROR);
      } else {
        EXPECT_EQ(receive(), Received{CM_PRODUCT_SPECIFIC_ERROR});
      }
      EXPECT_EQ(error_field(ERR_FLD_RC), std::to_string(NIETIMEOUT));
      EXPECT_TRUE(is_gone());
    }
  }
}

TEST_F(ProtectedData, DataInTheClearEndsTheConversationAndThePartnerIsTold) {
  ASSERT_EQ(receive_after_handshake("", "first").data, "first");
  answer(answer_with(0, forged(FR_DATA_OPEN, "", "forged")));
  EXPECT_EQ(receive(), (Received{CM_PRODUCT_SPECIFIC_ERROR}));
  EXPECT_EQ(error_field(ERR_FLD_RC), "-27");
  request();
  const std::string sent = request();
  EXPECT_EQ(request_of(sent), appc::DEALLOCATE);
  EXPECT_EQ(sent.substr(32, 8), four_bytes(6) + four_bytes(766));
  EXPECT_TRUE(is_gone());
}

TEST(ProtectedOpening, OneCallOpensShakesHandsSendsAndReceives) {
  const LoadedMechanism mechanism;
  std::string opening;
  stand_in::Gateway gateway({.observe = [&](stand_in::ByteView message) {
    if (message.size() > 80 && message[1] == appc::VEM_INIT)
      opening.assign(message.begin(), message.end());
  }});
  const std::string port = std::to_string(gateway.port());
  const TestFolder folder;
  std::ofstream(folder.path / "sideinfo")
      << "DEST=SAFE\nGWHOST=127.0.0.1\nGWSERV=" << port << "\nPROTOCOL=R\nTP=ORDERS\nQAP_MODE=1\n"
      << "QAP_LIB=libtest_mechanism.so\nQAP_PARTNERNAME=p:server\n";
  platform::set_environment("SIDE_INFO", (folder.path / "sideinfo").c_str());

  const CpicQapData protection = {.myname = u"p:server", .mode = kQapModeOn};
  u32 handle = 0;
  ASSERT_EQ(VEM_CMREGTP2(u"ORDERS", u"127.0.0.1", text_from_system(port).c_str(), &handle,
                         &protection, nullptr),
            CM_OK);
  ASSERT_TRUE(gateway.await_registration("ORDERS"));
  auto served = std::async(std::launch::async, [=] {
    u8 id[8];
    char data[20] = {};
    u32 room = sizeof data, reply = 5, length = 0, unused;
    EXPECT_EQ(VEM_CMACCPTP(handle, 30, id, nullptr), CM_OK);
    EXPECT_EQ(CMRCV(id, data, &room, &unused, &length, &unused, &unused, nullptr), CM_OK);
    EXPECT_EQ(STSEND(id, "reply", &reply, &unused, nullptr), CM_OK);
    STDEAL(id, nullptr);
    return std::string(data, length);
  });

  u8 id[8];
  char buffer[20] = "call";
  u32 send_length = 4, room = sizeof buffer, length = 0, unused;
  EXPECT_EQ(
      VEM_CMVINIT(id, u"SAFE", nullptr, nullptr, nullptr, nullptr, nullptr, buffer, &send_length,
                  &room, &unused, &length, &unused, &unused, nullptr, kOpSend | kOpReceive),
      CM_DEALLOCATED_NORMAL);
  EXPECT_EQ(std::string(buffer, length), "reply");
  EXPECT_EQ(served.get(), "call");
  EXPECT_EQ(opening.substr(80, 9), "QAPFRAME\2");
  EXPECT_EQ(opening.substr(opening.size() - 268 + 188, 8),
            four_bytes(opening.size() - 348) + four_bytes(34048));
}

}  // namespace protected_data_test
