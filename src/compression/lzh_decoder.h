// lzh_decoder.h
// LZH decompression of bytes that may be anything. It allocates nothing, can stop at any bit, and
// never delivers more than the length in the head; CS_END_OF_STREAM means exactly that length.
#pragma once

#include "compression/lzh_alphabets.h"
#include "compression/lzh_decoding_tables.h"
#include "compression/stream_format.h"

struct CsWorkArea;

// CsRDecompress (compressed_streams.h) for this algorithm. The call that ends the stream counts all
// its input as read.
i32 CsRLzhDecompress(CsWorkArea* area, const u8* in, i32 in_length, u8* out, i32 out_length,
                     i32 options, i32* read, i32* written);

namespace compression {

class LzhDecoder {
 public:
  i32 start(Buffers& buffers);
  i32 run(Buffers& buffers);

 private:
  static constexpr u32 kFullSize = 4 * kWindowSize;

  enum class Step { kPrefix, kBlockHead, kCounts, kHeaderCode, kCodeLengths, kSymbols, kEnd };
  class BitReader;

  // Each answers 0 when it got on, CS_INPUT_USED, or an error.
  i32 decode(Buffers& buffers);
  i32 take_step(BitReader& reader);
  i32 skip_prefix(BitReader& reader);
  i32 read_block_head(BitReader& reader);
  i32 read_counts(BitReader& reader);
  i32 read_header_code(BitReader& reader);
  i32 read_code_lengths(BitReader& reader);
  i32 begin_symbols(std::span<const u8> literal_lengths, std::span<const u8> distance_lengths);
  i32 read_symbols(BitReader& reader);
  i32 expand(BitReader& reader, u8*& next, const u8* stop);

  Step step_;
  u64 bits_;  // taken from the input and not yet used
  i32 bit_count_;
  u32 missing_;  // of the head's length

  bool final_block_;
  bool has_fixed_tables_;
  u32 literal_count_;
  u32 distance_count_;
  u32 header_count_;
  u32 lengths_read_;
  u8 lengths_[kLiteralSymbols + kDistanceSymbols];
  DecodingTable<Alphabet::kHeader> header_;
  DecodingTable<Alphabet::kLiterals> literals_;
  DecodingTable<Alphabet::kDistances> distances_;

  // The output in one piece. When it is full and delivered, its last window moves to the front.
  // A match may end behind kFullSize, and is copied in whole words.
  u32 filled_;
  u32 delivered_;
  u8 text_[kFullSize + kMaxMatch + 32];
};

}  // namespace compression
