// lzh_encoder.h
// LZH compression: finds repeated text along hash chains, and puts a match off by one byte when a
// longer one begins there. The stream does not depend on how input and output are cut into calls.
#pragma once

#include "compression/lzh_block_writer.h"

struct CsWorkArea;

// CsRCompress (compressed_streams.h) for this algorithm.
i32 CsRLzhCompress(CsWorkArea* area, i64 length, const u8* in, i32 in_length, u8* out,
                   i32 out_length, i32 options, i32* read, i32* written);

namespace compression {

class LzhEncoder {
 public:
  i32 start(Buffers& buffers, i64 length, i32 options);
  i32 run(Buffers& buffers);

 private:
  static constexpr u32 kHashSize = 16384;
  static constexpr u32 kMinLookahead = kMaxMatch + kMinMatch + 1;
  static constexpr u32 kMaxDistance = kWindowSize - kMinLookahead;

  struct Match {
    u32 length;  // below kMinMatch: none
    u32 distance;
  };

  bool fill_window(Buffers& buffers);
  void slide_window();
  u32 insert(u32 position);
  Match longest_match(u32 position, u32 candidate, u32 to_beat, u32 budget) const;
  bool block_is_due(u32 position) const;
  bool collect_symbols();

  u32 level_;
  u32 untaken_;  // of the stream's length
  bool finished_;

  // Places in the window. The block's start may have slid out of it, and then wraps around.
  u32 position_;
  u32 end_;
  u32 block_start_;

  bool deferred_;  // the byte before position_ is not yet in the block
  Match match_;    // what begins at that byte

  // The last position of each hash value, and the one before each position. 0 means none, so the
  // first byte of a stream is never referred to.
  u16 heads_[kHashSize];
  u16 links_[kWindowSize];
  // Comparing runs up to one match and one word beyond the data.
  u8 window_[2 * kWindowSize + kMaxMatch + 16];
  LzhBlockWriter block_;
};

}  // namespace compression
