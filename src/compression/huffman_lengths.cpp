#include "compression/huffman_lengths.h"

#include <algorithm>

#include "compression/lzh_alphabets.h"

namespace compression {
namespace {

constexpr u32 kMaxNodes = 2 * kLiteralSymbols;

// Nodes are numbered: first the symbols, then the inner nodes as they are made.
class Tree {
 public:
  explicit Tree(std::span<const u16> frequencies) : symbols_(u32(frequencies.size())) {
    for (u32 symbol = 0; symbol < symbols_; symbol++) {
      if (frequencies[symbol] == 0) continue;
      heap_[++heap_size_] = {frequencies[symbol], 0, u16(symbol)};
      used_ = symbol + 1;
    }
    while (heap_size_ < 2) heap_[++heap_size_] = {1, 0, u16(used_ <= 2 ? used_++ : 0)};
    for (u32 place = heap_size_ / 2; place >= 1; place--) sink(place);
    for (u32 node = symbols_; heap_size_ >= 2; node++) join_two_rarest(u16(node));
  }

  u32 used_symbols() const { return used_; }

  void write_lengths(u32 max_bits, u8* lengths) const {
    std::fill_n(lengths, symbols_, 0);
    u8 levels[kMaxNodes];
    levels[heap_[1].number] = 0;
    u32 leaves[kMaxCodeBits + 1] = {};
    i32 overflow = 0;
    for (u32 i = joined_count_; i-- > 0;) {
      const u32 node = joined_[i];
      const u32 level = levels[parents_[node]] + 1;
      overflow += level > max_bits;
      levels[node] = u8(std::min(level, max_bits));
      if (node >= symbols_) continue;
      lengths[node] = levels[node];
      leaves[levels[node]]++;
    }
    if (overflow == 0) return;
    make_room(leaves, max_bits, overflow);
    hand_out(leaves, max_bits, lengths);
  }

 private:
  struct Node {
    u32 frequency;
    u16 depth;
    u16 number;

    bool goes_before(const Node& other) const {
      return frequency != other.frequency ? frequency < other.frequency : depth <= other.depth;
    }
  };

  void sink(u32 place) {
    const Node node = heap_[place];
    for (u32 child = 2 * place; child <= heap_size_; place = child, child *= 2) {
      if (child < heap_size_ && heap_[child + 1].goes_before(heap_[child])) child++;
      if (node.goes_before(heap_[child])) break;
      heap_[place] = heap_[child];
    }
    heap_[place] = node;
  }

  void join_two_rarest(u16 parent) {
    const Node first = heap_[1];
    heap_[1] = heap_[heap_size_--];
    sink(1);
    const Node second = heap_[1];
    for (const u16 child : {first.number, second.number}) {
      joined_[joined_count_++] = child;
      parents_[child] = parent;
    }
    heap_[1] = {first.frequency + second.frequency, u16(std::max(first.depth, second.depth) + 1),
                parent};
    sink(1);
  }

  // Each round moves a leaf one level down, where a leaf that lay too deep becomes its sibling.
  static void make_room(u32* leaves, u32 max_bits, i32 overflow) {
    for (; overflow > 0; overflow -= 2) {
      u32 bits = max_bits - 1;
      while (leaves[bits] == 0) bits--;
      leaves[bits]--;
      leaves[bits + 1] += 2;
      leaves[max_bits]--;
    }
  }

  // The longest codes go to the rarest symbols.
  void hand_out(u32* leaves, u32 bits, u8* lengths) const {
    for (const u16 node : std::span(joined_, joined_count_)) {
      if (node >= symbols_) continue;
      while (leaves[bits] == 0) bits--;
      leaves[bits]--;
      lengths[node] = u8(bits);
    }
  }

  u32 symbols_;
  u32 used_ = 0;
  Node heap_[kLiteralSymbols + 1];  // from 1 on; the root is left in the end
  u32 heap_size_ = 0;
  u16 joined_[kMaxNodes];  // all nodes but the root, from the rarest to the most frequent
  u32 joined_count_ = 0;
  u16 parents_[kMaxNodes];
};

}  // namespace

u32 huffman_lengths(std::span<const u16> frequencies, u32 max_bits, u8* lengths) {
  const Tree tree(frequencies);
  tree.write_lengths(max_bits, lengths);
  return tree.used_symbols();
}

}  // namespace compression
