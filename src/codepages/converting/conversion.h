// conversion.h
// Converts one buffer with an activated converter object.
#pragma once

#include "codepages/converting/converter_object.h"

// Converts from *in up to in_end into *out up to out_end, and moves both cursors behind the last
// character that was converted whole; when the fill policy filled the rest, *out is out_end.
//
//      0  all input is converted
//     32  the next character does not fit
//    512  the input ends inside a character
//   2048  the next character is invalid or lacks in the output page; or the object is not usable
//     16  *out equals *in with more than 512 bytes
//
// Takes no lock, unless the cache was laid out anew: then the object is first activated again,
// which may fail with any of activation's codes.
u32 rscpCConvert(rscpCObj_t* obj, u8** out, u8* out_end, const u8** in, const u8* in_end);
