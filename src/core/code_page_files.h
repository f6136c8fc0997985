// code_page_files.h
// No program's call leads here yet, except to ox_cnvstr_cdp and cnvfile_exist.
// The simpler way to convert text: byte for byte, through tables from files. The file of a pair is
// $PATH_TO_CODEPAGE, the digits of both pages and ".CDP"; it holds the target of each byte as a
// hexadecimal number. The process keeps the last ten tables. Any thread may call.
//
// Pages are four digits. Where a failure has a key, *error_key gets it; without that pointer it is
// a runtime error.
#pragma once

#include <atomic>
#include <cstdio>

#include "platform/types.h"

enum FileConversionCode : u32 { kFileConverted = 0, kFileMissing = 1, kFileNotLoadable = 2 };

// Translates *in_len bytes; the output has room for as many and may be the input.
FileConversionCode ox_cnvstr_cdp(const void* in, i32* in_len, const VEM_UC* from_page, void* out,
                                 i32* out_len, const VEM_UC* to_page, const VEM_UC** error_key);

// The same, but through a file only where the engine's filter has no answer. A missing page is
// 1100. When there is nothing to translate, or no folder of files, both lengths become 0.
FileConversionCode ox_cnvchr_convert(const void* in, i32* in_len, const VEM_UC* from_page,
                                     void* out, i32* out_len, const VEM_UC* to_page,
                                     const VEM_UC** error_key);

// What ox_cnvchr_convert calls for a file. It sets ox_cnvstr_cdp here when it finds the variable;
// the channel driver does so at its start.
inline constinit std::atomic<decltype(&ox_cnvstr_cdp)> ox_cnvchr_file_hook = nullptr;

// The two steps of loading. The first answers 0 with the open file, or -1; the second keeps its
// table, closes it, and answers 0, or 2 for more than 257 numbers. After a failure *status is 3
// and 2.
i32 cnvfile_exist(std::FILE** file, const VEM_UC* from_page, const VEM_UC* to_page, u32* status,
                  const VEM_UC** error_key);
i32 ld_cnvfile(std::FILE* file, const VEM_UC* from_page, const VEM_UC* to_page, u32* status,
               const VEM_UC** error_key);

// For the library's start and stop. The tables and their lock are plain data that need neither.
inline void ox_cnvchr_init() {}
inline void ox_cnvchr_exit() {}
