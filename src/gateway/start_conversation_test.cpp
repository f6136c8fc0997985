// Both ways of opening a conversation, against a gateway that follows a script.
#include "gateway/start_conversation.h"

#include <sys/resource.h>

#include <fstream>
#include <thread>

#include "gateway/open_send_receive.h"
#include "gateway/partner_lookup.h"
#include "gateway/test_conversation.h"
#include "platform/failing_allocations.h"
#include "platform/test_folder.h"
#include "stand_in/gateway.h"

namespace start_conversation_test {

using namespace conversation_test;
using namespace std::string_literals;
using network_test::TestPeer;

class StartConversation : public testing::Test {
 protected:
  StartConversation() {
    platform::set_environment("USERNAME", "tester");
    platform::set_environment("SIDE_INFO", (folder.path / "sides").c_str());
  }

  // One connection for each answer, which goes to the first request on it.
  void serve(std::vector<std::string> answers, char version = 6) {
    server = std::jthread([this, answers, version] {
      for (const std::string& answer : answers) {
        const TestPeer& peer = peers.emplace_back(listener.accept());
        peer.receive(4 + 64);
        peer.send(network_test::message(with(std::string(64, '\0'), 54, {version})));
        const std::string length = peer.receive(4);
        if (length.empty()) continue;
        requests.push_back(peer.receive(number_at(length, 0)));
        if (!answer.empty()) peer.send(network_test::message(answer));
      }
    });
  }
  const std::string& request(std::size_t index = 0) {
    if (server.joinable()) server.join();
    return requests.at(index);
  }
  void write_side_info(const std::string& lines) {
    std::ofstream(folder.path / "sides")
        << "DEST=SHOP\nGWHOST=127.0.0.1\nGWSERV=" << system_name(port.c_str()) << '\n'
        << lines;
  }
  u32 open(const CpicQapData* qap = nullptr) {
    return VEM_STINIT3(id, u"<unknown", u"ignored", u"ORDERS", u"127.0.0.1", port.c_str(), u'R', 0,
                       qap, nullptr);
  }

  TestFolder folder;
  const TestPeer listener = TestPeer::listening();
  const std::u16string port = service_of(listener);
  std::vector<TestPeer> peers;
  std::vector<std::string> requests;
  u8 id[8] = {};
  std::jthread server;
};

TEST_F(StartConversation, TheRequestByteByByte) {
  serve({answer_with(0)});
  ASSERT_EQ(open(), CM_OK);
  std::string expected = with(std::string(348, '\0'), 0, "\6\1\7\0\xFF\xFF"s);
  expected =
      with(with(expected, 30, "\5"), 40, "        <unknown        ORDERS  R\1\0\0\0\0\xFF\xFF"s);
  EXPECT_EQ(request(), with(with(expected, 224, "tester      "), 284, "ORDERS"));
  EXPECT_EQ(std::string(id, id + 8), "C0000001");
  EXPECT_EQ(STISearchConv(id, 0)->conn_idx, 5);
}

TEST_F(StartConversation, TheSideInfoFileFillsOnlyWhatIsMissing) {
  write_side_info(
      "PROTOCOL=E\nLU=127.0.0.1\nTP=theirs\nBUFFERING=0\nTRACE_RAW=1\nCONNECT_TIMEOUT=4321\n");
  platform::set_environment("CPIC_TRACE_RAW", "0");
  platform::set_environment("CPIC_WITH_LU_ADDR", "1");
  serve({answer_with(0)});
  ASSERT_EQ(VEM_CMINIT2(id, u"SHOP", nullptr, u"my_long_name ", u"", nullptr, u' ', -1, nullptr),
            CM_OK);
  EXPECT_EQ(request().substr(48, 25), "SHOP    127.0.0.my_long_E");
  EXPECT_EQ(request().substr(80, 10), "127.0.0.1\0"s);
  EXPECT_EQ(request().substr(276, 21), "\x7F\0\0\1\0\0\0\0my_long_name\0"s);
  EXPECT_EQ(request()[10], 1);
  EXPECT_EQ(request()[30], 7);
  const CpicConv* const conv = STISearchConv(id, 0);
  EXPECT_EQ(conv->buffer_state, CPIC_BUFFER_DISABLED);
  EXPECT_EQ(conv->trace_raw, 0);
  EXPECT_EQ(conv->connect_timeout, 4321);
}

TEST_F(StartConversation, SaysWhyItCannotFindThePartner) {
  write_side_info(
      "DEST=NOHOST\nTP=x\nDEST=NOSERV\nGWHOST=h\n"
      "DEST=LETTER\nGWHOST=h\nGWSERV=s\nPROTOCOL=J\n"
      "DEST=MODE\nGWHOST=h\nGWSERV=s\nPROTOCOL=R\nQAP_MODE=ON\n"
      "DEST=HIDDEN\nGWHOST=h\nGWSERV=s\nPROTOCOL=R\nqap_mode\u00A0=ON\n"
      "DEST=COLON\nGWHOST=h\nGWSERV=s\nPROTOCOL=R\n\u200Bqap_mode:1\n");
  const struct {
    const VEM_UC* destination;
    u32 code;
    const char* error;
  } cases[] = {{u"", 775, "775"},      {nullptr, 775, "775"},  {u"OTHER", 20, "472"},
               {u"NOHOST", 20, "479"}, {u"NOSERV", 20, "480"}, {u"SHOP", 20, "481"},
               {u"LETTER", 19, "769"}, {u"MODE", 19, "769"},   {u"HIDDEN", 19, "769"},
               {u"COLON", 20, "769"}};
  for (const auto& [destination, code, error] : cases) {
    EXPECT_EQ(CMINIT(id, destination, nullptr), code) << error;
    EXPECT_EQ(error_field(ERR_FLD_RC), error);
  }
  cpic::settings.use_side_info = false;
  EXPECT_EQ(CMINIT(id, u"SHOP", nullptr), 778u);
  EXPECT_EQ(
      VEM_CMINIT2(id, u"", u"", u"", std::u16string(2049, u'h').c_str(), u"", u' ', 0, nullptr),
      CM_PARAMETER_ERROR);
  EXPECT_EQ(cpic::conversations_in_use(), 0);
}

TEST_F(StartConversation, TheHigherQualityOfTheCallerAndTheSideInfoFileHolds) {
  for (const auto& [usual, asked, entry, expected] :
       {std::array{0, 2, 3, 3}, {0, 3, 1, 3}, {0, 8, 2, 8}, {0, 3, 9, 3}, {1, 8, 2, 2}}) {
    platform::set_environment("QAP_QOP", std::to_string(usual).c_str());
    write_side_info("PROTOCOL=R\nQAP_QOP=" + std::to_string(entry) + "\n");
    cpic::Partner partner;
    partner.destination = u"SHOP";
    partner.qap = {.mode = kQapModeOn, .qop = static_cast<u8>(asked)};
    EXPECT_EQ(cpic::read_side_info(&partner), CM_OK);
    EXPECT_EQ(partner.qap.qop, expected);
  }
}

TEST(JoinedQuality, TheUsualOneIsThatOfTheProfileToo) {
  EXPECT_EQ(stronger_qop(QAP_QOP_DEFAULT, QAP_QOP_INTEGRITY), QAP_QOP_DEFAULT);
  for (const char* limit : {"min", "use"}) {
    platform::set_environment(("qap_data_protection_"s + limit).c_str(), "1");
  }
  EXPECT_EQ(stronger_qop(QAP_QOP_DEFAULT, QAP_QOP_INTEGRITY), QAP_QOP_INTEGRITY);
}

TEST_F(StartConversation, AFileThatCannotBeReadMayHideAWishForProtection) {
  const auto open_with_gateway = [&] {
    return VEM_STINIT3(id, u"SAFE", nullptr, nullptr, u"127.0.0.1", port.c_str(), u'C', 0, nullptr,
                       nullptr);
  };
  serve({answer_with(0)});
  EXPECT_EQ(open_with_gateway(), CM_OK);  // there is none
  std::filesystem::create_symlink("sides", folder.path / "sides");
  EXPECT_EQ(open_with_gateway(), CM_PRODUCT_SPECIFIC_ERROR);
  EXPECT_EQ(error_field(ERR_FLD_ERROR), "failed to open file " + (folder.path / "sides").native());
  std::filesystem::remove(folder.path / "sides");
  write_side_info("DEST=COMMON_PART\nQAP_MODE=1\n");  // for destinations without an entry, too
  EXPECT_EQ(open_with_gateway(), CM_PRODUCT_SPECIFIC_ERROR);
  EXPECT_EQ(error_field(ERR_FLD_RC), std::to_string(C_QAP_MODE_ON));
}

TEST_F(StartConversation, ForWantOfDescriptorsNoWishForProtectionIsLost) {
  EXPECT_EQ(CMINIT(id, u"SAFE", nullptr), 20u);  // after which all libraries are loaded
  write_side_info("DEST=SAFE\nQAP_MODE=1\n");
  rlimit limit;
  getrlimit(RLIMIT_NOFILE, &limit);
  const rlimit none = {0, limit.rlim_max};
  setrlimit(RLIMIT_NOFILE, &none);
  const u32 code =
      VEM_STINIT3(id, u"SAFE", nullptr, nullptr, u"127.0.0.1", u"1", u'C', 0, nullptr, nullptr);
  setrlimit(RLIMIT_NOFILE, &limit);
  EXPECT_EQ(code, CM_PRODUCT_SPECIFIC_ERROR);
  EXPECT_EQ(error_field(ERR_FLD_ERROR), "failed to open file " + (folder.path / "sides").native());
}

TEST_F(StartConversation, ARouteToAnApplicationServerNeedsNoSideInfo) {
  cpic::settings.use_side_info = false;
  serve({answer_with(0)});
  const std::u16string route = u"/H/127.0.0.1/S/" + port;
  ASSERT_EQ(
      VEM_STINIT3(id, nullptr, route.c_str(), nullptr, nullptr, nullptr, u'I', 0, nullptr, nullptr),
      CM_OK);
  EXPECT_EQ(request().substr(80, 10), "127.0.0.1\0"s);
}

TEST_F(StartConversation, ARouteThatWouldBeCutIsRefused) {
  const std::u16string route = u"/H/router" + std::u16string(100, u'r') + u"/H/127.0.0.1/H/server";
  EXPECT_EQ(VEM_STINIT3(id, nullptr, route.c_str(), u"vemdp00", u"127.0.0.1", port.c_str(), u'I', 0,
                        nullptr, nullptr),
            CM_PARAMETER_ERROR);
}

TEST_F(StartConversation, AFailureLeavesNeitherEntryNorConnection) {
  const CpicQapData protection = {.mode = kQapModeOn};
  const struct {
    std::string answer;
    char version;
    const CpicQapData* qap;
    u32 code;
    const char* error;
  } cases[] = {{answer_with(2), 6, nullptr, 2, "772"},
               {"short", 6, nullptr, 20, "239"},
               {"", 7, nullptr, 20, "246"},
               {"", 6, &protection, 20, "-1"},
               {"", 6, nullptr, 20, "-5"}};
  for (const auto& [answer, version, qap, code, error] : cases) {
    STIGetGlob()->timeout = answer.empty() ? 20 : -1;
    serve({answer}, version);
    EXPECT_EQ(open(qap), code);
    EXPECT_EQ(error_field(ERR_FLD_RC), error);
    server.join();
    EXPECT_TRUE(peers.back().at_end());
    EXPECT_EQ(cpic::conversations_in_use(), 0);
  }
  EXPECT_EQ(requests.size(), 3u);  // none in the clear that was to be protected
}

TEST_F(StartConversation, RefusesAProgramsNameWithABlankInIt) {
  serve({""});
  EXPECT_EQ(VEM_STINIT3(id, nullptr, nullptr, u"ORDERS eu", u"127.0.0.1", port.c_str(), u'R', 0,
                        nullptr, nullptr),
            CM_PARAMETER_ERROR);
  EXPECT_EQ(error_field(ERR_FLD_RC), "769");
  EXPECT_EQ(cpic::conversations_in_use(), 0);
}

TEST_F(StartConversation, NeverAsksForAProgramUnderACutName) {
  const auto open_to = [&](const std::u16string& tp) {
    return VEM_STINIT3(id, nullptr, nullptr, tp.c_str(), u"127.0.0.1", port.c_str(), u'R', 0,
                       nullptr, nullptr);
  };
  serve({answer_with(0), answer_with(0), answer_with(0), answer_with(0)});
  for (const auto& tp :
       {std::u16string(64, u'p'), std::u16string(200, u'p'), std::u16string(32, u'\u00E4')}) {
    EXPECT_EQ(open_to(tp), CM_PRODUCT_SPECIFIC_ERROR);
    EXPECT_EQ(error_field(ERR_FLD_RC), "777");
    EXPECT_EQ(cpic::conversations_in_use(), 0);
  }
  EXPECT_EQ(open_to(std::u16string(63, u'p')), CM_OK);
  EXPECT_EQ(request().substr(284), std::string(63, 'p') + '\0');
}

TEST_F(StartConversation, AsksAgainForAnIdThatIsTakenButNotForEver) {
  ASSERT_EQ(VEM_CMMAXCONV(3), CM_OK);
  const std::string first = answer_with(0), second = with(first, 40, "C0000002");
  serve({first, first, second, first, second, with(first, 40, "        ")});
  ASSERT_EQ(open(), CM_OK);
  ASSERT_EQ(open(), CM_OK);
  EXPECT_EQ(std::string(id, id + 8), "C0000002");
  EXPECT_EQ(open(), CM_PRODUCT_SPECIFIC_ERROR);
  EXPECT_EQ(error_field(ERR_FLD_RC), "736");
  EXPECT_EQ(cpic::conversations_in_use(), 2);
  server.join();
  EXPECT_EQ(peers[1].receive(84).substr(4, 2), "\6\x0B");
}

TEST_F(StartConversation, SurvivesALackOfMemory) {
  stand_in::Gateway gateway;
  const std::u16string service = text_from_system(std::to_string(gateway.port()));
  const auto open_and_end = [&] {
    const u32 code = VEM_STINIT3(id, nullptr, u"host", u"tp", u"127.0.0.1", service.c_str(), u'I',
                                 0, nullptr, nullptr);
    STDEAL(id, nullptr);
    return code;
  };
  ASSERT_EQ(open_and_end(), CM_OK);
  const std::ptrdiff_t descriptors = network_test::open_descriptors();
  for (u64 n = 1;; ++n) {
    const FailingAllocation failing(n, FailingAllocation::kAndAllLater);
    const u32 code = open_and_end();
    if (!failing.happened()) break;
    ASSERT_TRUE(code == 0 || code == 20 || code == 26) << code;
    ASSERT_EQ(cpic::conversations_in_use(), 0);
  }
  ASSERT_TRUE(gateway.await_connections(0));
  EXPECT_LE(network_test::open_descriptors(), descriptors);
}

class OpenSendReceive : public StartConversation {
 protected:
  OpenSendReceive() { write_side_info("PROTOCOL=R\nTP=ORDERS\n"); }
  Received call(const std::u16string& password, u32 opcode, const VEM_UC* destination = u"SHOP") {
    char buffer[8] = "call";
    const u32 password_length = static_cast<u32>(password.size()), user_length = 4, type = 2,
              room = 8;
    u32 send_length = 4, length, request_to_send;
    Received got = {};
    VEM_CMVINIT(id, destination, password.c_str(), &password_length, u"user", &user_length, &type,
                buffer, &send_length, &room, &got.data_received, &length, &got.status,
                &request_to_send, &got.rc, opcode);
    got.data.assign(buffer, length);
    return got;
  }
};

TEST_F(OpenSendReceive, OneRequestCarriesAllAndThePasswordStaysOutOfTheTrace) {
  platform::set_environment("CPIC_TRACE_RAW", "1");
  platform::set_environment("CPIC_TRACE_APPCHDR", "1");
  const CapturedTrace trace(3);
  serve({answer_with(0, "a longer reply")});
  EXPECT_EQ(call(u"zzzzzzzz", kOpSend | kOpReceive), (Received{CM_OK, "a longer", 3, 0}));
  ASSERT_EQ(request().size(), 352u);
  EXPECT_EQ(request_of(request()), appc::VEM_INIT);
  EXPECT_EQ(request().substr(30, 2), "\5\x0C");
  EXPECT_EQ(request().substr(80, 4), "call");
  EXPECT_EQ(request().substr(84 + 156, 40), "zzzzzzzz" + four_bytes(8) + "user        " +
                                                four_bytes(4) + four_bytes(2) + four_bytes(4) +
                                                four_bytes(8));
  EXPECT_EQ(STISearchConv(id, 0)->qap_remaining, 6u);
  EXPECT_TRUE(trace.holds(">> long TP     : ORDERS"));
  EXPECT_FALSE(trace.holds("zz"));
}

TEST_F(OpenSendReceive, AsksForNoMoreThanAnAnswerMayBring) {
  const std::string reply(appc::kMaxBlock, 'r');
  serve({answer_with(0, reply)});
  const u32 room = 100000;
  std::string buffer(room, ' ');
  u32 length = 0;
  EXPECT_EQ(VEM_CMVINIT(id, u"SHOP", nullptr, nullptr, nullptr, nullptr, nullptr, buffer.data(),
                        nullptr, &room, nullptr, &length, nullptr, nullptr, nullptr, kOpReceive),
            CM_OK);
  EXPECT_EQ(number_at(request(), 80 + 192), appc::kMaxBlock);
  EXPECT_EQ(buffer.substr(0, length), reply);
}

TEST_F(OpenSendReceive, RefusesBeforeTheGatewayIsAsked) {
  EXPECT_EQ(call(u"pw", kOpSend, u"\xDC00").rc, CM_PRODUCT_SPECIFIC_ERROR);
  EXPECT_EQ(error_field(ERR_FLD_RC), "777");
  EXPECT_EQ(call(u"123456789", kOpSend).rc, CM_PARAMETER_ERROR);
  EXPECT_EQ(call(u"pw", 1).rc, CM_PARAMETER_ERROR);
  EXPECT_EQ(call(u"pw", kOpSend, u"").rc, CM_PROGRAM_PARAMETER_CHECK);
  EXPECT_EQ(call(u"pw", kOpSend, u"OTHER").rc, CM_PRODUCT_SPECIFIC_ERROR);
}

TEST_F(OpenSendReceive, OnlySuccessLeavesAConversation) {
  ASSERT_EQ(VEM_STINIT(nullptr, u"127.0.0.1", port.c_str(), u'R'), CM_OK);
  serve({answer_with(18, "bye"), answer_with(18, "more than was asked for"), answer_with(0),
         answer_with(0)});
  EXPECT_EQ(call(u"pw", kOpReceive, u"OTHER"), (Received{CM_DEALLOCATED_NORMAL, "bye", 2, 1}));
  EXPECT_EQ(cpic::conversations_in_use(), 0);
  EXPECT_EQ(call(u"pw", kOpReceive).rc, CM_OK);  // the end waits behind the rest
  EXPECT_EQ(STDEAL(id, nullptr), CM_OK);
  EXPECT_EQ(call(u"pw", kOpSend).rc, CM_OK);
  EXPECT_EQ(call(u"pw", kOpSend).rc, CM_DEALLOCATED_ABEND);
  EXPECT_EQ(error_field(ERR_FLD_RC), "736");
  EXPECT_EQ(cpic::conversations_in_use(), 1);
  EXPECT_EQ(request().size(), 348u);
}

}  // namespace start_conversation_test
