// small_containers.h
// Short ways to write a mark, a byte, some numbers or a text as one container.
#pragma once

#include <array>

#include "base/big_endian.h"
#include "core/container_writer.h"
#include "text/record_texts.h"

inline u32 units_in(TextView text) { return static_cast<u32>(text.size()); }
inline u32 bytes_in(TextView text) { return units_in(text) * u32{sizeof(VEM_UC)}; }

inline IoCode put_empty(ZOP_HANDLE handle, u16 id) { return ox_zopput(handle, id, "", 0); }
inline IoCode put_byte(ZOP_HANDLE handle, u16 id, u8 byte) {
  return ox_zopput(handle, id, &byte, 1);
}

// As it lies in memory, which the partner adapts: for read_integer.
inline IoCode put_integer(ZOP_HANDLE handle, u16 id, u32 integer) {
  return ox_zopput(handle, id, &integer, sizeof integer);
}

// Four bytes each, the highest first: for read_numbers.
template <class... Numbers>
IoCode put_numbers(ZOP_HANDLE handle, u16 id, Numbers... numbers) {
  std::array<u8, 4 * sizeof...(Numbers)> data;
  u8* place = data.data();
  ((place = put32(place, numbers)), ...);
  return ox_zopput(handle, id, data.data(), sizeof data);
}

// In the partner's code page. The second is for the value of a parameter, which may be scrambled.
inline IoCode put_text(ZOP_HANDLE handle, u16 id, TextView text) {
  return ox_zopput_string(handle, id, text.data(), bytes_in(text));
}
inline IoCode put_scalar_text(ZOP_HANDLE handle, u16 id, TextView text) {
  return ox_zopput_scalar(handle, id, text.data(), bytes_in(text));
}

// A field of so many units, up to its terminator and without its trailing blanks.
inline IoCode put_field(ZOP_HANDLE handle, u16 id, const VEM_UC* field, u32 units, bool scalar) {
  const TextView text = without_trailing_blanks(text_within(field, units));
  return scalar ? put_scalar_text(handle, id, text) : put_text(handle, id, text);
}
