// text_conversion.h
// The one entry through which the protocol converts text between code pages. Setting a converter up
// is costly, so each thread keeps its last twelve.
#pragma once

#include "core/result_codes.h"
#include "core/thread_globals.h"

// For dump_allowed: whether the text may stand in a trace or in a report of the converter.
constexpr u32 kSecretText = 0;
constexpr u32 kDumpAllowed = 1;

// Also a text that has been cut is good as far as it goes.
constexpr bool is_converted(ConversionCode result) {
  return result == CNVSTR_OK || result == CNVSTR_OVERFLOW;
}

// More than any code page needs for each byte of a text here, with its shifts.
constexpr u64 kMostBytesForOne = 4;

// Converts *in_len bytes into the room of *out_len bytes, which may overlap them, and sets both
// lengths to how far it got. Pages are four digits without a terminator. Unless substitution is 0,
// a character that to_page lacks becomes the substitute. *error_key, if given, is cleared.
// Before ox_cnvrscp_init it is a runtime error.
ConversionCode ox_cnvstrFull(const void* in, i32* in_len, const VEM_UC* from_page, void* out,
                             i32* out_len, const VEM_UC* to_page, u32 substitution, u32 substitute,
                             u32 dump_allowed, const VEM_UC** error_key);
inline constexpr auto& ox_cnvstr = ox_cnvstrFull;

// Whether the calling thread's last CNVSTR_ABORT came from a want of memory.
bool ox_cnvstr_lacked_memory();

// At the library's start: ox_cnvstrFull goes to the code-page engine, through this function, and
// what the engine has to say to operators into the error file.
void ox_cnvrscp_init();
ConversionCode ox_cnvstr_rscp(const void* in, i32* in_len, const VEM_UC* from_page, void* out,
                              i32* out_len, const VEM_UC* to_page, u32 substitution, u32 substitute,
                              u32 dump_allowed, const VEM_UC** error_key);

// Frees the converters of a thread that ends.
void ox_cnvrscp_thread_free(ZopThreadGlobals* block);

// Into the developer trace: a thread's converters, and at most limit bytes.
void ox_cnvrscp_dump_cache(const VEM_UC* caller, const ZopThreadGlobals* block);
void ox_cnvrscp_dump_data(const void* bytes, i32 length, u32 dump_allowed, i32 limit);
