// unit_playback.h
// The server's side of a transactional unit: check its id, replay its calls, commit or roll back.
// The caller is told of success only when the unit has been committed, now or before.
#pragma once

#include "platform/types.h"
#include "zop/transactions.h"

// Tells a replay that the connection which brought the unit has been freed. The handler and the
// connection each hold a reference.
struct PlaybackContext {
  bool closed;
  i32 references;
  bool is_callers;  // the fallback, which is never freed
  ZOP_HANDLE owner;
};

// With one reference. Without memory it is the fallback.
PlaybackContext* zop_ctx_new(ZOP_HANDLE owner, PlaybackContext* fallback);
inline void zop_ctx_addref(PlaybackContext* context) { ++context->references; }
void zop_ctx_release(PlaybackContext* context, ZOP_HANDLE owner);  // only the owner's counts
// A connection's free callback: marks the context as closed, and releases it.
void zop_ctx_release_mark(ZOP_HANDLE handle, u32 ignored, void* context);

// ZopPlaybackU. With a context, a unit whose connection has gone meanwhile is rolled back. The
// reason of a failure is the thread's message.
ZOP_RC zop_playback_luw(ITAB_H data, u32 prefix_length, ZOP_HANDLE handle, u32 flags, ITAB_H state,
                        const VEM_UC* tid, const VEM_UC* comment, u32 comment_length,
                        const PlaybackContext* context);

// AZOP_DEST_SHIP. A unit that fails aborts the connection, and gives ZOP_CLOSED.
ZOP_RC zop_dest_ship_handler(ZOP_HANDLE handle);

// Copies the user (12 units) and the partner (32) of the unit that this thread is replaying. ZOP_OK
// or ZOP_MEMORY_INSUFFICIENT.
ZOP_RC zop_get_thread_hooks(VEM_UC* user, VEM_UC* partner);
