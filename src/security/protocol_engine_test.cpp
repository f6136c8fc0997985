// Frames, sessions, the handshake, data, attacks on all of it, and sessions as bytes.
#include <gtest/gtest.h>

#include <vector>

#include "platform/clocks.h"
#include "platform/process.h"
#include "security/session_export.h"
#include "security/test_mechanisms.h"
#include "security/test_sessions.h"
#include "security/text16_calls.h"
#include "stand_in/kerberos_realm.h"

namespace protocol_engine_test {

using namespace session_test;
using namespace std::literals;

std::string with(std::string bytes, std::size_t at, std::string_view others) {
  return bytes.replace(at, others.size(), others);
}

// ---- Frames ------------------------------------------------------------------------------------
TEST(Frames, HaveTheirLayoutOnTheWire) {
  QAP_HDL session;
  session.adapter_id = 2;
  session.qop = {.min = 1, .max = 3, .use = 2};
  QapFields fields;
  fields[0] = as_bytes("key");
  fields[7] = as_bytes("");
  QapBuf buffer;
  ASSERT_EQ(MakeFrame(&session, as_bytes("token"), as_bytes("data"), FR_INIT, 1, &fields, &buffer),
            0);
  EXPECT_EQ(as_text(bytes_of(buffer)),
            "QAPFRAME\2\5\0\x23\0\0\0\5\0\0\0\4\0\2\0\x5B"
            "\0\0\0\x81\0\3key\0\0tokendata"sv);
  EXPECT_EQ(buffer.capacity, 2008u);

  QapParsedFrame frame;
  ASSERT_EQ(UnFrame(&session, bytes_of(buffer), &frame), 0);
  EXPECT_EQ(frame.qop, session.qop);
  EXPECT_EQ(as_text(frame.fields[0]), "key");
  EXPECT_EQ(frame.fields[1].data(), nullptr);
  EXPECT_NE(frame.fields[7].data(), nullptr);
  EXPECT_EQ(as_text(frame.token), "token");
  EXPECT_EQ(as_text(frame.data), "data");

  EXPECT_EQ(MakeFrame(&session, {}, {}, FR_DATA_OPEN, 0, nullptr, &buffer), QAPERR_INTERNAL);
  EXPECT_EQ(QapPBufReserve(&buffer, INT32_MAX, true), QAPERR_NO_RESOURCE);
  EXPECT_EQ(buffer.used, 44u);
}

TEST(Frames, AreReadOnlyWhenEveryLengthHolds) {
  const std::string good = forged(FR_DATA_MIC, "mic", "data");
  const std::string padded = good + std::string(8, 0);
  const struct {
    const char* what;
    std::string bytes;
    bool is_valid;
  } cases[] = {
      {"followed by more", padded, true},
      {"unknown type", with(good, 8, "\x14"), true},
      {"old version with extensions", with(padded, 9, "\2\0\x1E"sv), true},
      {"header cut", good.substr(0, 23), false},
      {"data cut", good.substr(0, good.size() - 1), false},
      {"other tag", with(good, 7, "e"), false},
      {"header below its fixed part", with(good, 10, "\0\x17"sv), false},
      {"lengths that wrap", with(good, 12, "\xFF\xFF\xFF\xFF"), false},
      {"data beside wrapped data", with(good, 8, "\x09"), false},
      {"no signature", with(good, 12, "\0\0\0\0"sv), false},
      {"half a mask", with(padded, 10, "\0\x1A"sv), false},
      {"field without length", with(with(padded, 10, "\0\x1D"sv), 24, "\0\0\0\1\0"sv), false},
      {"field beyond its area", with(with(padded, 10, "\0\x1F"sv), 24, "\0\0\0\1\0\2"sv), false},
  };
  QAP_HDL session;
  QapParsedFrame frame;
  for (const auto& [what, bytes, is_valid] : cases) {
    EXPECT_EQ(UnFrame(&session, as_bytes(bytes), &frame), is_valid ? 0 : -12) << what;
  }
  const std::string minimum_above_use = forged(FR_INIT, "t", "", 0x57);
  ASSERT_EQ(UnFrame(&session, as_bytes(minimum_above_use), &frame), 0);
  EXPECT_FALSE(frame.names_qop());
  EXPECT_FALSE(QapDetectFrame("QAPFRAME", 8));
  EXPECT_TRUE(QapDetectFrame("QAPFRAME.", 9));
}

TEST(Frames, CarryPrintableTextsAlone) {
  EXPECT_STREQ(QapPStringToNetDup("a\tb\xE4xyz", 5).get(), "a?b?x");
  SecurityTrace trace(2);
  EXPECT_STREQ(QapPNetToStringDup("a\xE4z\tb", 9).get(), "a?z");
  const std::string lines = trace.written();
  EXPECT_TRUE(lines.ends_with("code 228 in \"network\" string:\n    \"a\u00E4z\"\n")) << lines;
}

// ---- Two sessions ------------------------------------------------------------------------------
struct Pair {
  explicit Pair(i32 qop = QAP_QOP_DEFAULT, u32 mutual = 1, const char* target = "p:server") {
    EXPECT_EQ(QapSetQOP(client, qop, QAP_QOP_MAX_DEFAULT, qop), 0);
    EXPECT_EQ(QapSetQOP(server, qop, QAP_QOP_MAX_DEFAULT, qop), 0);
    EXPECT_EQ(QapSessionInitiator(client, mutual, 0, target), 0);
    // Else it leaves the first renewal to the server.
    if (mutual == 0) client->peer_version = kQapFrameVersion;
    EXPECT_EQ(QapSetMyName(server, "p:server"), 0);
    EXPECT_EQ(QapSessionAcceptor(server, 0), 0);
  }
  std::string call() const { return carry(client, server); }
  std::string reply() const { return carry(server, client); }

  Session client, server;
};

class Engine : public testing::Test {
 protected:
  Engine() {
    EXPECT_EQ(start_security(QAP_PROGRAM_PLAIN), QAP_OK);
    objects_ = mechanism->live_objects;
  }
  ~Engine() override { EXPECT_EQ(mechanism->live_objects, objects_); }

  const LoadedMechanism mechanism;

 private:
  int objects_;
};

TEST_F(Engine, SetsLimitsOfProtectionWhollyOrNotAtAll) {
  const struct {
    QapQopLimits wanted;
    i32 offered;
    i32 code;
    QapQopLimits result = {2, 3, 2};
  } cases[] = {
      {{8, 9, 9}, 3, 0, {2, 3, 3}},         {{1, 9, 7}, 3, 0, {1, 3, 1}},
      {{1, 1, 3}, 3, 0, {1, 3, 3}},         {{3, 8, 1}, 3, 0, {3, 3, 3}},
      {{9, 7, 8}, 3, 0, {3, 3, 3}},         {{7, 7, 9}, 3, 0, {2, 2, 2}},
      {{3, 3, 8}, 2, 0, {2, 2, 2}},         {{1, 2, 3}, 2, QAPERR_QOP_UNAVAIL},
      {{8, 1, 8}, 3, QAPERR_FUNC_ARGS},     {{0, 9, 9}, 3, QAPERR_BAD_QOP_VALUE},
      {{1, 9, 4}, 3, QAPERR_BAD_QOP_VALUE},
  };
  for (const auto& [wanted, offered, code, result] : cases) {
    SCOPED_TRACE(wanted.min * 100 + wanted.max * 10 + wanted.use);
    const Session session;
    session->qop = {2, 3, 2};
    session->context_qop = offered;
    EXPECT_EQ(QapSetQOP(session, wanted.min, wanted.max, wanted.use), code);
    QapQopLimits now;
    QapGetQOP(session, &now.min, &now.max, &now.use, nullptr);
    EXPECT_EQ(now, result);
  }
}

TEST_F(Engine, AQualityThatIsAskedForIsTheLeastWhateverTheMostWasBefore) {
  const Session session;
  session->qop = {2, 2, 2};
  EXPECT_EQ(QapSetQOP(session, 3, QAP_QOP_MAX_DEFAULT, 3), 0);
  EXPECT_EQ(session->qop, (QapQopLimits{3, 3, 3}));
}

TEST_F(Engine, AnswersQuestionsAsFarAsTheHandshakeHasCome) {
  const Pair pair;
  char text[80];
  EXPECT_FALSE(QapQueryProtection(pair.client, QAP_QOP_PRIVACY));
  EXPECT_EQ(QapGetAdapterName(pair.server, 0, text, sizeof text), QAPERR_TRY_LATER);
  EXPECT_EQ(QapGetPeerAdapterName(pair.client, text, sizeof text), QAPERR_TRY_LATER);
  pair.call();
  EXPECT_TRUE(QapQueryProtection(pair.client, QAP_QOP_PRIVACY));
  EXPECT_EQ(QapGetPeerAdapterName(pair.client, text, sizeof text), 0);
  EXPECT_STREQ(text, "Internal QAP-Adapter (Rev 1.0) to Kerberos 5/GSS-API v2");
  EXPECT_EQ(QapGetAdapterName(pair.server, 0, text, 10), QAPERR_BUFFER_TOO_SMALL);
  EXPECT_STREQ(text, "Internal ");
  VEM_UC text16[4];
  EXPECT_EQ(QapGetPeerAdapterNameU(pair.server, text16, 4), 0);
  EXPECT_EQ(text16, u"Int"sv);

  u32 lifetime = 0;
  mechanism->credentials_lifetime = 500;
  EXPECT_EQ(QapGetIdentity(pair.client, text, 8, QAP_INITIATE, 1, &lifetime), 0);
  EXPECT_STREQ(text, "p:alice");
  EXPECT_EQ(lifetime, 500u);
  EXPECT_EQ(QapGetIdentity(pair.client, text, 7, QAP_INITIATE, 0, nullptr),
            QAPERR_BUFFER_TOO_SMALL);
}

TEST_F(Engine, ARefusedCallChangesNothing) {
  const Pair pair;
  pair.call();
  EXPECT_EQ(QapSessionAcceptFrom(pair.server, 0, "p:mallory"), QAPERR_SESSION_ACTIVE);
  EXPECT_STREQ(pair.server->peer_name.text, "p:alice");
  u8 done;
  const u8* bytes;
  u32 length;
  EXPECT_EQ(QapProcessOutput(pair.client, "x", -1, &done, &bytes, &length), QAPERR_FUNC_ARGS);
  EXPECT_EQ(QapProcessInput(pair.client, "x", -1, &bytes, &length, &bytes, &length),
            QAPERR_FUNC_ARGS);
  EXPECT_EQ(pair.reply(), "DATA_WRAP=hello");
}

TEST_F(Engine, ShakesHandsWhoeverSpeaksFirstAndHoweverManyTokensItTakes) {
  const struct {
    int legs;
    const char* client_first;
    const char* server_first;
  } cases[] = {
      {1, "INIT ACCEPT_ACK ", "INIT_REQ INIT "},
      {2, "INIT ACCEPT ", "INIT_REQ INIT ACCEPT INIT_ACK "},
      {3, "INIT ACCEPT INIT ACCEPT_ACK ", "INIT_REQ INIT ACCEPT INIT "},
      {4, "INIT ACCEPT INIT ACCEPT ", "INIT_REQ INIT ACCEPT INIT ACCEPT INIT_ACK "},
  };
  for (const auto& [legs, client_first, server_first] : cases) {
    mechanism->legs = legs;
    for (const bool client_begins : {true, false}) {
      const Pair pair(QAP_QOP_DEFAULT, legs > 1);
      // Once for the context, and once for its renewal.
      for (int round = 0; round < 2; ++round, mechanism->clock += 35500) {
        EXPECT_EQ(client_begins ? pair.call() : pair.reply(),
                  (client_begins ? client_first : server_first) + "DATA_WRAP=hello"s);
        EXPECT_EQ(client_begins ? pair.reply() : pair.call(), "DATA_WRAP=hello");
      }
    }
  }
}

TEST_F(Engine, TheTwoAgreeOnAQualityThatNeitherFindsTooLow) {
  const struct {
    i32 client, server;
    const char* frame;
  } cases[] = {{1, 1, "DATA_OPEN"}, {2, 2, "DATA_MIC"}, {1, 3, "DATA_WRAP"},
               {3, 1, "DATA_WRAP"}, {1, 8, "DATA_MIC"}, {8, 8, "DATA_WRAP"}};
  for (const auto& [client, server, frame] : cases) {
    const Pair pair;
    QapSetQOP(pair.client, client, 9, client);
    QapSetQOP(pair.server, server, 9, server);
    EXPECT_EQ(pair.call(), "INIT ACCEPT "s + frame + "=hello") << client << server;
    EXPECT_EQ(pair.reply(), frame + "=hello"s) << client << server;
  }
}

TEST_F(Engine, PartnersAreNamedInEveryForm) {
  for (const bool is_expected : {true, false}) {
    const std::string target = acl_key("gate"), partner = acl_key(is_expected ? "alice" : "bob");
    const Session first, by_key, second, by_name;
    ASSERT_EQ(QapSessionInitiatorAK(first, 1, 0, as_bytes(target).data(), target.size()), 0);
    ASSERT_EQ(QapSessionAcceptFromAK(by_key, 0, as_bytes(partner).data(), partner.size()), 0);
    ASSERT_EQ(QapSessionInitiator(second, 1, 0, "p:gate"), 0);
    ASSERT_EQ(QapSessionAcceptFromU(by_name, 0, is_expected ? u"u:alice" : u"u:bob"), 0);
    const char* story = is_expected ? "INIT ACCEPT DATA_WRAP=hello" : "INIT QAPERR_AUTH_MISMATCH";
    EXPECT_EQ(carry(first, by_key), story);
    EXPECT_EQ(carry(second, by_name), story);
    EXPECT_STREQ(by_key->own_name.text, "p:gate");  // it had none
  }
  const Session session;
  EXPECT_EQ(QapSessionInitiator(session, 2, 0, "p:gate"), QAPERR_FUNC_ARGS);
  EXPECT_EQ(QapSessionInitiator(session, 1, 0, ""), QAPERR_FUNC_ARGS);
  EXPECT_EQ(QapSessionAcceptFromAK(session, 0, nullptr, 8), QAPERR_FUNC_ARGS);
  EXPECT_EQ(session.output("no role").frame, "no role");
  EXPECT_EQ(session.input("no role").data, "no role");
}

TEST_F(Engine, AsksTheLibraryForAllProtectionAndTheConfiguredLifetime) {
  qap.context_lifetime = 5000;
  Pair(QAP_QOP_OPEN, 1).call();
  EXPECT_EQ(mechanism->requested_flags, 62u);
  EXPECT_EQ(mechanism->requested_lifetime, 5000u);
  Pair(QAP_QOP_OPEN, 0).call();
  EXPECT_EQ(mechanism->requested_flags, 60u);
}

TEST_F(Engine, AnswersFramesByRoleAndState) {
  enum Stage { kFresh, kInitSent, kEstablished };
  const std::string init = forged(FR_INIT, "t"), accept = forged(FR_ACCEPT, "t");
  const struct {
    QapRole addressee;
    Stage stage;
    std::string frame;
    std::string outcome;  // the code, the state, the answer
  } cases[] = {
      {QAP_ACCEPT, kFresh, forged(FR_DATA_WRAP, "t"), "0 DO_ACCEPT REJECTED"},
      {QAP_ACCEPT, kFresh, forged(FR_REJECTED), "-16 ERROR"},
      {QAP_ACCEPT, kFresh, forged(FR_INIT_ACK), "-16 DO_ACCEPT"},
      {QAP_ACCEPT, kEstablished, init, "-16 ESTABLISHED"},
      {QAP_ACCEPT, kEstablished, accept, "-16 ESTABLISHED"},
      {QAP_ACCEPT, kEstablished, forged(FR_INIT_REQ), "-16 ESTABLISHED"},
      {QAP_ACCEPT, kEstablished, forged(FR_ACCEPT_ACK), "-16 ESTABLISHED"},
      {QAP_ACCEPT, kEstablished, forged(FR_ACCEPT_FAILED), "-16 ESTABLISHED"},
      {QAP_ACCEPT, kEstablished, forged(FR_REVERSE_REQ, "", "d"), "-16 ESTABLISHED"},
      {QAP_ACCEPT, kEstablished, forged(FR_REJECTED), "0 ESTABLISHED"},
      {QAP_INITIATE, kFresh, accept, "-16 DO_INITIATE"},
      {QAP_INITIATE, kInitSent, forged(FR_INIT_REQ), "0 INITIATING"},
      {QAP_INITIATE, kInitSent, forged(FR_DATA_OPEN, "", "d"), "0 INITIATING REJECTED"},
      {QAP_INITIATE, kInitSent, forged(FR_ACCEPT, "t", "", kQapRefreshFlag), "-16 INITIATING"},
      {QAP_INITIATE, kInitSent, accept, "-4 ERROR"},
      {QAP_INITIATE, kEstablished, init, "-16 ESTABLISHED"},
      {QAP_INITIATE, kEstablished, forged(FR_INIT_REQ), "0 INITIATING INIT"},
  };
  for (const auto& c : cases) {
    const Pair pair;
    if (c.stage == kInitSent) pair.client.output("x");
    if (c.stage == kEstablished) pair.call();
    const Session& session = c.addressee == QAP_ACCEPT ? pair.server : pair.client;
    const Step step = session.input(c.frame);
    std::string outcome = std::to_string(step.code) + " " + state_name(session->state);
    if (!step.frame.empty()) outcome += " "s + QapPFrameTypeName(type_of(step.frame));
    EXPECT_EQ(outcome + step.data, c.outcome) << &c - cases;
  }
}

// Both bear the mark here, but only a true partner of that kind would go on after these frames.
TEST_F(Engine, AcknowledgesTheOldWayWhereThePartnersTextSaysSo) {
  std::strcpy(qap.adapter->text, "of qapxxiad.c");
  EXPECT_EQ(Pair().reply(), "INIT_REQ INIT ACCEPT stuck");
  mechanism->legs = 3;
  EXPECT_EQ(Pair().reply(), "INIT_REQ INIT ACCEPT INIT ACCEPT_ACK stuck");
}

TEST_F(Engine, TheFirstDataSetsTheLeastThatMayFollow) {
  const Pair pair;
  QapSetQOP(pair.client, 1, 3, 2);
  QapSetQOP(pair.server, 1, 3, 3);
  EXPECT_EQ(pair.call(), "INIT ACCEPT DATA_MIC=hello");
  for (const Session* session : {&pair.client, &pair.server}) {
    EXPECT_EQ((*session)->qop, (QapQopLimits{2, 3, 2}));
    EXPECT_EQ(session->input(forged(FR_DATA_OPEN, "", "plain")).code, QAPERR_INSECURE);
  }
}

TEST_F(Engine, KeepsDecryptedDataOnlyUntilTheNextData) {
  const Pair pair;
  pair.call();
  pair.server.input(forged(FR_DATA_OPEN, "", "plain"));
  EXPECT_EQ(pair.server->unwrapped.get().value, nullptr);
}

TEST_F(Engine, PausesBetweenTriesToRenewAndGivesUpAfterTheEnd) {
  for (const auto& [program_type, watermark] : {std::pair{0, 480}, {5, 595}}) {
    qap.program_type = program_type;
    mechanism->credentials_lifetime = GSS_C_INDEFINITE;
    const Pair pair;
    pair.call();
    mechanism->clock += 35500;
    mechanism->credentials_lifetime = 1100;  // would gain 600 seconds, and no more
    EXPECT_EQ(pair.call(), "DATA_WRAP=hello");
    EXPECT_EQ(pair.client->refresh_watermark, watermark);
    EXPECT_EQ(pair.reply(), "INIT_REQ REJECTED DATA_WRAP=hello");
    EXPECT_EQ(pair.server->refresh_watermark, 360);

    mechanism->clock += 500;
    mechanism->credentials_lifetime = 0;
    EXPECT_TRUE(pair.reply().starts_with("INIT_REQ REJECTED "));
    EXPECT_EQ(pair.server->refresh_watermark, -1);
    mechanism->failing_call = "wrap";
    mechanism->failure = {GSS_S_CONTEXT_EXPIRED};
    EXPECT_EQ(pair.reply(), "QAPERR_CONTEXT_EXPIRED");
  }
}

TEST_F(Engine, RefusesWhatIsNotAsAskedFor) {
  const Pair wrong_target(QAP_QOP_DEFAULT, 1, "p:other");
  EXPECT_EQ(wrong_target.call(), "INIT ERROR QAPERR_WRONG_TARGET");
  EXPECT_STREQ(wrong_target.client->error->argument, "answer from=\"p:server\"");
  EXPECT_STREQ(wrong_target.client->peer_name.text, "p:other");
  EXPECT_EQ(wrong_target.client.input(forged(FR_INIT_REQ)).code, QAPERR_WRONG_FRAME);
  EXPECT_EQ(wrong_target.call(), "QAPERR_DEAD");

  const Session client, only_bob;
  QapSessionInitiator(client, 1, 0, "p:server");
  QapSessionAcceptFrom(only_bob, 0, "p:bob");
  EXPECT_EQ(carry(client, only_bob), "INIT QAPERR_AUTH_MISMATCH");

  for (const u32 flag : {GSS_C_CONF_FLAG, GSS_C_INTEG_FLAG, GSS_C_MUTUAL_FLAG}) {
    mechanism->refused_flags = flag;
    EXPECT_TRUE(Pair().call().ends_with("QAPERR_MISSING_FEATURE")) << flag;
  }
  mechanism->refused_flags = 0;
  const Pair pair;
  pair.call();
  const std::string frame = pair.client.output("data").frame;
  mechanism->confidential = false;
  EXPECT_EQ(pair.server.input(frame).code, QAPERR_GSSAPI);
  EXPECT_EQ(pair.call(), "QAPERR_GSSAPI");
}

TEST_F(Engine, EveryFailureOfTheLibraryIsToldAndLeavesNothingBehind) {
  for (const char* function : {"init_sec_context", "accept_sec_context", "acquire_cred",
                               "context_time", "wrap", "unwrap", "get_mic", "verify_mic"}) {
    const Pair pair(std::string_view(function).ends_with("mic") ? 2 : 3);
    mechanism->failing_call = function;
    EXPECT_TRUE(pair.call().ends_with("QAPERR_GSSAPI")) << function;
  }
}

TEST_F(Engine, RenewsOnlyWhereThatGainsTimeAndOnlyWithTheSamePartner) {
  const Pair pair(QAP_QOP_DEFAULT, 0);
  pair.call();
  mechanism->clock += 35500;
  mechanism->credentials_lifetime = 500;
  EXPECT_EQ(pair.reply(), "INIT_REQ REJECTED DATA_WRAP=hello");
  EXPECT_EQ(pair.reply(), "DATA_WRAP=hello");
  EXPECT_EQ(pair.call(), "DATA_WRAP=hello");

  mechanism->clock += 450;
  mechanism->credentials_lifetime = GSS_C_INDEFINITE;
  mechanism->context_lifetime = 600;  // the watermark itself
  EXPECT_EQ(pair.call(), "INIT ACCEPT_ACK DATA_WRAP=hello");
  EXPECT_EQ(pair.reply(), "DATA_WRAP=hello");

  mechanism->clock += 400;
  mechanism->initiator = "mallory";
  EXPECT_EQ(pair.call(), "INIT QAPERR_REFRESH_WRONG_CRED");
  EXPECT_STREQ(pair.server->peer_name.text, "p:alice");
}

TEST_F(Engine, GoesOnWithTheOldContextWhenNoNewOneCanBeHad) {
  // The first credentials are those that are asked for their lifetime.
  for (const auto& [call, successes] :
       {std::pair{"init_sec_context", 0}, {"acquire_cred", 1}, {"import_name", 0}}) {
    SCOPED_TRACE(call);
    mechanism->clock = 0;
    const Pair pair;
    pair.call();
    const auto fail_next = [&, call = call, successes = successes] {
      mechanism->failing_call = call;
      mechanism->calls_before_failure = successes;
    };
    mechanism->clock += 35500;
    fail_next();
    EXPECT_EQ(pair.call(), "DATA_WRAP=hello");
    EXPECT_EQ(pair.call(), "DATA_WRAP=hello");  // without another try
    fail_next();
    EXPECT_EQ(pair.reply(), "INIT_REQ REJECTED DATA_WRAP=hello");
    u8 fix = 9;
    EXPECT_EQ(QapQueryFixProcess(pair.client, &fix), QAP_OK);
    EXPECT_EQ(fix, 0);

    mechanism->clock += 300;
    EXPECT_EQ(pair.call(), "INIT ACCEPT DATA_WRAP=hello");
    EXPECT_EQ(pair.reply(), "DATA_WRAP=hello");
  }
}

// Each question would hold up all sessions for half a minute.
TEST_F(Engine, ASilentKeyServerIsNotAskedAgainAtOnceByAnySession) {
  constexpr i64 kSecond = 1'000'000'000;
  static i64 now, pace;
  const auto true_clock =
      std::exchange(platform::services.monotonic_ns, [] { return now += pace; });
  const Pair first, second;
  first.call();
  second.call();
  mechanism->clock += 35500;
  mechanism->credentials_lifetime = 0;
  pace = 10 * kSecond;
  EXPECT_EQ(first.call(), "DATA_WRAP=hello");
  pace = 0;
  mechanism->credentials_lifetime = GSS_C_INDEFINITE;
  EXPECT_EQ(second.call(), "DATA_WRAP=hello");
  EXPECT_EQ(second.reply(), "INIT_REQ REJECTED DATA_WRAP=hello");

  mechanism->clock += 260;
  now += 260 * kSecond;
  for (const Pair* pair : {&first, &second}) {
    EXPECT_EQ(pair->call(), "INIT ACCEPT DATA_WRAP=hello");
  }
  platform::services.monotonic_ns = true_clock;
}

TEST_F(Engine, NobodyOnTheWayBringsARenewalAboutBeforeItsTime) {
  const auto refresh_of_another = [] {
    std::string init = Pair().client.output("x").frame;
    init[23] |= kQapRefreshFlag;
    return init;
  };
  const Pair pair;
  pair.call();
  EXPECT_EQ(pair.server.input(refresh_of_another()).code, QAPERR_WRONG_FRAME);
  pair.reply();
  EXPECT_EQ(pair.client.input(forged(FR_INIT_REQ)).code, QAPERR_WRONG_FRAME);
  EXPECT_EQ(type_of(pair.client.input(forged(FR_INIT_REQ, "", "", kQapRefreshFlag)).frame),
            FR_REJECTED);
  EXPECT_EQ(pair.call(), "DATA_WRAP=hello");
}

TEST_F(Engine, ASideWithAHigherWatermarkRenewsWhenItsNextMessageBegins) {
  const Pair pair;
  pair.call();
  pair.client->refresh_watermark = 21600;
  mechanism->clock += 20000;
  EXPECT_EQ(pair.call(), "DATA_WRAP=hello");
  pair.reply();
  EXPECT_EQ(pair.call(), "INIT ACCEPT DATA_WRAP=hello");
}

TEST_F(Engine, TakesAllFramesOfOneInput) {
  const Pair pair;
  pair.call();
  std::string frames;
  for (const char* data : {"one ", "two ", "three"}) frames += pair.client.output(data).frame;
  mechanism->clock += 35500;
  frames += pair.client.output("later").frame + forged(FR_REJECTED);
  frames += with(forged(FR_REJECTED), 8, "\x14");  // its answer must not replace the first
  const Step step = pair.server.input(frames);
  EXPECT_EQ(step.code, 0);
  EXPECT_EQ(step.data, "one two three");
  EXPECT_EQ(pair.client.input(step.frame).code, 0);
  EXPECT_EQ(pair.server.input(pair.client.output("x").frame + "rest").code, QAPERR_INVALID_FRAME);
}

TEST_F(Engine, APartnersFarewellIsNeverASuccess) {
  const auto error = [key = acl_key("mallory")](std::string_view code) {
    QapFields fields;
    fields[QAP_FIELD_KEY] = as_bytes(key);
    fields[QAP_FIELD_CODE] = as_bytes(code);
    return forged(FR_ERROR, "", "", 0, &fields);
  };
  const std::pair<std::string, i32> cases[] = {
      {forged(FR_SHUTDOWN), -30},     {forged(FR_SHUTDOWN_MSG, "", "bye"), -29},
      {forged(FR_ACCEPT_FAILED), -6}, {forged(FR_ERROR), -10},
      {error("\0\0"sv), -10},         {error("\0\x28"sv), -40}};
  for (const auto& [frame, code] : cases) {
    const Pair pair;
    pair.call();
    EXPECT_EQ(pair.client.input(frame).code, code);
    EXPECT_STREQ(pair.client->peer_name.text, "p:server");
    EXPECT_EQ(pair.call(), "QAPERR_DEAD");
  }
}

TEST_F(Engine, NoTraceShowsData) {
  SecurityTrace trace(5);
  for (const i32 qop : {1, 2, 3}) {
    const Pair pair(qop);
    carry(pair.client, pair.server, std::string(40, 'z'));
    const std::string frame = pair.client.output(std::string(40, 'z')).frame;
    pair.server.input(frame + frame);
    pair.server.input(std::string(40, 'z'));
    mechanism->failing_call = qop == 2 ? "get_mic" : qop == 3 ? "wrap" : nullptr;
    pair.client.output(std::string(40, 'z'));
  }
  const std::string text = trace.written();
  EXPECT_TRUE(text.find("QAPFRAME") != text.npos);
  EXPECT_TRUE(text.find("zzz") == text.npos) << text;
}

// ---- Sessions as bytes -------------------------------------------------------------------------
std::vector<u8> exported(Session* session, bool is_bound) {
  const u8* bytes = nullptr;
  u32 length = 0;
  u8 fix = 9;
  EXPECT_EQ(QapExportContext(&session->handle, &bytes, &length, &fix), 0);
  EXPECT_EQ(fix, is_bound);
  EXPECT_EQ(session->handle, nullptr);
  return {bytes, bytes + length};
}

i32 import_into(Session* session, const std::vector<u8>& bytes) {
  return QapImportContext(bytes.data(), static_cast<u32>(bytes.size()), &session->handle);
}

TEST_F(Engine, WhatIsBoundToTheProcessComesBackOnce) {
  Pair pair;
  const std::string init = pair.client.output("x").frame;
  u8 fix = 0;
  EXPECT_EQ(QapQueryFixProcess(pair.client, &fix), 0);
  EXPECT_EQ(fix, 1);
  const std::vector<u8> bytes = exported(&pair.client, true);
  ASSERT_EQ(import_into(&pair.client, bytes), 0);
  QAP_HDL* twin;
  EXPECT_EQ(QapImportContext(bytes.data(), static_cast<u32>(bytes.size()), &twin), QAPERR_INTERNAL);
  ASSERT_EQ(import_into(&pair.server, exported(&pair.server, false)), 0);
  EXPECT_EQ(pair.client.input(pair.server.input(init).frame).code, 0);
  EXPECT_EQ(pair.call(), "DATA_WRAP=hello");
}

TEST_F(Engine, AFailedExportLeavesTheSessionAndDamagedBytesMakeNoBrokenOne) {
  Pair pair;
  pair.call();
  std::vector<u8> buffer(kQapExportBufferSize);
  u32 length;
  u8 fix;
  EXPECT_EQ(QapExportContext_r(&pair.server.handle, buffer.data(), 27999, &length, &fix), -7);
  mechanism->failing_call = "export_sec_context";
  EXPECT_EQ(QapExportContext_r(&pair.server.handle, buffer.data(), 28000, &length, &fix), -4);
  EXPECT_EQ(pair.call(), "DATA_WRAP=hello");
  ASSERT_EQ(QapExportContext_r(&pair.server.handle, buffer.data(), 28000, &length, &fix), 0);

  EXPECT_EQ(QapImportContext(buffer.data(), length - 1, &pair.server.handle), QAPERR_INTERNAL);
  EXPECT_EQ(QapImportContext(buffer.data(), 20, &pair.server.handle), QAPERR_FUNC_ARGS);
  buffer.resize(length);
  for (u8& byte : buffer) {
    byte ^= 0xFF;
    if (import_into(&pair.server, buffer) == QAP_OK) {
      EXPECT_EQ(pair.server->state, QAP_STATE_ESTABLISHED);
      EXPECT_LT(pair.server->peer_name.key_length, kQapAclKeySize);
      QapSessionDone(&pair.server.handle);
    }
    byte ^= 0xFF;
  }
}

TEST_F(Engine, AnExportWithoutMemoryPutsTheContextBack) {
  Pair pair;
  pair.call();
  const auto try_export = [&] {
    const u8* bytes;
    u32 length;
    u8 fix;
    return QapExportContext(&pair.server.handle, &bytes, &length, &fix);
  };
  qap.max_token_overhead = INT32_MAX;  // no buffer can be that large
  EXPECT_EQ(try_export(), QAPERR_NO_RESOURCE);
  qap.max_token_overhead = 100;
  EXPECT_EQ(pair.call(), "DATA_WRAP=hello");

  qap.max_token_overhead = INT32_MAX;
  mechanism->failing_call = "import_sec_context";
  EXPECT_EQ(try_export(), QAPERR_GSSAPI);
  qap.max_token_overhead = 100;
  EXPECT_EQ(pair.reply(), "QAPERR_GSSAPI");
}

TEST(EngineWithOtherLibraries, ProtectsThroughOldNamesAndThroughAnAdapter) {
  for (const char* library : {stand_in::kVersion1Mechanism, stand_in::kAdapterMechanism}) {
    const LoadedMechanism mechanism(library);
    ASSERT_EQ(start_security(QAP_PROGRAM_PLAIN), QAP_OK);
    EXPECT_EQ(Pair(QAP_QOP_INTEGRITY).call(), "INIT ACCEPT DATA_MIC=hello") << library;
    EXPECT_EQ(Pair(QAP_QOP_PRIVACY).call(), "INIT ACCEPT DATA_WRAP=hello") << library;
  }
}

// ---- With real Kerberos ------------------------------------------------------------------------
class EngineWithKerberos : public testing::Test {
 protected:
  EngineWithKerberos() {
    platform::set_environment("QAP_CTX_LIFETIME", "700");  // so a new context gains time
    QapSetParam(QAP_PARAM_LIBRARY, stand_in::kKerberosLibrary, 0);
    EXPECT_EQ(start_security(), QAP_OK);
  }
  ~EngineWithKerberos() override { QapDone(); }

  const stand_in::KerberosRealm realm;
};

TEST_F(EngineWithKerberos, EitherSideRenewsAndASessionMoves) {
  Pair pair;
  EXPECT_EQ(pair.call(), "INIT ACCEPT DATA_WRAP=hello");
  pair.reply();
  pair.client->refresh_watermark = 2000;
  EXPECT_EQ(pair.call(), "INIT ACCEPT DATA_WRAP=hello");
  ASSERT_EQ(import_into(&pair.server, exported(&pair.server, false)), 0);
  EXPECT_EQ(pair.reply(), "DATA_WRAP=hello");
  EXPECT_STREQ(pair.server->peer_name.text, "p:alice@ZOP.TEST");
  pair.call();
  pair.server->refresh_watermark = 2000;
  EXPECT_EQ(pair.reply(), "INIT_REQ INIT ACCEPT INIT_ACK DATA_WRAP=hello");
}

TEST_F(EngineWithKerberos, NoFrameThatIsRepeatedLateReflectedOrInventedGivesData) {
  for (const i32 qop : {QAP_QOP_INTEGRITY, QAP_QOP_PRIVACY}) {
    const Pair pair(qop), strangers(qop);
    const auto is_refused = [&](const std::string& frame) {
      const Step step = pair.server.input(frame);
      return step.code == QAPERR_GSSAPI && step.data.empty();
    };
    pair.call();
    strangers.call();
    const std::string first = pair.client.output("first").frame;
    const std::string second = pair.client.output("second").frame;
    const std::string third = pair.client.output("third").frame;
    EXPECT_TRUE(is_refused(strangers.client.output("first").frame));
    EXPECT_TRUE(is_refused(pair.server.output("own").frame));
    EXPECT_EQ(pair.server.input(forged(FR_DATA_OPEN, "", "plain")).code, QAPERR_INSECURE);
    EXPECT_EQ(pair.server.input(first).data, "first");
    EXPECT_TRUE(is_refused(first));
    EXPECT_TRUE(is_refused(third));
    EXPECT_TRUE(is_refused(second));
  }
}

// Some bytes of a header mean nothing for data; no change may give other data than was sent.
TEST_F(EngineWithKerberos, NoChangedByteGivesOtherData) {
  for (const i32 qop : {QAP_QOP_INTEGRITY, QAP_QOP_PRIVACY}) {
    for (std::size_t at = 0;; ++at) {
      const Pair pair(qop);
      pair.call();
      std::string frame = pair.client.output("data").frame;
      if (at == frame.size()) break;
      frame[at] ^= 1;
      const Step step = pair.server.input(frame);
      const bool is_idle = at == 9 || (at >= 20 && at < kQapHeaderLength);
      EXPECT_EQ(step.code == QAP_OK, is_idle) << at;
      EXPECT_EQ(step.data, is_idle ? "data" : "") << at;
    }
  }
}

}  // namespace protocol_engine_test
