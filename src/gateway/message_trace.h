// message_trace.h
// Messages in the trace, with headers in the form of version 6. Passwords never appear.
#pragma once

#include "platform/types.h"

enum CpicDirection : u8 { kToGateway = 1, kFromGateway = 2 };

// The header field by field, at level 1 or more. The extension may be null.
void STIAnalyzeAppcHdr(const u8* header, const u8* extension, u8 direction);

// A hex dump at level 2 or more; of the data, 512 bytes at most below level 3.
void STITraceRaw(const void* message, u8 protocol, i32 length, u8 direction, u8 with_header);
