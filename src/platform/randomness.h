// randomness.h
// Random bytes, and the system's two generators of UUIDs. Nothing here fails or needs memory, and a
// forked process never repeats its parent.
#pragma once

#include <array>
#include <span>

#include "platform/services.h"

namespace platform {

// Where the system refuses to give any, they are only as unpredictable as the clock: not for keys.
inline void random_bytes(std::span<u8> bytes) { services.random_bytes(bytes); }
u32 random_number();

// A u32 and two u16, little-endian, and then 8 bytes.
using SystemUuid = std::array<u8, 16>;
SystemUuid random_uuid();      // version 4
SystemUuid sequential_uuid();  // version 1: the three numbers hold a time that rises with each call

}  // namespace platform
