// platform_description.h
// What a partner must know of this side: its code page, its number formats, its system and release.
// It is kept as the system-information record, 200 units without terminator that are sent as they
// stand.
#pragma once

#include <bit>

#include "platform/types.h"

// Codes of the own number formats, as they stand in protocol headers.
constexpr u8 kOwnByteOrder = std::endian::native == std::endian::little ? 1 : 2;  // 2: big-endian
constexpr u8 kOwnFloatFormat = 1;                                                 // IEEE; 2: IBM

// The fields of the system-information record. Texts are left-aligned and padded with blanks; use
// strcpy_blankpadU16 (text/fields.h) to write one. What is not listed is blank.
struct SystemInfoField {
  u8 offset;
  u8 length;
};
constexpr SystemInfoField kInfoFormat{0, 3};        // "011"
constexpr SystemInfoField kInfoCodepage{3, 4};      // of a connection, when it is sent over one
constexpr SystemInfoField kInfoByteOrder{7, 3};     // "LIT" or "BIG"
constexpr SystemInfoField kInfoFloatFormat{10, 3};  // "IE3" or "IBM"
constexpr SystemInfoField kInfoOwnName{13, 32};     // own host name; the library's start sets it
constexpr SystemInfoField kInfoHostShort{45, 8};    // node name, cut
constexpr SystemInfoField kInfoProgramKind{53, 8};  // set by the program's front end
constexpr SystemInfoField kInfoRelease{111, 4};
constexpr SystemInfoField kInfoPlatform{115, 5};     // number of the platform, right-aligned
constexpr SystemInfoField kInfoSystemName{120, 10};  // name of the operating system
constexpr SystemInfoField kInfoIpAddress{137, 15};   // "192.0.2.1"; the library's start sets it
constexpr SystemInfoField kInfoKernelRelease{152, 4};
constexpr SystemInfoField kInfoHost{156, 32};  // node name
constexpr u32 kSystemInfoLength = 200;

// Runs once, at the library's start. Unless skip_environment is set, the variable VEM_CODEPAGE
// names the default code page; the record keeps the one from before.
void ox_cglobInit(u8 skip_environment);

// The record, built at the first call. It belongs to the process.
VEM_UC* ox_GetSysFormat();

// The default code page: four digits and a terminator; "1100" at the start.
const VEM_UC* default_codepage();
void ox_SetCodepage(const VEM_UC* codepage);  // takes the first four units; null changes nothing

// Ends the process when the build stores floating-point numbers in another form than partners read.
void ox_CheckFloatFormat();
