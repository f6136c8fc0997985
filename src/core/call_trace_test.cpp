#include "core/call_trace.h"

#include "core/test_traces.h"
#include "zop/tables.h"

namespace call_trace_test {

using CallTrace = ProtocolTraceTest;

TEST_F(CallTrace, OnlyUnexpectedResultsGoIntoTheErrorFile) {
  const u32 normal[] = {ZOP_RETRY, ZOP_CLOSED, 0};
  EXPECT_EQ(zop_trace_return(5, u"Quiet", ZOP_OK, nullptr, kAskIfTraced), ZOP_OK);
  EXPECT_EQ(zop_trace_return(5, u"Quiet", ZOP_CLOSED, normal, 0), ZOP_CLOSED);
  EXPECT_EQ(error_file() + trace_file(), "");
  EXPECT_EQ(zop_trace_return(5, u"Loud", ZOP_SYS_EXCEPTION, normal, 0), ZOP_SYS_EXCEPTION);
  EXPECT_TRUE(error_file().ends_with("<* Loud [5] : returns 3:ZOP_SYS_EXCEPTION\n"));
  EXPECT_EQ(traced_by([&] {
              zop_trace_return(5, u"A", ZOP_RETRY, normal, 1);
              zop_settings.trace_level = 1;
              zop_trace_return(5, u"B", ZOP_OK, nullptr, kAskIfTraced);
              zop_trace_return(5, u"C", ZOP_OK, nullptr, 0);
              zop_trace_return(5, u"D", 22, nullptr, 0);
              zop_trace_return(5, u"E", -1, nullptr, 0);
            }),
            "<* A [5] : returns 7:ZOP_RETRY\n<* B [5] : returns 0:ZOP_OK\n"
            "<* D [5] : returns 22:\n<* E [5] : returns -1:\n");
  EXPECT_EQ(count(error_file(), "returns"), 3u);
}

TEST_F(CallTrace, AnOpenIsListedWithAMaskForItsPassword) {
  ZOP_CONNOPT_Y5ONLY server = {u"app", 7, nullptr, u"3307"};
  const ZOP_OPTIONS options = {u"DEST",   ZOP_MODE_Y5ONLY, &server, u"100",
                               u"MILLER", u"$$",           nullptr, 1};
  EXPECT_EQ(traced_by([&] { zop_trc_open(&options); }), R"(*> ZopOpen
        options->destination  = DEST
        options->mode         = ZOP_MODE_Y5ONLY
        options->connopt.hostname        = app
        options->connopt.sysnr           = 7
        options->connopt.gateway_host    = <NULL>
        options->connopt.gateway_service = 3307
        options->client       = 100
        options->user         = MILLER
        options->password     = :-) secret (-:
        options->language     = <NULL>
        options->trace        = 1
)");
  const ZOP_OPTIONS unknown = {.mode = 2, .connopt = &server};
  EXPECT_EQ(
      count(traced_by([&] { zop_trc_open(&unknown); }), "UNKNOWN MODE\n        options->client"),
      1u);
}

TEST_F(CallTrace, NoPasswordOfARouterIsWritten) {
  const VEM_UC* route = u"/H/gate/W/$$/H/app/P/$$";
  ZOP_CONNOPT_Y5ONLY server = {route, 0, route};
  ZOP_CONNOPT_CPIC gateway = {route};
  ZOP_CONNOPT_VERSION_3 group = {.hostname = route, .lb_host = route, .lb_system_name = route};
  ZOP_CONNOPT_CPIC_EXT program = {.gateway_host = route, .tp_host = route};
  ZopRegistration registration = {};
  set_text(registration.gateway_host, route);
  const VEM_UC* argv[] = {u"-g", route, nullptr};
  const std::string text = traced_by([&] {
    for (const ZOP_OPTIONS& options : {ZOP_OPTIONS{nullptr, ZOP_MODE_Y5ONLY, &server},
                                       {nullptr, ZOP_MODE_CPIC, &gateway},
                                       {nullptr, ZOP_MODE_VERSION_3, &group},
                                       {nullptr, ZOP_MODE_CPIC_EXT, &program}}) {
      zop_trc_open(&options);
    }
    zop_trc_connect(route, route, nullptr, nullptr, nullptr, nullptr, 0, route, 0);
    zop_trc_register_program(registration, 0);
    zop_trc_accept(argv);
    zop_trc_accept_ext(route);
    zop_trc_accept_ext((route + std::u16string(5000, u'$')).c_str());
  });
  EXPECT_EQ(count(text, "$"), 0u) << text;
  EXPECT_EQ(count(text, "/H/gate/W/***/H/app/P/***\n"), 14u) << text;
}

TEST_F(CallTrace, ListsParametersAndTables) {
  ScriptedTransport transport;
  const ZOP_HANDLE handle = transport.open();
  const ZOP_PARAMETER parameters[] = {{u"COUNTER", 5, ZOPTYPE_INT, 4, nullptr}, {}};
  const ZOP_TABLE tables[] = {{u"ROWS", 4, 31, 12, ItCreateU(u"T", 10, 0, 0), 3, 1}, {}};
  ItAppLineU(tables[0].ithandle);
  EXPECT_EQ(traced_by([&] { zop_trc_call_ex(handle, u"PING", parameters, nullptr, tables); }),
            R"(*> ZopCallEx
  FUNCTION PING
        handle = 1
        parameter[0].name = COUNT
        parameter[0].nlen = 5
        parameter[0].addr = 0000000000000000
        parameter[0].leng = 4
        parameter[0].type = ZOPTYPE_INT

        parameter   = <NULL>
        tables[0].name    = ROWS
        tables[0].nlen    = 4
        tables[0].leng    = 12
        tables[0].type    = 0000001F
        tables[0].newitab = 1
        tables[0].itmode  = <unknown!!!>
        ItFill(tables[0].ithandle)  = 1
        ItLeng(tables[0].ithandle)  = 10

)");
  ItDeleteU(tables[0].ithandle);  // a server's handles may be stale: they are not looked at
  EXPECT_TRUE(traced_by([&] { zop_trc_get_data(handle, nullptr, tables); })
                  .ends_with("itmode  = <unknown!!!>\n        tables[0].newitab = 1\n"
                             "         Data conversion On\n\n"));
  EXPECT_EQ(traced_by([&] { zop_trc_receive(0, parameters + 1, nullptr, nullptr); }),
            "*> ZopReceive\n        handle = 0\n        tables      = <NULL>\n"
            "        exception  = <NULL>\n");
}

TEST_F(CallTrace, ListsHowACallIsQueuedOrBrokenOff) {
  const std::pair<void (*)(), const char*> cases[] = {
      {[] { zop_trc_indirect_call(7, u"BOOK", nullptr, nullptr, u"0A0B"); },
       "*> ZopIndirectCall\n  FUNCTION BOOK\n        handle = 7\n        parameter   = <NULL>\n"
       "        tables      = <NULL>\n        Transaction ID = 0A0B\n"},
      {[] { zop_trc_raise(7, u"SOLD_OUT"); },
       "*> ZopRaise\n        handle = 7\n        exception   = SOLD_OUT\n"},
      {[] { zop_trc_cancel(7, 1); },
       "*> ZopCancel\n          handle = 7\n          cancel_type = ZOP_CANCEL_SOFT\n"},
      {[] { zop_trc_cancel(7, -1); },
       "*> ZopCancel\n          handle = 7\n          cancel_type = <Unknown>\n"},
      {[] { zop_trc_abort(7, nullptr); },
       "\n\n>>>> ZopAbort called by external program ...\n        handle = 7\n"
       "        text = <NULL>\n"},
  };
  for (const auto& [write, lines] : cases) EXPECT_EQ(traced_by(write), lines);
}

TEST_F(CallTrace, ListsTheFieldsOfAStructure) {
  const ZOP_TYPE_ELEMENT2 fields[] = {{u"PRICE", ZOPTYPE_BCD, 8, 2, 0}, {nullptr, 11, 4, 0, 8}};
  const std::string text = traced_by([&] { zop_trc_install_structure(u"ROW", fields, 2); });
  EXPECT_EQ(text.substr(text.find("        entries")), R"(        entries            = 2

           Field                Type                  Len Decimals Offset
           -------------------------------------------------------
           PRICE                ZOPTYPE_BCD             8 2 0
           <NULL>                                       4 0 8
)");
}

TEST(TypeToString, NeedsRoomForTheLongestName) {
  std::u16string buffer(22, u'?');
  EXPECT_EQ(ZopTypeToStringU(ZOPTYPE_CHAR, nullptr, 22), ZOP_INVALID_PARAMETER);
  EXPECT_EQ(ZopTypeToStringU(ZOPTYPE_CHAR, buffer.data(), 21), ZOP_INVALID_PARAMETER);
  EXPECT_EQ(buffer[0], u'?');
  const std::pair<u32, std::u16string> cases[] = {{ZOPTYPE_VEMAUTOMATION, u"ZOPTYPE_VEMAUTOMATION"},
                                                  {ZOPTYPE_XSTRING, u"ZOPTYPE_XSTRING"},
                                                  {11, u""},
                                                  {31, u"0000001F"}};
  for (const auto& [type, name] : cases) {
    EXPECT_EQ(ZopTypeToStringU(type, buffer.data(), 22), ZOP_OK);
    EXPECT_EQ(buffer.c_str(), name);
  }
}

}  // namespace call_trace_test
