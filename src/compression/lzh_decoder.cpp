#include "compression/lzh_decoder.h"

#include <utility>

#include "compression/work_area.h"

namespace compression {

// Reads item by item: begin_item, take the item's fields, and trust them only if item_arrived. An
// item has at most 56 bits. One that is cut short is read again in the next call.
class LzhDecoder::BitReader {
 public:
  BitReader(const Buffers& buffers, u64 bits, i32 count)
      : next_(buffers.in), end_(buffers.in + buffers.in_left), now_{bits, count}, begin_(now_) {}

  void begin_item() {
    if (end_ - next_ >= 8) [[likely]] {
      // Bits above the count are those of the next byte, which is put over them again later.
      now_.bits |= load<u64>(next_) << now_.count;
      next_ += u32(63 - now_.count) / 8;
      now_.count |= 56;
    } else {
      for (; now_.count < 56 && next_ != end_; now_.count += 8) {
        now_.bits |= u64{*next_++} << now_.count;
      }
    }
    begin_ = now_;
  }
  u32 take(u32 count) {
    const u32 value = u32(now_.bits) & ((1u << count) - 1);
    now_.bits >>= count;
    now_.count -= i32(count);
    return value;
  }
  Meaning take_code(const auto& table) {
    const Meaning meaning = table.look_up(now_.bits);
    take(meaning.code_bits);
    return meaning;
  }
  bool item_arrived() {
    if (now_.count >= 0) [[likely]]
      return true;
    now_ = begin_;
    return false;
  }

  const u8* next() const { return next_; }
  u64 unused_bits() const { return now_.bits & ((u64{1} << now_.count) - 1); }
  i32 unused_count() const { return now_.count; }

 private:
  struct Bits {
    u64 bits;
    i32 count;
  };
  const u8* next_;
  const u8* end_;
  Bits now_;
  Bits begin_;
};

namespace {

// Writes up to 15 bytes too many.
inline void copy_match(u8* to, u32 length, u32 distance) {
  const u8* const end = to + length;
  if (distance < 8) {
    // A short pattern also repeats at a multiple of its length, which is far enough for words.
    static constexpr u8 kMultiple[] = {0, 8, 8, 9, 8, 10, 12, 14};
    for (const u8* const word_end = to + 8; to != word_end; to++) *to = *(to - distance);
    if (to >= end) return;
    distance = kMultiple[distance];
  }
  do {
    store(to, load<u64>(to - distance));
    store(to + 8, load<u64>(to + 8 - distance));
    to += 16;
  } while (to < end);
}

}  // namespace

i32 LzhDecoder::start(Buffers& buffers) {
  const i32 length = read_head(buffers);
  if (length < 0) return length;
  step_ = Step::kPrefix;
  bits_ = 0;
  bit_count_ = 0;
  missing_ = u32(length);
  has_fixed_tables_ = false;
  filled_ = delivered_ = 0;
  return buffers.in_left == 0 ? CS_INPUT_USED : run(buffers);
}

i32 LzhDecoder::run(Buffers& buffers) {
  if (buffers.in_left == 0 && buffers.out_left == 0) return CS_NOTHING_TO_DO;
  for (i32 result = CS_OK;;) {
    delivered_ += buffers.give(text_ + delivered_, filled_ - delivered_);
    if (delivered_ < filled_) return CS_OUTPUT_FULL;
    if (result == CS_INPUT_USED) return result;
    if (step_ == Step::kEnd) break;
    if (filled_ >= kFullSize) {
      std::memcpy(text_, text_ + filled_ - kWindowSize, kWindowSize);
      filled_ = delivered_ = kWindowSize;
    }
    result = decode(buffers);
    if (result < 0) return result;
  }
  buffers.skip_input(buffers.in_left);
  return CS_END_OF_STREAM;
}

i32 LzhDecoder::decode(Buffers& buffers) {
  BitReader reader(buffers, bits_, bit_count_);
  i32 result = CS_OK;
  while (result == CS_OK && step_ != Step::kEnd && filled_ < kFullSize) result = take_step(reader);
  buffers.skip_input(u32(reader.next() - buffers.in));
  bits_ = reader.unused_bits();
  bit_count_ = reader.unused_count();
  return result;
}

i32 LzhDecoder::take_step(BitReader& reader) {
  switch (step_) {
    case Step::kPrefix:
      return skip_prefix(reader);
    case Step::kBlockHead:
      return read_block_head(reader);
    case Step::kCounts:
      return read_counts(reader);
    case Step::kHeaderCode:
      return read_header_code(reader);
    case Step::kCodeLengths:
      return read_code_lengths(reader);
    default:
      return read_symbols(reader);
  }
}

i32 LzhDecoder::skip_prefix(BitReader& reader) {
  reader.begin_item();
  reader.take(reader.take(2));
  if (!reader.item_arrived()) return CS_INPUT_USED;
  step_ = Step::kBlockHead;
  return CS_OK;
}

i32 LzhDecoder::read_block_head(BitReader& reader) {
  reader.begin_item();
  final_block_ = reader.take(1) != 0;
  const u32 type = reader.take(2);
  if (!reader.item_arrived()) return CS_INPUT_USED;
  if (type == kDynamicBlock) {
    has_fixed_tables_ = false;
    step_ = Step::kCounts;
    return CS_OK;
  }
  if (type != kFixedBlock) return CS_BAD_BLOCK_TYPE;
  // An empty fixed block has ten bits: a stream of them must not cost a pair of tables each.
  if (!std::exchange(has_fixed_tables_, true)) {
    return begin_symbols(kFixedLiteralLengths, kFixedDistanceLengths);
  }
  step_ = Step::kSymbols;
  return CS_OK;
}

i32 LzhDecoder::read_counts(BitReader& reader) {
  reader.begin_item();
  literal_count_ = kFirstLengthSymbol + reader.take(5);
  distance_count_ = 1 + reader.take(5);
  header_count_ = 4 + reader.take(4);
  if (!reader.item_arrived()) return CS_INPUT_USED;
  if (literal_count_ > kLiteralSymbols || distance_count_ > kDistanceSymbols) {
    return CS_TOO_MANY_CODES;
  }
  std::fill_n(lengths_, kHeaderSymbols, 0);
  lengths_read_ = 0;
  step_ = Step::kHeaderCode;
  return CS_OK;
}

i32 LzhDecoder::read_header_code(BitReader& reader) {
  for (; lengths_read_ < header_count_; lengths_read_++) {
    reader.begin_item();
    lengths_[kHeaderOrder[lengths_read_]] = u8(reader.take(3));
    if (!reader.item_arrived()) return CS_INPUT_USED;
  }
  lengths_read_ = 0;
  step_ = Step::kCodeLengths;
  return header_.build({lengths_, kHeaderSymbols});
}

i32 LzhDecoder::read_code_lengths(BitReader& reader) {
  const u32 total = literal_count_ + distance_count_;
  while (lengths_read_ < total) {
    reader.begin_item();
    const u32 symbol = reader.take_code(header_).value;
    const Range run = symbol < kRepeatLast ? Range{1, 0} : kRunRanges[symbol - kRepeatLast];
    const u32 count = run.base + reader.take(run.extra_bits);
    if (!reader.item_arrived()) return CS_INPUT_USED;
    if (count > total - lengths_read_) return CS_INVALID_CODE;
    u8 length = symbol < kRepeatLast ? u8(symbol) : 0;
    if (symbol == kRepeatLast) {
      if (lengths_read_ == 0) return CS_INVALID_CODE;
      length = lengths_[lengths_read_ - 1];
    }
    std::fill_n(lengths_ + lengths_read_, count, length);
    lengths_read_ += count;
  }
  return begin_symbols({lengths_, literal_count_}, {lengths_ + literal_count_, distance_count_});
}

i32 LzhDecoder::begin_symbols(std::span<const u8> literal_lengths,
                              std::span<const u8> distance_lengths) {
  step_ = Step::kSymbols;
  if (const i32 error = literals_.build(literal_lengths)) return error;
  return distances_.build(distance_lengths);
}

// Up to the block's end, or until the text has reached stop.
inline i32 LzhDecoder::expand(BitReader& reader, u8*& next, const u8* stop) {
  while (next < stop) {
    reader.begin_item();
    const Meaning symbol = reader.take_code(literals_);
    if (symbol.kind == Meaning::kPlain) {
      if (!reader.item_arrived()) return CS_INPUT_USED;
      *next++ = u8(symbol.value);
      continue;
    }
    if (symbol.kind != Meaning::kRange) [[unlikely]] {
      if (!reader.item_arrived()) return CS_INPUT_USED;
      if (symbol.kind == Meaning::kInvalid) return CS_INVALID_CODE;
      step_ = final_block_ ? Step::kEnd : Step::kBlockHead;
      break;
    }
    const u32 length = symbol.value + reader.take(symbol.extra_bits);
    const Meaning far = reader.take_code(distances_);
    const u32 distance = (far.value + reader.take(far.extra_bits) - 1) % kWindowSize + 1;
    if (!reader.item_arrived()) return CS_INPUT_USED;
    // In front of this stream's text there is nothing that its sender may see.
    if (far.kind == Meaning::kInvalid || distance > next - text_) return CS_INVALID_CODE;
    copy_match(next, length, distance);
    next += length;
  }
  return CS_OK;
}

i32 LzhDecoder::read_symbols(BitReader& reader) {
  BitReader local = reader;  // which stays in registers while bytes are stored
  u8* next = text_ + filled_;
  const i32 result = expand(local, next, text_ + kFullSize);
  reader = local;
  const u32 produced = u32(next - text_) - filled_;
  if (result < 0) return result;
  if (produced > missing_) return CS_BAD_DATA;
  filled_ += produced;
  missing_ -= produced;
  return step_ == Step::kEnd && missing_ != 0 ? CS_BAD_DATA : result;
}

}  // namespace compression

i32 CsRLzhDecompress(CsWorkArea* area, const u8* in, i32 in_length, u8* out, i32 out_length,
                     i32 options, i32* read, i32* written) {
  using namespace compression;
  return with_buffers(in, in_length, out, out_length, read, written, [&](Buffers& buffers) {
    return (options & CS_FIRST_CALL) != 0 ? begin_state(area->lzh_decoder).start(buffers)
                                          : area->lzh_decoder.run(buffers);
  });
}
