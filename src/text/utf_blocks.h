// utf_blocks.h
// The quick road between UTF-8 and UTF-16: long valid text, many characters at a time.
#pragma once

#include "platform/types.h"

template <typename From, typename To>
struct Positions {
  const From* source;
  To* target;
};

// Convert blocks of text as long as they find whole ones that are valid and have ample room; answer
// the positions reached. What comes next, down to a single character, needs the closer look; on a
// processor without the needed instructions that is everything. Something is always left for it.
// Nothing behind the converted text is changed.
Positions<u8, VEM_UC> convert_utf8_blocks(Positions<u8, VEM_UC> start, const u8* source_end,
                                          const VEM_UC* target_end);
// With printable_only, a control character needs the closer look too.
Positions<VEM_UC, u8> convert_utf16_blocks(Positions<VEM_UC, u8> start, const VEM_UC* source_end,
                                           const u8* target_end, bool printable_only);

// The number of elements in a block. After a failed one, so many are looked at closely before the
// quick road is tried again.
constexpr int kBytesInBlock = 64;
constexpr int kUnitsInBlock = 16;
