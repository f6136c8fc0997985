#include "network/network_settings.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>

#include "network/buffered_handles.h"
#include "network/name_lookup_cache.h"
#include "network/network_handles.h"
#include "network/socket_primitives.h"
#include "trace/trace_test_fixture.h"

namespace network_settings_test {

TEST(NetworkSettings, KeepWhatTheyAccept) {
  const struct {
    u8 param;
    u32 set;
    i32 set_code;
    u8 type;
    u32 kept;
  } cases[] = {
      {NIP_PORTRANGE, 1, 0, NI_TYPE_SWITCH, 1},
      {NIP_MINPORT, 0, 0, NI_TYPE_U16, 1},
      {NIP_MAXPORT, 65000, 0, NI_TYPE_U16, 65000},
      {NIP_BUF_INDEXSIZE, 7, 0, NI_TYPE_I32, 7},
      {NIP_BUF_RETRYTIME, 0, 0, NI_TYPE_I32, 86400},
      {NIP_VERSION, 38, NIEINVAL, NI_TYPE_I32, 37},
      {NIP_FRAGTEST, 9, 0, NI_TYPE_I32, 9},
      {NIP_CONNLOCAL, 0, 0, NI_TYPE_SWITCH, 0},
      {NIP_QUEUE_LEN, 3, 0, NI_TYPE_I32, 5},
      {NIP_QTEST, 2 << 8 | 100, 0, NI_TYPE_I32, 2 << 8 | 100},
      {NIP_QTEST, 2 << 8 | 101, 0, NI_TYPE_I32, 0},
      {NIP_LOCAL_ADDR, kLoopbackAddress, 0, NI_TYPE_ADDRESS, kLoopbackAddress},
      {NIP_DNS_TRC_LIMIT, 250, 0, NI_TYPE_U32, 250},
      {NIP_TRACE_ALL, 1, 0, NI_TYPE_SWITCH, 1},
      {NIBUF_HEAP_LIMIT, 1 << 20, 0, NI_TYPE_U32, 1 << 20},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(NiSetParam(c.param, c.set), c.set_code) << int{c.param};
    NI_PARAM_T param = {.param = c.param};
    EXPECT_EQ(NiGetParamEx(&param), 0) << int{c.param};
    EXPECT_EQ(param.type, c.type) << int{c.param};
    EXPECT_EQ(param.as_u32, c.kept) << int{c.param};
  }
  EXPECT_EQ(ni_settings.max_port, 65000);
  EXPECT_EQ(ni_trace_all_default, 1);
}

TEST(NetworkSettings, RefuseOthers) {
  for (const u8 param : {0, 18, 99, 255}) {
    EXPECT_EQ(NiSetParam(param, 1), NIEINVAL);
    EXPECT_EQ(NiGetParam(param), NIEINVAL);
  }
  EXPECT_EQ(NiSetParam(NIP_IGNORED, 1), 0);
  EXPECT_EQ(NiGetParam(NIP_IGNORED), NIEINVAL);
  EXPECT_EQ(NiSetParam(NIP_BUF_OPCOD, 2), NIEINVAL);
  EXPECT_EQ(NiSetParam(NIP_DNS_TIME_FUNC, 1), NIEINVAL);
}

TEST(NetworkSettings, TakePathsThatFit) {
  std::u16string longest(106, u'p');
  NI_PARAM_T param = {.param = NIP_UDS_PATH, .type = NI_TYPE_TEXT, .as_text = longest.data()};
  EXPECT_EQ(NiSetParamEx(&param), 0);
  std::u16string too_long(107, u'q');
  param.as_text = too_long.data();
  EXPECT_EQ(NiSetParamEx(&param), NIEINVAL);

  VEM_UC path[kUdsPathUnits];
  param.as_text = path;
  EXPECT_EQ(NiGetParamEx(&param), 0);
  EXPECT_EQ(path, longest);
  EXPECT_EQ(NiGetParam(NIP_UDS_PATH), NIEINVAL);
}

u32 clock_calls() {
  static u32 calls;
  return ++calls * 1'000'000;
}

class SettingsTrace : public TraceTest {
 protected:
  SettingsTrace() { DpTrcSetFile(file.stream); }
};

TEST_F(SettingsTrace, ReportsSlowLookupsAndTheCache) {
  platform::services.service_by_name = [](const char*, const char*, platform::ServiceEntry* entry) {
    *entry = {"gateway", {}, NiHtons(3300), "tcp"};
    return 0;
  };
  NI_PARAM_T param = {.param = NIP_DNS_TIME_FUNC,
                      .type = NI_TYPE_REFERENCE,
                      .as_pointer = reinterpret_cast<void*>(clock_calls)};
  EXPECT_EQ(NiSetParamEx(&param), 0);
  NI_PARAM_T kept = {.param = NIP_DNS_TIME_FUNC};
  EXPECT_EQ(NiGetParamEx(&kept), 0);
  EXPECT_EQ(kept.as_pointer, param.as_pointer);
  u16 port;
  for (const u32 limit : {1000, 999}) {
    NiSetParam(NIP_DNS_TRC_LIMIT, limit);
    NiSetParam(NIP_BUF_OPCOD, 1);
    file.written();
    EXPECT_EQ(NiHsiGetServNo(u"gw", &port, NI_LOOKUP), 0);
    const bool is_slow =
        file.written().find("to get 'gw' succeeded in 1000ms (tl=999ms; MT; UC)\n") !=
        std::string::npos;
    EXPECT_EQ(is_slow, limit == 999);
  }
  EXPECT_EQ(NiSetParam(NIP_BUF_OPCOD, 0), 0);
  EXPECT_THAT(file.written(), testing::HasSubstr("0   VALID     0C.E4/3300       gw\n"));
}

}  // namespace network_settings_test
