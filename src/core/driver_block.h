// driver_block.h
// The part of a connection that belongs to its transport. The gateway's cancel also serves playback
// connections, so the two states lie side by side.
#pragma once

#include <array>

#include "platform/types.h"
#include "zop/types.h"

using ConversationId = std::array<u8, 8>;  // ASCII; zeros: none

// A conversation through a gateway.
struct CpixDrvBlock {
  ConversationId conv_id;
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
};

struct ZopDriverBlock {
  ZOP_HANDLE own_handle;  // leads back to the connection
  CpixDrvBlock cpix;
  ZopPlayBlock play;
  void* state;  // of any other driver, which also frees it
};
