// converter_dump.h
// No program's call leads here yet.
// A converter object and the convert tables as lines of text, for tools and tests.
#pragma once

#include "codepages/converter_errors.h"

struct rscpCObj_t;

// Level 1 shows pages and policies, 2 adds what activation found, 3 the names of the NLS kinds, and
// 4 the blanks.
void rscpcod_dump_object(const rscpCObj_t* obj, TextWriter writer, i32 level);

// What to look at, and the numbers that the data hold for it, most significant byte first.
enum TableLook : i32 {
  kLookT1Entry = 1,      // T1 number (2 bytes), index (2)
  kLookT2Entry = 2,      // T2 position (4), character (3)
  kLookLimits = 3,       // the highest internal number and character
  kLookWideT1Entry = 4,  // T1 number (4), index (2)
  kLookT3Entry = 5,      // T3 number (4), character (3), of which the low 7 bits count
  kLookT2 = 6,           // T2 position (4): it and all its T3s
  kLookT3 = 7,           // T3 number (4)
  kLookWholeImage = 8,   // as a hex dump
};

// 0, or RSCPEINTERN for another mode and for a place outside the cache.
u32 rscpls__look_single(i32 mode, const u8* data, TextWriter writer, u32 tolerated);

// Says on standard error that the engine does not provide an operation.
void rscpnim__not_implemented(const VEM_UC* name);
