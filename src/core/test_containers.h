// test_containers.h
// For tests: messages as bytes, built without the writers.
//
//   transport.serve(container(kIdParameterName, bytes_of(u"CNT")) + container(kIdEnd));
#pragma once

#include <string_view>
#include <vector>

#include "core/container_ids.h"

using Bytes = std::vector<u8>;

inline Bytes operator+(Bytes first, const Bytes& second) {
  for (const u8 byte : second) first.push_back(byte);
  return first;
}

inline Bytes bytes_of(std::string_view text) { return {text.begin(), text.end()}; }
inline Bytes bytes_of(std::u16string_view text) {
  const auto* const bytes = reinterpret_cast<const u8*>(text.data());
  return {bytes, bytes + 2 * text.size()};
}

inline Bytes big_endian_16(std::size_t value) {
  return {static_cast<u8>(value >> 8), static_cast<u8>(value)};
}

inline Bytes container(u16 id, const Bytes& data = {}) {
  const Bytes long_form = Bytes{0xFF, 0xFF} + big_endian_16(data.size() >> 16);
  return big_endian_16(id) + (data.size() < kLongLengthMark ? Bytes{} : long_form) +
         big_endian_16(data.size()) + data + big_endian_16(id);
}
