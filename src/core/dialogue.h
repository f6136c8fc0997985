// dialogue.h
// The calls of a connection lie inside one another, this side's and its partner's in turn: whoever
// serves one may call back, and is served in its turn. The innermost call decides what a program
// may do. Anything else is refused before a byte is written or taken, so that the call goes on.
#pragma once

#include <utility>

#include "core/connection_table.h"

// A registered program ends the conversation with its reply, which may still be unread.
inline bool zop_has_ended(const ZopCntl& connection) {
  return connection.state.closed || (connection.state.broken && connection.io.unread == 0);
}

enum class Dialogue : u8 {
  kIdle,          // a client between its calls
  kAwaitsReply,   // has called, or called back
  kAwaitsCall,    // a server between the calls of its partner
  kJudges,        // the logon handler runs: the call's values are for its function
  kHasNewCall,    // has read the name of a call, and not its values
  kIsCalledBack,  // has not even asked for the name
  kHasInnerCall,  // the same amid a call that it serves
  kServes,        // has read them too, and not answered
  kServesSilent,  // the same for a caller that awaits no answer
  kReceives,      // a callback of the program runs amid a message that is being read
  kComposes,      // ... that is being written, or the program has begun a method call
  kEnded,         // everything is allowed, and fails as the transport says
};
constexpr u32 kDialogues = static_cast<u32>(Dialogue::kEnded) + 1;
Dialogue zop_dialogue(const ZopCntl& connection);

enum class Use : u8 {
  kAny,           // is always allowed
  kCall,          // begins a call
  kReceiveReply,  // waits for its reply
  kTakeCall,      // waits for a partner's call, or takes the one whose name has been put back
  kAnswer,        // writes an answer
};
constexpr u32 kUses = 5;

// ZOP_OK; or ZOP_FAILURE, with the reason as the thread's last error. Where only the partner's
// message can tell, it waits for that, and leaves it to be read. The connection may then be lost,
// and freed: ZOP_CLOSED or ZOP_FAILURE.
ZOP_RC zop_allow(ZopCntl& connection, Use use);

// Whether the innermost call is the partner's.
bool zop_serves(const ZopCntl& connection);

// Whether the program must answer that, or give it up, before it can take another.
bool zop_must_answer(const ZopCntl& connection);

// Whether something may arrive: a reply or a call. If not, to read would lose a call or wait for a
// partner that has nothing to say.
bool zop_awaits_input(const ZopCntl& connection);

// Whether the partner works on a call of this side, or has ended in one.
inline bool zop_awaits_reply(const ZopCntl& connection) {
  return connection.calls.awaited != 0 && zop_awaits_input(connection);
}

// Whether the name of a call waits for the next who asks.
inline bool zop_has_name(const ZopCntl& connection) {
  return connection.incoming.put_back && !connection.incoming.left;
}

// A server whose last call nobody has answered, after the function that served it has returned.
bool zop_owes_answer(const ZopCntl& connection);

// While it lives, whatever the program does is done in a callback amid a message. Null is ignored.
class AmidMessage {
 public:
  AmidMessage(ZopCntl* connection, bool OpenCalls::*part) : part_(part) {
    if (connection == nullptr) return;
    ref_ = ConnectionRef::of(*connection);
    before_ = std::exchange(connection->calls.*part, true);
    thread_before_ = connection->calls.thread;
    connection->calls.thread = ThrGetCurrentId();
  }
  ~AmidMessage() {
    if (ZopCntl* const connection = ref_.get()) {
      connection->calls.*part_ = before_;
      connection->calls.thread = thread_before_;
    }
  }
  AmidMessage(const AmidMessage&) = delete;
  AmidMessage& operator=(const AmidMessage&) = delete;

 private:
  ConnectionRef ref_ = {};
  bool OpenCalls::*const part_;
  bool before_ = false;
  ThrId thread_before_ = {};
};

// ---- What has happened --------------------------------------------------------------------------
void zop_note_call(ZopCntl& connection);         // its name has been read
void zop_note_values_read(ZopCntl& connection);  // or they are lost to a message of this side's
void zop_note_reply(ZOP_HANDLE handle);          // or an exception in its place
void zop_note_answer(ZOP_HANDLE handle);

// A server stays with a caller that has a transaction's id from it, until that is confirmed.
void zop_await_confirmation(ZOP_HANDLE handle, bool awaited);
