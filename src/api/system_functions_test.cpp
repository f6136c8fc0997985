#include "api/system_functions.h"

#include <filesystem>

#include "api/program_start.h"
#include "api/service_hooks.h"
#include "api/test_serving.h"
#include "core/environment_cache.h"
#include "platform/clocks.h"
#include "text/system_names.h"

namespace system_functions_test {

class SystemFunctionTest : public ServingTest {
 protected:
  // One text there, and one back.
  std::u16string ask(const VEM_UC* function, TextView name, TextView value, TextView answer_name) {
    VEM_UC answer[256] = {};
    const ZOP_PARAMETER importing[] = {text_parameter(name, value), {}};
    const ZOP_PARAMETER exporting[] = {text_place(answer_name, answer), {}};
    const ZOP_RC rc = call(function, importing, exporting);
    return rc == ZOP_OK ? trimmed(answer) : u"!" + std::u16string(exception());
  }
  std::u16string start(TextView command) {
    return ask(u"ZOP_START_PROGRAM", u"COMMAND", command, u"ERROR");
  }
};

TEST_F(SystemFunctionTest, StartsOnlyTheProgramsThatAreAllowed) {
  connect();
  const std::filesystem::path mark = std::filesystem::path(folder.path) / "mark";
  const std::u16string argument = u" " + text_from_system(mark.string());
  EXPECT_EQ(start(u"  "), u"Command is empty");
  EXPECT_EQ(start(u"/usr/bin/touch" + argument),
            u"ZOP partner does not allow to start any program");
  EXPECT_EQ(start(u"$UNKNOWN/a"), u"ZOP partner does not allow to start any program");
  ZopAllowStartProgramU(u" ;");
  EXPECT_EQ(start(u"$UNKNOWN/a"), u"ZOP partner does not allow to start any program");

  ASSERT_EQ(ZopAllowStartProgramU(u"/usr/lib/; ;;/opt/b;"), ZOP_OK);
  platform::set_environment("UP", "/usr/lib/..");
  for (const TextView program :
       {u"/usr/bin/touch", u"touch", u"/usr/lib/../bin/touch", u"/usr/lib/..\\bin\\touch",
        u"/usr/lib/\".\".\"\"/bin/touch", u"/usr/lib/\"a b/../..\"/bin/touch", u"$UP/bin/touch"}) {
    EXPECT_EQ(start(std::u16string(program) + argument),
              u"ZOP partner does not allow to start the required program");
  }
  EXPECT_TRUE(start(u"/opt/b/missing ../a").starts_with(u"Win32 error"));
  EXPECT_FALSE(std::filesystem::exists(mark));

  ZopAllowStartProgramU(u"/opt/b; /usr/bin/");
  platform::set_environment("TOOLS", "/usr/bin");
  EXPECT_EQ(start(u"  $TOOLS\\touch" + argument), u"");
  for (int waited = 0; waited < 3000 && !std::filesystem::exists(mark); ++waited) {
    platform::sleep_ms(10);
  }
  EXPECT_TRUE(std::filesystem::exists(mark));
  ZopAllowStartProgramU(nullptr);
  EXPECT_EQ(zop_program_allowed(u"../any"), 0);
  ZopAllowStartProgramU(u"*");
  EXPECT_EQ(zop_program_allowed(u"any"), 1);
}

TEST_F(SystemFunctionTest, KeepsAPartnersNamesOutOfTheEnvironmentCache) {
  ZopAllowStartProgramU(u"/opt/b");
  connect();
  for (std::u16string name = u"N"; name.size() < 50; name += u'N') {
    EXPECT_EQ(start(u"$" + name + u"/x"), u"Unknown '" + name + u"' as Environment Variable");
  }
  platform::set_environment("READ_LATER", "5");
  EXPECT_EQ(zop_getenv_number(u"READ_LATER", 0), 5);
  ZopAllowStartProgramU(u"");
}

TEST_F(SystemFunctionTest, RewritesACommand) {
  connect();
  set_text(block_of(client).partner.host, u"h2");
  const std::pair<TextView, TextView> cases[] = {{u"p -g old -x 1", u"p -gh2 -x 1"},
                                                 {u"p -gold", u"p -gh2"},
                                                 {u"p -g  ", u"p -g  "},
                                                 {u"$/p", u"p"},
                                                 {u"$SHELL/p", u"$SHELL/p"},
                                                 {u"$A b/c", u"$A b/c"}};
  for (const auto& [given, expected] : cases) {
    std::u16string command(given), error;
    EXPECT_EQ(zop_expand_shell_path(&command, &error), 0);
    update_gwhost(client, &command);
    EXPECT_EQ(command, expected);
  }
}

TEST_F(SystemFunctionTest, ReachesTheServices) {
  connect();
  const auto fingerprint = [&] {
    return ask(u"ZOP_TRUSTED_SYSTEM_SECURITY", u"ZOPSYSTEM_ID", u"DOM", u"ZOPSECURITY_KEY");
  };
  const auto create = [&] { return ask(u"SYSTEM_CREATE_INSTANCE", u"CLASS", u"C", u"MESSAGE"); };
  EXPECT_EQ(fingerprint(), u"!DOMAIN_NOT_FOUND");
  EXPECT_EQ(create(), u"");
  zop_service_hooks.domain_fingerprint = [](VEM_UC* domain, u32, VEM_UC* text, u32 room) {
    return TextView(domain).copy(text, room), 0;
  };
  zop_service_hooks.create_object = [](ZOP_HANDLE, auto* name, auto* interface, auto* id,
                                       VEM_UC* message, void**, u32*) {
    return TextView(interface || id ? u"invented" : name).copy(message, 512), 1;
  };
  EXPECT_EQ(fingerprint(), u"DOM");
  EXPECT_EQ(create(), u"C");
  EXPECT_EQ(call(u"SYSTEM_INVOKE"), ZOP_SYS_EXCEPTION);
}

TEST_F(SystemFunctionTest, SwitchesExclusiveUse) {
  ZopCntl* server = nullptr;
  prepare_server = [&](ZopCntl& connection) { server = &connection; };
  connect();
  for (const auto& [wish, exclusive] : {std::pair(u"Y", true), {u"?", true}, {u"N", false}}) {
    EXPECT_EQ(ask(u"ZOP_SET_REG_SERVER_PROPERTY", u"EXCLUSIV", wish, u"NONE"), u"");
    EXPECT_EQ(server->exclusive, exclusive);
  }
  EXPECT_TRUE(ask(u"ZOP_SET_REG_SERVER_PROPERTY", u"EXCLUSIV", u"E", u"NONE").starts_with(u'!'));
}

}  // namespace system_functions_test
