// runtime_calls.h
// No program's call leads here yet.
// Thin forms of the C library's input and output, its sleep and its locale.
#pragma once

#include <cstdio>

#include "platform/types.h"

// Answers are those of the C library. Counts are bytes, with U16 units.
int RstrWrite(int descriptor, const void* buffer, u32 count);
int RstrWriteU16(int descriptor, const VEM_UC* buffer, u32 count);
int RstrRead(int descriptor, void* buffer, u32 count);
int RstrReadU16(int descriptor, VEM_UC* buffer, u32 count);
u32 RstrFread(void* buffer, u32 size, u32 count, std::FILE* stream);
u32 RstrFwrite(const void* buffer, u32 size, u32 count, std::FILE* stream);
int RstrPutNewline(std::FILE* stream, u8 flush);
int RstrPutsU16(const VEM_UC* text, std::FILE* stream);
i32 RstrSleep(u32 seconds);

// Sets the C library's locale for a category (0 all, 1 collation, 2 character classes, 3 monetary,
// 4 numeric, 5 time), or asks for it when no locale is given. Null when there is no such locale;
// else its name, which is valid until the calling thread's next call.
const VEM_UC* RstrSetlocale(i32 category, const VEM_UC* locale);
