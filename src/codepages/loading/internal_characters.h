// internal_characters.h
// Between the engine's internal character numbers and Unicode values, by the map in the cache.
#pragma once

#include "platform/types.h"

constexpr u16 kInternalBlank = 32;
constexpr u16 kInternalNumberSign = 35;
constexpr u16 kInternalNull = 2404;  // U+0000, which the map cannot tell from "no value"

// 0 when there is no counterpart. A number above the highest is also reported.
u32 rscpvtu__vemchar_to_uchar(u16 vemchar);
u16 rscputv__uchar_to_vemchar(u32 character);

// 0, or 2048 with a report when there is no counterpart. These two know U+0000.
u32 rscpvtus__vemchar_to_uchar_chk(u32* character, u16 vemchar);
u32 rscputvs__uchar_to_vemchar_chk(u16* vemchar, u32 character);

// Records that the number stands for no character, and answers 2048.
u32 report_number_without_character(u16 vemchar);
