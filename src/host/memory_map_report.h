// memory_map_report.h
// No program's call leads here yet.
// The address space of the process as a table: what is free, reserved or in use, and by whom.
#pragma once

#include <cstdio>

#include "platform/types.h"

void NTVmDumpAll(std::FILE* stream);
// Only the parts that hold the start or the end of a range.
void NTVmDumpRange(std::FILE* stream, u64 start, u64 length);
