#include "api/accept_connection.h"

#include "api/server_arguments.h"
#include "api/test_library.h"
#include "platform/failing_allocations.h"
#include "stand_in/gateway.h"
#include "text/utf8.h"
#include "zop/zop.h"

namespace accept_connection_test {

using Texts = std::vector<std::u16string>;

// The arguments are literals: writing into one would end the test.
ZOP_HANDLE accept(std::vector<const VEM_UC*> arguments) {
  arguments.push_back(nullptr);
  return ZopAcceptU(const_cast<VEM_UC**>(arguments.data()));
}

std::u16string last_message() {
  ZOP_ERROR_INFO_EX error;
  ZopLastErrorExU(&error);
  return error.message;
}

// Both drivers keep what they are given.
class Accept : public UnstartedLibraryTest {
 protected:
  void SetUp() override {
    ZopInitU();
    ZopDriver driver = {.open = [](auto...) { return 1; }, .buffer_size = 100};
    driver.accept = [](ZopDriverBlock*, void* argument, u32) {
      registration = *static_cast<ZopRegistration*>(argument);
      return 0;
    };
    zopio_register_driver(kTypeRegistered, driver);
    driver.accept = [](ZopDriverBlock*, void* argument, u32) {
      const Arguments arguments = arguments_of(static_cast<VEM_UC**>(argument));
      vector.assign(arguments.begin(), arguments.end());
      return 0;
    };
    zopio_register_driver(kTypeGateway, driver);
  }

  static Texts place() {
    return {registration.program_id, registration.gateway_host, registration.gateway_service};
  }

  static inline ZopRegistration registration;
  static inline Texts vector;
};

TEST_F(Accept, RegistersAsTheOptionsSay) {
  const ZOP_HANDLE handle =
      accept({u"server", u"-aadder", u"other", u"-g", u"gate", u"-z", u"-t", u"-x", u"vemgw00"});
  ASSERT_NE(handle, 0u);
  EXPECT_EQ(place(), (Texts{u"adder", u"gate", u"3300"}));
  EXPECT_EQ(registration.qap_mode, 0u);
  const ZopCntl& connection = block_of(handle);
  EXPECT_EQ(connection.role, kRoleServer);
  EXPECT_EQ(text_of(connection.own_kind), u"R");
  EXPECT_EQ(text_of(connection.own_release), u"640");
  EXPECT_EQ(text_of(connection.partner.name), u"adder");
  EXPECT_TRUE(connection.traced && connection.trace_requested);
}

TEST_F(Accept, RegistersAProtectedServerWithWholeNames) {
  const std::u16string host(2048, u'x'), service(32, u'x'), library(256, u'x');
  const VEM_UC* const x = host.c_str();
  ASSERT_NE(accept({u"-a", u"id", u"-g", x, u"-x", service.c_str(), u"-L", library.c_str(), u"-Sme",
                    u"-Q3"}),
            0u);
  EXPECT_EQ(place(), (Texts{u"id", host, service}));
  EXPECT_EQ(text_of(registration.qap_lib), library);
  EXPECT_EQ(text_of(registration.qap_myname), u"me");
  EXPECT_EQ(registration.qap_mode, 1u);
  EXPECT_EQ(registration.qap_qop, 3u);
  ASSERT_NE(ZopAcceptExtU(u"-aid -gh -xs -Llib QAP_QOP=1 QAP_QOP=3"), 0u);
  EXPECT_EQ(registration.qap_qop, 3u);
  EXPECT_EQ(accept({u"-a", u"id", u"-g", u"gw", u"-x", x}), 0u);
  EXPECT_EQ(last_message(), u"Max. length for ID/Value exceeded '-x...'");
}

TEST_F(Accept, SaysWhatIsMissing) {
  const std::u16string long_profile = u"-F" + std::u16string(511, u'p');
  const std::pair<const VEM_UC*, TextView> cases[] = {
      {nullptr, u"Missing -a<Program ID>"},
      {u"", u"Missing -a<Program ID>"},
      {u"-t", u"Missing -a<Program ID>"},
      {u"-a id -x s", u"Missing -g<Gateway host name>"},
      {u"-a id -g host -x", u"Missing -x<Gateway service>"},
      {u"-Llib -S", u"Missing -S<QAP own name>"},
      {u"-aid -gh -xs -Llib -Q", u"Missing -Q<QAP quality of protection>"},
      {u"-aid -gh -xs -S me", u"Missing -L<QAP library>"},
      {u"-aid -gh -xs QAP_MODE=0 QAP_MODE=1", u"Missing -L<QAP library>"},
      {u"-aid -gh -xs -Llib -Q 03", u"QAP_QOP value invalid. Valid are only single digits"},
      {u"-D", u"Destination in ZopAccept missing"},
      {u"-F", u"Missing -F<profile file name>"},
      {long_profile.c_str(), u"The profile file name behind -F has more than 510 characters"},
      {u"-F profile", u"cannot load zidadoz.dll"},
  };
  for (const auto& [line, message] : cases) {
    zop_set_io_error(ZOPIO_ERROR_BUSY, 1);  // an older failure
    EXPECT_EQ(ZopAcceptExtU(line), 0u);
    EXPECT_EQ(last_message().substr(0, message.size()), message);
  }
}

TEST_F(Accept, AStartedProgramHandsOnCopiesWithPorts) {
  const ZOP_HANDLE handle =
      accept({u"vemgw01", u"host", u"vemgw17", u"-z", u"vemgw18s", u"GWSERV=vemgw19", u"GWSERV="});
  ASSERT_NE(handle, 0u);
  EXPECT_EQ(vector, (Texts{u"vemgw01", u"host", u"3317", u"4818", u"GWSERV=3319", u"GWSERV="}));
  EXPECT_EQ(text_of(block_of(handle).own_kind), u"E");

  std::vector<const VEM_UC*> many(26, u"word");
  many.push_back(u"qap_mode=1");
  ASSERT_NE(accept(many), 0u);
  ASSERT_EQ(vector.size(), 27u);
  EXPECT_EQ(vector.back(), u"QAP_MODE=1");
}

TEST_F(Accept, SplitsACommandLine) {
  ASSERT_NE(ZopAcceptExtU(u" a\t\tb  \"c d\"e \"\" f\7g \"h i"), 0u);
  EXPECT_EQ(vector, (Texts{u"Dummy", u"a", u"b", u"c de", u"f\7g", u"h", u"i"}));

  std::u16string many;
  for (int piece = 0; piece < 100; ++piece) many += u"word ";
  ASSERT_NE(ZopAcceptExtU((many + u"-a \"my id\" -gh -xs").c_str()), 0u);
  EXPECT_EQ(place(), (Texts{u"my id", u"h", u"s"}));
}

TEST_F(Accept, RegistersFromADestination) {
  std::ofstream(folder.path / "vemzop.ini")
      << "DEST=ADDER\nTYPE=R\nPROGID=adder\nGWHOST=gate\nGWSERV=vemgw05s\n";
  platform::set_environment("ZOP_INI", folder.path.c_str());
  for (const VEM_UC* line : {u"-DADDER", u"-D ADDER -t"}) {
    registration = {};
    const ZOP_HANDLE handle = ZopAcceptExtU(line);
    ASSERT_NE(handle, 0u) << error_file();
    EXPECT_EQ(place(), (Texts{u"adder", u"gate", u"4805"}));
    EXPECT_EQ(block_of(handle).traced, TextView(line).ends_with(u"-t"));
  }
  EXPECT_EQ(accept({u"-DADDER", u"-Llib.so"}), 0u);  // it would serve in the clear
  EXPECT_EQ(accept({u"-DUNKNOWN"}), 0u);
}

TEST_F(Accept, SurvivesEachFailingAllocation) {
  zopio_register_driver(
      kTypeGateway,
      {.open = [](auto...) { return 1; }, .accept = [](auto...) { return 0; }, .buffer_size = 100});
  EXPECT_TRUE(survives_failing_allocations(
      [] {
        const ZOP_HANDLE handle = ZopAcceptExtU(u"gateway.example.org vemgw00 12345678");
        if (handle != 0) ZopCloseU(handle);
        return handle != 0;
      },
      true, {false}));
}

class AcceptWithFallback : public Accept {
 protected:
  AcceptWithFallback() {
    platform::set_environment("FZOP_FALLBACK_HOST", "spare");
    platform::set_environment("FZOP_FALLBACK_SYSNR", "07");
  }
};

TEST_F(AcceptWithFallback, AFastServerRegistersAtThatSystem) {
  ASSERT_NE(accept({u"server", u"-Fprofile"}), 0u);
  EXPECT_EQ(place(), (Texts{u"vemfallback", u"spare", u"3307"}));
  EXPECT_EQ(registration.qap_mode, 0u);
  ASSERT_NE(accept({u"server", u"-F", u"profile", u"-Llib", u"-Q3"}), 0u);
  EXPECT_EQ(place(), (Texts{u"vemfallback", u"spare", u"3307"}));
  EXPECT_EQ(registration.qap_mode * 10 + registration.qap_qop, 13u);
}

// ---- With a gateway -----------------------------------------------------------------------------

using AcceptAtAGateway = UnstartedLibraryTest;

TEST_F(AcceptAtAGateway, ARegistrationIsCountedAndCanBeEnded) {
  stand_in::Gateway gateway;
  const std::u16string port = text_from_utf8(std::to_string(gateway.port()));
  const ZOP_HANDLE server = ZopAcceptExtU((u"-a adder -g 127.0.0.1 -x " + port).c_str());
  ASSERT_NE(server, 0u) << error_file();
  EXPECT_EQ(ZopListenU(server), ZOP_RETRY);

  u32 total = 9, initial, waiting, running, cancelled = 9;
  ZOP_ERROR_INFO_EX error;
  EXPECT_EQ(ZopCheckRegisterServerU(u"adder", u"127.0.0.1", port.c_str(), &total, &initial,
                                    &waiting, &running, &error),
            ZOP_OK);
  EXPECT_EQ(total, 1u);
  EXPECT_EQ(
      ZopCancelRegisterServerU(u"adder", u"127.0.0.1", port.c_str(), &total, &cancelled, nullptr),
      ZOP_OK);
  EXPECT_EQ(cancelled, 1u);
  const ZOP_RC rc = ZopWaitForRequestU(server, 20);
  EXPECT_TRUE(rc == ZOP_CLOSED || rc == ZOP_FAILURE) << rc;
}

TEST_F(AcceptAtAGateway, AQuestionThatCannotBeAskedSaysWhy) {
  u32 total, cancelled;
  ZOP_ERROR_INFO_EX error;
  const auto group_of = [&](const VEM_UC* id, const VEM_UC* service) {
    EXPECT_EQ(ZopCancelRegisterServerU(id, u"127.0.0.1", service, &total, &cancelled, &error),
              ZOP_FAILURE);
    EXPECT_NE(error.message[0], 0);
    return static_cast<i32>(error.group);
  };
  EXPECT_EQ(group_of(u"adder", u"1"), ZOP_ERROR_COMMUNICATION);
  EXPECT_EQ(group_of(nullptr, u"1"), ZOP_ERROR_PROGRAM);
  EXPECT_EQ(group_of(u"adder", std::u16string(33, u's').c_str()), ZOP_ERROR_PROGRAM);
}

}  // namespace accept_connection_test
