// The start with its settings, and the loading of the library.
#include "security/secure_layer_start.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <map>
#include <set>

#include "platform/failing_allocations.h"
#include "platform/process.h"
#include "platform/test_folder.h"
#include "security/names_and_keys.h"
#include "security/security_errors.h"
#include "security/security_settings.h"
#include "security/sessions.h"
#include "security/test_mechanisms.h"
#include "security/text16_calls.h"
#include "stand_in/kerberos_realm.h"
#include "trace/error_record.h"

namespace secure_layer_start_test {

using testing::HasSubstr;
using Variables = std::map<std::string, std::string>;

// Starts and stops with these variables; what it has read stays to be seen.
QapProcess started_with(i32 program_type, const Variables& variables) {
  for (const auto& [name, value] : variables) setenv(name.c_str(), value.c_str(), 1);
  EXPECT_EQ(start_security(program_type), QAP_OK);
  const QapProcess state = qap;
  QapDone();
  for (const auto& [name, value] : variables) unsetenv(name.c_str());
  return state;
}

std::string parameter(i32 type) {
  const void* value = "";
  EXPECT_EQ(QapGetParam(type, &value, nullptr), QAP_OK);
  return static_cast<const char*>(value);
}

std::u16string thread_error() { return ErrGetFld(ERR_FLD_ERROR); }

// From now on no library has these functions.
void hide_functions(std::set<std::string> names) {
  static const auto real = platform::services.library_function;
  static std::set<std::string> hidden;
  hidden = std::move(names);
  platform::services.library_function = [](void* library, const char* name) {
    return hidden.contains(name) ? nullptr : real(library, name);
  };
}

TEST(SecurityStart, KeepsLifetimesWithinTheirBounds) {
  const LoadedMechanism mechanism;
  const struct {
    const char *watermark, *lifetime;
    u32 expected_watermark, expected_lifetime;
  } cases[] = {
      {"", "", 600, GSS_C_INDEFINITE},
      {"100", "60", 600, 610},
      {"50000", "0", 21600, 0},
      {" +900s", "5000", 900, 5000},
      {"-7", "-5", 600, GSS_C_INDEFINITE},
      {"99999999999999999999", "soon", 21600, GSS_C_INDEFINITE},
  };
  for (const auto& c : cases) {
    const QapProcess state =
        started_with(0, {{"QAP_REF_WATERMARK", c.watermark}, {"QAP_CTX_LIFETIME", c.lifetime}});
    EXPECT_EQ(state.refresh_watermark, c.expected_watermark) << c.watermark;
    EXPECT_EQ(state.context_lifetime, c.expected_lifetime) << c.lifetime;
  }
}

TEST(SecurityStart, ReadsTheLimitsOfProtection) {
  const LoadedMechanism mechanism;
  const struct {
    i32 program_type;
    Variables variables;
    QapQopLimits expected;
  } cases[] = {
      {0, {}, {2, 3, 3}},
      {0, {{"QAP_QOP", "1"}}, {1, 3, 1}},
      {0, {{"QAP_QOP", "7"}}, {2, 3, 3}},
      {0, {{"qap_data_protection_max", "2"}}, {2, 3, 3}},
      {5, {{"qap_data_protection_max", "2"}}, {2, 2, 2}},
      {5, {{"qap_data_protection_max", "0"}}, {1, 1, 1}},
      {5, {{"qap_data_protection_use", "1"}}, {2, 3, 2}},
      {5, {{"qap_data_protection_use", "high"}}, {2, 3, 3}},
      {5, {{"qap_data_protection_max", "high"}}, {2, 3, 3}},
      {5, {{"QAP_QOP", "1"}, {"qap_data_protection_min", "9"}}, {3, 3, 3}},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(started_with(c.program_type, c.variables).qop, c.expected) << &c - cases;
  }
}

TEST(SecurityStart, TheAdapterLowersTheLimits) {
  const LoadedMechanism mechanism(stand_in::kAdapterMechanism);
  mechanism->privacy = false;
  platform::set_environment("qap_data_protection_min", "3");
  SecurityTrace trace(1);
  ASSERT_EQ(start_security(), QAP_OK);
  EXPECT_EQ(default_session()->qop, (QapQopLimits{2, 2, 2}));
  EXPECT_THAT(trace.written(),
              HasSubstr("QapIInit(): \"test\" limits qap/data_protection/min = 2 (Integrity)\n"));
}

TEST(SecurityStart, ChoosesTheLibraryByRank) {
  const auto chosen = [] {
    QapSetParam(QAP_PARAM_LIBRARY, nullptr, 0);
    return parameter(QAP_PARAM_LIBRARY);
  };
  EXPECT_EQ(chosen(), "qapgss64.dll");
  platform::set_environment("QAP_LIB", "of the variable");
  EXPECT_EQ(parameter(QAP_PARAM_LIBRARY), "qapgss64.dll");
  EXPECT_EQ(chosen(), "of the variable");
  platform::set_environment("qap_gssapi_lib", "of the profile");
  EXPECT_EQ(chosen(), "of the profile");

  const LoadedMechanism mechanism;
  ASSERT_EQ(start_security(), QAP_OK);
  EXPECT_EQ(QapSetParam(QAP_PARAM_LIBRARY, "late", 0), QAPERR_PARAM_DENIED);
  EXPECT_EQ(QapSetParam(QAP_PARAM_ADAPTER, "krb5", 0), QAPERR_UNKNOWN_PARAM);
  EXPECT_EQ(parameter(QAP_PARAM_LIBRARY), stand_in::kPlainMechanism);
}

TEST(SecurityStart, TakesItsIdentityFromAnIniFile) {
  const LoadedMechanism mechanism;
  const TestFolder folder;
  const std::string file = folder.path / "qap.ini";
  platform::set_environment("qap_identity_gw", "p:not asked");
  std::ofstream(file) << "[QAP]\nidentity/as = \"p:gate\"\ndata_protection/use = 2\n";
  SecurityTrace trace(1);
  EXPECT_EQ(start_security(7, file.c_str()), QAPERR_INIT);
  EXPECT_THAT(trace.written(), HasSubstr("Missing profile paramter \"qap/identity/gw\" [qapxxpar"));

  u8 available = false;
  ASSERT_EQ(QapInitU(1, (folder.path / "qap.ini").u16string().c_str(), &available, nullptr), 0);
  EXPECT_TRUE(available);
  EXPECT_STREQ(default_session()->own_name.text, "p:gate");
  const std::string lines = trace.written();
  EXPECT_THAT(lines, HasSubstr("missing qap/data_protection/max= , using 3 (Privacy Level)\n"));
  EXPECT_THAT(lines, HasSubstr("  found qap/data_protection/use=2, using 2 (Integrity Level)\n"));
  EXPECT_THAT(lines, HasSubstr("Accepting  Credentials available, lifetime=Indefinite\n"));
  EXPECT_THAT(lines, HasSubstr("Initiating Credentials available, lifetime=Indefinite\n"));
}

TEST(SecurityStart, CopiesTextsAndDoesWithoutADefault) {
  EXPECT_STREQ(QapStrDup("library", 3).get(), "lib");
  EXPECT_STREQ(QapStrDup("library", 0).get(), "library");
  EXPECT_STREQ(QapStrDup("lib", 100).get(), "lib");
  EXPECT_EQ(QapParameters(nullptr).QapIProfileParam("unknown", nullptr).text, "");
}

TEST(SecurityStart, OnlyTheFirstStartCounts) {
  const LoadedMechanism mechanism;
  const void* value;
  EXPECT_EQ(QapDone(), QAPERR_INIT_FIRST);
  EXPECT_EQ(start_security(9), QAPERR_FUNC_ARGS);
  EXPECT_EQ(QapInit(0, nullptr, nullptr, nullptr), QAPERR_FUNC_ARGS);
  EXPECT_EQ(QapGetParam(QAP_PARAM_ADAPTER, &value, nullptr), QAPERR_INIT_FIRST);

  EXPECT_EQ(start_security(3), QAPERR_NO_SEC);  // not enabled
  EXPECT_EQ(start_security(0), QAPERR_NO_SEC);
  EXPECT_EQ(QapGetParam(QAP_PARAM_ADAPTER, &value, nullptr), QAPERR_NO_SEC);
  ErrClear();
  EXPECT_FALSE(QapQueryProtection(nullptr, QAP_QOP_OPEN));
  EXPECT_TRUE(thread_error().starts_with(u"QAPERR_NO_SEC"));
  char adapter[80];
  EXPECT_EQ(QapGetAdapterName(nullptr, 0, adapter, sizeof adapter), QAP_OK);
  EXPECT_THAT(adapter, HasSubstr("Dummy"));
  EXPECT_EQ(QapDone(), QAP_OK);

  platform::set_environment("qap_enable", "1");
  platform::set_environment("qap_identity_as", "p:me");
  EXPECT_EQ(start_security(3), QAP_OK);
  EXPECT_EQ(start_security(-1), QAPERR_FUNC_ARGS);
  EXPECT_EQ(start_security(0), QAP_OK);
  EXPECT_EQ(qap.program_type, 3);
  EXPECT_EQ(QapDone(), QAP_OK);
  EXPECT_EQ(mechanism->live_objects, 0);
}

TEST(SecurityStart, SurvivesWithoutMemory) {
  const LoadedMechanism mechanism;
  const auto start_and_stop = [] {
    const i32 code = start_security(QAP_PROGRAM_PLAIN);
    EXPECT_EQ(QapDone(), code == QAP_OK ? QAP_OK : QAPERR_INIT_FIRST);
    return code;
  };
  QapErrSet(QAPERR_DEAD);  // loads the formatter, as the library's own start does
  EXPECT_TRUE(
      survives_failing_allocations(start_and_stop, QAP_OK, {QAPERR_NO_RESOURCE, QAPERR_INIT}));
}

TEST(SecurityStart, AClientWithoutATicketGetsInOnceItHasOne) {
  const stand_in::KerberosRealm realm;
  QapSetParam(QAP_PARAM_LIBRARY, stand_in::kKerberosLibrary, 0);
  realm.log_on("nobody");
  for (int attempt = 0; attempt < 40; ++attempt) {  // more than the loader has places
    ASSERT_EQ(start_security(), QAPERR_GSSAPI);
  }
  EXPECT_TRUE(thread_error().starts_with(u"GSS-API(maj): "));

  realm.log_on("bob");
  ASSERT_EQ(start_security(), QAP_OK);
  EXPECT_STREQ(default_session()->own_name.text, "p:bob@ZOP.TEST");
  EXPECT_EQ(parameter(QAP_PARAM_ADAPTER), "krb5");
  EXPECT_EQ(*qap.adapter->mechanism, stand_in::kKerberosOid);
  EXPECT_EQ(QapDone(), QAP_OK);
}

TEST(SecurityStart, SaysThatATicketHasExpired) {
  const LoadedMechanism mechanism;
  mechanism->failing_call = "inquire_cred";  // as Kerberos does, without telling whose it was
  mechanism->failure = {GSS_S_CREDENTIALS_EXPIRED, 0};
  EXPECT_EQ(start_security(), QAPERR_GSSAPI);
  EXPECT_TRUE(thread_error().starts_with(u"GSS-API(maj): major b0000: "));
}

TEST(SecurityStart, ObjectsOfAnEarlierStartAreForgotten) {
  const LoadedMechanism mechanism;
  ASSERT_EQ(start_security(), QAP_OK);
  auto session = std::make_unique<QAP_HDL>();
  const gss_buffer_desc text = {1, "a"};
  gss().import_name(&text, &GSS_C_NT_USER_NAME, session->gss_name.out());
  gss_name_t name = session->gss_name.get();
  QapDone();
  ASSERT_EQ(start_security(), QAP_OK);

  EXPECT_EQ(QapSetMyName(session.get(), "p:late"), QAPERR_NO_SEC);
  const int before = mechanism->live_objects;
  session.reset();
  EXPECT_EQ(mechanism->live_objects, before);
  gss().release_name(&name);
}

TEST(GssLibrary, SaysWhichOneIsMissing) {
  QapSetParam(QAP_PARAM_LIBRARY, "libnowhere.so", 0);
  EXPECT_EQ(start_security(), QAPERR_INIT);
  EXPECT_EQ(thread_error(), u"Unable to load the GSS-API DLL\n named \"libnowhere.so\"");
  EXPECT_EQ(ErrGetFld(ERR_FLD_SYSTEM_CALL), std::u16string(u"LoadLibrary"));
}

TEST(GssLibrary, NeedsItsFunctions) {
  platform::set_environment("qap_identity_as", "p:me");
  const struct {
    const char* library;
    const char* lacks;
    i32 program_type;
    const char* loaded_as;  // null: refused
  } cases[] = {
      {stand_in::kPlainMechanism, "", 1, "GSS-API v2 library"},
      {stand_in::kVersion1Mechanism, "", 1, "GSS-API v1 library"},
      {stand_in::kAdapterMechanism, "", 1, "QAP-Adapter"},
      {stand_in::kPlainMechanism, "gss_export_sec_context", 5, "GSS-API v2 library"},
      {stand_in::kPlainMechanism, "gss_export_sec_context", 1, nullptr},
      {stand_in::kPlainMechanism, "gss_wrap", 0, nullptr},
      {stand_in::kPlainMechanism, "gss_compare_name", 0, nullptr},
      {stand_in::kVersion1Mechanism, "gss_seal", 0, nullptr},
      {stand_in::kAdapterMechanism, "vemqap_init_adapter", 0, nullptr},
      {stand_in::kKerberosLibrary, "gss_wrap", 0, "GSS-API v1 library"},
  };
  SecurityTrace trace(1);
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    hide_functions({c.lacks});
    QapSetParam(QAP_PARAM_LIBRARY, c.library, 0);
    if (c.loaded_as != nullptr) {
      EXPECT_EQ(start_security(c.program_type), QAP_OK);
      EXPECT_THAT(trace.written(), HasSubstr(std::string("loaded as ") + c.loaded_as + ".\n"));
      QapDone();
    } else {
      EXPECT_EQ(start_security(c.program_type), QAPERR_INIT);
      EXPECT_TRUE(thread_error().starts_with(u"Missing GSS-API Function Pointers\nin DLL \"lib"));
      EXPECT_THAT(trace.written(), HasSubstr("Unresolved GSS-API call: gss_"));
    }
  }
}

TEST(GssLibrary, AFunctionThatIsMissingFails) {
  const LoadedMechanism mechanism;
  hide_functions({"gss_export_sec_context"});
  ASSERT_EQ(start_security(), QAP_OK);
  EXPECT_EQ(gss().export_sec_context(nullptr, nullptr).major, GSS_S_FAILURE);
}

TEST(GssLibrary, ChoosesTheBuiltInAdapterByMechanism) {
  const LoadedMechanism mechanism;
  constexpr auto kUnknown = encoded_oid("\x2B\x06\x01\x05\x05\x02");
  constexpr auto kEarlyKerberos = encoded_oid("\x2B\x05\x01\x05\x02");
  constexpr auto kSecude = encoded_oid("\x2B\x24\x03\x01\x25\x01");
  constexpr auto kNtlm = encoded_oid("\x2B\x06\x01\x04\x01\x82\x37\x02\x02\x0A");
  const struct {
    gss_OID_desc offered[2];  // the second wins
    std::string name;
    u32 id;
    i32 max_qop;
  } cases[] = {
      {{stand_in::kKerberosOid, kEarlyKerberos}, "krb5", 2, 3},
      {{kSecude, stand_in::kKerberosOid}, "krb5", 2, 3},
      {{kNtlm, kSecude}, "secude", 3, 3},
      {{kUnknown, kNtlm}, "vemntlm", 4, 1},
  };
  for (const auto& c : cases) {
    mechanism->mechanisms = {2, c.offered};
    ASSERT_EQ(start_security(0), QAP_OK);
    EXPECT_EQ(*qap.adapter->mechanism, c.offered[1]);
    EXPECT_EQ(parameter(QAP_PARAM_ADAPTER), c.name);
    EXPECT_EQ(default_session()->adapter_id, c.id);
    EXPECT_EQ(default_session()->qop.max, c.max_qop);
    QapDone();
  }
  mechanism->mechanisms = {1, &kUnknown};
  EXPECT_EQ(start_security(0), QAPERR_INIT);
  EXPECT_EQ(mechanism->live_objects, 0);
}

TEST(GssLibrary, AnAdapterDescribesItself) {
  const LoadedMechanism mechanism(stand_in::kAdapterMechanism);
  for (const char* const call : {"init_adapter", "indicate_mechs"}) {
    mechanism->failing_call = call;
    EXPECT_EQ(start_security(0), QAPERR_INIT) << call;
  }
  mechanism->mechanisms.count = 0;
  EXPECT_EQ(start_security(0), QAPERR_INIT);
  mechanism->mechanisms.count = 1;

  mechanism->adapter_id = 0;
  EXPECT_EQ(start_security(0), QAPERR_NO_SEC);
  EXPECT_EQ(QapDone(), QAP_OK);

  const std::string text(200, 'x');
  mechanism->adapter_id = 300;
  mechanism->short_name = "0123456789";
  mechanism->adapter_text = text.c_str();
  ASSERT_EQ(start_security(0), QAP_OK);
  const void* name;
  u32 id;
  ASSERT_EQ(QapGetParam(QAP_PARAM_ADAPTER, &name, &id), QAP_OK);
  EXPECT_STREQ(static_cast<const char*>(name), "0123456");
  EXPECT_EQ(id, 300u);
  EXPECT_EQ(qap.adapter->text, text.substr(0, 159));
  QapDone();
  EXPECT_EQ(mechanism->live_objects, 0);
}

}  // namespace secure_layer_start_test
