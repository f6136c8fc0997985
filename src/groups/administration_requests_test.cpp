// The administration operations, settings and statistics, against a server on a socket.

#include <functional>

#include "groups/client_operations.h"
#include "groups/counter_operations.h"
#include "groups/logon_operations.h"
#include "groups/server_operations.h"
#include "groups/server_settings.h"
#include "groups/server_statistics.h"
#include "groups/test_scripted_server.h"
#include "trace/trace_test_fixture.h"

namespace administration_requests_test {

using namespace scripted_server;

const string kA = field("A", 40);
const string kPlace = bytes({10, 1, 2, 3, 0x0C, 0x8B});
string head(u8 opcode, u8 version = 1, u8 charset = 0) {
  return bytes({opcode, 0, version, charset});
}
string counted(const string& text) { return number(text.size()).substr(2) + text; }
string logon(u8 type, bool has_place, const string& name, const string& protname,
             const string& host, const string& misc) {
  return bytes({0, type}) + (has_place ? kPlace.substr(4) + kPlace.substr(0, 4) : zeros(6)) +
         counted(name) + counted(protname) + counted(host) + counted(misc) + "\xFF\xFF";
}

class Administration : public ScriptedServer {
 protected:
  void SetUp() override { ASSERT_EQ(attach(), 0); }
  VEM_UC id[42] = u"A";
  VEM_UC units[100] = {};
  const VEM_UC* text = nullptr;
  u32 address = 0;
  u16 number16 = 0;
  i32 first = -1;
  i32 second = -1;
};

// The server answers with the request itself. The buffer form must build the same bytes.
TEST_F(Administration, EachOperationSendsItsRecord) {
  u8 buffer[kMsMostRequest];
  i32 length = 0;
  const auto sent = [&](i32 rc, const string& record) {
    EXPECT_EQ(rc, 0) << int{record[0]};
    EXPECT_EQ(next_body(), record);
  };
#define SENDS(record, operation, ...) \
  answer(record);                     \
  sent(operation(__VA_ARGS__ __VA_OPT__(, ) true, kPatience), record)
#define BUILDS(record, operation, ...)                                      \
  EXPECT_EQ(operation##Buf(__VA_ARGS__ __VA_OPT__(, ) buffer, &length), 0); \
  EXPECT_EQ(bytes_at(buffer, length), record)
#define BOTH(record, operation, ...)          \
  SENDS(record, operation##Snd, __VA_ARGS__); \
  BUILDS(record, operation, __VA_ARGS__)
  BOTH(head(43, 1, 3) + logon(6, true, "", "p", "h", "m"), MsSetLogon, 6, u"p", u"h", &kAddress,
       3211, u"m");
  BUILDS(head(44, 1, 3) + logon(2, false, "A", "", "", ""), MsGetLogon, u"A", 2);
  BOTH(head(45, 1, 3) + bytes({0, 3}) + zeros(14) + "\xFF\xFF", MsDelLogon, 3);
  BOTH(head(67) + kA + number(2) + logon(6, true, "A", "", "h", "VHOST=7"), MsSetVirtHost, u"A", 7,
       6, u"h", &kAddress, 3211);
  BUILDS(head(68) + kA + number(2) + logon(6, false, "A", "", "", "VHOST=7"), MsGetVirtHost, u"A",
         7, 6);
  BOTH(head(69) + kA + number(2) + logon(6, false, "A", "", "", "VHOST=7"), MsDelVirtHost, u"A", 7,
       6);
  BOTH(head(67) + kA + number(3) + number(0x0A010203), MsSetAltIpadr, u"A", kAddress);
  BUILDS(head(68) + kA + number(3), MsGetAltIpadr, u"A");
  BOTH(head(69) + kA + number(3), MsDelAltIpadr, u"A");
  const string parameter = zeros(40) + number(4) + number(1) + field("n", 100);
  BOTH(head(67) + parameter + number(2) + field("xy", 4), MsISetProfileValue, u"n", u"xy");
  BUILDS(head(68) + parameter + zeros(2), MsIGetProfileValue, u"n");
  BOTH(head(34) + kA + number(1) + field("t", 512), MsSetTextForClient, u"A", u"t");
  SENDS(head(67) + kA + number(1) + number(1) + field("t", 512), MsSetTextForClient2, u"A", u"t");
  BUILDS(head(35) + kA + zeros(516), MsGetTextFromClient, u"A");
  SENDS(head(34) + kA + zeros(516), MsDelTextFromClientSnd, u"A");
  BUILDS(head(69) + kA + number(1), MsDelTextFromClient, u"A");
  SENDS(head(7) + kA + field("k", 256), MsSetMySecurityKey, u"A", u"k");
  BUILDS(head(8, 1, 11) + kA + zeros(256), MsGetSecurityKeyByName, u"A");
  BUILDS(head(9) + kPlace + zeros(256), MsGetSecurityKeyByIpAdr, kAddress, 3211);
  BUILDS(head(70) + kPlace + zeros(5), MsIGetNameByIpAdr, kAddress, 3211);
  SENDS(head(6) + number(0x0A010203), MsChangeMyIPAddress, kAddress);
  SENDS(head(1, 2), MsSendMyChanges);
  SENDS(head(64), MsLongClientList);
  BOTH(head(36, 1, 3) + kA + number(5) + number(200), MsCreateCounter, id, 5, 200);
  BOTH(head(37, 1, 3) + kA + zeros(8), MsDeleteCounter, id);
  BOTH(head(38, 1, 3) + kA + number(5) + zeros(4), MsIncrementCounter, id, 5);
  BOTH(head(39, 1, 3) + kA + number(5) + zeros(4), MsDecrementCounter, id, 5);
  BOTH(head(40, 1, 3) + kA + number(5) + zeros(4), MsRegisterCounter, id, 5);
  BUILDS(head(41, 1, 3) + kA + zeros(8), MsGetCounter, id);
  BUILDS(head(42, 1, 3), MsLstCounter);
  SENDS(head(42, 1, 3) + zeros(48), MsLstCounterSnd, nullptr, nullptr, nullptr);
  BOTH(head(46, 2) + field("A", 115), MsDiscClient, u"A");
  BOTH(head(47, 2) + field("A", 115), MsShutdownClient, u"A", false);
  BOTH(head(48, 2) + field("A", 115), MsShutdownClient, u"A", true);
  SENDS(head(63) + kA + bytes({0, 1, 0, 1}), MsSetNiTrace, u"A", true);
  BUILDS(head(63) + kA + zeros(4), MsGetNiTrace, u"A");
  BUILDS(head(17, 3, 3), MsGetStatistik);
  BOTH(head(31, 1, 3) + field("\5", 4), MsReloadFile, 5);
  BUILDS(head(20, 1, 3), MsLstOpenRequests);
  SENDS(head(20, 1, 3) + zeros(48), MsLstOpenRequestsSnd, nullptr, nullptr);
  BUILDS(head(30, 1, 3) + bytes({2, 0, 0, 0, 255, 255, 0, 18}) + kA, MsDump, u"A", 9, 18);
  BUILDS(head(30, 1, 3) + bytes({1, 0, 0, 0, 0, 9, 0, 3}) + zeros(40), MsDump2, u"", 9, 3, 1);
  BOTH(head(11, 2, 3), MsOpcode, 11, 2);
  SENDS(head(69) + kA + number(1), MsDelTextFromClient2, u"A");
  BUILDS(head(63) + kA + bytes({0, 1, 0, 0}), MsSetNiTrace, u"A", false);
  SENDS(head(30, 1, 3) + bytes({1, 0, 0, 0, 0, 9, 0, 3}) + zeros(40), MsDump2Snd, nullptr, 9, 3, 1,
        nullptr, nullptr);
  SENDS(head(44, 1, 3) + logon(0, false, "A", "", "", ""), MsGetLogon2, u"A", nullptr, nullptr,
        nullptr, 0);
  SENDS(head(44, 1, 3) + logon(1, false, "A", "", "", ""), MsGetLogon3, u"A", nullptr, nullptr,
        nullptr, 0, nullptr, 0);
  SENDS(head(44, 1, 3) + logon(3, false, "*", "", "", ""), MsGetNextLogon, 3, nullptr, 0, nullptr,
        nullptr, nullptr, 0);
#undef BOTH
#undef BUILDS
#undef SENDS
}

TEST_F(Administration, AKeepaliveHasItsCallersFlagAndItsReplyMayBeFetchedLater) {
  for (const u8 flag : {MS_ONE_WAY, MS_REQUEST}) {
    EXPECT_EQ(MsSendKeepalive(false, 0, flag), 0);
    EXPECT_EQ(next_message(),
              (Header{.receiver = "MSG_SERVER", .flag = flag, .sender = kAnonymous}.version_4() +
               head(33)));
  }
  const u8* reply = nullptr;
  MsKey key = {};
  u8 flag = 0;
  const auto receive = [&](i32 timeout) {
    return MsOpReceive(&reply, &first, &key, &flag, units, timeout);
  };
  EXPECT_EQ(receive(10), MSENOMSG);
  peer.send(message("wake") + message(Header{.key = "12345678"}.version_4() + head(33)));
  ASSERT_EQ(receive(kPatience), 0);
  EXPECT_EQ(bytes_at(reply, first) + bytes_at(&key, 8), head(33) + "12345678");
  EXPECT_EQ(flag, MS_REPLY);
  EXPECT_EQ(narrow(units), field("MSG_SERVER", 40, ' '));
}

TEST(AdministrationRecord, IsWrittenForPeople) {
  const auto lines = [](const string& opcode) {
    return "opcode  : " + opcode + "\nretcode : MSOP_OK\nversion : 1\ncharset : 3\n";
  };
  const string counter = kA + number(7) + zeros(4);
  const std::tuple<string, i32, string> cases[] = {
      {"abc", 24, "inalid length 3, expected 4\n"},
      {head(36, 1, 3) + counter.substr(0, 47), 24, lines("MS_COUNTER_CREATE")},
      {head(36, 1, 3) + counter, 0,
       lines("MS_COUNTER_CREATE") + " counter id : A\n init       : 7\n"},
      {head(37, 1, 3) + counter, 0, lines("MS_COUNTER_DELETE") + " counter id : A\n"},
      {head(39, 1, 3) + counter, 0,
       lines("MS_COUNTER_DECREMENT") + " counter id : A\n step       : 7\n"},
      {head(40, 1, 3), 0, lines("MS_COUNTER_REGISTER")}};
  TestFile file;
  for (const auto& [record, code, text] : cases) {
    EXPECT_EQ(MsOpDumpInfo(file.stream, reinterpret_cast<const u8*>(record.data()), record.size()),
              code);
    EXPECT_EQ(file.written(), text);
  }
  EXPECT_EQ(MsOpDumpInfo(file.stream, nullptr, 4), 24);
  EXPECT_EQ(file.written(), "msinfo = NULL\n");
  EXPECT_EQ(MsOpDumpInfo(nullptr, nullptr, 4), 24);
  std::fclose(file.stream);
}

TEST_F(Administration, RefusedArgumentsSendNothing) {
  const std::u16string long_text(1025, u'x');
  VEM_UC long_id[42] = {};
  long_text.copy(long_id, 41);
  for (const i32 rc : {MsGetNextLogon(1, nullptr, 0, nullptr, nullptr, nullptr, 0, false, 0),
                       MsDelLogonSnd(25, false, 0), MsGetLogonBuf(nullptr, 2, nullptr, nullptr),
                       MsDeleteCounterSnd(nullptr, false, 0), MsDeleteCounterSnd(long_id, false, 0),
                       MsIncrementCounterSnd(id, -1, false, 0), MsReloadFileSnd(6, false, 0),
                       MsOpcodeSnd(71, 1, false, 0), MsDumpBuf(long_id, 0, 1, nullptr, nullptr)}) {
    EXPECT_EQ(rc, MSOP_EINVAL);
  }
  EXPECT_EQ(MsDumpBuf(nullptr, 0, 19, nullptr, nullptr), MSOP_UNKNOWN_DUMP_REQ);
  EXPECT_EQ(MsISetProfileValueSnd(u"n", long_text.c_str(), false, 0), MSEINVAL);
  EXPECT_EQ(MsISetProfileValueSnd(u"n", nullptr, false, 0), MSEINVAL);
  EXPECT_EQ(MsIGetProfileValueSnd(u"n", units, nullptr, false, 0), MSEINVAL);
  EXPECT_EQ(MsOpcodeSnd(11, 1, false, kMsOneWay), 0);
  EXPECT_EQ(next_message(),
            (Header{.receiver = "MSG_SERVER", .flag = 1, .sender = kAnonymous}.version_4() +
             head(11, 1, 3)));
}

// Each reply is as short as it may be: one byte less is refused.
TEST_F(Administration, ReadsRepliesAndNoFurtherThanTheirEnd) {
  const auto reads = [&](const string& reply, const std::function<i32()>& operation) {
    answer(reply.substr(0, reply.size() - 1));
    EXPECT_EQ(operation(), MSEMSGDESTROYED) << int{reply[0]};
    answer(reply);
    EXPECT_EQ(operation(), 0) << int{reply[0]};
  };
  string data = logon(1, true, "A", "p", "h", "hostA 3200\n");
  data.resize(data.size() - 2);
  reads(head(44) + data, [&] {
    return MsGetLogon3(u"A", &address, &number16, units, 10, units + 10, 10, true, kPatience);
  });
  EXPECT_EQ(narrow(units) + "/" + narrow(units + 10), "hostA/3200");
  EXPECT_EQ(std::exchange(address, 0), kAddress);
  EXPECT_EQ(number16, 3211);
  reads(head(68) + zeros(44) + data,
        [&] { return MsGetVirtHostSnd(u"A", 1, 1, units, 1, nullptr, nullptr, true, kPatience); });
  EXPECT_EQ(narrow(units), "");
  reads(head(68) + zeros(44) + number(0x0A010203),
        [&] { return MsGetAltIpadrSnd(u"A", &address, true, kPatience); });
  EXPECT_EQ(address, kAddress);

  const auto by_name = [&] { return MsGetSecurityKeyByNameSnd(u"A", &text, true, kPatience); };
  reads(head(8) + kA + string(256, 'k'), by_name);
  EXPECT_EQ(narrow(text), string(256, 'k'));
  reads(head(8, 1, 11) + field("A", 20) + field("old", 4), by_name);
  EXPECT_EQ(narrow(text), "old");
  reads(head(9) + kPlace + field("key", 4),
        [&] { return MsGetSecurityKeyByIpAdrSnd(0, 0, &text, true, kPatience); });
  EXPECT_EQ(narrow(text), "key");
  const auto name_of = [&] { return MsIGetNameByIpAdrSnd(0, 0, &text, true, kPatience); };
  reads(head(70) + kPlace + number(3) + "app", name_of);
  EXPECT_EQ(narrow(text), "app");
  answer(head(70) + kPlace + number(0xFFFFFFFF) + "app");
  EXPECT_EQ(name_of(), MSEMSGDESTROYED);

  reads(head(35) + kA + number(2) + "hi",
        [&] { return MsGetTextFromClientSnd(u"A", &text, &first, true, kPatience); });
  EXPECT_EQ(narrow(text) + std::to_string(first), "hi2");
  reads(head(68) + kA + number(1) + number(1) + "p",
        [&] { return MsGetTextFromClient2(u"A", &text, &first, true, kPatience); });
  EXPECT_EQ(narrow(text) + std::to_string(first), "p1");
  const i32 capacity = 3;
  reads(head(68) + zeros(148) + number(5) + "value",
        [&] { return MsIGetProfileValueSnd(u"n", units + 50, &capacity, true, kPatience); });
  EXPECT_EQ(narrow(units + 50), "val");
  reads(head(63) + kA + number(1), [&] { return MsGetNiTrace(u"A", &number16, true, kPatience); });
  EXPECT_EQ(number16, 1);
  reads(head(41) + string(40, 'i') + number(7) + number(8),
        [&] { return MsGetCounterSnd(id, &first, &second, true, kPatience); });
  EXPECT_EQ(narrow(id) + std::to_string(first * 10 + second), string(40, 'i') + "78");
  reads(head(17) + field("\1\3", 1276),
        [&] { return MsGetStatistikSnd(nullptr, true, kPatience); });
}

TEST_F(Administration, ListsHoldWhatHasCome) {
  const MsCounterEntry* counters = nullptr;
  answer(head(42) + zeros(40) + number(9) + number(0xFFFFFFFF) + field("a", 48) + field("b", 95));
  ASSERT_EQ(MsLstCounterSnd(&first, &second, &counters, true, kPatience), 0);
  EXPECT_EQ(first, 9);
  ASSERT_EQ(second, 2);
  EXPECT_EQ(counters[1].id[0], 'b');
  answer(bytes({42, 200, 1, 3}));
  EXPECT_EQ(MsLstCounterSnd(&first, &second, &counters, true, kPatience), 200);
  EXPECT_EQ(first + second, 0);

  const MsOpenRequestEntry* requests = nullptr;
  answer(head(20) + kA + field("B", 48 + 87));
  ASSERT_EQ(MsLstOpenRequestsSnd(&first, &requests, true, kPatience), 0);
  ASSERT_EQ(first, 1);
  EXPECT_EQ(requests[0].names[1][0], 'B');
  answer(head(30) + "a dump");
  ASSERT_EQ(MsDumpSnd(nullptr, 0, 1, &text, &first, true, kPatience), 0);
  EXPECT_EQ(narrow(text) + std::to_string(first), "a dump6");
}

TEST_F(Administration, ARefusalClearsWhatWasToBeCounted) {
  answer(bytes({41, 21, 1, 3}));
  EXPECT_EQ(MsGetCounterSnd(id, &first, &second, true, kPatience), MSOP_COUNTER_NOTFOUND);
  EXPECT_EQ(std::tuple(narrow(id), first, second), std::tuple("A", 0, 0));
  const MsOpenRequestEntry stale = {}, *requests = &stale;
  first = 1;
  answer(bytes({20, 5, 1, 3}));
  EXPECT_EQ(MsLstOpenRequestsSnd(&first, &requests, true, kPatience), MSOP_ACCESS_DENIED);
  EXPECT_EQ(std::pair(first, requests), std::pair(0, decltype(requests){}));
}

TEST_F(Administration, NoAnswerIsTakenForThatOfAnotherQuestion) {
  const auto key = [&](i32 timeout) {
    return MsGetSecurityKeyByIpAdrSnd(0, 0, &text, true, timeout);
  };
  peer.send(message("wake"));
  answer(head(8) + field(kPlace + "other question", 300));
  peer.send(
      message(Header{.sender = "client"}.version_4() + head(9) + kPlace + field("forged", 256)));
  answer(head(9) + kPlace + field("mine", 256));
  ASSERT_EQ(key(kPatience), 0);
  EXPECT_EQ(narrow(text), "mine");

  EXPECT_EQ(key(30), MSENOMSG);
  EXPECT_EQ(key(30), MSEINVAL);  // the late answer finds no attachment
  ASSERT_EQ(attach(), 0);
  answer(head(9).substr(0, 3));
  EXPECT_EQ(key(kPatience), MSEMSGDESTROYED);
  ASSERT_EQ(attach(), 0);
  answer("", -25);
  EXPECT_EQ(key(kPatience), MSESOFTSHUTDOWN);
  EXPECT_FALSE(MsIsAttached());
}

// ---- Settings --------------------------------------------------------------------------------
string block(u8 opcode, u8 error, const string& body) {
  return field("AD-EYECATCH", 12) + "\1\2        104          1" + bytes({opcode, 0, 1, error}) +
         field(body, 100, ' ');
}

TEST_F(Administration, AsksForASettingAndTheTime) {
  answer(block(8, 0, "a=b"));
  answer(block(1, 0, field("VEM_RELEASE=640", 16)));
  EXPECT_EQ(MsGetProfileValue(u"VEM_RELEASE", units), 0);
  EXPECT_EQ(next_body().substr(36 + 104), bytes({1, 0, 0, 0}) + field("VEM_RELEASE", 100, ' '));
  answer(block(1, 1, "VEM_RELEASE=700"));
  EXPECT_EQ(MsGetProfileValue(u"VEM_RELEASE", units), 1);
  EXPECT_EQ(narrow(units), "640");

  i64 seconds = 0;
  answer(block(8, 0, " 500000000020240229120000ABCDEF      -3600"));
  EXPECT_EQ(MsGetTimeInfo(units, &seconds, units + 20, &first), 0);
  EXPECT_EQ(narrow(units) + " " + narrow(units + 20), "20240229120000A ABCDEF");
  EXPECT_EQ(seconds, 5'000'000'000);
  EXPECT_EQ(first, -3600);

  MsSetParam(MSP_TIMEOUT_LONG, 30);
  EXPECT_EQ(MsGetProfileValue(u"VEM_RELEASE", units), MSENOMSG);
  EXPECT_FALSE(MsIsAttached());
  MsSetParam(MSP_TIMEOUT_LONG, kPatience);
}

TEST_F(Administration, ASettingComesWithThreeErrorNumbersAndAnEqualsSign) {
  const std::tuple<u8, string, string> cases[] = {{3, "=" + string(99, 'v'), string(99, 'v')},
                                                  {6, field("a=b=c", 6), "b=c"},
                                                  {0, "a", "before"}};
  for (const auto& [error, body, value] : cases) {
    std::ranges::copy(u"before", units);
    answer(block(1, error, body));
    EXPECT_EQ(MsGetProfileValue(u"a", units), error);
    EXPECT_EQ(narrow(units), value);
  }
  answer(block(60, 0, ""));
  EXPECT_EQ(MsGetProfileValue(u"a", units), ADEHEAD_DESTROYED);
  EXPECT_EQ(MsGetProfileValue(std::u16string(101, u'a').c_str(), units), ADEINVAL);
}

TEST(AdministrationRecord, AsksForTheClientsInRawBytes) {
  u8* request = nullptr;
  i32 length = 0;
  ASSERT_EQ(MsAdBldMsgServer(&request, &length), 0);
  string expected = bytes({15, 0, 0, 0, 5, 0, 2, 3});
  while (expected.size() < 104) expected += bytes({' ', 0});
  EXPECT_EQ(bytes_at(request, length).substr(140), expected);

  const AdRec rec = {.executed = 1};
  const VEM_UC* body = nullptr;
  u8 executed = 0;
  EXPECT_EQ(MsAdRecData(&rec, &body, &executed), 0);
  EXPECT_TRUE(body == rec.body && executed == 1);
}

// ---- Statistics ------------------------------------------------------------------------------
TEST_F(Administration, PrintsStatistics) {
  const auto print = [&](const string& record) {
    const u8* statistics = nullptr;
    answer(head(17) + record);
    if (MsGetStatistikSnd(&statistics, true, kPatience) != 0) return string("failed");
    std::u16string lines(kMsStatisticsTextUnits, u'?');
    lines.resize(MsOpPrintStatistic(statistics, lines.data(), nullptr) - 1);
    return narrow(lines);
  };
  EXPECT_EQ(print(bytes({0, 2})),
            "server version       : 2\nclient version       : 3\nstatistic not active");

  string record = field("\1\3", 1216) + field("then\n", 30) + string(30, 't');
  const std::pair<int, u32> numbers[] = {{4, 7},    {12, 1},   {28, 5},  {32, 2},   {68, 2},
                                         {80, 11},  {88, 99},  {736, 4}, {744, 49}, {748, 1},
                                         {764, 99}, {1140, 6}, {1212, 3}};
  for (const auto& [offset, value] : numbers) record.replace(offset, 4, number(value));
  EXPECT_EQ(print(record),
            "server version       : 3\nclient version       : 3\n"
            "#total requests      : 1000000000007\n#logins              : 2000005\n"
            "AD_PROFILE           : 11\nMS_J2EE_CLUSTERNODE_ : 6\nUNKNOWN              : 1\n"
            "#opcodes send        : 4\n#bytes read          : 0\n#bytes written       : 0\n"
            "#no clients          : 3\nstart time           : then\nactual time          : " +
                string(30, 't'));

  // Version 1 has neither the two numbers of counters nor the last three lines.
  record[1] = 1;
  record.replace(748 + 19 * 8, 4, number(19)).replace(748 + 20 * 8, 4, number(20));
  EXPECT_THAT(
      print(record.substr(0, 1212)),
      testing::EndsWith(
          "AD_PROFILE           : 11\nAD_WPSTAT            : 99\n"
          "MS_RESET_NIBUFFER    : 19\nUNKNOWN              : 1\n"
          "#opcodes send        : 4\n#bytes read          : 0\n#bytes written       : 0\n"));
  const string longest = print(field("\1\3", 1276, '\xFF'));
  EXPECT_GT(longest.size(), 6000u);
  EXPECT_LT(longest.size(), std::size_t{kMsStatisticsTextUnits});
}

}  // namespace administration_requests_test
