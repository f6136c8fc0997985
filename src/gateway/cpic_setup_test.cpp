#include "gateway/cpic_setup.h"

#include "gateway/driver_services.h"
#include "gateway/program_arguments.h"
#include "gateway/test_conversation.h"

namespace cpic_setup_test {

using namespace conversation_test;

TEST(CpicSetUp, KeepsACopyOfTheArgumentsAndTakesTheProgramsName) {
  EXPECT_EQ(system_name(cpic::own_name().text), "REROVUZ");
  std::u16string path = u"/opt/orders.v2", host = u"gate";
  const VEM_UC* const argv[] = {path.c_str(), host.c_str(), u"GWSERV=3300", nullptr};
  ASSERT_EQ(VEM_STINIT(argv, nullptr, nullptr, u' '), CM_OK);
  host[0] = u'?';
  EXPECT_EQ(system_name(cpic::own_name().text), "orders");
  const VEM_UC* const kept = CpicArgValue(u"GWHOST=", 1);
  EXPECT_EQ(system_name(CpicArgValue(u"GWSERV=", 1)), "3300");
  EXPECT_EQ(CpicArgValue(u"CONVID=", 3), nullptr);
  EXPECT_EQ(CpicArgValue(u"/opt", 0), nullptr);

  const VEM_UC* const others[] = {u"other", nullptr};
  VEM_CMACCP(others);
  EXPECT_EQ(CpicArgValue(u"GWSERV=", 0), nullptr);
  EXPECT_EQ(system_name(kept), "gate");
}

TEST(CpicSetUp, FindsTheProgramsNameInItsPath) {
  const std::pair<std::u16string, const char*> cases[] = {{u"C:\\run.d\\prog.exe", "prog"},
                                                          {u"[dir]prog.x.exe;2", "prog"},
                                                          {u"prog", "prog"},
                                                          {u"dir/", ""},
                                                          {u"", ""}};
  for (auto [path, name] : cases) EXPECT_EQ(system_name(CpicProgBaseName(path.data())), name);
}

TEST(CpicSetUp, RefusesDefaultsThatDoNotFit) {
  EXPECT_EQ(VEM_STINIT(nullptr, nullptr, std::u16string(20, u's').c_str(), u' '),
            CM_PARAMETER_ERROR);
  EXPECT_EQ(VEM_STINIT(nullptr, std::u16string(2048, u'h').c_str(), nullptr, u' '),
            CM_PARAMETER_ERROR);
  EXPECT_EQ(VEM_STINIT(nullptr, nullptr, nullptr, u'J'), CM_PARAMETER_ERROR);
  EXPECT_EQ(VEM_STINIT(nullptr, std::u16string(2047, u'h').c_str(),
                       std::u16string(19, u's').c_str(), u'R'),
            CM_OK);
}

// A name server that does not answer holds each question up for seconds.
TEST(CpicSetUp, AsksOnceWhereTheOwnHostIs) {
  static const auto resolver = platform::services.host_by_name;
  static int asked = 0;
  platform::services.host_by_name = [](const char* name, i32 family, platform::HostEntry* entry) {
    ++asked;
    return resolver(name, family, entry);
  };
  u32 address = 0;
  zop_cpix_own_host_addr(&address);
  ASSERT_EQ(cpic::ensure_set_up(true), CM_OK);
  EXPECT_EQ(asked, 1);
  EXPECT_EQ(cpic::settings.own_address, address);
}

TEST(CpicSetUp, AVariableWithoutANumberLeavesTheDefault) {
  setenv("CPIC_CONNECT_TIMEOUT", "", 1);
  platform::set_environment("CPIC_MAX_CONV", "many");
  ASSERT_EQ(cpic::ensure_set_up(true), CM_OK);
  EXPECT_EQ(STIGetGlob()->connect_timeout, 60'000);
  EXPECT_EQ(cpic::conversation_count(), 100);
}

TEST(CpicSetUp, StartsAnewAfterItsEnd) {
  ASSERT_EQ(cpic::ensure_set_up(true), CM_OK);
  STIFreeGlobals();
  EXPECT_EQ(STISearchConv(bytes_of("C0000001"), 0), nullptr);
  ASSERT_EQ(cpic::ensure_set_up(true), CM_OK);
  EXPECT_EQ(cpic::conversation_count(), 100);
}

TEST(CpicSetUp, TheNetworkHasAHandleForEachConversation) {
  platform::set_environment("CPIC_MAX_CONV", "5000");
  ASSERT_EQ(cpic::ensure_set_up(true), CM_OK);
  EXPECT_EQ(cpic::conversation_count(), 5000);
  EXPECT_GT(ni_max_hdls, 5000);
}

}  // namespace cpic_setup_test
