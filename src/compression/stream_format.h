// stream_format.h
// What both algorithms share: the head of a compressed stream, and the results and options of the
// calls that work through a stream piece by piece.
#pragma once

#include <algorithm>
#include <bit>
#include <cstring>

#include "platform/types.h"

enum CsResult : i32 {
  CS_OK = 0,
  CS_END_OF_STREAM = 1,  // the whole length is done, and all output delivered
  CS_OUTPUT_FULL = 2,    // call again with new space and the input that was not read
  CS_INPUT_USED = 3,     // call again with the next input
  CS_OUTPUT_TOO_SMALL = -10,
  CS_INPUT_TOO_SMALL = -11,
  CS_BAD_LENGTH = -13,
  CS_SAME_BUFFER = -14,
  CS_MISSING_BUFFER = -15,
  CS_NOTHING_TO_DO = -20,
  CS_UNKNOWN_ALGORITHM = -21,
  CS_BAD_BLOCK_TYPE = -22,
  CS_BAD_MAGIC = -50,
  CS_CODES_TOO_WIDE = -51,
  CS_BAD_DATA = -52,  // lengths that make no code, or more or less data than the head tells
  CS_TABLES_TOO_LARGE = -53,
  CS_INVALID_CODE = -54,
  CS_TOO_MANY_CODES = -55,
  CS_NO_HANDLE = -80,
  CS_INVALID_HANDLE = -81,
};

// Options. Algorithm and level count in the first call of a compression only.
constexpr i32 CS_FIRST_CALL = 1;
constexpr i32 CS_LZC = 0;
constexpr i32 CS_LZH = 2;
constexpr i32 CS_ALGORITHM_BITS = 14;
constexpr i32 CS_LEVEL_SHIFT = 4;  // of LZH's level, 1 (fast) to 9 (small); any other gives 2

// The uncompressed length as a little-endian u32, version and algorithm, 0x1F 0x9D, and a parameter
// of the algorithm. No checksum follows the data.
constexpr i32 CS_HEAD_SIZE = 8;
constexpr i32 CS_HEAD_LZC = 1;
constexpr i32 CS_HEAD_LZH = 2;
constexpr i32 CS_HEAD_VERSION_1 = 0x10;

// The uncompressed length, which is only the sender's claim; CS_BAD_MAGIC or CS_BAD_LENGTH.
i32 CsRGetHead(const u8* head);
// 0, or CS_BAD_LENGTH outside 0 to 2^31 - 1.
i32 CsRSetHead(u8* head, i64 length, u8 algorithm_byte, u8 parameter);
inline i32 CsRHeadAlgorithm(const u8* head) { return head[4] & 15; }
inline i32 CsRHeadVersion(const u8* head) { return head[4] >> 4; }

namespace compression {

inline u8 head_parameter(const u8* head) { return head[7]; }

// What is left of the input and the output space of one call.
struct Buffers {
  const u8* in;
  u32 in_left;
  u8* out;
  u32 out_left;

  void skip_input(u32 count) { in += count, in_left -= count; }
  void skip_output(u32 count) { out += count, out_left -= count; }

  // Both move as many of the bytes as they can, and answer how many.
  u32 take(u8* target, u32 count) {
    count = std::min(count, in_left);
    if (count != 0) std::memcpy(target, in, count);
    skip_input(count);
    return count;
  }
  u32 give(const u8* source, u32 count) {
    count = std::min(count, out_left);
    if (count != 0) std::memcpy(out, source, count);
    skip_output(count);
    return count;
  }
};

// The frame of every codec's call: checks the buffers, runs work(Buffers&), and tells the counts.
template <class Work>
i32 with_buffers(const u8* in, i32 in_length, u8* out, i32 out_length, i32* read, i32* written,
                 Work work) {
  *read = *written = 0;
  if (in_length < 0) return CS_INPUT_TOO_SMALL;
  if (out_length < 0) return CS_OUTPUT_TOO_SMALL;
  if ((in == nullptr && in_length > 0) || (out == nullptr && out_length > 0)) {
    return CS_MISSING_BUFFER;
  }
  Buffers buffers = {in, u32(in_length), out, u32(out_length)};
  const i32 result = work(buffers);
  *read = in_length - i32(buffers.in_left);
  *written = out_length - i32(buffers.out_left);
  return result;
}

// The head at the start of a call's buffers. Reading answers the length or a negative code.
i32 write_head(Buffers& buffers, i64 length, i32 algorithm, u8 parameter);
i32 read_head(Buffers& buffers);

// Streams put the least significant bit first, so a word of the machine holds them in order.
static_assert(std::endian::native == std::endian::little);
template <class Word>
[[gnu::always_inline]] inline Word load(const u8* bytes) {
  Word word;
  std::memcpy(&word, bytes, sizeof word);
  return word;
}
template <class Word>
[[gnu::always_inline]] inline void store(u8* bytes, Word word) {
  std::memcpy(bytes, &word, sizeof word);
}

}  // namespace compression
