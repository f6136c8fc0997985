// Login and logout, sending and receiving, old headers, the list of clients, names.

#include <atomic>

#include "groups/administration_requests.h"
#include "groups/client_list.h"
#include "groups/message_errors.h"
#include "groups/message_header.h"
#include "groups/message_names.h"
#include "groups/send_and_receive.h"
#include "groups/test_scripted_server.h"
#include "network/buffered_handles.h"
#include "network/handle_settings.h"
#include "network/message_packets.h"
#include "trace/error_record.h"
#include "trace/trace_test_fixture.h"

namespace attachment_test {

using namespace scripted_server;
using message_server::Name;

class Attachment : public ScriptedServer {
 protected:
  i32 receive(i32 timeout = kPatience) {
    const u8* data = nullptr;
    i32 length = 0;
    const i32 rc = MsReceive(&data, &length, nullptr, nullptr, nullptr, timeout);
    body = data != nullptr ? bytes_at(data, length) : "none";
    return rc;
  }
  static bool error_says(i32 code, const string& words) {
    MsSetErrInfo(code);
    return narrow(ErrGetFld(ERR_FLD_ERROR)).find(words) != string::npos;
  }
  string body;
};

TEST_F(Attachment, LogsInAndOut) {
  {
    const std::jthread server = answer_logins({Header().version_4()});
    ASSERT_EQ(MsAttach2(u"me", u"3211", 5, u"127.0.0.1", service.c_str(), 7), 0);
  }
  Header header = {
      .types = 5, .domain = 7, .flag = 0, .iflag = 8, .sender = "me", .port = "\x0C\x8B"};
  EXPECT_EQ(logins[0], header.version_4());
  header = {.types = 2, .domain = 7, .flag = 0, .iflag = 6, .sender = field("me", 40, ' ')};
  EXPECT_EQ(MsModTypes(2), 0);
  EXPECT_EQ(next_message(), header.version_4());
  EXPECT_EQ(MsDetach(), 0);
  header.types = 0;
  header.iflag = 4;
  EXPECT_EQ(next_message(), header.version_4());
  EXPECT_TRUE(peer.at_end());
  EXPECT_EQ(MsDetach(), 0);
  EXPECT_EQ(MsSndType("", 0, 1), MSEINVAL);
}

TEST_F(Attachment, ItsExitFunctionSeesTheHandleUntilTheResourcesAreFreed) {
  static std::vector<NiHandle> closed;
  NiHandle hdl = kNoHandle;
  EXPECT_EQ(MsPrvGetHdl(&hdl), MSEINVAL);
  ASSERT_EQ(attach(), 0);
  ASSERT_EQ(MsPrvGetHdl2(&hdl, [](NiHandle closing) { closed.push_back(closing); }), 0);
  EXPECT_EQ(MsModState(3), 0);
  EXPECT_EQ(next_message(),
            (Header{.types = 3, .flag = 0, .iflag = 9, .sender = kAnonymous}.version_4()));

  const TestPeer first = std::move(peer);
  ASSERT_EQ(attach(), 0);
  EXPECT_EQ(first.receive(114),
            message(Header{.flag = 0, .iflag = 4, .sender = kAnonymous}.version_4()));
  EXPECT_EQ(MsFreeResource(), 0);
  EXPECT_TRUE(peer.at_end());  // without a logout
  EXPECT_EQ(MsIAttachSelf(), 0);
  EXPECT_EQ(narrow(message_server::attachment.own_name), field("MSG_SERVER", 40, ' '));
  EXPECT_EQ(MsDetach(), 0);
  EXPECT_EQ(closed, std::vector{hdl});
}

TEST_F(Attachment, ANewerServerIsSpokenToInTheOwnVersion) {
  string newer = Header{.sender = "MSG_SERVER_2"}.version_4();
  newer[12] = 5;
  ASSERT_EQ(attach(u"-", 0, {newer}), 0);
  EXPECT_EQ(MsSndAdmin("", 0, {}), 0);
  EXPECT_EQ(next_message(), (Header{.flag = 4, .iflag = 5, .sender = kAnonymous}.version_4()));
}

TEST_F(Attachment, AnUnknownOwnServiceEndsTheLoginBeforeAnythingIsSent) {
  EXPECT_EQ(MsAttach(u"me", u"no such service", 1, u"127.0.0.1", service.c_str()),
            kMsNetworkFailed);
  EXPECT_EQ(MsILastNiRc(), NIESERV_UNKNOWN);
  EXPECT_TRUE(listener.accept().at_end());
}

TEST_F(Attachment, AClusterLoginCarriesDataAndItsAnswerIsCut) {
  u8 room[4] = {};
  i32 length = 0;
  {
    const std::jthread server = answer_logins({Header().version_4() + "welcome"});
    ASSERT_EQ(MsAttachEx(u"n", u"127.0.0.1", service.c_str(), true, "hi", 2, {room, 3}, &length),
              0);
  }
  EXPECT_EQ(logins[0],
            (Header{.domain = 1, .flag = 0, .iflag = 10, .sender = "n"}.version_4() + "hi"));
  EXPECT_EQ(bytes_at(room, 4), field("wel", 4));
  EXPECT_EQ(length, 7);
}

TEST_F(Attachment, AFailedLoginSaysWhyAndLeavesNothing) {
  const struct {
    string answer;
    i32 code;
    string words;
  } cases[] = {
      {Header{.sender = "MSG_SERVE"}.version_4(), MSEWRONGSERVER, "(127.0.0.1 / " + port + ")"},
      {"HTTP/1.1 400 Bad Request", MSEWRONGSERVER, "(127.0.0.1 / " + port + ")"},
      {Header().version_4() + zeros(32001), MSEWRONGSERVER, "(127.0.0.1 / " + port + ")"},
      {Header().version_4().substr(0, 109), MSEHEADERINCOMPLETE, "(109 bytes)"},
      {Header().version_3().substr(0, 69), MSEHEADERINCOMPLETE, "(69 bytes)"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(attach(u"-", 0, {c.answer}), c.code);
    EXPECT_TRUE(error_says(c.code, c.words)) << c.words << narrow(ErrGetInfoTxt());
    EXPECT_FALSE(MsIsAttached());
  }
  EXPECT_EQ(attach(u"-", 0, {Header{-10}.version_4()}), MSENOTUNIQUE);
  EXPECT_EQ(narrow(ErrGetFld(ERR_FLD_ERROR)), "mserrno received (MSENOTUNIQUE)");
  EXPECT_EQ(attach(u"-", 0, {Header{-12}.version_3(), Header{-12}.version_3()}), MSEWRONGVERSION);

  MsSetParam(MSP_TIMEOUT_LONG, 50);
  EXPECT_EQ(attach(u"-", 0, {}), kMsNetworkFailed);
  EXPECT_EQ(MsILastNiRc(), NIETIMEOUT);
  EXPECT_FALSE(MsIsAttached());
  MsSetParam(MSP_TIMEOUT_LONG, kPatience);
}

TEST_F(Attachment, ErrorTextsShowNoPasswordOfARoute) {
  EXPECT_NE(MsAttach(u"-", u"-", 0, u"/H/127.0.0.1/S/1/W/secret/H/inner", u"3600"), 0);
  message_server::report_wrong_server(2);
  EXPECT_TRUE(error_says(MSEWRONGSERVER, "/W/***/H/inner / 3600"));
}

TEST_F(Attachment, FallsBackToVersion3) {
  ASSERT_EQ(attach(u"-", 0, {Header{-12}.version_3(), Header().version_3()}), 0);
  EXPECT_EQ(logins[1], (Header{.flag = 0, .iflag = 8, .sender = "-"}.version_3()));
  EXPECT_EQ(MsSndAdmin("ask", 3, {}), 0);
  EXPECT_EQ(next_message(),
            (Header{.flag = 4, .iflag = 5, .sender = kAnonymous}.version_3() + "ask"));
  const string longest(32040, 'x');  // it grows by 40 bytes as its header is converted
  peer.send(message(Header().version_3() + longest));
  EXPECT_EQ(receive(), 0);
  EXPECT_TRUE(body == longest);
}

TEST_F(Attachment, AServerThatClosesGetsTheOldLogin) {
  ASSERT_EQ(attach(u"-", 0, {""}), 0);
  peer = listener.accept();
  EXPECT_EQ(next_message(), (Header{.flag = 0, .iflag = 3, .sender = "-"}.version_3()));
  EXPECT_EQ(MsSndAdmin(zeros(10001).data(), 10001, {}), MSEINVAL);
  peer.close();  // as a server does that ends during the login
  EXPECT_EQ(receive(), kMsNetworkFailed);
  EXPECT_EQ(MsILastNiRc(), NIECONN_BROKEN);
  EXPECT_FALSE(MsIsAttached());
}

TEST_F(Attachment, SpeaksVersion2) {
  string old = field(Header().version_4(), 228).replace(88, 6, "3211  ");
  old[12] = 2;
  ASSERT_EQ(attach(u"-", 0, {old}), 0);
  EXPECT_EQ(bytes_at(message_server::attachment.header().port, 2), "\x0C\x8B");
  const string longest(32000, 'x');
  EXPECT_EQ(MsSndAdmin(longest.data(), 32000, {}), 0);
  string expected = field(Header{.flag = 4, .iflag = 5, .sender = kAnonymous}.version_3(), 228);
  expected[12] = 2;
  EXPECT_TRUE(next_message() == expected + longest);
}

TEST(MessageHeader, IsConvertedOnlyForAnOlderPeer) {
  const Header header = {
      .error = -9, .receiver = "you", .types = 3, .key = "12345678", .port = "pq"};
  const string text = header.version_4() + "body";
  const u8* const given = reinterpret_cast<const u8*>(text.data());
  i32 length = 0;
  EXPECT_EQ(MsIConvertHeaderOut(given, 114, &length, 4, 4), given);
  EXPECT_EQ(length, 114);
  const u8* const older = MsIConvertHeaderOut(given, 114, &length, 4, 3);
  EXPECT_EQ(bytes_at(older, length), header.version_3() + "body");
}

TEST(MessageHeader, ItsTextsAreEbcdicOnlyWithTheSwitch) {
  for (const string& ascii :
       {Header{.key = "AAAAAAAA"}.version_4(), Header{.key = "AAAAAAAA"}.version_3()}) {
    string text = ascii;
    u8* const head = reinterpret_cast<u8*>(text.data());
    message_server::speaks_ebcdic = false;
    MsBufConvertToNet(head);
    EXPECT_FALSE(MsBufConvertFromNet(head));
    EXPECT_EQ(text, ascii);

    message_server::speaks_ebcdic = true;
    MsBufConvertToNet(head);
    EXPECT_EQ(text.substr(0, 15),
              "\x5C\x5C\xD4\xC5\xE2\xE2\xC1\xC7\xC5\x5C\x5C" + ascii.substr(11, 3) + "\x60");
    EXPECT_NE(text.find(string(8, '\xC1') + "\3\1\xD4\xE2\xC7"), string::npos);
    EXPECT_TRUE(MsBufConvertFromNet(head));
    EXPECT_EQ(text, ascii);
  }
  u8 wire[4];
  VEM_UC units[3] = {};
  MsStrToNet(wire, 4, nullptr, u"A1\u00FCx", 4);
  EXPECT_EQ(bytes_at(wire, 4), field("\xC1\xF1", 4));
  MsStrFromNet(units, 2, nullptr, wire, 4);
  EXPECT_EQ(narrow(units), "A1");
  message_server::speaks_ebcdic = false;
}

TEST_F(Attachment, SendsByNameAndByType) {
  ASSERT_EQ(attach(u"me", 1), 0);
  const string me = field("me", 40, ' ');
  const MsKey key = {'k'};
  EXPECT_EQ(MsSnd2Name("ab", 2, "c", 1, u"you", key, MS_REQUEST), 0);
  Header header = {.receiver = "you", .key = field("k", 8), .flag = 2, .sender = me};
  EXPECT_EQ(next_message(), header.version_4() + "abc");
  EXPECT_EQ(MsSndName("", 32001, u"you", key, MS_REPLY), 0);
  header.error = -13;
  header.flag = 3;
  EXPECT_EQ(next_message(), header.version_4());
  EXPECT_EQ(MsSndNameOrType(nullptr, 3, true), 0);
  EXPECT_EQ(next_message(),
            (Header{.error = -25, .types = 3, .flag = 1, .iflag = 2, .sender = me}.version_4()));

  peer.send(message(Header{.error = -27, .receiver = "me"}.version_4()));
  EXPECT_EQ(MsSndTypeAck("x", 1, 4), MSESNDTYPEFAILED);
  EXPECT_EQ(next_message(),
            (Header{.types = 4, .flag = 1, .iflag = 14, .sender = me}.version_4() + "x"));
}

TEST_F(Attachment, SendsToOneClientOfSomeTypes) {
  ASSERT_EQ(attach(u"me", 1), 0);
  Header header = {.types = 4, .flag = 1, .iflag = 7, .sender = field("me", 40, ' ')};
  VEM_UC receiver[41] = {};
  EXPECT_EQ(MsSndTypeOnce("x", 1, 0, MS_ONE_WAY, receiver), MSEWRONGTYPE);
  EXPECT_EQ(MsSndTypeOnce("x", 1, 4, MS_REPLY, receiver), MSEINVAL);
  EXPECT_EQ(MsSndTypeOnce("x", 32001, 4, MS_ONE_WAY, receiver), MSEINVAL);
  EXPECT_EQ(MsSndTypeOnce("x", 1, 4, MS_ONE_WAY, receiver), 0);
  EXPECT_EQ(next_message(), header.version_4() + "x");
  EXPECT_EQ(narrow(receiver), "-");

  peer.send(message(Header{.receiver = "me", .sender = "worker"}.version_4()));
  EXPECT_EQ(MsSndTypeOnce("y", 1, 4, MS_REQUEST, receiver), 0);
  header.flag = 2;
  EXPECT_EQ(next_message(), header.version_4() + "y");
  EXPECT_EQ(narrow(receiver), field("worker", 40, ' '));
  peer.send(message(Header{.error = -9, .receiver = "me"}.version_4()));
  EXPECT_EQ(MsSndTypeOnce("z", 1, 4, MS_REQUEST, receiver), MSEPARTNERUNKNOWN);
  EXPECT_EQ(narrow(receiver), "-");
}

TEST_F(Attachment, AClientWithANameNeedsKeysAndNeverRepliesToTheServer) {
  ASSERT_EQ(attach(u"me", 1), 0);
  const string me = field("me", 40, ' ');
  EXPECT_EQ(MsSndName("", 0, u"you", {}, MS_REQUEST), MSEINVAL);
  EXPECT_EQ(MsSndName("", 0, u"MSG_SERVER", {1}, MS_REPLY), MSEINVAL);
  EXPECT_EQ(MsSnd2TypeAck("a", 1, "b", 1, 0), MSEINVAL);
  EXPECT_EQ(MsSndNameOrType(u"you", 0, false), 0);
  EXPECT_EQ(next_message(),
            (Header{.error = -14, .receiver = "you", .flag = 1, .sender = me}.version_4()));
  peer.send(message("wake") + message(Header{.receiver = "me"}.version_4()));
  EXPECT_EQ(MsSnd2TypeAck("a", 1, "b", 1, 4), 0);
  EXPECT_EQ(next_message(),
            (Header{.types = 4, .flag = 1, .iflag = 14, .sender = me}.version_4() + "ab"));
}

// The server reads nothing, and two messages may wait for it.
class BlockedAttachment : public Attachment {
 protected:
  void SetUp() override {
    ASSERT_EQ(attach(), 0);
    ASSERT_EQ(NiIGetXhdl(message_server::attachment.hdl, &buffers), 0);
    buffers->queue_max = 2;
    buffers->queue_warn = 0;
    MsSetParam(MSP_TIMEOUT_SHORT, 1);
  }
  // Until a message gives that code, or fails.
  i32 send_until(i32 code) {
    i32 rc;
    do {
      rc = MsSndType(longest.data(), 32000, 1);
    } while (rc != code && (rc == 0 || rc == kMsQueued));
    return rc;
  }
  const string longest = string(32000, 'x');
  NiBufExt* buffers = nullptr;
};

TEST_F(BlockedAttachment, EndsWhenItsQueueIsFull) {
  EXPECT_EQ(send_until(kMsQueued), kMsQueued);
  EXPECT_TRUE(MsIsAttached());
  EXPECT_EQ(send_until(kMsNetworkFailed), kMsNetworkFailed);
  EXPECT_EQ(MsILastNiRc(), NIETIMEOUT);
  EXPECT_FALSE(MsIsAttached());
}

TEST_F(BlockedAttachment, ASecondAttemptWaitsForTheServerAndLosesNothing) {
  MsSetParam(MSP_TIMEOUT_RETRY, NI_BLOCK);
  std::atomic<i32> sent = 0;
  std::atomic<bool> has_stalled = false;
  const std::jthread server([&] {
    for (i32 seen = -1; seen != sent; platform::sleep_ms(100)) seen = sent;
    has_stalled = true;
    i32 received = 0;
    while (next_message().ends_with(longest)) ++received;
    EXPECT_EQ(received, sent);
    answer("read");
  });
  for (; !has_stalled; ++sent) {
    ASSERT_THAT(MsSndType(longest.data(), 32000, 1), testing::AnyOf(0, kMsQueued));
  }
  EXPECT_THAT(MsSndType("last", 4, 1), testing::AnyOf(0, kMsQueued));
  EXPECT_EQ(receive(), 0);
}

TEST_F(BlockedAttachment, AQuestionThatIsOnlyQueuedEndsIt) {
  buffers->queue_max = buffers->queue_warn = 100;
  buffers->handshake = 1;  // holds all messages back
  const u8 record[] = {MS_NOOP, 0, 1, 0};
  EXPECT_EQ(MsOpSendReceive(MS_NOOP, record, 4, nullptr, nullptr, false, 0, MS_REQUEST), kMsQueued);
  EXPECT_TRUE(MsIsAttached());
  EXPECT_EQ(MsOpSendReceive(MS_NOOP, record, 4, nullptr, nullptr, true, 0, MS_REQUEST), kMsQueued);
  EXPECT_FALSE(MsIsAttached());  // or its answer would count for the next question
}

TEST_F(Attachment, RefusesWhatMayNotBeSent) {
  ASSERT_EQ(attach(), 0);
  const MsKey key = {1};
  EXPECT_EQ(MsSndName("", 0, u"-x", key, MS_ONE_WAY), MSEWRONGNAME);
  EXPECT_EQ(MsSndName("", 0, u"you", key, MS_REQUEST), MSEINVAL);
  EXPECT_EQ(MsSndName("", 0, u"you", key, MS_REPLY), MSEINVAL);
  EXPECT_EQ(MsSnd2Type("", 0x7FFFFFFF, "", 2, 1), MSEINVAL);
  EXPECT_EQ(MsSndType("", -1, 1), MSEINVAL);
  EXPECT_EQ(MsSndType("", 0, 0), MSEWRONGTYPE);
  EXPECT_EQ(MsSndType("first", 5, 1), 0);
  EXPECT_EQ(next_body(), "first");
  EXPECT_EQ(MsSetParam(MSP_BUFFER_LN, 1), MSEINVAL);
  u32 length = 0;
  EXPECT_EQ(MsGetParam(MSP_BUFFER_LN, &length), 0);
  EXPECT_EQ(length, 32110u);
}

TEST_F(Attachment, ReceivesOnlyWhatIsMeantForIt) {
  ASSERT_EQ(attach(u"-", 1), 0);
  EXPECT_EQ(receive(0), MSENOMSG);
  const struct {
    string message;
    i32 code;
    string body;
  } cases[] = {
      {"short", MSEWAKEUP, "none"},
      {Header{.receiver = "other"}.version_4(), MSEWRONGNAME, "none"},
      {Header{.types = 2, .iflag = 2}.version_4(), MSEWRONGTYPE, "none"},
      {Header{.types = 3, .iflag = 2}.version_4() + "all", 0, "all"},
      {Header{-28}.version_4() + "more", MSEMOREDATA, "more"},
      {Header{-11}.version_4() + "lost", MSEMSGDESTROYED, "none"},
      {"no eye-catcher here", MSEWRONGSERVER, "none"},
  };
  for (const auto& c : cases) {
    EXPECT_TRUE(MsIsAttached());
    peer.send(message(c.message));
    EXPECT_EQ(receive(), c.code);
    EXPECT_EQ(body, c.body);
  }
  EXPECT_FALSE(MsIsAttached());
  EXPECT_TRUE(error_says(MSEWRONGSERVER, port));
}

TEST_F(Attachment, AnExchangeTakesItsPacketsFromThePool) {
  ASSERT_EQ(attach(), 0);
  u32 used = 0;
  for (i32 round = 0; round < 10; ++round) {
    answer("echo");
    const u8* data = nullptr;
    ASSERT_EQ(MsReceive(&data, nullptr, nullptr, nullptr, nullptr, kPatience), 0);
    EXPECT_EQ(MsSnd2Type("<", 1, data, 4, 1), 0);
    EXPECT_EQ(next_body(), "<echo");
    if (round == 1) used = network::packet_heap().used;
  }
  EXPECT_EQ(network::packet_heap().used, used);
}

TEST(MessagePackets, AFourthThatComesBackIsFreed) {
  NiBufPacket* packets[4] = {};
  for (NiBufPacket*& packet : packets) ASSERT_EQ(MsIBufAlloc(&packet, 1, u"test"), 0);
  const u32 used = network::packet_heap().used;
  for (i32 i = 0; i < 3; ++i) NiBufFree(&packets[i]);
  EXPECT_EQ(network::packet_heap().used, used);
  NiBufFree(&packets[3]);
  EXPECT_LT(network::packet_heap().used, used);
}

// ---- The list of clients ---------------------------------------------------------------------
string entry(const string& name, u8 types, bool is_old = false) {
  return field(name, is_old ? 20 : 40) + field("host", is_old ? 20 : 32, ' ') + field("svc", 20) +
         bytes({types, 10, 1, 2, 3, 0x0C, 0x8B}) + (is_old ? "" : field("\1", 16));
}

class ClientList : public ScriptedServer {
 protected:
  void SetUp() override { ASSERT_EQ(attach(), 0); }
  // The first letters of the names, or the code.
  string list(bool servers_only, i32 timeout = kPatience) {
    i32 count = -1;
    if (const i32 rc = MsClientList(&rows, &count, timeout, servers_only); rc != 0)
      return std::to_string(rc);
    string letters;
    for (i32 i = 0; i < count; ++i) letters += static_cast<char>(rows[i].name[0]);
    return letters;
  }
  const string head = bytes({5, 0, 2, 3});
  const vem_msxxlist* rows = nullptr;
};

TEST_F(ClientList, JoinsItsMessages) {
  answer(head + entry("a", 3) + entry("b", 0), -28);
  answer(bytes({2, 0, 2, 3}) + entry("a notice", 1));
  answer(head + entry("c", 1) + entry("cut", 1).substr(0, 114));
  EXPECT_EQ(list(true), "ac");
  EXPECT_EQ(next_message(),
            (Header{.receiver = "MSG_SERVER", .flag = 2, .sender = kAnonymous}.version_4() +
             bytes({5, 0, 102, 3})));
  VEM_UC text[kMsClientTextUnits + 7];
  MsIPrintClient(rows, text, nullptr, 0, u">");
  EXPECT_EQ(
      narrow(text),
      ">client name       : a                   \n>client host       : host                \n"
      ">client address    : 10.1.2.3\n>client services   : svc                 \n"
      ">client port       : 3211\n>message types     : DIA UPD \n>status            : ACTIVE\n");
}

TEST_F(ClientList, LeavesOutEntriesOfUnknownVersionsAndHandsOutItsRequest) {
  for (const u8 version : {0, 3}) {
    answer(bytes({5, 0, version, 3}) + entry("a", 1));
    EXPECT_EQ(list(false), "");
  }
  u8 request[4];
  i32 length = 0;
  EXPECT_EQ(MsClientListBuf(request, &length), 0);
  EXPECT_EQ(bytes_at(request, length), bytes({5, 0, 102, 3}));
}

TEST_F(ClientList, ReadsOldForms) {
  answer(bytes({5, 0, 102, 3}) + entry("a", 1, true) + entry("b", 0, true));
  EXPECT_EQ(list(false), "ab");
  EXPECT_EQ(rows[1].port(), 3211);
  EXPECT_EQ(rows[0].state, 0);
  answer("", -9);
  answer(entry("c", 1, true));
  EXPECT_EQ(list(false), "c");
  next_message();
  next_message();
  EXPECT_EQ(next_message(),
            (Header{.receiver = field("clientinfo", 40, ' '), .flag = 1, .sender = kAnonymous}
                 .version_4()));
}

TEST_F(ClientList, EmptyRefusedShortAndUnfinished) {
  answer(head);
  EXPECT_EQ(list(false), "");
  answer(bytes({5, 5, 2, 3}));
  EXPECT_EQ(list(false), "5");
  answer(head.substr(0, 3));
  EXPECT_EQ(list(false), "-11");
  ASSERT_EQ(attach(), 0);
  answer(head + entry("a", 1), -28);
  EXPECT_EQ(list(false, 30), "-2");
  EXPECT_FALSE(MsIsAttached());
}

// ---- Names -----------------------------------------------------------------------------------
TEST(MessageNames, OfCodesAndNumbers) {
  EXPECT_EQ(narrow(Name(MsTypesText, u8{255}).text), "DIA UPD ENQ BTC SPO UP2 ATP HQT ");
  EXPECT_EQ(narrow(Name(MsErrorText, -24).text), "-24");
  EXPECT_EQ(narrow(Name(MsErrorText, 19).text), "MSOP_NOTSET");
  EXPECT_EQ(narrow(Name(MsOpcodeText, 10).text), "10");
  EXPECT_EQ(MsILogonFromName(u"K6"), 24);
  EXPECT_EQ(MsILogonFromName(u"diag"), -1);
  EXPECT_EQ(narrow(MsKeyToHex({0x7F})), "7F00000000000000");
  VEM_UC text[] = u" \ta \tb\t c  ";
  MsIStrCompress(text);
  EXPECT_EQ(narrow(text), "a b\tc");
  ErrClear();
  MsSetErrInfo(MSENOMEM);
  EXPECT_EQ(narrow(ErrGetFld(ERR_FLD_ERROR)), "MSENOMEM: can't allocate ? bytes");
}

TEST(MessageNames, EachTableEndsWithItsLastName) {
  const struct {
    const VEM_UC* (*lookup)(i32, VEM_UC*);
    i32 last;
    string name;
  } cases[] = {{MsFlagText, 4, "MS_ADMIN"},
               {MsParamText, 4, "MSP_TIMEOUT_RETRY"},
               {MsDumpText, 18, "MS_DUMP_NOSERVER"},
               {MsReloadText, 5, "MS_RELOAD_URLPREFIX"},
               {MsTextKindText, 4, "PARAM"},
               {MsNodeKindText, 2, "SERVER"},
               {MsStateText, 6, "INIT"},
               {MsLogonText, 24, "MS_LOGON_K6"},
               {MsILogonName, 24, "K6"},
               {MsOpcodeText, 70, "MS_IP_PORT_TO_NAME"},
               {MsRcName, 26, "MSOP_UNKNOWN_PROPERTY"}};
  for (const auto& c : cases) {
    EXPECT_EQ(narrow(Name(c.lookup, c.last).text), c.name);
    EXPECT_EQ(narrow(Name(c.lookup, c.last + 1).text), std::to_string(c.last + 1));
  }
  EXPECT_EQ(narrow(Name(MsIFlagText, 15).text), "MS_J2EE_LOGIN_2");
  EXPECT_EQ(narrow(Name(MsIFlagText, 11).text), field("-", 9, ' '));
  EXPECT_EQ(narrow(Name(MsRcName, 0).text), "0");
  message_server::network_failure(NIECONN_BROKEN);
  EXPECT_EQ(narrow(Name(MsErrorText, -100).text), "NIECONN_BROKEN");
}

TEST(MessageNames, ThePatternIsFoundAtItsLastPlace) {
  const VEM_UC text[] = u"abcabc";
  EXPECT_EQ(MsIStrRStr(text, u"ab"), text + 3);
  EXPECT_EQ(MsIStrRStr(text, u""), text);
  EXPECT_EQ(MsIStrRStr(text, u"abcabca"), nullptr);
  EXPECT_EQ(MsIStrRStr(text, nullptr), nullptr);
}

using MessageTrace = TraceTest;

TEST_F(MessageTrace, AHexDumpIsFramedAndNeedsLevel2) {
  const u8 data[] = "**MESSAGE**\0\4\xFFxyz";
  DpTraceLevel = 1;
  MsIHexDump(file.stream, data, 17);
  EXPECT_EQ(file.written(), "");
  DpTraceLevel = 2;
  MsIHexDump(file.stream, data, 17);
  const string frame =
      tag + "+--------+-------------------------------------+------------------+\n";
  EXPECT_EQ(file.written(),
            frame + tag + "| Offset | Data (17 bytes)\n" + frame + tag +
                "| 000000 | 2a2a4d45 53534147 452a2a00 04ff7879 | **MESSAGE**...xy |\n" + tag +
                "| 000016 | 7a                                  | z                |\n" + frame);
}

}  // namespace attachment_test
