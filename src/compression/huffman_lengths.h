// huffman_lengths.h
// The lengths of a Huffman code. Ties and over-long codes are settled in one fixed way, so that
// equal data always gives the equal stream.
#pragma once

#include <span>

#include "platform/types.h"

namespace compression {

// Writes a length of at most max_bits for each of up to 286 symbols; 0 for one that does not
// occur. At least two symbols get a code. Answers the number of symbols up to the last with a code.
u32 huffman_lengths(std::span<const u16> frequencies, u32 max_bits, u8* lengths);

}  // namespace compression
