// jis_forms.h
// The JIS pages differ in their shift sequences. This chooses the arithmetic for a page.
#pragma once

#include "platform/types.h"

// Converts the leading run of Shift-JIS pairs into the form of the page, which is four digits, and
// cuts *input_length to that run. Otherwise like a JapaneseConverter (japanese_encodings.h).
i32 rscpjsd__jis_sjis_dispatch(u8* output, i32* output_length, const u8* input, i32* input_length,
                               const VEM_UC* code_page);
// The same for the pairs with the leads 81 to 9F.
i32 rscpjsd2__jis_sjis_dispatch2(u8* output, i32* output_length, const u8* input, i32* input_length,
                                 const VEM_UC* code_page);

// Whether the page shifts with FS or GS instead of an escape.
bool shifts_for_devices(const VEM_UC* code_page);
