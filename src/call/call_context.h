// call_context.h
// One call or reply while it is being written (call_message_writer.h).
#pragma once

#include "core/result_codes.h"
#include "zop/types.h"

struct ZopCallCtx;

// What a higher layer adds to a message: behind its head, and in front of its tail.
struct ZopCallOps {
  IoCode (*begin)(ZopCallCtx* context);
  IoCode (*end)(ZopCallCtx* context);
};
inline constexpr ZopCallOps kNoCallOps = {[](ZopCallCtx*) { return ZOPIO_OK; },
                                          [](ZopCallCtx*) { return ZOPIO_OK; }};

enum MessageDirection : u32 { kDirectionCall = 1, kDirectionReply = 2 };

enum CallKind : u32 {
  kCallOrdinary = 0,
  kCallQueued = 2,  // kept back until the next ordinary one, and never answered
};

enum CallDetail : u32 {
  kDetailPlain = 16,
  kDetailTyped = 32,  // of remote objects: each parameter comes with its type
};

// 0 for the call of a function.
enum CallFlags : u32 {
  kCallMethod = 1,  // of a remote object, as the next two
  kCallGetProperty = 2,
  kCallSetProperty = 4,
  kCallWithoutAnswer = 8,
  kCallXml = 16,
};

// Of a parameter of a remote object: one that only comes back.
constexpr u32 kDirectionExport = 2;

// On the caller's stack; ZopCallNew or ZopBackNew fills it.
struct ZopCallCtx {
  const ZopCallOps* ops;
  MessageDirection direction;
  ZOP_HANDLE handle;
  CallKind kind;
  u32 flags;
  CallDetail detail;
  double write_time;  // ms that this side has worked since it last read; 0 when it never has

  // Nobody reads the reply to a queued call.
  bool is_silent() const { return direction == kDirectionReply && kind == kCallQueued; }
  bool leaves_out(u32 parameter_direction) const {
    return is_silent() || (direction == kDirectionCall && (flags & ~kCallWithoutAnswer) == 0 &&
                           parameter_direction == kDirectionExport);
  }
};
