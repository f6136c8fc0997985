// driver_steps.h
// What the two transports through a gateway share: how they keep their entries in the table of
// conversations, and how they tell of a failure there.
#pragma once

#include <algorithm>
#include <source_location>

#include "core/control_block.h"
#include "platform/clocks.h"
#include "zop/errors.h"

struct CpicConv;

namespace cpix {

// What an operation of a driver answers.
enum : i32 { kNothingPending = -1, kDone = 0, kFailed = 1 };

inline i64 seconds_now() { return platform::monotonic_ns() / 1'000'000'000; }

// ---- Entries ---------------------------------------------------------------------------------
HeldEntry hold(const CpicConv* entry);  // null: none
bool is_still_held(const HeldEntry& entry);

// conv_id has just been given out: it becomes the connection's.
void take_conversation(ZopDriverBlock* block);

// Both end what the layer has not ended by itself. The first answers the code of the deallocation.
u32 end_conversation(CpixDrvBlock& state);
void end_registration(CpixDrvBlock& state);

// ---- Failures --------------------------------------------------------------------------------
// All answer kFailed. Those that make a message take the layer's error record for it, which ending
// an entry clears: report first.
i32 fail(IoCode code, u32 line = std::source_location::current().line());

// The message names the call. ZOPIO_ERROR_CANCELLED is no error for the error file.
i32 fail_call(const VEM_UC* call, IoCode code = ZOPIO_ERROR_SYSERROR,
              u32 line = std::source_location::current().line());

// For a question, after which a connection goes on.
i32 fail_query(const VEM_UC* call, ZOP_ERROR_INFO_EX* error = nullptr);

// The layer's error record as text, or "No specific info available".
const VEM_UC* error_text();

// The thread's message after a failed connect: a headline, the parameters, and the details.
class ConnectMessage {
 public:
  explicit ConnectMessage(TextView headline);
  // Left out when the value is blank. The passwords of a route are masked.
  void add(TextView label, TextView value);
  void append(TextView text);
  void set(const VEM_UC* details);

 private:
  VEM_UC text_[1024];
  std::size_t length_ = 0;
};

// ---- Protection ------------------------------------------------------------------------------
inline u8 quality_of_protection(u32 asked) {
  constexpr u8 kDefault = 8;
  return asked != 0 ? static_cast<u8>(std::min(asked, 0xFFu)) : kDefault;
}

}  // namespace cpix
