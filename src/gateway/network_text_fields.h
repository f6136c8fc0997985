// network_text_fields.h
// Texts between 16-bit units and the UTF-8 fields of a gateway's messages.
//
// With `terminate` or `stop_at_blank` the source ends at its first zero, with the second also at
// its first blank; else all of it counts. Results are those of the converters: CONV_TARGET_FULL
// leaves what fitted, and any other code but 0 is a failure that stores no length. `length` may be
// null.
#pragma once

#include <string_view>

#include "platform/error_numbers.h"
#include "platform/types.h"

// Without either flag the rest of the field becomes blanks. *length counts those, or the
// terminator.
u32 GwCpU16ToNet(void* target, u32* length, u32 room, const VEM_UC* source, u32 source_length,
                 bool terminate, bool stop_at_blank);

// Fills nothing. *length does not count a zero at the end.
u32 GwCpNetToU16(VEM_UC* target, u32* length, u32 room, const void* source, u32 source_length,
                 bool terminate, bool stop_at_blank);

// The same into ten buffers that the process uses in turn, so only for the arguments of a line that
// is written under the trace's lock. An empty text after a failure.
const VEM_UC* GwNetToU16Static(const void* source, u32 source_length, bool terminate,
                               bool stop_at_blank);
const char* GwU16ToNetStatic(const VEM_UC* source, u32 source_length, bool terminate,
                             bool stop_at_blank);

// A conversation id as 8 units without a terminator; without a target, by GwNetToU16Static.
const VEM_UC* GwFieldToU16(const void* field, VEM_UC* target);

namespace gateway {

inline bool is_converted(u32 result) { return result == CONV_OK || result == CONV_TARGET_FULL; }

// With a terminator, whose place it answers. The text may lie in the target, further back.
VEM_UC* copy_text(VEM_UC* target, std::u16string_view text);

// As much of a text as fits and can be converted, padded with blanks. Null is empty.
void put_padded(u8* field, u32 width, const VEM_UC* text);

void free_text_buffers();  // those twenty; only when no other thread can call

}  // namespace gateway
