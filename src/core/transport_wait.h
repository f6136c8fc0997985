// transport_wait.h
// A thread that waits in the transport of its current connection. Others have their turns there
// meanwhile, as turn.h says.
#pragma once

#include "core/control_block.h"

class TransportWait {
 public:
  enum Direction : bool { kReads, kWrites };

  // One without a kind is short, and no operation of the transport.
  explicit TransportWait(Direction direction, const WaitKind* kind = nullptr, i32 argument = 0);
  ~TransportWait();
  TransportWait(const TransportWait&) = delete;
  TransportWait& operator=(const TransportWait&) = delete;

  // Else this thread ends the connection, or somebody has closed all and a last caller may still
  // come: it waits in slices, and asks before each whether it has lost patience.
  bool is_patient() const { return patience_ms_ < 0; }
  static constexpr i32 kSliceMs = 50;
  bool has_lost_patience(i64 mark);  // which tells how far the partner is

 private:
  ZopCntl* connection_ = nullptr;
  Wait outer_;
  bool is_limited_ = false;  // however the partner goes on
  i32 patience_ms_ = -1;     // with one who is silent
  Silence silence_;
};

// Whether this thread ends many connections from now on: their silent partners share its patience,
// of which a little is left for each.
void zop_share_patience(bool shared);
