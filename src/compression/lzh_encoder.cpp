#include "compression/lzh_encoder.h"

#include <chrono>

#include "compression/compression_debug.h"
#include "compression/work_area.h"

namespace compression {
namespace {

struct Effort {
  u32 good_length;  // behind a match so long, a quarter of the chain is searched
  u32 lazy_limit;   // behind a match so long, no better one is sought
  u32 chain_limit;
};

constexpr Effort kEffortOfLevel[] = {
    {},           {4, 4, 16},    {6, 8, 16},    {8, 16, 32},     {8, 32, 64},
    {8, 64, 128}, {8, 128, 256}, {8, 128, 512}, {32, 258, 1024}, {32, 258, 4096}};
constexpr u32 kDefaultLevel = 2;
constexpr u32 kFirstLevelWithEarlyBlocks = 3;
constexpr u32 kSymbolsBetweenEstimates = 4096;
constexpr u32 kNoMatch = kMinMatch - 1;
constexpr u32 kTooFarForShortest = 4096;  // three literals are cheaper

// Any value will do and nothing secret depends on it, so the clock is random enough.
u32 five_random_bits() {
  const u64 now = u64(std::chrono::steady_clock::now().time_since_epoch().count());
  return u32(now * 0x9E3779B97F4A7C15 >> 59);
}

inline u32 equal_bytes(const u8* a, const u8* b) {
  for (u32 count = 0; count < kMaxMatch; count += 8) {
    const u64 difference = load<u64>(a + count) ^ load<u64>(b + count);
    if (difference != 0) return std::min(count + std::countr_zero(difference) / 8, kMaxMatch);
  }
  return kMaxMatch;
}

}  // namespace

i32 LzhEncoder::start(Buffers& buffers, i64 length, i32 options) {
  level_ = u32(options >> CS_LEVEL_SHIFT);
  if (level_ == 0 || level_ >= std::size(kEffortOfLevel)) level_ = kDefaultLevel;
  if (const i32 error = write_head(buffers, length, CS_HEAD_LZH, u8(level_))) return error;

  const u32 prefix = CsRDebugFlags() == 0 ? five_random_bits() : 0;
  const u32 prefix_bits = 2 + prefix % 4;
  block_.start(prefix % (1 << prefix_bits), prefix_bits);
  untaken_ = u32(length);
  position_ = end_ = block_start_ = 0;
  finished_ = deferred_ = false;
  match_ = {kNoMatch, 0};
  std::ranges::fill(heads_, 0);
  // What an earlier stream left behind the data must not steer the last matches.
  std::fill_n(window_ + std::min(untaken_, 2 * kWindowSize), sizeof window_ - 2 * kWindowSize, 0);
  return buffers.out_left == 0 ? CS_OUTPUT_FULL : run(buffers);
}

i32 LzhEncoder::run(Buffers& buffers) {
  if (block_.has_pending()) {
    block_.deliver(buffers);
    if (buffers.out_left == 0) return CS_OUTPUT_FULL;
  }
  while (!finished_) {
    if (!fill_window(buffers)) return CS_INPUT_USED;
    if (position_ == end_) {
      if (deferred_) block_.add_literal(window_[position_ - 1]);
      finished_ = true;
    } else if (!collect_symbols()) {
      continue;
    }
    block_.write_block(finished_);
    block_.deliver(buffers);
    if (block_.has_pending()) return CS_OUTPUT_FULL;
  }
  return CS_END_OF_STREAM;
}

// False when there is too little ahead to go on, and the caller has no more for now.
bool LzhEncoder::fill_window(Buffers& buffers) {
  while (end_ - position_ < kMinLookahead && untaken_ > 0) {
    if (buffers.in_left == 0) return false;
    if (end_ == 2 * kWindowSize) slide_window();
    const u32 taken = buffers.take(window_ + end_, std::min(2 * kWindowSize - end_, untaken_));
    end_ += taken;
    untaken_ -= taken;
  }
  return true;
}

void LzhEncoder::slide_window() {
  std::memcpy(window_, window_ + kWindowSize, kWindowSize);
  position_ -= kWindowSize;
  end_ -= kWindowSize;
  block_start_ -= kWindowSize;
  constexpr u16 kStep = kWindowSize;
  for (u16& head : heads_) head = head >= kStep ? u16(head - kStep) : u16{0};
  for (u16& link : links_) link = link >= kStep ? u16(link - kStep) : u16{0};
}

// Answers the last position with the same hash value.
inline u32 LzhEncoder::insert(u32 position) {
  const u8* bytes = window_ + position;
  u16& head = heads_[u32(bytes[0] << 10 ^ bytes[1] << 5 ^ bytes[2]) % kHashSize];
  const u16 before = head;
  links_[position % kWindowSize] = before;
  head = u16(position);
  return before;
}

inline LzhEncoder::Match LzhEncoder::longest_match(u32 position, u32 candidate, u32 to_beat,
                                                   u32 budget) const {
  const u8* text = window_ + position;
  const u32 limit = position > kMaxDistance ? position - kMaxDistance : 0;
  Match best = {to_beat, 0};
  // A longer match agrees in the four bytes (at first three) that end one behind the best so far.
  // Most candidates fail this one comparison.
  u32 probe_at = std::max(to_beat, kMinMatch) - kMinMatch;
  u32 probe_mask = to_beat < kMinMatch ? 0xFFFFFF : 0xFFFFFFFF;
  u32 probe = load<u32>(text + probe_at);
  do {
    if (((load<u32>(window_ + probe_at + candidate) ^ probe) & probe_mask) == 0) {
      const u32 length = equal_bytes(text, window_ + candidate);
      if (length > best.length) {
        best = {length, position - candidate};
        if (length == kMaxMatch) break;
        probe_at = length - kMinMatch;
        probe_mask = 0xFFFFFFFF;
        probe = load<u32>(text + probe_at);
      }
    }
    candidate = links_[candidate % kWindowSize];
  } while (candidate > limit && --budget != 0);
  return best;
}

inline bool LzhEncoder::block_is_due(u32 position) const {
  const u32 count = block_.symbol_count();
  return count == LzhBlockWriter::kMaxSymbols ||
         (count % kSymbolsBetweenEstimates == 0 && level_ >= kFirstLevelWithEarlyBlocks &&
          block_.is_worth_ending(position - block_start_));
}

// Goes on as far as the window's data allows, or until a block is due, which it answers.
bool LzhEncoder::collect_symbols() {
  const Effort effort = kEffortOfLevel[level_];
  const u32 end = end_;
  const u32 stop = untaken_ == 0 ? end : end - kMinLookahead + 1;
  u32 position = position_;
  Match match = match_;
  bool deferred = deferred_;
  bool due = false;
  for (; position < stop && !due; position++) {
    const u32 candidate = insert(position);
    const Match before = match;
    match.length = kNoMatch;
    if (before.length < effort.lazy_limit && candidate != 0 &&
        position - candidate <= kMaxDistance) {
      const u32 budget = effort.chain_limit / (before.length >= effort.good_length ? 4 : 1);
      match = longest_match(position, candidate, before.length, budget);
      match.length = std::min(match.length, end - position);
      if (match.length == kMinMatch && match.distance > kTooFarForShortest) match.length = kNoMatch;
    }
    if (before.length >= kMinMatch && match.length <= before.length) {
      block_.add_match(before.length, before.distance);
      due = block_is_due(position);
      for (const u32 last = position + before.length - 2; position < last;) insert(++position);
      match.length = kNoMatch;
      deferred = false;
    } else if (deferred) {
      block_.add_literal(window_[position - 1]);
      due = block_is_due(position);
    } else {
      deferred = true;
    }
  }
  if (due) block_start_ = position - 1;
  position_ = position;
  match_ = match;
  deferred_ = deferred;
  return due;
}

}  // namespace compression

i32 CsRLzhCompress(CsWorkArea* area, i64 length, const u8* in, i32 in_length, u8* out,
                   i32 out_length, i32 options, i32* read, i32* written) {
  using namespace compression;
  return with_buffers(in, in_length, out, out_length, read, written, [&](Buffers& buffers) {
    return (options & CS_FIRST_CALL) != 0
               ? begin_state(area->lzh_encoder).start(buffers, length, options)
               : area->lzh_encoder.run(buffers);
  });
}
