// test_messages.h
// For tests that play the gateway: its messages as strings of bytes.
#pragma once

#include <string>

#include "gateway/appc_header.h"
#include "network/test_peer.h"
#include "text/system_names.h"
#include "trace/error_record.h"

namespace gateway_test {

inline const u8* bytes_of(const char* text) { return reinterpret_cast<const u8*>(text); }

inline u32 number_at(const std::string& message, u32 offset) {
  return get32(bytes_of(&message.at(offset + 3) - 3));
}

inline std::string four_bytes(std::size_t number) {
  u8 bytes[4];
  put32(bytes, static_cast<u32>(number));
  return {bytes, bytes + 4};
}

// The bytes with some of them replaced.
inline std::string with(std::string bytes, std::size_t at, const std::string& others) {
  return bytes.replace(at, others.size(), others);
}

// Empty at the connection's end.
inline std::string next_message_of(const network_test::TestPeer& peer) {
  const std::string length = peer.receive(4);
  return length.size() == 4 ? peer.receive(number_at(length, 0)) : "";
}

inline std::u16string service_of(const network_test::TestPeer& listener) {
  return text_from_system(std::to_string(network_test::swap_bytes(listener.port())));
}

inline std::string error_field(i32 position) { return system_name(ErrGetFld(position)); }

}  // namespace gateway_test
