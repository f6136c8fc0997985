// cache_check.h
// Looks for signs of damage or of unfinished work in the header of the converter cache.
#pragma once

#include "platform/types.h"

using FindingWriter = void (*)(const VEM_UC* text, i32 length, void* context);

// Writes each finding as one line and stores their numbers where asked. Changes nothing. 0, or 1
// when the cache cannot be looked at.
u32 rscpqc_quality_check(FindingWriter error_writer, void* error_context,
                         FindingWriter warning_writer, void* warning_context, i32 unused,
                         u32* errors, u32* warnings);

// Whether 16 units have the shape YYYYMMDDhhmmss00; only the first digit of a pair is limited.
bool rscpcd__check_date(const VEM_UC* stamp);
