// The logon-group layer against the stand-in message server: lists, names, the choice, the open.
#include "groups/server_choice.h"

#include <cstring>

#include <gmock/gmock.h>
#include "core/environment_cache.h"
#include "groups/administration_executor.h"
#include "groups/attachment.h"
#include "groups/attachment_state.h"
#include "groups/group_lists.h"
#include "groups/group_table.h"
#include "groups/load_balanced_open.h"
#include "groups/named_value_store.h"
#include "groups/secure_names.h"
#include "network/test_peer.h"
#include "platform/failing_allocations.h"
#include "platform/services.h"
#include "stand_in/message_server.h"
#include "text/formatter_library.h"
#include "text/record_texts.h"
#include "trace/error_record.h"
#include "trace/trace_test_fixture.h"

namespace server_choice_test {

using stand_in::Reaction;
using testing::HasSubstr;

std::string narrow(TextView text) { return {text.begin(), text.end()}; }
std::u16string wide(const std::string& text) { return {text.begin(), text.end()}; }

std::string error_text() { return narrow(ErrHasInfo() ? ErrGetInfoTxt() : u""); }

constexpr std::size_t kBody = 110;  // where it begins in a message
const stand_in::LogonGroup kBest = {.name = "PUBLIC", .type = 50};
const std::vector<stand_in::ListedServer> kTwo = {{"a", 3211, 100, 0}, {"b", 3212, 95, 20}};

struct LogonGroups : testing::Test {
  LogonGroups() {
    platform::services.wall_clock_ns = [] { return now * 1'000'000'000; };
  }

  void serve(stand_in::MessageServerOptions options) {
    server.emplace(std::move(options));
    service = wide(std::to_string(server->port()));
  }

  // The server's name, or the error as a caller would learn it.
  std::string choose(const VEM_UC* group = u"PUBLIC", VEM_UC* qap_name = nullptr) {
    VEM_UC name[kLgNameUnits];
    ErrClear();
    const i32 rc = LgGroupNoChk(host, service.c_str(), group, address, &port, release, qap_name,
                                &is_balanced, name, nullptr);
    if (rc == 0) return narrow(name);
    LgSetErrInfo(rc);
    return "error: " + narrow(ErrGetFld(ERR_FLD_ERROR));
  }
  std::string choices(int count) {
    std::string names;
    while (count-- > 0) names += choose();
    return names;
  }

  static inline i64 now = 1'700'000'000;
  std::optional<stand_in::MessageServer> server;
  const VEM_UC* host = u"127.0.0.1";
  std::u16string service;
  VEM_UC address[kLgAddressUnits], release[kLgReleaseUnits], secure[kLgQapNameUnits];
  u16 port = 0;
  bool is_balanced = false;
};

TEST_F(LogonGroups, TheBestIsChosenAndLosesQuality) {
  auto servers = kTwo;
  servers[1].text = "X=1,IP=10.1.2.3,PORT=1";
  servers.push_back({.name = "other group", .quality = 900, .groups = 0x40000000});
  servers.push_back({.name = "no figures", .groups = std::nullopt});
  serve({{kBest}, servers});
  EXPECT_EQ(choices(2), "ab");
  EXPECT_EQ(narrow(address) + " " + std::to_string(port) + " " + narrow(release),
            "10.1.2.3 3212 640");
  EXPECT_TRUE(is_balanced);
  EXPECT_EQ(choices(3), "aab");
  EXPECT_EQ(server->connections(), 1);
  EXPECT_TRUE(server->await_no_clients());
  const FailingAllocation none(1);
  EXPECT_EQ(LgGroup(host, service.c_str(), u"PUBLIC", address, &port, nullptr, nullptr, nullptr),
            0);
  EXPECT_FALSE(none.happened());
}

TEST_F(LogonGroups, LowQualitiesFallToo) {
  serve({{kBest}, {{"a", 3211, 5}, {"b", 3212, 5}}});
  EXPECT_EQ(choices(4), "abab");
}

TEST_F(LogonGroups, ARoundRobinKeepsItsOrder) {
  serve({{{"PUBLIC"}}, {{"a", 3211, 1}, {"b", 3212, 500}, {"c", 3213}}});
  const std::string round = choices(3);
  EXPECT_TRUE(std::ranges::is_permutation(round, std::string("abc"))) << round;
  EXPECT_EQ(choices(6), round + round);
}

TEST_F(LogonGroups, AGroupIsReadAgainAfterItsLogonsOrSeconds) {
  serve({{{.name = "PUBLIC", .seconds = 60, .logons = 3}}, kTwo});
  const std::pair<int, int> steps[] = {{0, 1}, {0, 1}, {0, 1}, {0, 2}, {60, 2}, {1, 3}, {-1, 4}};
  for (const auto& [seconds, readings] : steps) {
    now += seconds;
    choose();
    EXPECT_EQ(server->connections(), readings) << seconds;
  }
  LgGroupFree(nullptr, service.c_str(), u"PUBLIC");
  choose();
  EXPECT_EQ(server->connections(), 5);
}

TEST_F(LogonGroups, WithoutFiguresOrMembersTheFavouriteIsTakenAndNotKept) {
  serve({{{.name = "OLD", .favourite_port = 3212, .version = 1},
          {"EMPTY", 3211, 9},
          {.name = "NEW", .version = 3}},
         kTwo});
  EXPECT_EQ(choose(u"OLD") + choose(u"EMPTY") + choose(u"OLD"), "bab");
  EXPECT_FALSE(is_balanced);
  EXPECT_EQ(server->connections(), 3);
  EXPECT_EQ(choose(u"NEW"), "error: Group NEW not found");
  EXPECT_EQ(choose(u"NONE"), "error: Group NONE not found");
}

TEST_F(LogonGroups, AProtectedLogonGoesToAServerWithASecureName) {
  auto servers = kTwo;
  servers[1].secure_name = "p:CN=B";
  serve({{kBest, {"EMPTY", 3211, 9}}, servers});
  EXPECT_EQ(choose(), "a");
  for (int i = 0; i < 3; ++i) EXPECT_EQ(choose(u"PUBLIC", secure), "b");
  EXPECT_EQ(narrow(secure), "p:CN=B");
  EXPECT_EQ(server->connections(), 2);
  EXPECT_EQ(choose(u"EMPTY", secure), "error: no server with QAP found for group EMPTY");
  EXPECT_EQ(port, 3211);

  const VEM_UC* name;
  EXPECT_EQ(LgApplSrvQapname(host, service.c_str(), nullptr, u"a", &name), LGENOQAPACTIVE);
  EXPECT_EQ(LgAdrToQapName(host, service.c_str(), nullptr, host, u"3299", &name), LGESRVNOTFOUND);
  EXPECT_EQ(LgAdrToQapName(host, service.c_str(), nullptr, host, u"", &name), LGEINVAL);
}

TEST_F(LogonGroups, ForTheSpecialGroupTheMessageServerChooses) {
  serve({{}, kTwo});
  EXPECT_EQ(choose(u"_A_N_Y_"), "");
  EXPECT_EQ(narrow(address) + " " + std::to_string(port) + " " + narrow(release),
            "127.0.0.1 3211 640");
  serve({{kBest}, {}});
  EXPECT_EQ(choose(u"_A_N_Y_"), "error: no server found");
  EXPECT_EQ(choose(), "error: no server found");
}

TEST_F(LogonGroups, TheSpecialGroupHasASecureNameAndAReleaseThatFits) {
  serve({{}, {{.name = "a", .secure_name = "p:CN=A"}}});
  server->steer([](Reaction& next) {
    if (next.step == 2) {
      EXPECT_EQ(next.request[kBody + 5], MS_LOGON_DIAGS);
    }
    if (next.step == 3) next.answers[0][kBody + 36 + 4 + std::strlen("VEM_RELEASE=640")] = '1';
  });
  EXPECT_EQ(choose(u"_A_N_Y_", secure), "");
  EXPECT_EQ(narrow(release) + " " + narrow(secure), "640 p:CN=A");
  serve({{}, kTwo});
  EXPECT_EQ(choose(u"_A_N_Y_", secure), "error: no server with QAP found for group _A_N_Y_");
}

TEST_F(LogonGroups, ARefusalOfTheSpecialGroupSaysWhy) {
  serve({{}, kTwo});
  const std::tuple<u8, i32, std::string> cases[] = {
      {MSOP_UNKNOWN_OPCODE, LGEGRPNOTFOUND, "Group _A_N_Y_ not found"},
      {MSOP_UNKNOWN_CLIENT, LGEGRPNOTFOUND, "Group _A_N_Y_ not found"},
      {MSOP_ACCESS_DENIED, LGEMSLAYER, "MSOP_ACCESS_DENIED"}};
  for (const auto& [refusal, code, words] : cases) {
    server->steer([rc = refusal](Reaction& next) {
      if (next.step == 2) next.answers[0][kBody + 1] = rc;
    });
    EXPECT_EQ(LgGroup(host, service.c_str(), u"_A_N_Y_", address, &port, nullptr, nullptr, nullptr),
              code);
    EXPECT_THAT(error_text(), HasSubstr(words));
    EXPECT_TRUE(server->await_no_clients());
  }
}

TEST_F(LogonGroups, AnEntryThatIsAskedForOutlivesItsLogons) {
  serve({{{.name = "PUBLIC", .type = 50, .logons = 1}}, kTwo});
  LgGroupEntry* entry = nullptr;
  ASSERT_EQ(LgGroupNoChk(host, service.c_str(), u"PUBLIC", nullptr, &port, nullptr, secure, nullptr,
                         nullptr, &entry),
            0);
  EXPECT_EQ(port, 3211);  // although it has no secure name
  ASSERT_TRUE(entry != nullptr && entry->used);
  EXPECT_EQ(std::tuple(entry->member_count, entry->logons_left, entry->members[0].quality()),
            std::tuple(2, 0, 90));
  EXPECT_EQ(choose(), "a");
  EXPECT_EQ(server->connections(), 2);
}

TEST_F(LogonGroups, HooksNameTheFavourite) {
  serve({{{.name = "PUBLIC", .version = 1}}, kTwo});
  LgMsGetQap([](const VEM_UC* at, const VEM_UC*, const VEM_UC** name) { return *name = at, 0; },
             u"address");
  LgMsGetNameByIpadr(
      [](const VEM_UC*, const VEM_UC* at, const VEM_UC** name) { return *name = at, 0; }, u"port");
  VEM_UC name[kLgNameUnits];
  ASSERT_EQ(LgGroupQapV(host, service.c_str(), u"PUBLIC", 1, 0, address, &port, nullptr, secure,
                        nullptr, name),
            0);
  EXPECT_EQ(narrow(secure) + " " + narrow(name), "127.0.0.1 3211");
}

TEST_F(LogonGroups, OneAttachmentServesAllQuestionsWithoutAHost) {
  auto servers = kTwo;
  servers[1].text = "IP=10.1.2.3";
  servers[1].secure_name = "p:CN=B";
  serve({{kBest}, servers});
  i32 load[10];
  EXPECT_EQ(LgGetInteger(nullptr, nullptr, u"b", load), LGEINVAL);
  for (int i = 0; i < 2; ++i) ASSERT_EQ(LgAttach(host, service.c_str()), 0);
  EXPECT_EQ(LgGetInteger(nullptr, nullptr, u"b", load), 0);
  EXPECT_EQ(std::pair(load[5], load[7]), std::pair(95, 20));
  VEM_UC text[41];
  EXPECT_EQ(LgGetShortText(nullptr, nullptr, u"a", text), LGENOENT);
  EXPECT_EQ(LgGetShortText(nullptr, nullptr, u"b", text), 0);
  EXPECT_EQ(narrow(text), "IP=10.1.2.3");

  const VEM_UC *at, *at_port, *name;
  EXPECT_EQ(LgIQapAdr2(u"NONE", nullptr, nullptr, u"b", &at, &at_port, &name), LGEGRPNOTFOUND);
  EXPECT_EQ(LgIQapAdr2(u"PUBLIC", nullptr, nullptr, nullptr, &at, &at_port, &name),
            LGENOQAPACTIVEG);
  ASSERT_EQ(LgIQapAdr2(u"PUBLIC", nullptr, nullptr, u"b", &at, &at_port, &name), 0);
  EXPECT_EQ(narrow(at_port) + " " + narrow(name), "3211 p:CN=B");

  const u8* block;
  i32 length, count;
  LgClassRec* groups;
  ASSERT_EQ(LgIGetAdm(&block, &length, nullptr, named_value::kText), 0);
  ASSERT_EQ(LgClListBuf(&groups, &count, block, length), 0);
  ASSERT_EQ(count, 1);
  EXPECT_EQ(narrow(groups[0].name), "PUBLIC");
  EXPECT_EQ(LgClListBuf(&groups, &count, block, length - 1), LGEINTERN);
  EXPECT_EQ(server->connections(), 2);
  LgDetach();
  EXPECT_FALSE(MsIsAttached());
}

TEST_F(LogonGroups, AQuestionWithAHostHasAnAttachmentOfItsOwn) {
  const stand_in::MessageServer other({{}, {{"other"}}});
  serve({{}, kTwo});
  const VEM_UC* name;
  for (const u16 earlier : {other.port(), server->port()}) {
    ASSERT_EQ(LgAttach(host, wide(std::to_string(earlier)).c_str()), 0);
    ASSERT_EQ(LgAdrPortToName(host, service.c_str(), host, u"3211", &name), 0);
    EXPECT_EQ(narrow(name), "a");
    EXPECT_FALSE(MsIsAttached());
  }
  EXPECT_EQ(server->connections(), 3);
  EXPECT_EQ(LgAdrPortToName(host, service.c_str(), host, u"no such service", &name), LGEINVAL);
  EXPECT_FALSE(MsIsAttached());
}

TEST_F(LogonGroups, WhatIsWrongWithTheArgumentsIsNamed) {
  serve({});
  const auto named = [&](i32 rc, const std::string& words) {
    EXPECT_EQ(rc, LGEINVAL) << words;
    EXPECT_THAT(error_text(), HasSubstr(", " + words));
    EXPECT_FALSE(MsIsAttached());
  };
  const VEM_UC* const at = service.c_str();
  LgServerRec* rows;
  named(LgGroup(host, at, nullptr, address, nullptr, nullptr, nullptr, nullptr), "port = NULL");
  named(LgGroup(nullptr, nullptr, u"G", address, &port, nullptr, nullptr, nullptr),
        "mshost = NULL");
  named(LgGroupQap(host, at, nullptr, address, &port, nullptr, nullptr, nullptr, nullptr),
        "qapname = NULL");
  named(LgGroupToAdrQap(host, at, nullptr, u"G", nullptr, nullptr, nullptr), "&qapname = NULL");
  named(LgGetInteger(host, at, nullptr, nullptr), "intg = NULL");
  named(LgAttach(host, nullptr), "msserv = NULL");
  named(LgApplSrvInfo(host, at, &rows, nullptr, nullptr, nullptr), "&ascount = NULL");
  named(LgSetParam(4, 5), "unknown param 4");
  EXPECT_EQ(LgGroup(host, u"no such service", u"G", address, &port, nullptr, nullptr, nullptr),
            LGENILAYER);
  EXPECT_THAT(error_text(), HasSubstr("no such service"));
}

TEST(GroupLayer, KeepsItsParametersAndNamesItsCodes) {
  u32 values[3];
  EXPECT_EQ(LgSetParam(LG_LB_REQUESTS, 7), 0);
  for (u8 i = 0; i < 3; ++i) EXPECT_EQ(LgGetParam(i + 1, &values[i]), 0);
  EXPECT_THAT(values, testing::ElementsAre(10'000, 60'000, 7));

  VEM_UC text[12];
  EXPECT_EQ(narrow(LgRcText(-11, text)), "LGENOENT");
  EXPECT_EQ(narrow(LgRcText(-12, text)), "-12");
  const std::pair<i32, std::string> modes[] = {
      {100, "BEST"}, {101, "RANDOM"}, {200, "RANDOM"}, {201, "ROUND_ROBIN"}, {256, "256"}};
  for (const auto& [type, name] : modes) EXPECT_EQ(narrow(LgLbModeText(type, text)), name);
  EXPECT_EQ(narrow(logon_groups::MaskText(0xA0000001).text), "101" + std::string(28, '0') + "1");

  ErrClear();
  EXPECT_EQ(LgIErrText(text, 12), -1);
  EXPECT_EQ(narrow(text), "");
  LgSetErrInfo(LGEGRPNOTFOUND);
  EXPECT_EQ(narrow(ErrGetFld(ERR_FLD_ERROR)), "Group ? not found");
  EXPECT_EQ(LgIErrText(text, 12), 0);
  EXPECT_EQ(narrow(text), narrow(ErrGetInfoTxt()).substr(0, 11));
}

TEST_F(LogonGroups, TheTraceTellsAChoiceInOrderAndWithoutPasswords) {
  serve({{{.name = "PUBLIC", .type = 50, .logons = 1}}, {{.name = "a", .secure_name = "p:CN=A"}}});
  TestFile file;
  CTrcThrInitFp(file.stream, 3);
  DpTrcSetFile(file.stream);
  DpTraceLevel = 3;
  EXPECT_EQ(choose(u"PUBLIC", secure), "a");
  host = u"/H/127.0.0.1/S/1/W/hidden/H/ms";
  EXPECT_THAT(choose(), testing::StartsWith("error"));
  DpTraceLevel = 0;
  const std::string text = file.written();
  DpTrcSetFile(nullptr);
  CTrcClose(file.stream);

  std::size_t place = 0;
  for (const char* const line :
       {"LgIGroup: PUBLIC not stored, retrieve info from msg server (127.0.0.1/",
        "MsIAttachEx: login to msg_server (version=4) 127.0.0.1 ",
        "[2] [PUBLIC] [127.0.0.1] [3211] [640] [1] [50] [300] [1]\n",
        "client address    : 127.0.0.1\n",
        "LgIAsListLb: a [0] [0] [0] [0] [0] [100] [0] [0] [-2147483648] [0] (id=1000",
        "LgIGroup: found a , old qual=100 new qual=90\n",
        "LgIGroup: #logon (1) reached, force reread (next time)\n",
        "LgIGroup: group=PUBLIC: addr=127.0.0.1 serv=3211 release=640\n",
        "LgIGroup: lb=ACTIVE name=a\n", "LgIGroup: qapname=p:CN=A\n", "freeing index 0 (127.0.0.1/",
        "MsIDetach: send logout to msg_server\n", "NiBufConnect to /H/127.0.0.1/S/1/W/***/H/ms/"}) {
    place = text.find(line, place);
    ASSERT_NE(place, text.npos) << line;
  }
  EXPECT_EQ(text.find("hidden"), text.npos);
}

TEST_F(LogonGroups, ServicesOfEqualChecksumBehindARouterAreTwoSystems) {
  std::optional<stand_in::MessageServer> other;
  stand_in::place_gateway([&](u16 at) {
    serve({.groups = {kBest}, .servers = {{"a"}}, .port = at});
    std::string mirrored = std::to_string(at);
    std::swap(mirrored[1], mirrored[3]);
    other.emplace(stand_in::MessageServerOptions{
        .groups = {kBest}, .servers = {{"b"}}, .port = u16(std::stoi(mirrored))});
  });
  host = u"/H/127.0.0.1";
  EXPECT_EQ(choose(), "a");
  service = wide(std::to_string(other->port()));
  EXPECT_EQ(choose(), "b");
}

TEST_F(LogonGroups, AFullTableGivesUpAnExpiredGroupElseTheLongestUnused) {
  const auto table = logon_groups::table();
  const auto fill = [&] {
    for (LgGroupEntry& entry : table) entry.used = true, entry.first_read = entry.last_use = now;
    table[3].last_use = table[9].last_use = now - 1;
  };
  fill();
  EXPECT_EQ(LgIGetEntry(now), 9);
  fill();
  table[5].first_read = now - 1;
  EXPECT_EQ(LgIGetEntry(now), 5);
}

TEST_F(LogonGroups, ListsNameAllServersAndGroups) {
  auto servers = kTwo;
  servers[1].has_j2ee = true;
  servers[1].secure_name = "p:CN=B";
  serve({{kBest, {.name = "NEW", .version = 3}, {"ABCDEFGHIJKLMNOPQRST", 3212}}, servers});
  LgServerQapRec* rows;
  LgClassQapRec* groups;
  i32 count, group_count;
  LgGetJ2eeInfo(true);
  ASSERT_EQ(LgApplSrvInfoWithQap(host, service.c_str(), &rows, &count, &groups, &group_count), 0);
  ASSERT_EQ(std::pair(count, group_count), std::pair(2, 2));
  EXPECT_EQ(narrow(rows[0].service_types) + "|" + narrow(rows[1].service_types), "DIA |DIA J2EE ");
  EXPECT_EQ(narrow(rows[0].qap_name) + "|" + narrow(rows[1].qap_name), "|p:CN=B");
  EXPECT_EQ(narrow(groups[1].name) + " " + narrow(groups[1].qap_name),
            "ABCDEFGHIJKLMNOPQRST p:CN=B");

  ZopGroupRow listed[1];
  count = 1;
  ASSERT_EQ(ox_zopLbGroupList(host, service.c_str(), listed, &count), 0);
  EXPECT_EQ(narrow(text_of(listed[0].host)) + narrow(text_of(listed[0].port)),
            "localhost           3211       ");
}

TEST_F(LogonGroups, ListsPassOverOtherTextsAndGiveUpAnUnknownProbe) {
  serve({{{"TEXT"}, kBest}, {{"a"}, {.name = "b", .has_j2ee = true}}});
  server->steer([](Reaction& next) {
    if (next.step == 3) next.answers[0][kBody + 1] = MSOP_UNKNOWN_OPCODE;
    if (next.step == 4) next.answers[0][kBody + 36 + 28] = 'x';  // no longer a group's value
  });
  LgServerRec* rows;
  LgClassRec* groups;
  i32 count, group_count;
  LgGetJ2eeInfo(true);
  ASSERT_EQ(LgApplSrvInfo(host, service.c_str(), &rows, &count, &groups, &group_count), 0);
  ASSERT_EQ(std::pair(count, group_count), std::pair(2, 1));
  EXPECT_EQ(narrow(rows[1].service_types) + narrow(groups[0].name), "DIA PUBLIC");
}

TEST_F(LogonGroups, InsideAMessageServerItsOwnStoreAndFiltersDecide) {
  AdDefOpcode(AD_KWB_STRG, AdXStrg);
  static vem_msxxlist clients[2] = {{.name = u"a"}, {.name = u"b"}};
  LgMsGetList([](const vem_msxxlist** list, i32* count) { return *list = clients, *count = 2, 0; },
              u"list");
  LgMsSetMsChkVhost(
      [](const LgServerLbRec* row, i32, u32 letter) { return row->name[0] == letter; }, nullptr);
  LgMsSetMsChkVhost2([](auto...) { return false; }, nullptr);
  named_value::LgClassValue group = {
      .version = 2, .group_id = 32, .timeout = {0, 9}, .logons = {0, 9}};
  set_padded(group.eyecatcher, u"LG_EYECAT");
  VEM_UC value[40] = {};
  std::memcpy(value, &group, sizeof group);
  AdRec rec = {.opcode = AD_KWB_STRG};
  AdtlStrgBldRqWriteText(rec.body, u"PUBLIC              ", value);
  u8* block;
  i32 length;
  AdWriteRec(&rec, AD_FIRST, &block, &length);
  const i32 load[10] = {0, 0, 0, 0, 0, 50, 0, 0, 1};
  AdtlStrgWrRqCreateIntg(u"a                   ", load, &block, &length);
  AdtlStrgWrRqCreateIntg(u"b                   ", load, &block, &length);
  ASSERT_EQ(AdExecBlk(block, length, &block, &length), 0);

  VEM_UC name[kLgNameUnits];
  EXPECT_EQ(LgGroupV(host, u"1", u"PUBLIC", 0, u'b', address, &port, nullptr, nullptr, name), 0);
  EXPECT_EQ(narrow(name), "b");
  EXPECT_EQ(LgGroupV(host, u"1", u"PUBLIC", 0, u'c', address, &port, nullptr, nullptr, name),
            LGENOSERVER);
}

// ---- Under faults ------------------------------------------------------------------------------
constexpr int kAnsweredSteps = 7;  // login, group, clients, and two for each of two servers

TEST_F(LogonGroups, AnAnswerThatComesLateEndsTheChoiceAndCountsForNoOther) {
  serve({{kBest}, kTwo});
  for (int step = 1; step <= kAnsweredSteps; ++step) {
    server->steer(
        [step](Reaction& next) { next.delay = std::chrono::seconds(next.step == step ? 20 : 0); });
    LgSetParam(LG_TIMEOUT, 150);
    EXPECT_THAT(choose(), testing::ContainsRegex("^error: .*(timeout|timed out)")) << step;
    EXPECT_TRUE(server->await_no_clients());
    server->steer({});
    LgSetParam(LG_TIMEOUT, 10'000);
    EXPECT_EQ(choices(2), "ab") << step;
    EXPECT_TRUE(server->await_no_clients());
    LgGroupReread();
  }
}

TEST_F(LogonGroups, AHostThatIsNotReachedInTimeIsNoSilentServer) {
  using network_test::TestPeer;
  const TestPeer full = TestPeer::listening(0);
  const TestPeer first = TestPeer::connected_to(full.port());
  service = wide(std::to_string(NiNtohs(full.port())));
  const message_server::TimeLimit limit(100, 100, 100);
  EXPECT_THAT(choose(), HasSubstr("connection to host 127.0.0.1"));
}

TEST_F(LogonGroups, AnswersToOtherQuestionsAndWakeUpsArePassedOver) {
  serve({{kBest}, kTwo});
  server->steer([earlier = std::vector<stand_in::Bytes>{{0}}](Reaction& next) mutable {
    if (next.step == 1 || next.answers.empty()) return;
    earlier.push_back(next.answers[0]);
    next.answers = earlier;
    next.single_bytes = next.step == 2;
  });
  EXPECT_EQ(choices(5), "abaab");
}

TEST_F(LogonGroups, ASecureNameThatIsRefusedOrMissingSaysWhich) {
  serve({{}, kTwo});
  ASSERT_EQ(LgAttach(host, service.c_str()), 0);
  server->steer([](Reaction& next) {
    if (next.step == 1) next.answers[0][kBody + 1] = MSOP_ACCESS_DENIED;
    if (next.step == 2) next.answers.clear();
  });
  const VEM_UC* name;
  EXPECT_EQ(LgApplSrvQapname(nullptr, nullptr, nullptr, u"a", &name), LGEINTERN);
  EXPECT_THAT(error_text(), HasSubstr("MSOP_ACCESS_DENIED"));
  LgSetParam(LG_TIMEOUT, 20);
  EXPECT_EQ(LgApplSrvQapname(nullptr, nullptr, nullptr, u"a", &name), LGETIMEOUT);
}

TEST_F(LogonGroups, AValueThatIsToGoOnEndsTheAttachment) {
  serve({{kBest}, kTwo});
  ASSERT_EQ(LgAttach(host, service.c_str()), 0);
  server->steer([](Reaction& next) {
    if (next.step == 1) next.answers[0][13] = static_cast<u8>(MSEMOREDATA);
  });
  i32 load[10];
  EXPECT_EQ(LgGetInteger(nullptr, nullptr, u"a", load), LGEMSLAYER);
  EXPECT_FALSE(MsIsAttached());
}

TEST_F(LogonGroups, ASecureNameThatCouldNotBeAskedIsNotTakenForNone) {
  auto servers = kTwo;
  for (stand_in::ListedServer& each : servers) each.secure_name = "p:" + each.name;
  serve({{kBest, {"EMPTY", 3211, 9}}, servers});
  for (const auto& [group, first_step] :
       {std::pair{u"PUBLIC", kAnsweredSteps + 2}, {u"EMPTY", 1}, {u"_A_N_Y_", 1}}) {
    server->steer([first_step](Reaction& next) {
      if (next.step >= first_step && next.request.size() > kBody &&
          next.request[kBody] == MS_GET_SECURITY_KEY2)
        next.answers.clear(), next.close = true;
    });
    EXPECT_THAT(choose(group, secure), testing::ContainsRegex("^error: connection.*broken"));
    EXPECT_TRUE(server->await_no_clients());
  }
  server->steer({});
  EXPECT_EQ(choose(u"PUBLIC", secure), "a");
  EXPECT_EQ(choose(u"PUBLIC", secure), "b");
}

TEST_F(LogonGroups, ShortMemoryIsACode) {
  nlsui_initUnicodeLayer();  // as the library's start does
  EXPECT_TRUE(survives_failing_allocations(
      [&] {
        VEM_UC digits[] = u"1";
        static const vem_msxxlist client = {.name = u"a"};
        LgMsGetList(
            [](const vem_msxxlist** list, i32* count) { return *list = &client, *count = 1, 0; },
            nullptr);
        LgServerLbRec* rows;
        i32 count;
        const i32 rc = LgIAllocAdm(host, digits);
        return rc != 0 ? rc : LgIAsListLb(&rows, &count);
      },
      0, {LGENOMEM}));
}

// ---- The open's records ------------------------------------------------------------------------
struct BalancedOpen : LogonGroups {
  // "system number, gateway service, gateway, its host, host", or the result.
  std::string open(TextView group, bool is_protected = false) {
    ZopOpenInfo info = ZopOpenInfo::blank();
    ZopOpenOptions options = {};
    set_padded(info.group, group);
    set_padded(info.system_name, service);
    set_text(options.host, host);
    const i32 result = is_protected
                           ? ox_zopLbGetServerQap(&info, &options, nullptr, secure, nullptr)
                           : ox_zopLbGetServer(&info, nullptr, &options);
    if (result != 0) return std::to_string(result);
    return narrow(text_of(info.system_number)) + " " +
           narrow(up_to_blank(text_of(info.gateway_service))) + " " + narrow(options.gateway_host) +
           " " + narrow(info.tp_host) + " " + narrow(options.host);
  }
  BalancedOpen() {
    stand_in::place_gateway([&](u16 at) {
      serve({.groups = {kBest, {"FAR", 13211, 9}, {.name = "A_GROUP_OF_20_LETTER"}},
             .servers = {{.name = "a", .secure_name = "p:CN=A"}},
             .port = at});
    });
  }
};

TEST_F(BalancedOpen, WritesTheChosenServerAndItsGateway) {
  for (const TextView group :
       {u"PUBLIC", u"\"PUBLIC\"", u"\"PUBLIC", u"any", u"ANY", u"A_GROUP_OF_20_LETTER"}) {
    EXPECT_EQ(open(group), "11 3311 127.0.0.1 127.0.0.1 127.0.0.1") << narrow(group);
  }
  EXPECT_EQ(open(u"PUBLIC", true), "11 vemgw11s 127.0.0.1 127.0.0.1 127.0.0.1");
  EXPECT_EQ(narrow(secure), "p:CN=A");
  EXPECT_EQ(open(u"ANYONE"), "1");
  EXPECT_EQ(open(u"FAR"), "1");
  EXPECT_THAT(narrow(ErrGetInfoTxt()), HasSubstr("127.0.0.1/13211"));
}

TEST_F(BalancedOpen, TheOlderFlavourTakesTheFavourite) {
  zop_setenv_cached(u"ZOP_LOAD_BALANCING_4X", u"");
  EXPECT_EQ(open(u"PUBLIC"), "11 3311 127.0.0.1 localhost localhost");
  EXPECT_EQ(open(u"any"), "11 3311 127.0.0.1 localhost localhost");
  EXPECT_EQ(open(u"A_GROUP_OF_20_LETTER"), "11 3311 127.0.0.1 localhost localhost");
  EXPECT_EQ(open(u"ANYONE"), "3");
  EXPECT_EQ(open(u"PUBLIC", true), "11 vemgw11s 127.0.0.1 127.0.0.1 127.0.0.1");
  EXPECT_EQ(narrow(secure), "p:CN=A");
}

TEST_F(BalancedOpen, TheOlderFlavourTakesNoRouteForTheServersHost) {
  zop_setenv_cached(u"ZOP_LOAD_BALANCING_4X", u"");
  server->steer([](Reaction& next) {
    constexpr std::size_t kHostOfFirstEntry = kBody + 4 + 40;
    if (next.step == 2)
      std::ranges::copy(std::string_view("/H/thief/S/25"), &next.answers[0][kHostOfFirstEntry]);
  });
  EXPECT_EQ(open(u"PUBLIC"), "11 3311 127.0.0.1 127.0.0.1 127.0.0.1");
}

TEST(BalancedRecords, TheGatewayLiesBehindTheMessageServersRouters) {
  const VEM_UC* const cases[][3] = {
      {u"ms", u"3911", u"10.0.0.5 4011"},
      {u"/H/r/H/ms", u"3200", u"/H/r/H/10.0.0.5 3300"},
      {u"/H/r/S/1/H/ms/S/3600", u"3200", u"/H/r/S/1/H/10.0.0.5 3300"},
      {u"/H/r/H/ms/S/3600/P/pw", u"3200", u"/H/r/H/10.0.0.5/P/pw 3300"},
      {u"ms", u"9900", u" "},
      {u"ms", u"999", u" "}};
  for (const auto& [message_server, port, expected] : cases) {
    ZopOpenInfo info = ZopOpenInfo::blank();
    ZopOpenOptions options = {};
    EXPECT_EQ(ox_zopLbSetServer(&info, &options, u"10.0.0.5", port, message_server),
              expected[0] != u' ');
    EXPECT_EQ(
        narrow(options.gateway_host) + " " + narrow(up_to_blank(text_of(info.gateway_service))),
        narrow(expected));
  }
}

TEST(BalancedRecords, ASystemIsAServiceOrAPortAndAnAddressMayLackParts) {
  const VEM_UC* const cases[][2] = {{u"3601", u"3601"},
                                    {u"ABC", u"vemmsABC"},
                                    {u"36A1", u"vemms36A1"},
                                    {u"12345678", u"vemms12345678"}};
  ZopOpenInfo info = ZopOpenInfo::blank();
  const ZopOpenOptions options = {};
  for (const auto& [system, expected] : cases) {
    set_padded(info.system_name, system);
    EXPECT_EQ(ox_zopLbStrLen(info.system_name, 8), std::ssize(TextView(system)));
    const VEM_UC* host;
    VEM_UC service[16];
    ox_zopLbMsService(&info, &options, &host, service);
    EXPECT_EQ(narrow(service), narrow(expected));
  }
  u32 address = ~0u;
  ox_zopLbParseIp(u"10.257.2", &address);
  EXPECT_EQ(address, NiHtonl(0x0A010200));
}

}  // namespace server_choice_test
