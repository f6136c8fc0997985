// Messages from outside: the reader of control messages must find what it reports inside the
// message, and take any error information without harm.

#include <cstdlib>

#include "network/control_messages.h"
#include "trace/error_record.h"

extern "C" int LLVMFuzzerTestOneInput(const u8* bytes, std::size_t size) {
  const u32 length = static_cast<u32>(size);
  NiControlMessage message;
  if (!is_control_message(bytes, length, &message)) return 0;
  const auto inside = [&](const u8* start, u32 count) {
    return count == 0 || (start >= bytes && start + count <= bytes + size);
  };
  if (!inside(message.error_info, message.error_info_length)) std::abort();
  if (!inside(message.data, message.length)) std::abort();
  if (NiGetMsg(bytes, length, nullptr, nullptr, nullptr, nullptr, nullptr) != 0) std::abort();
  if (ErrHasInfo()) ErrGetInfoTxt();
  return 0;
}
