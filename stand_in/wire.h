// wire.h
// Bytes and big-endian numbers. The stand-ins share no code with the library, so that they check it
// instead of repeating it.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace stand_in {

using Bytes = std::vector<std::uint8_t>;
using ByteView = std::span<const std::uint8_t>;

// At most length bytes from offset on; fewer or none where the message ends before.
inline ByteView slice(ByteView bytes, std::size_t offset, std::size_t length = SIZE_MAX) {
  offset = std::min(offset, bytes.size());
  return bytes.subspan(offset, std::min(length, bytes.size() - offset));
}

inline std::uint32_t number_at(ByteView bytes, std::size_t offset, std::size_t width) {
  std::uint32_t value = 0;
  for (const std::uint8_t byte : slice(bytes, offset, width)) value = value << 8 | byte;
  return value;
}

// A text that ends at a zero or is padded with blanks.
inline std::string text_at(ByteView bytes, std::size_t offset, std::size_t width) {
  const ByteView field = slice(bytes, offset, width);
  const std::string text(field.begin(), std::ranges::find(field, 0));
  return text.substr(0, text.find_last_not_of(' ') + 1);
}

inline void set_number(Bytes& bytes, std::size_t offset, std::size_t width, std::size_t value) {
  for (std::size_t i = width; i-- > 0; value >>= 8) bytes.at(offset + i) = value & 0xFF;
}

inline void append(Bytes& bytes, ByteView more) {
  bytes.insert(bytes.end(), more.begin(), more.end());
}

inline void append_number(Bytes& bytes, std::size_t width, std::size_t value) {
  bytes.resize(bytes.size() + width);
  set_number(bytes, bytes.size() - width, width, value);
}

inline ByteView bytes_of(std::string_view text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

}  // namespace stand_in
