#include "core/transport_wait.h"

#include <algorithm>

#include "core/dialogue.h"
#include "core/thread_block.h"

namespace {

constexpr i32 kLeastPatienceMs = 100;

}  // namespace

TransportWait::TransportWait(Direction direction, const WaitKind* kind, i32 argument) {
  ZopThreadGlobals* const thread = thread_block::current;
  ZopCntl* const connection = thread != nullptr ? thread->current.get() : nullptr;
  if (connection == nullptr || !connection->turn.is_mine()) return;
  Turn& turn = connection->turn;
  const bool ends = turn.is_for_ending();
  if (ends) patience_ms_ = thread->patience_ms != 0 ? thread->patience_ms : kPatienceMs;
  if (turn.is_awaiting_input() && !turn.is_awaiting_input_here()) return;  // one at a time

  Wait wait = {kind, argument};
  OpenCalls& calls = connection->calls;
  wait.serves = zop_serves(*connection);
  if (direction == kReads && !wait.serves) calls.answer_leaves = false;
  wait.answers = wait.serves ? connection->state.writing : calls.answer_leaves;
  wait.is_for_caller = !wait.answers && !connection->io.within_message &&
                       zop_dialogue(*connection) == Dialogue::kAwaitsCall;
  is_limited_ = ends && !calls.answer_leaves;
  connection_ = connection;
  ++thread->transport_waits;
  outer_ = turn.begin_wait(wait);
  // Asked now: who closes all either has marked the connection, or sees this wait. He pauses, and
  // then comes back to end it.
  if (!ends && wait.is_for_caller && connection->state.unwanted) patience_ms_ = 2 * kLastCallerMs;
}

TransportWait::~TransportWait() {
  ZopThreadGlobals* const thread = thread_block::current;
  if (connection_ != nullptr) {
    connection_->turn.end_wait(outer_);
    --thread->transport_waits;
  }
  if (!is_patient() && thread->patience_ms != 0) {
    thread->patience_ms = std::max(patience_ms_ - silence_.ms(), kLeastPatienceMs);
  }
}

bool TransportWait::has_lost_patience(i64 mark) {
  const bool has_time = connection_ == nullptr || connection_->turn.may_go_on_ending();
  return (is_limited_ && !has_time) || silence_.ms_at(mark) >= patience_ms_;
}

void zop_share_patience(bool shared) {
  if (ZopThreadGlobals* const thread = zop_get_globals()) {
    thread->patience_ms = shared ? kPatienceMs : 0;
  }
}
