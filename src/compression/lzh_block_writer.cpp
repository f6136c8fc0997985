#include "compression/lzh_block_writer.h"

#include "compression/huffman_lengths.h"

namespace compression {

class LzhBlockWriter::BitWriter {
 public:
  BitWriter(u8* next, u32 bits, u32 count) : next_(next), bits_(bits), count_(count) {}

  // Up to 56 bits may be added between two stores.
  void add(u32 value, u32 count) {
    bits_ |= u64{value} << count_;
    count_ += count;
  }
  void store_bytes() {
    store(next_, bits_);
    next_ += count_ / 8;
    bits_ >>= count_ & ~7u;
    count_ %= 8;
  }
  void put(u32 value, u32 count) {
    add(value, count);
    store_bytes();
  }

  u8* next() const { return next_; }
  u32 odd_bits() const { return u32(bits_); }
  u32 odd_bit_count() const { return count_; }

 private:
  u8* next_;
  u64 bits_;
  u32 count_;
};

namespace {

template <std::size_t kSymbols>
struct Code {
  std::array<u8, kSymbols> lengths{};
  std::array<u16, kSymbols> bits{};
  u32 used = kSymbols;  // symbols up to the last with a code

  constexpr explicit Code(const std::array<u8, kSymbols>& given) : lengths(given) {
    assign_codes(lengths, bits.data());
  }
  Code(std::span<const u16> frequencies, u32 max_bits)
      : used(huffman_lengths(frequencies, max_bits, lengths.data())) {
    assign_codes(used_lengths(), bits.data());
  }
  std::span<const u8> used_lengths() const { return {lengths.data(), used}; }

  // The bits of all symbols; those from first_range on have extra bits.
  u32 cost(std::span<const u16> frequencies, u32 first_range, const Range* ranges) const {
    u32 sum = 0;
    for (u32 s = 0; s < frequencies.size(); s++) {
      sum += frequencies[s] *
             (lengths[s] + (s >= first_range ? ranges[s - first_range].extra_bits : 0));
    }
    return sum;
  }
};

// The code lengths of a dynamic block, as symbols of the header's alphabet.
class LengthRuns {
 public:
  struct Item {
    u8 symbol;
    u8 count;  // of a run
  };

  LengthRuns(std::span<const u8> literal_lengths, std::span<const u8> distance_lengths) {
    add_lengths(literal_lengths);
    add_lengths(distance_lengths);
  }
  std::span<const Item> items() const { return {items_, size_}; }
  std::span<const u16> frequencies() const { return frequencies_; }

 private:
  void add_lengths(std::span<const u8> lengths) {
    for (u32 at = 0; at < lengths.size();) {
      const u8 length = lengths[at];
      const bool goes_on = at > 0 && lengths[at - 1] == length;
      const u32 longest = length == 0 ? 138 : goes_on ? 6 : 7;
      u32 count = 1;
      while (count < longest && at + count < lengths.size() && lengths[at + count] == length) {
        count++;
      }
      at += count;
      if (length != 0 && !goes_on) add(length), count--;
      add_run(length, count);
    }
  }
  void add_run(u8 length, u32 count) {
    if (count >= 3)
      return add(length != 0 ? kRepeatLast : count <= 10 ? kFewZeros : kManyZeros, count);
    while (count-- > 0) add(length);
  }
  void add(u32 symbol, u32 count = 1) {
    items_[size_++] = {u8(symbol), u8(count)};
    frequencies_[symbol]++;
  }

  Item items_[kLiteralSymbols + kDistanceSymbols];
  u32 size_ = 0;
  u16 frequencies_[kHeaderSymbols] = {};
};

class DynamicHeader {
 public:
  DynamicHeader(std::span<const u8> literal_lengths, std::span<const u8> distance_lengths)
      : literals_(u32(literal_lengths.size())),
        distances_(u32(distance_lengths.size())),
        runs_(literal_lengths, distance_lengths),
        code_(runs_.frequencies(), kMaxHeaderCodeBits) {
    while (told_ > 4 && code_.lengths[kHeaderOrder[told_ - 1]] == 0) told_--;
  }

  u32 cost() const {
    return 5 + 5 + 4 + 3 * told_ + code_.cost(runs_.frequencies(), kRepeatLast, kRunRanges);
  }

  void write(auto& writer) const {
    writer.put(literals_ - kFirstLengthSymbol, 5);
    writer.put(distances_ - 1, 5);
    writer.put(told_ - 4, 4);
    for (u32 i = 0; i < told_; i++) writer.put(code_.lengths[kHeaderOrder[i]], 3);
    for (const auto [symbol, count] : runs_.items()) {
      writer.put(code_.bits[symbol], code_.lengths[symbol]);
      if (symbol < kRepeatLast) continue;
      const Range range = kRunRanges[symbol - kRepeatLast];
      writer.put(count - range.base, range.extra_bits);
    }
  }

 private:
  u32 literals_;
  u32 distances_;
  LengthRuns runs_;
  Code<kHeaderSymbols> code_;
  u32 told_ = kHeaderSymbols;  // lengths of code_ that are written
};

// With the three bits that begin a block.
u32 block_bytes(u32 bits) { return (3 + bits + 7) / 8; }

}  // namespace

struct LzhBlockWriter::Codes {
  Code<kFixedLiteralLengths.size()> literals;
  Code<kFixedDistanceLengths.size()> distances;
};

void LzhBlockWriter::start(u32 bits, u32 bit_count) {
  odd_bits_ = bits;
  odd_bit_count_ = bit_count;
  pending_size_ = delivered_ = 0;
  begin_block();
}

void LzhBlockWriter::begin_block() {
  count_ = 0;
  std::ranges::fill(literal_frequencies_, 0);
  std::ranges::fill(distance_frequencies_, 0);
  literal_frequencies_[kEndOfBlock] = 1;
}

bool LzhBlockWriter::is_worth_ending(u32 input_bytes) const {
  u32 matches = 0;
  u32 bits = 8 * count_;
  for (u32 s = 0; s < kDistanceSymbols; s++) {
    matches += distance_frequencies_[s];
    bits += distance_frequencies_[s] * (5 + kDistanceRanges[s].extra_bits);
  }
  return matches < count_ / 2 && bits / 8 < input_bytes / 2;
}

u32 LzhBlockWriter::cost_of_symbols(const Codes& codes) const {
  return codes.literals.cost(literal_frequencies_, kFirstLengthSymbol, kLengthRanges) +
         codes.distances.cost(distance_frequencies_, 0, kDistanceRanges);
}

void LzhBlockWriter::write_symbols(const Codes& codes, BitWriter& writer) const {
  BitWriter local = writer;  // which stays in registers while bytes are stored
  const auto add = [&](const auto& code, u32 s) { local.add(code.bits[s], code.lengths[s]); };
  const auto add_extra = [&](Range range, u32 value) {
    local.add(value - range.base, range.extra_bits);
  };
  for (const auto [value, distance] : std::span(symbols_, count_)) {
    if (distance == 0) {
      add(codes.literals, value);
    } else {
      const u32 range = kRangeOfLength[value];
      add(codes.literals, kFirstLengthSymbol + range);
      add_extra(kLengthRanges[range], value);
      const u32 symbol = distance_symbol(distance);
      add(codes.distances, symbol);
      add_extra(kDistanceRanges[symbol], distance);
    }
    local.store_bytes();
  }
  add(codes.literals, kEndOfBlock);
  local.store_bytes();
  writer = local;
}

void LzhBlockWriter::write_block(bool final) {
  static constexpr Codes kFixed = {Code(kFixedLiteralLengths), Code(kFixedDistanceLengths)};
  const Codes own = {{literal_frequencies_, kMaxCodeBits}, {distance_frequencies_, kMaxCodeBits}};
  const DynamicHeader header(own.literals.used_lengths(), own.distances.used_lengths());
  const bool dynamic =
      block_bytes(header.cost() + cost_of_symbols(own)) < block_bytes(cost_of_symbols(kFixed));

  BitWriter writer(pending_, odd_bits_, odd_bit_count_);
  writer.put(final, 1);
  writer.put(dynamic ? kDynamicBlock : kFixedBlock, 2);
  if (dynamic) header.write(writer);
  write_symbols(dynamic ? own : kFixed, writer);
  if (final) writer.put(0, (8 - writer.odd_bit_count()) % 8 + 8);

  odd_bits_ = writer.odd_bits();
  odd_bit_count_ = writer.odd_bit_count();
  pending_size_ = u32(writer.next() - pending_);
  delivered_ = 0;
  begin_block();
}

}  // namespace compression
