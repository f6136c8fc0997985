#include "compression/lzc_codec.h"

#include <utility>

#include "compression/work_area.h"

namespace compression {
namespace {

constexpr u32 kByteCodes = 256;
constexpr u32 kClear = 256;
constexpr i32 kNone = -1;
constexpr u8 kBlockMode = 0x80;  // in the head's parameter, beside the largest width
constexpr u8 kWidthBits = 0x1F;
constexpr u32 kCheckInterval = 4096;

}  // namespace

// ---- Encoder ---------------------------------------------------------------------------------

i32 LzcEncoder::start(Buffers& buffers, i64 length) {
  if (length < 1) return CS_BAD_LENGTH;
  if (const i32 error = write_head(buffers, length, CS_HEAD_LZC, kBlockMode | kLzcMaxWidth)) {
    return error;
  }
  step_ = Step::kRunning;
  width_.reset();
  prefix_ = kNone;
  length_ = u32(length);
  bytes_read_ = rest_size_ = 0;
  bytes_written_ = CS_HEAD_SIZE;
  check_point_ = kCheckInterval;
  group_ = {};
  empty_table();
  return buffers.in_left == 0 ? CS_INPUT_USED : run(buffers);
}

void LzcEncoder::empty_table() {
  std::ranges::fill(keys_, kNone);
  next_code_ = kClear + 1;
  best_ratio_ = 0;
}

i32 LzcEncoder::run(Buffers& buffers) {
  if (rest_size_ > buffers.out_left) return CS_OUTPUT_TOO_SMALL;
  rest_size_ -= buffers.give(rest_, rest_size_);
  while (rest_size_ == 0) {
    if (step_ == Step::kFlushed) return CS_END_OF_STREAM;
    if (step_ == Step::kLastCodeWritten) {
      write_group(buffers, (group_.bit_offset + 7) / 8);
      step_ = Step::kFlushed;
    } else if (step_ == Step::kClearDue) {
      CsRLzcPutCode(buffers, kClear);
      step_ = Step::kRunning;
    } else if (bytes_read_ == length_) {
      CsRLzcPutCode(buffers, u32(prefix_));
      step_ = Step::kLastCodeWritten;
    } else if (buffers.in_left == 0) {
      return CS_INPUT_USED;
    } else {
      take_byte(buffers);
    }
  }
  return CS_OUTPUT_FULL;
}

// The slot that holds the key, or the one that shall.
i32 LzcEncoder::find_slot(i32 key, i32 slot) const {
  if (keys_[slot] == key || keys_[slot] == kNone) return slot;
  const i32 step = slot == 0 ? 1 : kHashSize - slot;
  // Callers rely on: the key 0 (two zero bytes) counts as free here. That costs a little ratio.
  do {
    slot -= step;
    if (slot < 0) slot += kHashSize;
  } while (keys_[slot] != key && keys_[slot] > 0);
  return slot;
}

void LzcEncoder::take_byte(Buffers& buffers) {
  const i32 byte = *buffers.in;
  buffers.skip_input(1);
  bytes_read_++;
  const i32 prefix = std::exchange(prefix_, byte);
  if (prefix == kNone) return;
  const i32 key = (byte << kLzcMaxWidth) + prefix;
  const i32 slot = find_slot(key, byte << 5 ^ prefix);
  if (keys_[slot] == key) {
    prefix_ = codes_[slot];
    return;
  }
  CsRLzcPutCode(buffers, u32(prefix));
  if (next_code_ < kLzcCodes) {
    keys_[slot] = key;
    codes_[slot] = u16(next_code_++);
  } else if (bytes_read_ >= check_point_ && !CsRLzcCheckRatio()) {
    empty_table();
    step_ = Step::kClearDue;
  }
}

// Whether the full table still serves: the ratio has improved since the last check.
bool LzcEncoder::CsRLzcCheckRatio() {
  check_point_ = bytes_read_ + kCheckInterval;
  // A table is full after thousands of codes, so more than 256 bytes have been written.
  const u32 ratio = u32(bytes_read_ < 0x800000 ? bytes_read_ * 256 / bytes_written_
                                               : bytes_read_ / (bytes_written_ / 256));
  return ratio > std::exchange(best_ratio_, ratio);
}

void LzcEncoder::CsRLzcPutCode(Buffers& buffers, u32 code) {
  u8* const place = group_.bytes + group_.bit_offset / 8;
  store(place, *place | code << group_.bit_offset % 8);
  group_.bit_offset += width_.bits;
  const bool outgrown = next_code_ > width_.max_code;
  if (group_.bit_offset == 8 * width_.bits || outgrown || code == kClear) {
    write_group(buffers, width_.bits);
  }
  if (code == kClear) width_.reset();
  if (outgrown) width_.grow(kLzcMaxWidth);
}

void LzcEncoder::write_group(Buffers& buffers, u32 size) {
  const u32 given = buffers.give(group_.bytes, size);
  rest_size_ = size - given;
  std::memcpy(rest_, group_.bytes + given, rest_size_);
  bytes_written_ += size;
  group_ = {};
}

// ---- Decoder ---------------------------------------------------------------------------------

i32 LzcDecoder::start(Buffers& buffers) {
  const u8* const head = buffers.in;
  const i32 length = read_head(buffers);
  if (length < 0) return length;
  largest_width_ = head_parameter(head) & kWidthBits;
  if (largest_width_ > kLzcMaxWidth) return CS_CODES_TOO_WIDE;
  block_mode_ = (head_parameter(head) & kBlockMode) != 0;
  missing_ = u32(length);
  width_.reset();
  next_code_ = block_mode_ ? kClear + 1 : kByteCodes;
  previous_ = kNone;
  group_ = {};
  group_size_ = group_arrived_ = undelivered_ = 0;
  if (buffers.out_left == 0) return CS_OUTPUT_FULL;
  return buffers.in_left == 0 ? CS_INPUT_USED : run(buffers);
}

i32 LzcDecoder::run(Buffers& buffers) {
  if (buffers.out_left == 0) return CS_OUTPUT_TOO_SMALL;
  const bool without_input = buffers.in_left == 0;
  while (true) {
    const u32 given =
        buffers.give(std::end(string_) - undelivered_, std::min(undelivered_, missing_));
    undelivered_ -= given;
    missing_ -= given;
    if (missing_ == 0) return CS_END_OF_STREAM;
    if (buffers.out_left == 0) return CS_OUTPUT_FULL;

    const i32 code = CsRLzcGetCode(buffers, without_input);
    if (code == kNone) return CS_INPUT_USED;
    if (block_mode_ && code == kClear && previous_ != kNone) {
      width_.reset();
      next_code_ = kClear + 1;
      previous_ = kNone;
    } else if (!expand(u32(code))) {
      return CS_INVALID_CODE;
    } else if (next_code_ > width_.max_code) {
      width_.grow(largest_width_);
    } else {
      continue;
    }
    group_.bit_offset = 8 * group_size_;  // the rest of the group is padding
  }
}

// kNone when its bits have not arrived.
i32 LzcDecoder::CsRLzcGetCode(Buffers& buffers, bool accept_short_group) {
  while (true) {
    group_arrived_ += buffers.take(group_.bytes + group_arrived_, group_size_ - group_arrived_);
    if (group_arrived_ < group_size_) {
      if (accept_short_group && group_.bit_offset + width_.bits <= 8 * group_arrived_) break;
      return kNone;
    }
    if (group_.bit_offset < 8 * group_size_) break;
    group_size_ = width_.bits;
    group_arrived_ = group_.bit_offset = 0;
  }
  const u32 bits = load<u32>(group_.bytes + group_.bit_offset / 8) >> group_.bit_offset % 8;
  group_.bit_offset += width_.bits;
  return i32(bits & ((1u << width_.bits) - 1));
}

// Spells the code's string backwards and learns the next one. An entry's prefix is always a lower
// code, so the walk ends, and no string is as long as the table.
bool LzcDecoder::expand(u32 code) {
  const bool learns = previous_ != kNone && next_code_ < 1u << largest_width_;
  const u32 known = previous_ == kNone ? kByteCodes : next_code_ + learns;
  if (code >= known) return false;

  u8* first = std::end(string_);
  u32 rest = code;
  if (code == next_code_) {  // the very string that is being learnt
    *--first = first_byte_;
    rest = u32(previous_);
  }
  for (; rest >= kByteCodes; rest = prefixes_[rest]) *--first = suffixes_[rest];
  *--first = first_byte_ = u8(rest);
  undelivered_ = u32(std::end(string_) - first);

  if (learns) {
    prefixes_[next_code_] = u16(previous_);
    suffixes_[next_code_++] = first_byte_;
  }
  previous_ = i32(code);
  return true;
}

}  // namespace compression

i32 CsRLzcCompress(CsWorkArea* area, i64 length, const u8* in, i32 in_length, u8* out,
                   i32 out_length, i32 options, i32* read, i32* written) {
  using namespace compression;
  return with_buffers(in, in_length, out, out_length, read, written, [&](Buffers& buffers) -> i32 {
    const bool first = (options & CS_FIRST_CALL) != 0;
    if (!first || in_length > 0) {
      if (in == nullptr || out == nullptr) return CS_MISSING_BUFFER;
      if (in == out) return CS_SAME_BUFFER;
    }
    return first ? begin_state(area->lzc_encoder).start(buffers, length)
                 : area->lzc_encoder.run(buffers);
  });
}

i32 CsRLzcDecompress(CsWorkArea* area, const u8* in, i32 in_length, u8* out, i32 out_length,
                     i32 options, i32* read, i32* written) {
  using namespace compression;
  return with_buffers(in, in_length, out, out_length, read, written, [&](Buffers& buffers) {
    return (options & CS_FIRST_CALL) != 0 ? begin_state(area->lzc_decoder).start(buffers)
                                          : area->lzc_decoder.run(buffers);
  });
}
