// Login and logout, sending and receiving, old headers, the list of clients, names.

#include "groups/client_list.h"
#include "groups/message_errors.h"
#include "groups/message_header.h"
#include "groups/message_names.h"
#include "groups/send_and_receive.h"
#include "groups/test_scripted_server.h"
#include "network/message_packets.h"
#include "trace/error_record.h"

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
  peer.close();
  EXPECT_EQ(receive(), MSEWRONGSERVER);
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

}  // namespace attachment_test
