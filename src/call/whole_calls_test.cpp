// Client against server: what one side hands in, the other gets.

#include <latch>

#include "call/call_hooks.h"
#include "call/call_names.h"
#include "call/test_call_values.h"
#include "call/test_conversation.h"
#include "core/hooks.h"
#include "core/last_error.h"
#include "core/playback_driver.h"
#include "core/test_containers.h"
#include "platform/failing_allocations.h"

namespace whole_calls_test {

struct Partner {
  const char* name;
  ZopOpenInfo (*info)();
  u32 buffer_size;
};
void PrintTo(const Partner& partner, std::ostream* out) { *out << partner.name; }

class WholeCalls : public ConversationTest, public testing::WithParamInterface<Partner> {
 protected:
  WholeCalls() : ConversationTest(GetParam().buffer_size) {
    functions[u"Z_FLIGHTS"] = [this](ZOP_HANDLE server) {
      FlightsParameter flights(nullptr, mode);
      if (const ZOP_RC rc = ZopGetDataU(server, nullptr, flights)) return rc;
      seen = flights_in(flights.table());
      change(flights.table());
      left = flights_in(flights.table());
      if (mode == ZOP_ITMODE_KEEPALIVE && flights.tables[0].newitab != 0) {
        kept.emplace_back(flights.table());
      }
      return raises ? ZopRaiseTablesU(server, u"FULL", flights)
                    : ZopSendDataU(server, nullptr, flights);
    };
  }

  void connect(bool deltas = true) {
    ZopOpenInfo info = GetParam().info();
    if (!deltas) info.delta_off = u'X';
    ConversationTest::connect(info);
  }

  // The server sees the table as it is here, and it comes back as the server has left it.
  void exchange(ITAB_H table) {
    const Flights sent = flights_in(table);
    ASSERT_EQ(call(u"Z_FLIGHTS", nullptr, nullptr, FlightsParameter(table)), ZOP_OK)
        << error_file();
    EXPECT_EQ(seen, sent);
    EXPECT_EQ(flights_in(table), left);
  }

  u32 mode = ZOP_ITMODE_BYREFERENCE;
  bool raises = false;
  std::function<void(ITAB_H)> change = [](ITAB_H) {};
  Flights seen, left;
  std::vector<OwnedTable> kept;
};

INSTANTIATE_TEST_SUITE_P(, WholeCalls,
                         testing::Values(Partner{"Unicode", unicode_open_info, 16000},
                                         Partner{"OneByte", narrow_open_info, 16000},
                                         Partner{"SmallPieces", unicode_open_info, 23}),
                         testing::PrintToStringParamName());

struct Values {
  VEM_UC text[6], date[8], time[6], digits[4], wide[5], terminated[5];
  u8 packed[3], bytes[4];
  double real;
  i32 integer;
  i16 small;
  u8 tiny;
  Flight flight;
  bool operator==(const Values&) const = default;

  std::vector<ZOP_PARAMETER> parameters() {
    return {ZOP_PARAM(u"TEXT", ZOPTYPE_CHAR, text),
            ZOP_PARAM(u"DATE", ZOPTYPE_DATE, date),
            ZOP_PARAM(u"TIME", ZOPTYPE_TIME, time),
            ZOP_PARAM(u"DIGITS", ZOPTYPE_NUM, digits),
            ZOP_PARAM(u"WIDE", ZOPTYPE_WIDE_2, wide),
            ZOP_PARAM(u"TERMINATED", ZOPTYPE_WSTRING, terminated),
            ZOP_PARAM(u"PACKED", ZOPTYPE_BCD, packed),
            ZOP_PARAM(u"BYTES", ZOPTYPE_BYTE, bytes),
            ZOP_PARAM(u"REAL", ZOPTYPE_FLOAT, real),
            ZOP_PARAM(u"INTEGER", ZOPTYPE_INT, integer),
            ZOP_PARAM(u"SMALL", ZOPTYPE_INT2, small),
            ZOP_PARAM(u"TINY", ZOPTYPE_INT1, tiny),
            ZOP_PARAM(u"FLIGHT", Flight::type(), flight),
            ZOP_PARAM_END};
  }
};

TEST_P(WholeCalls, ValuesOfEveryFixedTypeGoThereAndBack) {
  Values sent = {.terminated = u"abcd",
                 .packed = {0x12, 0x34, 0x5D},
                 .bytes = {0, 0xFF, 0x20, 0},
                 .real = -2.5e300,
                 .integer = -123456789,
                 .small = -2,
                 .tiny = 200,
                 .flight = Flight::number(2)};
  set_padded(sent.text, u"Größe");
  set_padded(sent.date, u"20240229");
  set_padded(sent.time, u"235959");
  set_padded(sent.digits, u"0042");
  set_padded(sent.wide, u"ab");
  Values served, received;
  std::memset(&served, 0x55, sizeof served);
  std::memset(&received, 0x66, sizeof received);
  functions[u"Z_ECHO"] = [&](ZOP_HANDLE server) {
    if (const ZOP_RC rc = ZopGetDataU(server, served.parameters().data(), nullptr)) return rc;
    return ZopSendDataU(server, served.parameters().data(), nullptr);
  };
  connect();
  ASSERT_EQ(call(u"Z_ECHO", sent.parameters().data(), received.parameters().data()), ZOP_OK);
  const bool narrow = GetParam().info == narrow_open_info;
  for (Values* values : {&served, &received}) {
    if (narrow) {  // narrow programs are expected to send the units of these
      std::ranges::copy(sent.wide, values->wide);
      std::ranges::copy(sent.terminated, values->terminated);
    }
    EXPECT_EQ(*values, sent);
  }
  EXPECT_EQ(containers(sent_by(kRoleServer), kIdValue).at(0).size(), narrow ? 6u : 12u);
  hang_up();
  EXPECT_EQ(server_result, ZOP_CLOSED);
}

struct LongValues {
  char* string = nullptr;
  ZOP_XSTRING bytes = ZOP_XSTRING_INIT;
  ZOP_BLOB blob = ZOP_BLOB_INIT;
  const ZOP_PARAMETER parameters[4] = {ZOP_PARAM(u"STRING", ZOPTYPE_STRING, string),
                                       ZOP_PARAM(u"BYTES", ZOPTYPE_XSTRING, bytes),
                                       ZOP_PARAM(u"BLOB", ZOPTYPE_BLOB, blob), ZOP_PARAM_END};
  ~LongValues() {
    ZopFreeStringU(string);
    ZopResizeXStringU(&bytes, 0);
    ZopResizeBlobU(&blob, 0);
  }
};

TEST_P(WholeCalls, ValuesOfAnyLengthGoThereAndBack) {
  functions[u"Z_ECHO"] = [](ZOP_HANDLE server) {
    LongValues values;
    if (const ZOP_RC rc = ZopGetDataU(server, values.parameters, nullptr)) return rc;
    return ZopSendDataU(server, values.parameters, nullptr);
  };
  connect();
  for (const u32 length : {0, 1, 65534, 65535, 70000}) {
    LongValues sent, received;
    std::string content;
    for (u32 i = 0; i < length; ++i) content += static_cast<char>('a' + i % 23);
    sent.string = ZopAllocStringU(length);
    ASSERT_EQ(ZopResizeXStringU(&sent.bytes, length), ZOP_OK);
    ASSERT_EQ(ZopResizeBlobU(&sent.blob, length), ZOP_OK);
    std::ranges::copy(content, sent.string);
    std::ranges::copy(content, sent.bytes.data);
    std::ranges::copy(content, sent.blob.data);
    ASSERT_EQ(call(u"Z_ECHO", sent.parameters, received.parameters), ZOP_OK) << length;
    EXPECT_TRUE(received.string == content) << length;
    const Bytes expected(content.begin(), content.end());
    EXPECT_TRUE(Bytes(received.bytes.data, received.bytes.data + received.bytes.length) ==
                expected);
    EXPECT_TRUE(Bytes(received.blob.data, received.blob.data + received.blob.length) == expected);
  }
}

TEST_P(WholeCalls, AParameterSpaceReceivesValuesOfAnyLength) {
  functions[u"Z_GIVE"] = [](ZOP_HANDLE server) {
    char text[] = "some text", *string = text;
    u8 content[] = {1, 2, 3};
    ZOP_XSTRING bytes = {3, content};
    ZOP_BLOB blob = ZOP_BLOB_INIT;
    blob.length = 3;
    blob.data = content;
    const ZOP_PARAMETER values[] = {ZOP_PARAM(u"S", ZOPTYPE_STRING, string),
                                    ZOP_PARAM(u"X", ZOPTYPE_XSTRING, bytes),
                                    ZOP_PARAM(u"B", ZOPTYPE_BLOB, blob), ZOP_PARAM_END};
    return ZopSendDataU(server, values, nullptr);
  };
  connect();
  for (const bool is_exact : {true, false}) {
    ZOP_PARAM_SPACE* const space = ZopAllocParamSpaceU(0, 3, 0);
    const auto define = [&](u32 index, const VEM_UC* name, ZOP_TYPEHANDLE type, u32 size) {
      ASSERT_EQ(ZopDefineImportParamU(space, index, name, 1, type, is_exact ? size : 1), ZOP_OK);
    };
    define(0, u"S", ZOPTYPE_STRING, sizeof(char*));
    define(1, u"X", ZOPTYPE_XSTRING, sizeof(ZOP_XSTRING));
    define(2, u"B", ZOPTYPE_BLOB, sizeof(ZOP_BLOB));
    ASSERT_EQ(call(u"Z_GIVE", nullptr, space->import_params), ZOP_OK);
    LongValues received;
    EXPECT_EQ(ZopGetImportParamU(space, 0, &received.string), ZOP_OK);
    EXPECT_EQ(ZopGetImportParamU(space, 1, &received.bytes), ZOP_OK);
    EXPECT_EQ(ZopGetImportParamU(space, 2, &received.blob), ZOP_OK);
    EXPECT_STREQ(received.string, "some text");
    EXPECT_EQ(received.bytes.length, 3u);
    ASSERT_EQ(received.blob.length, 3u);
    EXPECT_EQ(received.blob.data[2], 3);
    ZopFreeParamSpaceU(space);
  }
}

TEST_P(WholeCalls, TablesTravelPlainCutOrCompressed) {
  change = [](ITAB_H table) { set_flight(ItAppLineU(table), -1); };
  for (const auto& [level, id] : {std::pair{0u, kIdLine},
                                  {kAllowsCutLines, kIdCutLine},
                                  {kAllowsCompression, kIdCompressedPiece}}) {
    serve = [this, level](ZOP_HANDLE server) {
      VEM_UC name[ZOP_NAME_UNITS];
      while (ZopGetNameU(server, name) == ZOP_OK) {
        block_of(server).compression_level = level;
        functions.at(name)(server);
      }
      return ZOP_OK;
    };
    connect(false);
    block_of(client).wide_area = true;
    for (const i32 lines : {0, 1, 500}) {
      block_of(client).compression_level = level;
      exchange(table_of_flights(lines).get());
    }
    // A flight has padding behind it where a character has one byte, and none goes into a cut line.
    const bool has_padding = GetParam().info == narrow_open_info && id == kIdCutLine;
    const u16 expected = has_padding ? kIdLine : id;
    EXPECT_FALSE(containers(sent_by(kRoleClient), expected).empty()) << id;
    EXPECT_FALSE(containers(sent_by(kRoleServer), expected).empty()) << id;
    hang_up();
  }
}

void change_somehow(ITAB_H table, u32 step) {
  const u32 line = step * 7 % (ItFillU(table) + 1) + 1;
  if (void* changed = ItGupLineU(table, line)) set_flight(changed, 1000 + step);
  if (step % 2 == 0) set_flight(ItInsLineU(table, line), 2000 + step);
  if (step % 3 == 0) ItDelLineU(table, line / 2 + 1);
  if (step % 5 == 0) set_flight(ItAppLineU(table), 3000 + step);
  if (step % 17 == 0) ItFreeU(table);
}

TEST_P(WholeCalls, OnlyChangesTravelToAServerThatKeepsTheTable) {
  mode = ZOP_ITMODE_KEEPALIVE;
  u32 step = 0;
  change = [&](ITAB_H table) { change_somehow(table, ++step); };
  connect();
  const OwnedTable table = table_of_flights(200);
  exchange(table.get());
  EXPECT_GT(sent_by(kRoleClient).size(), 1200u);
  sent_by(kRoleServer);
  for (int round = 0; round < 7; ++round) {
    change_somehow(table.get(), ++step);
    exchange(table.get());
    EXPECT_LT(sent_by(kRoleClient).size(), 600u) << round;
    EXPECT_LT(sent_by(kRoleServer).size(), 600u) << round;
  }
}

TEST_P(WholeCalls, TablesStayEqualInEveryModeOverManyCalls) {
  u32 step = 0;
  change = [&](ITAB_H table) { change_somehow(table, ++step); };
  connect();
  OwnedTable tables[] = {table_of_flights(40), table_of_flights(3)};
  for (u32 round = 0; round < 60; ++round) {
    SCOPED_TRACE(round);
    mode = round / 4 % 3;
    if (round % 11 == 10) tables[1] = table_of_flights(round);
    const ITAB_H table = tables[round % 5 / 3].get();
    change_somehow(table, ++step);
    ASSERT_NO_FATAL_FAILURE(exchange(table));
  }
  hang_up();
}

TEST_P(WholeCalls, ATableByValueIsTheServersOwnCopy) {
  mode = ZOP_ITMODE_KEEPALIVE;
  connect();
  const OwnedTable table = table_of_flights(5);
  exchange(table.get());
  mode = ZOP_ITMODE_BYVALUE;
  raises = true;
  change = [](ITAB_H copy) { ItDelLineU(copy, 1); };
  for (int round = 0; round < 2; ++round) {
    ASSERT_EQ(call(u"Z_FLIGHTS", nullptr, nullptr, FlightsParameter(table.get())), ZOP_EXCEPTION);
    EXPECT_EQ(seen.size(), 5u);
    EXPECT_EQ(ItFillU(table.get()), 5u);
    EXPECT_EQ(ItFillU(kept.at(0).get()), 5u);
  }
}

TEST_P(WholeCalls, CallsLeaveNoMemoryBehind) {
  connect();
  const auto some_calls = [&] {
    for (mode = ZOP_ITMODE_BYREFERENCE; mode <= ZOP_ITMODE_BYVALUE; ++mode) {
      const OwnedTable table = table_of_flights(20);
      for (const bool raising : {false, true, false}) {
        raises = raising;
        EXPECT_EQ(call(u"Z_FLIGHTS", nullptr, nullptr, FlightsParameter(table.get())),
                  raises ? ZOP_EXCEPTION : ZOP_OK);
      }
    }
  };
  some_calls();
  const i64 before = heap_blocks_in_use();
  for (int round = 0; round < 30; ++round) some_calls();
  EXPECT_LT(heap_blocks_in_use() - before, 25);  // the server may be in the middle of its cleaning
}

TEST_P(WholeCalls, AfterAnExceptionTheNextCallWorksAndTheTableIsInStep) {
  change = [](ITAB_H table) { set_flight(ItAppLineU(table), 77); };
  connect();
  const OwnedTable table = table_of_flights(30);
  for (int round = 0; round < 3; ++round) {
    raises = true;
    ASSERT_EQ(call(u"Z_FLIGHTS", nullptr, nullptr, FlightsParameter(table.get())), ZOP_EXCEPTION);
    EXPECT_EQ(exception(), u"FULL");
    raises = false;
    exchange(table.get());
  }
}

// Only the next message tells the partner of it, whose changes count until then.
TEST_F(ConversationTest, AReplyKeepsItsLinesThoughTheConversionHasChanged) {
  functions[u"Z_APPEND"] = [](ZOP_HANDLE server) {
    FlightsParameter flights;
    EXPECT_EQ(ZopGetDataU(server, nullptr, flights), ZOP_OK);
    set_flight(ItAppLineU(flights.table()), 2);
    return ZopSendDataU(server, nullptr, flights);
  };
  connect();
  const OwnedTable table = table_of_flights(1);
  for (const u32 lines : {2, 3}) {
    ASSERT_EQ(ZopCallU(client, u"Z_APPEND", nullptr, FlightsParameter(table.get())), ZOP_OK);
    EXPECT_EQ(ZopCharConversionU(client, ZOP_CONVERSION_ON), ZOP_OK);
    VEM_UC* key;
    EXPECT_EQ(ZopReceiveU(client, nullptr, FlightsParameter(table.get()), &key), ZOP_OK);
    EXPECT_EQ(ItFillU(table.get()), lines);
  }
}

TEST_P(WholeCalls, ACallerHearsWhyItsDataCouldNotBeRead) {
  functions[u"Z_SMALL"] = [](ZOP_HANDLE server) {
    i32 place;
    const ZOP_PARAMETER values[] = {ZOP_PARAM(u"N", ZOPTYPE_INT, place), ZOP_PARAM_END};
    ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"T", ZOPTYPE_NUM, 20, nullptr), ZOP_TABLE_END};
    return ZopGetDataU(server, values, tables);
  };
  connect();
  VEM_UC text[30] = {};
  const ZOP_PARAMETER values[] = {ZOP_PARAM(u"N", ZOPTYPE_CHAR, text), ZOP_PARAM_END};
  EXPECT_EQ(call(u"Z_SMALL", values), ZOP_SYS_EXCEPTION);
  EXPECT_EQ(ToldError::ask().message, u"The received parameter N does not fit its place");
  for (const u32 lines : {1, 1000}) {  // of which many travel compressed
    hang_up();
    connect();
    const OwnedTable table(ItCreateU(u"T", 24, 0, 0));
    for (u32 line = 0; line < lines; ++line)
      std::fill_n((VEM_UC*)ItAppLineU(table.get()), 12, u'7');
    ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"T", ZOPTYPE_NUM, 24, table.get()), ZOP_TABLE_END};
    EXPECT_EQ(call(u"Z_SMALL", nullptr, nullptr, tables), ZOP_SYS_EXCEPTION);
    EXPECT_EQ(ToldError::ask().message, u"The received parameter T does not fit its place");
  }
}

TEST_P(WholeCalls, ACallerHearsThatThereIsNoMemoryForItsTable) {
  functions[u"Z_FULL"] = [](ZOP_HANDLE server) {
    FlightsParameter flights;
    const FailingAllocation lines(2);  // the first is the table's own
    return ZopGetDataU(server, nullptr, flights);
  };
  connect();
  const OwnedTable table = table_of_flights(400);
  EXPECT_EQ(call(u"Z_FULL", nullptr, nullptr, FlightsParameter(table.get())), ZOP_SYS_EXCEPTION);
  EXPECT_EQ(ToldError::ask().message, kNoMemory);
}

TEST_P(WholeCalls, AServerHearsItTooWhenTheCallerHasGone) {
  std::latch has_gone(1);
  ToldError told;
  functions[u"Z_SMALL"] = [&](ZOP_HANDLE server) {
    has_gone.wait();
    i32 place;
    const ZOP_PARAMETER values[] = {ZOP_PARAM(u"N", ZOPTYPE_INT, place), ZOP_PARAM_END};
    const ZOP_RC rc = ZopGetDataU(server, values, nullptr);
    told = ToldError::ask();
    return rc;
  };
  connect();
  VEM_UC text[30] = {};
  const ZOP_PARAMETER values[] = {ZOP_PARAM(u"N", ZOPTYPE_CHAR, text), ZOP_PARAM_END};
  EXPECT_EQ(ZopCallU(client, u"Z_SMALL", values, nullptr), ZOP_OK);
  EXPECT_EQ(ZopListenU(client), ZOP_RETRY);  // sends it
  ZopCloseU(std::exchange(client, 0));
  has_gone.count_down();
  hang_up();
  EXPECT_EQ(told, (ToldError{ZOP_ERROR_SYSTEM_FAILURE, u"ZOP_ERROR_SYSTEM_FAILURE",
                             u"The received parameter N does not fit its place"}));
}

TEST_P(WholeCalls, NamesThatWouldBeCutAreRefused) {
  connect();
  const std::u16string longest(132, u'N'), longer = longest + u'N';
  const auto call_with = [&](const std::u16string& name) {
    i32 n = 1, received = 0;
    const auto nlen = static_cast<u32>(name.size());
    functions[u"Z_ONE"] = [&](ZOP_HANDLE server) {
      const ZOP_PARAMETER values[] = {{longest.c_str(), 132, ZOPTYPE_INT, 4, &received},
                                      ZOP_PARAM_END};
      const ZOP_RC rc = ZopGetDataU(server, values, nullptr);
      return rc != ZOP_OK ? rc : ZopSendDataU(server, nullptr, nullptr);
    };
    const ZOP_PARAMETER values[] = {{name.c_str(), nlen, ZOPTYPE_INT, 4, &n}, ZOP_PARAM_END};
    const ZOP_RC rc = call(u"Z_ONE", values);
    return std::pair(rc, received);
  };
  EXPECT_EQ(call_with(longer), std::pair(ZOP_RC{ZOP_INVALID_PARAMETER}, 0));
  EXPECT_EQ(ToldError::ask().group, u32{ZOP_ERROR_PROGRAM});
  EXPECT_EQ(call(std::u16string(513, u'F').c_str()), ZOP_INVALID_PARAMETER);
  EXPECT_EQ(ToldError::ask().message,
            u"The name of the function is missing or has more than 512 characters");
  EXPECT_EQ(call_with(longest), std::pair(ZOP_RC{ZOP_OK}, 1));
  const OwnedTable table(ItCreateU(u"T", 1, 0, 0));
  ZOP_TABLE tables[] = {{longer.c_str(), 133, ZOPTYPE_BYTE, 1, table.get()}, {}};
  EXPECT_EQ(call(u"Z_ONE", nullptr, nullptr, tables), ZOP_FAILURE);
}

TEST_P(WholeCalls, AServerMayAnswerWithoutReadingTheCall) {
  functions[u"Z_DEAF"] = [](ZOP_HANDLE server) { return ZopRaiseU(server, u"not_now"); };
  connect();
  const OwnedTable table = table_of_flights(400);
  ASSERT_EQ(call(u"Z_DEAF", nullptr, nullptr, FlightsParameter(table.get())), ZOP_EXCEPTION);
  EXPECT_EQ(exception(), u"NOT_NOW");
  exchange(table.get());
}

// Two Unicode programs that do not know it yet.
class NarrowStart : public ConversationTest {
 protected:
  NarrowStart() {
    may_agree_on_unicode = true;
    functions[u"Z_RAISE"] = [](ZOP_HANDLE server) { return ZopRaiseU(server, u"NO"); };
    functions[u"Z_DEAF"] = [](ZOP_HANDLE server) { return ZopSendDataU(server, {}, {}); };
    functions[u"Z_ECHO"] = [](ZOP_HANDLE server) {
      Texts texts = {u"??????", u"??????", u"??????"};
      if (const ZOP_RC rc = ZopGetDataU(server, texts.parameters().data(), nullptr)) return rc;
      return ZopSendDataU(server, texts.parameters().data(), nullptr);
    };
    functions[u"Z_BLOB"] = [](ZOP_HANDLE server) {
      ZOP_BLOB text = {9, ZOPTYPE_CHAR};
      const ZOP_PARAMETER values[] = {ZOP_PARAM(u"B", ZOPTYPE_BLOB, text), ZOP_PARAM_END};
      ZOP_RC rc = ZopGetDataU(server, values, nullptr);
      if (rc == ZOP_OK) rc = ZopSendDataU(server, values, nullptr);
      ZopResizeBlobU(&text, 0);
      return rc;
    };
    connect(narrow_open_info());
  }

  struct Texts {
    VEM_UC text[7], wide[7], terminated[7];

    std::vector<ZOP_PARAMETER> parameters() {
      return {{u"T", 1, ZOPTYPE_CHAR, 12, text},
              {u"W", 1, ZOPTYPE_WIDE_2, 12, wide},
              {u"S", 1, ZOPTYPE_WSTRING, 12, terminated},
              ZOP_PARAM_END};
    }
  };

  void expect_echo() {
    Texts sent = {u"Größe ", u"Maß   ", u"für"}, received = {};
    ASSERT_EQ(call(u"Z_ECHO", sent.parameters().data(), received.parameters().data()), ZOP_OK);
    EXPECT_EQ(TextView(received.text), sent.text);
    EXPECT_EQ(TextView(received.wide), sent.wide);
    EXPECT_EQ(TextView(received.terminated), sent.terminated);
  }
};

TEST_F(NarrowStart, TheFirstCallKeepsItsWideTextsAndOneHeaderIsEnough) {
  expect_echo();
  expect_echo();
  EXPECT_EQ(containers(sent_by(kRoleClient), kIdProtocolHeader).size(), 1u);
  EXPECT_EQ(containers(sent_by(kRoleServer), kIdProtocolHeader).size(), 1u);
}

TEST_F(NarrowStart, ATextInABlobStaysAsItIs) {
  for (int i = 0; i < 2; ++i) {
    Bytes units = bytes_of(u"Größe");
    ZOP_BLOB sent = {9, ZOPTYPE_CHAR, static_cast<u32>(units.size()), units.data()};
    ZOP_BLOB received = {9, ZOPTYPE_CHAR};
    const ZOP_PARAMETER in[] = {ZOP_PARAM(u"B", ZOPTYPE_BLOB, sent), ZOP_PARAM_END};
    const ZOP_PARAMETER out[] = {ZOP_PARAM(u"B", ZOPTYPE_BLOB, received), ZOP_PARAM_END};
    ASSERT_EQ(call(u"Z_BLOB", in, out), ZOP_OK);
    EXPECT_EQ(Bytes(received.data, received.data + received.length), units);
    ZopResizeBlobU(&received, 0);
  }
}

TEST_F(NarrowStart, AServerThatChangesOverFirstSaysSo) {
  ASSERT_EQ(call(u"Z_RAISE"), ZOP_EXCEPTION);
  for (int i = 0; i < 3; ++i) expect_echo();
}

TEST_F(NarrowStart, AClientThatChangesOverFirstSaysSo) {
  ASSERT_EQ(call(u"Z_DEAF"), ZOP_OK);
  for (int i = 0; i < 3; ++i) expect_echo();
}

// Its texts would arrive as ####, and so they must not come back, nor stay there.
TEST_F(NarrowStart, OnlyWhatTheFirstCallHasChangedComesBackFromIt) {
  constexpr TextView kTexts[] = {u"漢字", u"Łódź"};
  std::vector<std::u16string> seen;
  std::vector<OwnedTable> kept;
  const auto texts_in = [](ITAB_H table) {
    std::vector<std::u16string> texts(ItFillU(table), std::u16string(4, 0));
    for (u32 line = 0; line < texts.size(); ++line) ItCpyLineU(table, line + 1, texts[line].data());
    return texts;
  };
  functions[u"Z_ADD_LINE"] = [&](ZOP_HANDLE server) {
    ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"T", ZOPTYPE_CHAR, 8, nullptr), ZOP_TABLE_END};
    tables[0].itmode = ZOP_ITMODE_KEEPALIVE;
    if (const ZOP_RC rc = ZopGetDataU(server, nullptr, tables)) return rc;
    seen = texts_in(tables[0].ithandle);
    if (tables[0].newitab != 0) kept.emplace_back(tables[0].ithandle);
    std::memcpy(ItAppLineU(tables[0].ithandle), u"new ", 8);
    return ZopSendDataU(server, nullptr, tables);
  };
  const OwnedTable table(ItCreateU(u"T", 8, 0, 0));
  for (TextView text : kTexts) {
    VEM_UC line[5];
    set_padded(line, text);
    std::memcpy(ItAppLineU(table.get()), line, 8);
  }
  std::vector<std::u16string> expected = texts_in(table.get());
  ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"T", ZOPTYPE_CHAR, 8, table.get()), ZOP_TABLE_END};
  for (int calls = 0; calls < 3; ++calls) {
    ASSERT_EQ(call(u"Z_ADD_LINE", nullptr, nullptr, tables), ZOP_OK);
    if (calls != 0) {
      EXPECT_EQ(seen, expected);
    }
    expected.push_back(u"new ");
    EXPECT_EQ(texts_in(table.get()), expected) << calls;
  }
  hang_up();
}

// Doubles N.
ZOP_RC serve_double(ZOP_HANDLE handle) {
  i32 n = 0;
  const ZOP_PARAMETER values[] = {ZOP_PARAM(u"N", ZOPTYPE_INT, n), ZOP_PARAM_END};
  if (const ZOP_RC rc = ZopGetDataU(handle, values, nullptr)) return rc;
  n *= 2;
  return ZopSendDataU(handle, values, nullptr);
}

ZOP_RC dispatch_double(ZOP_HANDLE handle) {
  VEM_UC name[ZOP_NAME_UNITS];
  if (const ZOP_RC rc = ox_ZopGetName(handle, name)) return rc;
  return TextView(name) == u"Z_DOUBLE" ? serve_double(handle) : ZOP_NOT_FOUND;
}

TEST_P(WholeCalls, CallsBackAreServedByInstalledFunctionsOrByTheProgram) {
  zop_call_hooks.dispatch_internal = dispatch_double;
  functions[u"Z_ASK"] = [](ZOP_HANDLE server) {
    i32 n = 0;
    const ZOP_PARAMETER values[] = {ZOP_PARAM(u"N", ZOPTYPE_INT, n), ZOP_PARAM_END};
    ZopGetDataU(server, values, nullptr);
    for (const VEM_UC* back : {u"Z_DOUBLE", u"Z_DOUBLE", u"Z_PROGRAMS", u"Z_DOUBLE"}) {
      EXPECT_EQ(ZopCallReceiveU(server, back, values, values, nullptr, nullptr), ZOP_OK);
    }
    return ZopSendDataU(server, values, nullptr);
  };
  connect();
  i32 n = 3;
  const ZOP_PARAMETER values[] = {ZOP_PARAM(u"N", ZOPTYPE_INT, n), ZOP_PARAM_END};
  ASSERT_EQ(call(u"Z_ASK", values, values), ZOP_CALL);
  EXPECT_EQ(block_of(client).calls.awaited, 1u);
  VEM_UC name[ZOP_NAME_UNITS];
  ASSERT_EQ(ZopGetNameU(client, name), ZOP_OK);
  EXPECT_EQ(TextView(name), u"Z_PROGRAMS");
  ASSERT_EQ(serve_double(client), ZOP_OK);
  ASSERT_EQ(ZopReceiveU(client, values, nullptr, nullptr), ZOP_OK);
  EXPECT_EQ(n, 48);
  EXPECT_EQ(block_of(client).calls.awaited, 0u);
}

// ---- Recording and replay -----------------------------------------------------------------------

class RecordedCalls : public WholeCalls {
 protected:
  static constexpr u32 kPrefix = 8;

  RecordedCalls() {
    zopio_register_driver(kTypePlayback, zop_playback_driver());
    self_ = this;
    zop_hooks.dispatch = [](ZOP_HANDLE handle) {
      VEM_UC name[ZOP_NAME_UNITS];
      const ZOP_RC rc = ox_ZopGetName(handle, name);
      return rc != ZOP_OK ? rc : self_->functions.at(name)(handle);
    };
    outer = pair.open(GetParam().info());
  }

  void record(const VEM_UC* function, ITAB_H table) {
    ASSERT_EQ(ox_ZopPlaybackCall(function, nullptr, FlightsParameter(table), recording.get(),
                                 "12345678", kPrefix, outer),
              ZOP_OK);
  }
  ZOP_RC replay() { return ox_ZopPlayback(recording.get(), kPrefix, outer); }

  OwnedTable recording{ItCreateU(u"RECORDING", kPrefix + kPlaybackChunk, 0, 0)};
  ZOP_HANDLE outer;

 private:
  static inline RecordedCalls* self_;
};

INSTANTIATE_TEST_SUITE_P(, RecordedCalls,
                         testing::Values(Partner{"Unicode", unicode_open_info, 16000},
                                         Partner{"OneByte", narrow_open_info, 16000}),
                         testing::PrintToStringParamName());

TEST_P(RecordedCalls, AreServedInTheirOrder) {
  std::vector<Flights> served;
  change = [&](ITAB_H table) { served.push_back(flights_in(table)); };
  const OwnedTable many = table_of_flights(900), few = table_of_flights(2);
  record(u"Z_FLIGHTS", many.get());
  record(u"Z_FLIGHTS", few.get());
  ASSERT_GT(ItFillU(recording.get()), 2u);
  EXPECT_EQ(replay(), ZOP_OK) << error_file();
  EXPECT_EQ(served, (std::vector{flights_in(many.get()), flights_in(few.get())}));
}

TEST_P(RecordedCalls, FailAsAWholeWhenOneRaises) {
  record(u"Z_RAISE", nullptr);
  record(u"Z_FLIGHTS", table_of_flights(1).get());
  const Function raisers[] = {
      [](ZOP_HANDLE server) { return ZopRaiseU(server, u"full"); },
      [](ZOP_HANDLE server) { return ZopRaiseErrorMessageU(server, u"full", nullptr, u"why"); }};
  for (const Function& raiser : raisers) {
    functions[u"Z_RAISE"] = raiser;
    EXPECT_EQ(replay(), ZOP_FAILURE);
    EXPECT_EQ(TextView(zop_get_message()), u"FULL raised by external server");
    EXPECT_TRUE(seen.empty());
  }
}

TEST_P(RecordedCalls, AreOpenToOtherThreadsWhileTheyAreJudged) {
  static ZOP_HANDLE playback;
  functions[u"Z_FIRST"] = [](ZOP_HANDLE server) {
    playback = server;
    return ZopSendDataU(server, nullptr, nullptr);
  };
  for (int call = 0; call < 2; ++call) record(u"Z_FIRST", nullptr);
  block_of(outer).logon_handler = [](ZOP_HANDLE, const ZOP_AUTHORITY*, VEM_UC*) {
    std::thread([] { ZopIsValidHandleU(playback, nullptr); }).join();
    return i32{0};
  };
  EXPECT_EQ(replay(), ZOP_OK);
}

TEST_P(RecordedCalls, AreJudgedAsTheCallerWhoBroughtThem) {
  record(u"Z_FLIGHTS", table_of_flights(1).get());
  block_of(outer).logon_handler = [](ZOP_HANDLE, const ZOP_AUTHORITY* call, VEM_UC*) {
    return i32{TextView(call->user) != u"ALICE"};
  };
  block_of(outer).role = kRoleServer;
  set_text(block_of(outer).logon.user, u"EVE");
  EXPECT_EQ(replay(), ZOP_FAILURE);
  EXPECT_TRUE(seen.empty());
  set_text(block_of(outer).logon.user, u"ALICE");
  EXPECT_EQ(replay(), ZOP_OK);
  EXPECT_EQ(seen.size(), 1u);
}

// The server knows the first two fields and keeps the table. The mark lies in its padding.
TEST_F(ConversationTest, ANewerCallersFieldsReturnAfterItsFirstCallInOneByte) {
  struct Row {
    i32 number;
    VEM_UC text[3], mark;
    i32 added;
    bool operator==(const Row&) const = default;
  };
  const ZOP_TYPE_ELEMENT fields[] = {{u"NUMBER", ZOPTYPE_INT, 4},
                                     {u"TEXT", ZOPTYPE_CHAR, 6},
                                     {u"MARK", ZOPTYPE_CHAR, 2},
                                     {u"ADDED", ZOPTYPE_INT, 4}};
  const ZOP_TYPEHANDLE newer = install_structure(fields);
  const ZOP_TYPEHANDLE older = install_structure(std::span(fields).first(2));
  const Row row = {1, {'a', 'b', 'c'}, 'x', 7}, added = {2, {'d', 'e', 'f'}, ' ', 0};
  std::vector<OwnedTable> kept;
  bool raises;
  functions[u"Z_ADD_ROW"] = [&](ZOP_HANDLE server) {
    if (std::exchange(raises, false)) return ZopRaiseU(server, u"NOT_YET");
    ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"ROWS", older, 12, nullptr), ZOP_TABLE_END};
    tables[0].itmode = ZOP_ITMODE_KEEPALIVE;
    if (const ZOP_RC rc = ZopGetDataU(server, nullptr, tables)) return rc;
    if (tables[0].newitab != 0) kept.emplace_back(tables[0].ithandle);
    ++*static_cast<i32*>(ItGupLineU(tables[0].ithandle, 1));
    std::memcpy(ItAppLineU(tables[0].ithandle), &added, 10);
    return ZopSendDataU(server, nullptr, tables);
  };
  may_agree_on_unicode = true;
  for (const bool fails_first : {false, true}) {
    SCOPED_TRACE(fails_first);
    raises = fails_first;
    connect(narrow_open_info());
    const OwnedTable table(ItCreateU(u"ROWS", sizeof(Row), 0, 0));
    ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"ROWS", newer, sizeof(Row), table.get()), ZOP_TABLE_END};
    std::vector<Row> expected = {row};
    for (int calls = 0; calls < 5; ++calls) {
      if (calls < 3) {
        ItFreeU(table.get());
        std::memcpy(ItAppLineU(table.get()), &row, sizeof row);
        expected = {row};
      }
      ASSERT_EQ(call(u"Z_ADD_ROW", nullptr, nullptr, tables),
                fails_first && calls == 0 ? ZOP_EXCEPTION : ZOP_OK);
      ++expected[0].number;
      expected.push_back(added);
      if (calls < 2) continue;
      std::vector<Row> rows(ItFillU(table.get()));
      for (u32 line = 0; line < rows.size(); ++line) ItCpyLineU(table.get(), line + 1, &rows[line]);
      EXPECT_EQ(rows, expected) << calls;
    }
    hang_up();
    kept.clear();
  }
}

// What lies in the padding of the program's records, in some lines and not in others, neither
// travels nor keeps the table from being compressed when the caller knows no more fields either.
TEST_F(ConversationTest, StrayPaddingStaysHomeWhenTheCallerKnowsTheSameFields) {
  constexpr u32 kWidth = 12, kUsed = 10;
  const ZOP_TYPE_ELEMENT fields[] = {{u"NUMBER", ZOPTYPE_INT, 4}, {u"TEXT", ZOPTYPE_CHAR, 6}};
  const ZOP_TYPEHANDLE type = install_structure(fields);
  const auto add_lines = [&](ITAB_H table, u32 count) {
    for (u32 line = 0; line < count; ++line) {
      std::memset(ItAppLineU(table), 1, line % 2 == 0 ? kWidth : kUsed);
    }
  };
  u32 mode;
  std::vector<OwnedTable> kept;
  functions[u"Z_ADD_ROWS"] = [&](ZOP_HANDLE server) {
    ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"ROWS", type, kWidth, nullptr), ZOP_TABLE_END};
    tables[0].itmode = mode;
    if (const ZOP_RC rc = ZopGetDataU(server, nullptr, tables)) return rc;
    if (mode == ZOP_ITMODE_KEEPALIVE && tables[0].newitab != 0) {
      kept.emplace_back(tables[0].ithandle);
    }
    add_lines(tables[0].ithandle, 1000);
    return ZopSendDataU(server, nullptr, tables);
  };
  for (const bool deltas : {false, true}) {
    for (u32 lines : {1, 1000}) {
      ZopOpenInfo info = unicode_open_info();
      if (!deltas) info.delta_off = u'X';
      connect(info);
      const OwnedTable table(ItCreateU(u"ROWS", kWidth, 0, 0));
      add_lines(table.get(), lines);
      ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"ROWS", type, kWidth, table.get()), ZOP_TABLE_END};
      // The server's own copy is made of the table that it has kept.
      for (u32 next : {ZOP_ITMODE_BYREFERENCE, ZOP_ITMODE_KEEPALIVE, ZOP_ITMODE_BYVALUE}) {
        SCOPED_TRACE(testing::Message() << deltas << ' ' << lines << ' ' << next);
        mode = next;
        ASSERT_EQ(call(u"Z_ADD_ROWS", nullptr, nullptr, tables), ZOP_OK);
        EXPECT_EQ(ItFillU(table.get()), lines += 1000);
        const Bytes reply = sent_by(kRoleServer);
        EXPECT_EQ(containers(reply, kIdLine).size(), 0u);
        for (const Bytes& line : containers(reply, kIdDeltaData)) EXPECT_EQ(line.size(), kUsed);
      }
      hang_up();
      kept.clear();
    }
  }
}

// The client knows two fields, but its lines have room for what it has from a newer program.
TEST_F(ConversationTest, FieldsThatACallerOnlyPassesOnReturnThoughEarlierLinesHadNone) {
  constexpr u32 kWidth = 16;
  const ZOP_TYPE_ELEMENT fields[] = {{u"NUMBER", ZOPTYPE_INT, 4}, {u"TEXT", ZOPTYPE_CHAR, 6}};
  const ZOP_TYPEHANDLE type = install_structure(fields);
  functions[u"Z_MARK_ROWS"] = [&](ZOP_HANDLE server) {
    ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"ROWS", type, 12, nullptr), ZOP_TABLE_END};
    if (const ZOP_RC rc = ZopGetDataU(server, nullptr, tables)) return rc;
    for (u32 line = 1; line <= ItFillU(tables[0].ithandle); ++line) {
      std::memset(ItGupLineU(tables[0].ithandle, line), 9, 4);
    }
    return ZopSendDataU(server, nullptr, tables);
  };
  for (const bool deltas : {false, true}) {
    SCOPED_TRACE(deltas);
    ZopOpenInfo info = unicode_open_info();
    if (!deltas) info.delta_off = u'X';
    connect(info);
    const OwnedTable table(ItCreateU(u"ROWS", kWidth, 0, 0));
    ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"ROWS", type, kWidth, table.get()), ZOP_TABLE_END};
    std::memset(ItAppLineU(table.get()), 0, kWidth);
    ASSERT_EQ(call(u"Z_MARK_ROWS", nullptr, nullptr, tables), ZOP_OK);
    std::memset(ItInsLineU(table.get(), 1), 7, kWidth);
    ASSERT_EQ(call(u"Z_MARK_ROWS", nullptr, nullptr, tables), ZOP_OK);
    EXPECT_EQ(std::memcmp(ItGetLineU(table.get(), 1), (Bytes(4, 9) + Bytes(12, 7)).data(), kWidth),
              0);
    hang_up();
  }
}

// Without copies, and so without any record of whose the table is.
TEST_F(ConversationTest, ANewerCallersFieldInThePaddingReturnsFromACallBack) {
  struct Row {
    i32 number;
    VEM_UC text, mark;
  };
  const ZOP_TYPE_ELEMENT fields[] = {{u"NUMBER", ZOPTYPE_INT, 4}, {u"TEXT", ZOPTYPE_CHAR, 2}};
  const ZOP_TYPEHANDLE older = install_structure(fields);
  const Row row = {1, u'a', u'x'};
  functions[u"Z_ASK"] = [&](ZOP_HANDLE server) {
    ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"ROWS", older, sizeof row, nullptr), ZOP_TABLE_END};
    if (const ZOP_RC rc = ZopGetDataU(server, nullptr, tables)) return rc;
    VEM_UC* key;
    const ZOP_RC rc = ZopCallReceiveU(server, u"Z_BACK", nullptr, nullptr, tables, &key);
    return rc != ZOP_OK ? rc : ZopSendDataU(server, nullptr, tables);
  };
  ZopOpenInfo info = unicode_open_info();
  info.delta_off = u'X';
  connect(info);
  const OwnedTable table(ItCreateU(u"ROWS", sizeof row, 0, 0));
  std::memcpy(ItAppLineU(table.get()), &row, sizeof row);
  ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"ROWS", ZOPTYPE_BYTE, sizeof row, table.get()),
                        ZOP_TABLE_END};
  ASSERT_EQ(call(u"Z_ASK", nullptr, nullptr, tables), ZOP_CALL);
  VEM_UC name[ZOP_NAME_UNITS];
  ASSERT_EQ(ZopGetNameU(client, name), ZOP_OK);
  ZOP_TABLE back[] = {ZOP_TABLE_PARAM(u"ROWS", ZOPTYPE_BYTE, sizeof row, nullptr), ZOP_TABLE_END};
  ASSERT_EQ(ZopGetDataU(client, nullptr, back), ZOP_OK);
  EXPECT_EQ(std::memcmp(ItGetLineU(back[0].ithandle, 1), &row, sizeof row), 0);
  ASSERT_EQ(ZopSendDataU(client, nullptr, back), ZOP_OK);
  VEM_UC* key;
  ASSERT_EQ(ZopReceiveU(client, nullptr, tables, &key), ZOP_OK);
  EXPECT_EQ(std::memcmp(ItGetLineU(table.get(), 1), &row, sizeof row), 0);
}

// The last field is longer on the side that receives. In a reply it would be an older server's
// padding.
TEST_F(ConversationTest, ALengthenedLastFieldArrivesFromACaller) {
  struct Row {
    i32 number;
    VEM_UC text, last;
  };
  constexpr u32 kLongerWidth = 12;
  const auto install_with = [](u32 last_length) {
    const ZOP_TYPE_ELEMENT fields[] = {{u"NUMBER", ZOPTYPE_INT, 4},
                                       {u"TEXT", ZOPTYPE_CHAR, 2},
                                       {u"LAST", ZOPTYPE_CHAR, last_length}};
    return install_structure(fields);
  };
  const ZOP_TYPEHANDLE shorter = install_with(2), longer = install_with(4);
  const auto last_of = [](const void* row) {
    return std::u16string(static_cast<const VEM_UC*>(row) + 3, 2);
  };
  Row row = {1, u'a', u'X'};
  const auto table_of_row = [&] {
    OwnedTable table(ItCreateU(u"ROWS", sizeof row, 0, 0));
    std::memcpy(ItAppLineU(table.get()), &row, sizeof row);
    return table;
  };
  std::u16string arrived;
  functions[u"Z_ROWS"] = [&](ZOP_HANDLE server) {
    VEM_UC value[kLongerWidth / 2];
    const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"ROW", longer, value), ZOP_PARAM_END};
    ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"SENT", longer, kLongerWidth, nullptr), ZOP_TABLE_END};
    if (const ZOP_RC rc = ZopGetDataU(server, importing, tables)) return rc;
    arrived = last_of(value) + last_of(ItGetLineU(tables[0].ithandle, 1));
    ItDeleteU(tables[0].ithandle);
    const OwnedTable answer = table_of_row();
    ZOP_TABLE answers[] = {ZOP_TABLE_PARAM(u"ROWS", shorter, sizeof row, answer.get()),
                           ZOP_TABLE_END};
    return ZopSendDataU(server, nullptr, answers);
  };
  connect();
  const OwnedTable sent = table_of_row(), rows(ItCreateU(u"ROWS", kLongerWidth, 0, 0));
  const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"ROW", shorter, row), ZOP_PARAM_END};
  ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"SENT", shorter, sizeof row, sent.get()),
                        ZOP_TABLE_PARAM(u"ROWS", longer, kLongerWidth, rows.get()), ZOP_TABLE_END};
  ASSERT_EQ(call(u"Z_ROWS", importing, nullptr, tables), ZOP_OK);
  EXPECT_EQ(arrived, u"X X ");
  EXPECT_EQ(last_of(ItGetLineU(rows.get(), 1)), u"  ");
}

// The client knows two fields. The mark lies in its padding.
TEST_F(ConversationTest, ANewerServersFieldStaysWhenTheTableHasChangedDuringTheCall) {
  struct Row {
    i32 number;
    VEM_UC text, mark;
  };
  const ZOP_TYPE_ELEMENT fields[] = {
      {u"NUMBER", ZOPTYPE_INT, 4}, {u"TEXT", ZOPTYPE_CHAR, 2}, {u"MARK", ZOPTYPE_CHAR, 2}};
  const ZOP_TYPEHANDLE newer = install_structure(fields);
  const ZOP_TYPEHANDLE older = install_structure(std::span(fields).first(2));
  std::u16string marks;
  functions[u"Z_MARK_ROW"] = [&](ZOP_HANDLE server) {
    ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"ROWS", newer, sizeof(Row), nullptr), ZOP_TABLE_END};
    if (const ZOP_RC rc = ZopGetDataU(server, nullptr, tables)) return rc;
    marks += std::exchange(static_cast<Row*>(ItGupLineU(tables[0].ithandle, 1))->mark, u'x');
    return ZopSendDataU(server, nullptr, tables);
  };
  const OwnedTable table(ItCreateU(u"ROWS", sizeof(Row), 0, 0));
  ItAppLineU(table.get());
  ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"ROWS", older, sizeof(Row), table.get()), ZOP_TABLE_END};
  for (int calls = 0; calls < 2; ++calls) {
    connect();
    ASSERT_EQ(ZopCallU(client, u"Z_MARK_ROW", nullptr, tables), ZOP_OK);
    ItGupLineU(table.get(), 1);
    VEM_UC* key;
    ASSERT_EQ(ZopReceiveU(client, nullptr, tables, &key), ZOP_OK);
    hang_up();
  }
  EXPECT_EQ(marks, u" x");
}

}  // namespace whole_calls_test
