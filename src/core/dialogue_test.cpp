#include "core/dialogue.h"

#include "core/last_error.h"
#include "core/test_containers.h"
#include "core/test_transport.h"

namespace dialogue_test {

class DialogueTest : public ConnectionTest {
 protected:
  ScriptedTransport transport;
};

struct State {
  Dialogue dialogue;
  VEM_UC role;
  OpenCalls calls;
  const char*
      allowed;  // C to call, R to receive the reply, T to take a call, A to answer, L listen
  IncomingCall incoming = {};
};

std::string allowed_uses(const ZopCntl& connection) {
  constexpr std::pair<Use, char> kLetters[] = {
      {Use::kCall, 'C'}, {Use::kReceiveReply, 'R'}, {Use::kTakeCall, 'T'}, {Use::kAnswer, 'A'}};
  std::string letters;
  for (const auto& [use, letter] : kLetters) {
    if (zop_allow(connection, use) == ZOP_OK) letters += letter;
  }
  return letters + (zop_awaits_input(connection) ? "L" : "");
}

TEST_F(DialogueTest, TheInnermostCallDecidesWhatAProgramMayDo) {
  using enum Dialogue;
  const State states[] = {
      {kIdle, kRoleClient, {}, "C"},
      {kAwaitsReply, kRoleClient, {.awaited = 1}, "RTL"},
      {kServes, kRoleClient, {.awaited = 1, .owed = 1, .functions = 1}, "CA"},
      {kAwaitsReply, kRoleClient, {.awaited = 2, .owed = 1, .functions = 1}, "RTL"},
      {kHasNewCall, kRoleClient, {.awaited = 1, .owed = 1}, "A", {.unread = true}},
      {kHasNewCall,
       kRoleClient,
       {.awaited = 1, .owed = 1},
       "TA",
       {.put_back = true, .unread = true}},
      {kReceives, kRoleClient, {.awaited = 1, .receiving = true}, ""},
      {kComposes, kRoleClient, {.awaited = 1, .composing = true}, ""},

      {kAwaitsCall, kRoleServer, {}, "TL"},
      {kAwaitsCall, kRoleServer, {.awaits_confirmation = true}, "TL"},
      {kHasNewCall, kRoleServer, {.owed = 1, .functions = 1}, "A", {.unread = true}},
      {kServes, kRoleServer, {.owed = 1, .functions = 1}, "CA"},
      {kServes, kRoleServer, {.owed = 1}, "CTA"},  // the next call ends this one
      {kServesSilent, kRoleServer, {.owed = 1, .functions = 1}, "A", {.silent = true}},
      {kAwaitsReply, kRoleServer, {.awaited = 1, .owed = 1, .functions = 1}, "RTL"},
      {kServes, kRoleServer, {.awaited = 1, .owed = 2, .functions = 2}, "CA"},
  };
  ZopCntl& connection = block_of(transport.open());
  for (const State& state : states) {
    SCOPED_TRACE(&state - states);
    connection.role = state.role;
    connection.calls = state.calls;
    connection.incoming = state.incoming;
    EXPECT_EQ(zop_dialogue(connection), state.dialogue);
    EXPECT_EQ(allowed_uses(connection), state.allowed);
  }
  connection.state.broken = true;
  EXPECT_EQ(allowed_uses(connection), "CRTAL") << "the transport says why";
  connection.role = kRoleClient;
  connection.calls = {.awaited = 1};
  connection.io.unread = 1;
  EXPECT_EQ(allowed_uses(connection), "RTL") << "the last reply is there";
  connection.io.unread = 0;
}

TEST_F(DialogueTest, ACallBackWaitsForValuesThatAreStillToBeRead) {
  const Bytes harmless = container(kIdParametersBegin) + container(kIdUuid, Bytes(16));
  const std::pair<Bytes, ZOP_RC> cases[] = {
      {harmless + container(kIdEnd), ZOP_OK},
      {harmless + container(kIdParameterName, bytes_of(u"A")) + container(kIdEnd), ZOP_FAILURE},
      {container(kIdTableName, bytes_of(u"T")) + container(kIdEnd), ZOP_FAILURE},
      {container(kIdXmlDocument) + container(kIdEnd), ZOP_FAILURE},
      {harmless, ZOP_FAILURE},  // nobody knows what the next piece brings
      {Bytes(harmless.begin(), harmless.end() - 5), ZOP_FAILURE},
  };
  ZopCntl& connection = block_of(transport.open());
  connection.role = kRoleServer;
  connection.calls.owed = 1;
  connection.incoming.unread = true;
  const IoBuffer io = connection.io;
  for (const auto& [rest, answer] : cases) {
    SCOPED_TRACE(&rest - &cases[0].first);
    connection.io.cursor = const_cast<u8*>(reinterpret_cast<const u8*>(rest.data()));
    connection.io.unread = static_cast<u32>(rest.size());
    EXPECT_EQ(zop_allow(connection, Use::kCall), answer);
  }
  connection.io = io;
  ZOP_ERROR_INFO_EX error;
  zop_get_error_info_ex(&error, kReadLastError);
  EXPECT_TRUE(TextView(error.message).starts_with(u"The values of the call")) ;
}

}  // namespace dialogue_test
