// driver_block.h
// The part of a connection that belongs to its transport. The gateway's cancel also serves playback
// connections, so the two states lie side by side.
#pragma once

#include <array>

#include "platform/types.h"
#include "zop/types.h"

using ConversationId = std::array<u8, 8>;  // ASCII; zeros: none

// An entry of the table of conversations. Its id or handle may soon be another thread's when it has
// ended, so the driver keeps what tells it whether the entry is still its own.
struct HeldEntry {
  bool taken;
  u64 watch;
};

// A conversation through a gateway, and the registration to which it was passed.
struct CpixDrvBlock {
  ConversationId conv_id;
  HeldEntry conversation;
  u32 reg_handle;
  HeldEntry registration;

  bool closed;               // the conversation is gone, or not yet there
  bool broken;               // it has delivered no data; this stays
  bool send_control;         // the partner has passed the right to send
  bool check_first;          // the next data begins with the client's logon record
  bool dealloc_after_reply;  // the caller of a registered server lets it go after one call
  bool conv_active;          // a registered server has a caller

  i64 last_time;  // of the last success, in seconds of the steady clock
  i64 read_time;
  u32 lb_scratch;  // the IPv4 address that load balancing has chosen, in network order

  // For the error information.
  u32 last_rc;
  u32 data_received;  // both plus one: 0 before the first receive
  u32 status_received;
  VEM_UC msg[256];
};

// What a unit's calls may cost (call/line_allowance.h). Those that they have replayed share it.
struct ReplayAccount {
  const void* thread;  // which replays them
  double arrived;      // bytes, on the connection that has brought the unit
  u64 replayed;        // bytes, to which these have expanded
  u64 line_memory;
};

// A call that is recorded into the lines of a table, or replayed from them.
struct ZopPlayBlock {
  ITAB_H play_table;
  u32 play_prefix_len;  // bytes in front of the data of each line
  u32 play_chunk;       // bytes of data in a line
  u32 play_line;        // the last one replayed
  bool play_recording;
  bool failed;                 // the replayed function raised an exception or aborted
  u8 play_prefix[132];         // its last four bytes count the lines, big-endian
  ZOP_HANDLE play_org_handle;  // the connection that brought the recording
  ReplayAccount* account;      // null while recording
};

struct ZopDriverBlock {
  void* state;            // of any driver without a record below, which also frees it
  u8 more_state[1016];    // a driver of another library keeps its own here, from the block's start
  ZOP_HANDLE own_handle;  // leads back to the connection
  CpixDrvBlock cpix;
  ZopPlayBlock play;
};
