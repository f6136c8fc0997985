#include "core/dialogue.h"

#include "core/last_error.h"
#include "core/test_containers.h"
#include "core/test_transport.h"

namespace dialogue_test {

class DialogueTest : public ConnectionTest {
 protected:
  static void has_arrived(ZopCntl& connection, const Bytes& bytes) {
    IoBuffer& io = connection.io;
    connection.state.reading = true;
    io.cursor = io.start + io.size - bytes.size();
    std::ranges::copy(bytes, io.cursor);
    io.unread = static_cast<u32>(bytes.size());
  }
  static std::u16string reason() {
    ZOP_ERROR_INFO_EX error;
    zop_get_error_info_ex(&error, kReadLastError);
    return error.message;
  }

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

std::string allowed_uses(ZopCntl& connection) {
  constexpr std::pair<Use, char> kLetters[] = {
      {Use::kCall, 'C'}, {Use::kReceiveReply, 'R'}, {Use::kTakeCall, 'T'}, {Use::kAnswer, 'A'}};
  const HeldTurn turn(connection.handle);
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
      {kHasNewCall, kRoleClient, {.awaited = 1, .owed = 1}, "CA", {.unread = true}},
      {kIsCalledBack,
       kRoleClient,
       {.awaited = 1, .owed = 1},
       "TA",
       {.put_back = true, .unread = true}},
      {kReceives, kRoleClient, {.awaited = 1, .receiving = true}, ""},
      {kComposes, kRoleClient, {.awaited = 1, .composing = true}, ""},

      {kAwaitsCall, kRoleServer, {}, "TL"},
      {kAwaitsCall, kRoleServer, {.awaits_confirmation = true}, "TL"},
      {kHasNewCall, kRoleServer, {.owed = 1, .functions = 1}, "CA", {.unread = true}},
      {kJudges, kRoleServer, {.owed = 1, .functions = 1, .judging = true}, "A", {.unread = true}},
      {kServes, kRoleServer, {.owed = 1, .functions = 1}, "CA"},
      {kServes, kRoleServer, {.owed = 1}, "CTA"},  // the next call ends this one
      {kServesSilent, kRoleServer, {.owed = 1, .functions = 1}, "A", {.silent = true}},
      {kAwaitsReply, kRoleServer, {.awaited = 1, .owed = 1, .functions = 1}, "RTL"},
      {kServes, kRoleServer, {.awaited = 1, .owed = 2, .functions = 2}, "CA"},
      {kHasInnerCall,
       kRoleServer,
       {.awaited = 1, .owed = 2, .functions = 1, .served = 1},
       "T",
       {.put_back = true, .unread = true}},
      {kHasNewCall,  // of the function for any name
       kRoleServer,
       {.awaited = 1, .owed = 2, .functions = 2, .served = 2},
       "CTA",
       {.put_back = true, .unread = true}},
  };
  ZopCntl& connection = block_of(transport.open());
  has_arrived(connection, container(kIdCall) + container(kIdParameterName));
  for (const State& state : states) {
    SCOPED_TRACE(&state - states);
    connection.role = state.role;
    connection.calls = state.calls;
    connection.incoming = state.incoming;
    EXPECT_EQ(zop_dialogue(connection), state.dialogue);
    EXPECT_EQ(allowed_uses(connection), state.allowed);
  }
  connection.state.broken = true;
  connection.role = kRoleClient;
  connection.calls = {.awaited = 1};
  EXPECT_EQ(allowed_uses(connection), "RTL") << "the last reply is there";
  connection.io.unread = 0;
  connection.role = kRoleServer;
  EXPECT_EQ(allowed_uses(connection), "CRTAL") << "the transport says why";
}

// What a partner sends, in two pieces, and what this side may do before it has read any of that.
struct Message {
  Bytes first, next;
  ZOP_RC answer;
};

TEST_F(DialogueTest, TheMessageTellsWhatTheCallsDoNot) {
  const Bytes harmless = container(kIdParametersBegin) + container(kIdUuid, Bytes(16)) +
                         container(kIdRequestedParameter, bytes_of(u"A"));
  const Bytes call = harmless + container(kIdCall);
  const Bytes large = container(kIdClientId, Bytes(20'000));
  const Message messages[] = {
      {{}, call, ZOP_OK},
      {harmless, container(kIdCall), ZOP_OK},
      {Bytes(call.begin(), call.end() - 9), Bytes(call.end() - 9, call.end()), ZOP_OK},
      {Bytes(large.begin(), large.begin() + 100), {}, ZOP_OK},
      {{}, harmless + container(kIdReply), ZOP_FAILURE},
      {container(kIdErrorName), {}, ZOP_FAILURE},
  };
  for (const Message& message : messages) {
    SCOPED_TRACE(&message - messages);
    const auto& [first, next, answer] = message;
    ZopCntl& connection = block_of(transport.open());
    connection.calls.awaited = 1;
    has_arrived(connection, first);
    if (!next.empty()) transport.serve(next);
    {
      const HeldTurn turn(connection.handle);
      EXPECT_EQ(zop_allow(connection, Use::kTakeCall), answer);
    }
    if (answer == ZOP_FAILURE) {
      EXPECT_EQ(reason(), u"The reply to an earlier call is here, and must be received");
    }
    EXPECT_EQ(Bytes(connection.io.cursor, connection.io.cursor + connection.io.unread),
              first + next);
  }
  ZopCntl& lost = block_of(transport.open());
  lost.calls.awaited = 1;
  const HeldTurn turn(lost.handle);
  EXPECT_EQ(zop_allow(lost, Use::kTakeCall), ZOP_CLOSED);
}

}  // namespace dialogue_test
