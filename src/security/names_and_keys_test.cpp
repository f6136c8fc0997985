// Names and keys, in 8 and in 16 bits.
#include "security/names_and_keys.h"

#include <gtest/gtest.h>

#include <vector>

#include "security/sessions.h"
#include "security/test_mechanisms.h"
#include "security/text16_calls.h"
#include "stand_in/kerberos_realm.h"

namespace names_and_keys_test {

using namespace std::literals;

// What the layer makes of a name, by way of its key; or the name of the error.
std::string canonical(const std::string& name) {
  const u8* key;
  u32 length;
  const char* text;
  i32 code = QapNameToAclKey(name.c_str(), &key, &length);
  if (code == QAP_OK) code = QapAclKeyToName(key, length, &text);
  return code == QAP_OK ? text : QapErrName(code);
}

class Names : public testing::Test {
 protected:
  Names() {
    EXPECT_EQ(start_security(QAP_PROGRAM_PLAIN), QAP_OK);
    EXPECT_EQ(QapSessionInit(&session), QAP_OK);
  }
  ~Names() override {
    QapSessionDone(&session);
    QapDone();
    EXPECT_EQ(mechanism->live_objects, 0);
  }

  std::string own_name() {
    const char* name;
    const i32 code = QapGetMyName(session, &name);
    return code == QAP_OK ? name : QapErrName(code);
  }

  const LoadedMechanism mechanism;
  QAP_HDL* session = nullptr;
};

TEST_F(Names, AreParsed) {
  const std::string longest = "p:" + std::string(253, 'a');
  const std::pair<std::string, std::string> cases[] = {
      {"p:alice", "p:alice"},
      {" ' p:alice\n'\t", "p:alice"},
      {"\"u:alice\"", "p:alice"},
      {"p:'alice'", "p:'alice'"},
      {"p/krb5:alice", "p:alice"},
      {"p/:a:b", "p:a:b"},
      {longest, longest},
      {longest + "a", "QAPERR_NAME_TOO_LONG"},
      {"p/secude:alice", "QAPERR_UNKNOWN_MECH"},
      {"p/krb:alice", "QAPERR_UNKNOWN_MECH"},
      {"\x04\x01"
       "alice",
       "QAPERR_UNKNOWN_MECH"},
      {"p/krb5:", "QAPERR_INVALID_NAME"},
      {"p/krb5", "QAPERR_BAD_MECH_PREFIX"},
      {"p/", "QAPERR_BAD_NT_PREFIX"},
      {"p", "QAPERR_BAD_NT_PREFIX"},
      {"''", "QAPERR_BAD_NT_PREFIX"},
      {"   ", "QAPERR_BAD_NT_PREFIX"},
      {"alice", "QAPERR_BAD_NT_PREFIX"},
      {"'p:alice\"", "QAPERR_BAD_NT_PREFIX"},
      {"q:x", "QAPERR_INVALID_NAMETYPE"},
      {"n:x", "QAPERR_INVALID_NAMETYPE"},
      {"c:x", "QAPERR_INVALID_NAMETYPE"},
      {"x:x", "QAPERR_INVALID_NAMETYPE"},
      {"p:", "QAPERR_GSSAPI"},
  };
  for (const auto& [name, expected] : cases) EXPECT_EQ(canonical(name), expected) << name;
}

TEST_F(Names, KeysAreChecked) {
  constexpr std::size_t kMechanismLength = 4, kNameLength = 17;
  const std::string good = acl_key("bob");
  const auto with = [&](std::size_t at, std::string_view bytes) {
    return std::string(good).replace(at, bytes.size(), bytes);
  };
  const std::pair<std::string, i32> cases[] = {
      {good, QAP_OK},
      {with(0, "\2\0"sv), QAPERR_UNKNOWN_MECH},
      {acl_key(""), QAPERR_GSSAPI},
      {acl_key(std::string(254, 'a')), QAPERR_NAME_TOO_LONG},
      {acl_key(std::string(1005, 'a')), QAPERR_NAME_TOO_LONG},
      {good + "y", QAPERR_INVALID_NAME},
      {with(2, "\4\2"), QAPERR_INVALID_NAME},
      {with(2, "\5\1"), QAPERR_INVALID_NAME},
      {with(kMechanismLength, "\0\x0C"sv), QAPERR_INVALID_NAME},
      {with(kMechanismLength, "\xFF\xFF"), QAPERR_INVALID_NAME},
      {with(kNameLength, "\0\0\0\4"sv), QAPERR_INVALID_NAME},
      {with(kNameLength, "\xFF\xFF\xFF\xFF"), QAPERR_INVALID_NAME},
  };
  for (const auto& [key, code] : cases) {
    char name[8] = "old";
    EXPECT_EQ(QapAclKeyToName_r(reinterpret_cast<const u8*>(key.data()), key.size(), name, 8),
              code);
    EXPECT_STREQ(name, code == QAP_OK ? "p:bob" : "");
  }
  for (std::size_t length = 0; length < good.size(); ++length) {
    const std::vector<u8> cut(good.begin(), good.begin() + length);  // exact, for the sanitizer
    char name[8];
    EXPECT_EQ(QapAclKeyToName_r(cut.data(), static_cast<u32>(length), name, 8),
              length == 0 ? QAPERR_FUNC_ARGS : QAPERR_INVALID_NAME);
  }
}

TEST_F(Names, CopiesNeedRoom) {
  char name[8];
  EXPECT_EQ(QapGetMyName_r(session, name, 7), QAPERR_BUFFER_TOO_SMALL);
  EXPECT_EQ(QapGetMyName_r(session, name, 0), QAPERR_FUNC_ARGS);
  EXPECT_EQ(QapGetMyName_r(session, name, 8), QAP_OK);
  EXPECT_STREQ(name, "p:alice");

  const std::string expected = acl_key("x");
  const auto size = static_cast<u32>(expected.size());
  std::string key(size + 2, '?');
  const auto bytes = reinterpret_cast<u8*>(key.data());
  u32 length;
  EXPECT_EQ(QapNameToAclKey_r("p:x", bytes, size - 1, &length), QAPERR_BUFFER_TOO_SMALL);
  EXPECT_EQ(QapNameToAclKey_r(nullptr, bytes, size, &length), QAPERR_FUNC_ARGS);
  EXPECT_EQ(QapNameToAclKey_r("", bytes, size, &length), QAPERR_FUNC_ARGS);
  EXPECT_EQ(QapNameToAclKey_r("p:x", bytes, size, &length), QAP_OK);
  EXPECT_EQ(QapNameToAclKey_r("p:x", bytes, size + 1, &length), QAP_OK);
  EXPECT_EQ(length, size);
  EXPECT_EQ(key, expected + "\0?"s);
}

TEST_F(Names, TheOwnOneIsSetClearedAndInherited) {
  ASSERT_EQ(QapSetMyName(session, "u:bob"), QAP_OK);
  EXPECT_EQ(own_name(), "p:bob");
  u8 key[40];
  u32 length;
  ASSERT_EQ(QapGetMyAclKey_r(session, key, sizeof key, &length), QAP_OK);
  ASSERT_EQ(QapSetMyAclKey(session, key, 0), QAP_OK);
  EXPECT_EQ(own_name(), "p:alice");  // of the default credentials

  QapSessionDone(&session);
  ASSERT_EQ(QapSetMyAclKey(nullptr, key, length), QAP_OK);
  ASSERT_EQ(QapSessionInit(&session), QAP_OK);
  ASSERT_EQ(QapSessionAcceptor(session, 0), QAP_OK);
  EXPECT_EQ(QapSetMyName(session, "p:late"), QAPERR_NOT_AVAIL);
  EXPECT_EQ(own_name(), "p:bob");
}

TEST_F(Names, AFailureOfTheLibraryLeavesTheOldOne) {
  ASSERT_EQ(QapSetMyName(session, "p:bob"), QAP_OK);
  for (const char* const call :
       {"import_name", "canonicalize_name", "export_name", "display_name"}) {
    mechanism->failing_call = call;
    EXPECT_EQ(QapSetMyName(session, "p:carol"), QAPERR_GSSAPI);
    EXPECT_EQ(session->error->gss_call, "gss_"s + call);
  }
  for (const gss_OID type : {gss_OID{}, &GSS_C_NT_EXPORT_NAME}) {
    mechanism->displayed_name_type = type;
    EXPECT_EQ(QapSetMyName(session, "p:carol"), QAPERR_STRANGE_GSSAPI);
  }
  EXPECT_EQ(own_name(), "p:bob");
}

TEST_F(Names, ThePartnerIsToldOnceItIsKnown) {
  const char* name;
  const u8* key;
  u32 length;
  EXPECT_EQ(QapGetPeerName(nullptr, &name), QAPERR_BAD_QAP_HDL);
  EXPECT_EQ(QapGetPeerName(session, nullptr), QAPERR_FUNC_ARGS);
  EXPECT_EQ(QapGetPeerName(session, &name), QAPERR_TRY_LATER);
  ASSERT_EQ(QapSessionAcceptor(session, 0), QAP_OK);
  EXPECT_EQ(QapGetPeerAclKey(session, &key, &length), QAPERR_TRY_LATER);
  session->state = QAP_STATE_ERROR;
  EXPECT_EQ(QapGetPeerName(session, &name), QAPERR_NOT_AVAIL);

  QapSessionDone(&session);
  QapSessionInit(&session);
  ASSERT_EQ(QapSessionInitiatorU(session, 1, 0, u"u:server"), QAP_OK);
  const VEM_UC* name16;
  ASSERT_EQ(QapGetPeerNameU(session, &name16), QAP_OK);
  EXPECT_EQ(name16, u"p:server"sv);
  ASSERT_EQ(QapGetPeerAclKey(session, &key, &length), QAP_OK);
  EXPECT_EQ(std::string(key, key + length), acl_key("server"));
}

TEST_F(Names, In16Bits) {
  ASSERT_EQ(QapSetMyNameU(session, u"p:j#rg"), QAP_OK);
  const VEM_UC *own, *converted;
  const u8* key;
  u32 length, lifetime;
  ASSERT_EQ(QapGetMyNameU(session, &own), QAP_OK);
  ASSERT_EQ(QapNameToAclKeyU(u"p:bob", &key, &length), QAP_OK);
  ASSERT_EQ(QapAclKeyToNameU(key, length, &converted), QAP_OK);
  EXPECT_EQ(own, u"p:j#rg"sv);
  EXPECT_EQ(converted, u"p:bob"sv);

  const std::u16string too_long = u"p:" + std::u16string(254, u'a');
  for (const auto& [name, code] :
       {std::pair(u"p:j\u00F6rg", QAPERR_INVALID_NAME), {too_long.c_str(), QAPERR_NAME_TOO_LONG}}) {
    EXPECT_EQ(QapSetMyNameU(session, name), code);
    EXPECT_EQ(QapNameToAclKeyU(name, &key, &length), code);
    EXPECT_EQ(QapSessionInitiatorU(session, 1, 0, name), code);
  }

  VEM_UC buffer[7];
  EXPECT_EQ(QapAclKeyToNameU_r(key, length, buffer, 5), QAPERR_BUFFER_TOO_SMALL);
  EXPECT_EQ(QapGetMyNameU_r(session, nullptr, 7), QAPERR_FUNC_ARGS);
  EXPECT_EQ(QapGetIdentityU(session, buffer, 6, QAP_INITIATE, 0, &lifetime), QAPERR_NAME_TOO_LONG);
  EXPECT_EQ(QapGetIdentityU(session, buffer, 7, QAP_INITIATE, 0, &lifetime), QAP_OK);
  EXPECT_EQ(buffer, u"p:j#rg"sv);
  EXPECT_EQ(QapGetAdapterNameU(nullptr, 0, buffer, 7), QAP_OK);
  EXPECT_EQ(buffer, u"Intern"sv);

  const void* library;
  ASSERT_EQ(QapGetParamU(QAP_PARAM_LIBRARY, &library, &length), QAP_OK);
  EXPECT_EQ(static_cast<const VEM_UC*>(library), u"libtest_mechanism.so"sv);
}

TEST(KerberosNames, AreMadeCanonical) {
  const stand_in::KerberosRealm realm;
  QapSetParamU(QAP_PARAM_LIBRARY, u"libgssapi_krb5.so.2", 0);
  ASSERT_EQ(start_security(QAP_PROGRAM_PLAIN), QAP_OK);
  const std::pair<std::string, std::string> cases[] = {
      {"p:alice", "p:alice@ZOP.TEST"},
      {"u:alice", "p:alice@ZOP.TEST"},
      {"p/krb5:alice@ELSEWHERE", "p:alice@ELSEWHERE"},
      {"s:host@localhost", "p:host/localhost@ZOP.TEST"},
      {"p:a@b@c", "QAPERR_GSSAPI"},
  };
  for (const auto& [name, expected] : cases) EXPECT_EQ(canonical(name), expected) << name;
  const char* own;
  ASSERT_EQ(QapGetMyName(nullptr, &own), QAP_OK);
  EXPECT_STREQ(own, "p:alice@ZOP.TEST");
  QapDone();
}

}  // namespace names_and_keys_test
