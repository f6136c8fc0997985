#include "network/network_calls.h"

#include <gtest/gtest.h>

#include "network/test_peer.h"
#include "trace/error_record.h"

namespace network_calls_test {

using std::u16string;

u16string field(ErrField position) { return ErrGetFld(position); }

TEST(NetworkCodes, HaveNamesAndTexts) {
  struct Case {
    i32 code;
    const VEM_UC* name;
    const VEM_UC* text;
  };
  constexpr const VEM_UC* kNone = u"*** ERROR ***";
  constexpr const VEM_UC* kForCallers =
      u"internal error\n(this retcode should be handled by caller of NI-layer)";
  const Case cases[] = {
      {0, u"VEM_O_K", kNone},
      {NIETIMEOUT, u"NIETIMEOUT", u"timeout occured"},
      {NIEINVAL, u"NIEINVAL", kForCallers},
      {NIEPING, u"NIEPING", kForCallers},
      {NI_NO_ANSWER, kNone, kNone},
      {NIEROUT_TALKMODE, kNone, u"talkmode Native2 not allowed"},
      {-103, kNone, kNone},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(u16string(NiErrName(c.code)), c.name);
    EXPECT_EQ(u16string(NiTxt(c.code)), c.text);
  }
}

TEST(NetworkFailures, KeepTheirFirstCause) {
  constexpr VEM_UC kTraceModule[] = u"module";
  EXPECT_EQ(NI_FAILURE(NIECONN_BROKEN, u"cause %d", 1), NIECONN_BROKEN);
  NI_FAILURE(NIECONN_BROKEN, u"cause %d", 2);
  EXPECT_EQ(field(ERR_FLD_DETAIL), u"cause 1");
  EXPECT_EQ(field(ERR_FLD_COMPONENT), kNiComponent);

  NI_FAILURE(NIECONN_REFUSED, u"another");
  EXPECT_EQ(field(ERR_FLD_ERROR), u"partner not reached (host ?, service ?)");
  NI_FAILURE(NIEQAP_FAILURE, u"the secure layer knows better");
  EXPECT_EQ(field(ERR_FLD_DETAIL), u"another");
  NiErrSet(NIEQAP_FAILURE);
  EXPECT_EQ(field(ERR_FLD_RC), u"-17");
  EXPECT_EQ(field(ERR_FLD_DETAIL), u"another");
}

TEST(NetworkFailures, OfAPartnerStayWhenTheCodeIsSet) {
  ErrSetLocation(u"router on host a");
  ErrSet(u"CPIC", 3, nullptr, 0, u"no route", -93, nullptr);
  ErrSetLocation(u"here");
  NiErrSet(NIEINTERN);
  EXPECT_EQ(field(ERR_FLD_ERROR), u"no route");
}

TEST(NetworkCalls, RefuseWhatIsNoHandle) {
  i32 written = 0;
  for (const NiHandle hdl : {-1, 0, 1, 2047, 2048, 1'000'000'000, -2'000'000'000}) {
    ErrClear();
    EXPECT_EQ(NiWrite(hdl, "x", 1, 0, &written), NIEINVAL);
    EXPECT_EQ(field(ERR_FLD_RC), u"-8");
  }
}

TEST(NetworkCalls, WaitOnAHandle) {
  u16 port = 0;
  NiHandle listener = kNoHandle;
  ASSERT_EQ(Ni2Listen(&port, &listener), 0);
  EXPECT_EQ(NiPeek(listener, 10), NIETIMEOUT);
  EXPECT_EQ(NiWriteOK(listener, 10), NIETIMEOUT);
  const auto peer = network_test::TestPeer::connected_to(NiHtons(port));
  EXPECT_EQ(NiPeek(listener, 1000), 0);
  NiHandle server = kNoHandle;
  ASSERT_EQ(NiAccept(listener, 1000, &server, nullptr), 0);
  EXPECT_EQ(NiWriteOK(server, 1000), 0);
  EXPECT_EQ(NiPeek(server, 10), NIETIMEOUT);
  peer.send("x");
  EXPECT_EQ(NiPeek(server, 1000), 0);
  const i64 start = platform::monotonic_ns();
  NiWait(20);
  EXPECT_GE(network_test::elapsed_ms(start), 19);
  i32 socket = -1;
  EXPECT_EQ(NiGetRawSocket(server, &socket), 0);
  EXPECT_EQ(socket, NiHdlToRec(server)->sock.socket);
}

TEST(NetworkCalls, TurnNamesIntoNumbers) {
  u32 address = 0;
  u16 port = 0;
  EXPECT_EQ(NiHostToAddr(u"10.1.2.3", &address), 0);
  EXPECT_EQ(address, NiHtonl(0x0A010203));
  EXPECT_EQ(NiHostToAddr(u16string(64, u'a').c_str(), &address), NIEINVAL);
  EXPECT_EQ(NiHostToAddr(u"a", nullptr), NIEINVAL);
  EXPECT_EQ(NiServToNo(u"3300", &port), 0);
  EXPECT_EQ(port, 3300);
  EXPECT_EQ(NiServToNo(u16string(32, u'1').c_str(), &port), NIEINVAL);
  VEM_UC release[4] = u"xxx";
  NiGetRelease(release, 2);
  EXPECT_EQ(u16string(release), u"6");
}

TEST(NetworkCalls, MakeSocketAddresses) {
  platform::SocketAddress first = {.family = 0};
  platform::SocketAddress second = network_test::loopback(1);
  NiIMakeSockAddr(&first, nullptr, kLoopbackAddress, 7);
  NiIMakeSockAddr(nullptr, &second, kLoopbackAddress, 7);
  EXPECT_EQ(first, network_test::loopback(7));
  EXPECT_EQ(second, platform::SocketAddress{.family = 0});
}

}  // namespace network_calls_test
