// big_endian_numbers.h
// Containers whose data are numbers of four bytes, the highest first.
#pragma once

#include <array>

#include "core/container_writer.h"

constexpr u8* store_big_endian(u8* place, u32 value) {
  for (const int shift : {24, 16, 8, 0}) *place++ = static_cast<u8>(value >> shift);
  return place;
}

template <class... Numbers>
IoCode put_numbers(ZOP_HANDLE handle, u16 id, Numbers... numbers) {
  std::array<u8, 4 * sizeof...(Numbers)> data;
  u8* place = data.data();
  ((place = store_big_endian(place, numbers)), ...);
  return ox_zopput(handle, id, data.data(), sizeof data);
}
