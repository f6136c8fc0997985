// cache_parameters.h
// What a host can set about the converter cache through its profile hook.
#pragma once

#include <optional>

#include "codepages/cache/cache_image.h"

// A parameter of the profile as a number; nothing when it has no value.
std::optional<i32> number_parameter(const VEM_UC* name);
// Whether it has a value that does not start with '0'.
bool switch_parameter(const VEM_UC* name);

// Bytes of the image and of its long-code area, both multiples of 16.
constexpr u32 kSmallestCache = 20'000;
constexpr u32 kSmallestCache07 = 200;
constexpr u32 round_up_cache_size(u32 size) { return (size + 15) & ~15u; }
u32 find_cachesizes(u32* size, u32* cache07_size);
constexpr bool cache_sizes_usable(u32 size, u32 cache07_size) {
  return size >= kSmallestCache && cache07_size >= kSmallestCache07 && cache07_size <= size / 2;
}

// The highest internal number and the highest character to provide for. Both answer 0.
constexpr u32 kLeastMaxVemCode = 2442;
u32 find_vemcode_max(u32* highest);
u32 find_uchar_max(u32* highest);
constexpr bool vemcode_max_usable(u32 highest) { return highest >= kLeastMaxVemCode; }
constexpr bool uchar_max_usable(u32 highest) { return highest >= kMaxEnhancedCharacter; }

// Four hexadecimal digits from E000 to F8FF. Anything else is logged and leaves the value alone.
void rscprpp_read_pua_parameter(const VEM_UC* name, VEM_UC* value);

// The level from the profile, else from the environment.
std::optional<i32> on_error_level_parameter();
// The level from the environment, else from the profile.
std::optional<i32> trace_level_parameter();
