#include "network/router_routes.h"

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <vector>

#include "network/address_texts.h"
#include "network/network_calls.h"
#include "platform/platform.h"
#include "trace/error_record.h"
#include "trace/trace_test_fixture.h"

namespace router_routes_test {

NI_ROUTE route;

// The used part of the hop area, with '|' for each zero byte.
std::string hops() {
  const u32 used = u32{route.used[2]} << 8 | route.used[3];
  std::string text(route.area, used);
  std::replace(text.begin(), text.end(), '\0', '|');
  return text;
}

void use_area(std::string bytes) {
  NiIRouteInit(&route, MESG_IO);
  std::replace(bytes.begin(), bytes.end(), '|', '\0');
  bytes.copy(route.area, bytes.size());
  route.used[3] = static_cast<u8>(bytes.size());
  route.hops = route.hops_left = 1;
}

i32 read_next(u8 (&next)[4]) {
  return NiIRouteGetNxt(&route, &next, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
}

TEST(RouterRoutes, ReadsRouteTexts) {
  const struct {
    const VEM_UC* text;
    const char* hops;
  } cases[] = {
      {u"apphost", "apphost|3300||"},
      {u"/H/gate1/S/3299/W/pw/H/gate2/H/app7", "gate1|3299||gate2|3299|pw|app7|3300||"},
      {u"/H/gate/P/a/b/H/app", "gate|3299|a/b|app|3300||"},
      {u"/H/gw/H/app/S/3301", "gw|3299||app|3301||"},
      {u"/H/gw/S/1/P/pw/H/app/S/2/P/pw2", "gw|1|pw|app|2|pw2|"},
      // A password of its own counts for nothing where the hop before gave one.
      {u"/H/a/W/one/H/b/P/two/H/c", "a|3299||b|3299|one|c|3300||"},
      {u"/H/a/W/one/H/b/S/5/P/two/W/three/H/c", "a|3299||b|5|one|c|3300|three|"},
      {u"/H/a/W//H/b", "a|3299||b|3300||"},
      {u"/H/a/P/x/W/y/H/b", "a|3299|x/W/y|b|3300||"},
      {u"h\u00e4st", "h#st|3300||"},
  };
  for (const auto& [text, expected] : cases) {
    EXPECT_EQ(NiIHostToRoute(text, u"3300", RAW_IO, &route), 0);
    EXPECT_EQ(hops(), expected);
    EXPECT_EQ(route.hops, route.hops_left);
    EXPECT_EQ(route.talkmode, RAW_IO);
    EXPECT_EQ(route.tag, std::string("NI_ROUTE"));
  }
}

TEST(RouterRoutes, RefusesWhatDoesNotFit) {
  NiIRouteInit(&route, MESG_IO);
  EXPECT_EQ(NiIRouteAdd(std::u16string(9997, u'h').c_str(), u"", u"", &route), 0);
  EXPECT_EQ(NiIRouteAdd(u"", u"", u"", &route), NIETOO_SMALL);
  NiIRouteInit(&route, MESG_IO);
  EXPECT_EQ(NiIRouteAdd(std::u16string(9998, u'h').c_str(), u"", u"", &route), NIETOO_SMALL);
  EXPECT_EQ(hops(), "");

  for (int i = 0; i < 255; ++i) EXPECT_EQ(NiIRouteAdd(u"h", u"s", u"p", &route), 0);
  EXPECT_EQ(NiIRouteAdd(u"h", u"s", u"p", &route), NIEINVAL);
  EXPECT_EQ(hops().size(), 255U * 6);
  EXPECT_EQ(NiIHostToRoute(nullptr, u"1", MESG_IO, &route), NIEINVAL);
  EXPECT_EQ(NiIHostToRoute(u"/H/a", nullptr, MESG_IO, &route), NIEINVAL);
}

using RouteTrace = TraceTest;

// Whatever its writer meant, the password must not pass as a part of a name.
TEST_F(RouteTrace, ShowsNoMisplacedPassword) {
  DpTrcSetFile(file.stream);
  DpTraceLevel = 3;
  const struct {
    const VEM_UC* text;
    i32 code;
    const VEM_UC* error;
  } cases[] = {
      {u"/H/gate/P/pass/S/3299/H/app", NIEHOST_UNKNOWN, u"hostname 'gate/***' unknown"},
      {u"/H/app/W/pass/S/3299", NIEHOST_UNKNOWN, u"hostname 'app/***' unknown"},
      {u"/H/gate/S/1/W/pass/P/pass/H/app", NIESERV_UNKNOWN, u"service '1/***' unknown"},
      {u"gate/P/pass/H/app", NIEHOST_UNKNOWN, u"hostname 'gate/***' unknown"},
  };
  for (const auto& [text, code, error] : cases) {
    ErrClear();
    NiHandle hdl;
    EXPECT_EQ(NiConnect(text, u"3300", 1000, &hdl), code);
    EXPECT_EQ(ErrGetFld(ERR_FLD_ERROR), std::u16string(error));
  }
  EXPECT_EQ(file.written().find("pass"), std::string::npos);
}

TEST_F(RouteTrace, ShowsNoPassword) {
  DpTrcSetFile(file.stream);
  DpTraceLevel = 3;
  const VEM_UC* const text = u"/H/a/P/pass1/H/b/W/pass2/H/c/P/pass3/H/d/S/3300/P/pass4";
  EXPECT_EQ(NiIHostToRoute(text, u"3301", MESG_IO, &route), 0);
  i32 count;
  NiRouteRow rows[4];
  EXPECT_EQ(NiIRouteToTable(&count, text, rows, 4), 0);
  const std::string written = file.written();
  EXPECT_EQ(written.find("pass"), std::string::npos);
  EXPECT_NE(written.find("service in route <3300> != servname param <3301>\n"), std::string::npos);
}

// The texts that hide passwords and the reading of routes must agree on what a password is.
TEST(RouterRoutes, HidesWhateverItReadsAsPassword) {
  const std::u16string pieces[] = {u"/H/", u"/S/", u"/P/", u"/W/", u"/", u"P/", u"/S"};
  std::mt19937 random(1);
  for (int i = 0; i < 20000; ++i) {
    std::u16string text = u"/H/";
    for (VEM_UC letter = u'a'; letter < u'h'; ++letter) text += letter + pieces[random() % 7];
    if (NiIHostToRoute(text.c_str(), u"1", MESG_IO, &route) != 0) continue;
    const std::u16string shown = NiSecStr(text.c_str());
    VEM_UC password[kRoutePasswordUnits];
    for (int hop = 0; hop < route.hops; ++hop) {
      NiIRouteGetNxt(&route, &route.next, nullptr, nullptr, password, nullptr, nullptr, nullptr);
      for (const VEM_UC unit : std::u16string(password)) {
        ASSERT_TRUE(unit < u'a' || shown.find(unit) == shown.npos);
      }
    }
  }
}

TEST(RouterRoutes, ReadsHopsOneByOne) {
  ASSERT_EQ(NiIHostToRoute(u"/H/10.0.0.1/S/80/P/pw/H/10.0.0.2", u"3300", MESG_IO, &route), 0);
  VEM_UC host[kRouteHostUnits], service[kRouteServiceUnits], password[kRoutePasswordUnits];
  u32 address;
  u16 port;
  u8 hop;
  ASSERT_EQ(NiIRouteGetNxt(&route, &route.next, host, service, password, &address, &port, &hop), 0);
  EXPECT_EQ(host, std::u16string(u"10.0.0.1"));
  EXPECT_EQ(service, std::u16string(u"80"));
  EXPECT_EQ(password, std::u16string(u"pw"));
  EXPECT_EQ(address, NiHtonl(0x0A000001));
  EXPECT_EQ(port, NiHtons(80));
  EXPECT_EQ(hop, 255);  // the first hop has not been taken off yet
  --route.hops_left;
  ASSERT_EQ(NiIRouteGetNxt(&route, &route.next, host, nullptr, nullptr, &address, nullptr, &hop),
            0);
  EXPECT_EQ(address, NiHtonl(0x0A000002));
  EXPECT_EQ(hop, 0);
  EXPECT_EQ(read_next(route.next), NIEINTERN);
}

TEST(RouterRoutes, ResolvesLongNamesWhole) {
  static std::string asked;
  platform::services.host_by_name = [](const char* name, i32, platform::HostEntry*) {
    asked = name;
    return i32{WSAHOST_NOT_FOUND};
  };
  const std::string name(70, 'h');
  use_area(name + "|1||");
  VEM_UC host[kRouteHostUnits];
  u32 address;
  EXPECT_EQ(NiIRouteGetNxt(&route, &route.next, host, nullptr, nullptr, &address, nullptr, nullptr),
            NIEHOST_UNKNOWN);
  EXPECT_EQ(asked, name);
  EXPECT_EQ(host, std::u16string(59, u'h'));
}

TEST(RouterRoutes, RefusesHeadersThatBreakTheirBounds) {
  for (const char* area : {"h", "h|", "h|s", "h|s|", "h|s|p"}) {
    use_area(area);
    EXPECT_EQ(read_next(route.next), NIEINVAL) << area;
  }
  use_area("h|s|p|");
  route.used[2] = 0x27;  // 10001 bytes
  route.used[3] = 0x11;
  EXPECT_EQ(read_next(route.next), NIEINVAL);
  use_area("h|s|p|");
  u8 far_away[4] = {0xFF, 0xFF, 0xFF, 0xFF};
  EXPECT_EQ(read_next(far_away), NIEINTERN);
  route.hops_left = 2;
  u8 hop;
  EXPECT_EQ(NiIRouteGetNxt(&route, &route.next, nullptr, nullptr, nullptr, nullptr, nullptr, &hop),
            NIEINVAL);
}

TEST(RouterRoutes, ListsTheLastHops) {
  NiRouteRow rows[2];
  i32 count = 0;
  EXPECT_EQ(NiIRouteToTable(&count, u"/H/a/H/b/S/1/P/pw/H/c", rows, 2), 0);
  EXPECT_EQ(count, 3);
  EXPECT_EQ(rows[0].host, std::u16string(u"b"));
  EXPECT_EQ(rows[0].service, std::u16string(u"1"));
  EXPECT_EQ(rows[1].host, std::u16string(u"c"));
  EXPECT_EQ(NiIRouteToTable(&count, u"/H/a/H/b", nullptr, 0), 0);
  EXPECT_EQ(count, 2);

  // Of hops already passed only the address remains, if a router left it.
  use_area(" 10.0.0.1|80||gate|81||c|82||");
  route.hops = 3;
  route.next[3] = 22;
  NiRouteRow all[3];
  EXPECT_EQ(NiIIrouteToTable(&count, &route, all, 3), 0);
  EXPECT_EQ(all[0].host, std::u16string(u"10.0.0.1"));
  EXPECT_EQ(all[1].host, std::u16string(u""));
  EXPECT_EQ(all[1].service, std::u16string(u"81"));
  EXPECT_EQ(all[2].host, std::u16string(u"c"));
}

}  // namespace router_routes_test
