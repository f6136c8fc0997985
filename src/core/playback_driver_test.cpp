#include "core/playback_driver.h"

#include <optional>

#include "core/connection_buffer.h"
#include "core/connection_ending.h"
#include "core/container_writer.h"
#include "core/freed_handles.h"
#include "core/hooks.h"
#include "core/receive_loop.h"
#include "core/test_transport.h"
#include "tables/scarce_memory.h"
#include "tables/table_api.h"

namespace playback_driver_test {

constexpr u32 kPrefix = 132;
constexpr u32 kWidth = 1918;
constexpr u32 kFraming = 12;  // of one container, and the end marker

Bytes pattern(u32 length) {
  Bytes bytes(length);
  for (u32 at = 0; at < length; ++at) bytes[at] = static_cast<u8>(at % 251 + 1);
  return bytes;
}

// A call is one container here. Serving it is reading that, running `function`, and answering.
struct PlaybackDriver : ConnectionTest {
  PlaybackDriver() {
    zopio_register_driver(kTypePlayback, zop_playback_driver());
    zop_hooks.call = call;
    zop_hooks.dispatch = dispatch;
    zop_receive_handlers.function_name = [](ReceivedContainer& container) {
      Bytes& bytes = served.emplace_back(container.length);
      return ox_zopread(container.handle, bytes.data(), container.length) ? ZOPGET_READ_ERROR
                                                                          : ZOPGET_OK;
    };
  }
  ~PlaybackDriver() override { ItDeleteU(table); }

  static ZOP_RC call(ZOP_HANDLE handle, const VEM_UC*, const ZOP_PARAMETER* value, ZOP_TABLE*) {
    function(block_of(handle));
    return ox_zopput(handle, kIdFunctionName, value->addr, value->leng) || ox_zopput_end(handle)
               ? ZOP_FAILURE
               : ZOP_OK;
  }
  static ZOP_RC dispatch(ZOP_HANDLE handle) {
    if (ox_zopget(handle, kPhaseCallHead, nullptr) ||
        ox_zopget(handle, kPhaseParameters, nullptr)) {
      return ZOP_CLOSED;
    }
    function(block_of(handle));
    return ox_zopput_end(handle) ? ZOP_CLOSED : ZOP_OK;
  }

  ZOP_RC record(u32 length, u32 prefix_length = kPrefix) {
    Bytes value = pattern(length);
    const ZOP_PARAMETER parameter = {.leng = length, .addr = value.data()};
    return ox_ZopPlaybackCall(u"F", &parameter, nullptr, table, prefix.data(), prefix_length,
                              outer);
  }
  ZOP_RC replay(u32 prefix_length = kPrefix) { return ox_ZopPlayback(table, prefix_length, outer); }
  Bytes line(u32 number, u32 from, u32 to) const {
    const auto* bytes = static_cast<const u8*>(ItGetLineU(table, number));
    return {bytes + from, bytes + to};
  }
  bool only_the_outer_is_left() const {
    return !zop_find_connection([&](ZOP_HANDLE handle, auto&) { return handle != outer; });
  }

  static inline std::vector<Bytes> served;
  static inline std::function<void(ZopCntl&)> function = [](ZopCntl&) {};
  ScriptedTransport transport;
  const ZOP_HANDLE outer = transport.accept();
  const ITAB_H table = ItCreateU(u"DATA", kWidth, 0, 0);
  Bytes prefix = Bytes(200, 0xAA);
};

TEST_F(PlaybackDriver, CallsOfAnyLengthComeBackWhole) {
  std::vector<Bytes> recorded;
  for (const u32 length : {1u, 1784 - kFraming, 1785 - kFraming, 1786 - kFraming, 4000u, 60000u}) {
    ASSERT_EQ(record(length), ZOP_OK);
    recorded.push_back(pattern(length));
  }
  EXPECT_EQ(replay(), ZOP_OK);
  EXPECT_EQ(served, recorded);
  EXPECT_TRUE(only_the_outer_is_left());
}

TEST_F(PlaybackDriver, LinesAreCountedInTheirPrefixAndEndWithZeros) {
  for (int i = 0; i < 3; ++i) std::memset(ItAppLineU(table), 0xEE, kWidth);
  ItFreeU(table);  // so that used memory is at hand
  std::ranges::copy(Bytes{0, 0, 0xFF, 0xFF}, &prefix[128]);
  ASSERT_EQ(record(4000 - kFraming), ZOP_OK);
  ASSERT_EQ(ItFillU(table), 3u);
  EXPECT_EQ(line(1, 127, 134), (Bytes{0xAA, 0, 0, 0xFF, 0xFF, 0x01, 0x02}));
  EXPECT_EQ(line(3, 127, 132), (Bytes{0xAA, 0, 1, 0, 1}));
  EXPECT_EQ(line(3, kPrefix + 424, kPrefix + 430), (Bytes{0xFF, 0xFF, 0, 0, 0xFF, 0xFF}));
  EXPECT_EQ(line(3, kPrefix + 430, kWidth), Bytes(kWidth - kPrefix - 430));
}

TEST_F(PlaybackDriver, ARecordingWhoseTableCannotGrowFailsItsCall) {
  static std::optional<ScarceMemory> scarce;
  function = [](ZopCntl&) { scarce.emplace(0); };
  EXPECT_EQ(record(4000), ZOP_FAILURE);
  scarce.reset();
  EXPECT_EQ(last_error().io_error, ZOPIO_ERROR_NOMEM);
  EXPECT_EQ(last_error().io_error_line, 252u);
  EXPECT_TRUE(only_the_outer_is_left());
}

TEST_F(PlaybackDriver, LinesThatAreTooShortAreNeitherWrittenNorRead) {
  EXPECT_EQ(record(10, kPrefix + 1), ZOP_FAILURE);
  const ITAB_H narrow = ItCreateU(u"NARROW", kPrefix + 21, 0, 0);
  const ZOP_PARAMETER value = {.leng = 10, .addr = prefix.data()};
  EXPECT_EQ(ox_ZopPlaybackCall(u"F", &value, nullptr, narrow, prefix.data(), kPrefix, 0),
            ZOP_FAILURE);
  EXPECT_EQ(last_error().io_error, ZOPIO_ERROR_SYSERROR);
  EXPECT_EQ(ItFillU(table) + ItFillU(narrow), 0u);

  ItAppLineU(narrow);
  EXPECT_EQ(ox_ZopPlayback(narrow, kPrefix, outer), ZOP_FAILURE);
  EXPECT_EQ(last_error().io_error, ZOPIO_ERROR_SYSERROR);
  ItDeleteU(narrow);
  record(10);
  EXPECT_EQ(replay(kPrefix + 2), ZOP_FAILURE);
  EXPECT_EQ(replay(0xFFFFFFFF), ZOP_FAILURE);
  EXPECT_TRUE(served.empty() && only_the_outer_is_left());
}

// Their own connections are nothing that a program would close.
TEST_F(PlaybackDriver, ManyUnitsWakeNoHandleThatRests) {
  const ZOP_HANDLE lost = transport.open();
  ox_zopfree(lost, u"test", __LINE__);
  record(10);
  for (int i = 0; i < 301; ++i) ASSERT_EQ(replay(), ZOP_OK);
  EXPECT_TRUE(zop_rests(lost));
}

TEST_F(PlaybackDriver, AFunctionThatAbortsFailsTheUnitWhereverItsCallEnds) {
  record(1785 - kFraming);
  record(10);
  for (const bool closes : {false, true}) {
    function = [&](ZopCntl& playback) {
      zopAbort_ex(playback.handle, u"no stock", u"test", __LINE__);
      if (closes) zopClose(playback.handle, u"test", __LINE__);
    };
    served.clear();
    EXPECT_EQ(replay(), ZOP_FAILURE);
    EXPECT_EQ(served.size(), 1u);
    EXPECT_EQ(TextView(zop_get_message()), u"no stock");
    EXPECT_TRUE(only_the_outer_is_left());
  }
}

TEST_F(PlaybackDriver, ARecordingThatBreaksOffIsNoSuccessButAnEmptyOneIs) {
  EXPECT_EQ(replay(), ZOP_OK);
  EXPECT_EQ(last_error().io_error, ZOPIO_ERROR_DEALLOCATED);
  record(4000);
  ItDelLineU(table, 3);
  EXPECT_EQ(replay(), ZOP_FAILURE);
  EXPECT_EQ(ox_ZopPlayback(table, kPrefix, 99), ZOP_CLOSED);
  zopio_register_driver(kTypePlayback, {});
  EXPECT_EQ(replay(), ZOP_INVALID_HANDLE);
}

TEST_F(PlaybackDriver, UnitsThatShipUnitsDoNotUseUpTheStack) {
  record(10);
  u32 refusals = 0;
  function = [&](ZopCntl& playback) {
    refusals += ox_ZopPlayback(table, kPrefix, playback.handle) == ZOP_FAILURE;
  };
  replay();
  EXPECT_EQ(served.size(), 8u);
  EXPECT_EQ(refusals, 1u);
  EXPECT_TRUE(only_the_outer_is_left());
}

TEST_F(PlaybackDriver, AReplayedCallComesFromWhoeverShippedIt) {
  record(10);
  ZopCntl& shipper = block_of(outer);
  set_text(shipper.partner.kind, u"E");
  set_text(shipper.logon.client, u"001");
  set_text(shipper.logon.user, u"LOGON");
  shipper.logon_handler = [](ZOP_HANDLE, const ZOP_AUTHORITY*, VEM_UC*) { return 1; };
  shipper.unit.state = table;
  shipper.format.char_size = 1;
  std::vector<std::u16string> seen;
  function = [&](ZopCntl& playback) {
    seen.push_back(playback.logon.user + (u" for " + std::u16string(playback.statistics.caller)) +
                   playback.statistics.caller_client);
    EXPECT_EQ(TextView(playback.partner.kind), u"E");
    EXPECT_EQ(ox_ZopPlaybackOrgHandle(playback.handle), outer);
    EXPECT_EQ(playback.outer_handle, outer);
    EXPECT_EQ(playback.logon_handler, shipper.logon_handler);
    EXPECT_EQ(playback.unit.state, table);
    EXPECT_EQ(playback.unit.call_number, seen.size());
    EXPECT_EQ(playback.format.char_size, 1);
    EXPECT_TRUE(playback.delta.off);
  };
  replay();
  set_text(zop_get_globals()->playback_user, u"UNIT");
  replay();
  set_text(shipper.statistics.caller_client, u"002");
  set_text(shipper.statistics.caller, u"CALLER");
  replay();
  set_text(zop_get_globals()->playback_user, u"");
  replay();
  EXPECT_EQ(seen, (std::vector<std::u16string>{u"LOGON for ", u"LOGON for UNIT001",
                                               u"LOGON for UNIT002", u"LOGON for CALLER002"}));
  EXPECT_EQ(ox_ZopPlaybackOrgHandle(outer), 0u);
}

TEST_F(PlaybackDriver, ARecordedCallTakesOverTheOuterConnectionsWayOfWriting) {
  ZopCntl& shipper = block_of(outer);
  shipper.format.code_page = code_page_of(u"4102");
  shipper.conversion.off = true;
  bool taken_over = false;
  function = [&](ZopCntl& playback) {
    taken_over = playback.format.char_size == 2 &&
                 playback.format.code_page == code_page_of(u"4102") && playback.conversion.off &&
                 playback.conversion.set_by_program;
  };
  record(1);
  EXPECT_TRUE(taken_over);
  EXPECT_FALSE(shipper.conversion.off);
}

}  // namespace playback_driver_test
