#include "core/value_dump.h"

#include "core/call_trace.h"
#include "core/test_traces.h"
#include "zop/tables.h"

namespace value_dump_test {

struct ValueDump : ProtocolTraceTest {
  ValueDump() { zop_settings.trace_dump_level = 1; }

  std::string dump(u32 type, const void* address, u32 length) const {
    const ZOP_PARAMETER parameters[] = {{u"P", 1, type, length, const_cast<void*>(address)}, {}};
    return traced_by(
        [&] { zop_trc_dump_call(1, nullptr, 0, parameters, nullptr, nullptr, nullptr); });
  }
  // Whether the dump has a line with just these characters.
  static bool shows(const std::string& text, std::string characters) {
    characters.resize(16, '.');
    return count(text, "|" + characters + "|") == 1;
  }
};

TEST_F(ValueDump, ReadsNeitherBeyondTheGivenLengthNorBeyondTheExpectedOne) {
  const char* bytes = "abcdefghijklmnopqrstuvwxyz";
  EXPECT_EQ(dump(ZOPTYPE_INT, bytes, 8),
            ">PD>parameter = P, (ZOPTYPE_INT,8):\n"
            ">PD>expected len (4) differ from zop_parameter[i].leng (8)\n"
            "    000000 | 61626364 00000000 00000000 00000000 |abcd............|\n\n");
  EXPECT_TRUE(shows(dump(ZOPTYPE_DATE, bytes, 3), "abc"));
  EXPECT_TRUE(shows(dump(ZOPTYPE_WSTRING, u"abcdef", 4), "a.b."));
  EXPECT_TRUE(shows(dump(ZOPTYPE_WSTRING, u"ab\0def", 12), "a.b."));
  EXPECT_TRUE(shows(dump(ZOPTYPE_XMLDATA, &bytes, 5), "abcde"));
  for (const u32 type : {ZOPTYPE_BLOB, ZOPTYPE_XSTRING}) {
    const std::string text = dump(type, bytes, 6);
    EXPECT_TRUE(shows(text, "abcdef")) << text;
    EXPECT_EQ(count(text, "!!!"), 1u);
    EXPECT_EQ(count(text, "contents"), 0u);
  }
}

TEST_F(ValueDump, FollowsThePointersOfStrings) {
  u8 bytes[] = "abcdef";
  const u8 *text = bytes, *none = nullptr;
  const ZOP_XSTRING xstring = {2, bytes};
  const ZOP_BLOB blob = {9, ZOPTYPE_BYTE, 3, bytes};
  EXPECT_TRUE(shows(dump(ZOPTYPE_STRING, &text, 0), "abcdef"));
  EXPECT_TRUE(dump(ZOPTYPE_STRING, &none, 8).ends_with(">PD>content:\n\n"));
  EXPECT_TRUE(shows(dump(ZOPTYPE_XSTRING, &xstring, sizeof xstring), "ab"));
  EXPECT_TRUE(shows(dump(ZOPTYPE_BLOB, &blob, sizeof blob), "abc"));
  EXPECT_TRUE(
      dump(ZOPTYPE_STUB, bytes, 4).ends_with("no dump method defined for this type 22\n\n"));
  EXPECT_EQ(dump(ZOPTYPE_CHAR, nullptr, 4), "...Nothing\n\n");
}

TEST_F(ValueDump, ShowsTablesAndTheException) {
  const ZOP_TABLE tables[] = {
      {u"NONE", 4}, {u"T", 1, ZOPTYPE_BYTE, 3, ItCreateU(u"T", 2, 0, 0)}, {}};
  std::memcpy(ItAppLineU(tables[1].ithandle), "ab", 2);
  const VEM_UC* exception = u"NO";
  const auto write = [&] {
    zop_trc_function(0, u"ZopReceive", u"Received...", nullptr, nullptr, tables, &exception);
  };
  EXPECT_EQ(traced_by(write), R"(
Function ZopReceive Received...
>TD>table = T, (ZOPTYPE_BYTE,3), fill: 1 width: 2
!!zop_tables.leng 3 !=  ItLeng(zop_tables.ithandle) 2
line 1 from 1
    000000 | 61620000 00000000 00000000 00000000 |ab..............|
<TD<table = T
>PD>parameter = %%EXCEPTION%%, (ZOPTYPE_CHAR,4):
    000000 | 4E004F00 00000000 00000000 00000000 |N.O.............|

)");
  zop_settings.trace_dump_level = 0;
  EXPECT_EQ(traced_by(write), "");
  ItDeleteU(tables[1].ithandle);
}

TEST_F(ValueDump, GoesOnInTheNewFileWhenTheTraceIsStartedAnew) {
  platform::set_environment("ZOP_MAX_TRACE", "1000");
  const ZOP_TABLE tables[] = {{u"T", 1, ZOPTYPE_BYTE, 2, ItCreateU(u"T", 2, 0, 0)}, {}};
  for (int i = 0; i < 150; ++i) std::memcpy(ItAppLineU(tables[0].ithandle), "ab", 2);
  zop_trc_dump_call(1, zop_check_thread_trace(), 0, nullptr, nullptr, tables, nullptr);
  EXPECT_EQ(count(trace_file(), "Trace file opened"), 2u);
  EXPECT_EQ(count(trace_file(), "|ab.."), 150u);
  ItDeleteU(tables[0].ithandle);
}

TEST_F(ValueDump, ASecretCallShowsAMaskForEachValue) {
  ScriptedTransport transport;
  const ZOP_HANDLE handle = transport.open();
  block_of(handle).secret_call = true;
  VEM_UC password[] = u"$$$";
  const ZOP_PARAMETER parameters[] = {{u"PASSWORD", 8, ZOPTYPE_CHAR, 6, password}, {}};
  const ZOP_TABLE tables[] = {{u"T", 1, ZOPTYPE_BYTE, 2, ItCreateU(u"T", 2, 0, 0)}, {}};
  std::memcpy(ItAppLineU(tables[0].ithandle), "$$", 2);
  const std::string text = traced_by([&] { zop_trc_call(handle, u"CHANGE", parameters, tables); });
  EXPECT_EQ(count(text, "    :-) secret (-:\n"), 2u) << text;
  EXPECT_EQ(count(text, "000000 | "), 0u) << text;
  const std::string of_a_lost_connection = traced_by([&] {
    zop_trc_function(handle + 1, u"ZopReceive", u"Received...", parameters, nullptr, tables,
                     nullptr);
  });
  EXPECT_EQ(count(of_a_lost_connection, "    :-) secret (-:\n"), 2u);
  ItDeleteU(tables[0].ithandle);
}

}  // namespace value_dump_test
