// utf8.h
// The one way between UTF-8 and 16-bit text for new code. (Text that goes into a caller's buffer or
// arrives in pieces takes the two converters beneath it, rscpUtf8ToUtf16 and rscpUtf16ToUtf8.)
//
// The other conversions are there for callers who rely on how they differ:
//
//   from UTF-8          bad input              terminator      answer            header
//   rscpUtf8ToUtf16     stops, or replaced     no              code, positions   utf_converters.h
//   rscpUtf8ToUtf16Lax  taken unchecked        no              code, positions   utf_converters.h
//   U16FromUtf8Str      U+FFFD (1)             always          code, count       (2)
//   U16FromUtf8N        U+FFFD (1)             no              code, count       (2)
//   rscpuc3_c2u         U+FFFD (1)             no              code, positions   (2)
//   rscpuc3_c2u_pad     U+FFFD (1)             blanks          code, positions   (2)
//   rscpuc3_c2u_strict  stops                  no              positions         (2)
//   Utf8ToU16Len        -1, errno 42           if it fits      units, n if full  utf8_units.h
//   Utf8ToU16Repl       0, errno 42; replaced  if input has it units, 0 if full  utf8_units.h
//   nlsui_Utf8ToU16Chk  as Utf8ToU16Len, and reports what went wrong             c_runtime_text16.h
//
//   to UTF-8            lone surrogate         terminator      answer            header
//   rscpUtf16ToUtf8     stops                  no              code, positions   utf_converters.h
//   rscpUtf16ToUtf8Lax  three bytes            no              code, positions   utf_converters.h
//   Utf8FromU16Str      stops                  always          code, count       (2)
//   Utf8FromU16N        stops                  no              code, count       (2)
//   rscpuc3_u2c         stops                  no              code, positions   (2)
//   rscpuc3_u2c_pad     stops                  blanks          code, positions   (2)
//   U16ToUtf8Len        three bytes (3)        if it fits      bytes             utf8_units.h
//   U16ToUtf8N          three bytes (3)        no              bytes             utf8_units.h
//   U16ToUtf8Ex         three bytes (3)        if input has it bytes, 0 if full  utf8_units.h
//   nlsui_U16ToUtf8Chk  as U16ToUtf8Len, and reports a text that does not fit    c_runtime_text16.h
//
//   (1) A form that the end of the input cuts off stops the conversion.
//   (2) utf8_strings_and_fields.h, which has some of them under a second name too.
//   (3) So does each half of a pair, here and in streams: other programs may refuse such bytes.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/types.h"

// Both throw std::bad_alloc as their strings do. A zero is a character like any other.

// Bytes that are not UTF-8 become U+FFFD.
std::u16string text_from_utf8(std::string_view bytes);

// Nothing for a text with an unpaired surrogate.
std::optional<std::string> utf8_from_text(std::u16string_view text);
