#include "core/io_trace.h"

#include "core/connection_buffer.h"
#include "core/container_writer.h"
#include "core/test_traces.h"

namespace io_trace_test {

struct IoTrace : ProtocolTraceTest {
  ZOP_HANDLE open_traced() {
    const ZOP_HANDLE handle = transport.open();
    zop_set_trace(handle, 1);
    return handle;
  }
  static void put(ZOP_HANDLE handle, u16 id, const std::string& data) {
    ASSERT_EQ(ox_zopput(handle, id, data.data(), data.size()), ZOPIO_OK);
  }
  static void put_sign_on(ZOP_HANDLE handle) {
    put(handle, kIdUser, "UUUUUU");
    put(handle, kIdLogonTicket, std::string(100, '$'));
    put(handle, kIdPassword, "$$$$$$$$");
    put(handle, kIdClient, "QQQ");
    ASSERT_EQ(ox_zopput_end(handle), ZOPIO_OK);
  }
  // The characters of all hex dumps in a trace.
  static std::string dumped(const std::string& trace) {
    std::istringstream lines(trace);
    std::string characters;
    for (std::string line; std::getline(lines, line);) {
      if (line.size() > 46 && line.substr(6, 3) == " | ") characters += line.substr(46);
    }
    return characters;
  }

  ScriptedTransport transport{40};
};

TEST_F(IoTrace, TheLineNamesTheConnectionWithoutThePasswordsOfItsRoute) {
  ZopCntl& connection = block_of(open_traced());
  set_text(connection.partner.host, u"/H/gate/P/secret/H/app");
  connection.layout_variant = true;
  connection.has_uuid = false;
  EXPECT_EQ(traced_by([&] { zop_trace_io(&connection, u"WRITE", nullptr, 0); }),
            ">>>> [1] TEST         : EXT  <ac: 1> L /H/gate/P/***/H/app >>> WRITE (12345678)  \n");

  set_text(connection.partner.host, u"app");
  connection.type = kTypeFrontEnd;
  connection.has_uuid = true;
  connection.uuid = {};
  const std::string line = traced_by([&] { zop_trace_io(&connection, nullptr, nullptr, 0); });
  EXPECT_TRUE(line.ends_with("<ac: 2> L app >>>   \n  -{00000000-0000-0000-0000-000000000000}\n"))
      << line;
}

TEST_F(IoTrace, SecretsTravelButAreDumpedOnNeitherSide) {
  const ZOP_HANDLE client = open_traced();
  const std::string sent = dumped(traced_by([&] { put_sign_on(client); }));
  const Bytes wire = transport.written();
  EXPECT_EQ(std::ranges::count(wire, '$'), 108);

  const ZOP_HANDLE server = transport.accept();
  zop_set_trace(server, 1);
  transport.serve(wire, 13);
  const std::string received =
      dumped(traced_by([&] { EXPECT_EQ(ox_zopread(server, nullptr, wire.size()), ZOPIO_OK); }));
  for (const std::string& text : {sent, received}) {
    EXPECT_EQ(count(text, "$"), 0u) << text;
    EXPECT_EQ(count(text, "*"), 108u) << text;
    EXPECT_EQ(count(text, "U") + count(text, "Q"), 9u) << text;
  }
}

TEST_F(IoTrace, SwitchedOnInTheMiddleOfAMessageItShowsTheNextOne) {
  const ZOP_HANDLE handle = transport.open();
  transport.during["write"] = [&] { zop_set_trace(handle, 1); };
  const std::string first = dumped(traced_by([&] { put_sign_on(handle); }));
  EXPECT_NE(count(first, "*"), 0u);
  EXPECT_EQ(count(first, "$") + count(first, "Q"), 0u) << first;
  EXPECT_EQ(count(dumped(traced_by([&] { put_sign_on(handle); })), "Q"), 3u);
}

TEST_F(IoTrace, AMessageThatIsGivenUpDoesNotUncoverTheNext) {
  const ZOP_HANDLE handle = open_traced();
  const u8 head[] = {0x02, 0x03, 0x10, 0x00};
  ox_zopwrite(handle, head, sizeof head);
  ox_zopwrite(handle, std::string(50, 'v').data(), 50);
  zop_reset_output(handle);
  EXPECT_EQ(count(dumped(traced_by([&] { put_sign_on(handle); })), "$"), 0u);
}

TEST_F(IoTrace, APieceThatIsSentAgainUncoversNothing) {
  const ZOP_HANDLE handle = open_traced();
  transport.during["write"] = [] { throw 1; };
  const std::string text = dumped(traced_by([&] {
    put(handle, kIdPassword, "$$$$$$$$");
    EXPECT_THROW(put(handle, kIdValue, std::string(100, 'v')), int);
    transport.during.clear();
    ox_zopabort(handle, u"test", __LINE__);
  }));
  EXPECT_EQ(count(text, "$"), 0u) << text;
}

TEST_F(IoTrace, WhatIsLeftOfAMessageDoesNotUncoverTheOneThatAListenBrings) {
  const ZOP_HANDLE handle = transport.accept();
  zop_set_trace(handle, 1);
  transport.serve({0x02, 0x03, 0x10, 0x00, 'v'});
  transport.serve({0x01, 0x12, 0, 2, '$', '$', 0x01, 0x12});
  const std::string text = dumped(traced_by([&] {
    ox_zopread(handle, nullptr, 4);
    EXPECT_EQ(ox_zoplisten(handle), ZOPIO_OK);
  }));
  EXPECT_EQ(count(text, "$"), 0u) << text;
}

TEST_F(IoTrace, ALimitShortensEachDumpAndUncoversNothing) {
  zop_settings.hex_dump_limit = 18;
  const ZOP_HANDLE handle = open_traced();
  const std::string text = traced_by([&] { put_sign_on(handle); });
  EXPECT_EQ(count(text, "000010 | 2A2A0000 00000000"), 3u) << text;
  EXPECT_EQ(count(text, "000020 | ") + count(text, "$"), 0u) << text;
  EXPECT_EQ(count(dumped(text), "Q"), 2u) << text;
}

TEST_F(IoTrace, WhatADriverPutsInFrontIsHidden) {
  transport.during["open"] = [] {
    zop_for_each_connection(
        [](ZOP_HANDLE, ZopCntl& connection) { zop_buffer_put(&connection, "CONN$$$$$$$$", 12); });
  };
  const ZOP_HANDLE handle = open_traced();
  const std::string text = dumped(traced_by([&] { put_sign_on(handle); }));
  EXPECT_EQ(count(text, "*"), 12u + 108u) << text;
  EXPECT_EQ(count(text, "$"), 0u) << text;
}

TEST_F(IoTrace, ASecretCallHidesItsValues) {
  const ZOP_HANDLE handle = open_traced();
  block_of(handle).secret_call = true;
  const std::string text = dumped(traced_by([&] {
    put(handle, kIdValue, "$$$");
    ox_zopput_end(handle);
  }));
  EXPECT_EQ(count(text, "***"), 1u) << text;
}

TEST_F(IoTrace, TheTraceOfDeltasAsksForLinesWithoutBytes) {
  const ZOP_HANDLE handle = transport.open();
  EXPECT_EQ(traced_by([&] { put_sign_on(handle); }), "");
  zop_settings.delta_trace_level = 2;
  const std::string text = traced_by([&] { put_sign_on(handle); });
  EXPECT_EQ(count(text, ">>> WRITE"), 4u);
  EXPECT_EQ(dumped(text), "");
}

}  // namespace io_trace_test
