// code_page_settings.h
// The code page of the process, and who tells which code pages the system may use.
// A code page is 4 digits without a terminator.
#pragma once

#include "platform/types.h"

// ---- The code page of the process: "4103" until it is set --------------------------------------
// The profile wins over the environment, whichever comes first; a difference is told on standard
// error. 0, or 1 when the value is refused.
u32 set_process_code_page_from_profile(const VEM_UC* code_page);
u32 set_process_code_page_from_environment(const VEM_UC* code_page);
void get_process_code_page(VEM_UC* code_page);
void get_process_code_page_bytes(char* code_page);  // a unit beyond ASCII becomes '#'
const VEM_UC* process_code_page();                  // in place

// A code page in any of its forms as 4 units: four ASCII or EBCDIC digits (only these 4 bytes are
// read then), or 8 bytes of UTF-16 digits in either order. Any other 8 bytes are copied.
void rscpcpd__code_page_digits(const void* bytes, VEM_UC* digits);

// ---- The list of the system's code pages -------------------------------------------------------
// Writes at most capacity code pages of 4 units each, and their number. RSCPETOOLONG when there
// are more.
using CodePageListProvider = u32 (*)(VEM_UC* code_pages, i32 capacity, u32* count, void* argument);

u32 rscprcl__register_cp_list_provider(CodePageListProvider provider);  // 0

// The provider's answer. Without one the list is the fallback; without that, RSCPENOOBJ.
u32 get_code_page_list(VEM_UC* code_pages, i32 capacity, u32* count, void* argument = nullptr);

// The text must begin with a digit and have 4 units, else there is no fallback from now on. 0, or
// 1 when a provider is registered already.
u32 set_fallback_code_page(const VEM_UC* text);
