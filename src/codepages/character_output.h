// character_output.h
// Writes single characters in the output page of a converter object, by its policies. *out moves
// behind what was written. Results: 0, 32 when the code does not fit, 2048 when the page has none,
// or a code of activation when the output side had to be looked up first.
#pragma once

#include "codepages/converter_object.h"
#include "codepages/held_tables.h"

u32 rscpCEncodeU4(rscpCObj_t* obj, u8** out, u8* out_end, u32 character);
// The same for an internal character number; one without a Unicode value gives 2048.
u32 rscpCEncodeVEMchar(rscpCObj_t* obj, u8** out, u8* out_end, u16 vemchar);
// *length is the room before the call and the bytes written after it.
u32 rscpCEncodeVEMcharL(u8* out, u32* length, u16 vemchar, rscpCObj_t* obj);

// Not provided: says so and answers 1.
u32 rscpCDecodeU4();

// Holds the object's output tables, after looking them up if they are missing or stale.
u32 rscppos__prepare_out_side(rscpCObj_t* obj, HeldTables& tables);
