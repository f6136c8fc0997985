#include "gateway/counted_network_calls.h"

#include "base/microsecond_clocks.h"
#include "gateway/test_connects.h"
#include "network/datagrams.h"
#include "network/network_calls.h"
#include "network/network_settings.h"

namespace connect_test {
namespace counted_network_calls_test {

using CountedNetworkCalls = ConnectTest;

TEST_F(CountedNetworkCalls, CountWhileTheRecordIsActive) {
  static GwStatistics record = {};
  gw_statistics = &record;
  NiHandle hdl = -1;
  ASSERT_EQ(GwNiConnect(kHost, service.c_str(), 5000, &hdl), 0);
  peer = listener.accept();
  char bytes[300] = {};
  i32 length = 0;
  EXPECT_EQ(GwWrite(hdl, bytes, 300, -1, &length), 0);
  EXPECT_EQ(record.writes.operations.units, 0u);

  record.active = 1;
  record.writes.bytes = {999, 999'900};
  EXPECT_EQ(GwWrite(hdl, bytes, 300, -1, nullptr), 0);
  EXPECT_EQ(record.writes.bytes.millions, 1000u);
  EXPECT_EQ(record.writes.bytes.units, 200u);

  EXPECT_EQ(GwRead(hdl, bytes, 300, 2, &length), NIETIMEOUT);
  peer.close();
  EXPECT_EQ(GwRead(hdl, bytes, 300, -1, &length), NIECONN_BROKEN);
  EXPECT_EQ(record.reads.operations.units, 1u);
  EXPECT_EQ(record.reads.timeouts.units, 1u);
  EXPECT_EQ(record.reads.bytes.units, 0u);
  EXPECT_GE(record.reads.shortest, 1000u);
  EXPECT_EQ(record.ni_errors, 0u);

  NiCloseHandle(hdl);
  EXPECT_EQ(GwRead(hdl, bytes, 300, -1, &length), NIEINVAL);
  EXPECT_EQ(record.ni_errors, 1u);
  u16 port = 0;
  EXPECT_NE(GwServToNo(u"no-such-service", &port), 0);
  EXPECT_EQ(record.service_to_number_failures, 1u);
  gw_statistics = nullptr;
}

TEST_F(CountedNetworkCalls, NameLookupsCanBeSwitchedOff) {
  const u32 address = network_test::loopback(0).ipv4;
  GwSetNoNameLookup(1);
  EXPECT_EQ(GwAddrToHost(&address), u"127.0.0.1"s);
  GwSetNoNameLookup(0);
}

TEST_F(CountedNetworkCalls, ADatagramCountsAsARead) {
  static GwStatistics record = {.active = 1};
  gw_statistics = &record;
  const u32 address = network_test::loopback(0).ipv4;
  u16 port = 0;
  ASSERT_EQ(NiInit(), 0);
  ASSERT_EQ(NiIDgBind(&port), 0);
  ASSERT_EQ(NiIDgSend("hello", 5, &address, port), 0);
  u8* data = nullptr;
  u32 length = 0;
  ASSERT_EQ(GwDgReceive(&data, &length, network_test::kPatience), 0);
  EXPECT_EQ(std::string(data, data + length), "hello");
  EXPECT_EQ(record.reads.operations.units, 1u);
  EXPECT_EQ(record.reads.bytes.units, 5u);
  gw_statistics = nullptr;
}

TEST_F(CountedNetworkCalls, LookupsAndTheirTimingAreTheNetworks) {
  platform::services.service_by_port = [](u16 port, const char*, platform::ServiceEntry* entry) {
    *entry = {"gateway", {}, port, "tcp"};
    return 0;
  };
  EXPECT_EQ(GwNoToServ(3300), u"gateway"s);
  GwNiSetResolveTimeout(1234);
  EXPECT_EQ(NiGetParam(NIP_DNS_TRC_LIMIT), 1234);
  GwNiSetResolveTimeoutFunc();
  NI_PARAM_T clock = {.param = NIP_DNS_TIME_FUNC};
  ASSERT_EQ(NiGetParamEx(&clock), 0);
  EXPECT_EQ(clock.as_pointer, reinterpret_cast<void*>(PfStatClock));
}

}  // namespace counted_network_calls_test
}  // namespace connect_test
