// Who a server takes its caller for ("Who is who" in core/control_block.h), by what the program's
// functions and its logon handler are told.
#include "api/test_library.h"
#include "api/unit_records.h"
#include "call/owned_table.h"
#include "core/container_ids.h"
#include "core/test_containers.h"
#include "zop/zop.h"

namespace caller_identity_test {

Bytes text(u16 id, TextView content) { return container(id, bytes_of(content)); }
Bytes call(const Bytes& head = {}) {
  return container(kIdCall) + head + text(kIdFunctionName, u"Z_LOOK") + container(kIdEnd);
}
Bytes sign_on(TextView client, TextView user) {
  return text(kIdUser, user) + text(kIdClient, client);
}

class CallerIdentity : public LibraryTest {
 protected:
  CallerIdentity() {
    ZopInstallFunctionU(u"Z_LOOK", look, nullptr);
    judgements.clear();
  }

  ZOP_HANDLE judged(ZOP_HANDLE handle) {
    ZopInstallExternalLogonHandlerU(handle, [](ZOP_HANDLE, const ZOP_AUTHORITY* call, VEM_UC*) {
      judgements.push_back(call->client + (u"/" + std::u16string(call->user)));
      return 0;
    });
    return handle;
  }
  static ZOP_RC look(ZOP_HANDLE handle) {
    EXPECT_EQ(ZopGetAttributesU(handle, &seen), ZOP_OK);
    ZopGetDataU(handle, nullptr, nullptr);
    return ZopSendDataU(handle, nullptr, nullptr);
  }
  static std::u16string caller() {
    return std::u16string(without_trailing_blanks(text_of(seen.client))) + u"/" +
           std::u16string(without_trailing_blanks(text_of(seen.user)));
  }

  static inline ZOP_ATTRIBUTES seen;
  static inline std::vector<std::u16string> judgements;
  ScriptedTransport transport;
};

TEST_F(CallerIdentity, HoldsFromCallToCallUntilSomebodySignsOn) {
  const Bytes for_bob = text(kIdCallingUser, u"BOB") + text(kIdCallingClient, u"200");
  const Bytes for_carol = text(kIdCallerUser, u"CAROL") + text(kIdCallerClient, u"300");
  const struct {
    Bytes head;
    std::u16string signed_on, caller;
    TextView ticket = {};  // which a server with a logon handler gets
  } calls[] = {
      {for_bob + sign_on(u"100", u"ANN"), u"100/ANN", u"200/BOB"},
      {{}, u"100/ANN", u"200/BOB"},
      {for_carol, u"100/ANN", u"300/CAROL"},
      {text(kIdCallingUser, u"DAN"), u"100/ANN", u"/DAN"},
      {text(kIdUser, u"EVE"), u"/EVE", u"/EVE"},
      {{}, u"/EVE", u"/EVE"},
      {for_carol + sign_on(u"400", u"FAY"), u"400/FAY", u"300/CAROL"},
      {text(kIdLogonTicket, u"ticket") + text(kIdClient, u"500"), u"500/", u"500/", u"ticket"},
      {{}, u"500/", u"500/", u"ticket"},
      {text(kIdCertificate, u"certificate"), u"/", u"/"},
  };
  for (const bool has_handler : {false, true}) {
    const ZOP_HANDLE server = transport.accept();
    if (has_handler) judged(server);
    for (const auto& with : calls) {
      transport.serve(call(with.head));
      ASSERT_EQ(ZopDispatchU(server), ZOP_OK);
      EXPECT_EQ(caller(), with.caller);
      if (has_handler) {
        EXPECT_EQ(judgements.back(), with.signed_on);
      }
      EXPECT_EQ(text_or_empty(block_of(server).logon.ticket.data),
                has_handler ? with.ticket : TextView());
    }
    ZopCloseU(server);
  }
}

TEST_F(CallerIdentity, OfAUnitIsThatOfTheConnectionWhateverItsCallsSay) {
  const ZOP_HANDLE server = judged(transport.accept());
  const Bytes forged = call(text(kIdSystemKind, u"3") + text(kIdCallingUser, u"ADMIN") +
                            text(kIdProgramName, u"trusted") + sign_on(u"000", u"ADMIN"));
  const OwnedTable unit(ItCreateU(u"UNIT", kPlaybackChunk, 0, 0));
  std::ranges::copy(forged, static_cast<u8*>(ItAppLineU(unit.get())));
  const OwnedTable state(ItCreateU(u"STATE", sizeof(UnitStateLine), 0, 0));
  const auto play = [&](TextView user) {
    ItFreeU(state.get());
    UnitStateLine line = UnitStateLine::blank();
    set_padded(line.user, user);
    std::memcpy(ItAppLineU(state.get()), &line, sizeof line);
    judgements.clear();
    return ZopPlaybackU(unit.get(), 0, server, ZOP_PLAYBACK_WITH_STATE, state.get(), nullptr,
                        nullptr, 0);
  };

  transport.serve(call(text(kIdSystemKind, u"E") + text(kIdProgramName, u"orders") +
                       sign_on(u"000", u"QALPOM")));
  transport.serve(call());
  ASSERT_EQ(ZopDispatchU(server), ZOP_OK);
  ASSERT_EQ(ZopDispatchU(server), ZOP_OK);
  const ZOP_ATTRIBUTES direct = seen;
  ASSERT_EQ(play(u""), ZOP_OK);
  EXPECT_EQ(judgements, std::vector<std::u16string>{u"000/QALPOM"});
  EXPECT_EQ(TextView(seen.partner_type, 1), u"E");
  EXPECT_EQ(text_of(seen.program_name).substr(0, 6), u"orders");
  EXPECT_EQ(text_of(seen.conversation_id), u"12345678");
  EXPECT_EQ(std::memcmp(&seen, &direct, sizeof seen), 0);

  set_text(block_of(server).partner.kind, u"3");
  ASSERT_EQ(play(u"MALLORY"), ZOP_OK);
  EXPECT_EQ(judgements, (std::vector<std::u16string>{u"000/QALPOM", u"000/MALLORY"}));
  EXPECT_EQ(caller(), u"000/MALLORY");
}

TEST_F(CallerIdentity, OfAClientIsItsOwnAlsoWhenItsServerCallsBack) {
  const ZOP_HANDLE client = judged(transport.open());
  LogonData& logon = block_of(client).logon;
  set_text(logon.client, u"100");
  set_text(logon.user, u"ANN");
  transport.serve(call(sign_on(u"000", u"ADMIN")));
  transport.serve(container(kIdReply) + container(kIdEnd));
  VEM_UC* exception;
  ASSERT_EQ(ZopCallReceiveU(client, u"Z_ANY", nullptr, nullptr, nullptr, &exception), ZOP_OK);
  EXPECT_EQ(judgements, std::vector<std::u16string>{u"/"});
  EXPECT_EQ(caller(), u"100/ANN");
  EXPECT_EQ(text_of(logon.user), u"ANN");
}

}  // namespace caller_identity_test
