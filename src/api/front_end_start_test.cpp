#include "api/front_end_start.h"

#include "api/front_end_commands.h"
#include "api/installed_functions.h"
#include "api/service_hooks.h"
#include "api/test_serving.h"
#include "core/environment_cache.h"
#include "core/trace_files.h"

namespace front_end_start_test {

TEST(FrontEndCommands, LeadFromHereToTheSystem) {
  const struct {
    TextView sent, host, address, gui_route, expected;
  } cases[] = {
      {u"/H/in/S/32 -x", u"out", u"", u"", u"/H/out/S/32 -x"},
      {u"/H/in/S/32", u"out", u"10.0.0.1", u"", u"/H/10.0.0.1/S/32"},
      {u"/H/in/S/32 x", u"/H/r/H/out", u"10.0.0.1", u" ", u"/H/r/H/10.0.0.1/S/32 x"},
      {u"/H/in/S/32 /S/x", u"/H/r/P/pw/H/out", u"", u"", u"/H/r/H/out/S/32/P/pw /S/x"},
      {u"/H/in/S/32/P/pw /x", u"out", u"", u"", u"/H/out/S/32/P/pw /x"},
      {u"/H/in/S/32", u"/H/r/P/pw/H/out", u"", u"", u"/H/r/P/pw/H/out/S/32"},
      {u"/H/in/S/32 x", u"/H/r/P/pw/H/out", u"", u"/P/new", u"/H/r/P/new/H/out/S/32 x"},
      {u"/H/in/S/32 x", u"out", u"", u"/P/new", u"/H/out/S/32 x"},
      {u"/H/in/S/32 x", u"out", u"", u"/H/whole/S/1", u"/H/whole/S/1 x"},
      {u"no /S/marker", u"out", u"", u"", u"no /S/marker"},
      {u"", u"", u"", u"", u""},
  };
  for (const auto& with : cases) {
    set_text(zop_get_globals()->gui_route, with.gui_route);
    std::u16string command = zop_command_for_host(with.sent, with.host, with.address);
    zop_apply_gui_route(&command);
    EXPECT_EQ(command, with.expected);
    EXPECT_FALSE(zop_has_gui_route());
  }
  for (const TextView route : {u"/H/r", u"/H/r/", u"/H/r/H", u"/H/r/H/"}) {
    EXPECT_EQ(zop_command_behind_route(u"/H/a/H/b/S/1 /H/x", route), u"/H/r/H/b/S/1 /H/x");
  }
}

class FrontEndStartTest : public ServingTest {
 protected:
  static std::u16string ask_for_front_end(ZOP_HANDLE handle, TextView command) {
    VEM_UC message[129] = {}, connect_string[513] = {};
    const ZOP_PARAMETER importing[] = {text_parameter(u"STGUICMD", command), {}};
    const ZOP_PARAMETER exporting[] = {
        text_place(u"MESSAGE", message), text_place(u"CONNECTSTRING", connect_string), {}};
    EXPECT_EQ(zop_call_partner(handle, kStartGuiFunction, importing, exporting), ZOP_OK);
    return trimmed(message) + u"|" + trimmed(connect_string);
  }
};

TEST_F(FrontEndStartTest, StartsItWithoutTracingThePasswordOfARouter) {
  zop_setenv_cached(u"ZOP_GUI_ROUTE", u"/H/r/P/hush/H/");
  zop_setenv_cached(u"ZOP_GUI_ADD_OPTIONS", u"-o");
  zop_settings.trace_dump_level = 1;
  prepare_server = [](ZopCntl& server) { server.traced = true; };
  zop_service_hooks.start_front_end = [](auto...) { return 1; };
  connect();
  EXPECT_EQ(ask_for_front_end(client, u"/H/in/S/32 x"),
            u"ZOP partner does not allow to start the required program|");
  ZopAllowStartProgramU(u"dirodi");
  EXPECT_EQ(ask_for_front_end(client, std::u16string(600, u'/').substr(0, 512)),
            u"CANNOT START DIRODI|");
  zop_service_hooks.start_front_end = [](auto, const VEM_UC* command, auto, i32, VEM_UC* message,
                                         VEM_UC* connect_string, const VEM_UC* code_page) {
    message[0] = u'?';
    return (std::u16string(code_page) + command).copy(connect_string, 512), 0;
  };
  EXPECT_EQ(ask_for_front_end(client, u"/H/in/S/32 x"),
            u"|1100/H/r/P/hush/H/in/S/32 x -o /SplashScreenOff");
  hang_up();
  ZopAllowStartProgramU(u"");
  EXPECT_TRUE(contains(trace_file(), "new_gui_cmd=/H/r/P/***/H/in"));
  EXPECT_FALSE(contains(trace_file(), "new_gui_cmd=/H/r/P/hush"));
}

TEST_F(FrontEndStartTest, AClientStartsItForTheServerThatItHasReached) {
  static std::u16string told;
  ZopInstallFunctionU(
      ZOP_ANY_FUNCTION,
      [](ZOP_HANDLE handle) {
        VEM_UC name[ZOP_NAME_UNITS];
        ZopGetNameU(handle, name);
        ZopGetDataU(handle, nullptr, nullptr);
        if (TextView(name) != u"ZOPPING") told = ask_for_front_end(handle, u"/H/in/S/32 x");
        return ZopSendDataU(handle, nullptr, nullptr);
      },
      nullptr);
  const auto program =
      std::filesystem::path(platform::program_path()).replace_filename("stand_in_front_end");
  platform::set_environment("DIRODI", program.c_str());
  for (const auto& [balanced, host] : {std::pair(false, u"out"), {true, u"10.0.0.1"}}) {
    reconnect();
    ZopCntl& connection = block_of(client);
    set_text(connection.partner.host, u"out");
    connection.partner.front_end_code_page = code_page_of(u"4110");
    connection.load_balanced = balanced;
    connection.driver.cpix.lb_scratch = std::bit_cast<u32>(std::array<u8, 4>{10, 0, 0, 1});
    VEM_UC command[ZOP_GUI_CONNECT_UNITS];
    EXPECT_EQ(ZopGuiPrepareU(client, ZOP_GUI_BY_LIBRARY, 0, 1, nullptr, command, nullptr), ZOP_OK);
    EXPECT_EQ(told, u"|4110|/H/" + std::u16string(host) + u"/S/32|x|/SplashScreenOff");
    EXPECT_EQ(ZopGuiCheckU(client), 1);
  }
}

TEST_F(FrontEndStartTest, AClientThatHasNotAskedForOneStartsNone) {
  static std::u16string told;
  ZopInstallFunctionU(
      u"Z_ASKS",
      [](ZOP_HANDLE handle) {
        ZopGetDataU(handle, nullptr, nullptr);
        told = ask_for_front_end(handle, u"/H/in/S/32 x");
        return ZopSendDataU(handle, nullptr, nullptr);
      },
      nullptr);
  zop_service_hooks.start_front_end = [](auto...) { return ADD_FAILURE(), 0; };
  platform::set_environment("DIRODI", "any");
  connect();
  EXPECT_EQ(zop_call_partner(client, u"Z_ASKS"), ZOP_OK);
  EXPECT_EQ(told, u"ZOP partner does not allow to start the required program|");
}

TEST_F(FrontEndStartTest, TellsTheSystemWhyTheProgramCannotStartIt) {
  static const VEM_UC* called_back;
  static std::u16string told;
  ZopInstallFunctionU(
      ZOP_ANY_FUNCTION,
      [](ZOP_HANDLE handle) {
        VEM_UC name[ZOP_NAME_UNITS];
        ZopGetNameU(handle, name);
        ZopGetDataU(handle, nullptr, nullptr);
        if (TextView(name) == u"ZOPPING") return ZopSendDataU(handle, nullptr, nullptr);
        const ZOP_PARAMETER importing[] = {text_parameter(u"STGUICMD", u"/H/in/S/32 x"), {}};
        const ZOP_RC rc = zop_call_partner(handle, called_back, importing);
        told = ToldError::ask().message;
        return rc;
      },
      nullptr);
  const std::pair<const VEM_UC*, std::u16string> cases[] = {
      {u"Z_OTHER", u"Only function 'ZOP_START_GUI' available at this time"},
      {kStartGuiFunction, u"Connect string of the front end is too long"}};
  for (const auto& [function, reason] : cases) {
    called_back = function;
    connect();
    set_text(block_of(client).partner.host, std::u16string(510, u'h'));
    VEM_UC command[ZOP_GUI_CONNECT_UNITS];
    ZOP_ERROR_INFO_EX error;
    EXPECT_EQ(ZopGuiPrepareU(client, ZOP_GUI_BY_PROGRAM, 0, 1, nullptr, command, &error),
              ZOP_FAILURE);
    EXPECT_EQ(error.message, reason);
    hang_up();
    EXPECT_EQ(told, reason);
    EXPECT_EQ(zop_find_handler(kStartGuiFunction, 0), ZopStartGui);
  }
}

TEST_F(FrontEndStartTest, LetsTheProgramStartIt) {
  static std::u16string told;
  ZopInstallFunctionU(
      ZOP_ANY_FUNCTION,
      [](ZOP_HANDLE handle) {
        VEM_UC name[ZOP_NAME_UNITS];
        ZopGetNameU(handle, name);
        ZopGetDataU(handle, nullptr, nullptr);
        if (TextView(name) == u"SYSTEM_ZOP_VERSION_3_INIT" && told.empty()) {
          told = ask_for_front_end(handle, u"/H/in/S/32 x");
        }
        return ZopSendDataU(handle, nullptr, nullptr);
      },
      nullptr);
  connect();
  set_text(block_of(client).partner.host, u"/H/r/P/pw/H/out");
  VEM_UC command[ZOP_GUI_CONNECT_UNITS];
  ZOP_ERROR_INFO_EX error;
  const auto prepare = [&] {
    return ZopGuiPrepareU(client, ZOP_GUI_BY_PROGRAM, 0, 1, nullptr, command, &error);
  };
  ASSERT_EQ(prepare(), ZOP_OK);
  EXPECT_EQ(std::u16string(command), u"/H/r/H/out/S/32/P/pw x");
  EXPECT_EQ(ZopGuiReturnU(client, u"", u"C0", &error), ZOP_OK);
  EXPECT_EQ(told, u"|C0");

  EXPECT_EQ(prepare(), ZOP_OK);  // this time the system asks for none
  EXPECT_EQ(zop_find_handler(kStartGuiFunction, client), ZopStartGui);

  block_of(client).remote_front_end = true;
  EXPECT_EQ(ZopGuiCheckU(client), 1);
  EXPECT_EQ(prepare(), ZOP_FAILURE);
  EXPECT_EQ(TextView(error.message), u"DIRODI is already locally started");
  EXPECT_EQ(prepare(), ZOP_INVALID_HANDLE);
  client = 0;
}

TEST_F(FrontEndStartTest, KeepsRouterPasswordsOutOfTheDumpsOfItsSetUp) {
  ZopInstallFunctionU(
      ZOP_ANY_FUNCTION,
      [](ZOP_HANDLE handle) {
        VEM_UC name[ZOP_NAME_UNITS];
        ZopGetNameU(handle, name);
        const SecretCall of_the_system(handle);
        ZopGetDataU(handle, nullptr, nullptr);
        if (TextView(name) != u"ZOPPING") ask_for_front_end(handle, u"/H/r/P/~~~~/H/in/S/32 x");
        return ZopSendDataU(handle, nullptr, nullptr);
      },
      nullptr);
  zop_settings.trace_dump_level = 1;
  connect();
  block_of(client).traced = true;
  VEM_UC command[ZOP_GUI_CONNECT_UNITS];
  EXPECT_EQ(ZopGuiPrepareU(client, ZOP_GUI_BY_PROGRAM, 0, 1,
                           u"PROGID=p GWHOST=/H/r/P/~~~~/H/gw GWSERV=3300", command, nullptr),
            ZOP_OK);
  hang_up();
  EXPECT_TRUE(contains(trace_file(), "SYSTEM_ZOP_VERSION_3_INIT"));
  EXPECT_FALSE(contains(trace_file(), "~"));
}

}  // namespace front_end_start_test
