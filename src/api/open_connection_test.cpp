#include "api/open_connection.h"

#include "api/front_end_setup.h"
#include "api/service_hooks.h"
#include "api/test_opens.h"
#include "tables/scarce_memory.h"

namespace open_connection_test {

class OpenConnection : public OpenTest {
 protected:
  // The partner, or why there is no connection.
  std::string outcome_of(ZOP_HANDLE handle) {
    if (handle == 0) ZopLastErrorExU(&error);
    return handle != 0 ? partner() : shown(error.message);
  }
  std::string open_ext(i32 mode, const VEM_UC* host, const VEM_UC* gateway = nullptr,
                       const VEM_UC* service = nullptr) {
    return outcome_of(
        ZopOpenExtU(nullptr, mode, host, 5, gateway, service, u"001", u"me", u"pw", u"E", 0));
  }
  ZOP_HANDLE open_v3(i32 trace, i32 use_gui = 0, i32 balanced = 0) {
    return ZopOpenExtV3U(u"D", 2, u"app", 5, u"gw", u"33", u"001", u"me", u"pw", u"E", trace,
                         balanced, u"ms", u"SYS", u" ", use_gui);
  }
  bool has_sent(const std::string& text) const {
    const Bytes sent = transport.written();
    return contains(std::string(sent.begin(), sent.end()), text);
  }
};

TEST_F(OpenConnection, FromSingleArguments) {
  EXPECT_EQ(open_ext(0, u"app"), "I host=app number=05 gateway=app service=vemgw05");
  EXPECT_EQ(shown(block_of(newest).destination), "<unknown>");
  EXPECT_EQ(open_ext(0, u"app", u"gw", u"33"), "I host=app number=05 gateway=gw service=33");
  EXPECT_EQ(open_ext(0, u" ", u"gw", u"33"), " ");
  EXPECT_EQ(open_ext(1, u"app", u"gw", u"33"), "C gateway=gw service=33");
  EXPECT_EQ(open_ext(1, u"app", u"gw", u""), " ");
  EXPECT_EQ(open_ext(3, u"app", u"gw", u"33"), "I host=app number=05 gateway=app service=vemgw05");
  EXPECT_EQ(open_ext(4, u"app"), "No destination found in ZopOpen");
  EXPECT_EQ(open_ext(5, u"app"), "Unknown options->mode parameter");
  EXPECT_EQ(open_ext(7, nullptr), "Unknown options->mode parameter");
  EXPECT_EQ(outcome_of(open_v3(0)), "I host=app number=05 gateway=app service=vemgw05");
  EXPECT_EQ(outcome_of(open_v3(0, 0, 1)), "I host=ms system=SYS group=PUBLIC");
  EXPECT_EQ(outcome_of(ZopOpenU(nullptr)), "Missing options in ZopOpen");
}

TEST_F(OpenConnection, ANameForTracesLeadsToNoSection) {
  write_file("vemzop.ini", "DEST=D\nTYPE=2\nQAP_MODE=1\n");
  EXPECT_EQ(outcome_of(open_v3(0)), "I host=app number=05 gateway=app service=vemgw05");
  ZOP_CONNOPT_CPIC gateway = {u"gw", u"33"};
  const ZOP_OPTIONS given = {u"D", ZOP_MODE_CPIC, &gateway};
  EXPECT_EQ(outcome_of(ZopOpenU(&given)), "QAP library 'QAP_LIB=' not found");
}

TEST_F(OpenConnection, CutsTextsOfAnyLengthButNoNames) {
  const std::u16string text(5000, u'x');
  const VEM_UC* const x = text.c_str();
  const VEM_UC* const host = x + 5000 - 2048;
  const VEM_UC* const library = x + 5000 - 256;
  const VEM_UC* const service = x + 5000 - 32;
  ZOP_EXT_DATA extended = {1, 0, library, library, library};
  ZOP_CONNOPT_CPIC_EXT program = {0, host, service, service, host, &extended};
  const ZOP_OPTIONS given = {x, ZOP_MODE_CPIC_EXT, &program, x, x, x, x, 1};
  const ZOP_HANDLE handle = ZopOpenU(&given);
  ASSERT_NE(handle, 0u);
  EXPECT_EQ(block_of(handle).destination_length, 64u);
  EXPECT_EQ(shown(options.host).size(), 2048u);
  EXPECT_EQ(shown(options.qap_lib).size(), 256u);

  const std::pair<const VEM_UC**, std::string> names[] = {
      {&program.gateway_host, "GWHOST"},
      {&program.gateway_service, "GWSERV"},
      {&program.tp_host, "TPHOST"},
      {&program.tp_name, "TPNAME"},
      {&extended.qap_lib, "QAP_LIB"},
      {&extended.qap_myname, "QAP_MYNAME"},
      {&extended.qap_partnername, "QAP_PARTNERNAME"}};
  for (const auto& [name, keyword] : names) {
    *name -= 2;
    EXPECT_EQ(outcome_of(ZopOpenU(&given)),
              "Max. length for ID/Value exceeded '" + keyword + "...'");
    *name += 2;
  }
  extended.qap_qop = 257;
  EXPECT_EQ(outcome_of(ZopOpenU(&given)), "QAP_QOP value invalid. Valid are only single digits");
}

TEST_F(OpenConnection, RefusesASystemNumberOfThreeDigits) {
  for (const i32 number : {100, -1}) {
    EXPECT_EQ(outcome_of(ZopOpenExtU(nullptr, ZOP_MODE_Y5ONLY, u"app", number, nullptr, nullptr,
                                     u"001", u"me", u"pw", u"E", 0)),
              "SYSNR value invalid. Valid are only 0 to 99");
  }
}

TEST_F(OpenConnection, KeepsARoutersPasswordForTheFrontEnd) {
  EXPECT_EQ(open_ext(0, u"app /P/hush"), "I host=app number=05 gateway=app service=vemgw05");
  EXPECT_EQ(shown(zop_get_globals()->gui_route), "/P/hush");
  transport.failures["open"] = ZOPIO_ERROR_SYSERROR;
  EXPECT_EQ(open_ext(0, u"app /P/hush"), "the scripted transport failed");
  EXPECT_EQ(shown(zop_get_globals()->gui_route), "");
}

TEST_F(OpenConnection, ToALogonGroupTellsTheChosenServer) {
  during_open = [](ZopOpenInfo& chosen, ZopOpenOptions& texts) {
    set_padded(chosen.system_number, u"42");
    set_text(texts.host, std::u16string(200, u'h'));
  };
  VEM_UC host[ZOP_HOST_UNITS];
  i32 number;
  const ZOP_HANDLE handle =
      ZopConnectU(u"SYS", u"ms", u" ", u"001", u"me", u"pw", u"E", 0, host, &number);
  EXPECT_EQ(outcome_of(handle), "I host=ms system=SYS group=PUBLIC");
  EXPECT_EQ(narrow(host), std::string(100, 'h'));
  EXPECT_EQ(number, 42);
  ASSERT_EQ(ZopCallReceiveU(handle, u"ZOP_PING", nullptr, nullptr, nullptr, nullptr), ZOP_OK);
  EXPECT_EQ(calls[0].client + calls[0].user + calls[0].language, "001MEE");
}

TEST_F(OpenConnection, ReportsItsOwnFailureAndNoEarlierOne) {
  EXPECT_EQ(open("USER="), 0u);
  transport.failures["open"] = ZOPIO_ERROR_SYSERROR;
  EXPECT_EQ(outcome(kSystem + "TRACE=1"), "the scripted transport failed");
  EXPECT_EQ(error.group, ZOP_ERROR_COMMUNICATION);
  EXPECT_TRUE(contains(trace_file(), "ASHOST=app SYSNR=5 USER=me PASSWD=******* "));
  EXPECT_TRUE(contains(trace_file(), "<<< ZopOpenEx failed"));

  EXPECT_EQ(open_v3(0), 0u);  // and nobody asks why
  EXPECT_EQ(open("DEST=D" + kLogon), 0u);
  EXPECT_EQ(error.group, ZOP_ERROR_LOGON_FAILURE);
  EXPECT_EQ(connections_in_use(), 0);
}

TEST_F(OpenConnection, AsksForDebuggerAndFrontEnd) {
  const struct {
    const char* options;
    std::string letter, calls;
    u32 mode;
  } cases[] = {
      {"USE_DIRODI=2", "", "ZOPPING SYSTEM_ZOP_VERSION_3_INIT ZOPPING", 2},
      {"OXIL_DEBUG=1 OXIL_DEBUG_EXT=1", "0", "ZOPPING SYSTEM_ZOP_VERSION_3_INIT", 1},
      {"OXIL_DEBUG_EXT=1", "1", "ZOPPING", 0},
      {"USE_DIRODI=1", "2", "ZOPPING SYSTEM_ZOP_VERSION_3_INIT", 1},
      {"USE_DIRODI=1 OXIL_DEBUG_EXT=1", "3", "ZOPPING SYSTEM_ZOP_VERSION_3_INIT", 1},
  };
  functions["SYSTEM_INVISIBLE_GUI"] = [](auto&) { return stand_in::Reply(); };
  for (const auto& expected : cases) {
    calls.clear();
    const ZOP_HANDLE handle = open(kSystem + expected.options);
    ASSERT_NE(handle, 0u) << shown(error.message);
    EXPECT_EQ(has_sent(",E=" + expected.letter), !expected.letter.empty()) << expected.options;
    EXPECT_EQ(called(), expected.calls);
    EXPECT_EQ(block_of(handle).front_end_mode, expected.mode);
    EXPECT_EQ(block_of(handle).remote_front_end, expected.mode != 0);
    EXPECT_FALSE(block_of(handle).traced);
  }
  EXPECT_TRUE(has_sent(std::string("\x01\x32\0\5,E=0\0", 9)));
  EXPECT_TRUE(block_of(open_v3(3)).traced);
  EXPECT_TRUE(block_of(newest).logon_options.debugger);
}

TEST_F(OpenConnection, NamesARemoteFrontEnd) {
  platform::set_environment("ZOP_REMOTE_GUI", "progid=id GWHOST=gw OTHER=1 GWSERV=33");
  during_open = [&](auto&, auto&) { block_of(newest).qap_protected = true; };
  const ZOP_HANDLE handle = open_v3(0, 1);
  ASSERT_EQ(calls.size(), 2u);
  auto& sent = calls[1].parameters;
  EXPECT_EQ(stand_in::text_at(sent["PROGID"], 0, 64) + stand_in::text_at(sent["GWHOST"], 0, 100) +
                stand_in::text_at(sent["GWSERV"], 0, 32),
            "idgw33");
  EXPECT_EQ(sent["QAP"], (Bytes{1, 0, 0, 0}));

  const std::pair<const VEM_UC*, const char*> wrong[] = {
      {u"PROGID=", "Value for ID 'PROGID' for start remote DIRODI not found"},
      {u"PROGID=\"id", "Missing second \" in value for ID 'PROGID='"},
      {u"PROGID=id GWHOST=gw /P/hush", "Value for ID '*******' for start remote DIRODI not found"},
      {u"PROGID=id GWSERV=33", "Missing GWHOST:... for start remote DIRODI"}};
  for (const auto& [text, message] : wrong) {
    EXPECT_EQ(zop_remote_gui_init(handle, text, 0, 1), ZOP_FAILURE);
    EXPECT_EQ(narrow(zop_get_message()), message);
  }
}

TEST_F(OpenConnection, AFailedSetUpLeavesNothingOpen) {
  serve("SYSTEM_ZOP_VERSION_3_INIT", raising("NO_GUI"));
  for (std::size_t attempts = 1; attempts <= 3; ++attempts) {
    EXPECT_EQ(open_v3(0, 1), 0u);
    EXPECT_EQ(transport.count("close"), attempts);
    EXPECT_EQ(connections_in_use(), 1);  // until the thread asks why
  }
  EXPECT_EQ(open(kSystem + "USE_DIRODI=1"), 0u);
  EXPECT_EQ(shown(error.key), "NO_GUI");
  EXPECT_EQ(connections_in_use(), 0);

  zop_service_hooks.put_single_login = [](ZOP_HANDLE) {
    return zop_set_message(u"no identity"), 1;
  };
  EXPECT_EQ(outcome(kSystem + "TRUSTED=1"), "no identity");
  EXPECT_EQ(connections_in_use(), 0);
}

TEST_F(OpenConnection, GivesAllBackWhenMemoryRunsOut) {
  const std::string text = kSystem + "ALIAS_USER=alias MYVEMSSO2=ticket LCHECK=0";
  ZopCloseU(open(text));
  const u32 before = blocks_in_use();
  ZOP_HANDLE handle = 0;
  for (u32 blocks = 0; handle == 0 && blocks < 50; ++blocks) {
    const ScarceMemory memory(blocks);
    handle = open(text);
    if (handle != 0) ZopCloseU(handle);
    EXPECT_EQ(handle == 0, error.message[0] != 0);
    EXPECT_EQ(connections_in_use(), 0);
    EXPECT_EQ(blocks_in_use(), before);
  }
  EXPECT_NE(handle, 0u);
}

}  // namespace open_connection_test
