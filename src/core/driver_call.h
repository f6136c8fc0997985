// driver_call.h
// How the core calls an operation of a driver that can fail or wait.
#pragma once

#include <utility>

#include "core/connection_lifecycle.h"
#include "core/connection_table.h"
#include "core/thread_block.h"
#include "core/transport_drivers.h"

struct DriverOutcome {
  i32 answer;
  IoCode recorded;      // by this very call
  ZopCntl* connection;  // null: it has been closed or freed meanwhile
};

// operation(driver, block) makes the call. An earlier error of the thread is neither taken for the
// driver's, nor lost when the driver has none. The thread must have its block.
template <class Operation>
DriverOutcome zop_call_driver(ZopCntl& connection, Operation operation) {
  const HeldTurn turn(connection.handle);
  const ConnectionRef ref = ConnectionRef::of(connection);
  LastError& last = zop_get_globals()->last;
  const LastError earlier = last;
  last.io_error = ZOPIO_OK;
  i32 answer = operation(zop_driver(connection), &connection.driver);
  if (connection.turn.let_end()) {  // which is no failure of its own
    answer = 1;
    last.io_error = ZOPIO_OK;
  }
  if (connection.transport_left) [[unlikely]]
    zop_close_left_transport(connection);
  const IoCode recorded = last.io_error;
  if (answer == 0 || recorded == ZOPIO_OK) last = earlier;
  ZopCntl* still = ref.get();
  return {answer, recorded, still && !still->state.closed ? still : nullptr};
}
