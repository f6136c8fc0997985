// lzc_codec.h
// LZC: LZW with codes of 9 to 13 bits. Eight codes make a group of as many bytes as a code has
// bits. A change of width, or the code that empties the table, ends the group early, which still
// takes all its bytes; only the last group of a stream is cut to what it uses.
#pragma once

#include "compression/stream_format.h"

struct CsWorkArea;

// CsRCompress (compressed_streams.h) for this algorithm, which refuses an empty stream. After
// CS_OUTPUT_FULL the new space must hold the rest of a group: 13 bytes always do.
i32 CsRLzcCompress(CsWorkArea* area, i64 length, const u8* in, i32 in_length, u8* out,
                   i32 out_length, i32 options, i32* read, i32* written);

// CsRDecompress for this algorithm. A group that is not whole is decoded by a call without input,
// so most streams need one at their end. A code that names no string gives CS_INVALID_CODE.
i32 CsRLzcDecompress(CsWorkArea* area, const u8* in, i32 in_length, u8* out, i32 out_length,
                     i32 options, i32* read, i32* written);

namespace compression {

constexpr u32 kLzcMaxWidth = 13;
constexpr u32 kLzcCodes = 1 << kLzcMaxWidth;

// The width of codes, which both sides derive from how full the table is.
struct LzcWidth {
  u32 bits;
  u32 max_code;

  void reset() { *this = {9, 511}; }
  void grow(u32 largest) {
    bits++;
    max_code = bits == largest ? 1 << bits : (1 << bits) - 1;
  }
};

struct LzcGroup {
  u32 bit_offset;
  u8 bytes[kLzcMaxWidth + sizeof(u32)];  // codes are moved as words
};

class LzcEncoder {
 public:
  i32 start(Buffers& buffers, i64 length);
  i32 run(Buffers& buffers);

 private:
  static constexpr i32 kHashSize = 9001;  // a prime

  enum class Step { kRunning, kClearDue, kLastCodeWritten, kFlushed };

  void empty_table();
  i32 find_slot(i32 key, i32 slot) const;
  void take_byte(Buffers& buffers);
  bool CsRLzcCheckRatio();
  void CsRLzcPutCode(Buffers& buffers, u32 code);
  void write_group(Buffers& buffers, u32 size);

  Step step_;
  LzcWidth width_;
  u32 next_code_;
  i32 prefix_;  // the code of the string read so far; -1 at first
  u32 length_;
  u32 bytes_read_;
  u64 bytes_written_;
  u32 check_point_;
  u32 best_ratio_;
  LzcGroup group_;
  u32 rest_size_;
  u8 rest_[kLzcMaxWidth];  // of a group that did not fit
  i32 keys_[kHashSize];    // a string as its last byte and the code of those before
  u16 codes_[kHashSize];
};

class LzcDecoder {
 public:
  i32 start(Buffers& buffers);
  i32 run(Buffers& buffers);

 private:
  i32 CsRLzcGetCode(Buffers& buffers, bool accept_short_group);
  bool expand(u32 code);

  u32 largest_width_;
  bool block_mode_;  // code 256 empties the table
  u32 missing_;      // of the head's length
  LzcWidth width_;
  u32 next_code_;
  i32 previous_;   // code; -1 while the table is empty
  u8 first_byte_;  // of its string
  LzcGroup group_;
  u32 group_size_;
  u32 group_arrived_;
  u16 prefixes_[kLzcCodes];
  u8 suffixes_[kLzcCodes];
  u32 undelivered_;  // the last bytes of string_
  u8 string_[kLzcCodes];
};

}  // namespace compression
