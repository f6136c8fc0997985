// connect_steps.h
// What all connects to a gateway share. `call` is the name for traces.
#pragma once

#include <utility>

#include "network/network_calls.h"
#include "platform/clocks.h"

namespace gateway {

// The first message of a connection, and the answer to it.
namespace request {
constexpr i32 kLength = 64;
constexpr u8 kOwnForm = 2;
constexpr u32 kForm = 0;
constexpr u32 kType = 1;
constexpr u32 kAddress = 2;
constexpr u32 kLongProgram = 10, kLongProgramWidth = 10;
constexpr u32 kCodePage = 20, kCodePageWidth = 4;
constexpr u32 kHost = 30;  // this and the next: appc::kShortName
constexpr u32 kProgram = 38;
constexpr u32 kConvId = 46;
constexpr u32 kHeaderVersion = 54;
constexpr u32 kAcceptInfo = 55;
constexpr u32 kIndex = 56;  // 16 bits
constexpr u32 kError = 58;  // 32 bits; an error record may follow the answer
constexpr u32 kEcho = 62;
}  // namespace request

// Closes a handle and makes it -1 at the end of a block, unless it is kept.
class [[nodiscard]] CloseUnlessKept {
 public:
  explicit CloseUnlessKept(NiHandle* hdl) : hdl_(hdl) {}
  ~CloseUnlessKept() {
    if (hdl_ != nullptr && *hdl_ != -1) NiCloseHandle(std::exchange(*hdl_, -1));
  }
  CloseUnlessKept(const CloseUnlessKept&) = delete;
  CloseUnlessKept& operator=(const CloseUnlessKept&) = delete;

  void keep() { hdl_ = nullptr; }

 private:
  NiHandle* hdl_;
};

// The CpicError for a connect that has failed with this code of the network.
i32 connect_error(i32 ni_code);
// The same, recorded for the thread and written to trace and system log. `step` names the connect.
i32 report_failed_connect(const VEM_UC* call, const VEM_UC* step, const VEM_UC* host,
                          const VEM_UC* service, i32 ni_code);

// GwRead that passes over pings.
i32 read_answer(NiHandle hdl, u8* buffer, i32 size, const platform::Deadline& deadline,
                i32* length);
// After NIETOO_SMALL: drops the rest of that message, so that the next read is in step.
i32 drop_rest(NiHandle hdl, const platform::Deadline& deadline);

// Makes the error record behind a refusal the thread's. False when there is none.
bool take_error_record(const u8* answer, i32 length);

void put_conversation_id(u8* field, const u8* conversation_id);  // null: blanks

}  // namespace gateway
