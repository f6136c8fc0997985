// lzh_block_writer.h
// Collects the literals and matches of one LZH block, and codes them in the cheaper of the fixed
// code and one of their own.
#pragma once

#include <bit>

#include "compression/lzh_alphabets.h"
#include "compression/stream_format.h"

namespace compression {

// For each length of a match, its place in kLengthRanges.
inline constexpr auto kRangeOfLength = [] {
  std::array<u8, kMaxMatch + 1> ranges{};
  for (u8 range = 0; range < std::size(kLengthRanges); range++) {
    std::fill(ranges.begin() + kLengthRanges[range].base, ranges.end(), range);
  }
  return ranges;
}();

// From 3 on, each power of two of distances has two symbols.
constexpr u32 distance_symbol(u32 distance) {
  const u32 extra_bits = u32(std::bit_width((distance - 1) | 2)) - 2;
  return 2 * extra_bits + ((distance - 1) >> extra_bits);
}

class LzhBlockWriter {
 public:
  static constexpr u32 kMaxSymbols = 16383;

  // Begins a stream with these bits, fewer than 8, in front of its first block.
  void start(u32 bits, u32 bit_count);

  void add_literal(u8 byte) {
    symbols_[count_++] = {byte, 0};
    literal_frequencies_[byte]++;
  }
  void add_match(u32 length, u32 distance) {
    symbols_[count_++] = {u16(length), u16(distance)};
    literal_frequencies_[kFirstLengthSymbol + kRangeOfLength[length]]++;
    distance_frequencies_[distance_symbol(distance)]++;
  }
  u32 symbol_count() const { return count_; }

  // Whether a block of mostly literals has halved its input already, so that it pays to end it.
  bool is_worth_ending(u32 input_bytes) const;

  // Codes the block and begins the next. No output may be pending.
  void write_block(bool final);

  bool has_pending() const { return delivered_ < pending_size_; }
  void deliver(Buffers& buffers) {
    delivered_ += buffers.give(pending_ + delivered_, pending_size_ - delivered_);
  }

 private:
  struct Symbol {
    u16 literal_or_length;
    u16 distance;  // 0: a literal
  };
  class BitWriter;
  struct Codes;

  void begin_block();
  u32 cost_of_symbols(const Codes& codes) const;
  void write_symbols(const Codes& codes, BitWriter& writer) const;

  u32 count_;
  u16 literal_frequencies_[kLiteralSymbols];
  u16 distance_frequencies_[kDistanceSymbols];
  Symbol symbols_[kMaxSymbols];

  u32 odd_bits_;  // behind the last whole byte
  u32 odd_bit_count_;
  u32 pending_size_;
  u32 delivered_;
  // No block is longer than in the fixed code, which needs at most 31 bits for a symbol.
  u8 pending_[4 * kMaxSymbols + 64];
};

}  // namespace compression
