// playback_driver.h
// The protocol over an internal table instead of a network. A client records calls into a table,
// which travels as data; a server replays it as if the calls arrived on a connection. Each line is
// a prefix of the caller's and then kPlaybackChunk bytes of a message, with zeros behind its end.
#pragma once

#include "core/transport_driver.h"

constexpr u32 kPlaybackChunk = 1785;
constexpr u32 kPlaybackMaxPrefix = sizeof(ZopPlayBlock::play_prefix);
constexpr u32 kDeepestUnit = 8;  // of units whose calls have another one replayed

// The argument of the driver's accept.
struct ZopPlayAccept {
  ITAB_H table;
  u32 prefix_length;
  ZOP_HANDLE outer_handle;
  ReplayAccount* account;  // stays until the connection is closed
};

// For the library's start, which registers it as kTypePlayback and adds the gateway's cancel.
ZopDriver zop_playback_driver();

// Serves the calls in the table with the identity and the logon handler of the outer connection.
// ZOP_OK only when all were served and none has marked the playback as failed. ZOP_CLOSED for an
// unknown outer handle, ZOP_INVALID_HANDLE when no connection can be made.
ZOP_RC ox_ZopPlayback(ITAB_H table, u32 prefix_length, ZOP_HANDLE outer_handle);

// Appends one call to the table, written as the outer connection (0: none) would write it. The last
// four bytes of a full prefix count on from line to line. Answers what the call answers.
ZOP_RC ox_ZopPlaybackCall(const VEM_UC* function, const ZOP_PARAMETER* parameters,
                          ZOP_TABLE* tables, ITAB_H table, const void* prefix, u32 prefix_length,
                          ZOP_HANDLE outer_handle);

// For whom the unit that this connection replays was made, as its STATE table says. Empty when that
// says nothing, and for any other connection.
TextView zop_unit_user(const ZopCntl& connection);

// The connection that brought what this one replays; 0 for any other.
ZOP_HANDLE ox_ZopPlaybackOrgHandle(ZOP_HANDLE handle);

// The connection that has the conversation: a unit, and a unit inside that, is replayed on one that
// has none. Null when it has been freed.
ZopCntl* zop_carrier_of(ZOP_HANDLE handle);
