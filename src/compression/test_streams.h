// test_streams.h
// For tests and fuzzers: whole streams, passed through the library in pieces.
#pragma once

#include <vector>

#include "compression/compressed_streams.h"
#include "compression/compressor_lock.h"

using Bytes = std::vector<u8>;

// The input and the output space of each call. A first call has at least enough for the head.
struct Pieces {
  i32 in = 1 << 20;
  i32 out = 1 << 16;
};

struct Outcome {
  i32 result;  // of the last call: CS_INPUT_USED when the input was cut short
  Bytes bytes;
};

// Every call gets blocks of the heap of the exact size, where a sanitizer sees each overrun.
template <class Call>
Outcome run_in_pieces(const Bytes& input, Pieces first, Pieces later, Call call) {
  const CompressionHandle handle;
  Outcome outcome = {CS_INPUT_USED, {}};
  auto at = input.begin();
  for (i32 options = CS_FIRST_CALL;; options = 0) {
    const Pieces pieces = options == CS_FIRST_CALL ? first : later;
    Bytes in(at, at + std::min<i64>(pieces.in, input.end() - at));
    in.reserve(1);  // so that it has an address
    Bytes out(pieces.out);
    i32 read, written;
    outcome.result = call(handle.get(), in.data(), i32(in.size()), out.data(), pieces.out, options,
                          &read, &written);
    at += read;
    outcome.bytes.insert(outcome.bytes.end(), out.begin(), out.begin() + written);
    if (outcome.result <= CS_END_OF_STREAM) return outcome;
    if (outcome.result == CS_INPUT_USED && in.empty()) return outcome;
  }
}

inline Outcome compressed(const Bytes& text, i32 options, Pieces pieces = {}) {
  return run_in_pieces(
      text, {pieces.in, std::max(pieces.out, CS_HEAD_SIZE)}, pieces,
      [&](i32 handle, const u8* in, i32 size, u8* out, i32 room, i32 first, auto... counts) {
        return CsRCompress(handle, i64(text.size()), in, size, out, room, options | first,
                           counts...);
      });
}

inline Outcome decompressed(const Bytes& stream, Pieces pieces = {}) {
  return run_in_pieces(stream, {std::max(pieces.in, CS_HEAD_SIZE), pieces.out}, pieces,
                       CsRDecompress);
}

// Words of a small vocabulary between runs and noise; the same for the same arguments.
inline Bytes sample_text(u32 size, u32 seed = 1) {
  const auto random = [&](u32 bound) {
    return ((seed = seed * 1664525 + 1013904223) >> 8) % bound;
  };
  Bytes text;
  while (text.size() < size) {
    const u32 kind = random(100), word = random(1 + random(600));
    if (kind == 0) text.insert(text.end(), random(400), u8(word % 2 * ' '));
    for (u32 i = 0; i < 2 + word % 11; i++) {
      text.push_back(u8(kind < 8 ? random(256) : 'a' + (word * (i + 3) + word / 7 * i * i) % 26));
    }
  }
  text.resize(size);
  return text;
}

inline Bytes noise(u32 size, u32 values = 256) {
  Bytes bytes(size);
  u64 state = size;
  for (u8& byte : bytes) byte = u8(((state = state * 6364136223846793005 + 1) >> 40) % values);
  return bytes;
}

// A stream, written field by field behind its head.
class StreamBuilder {
 public:
  StreamBuilder(u32 length, i32 algorithm, u8 parameter) : bytes(CS_HEAD_SIZE) {
    CsRSetHead(bytes.data(), length, u8(CS_HEAD_VERSION_1 | algorithm), parameter);
  }
  StreamBuilder& field(u32 value, u32 bits) {
    for (u32 i = 0; i < bits; i++, used_++) {
      if (used_ % 8 == 0) bytes.push_back(0);
      bytes.back() |= u8((value >> i & 1) << used_ % 8);
    }
    return *this;
  }
  StreamBuilder& code(u32 value, u32 bits) {  // its highest bit first
    while (bits-- > 0) field(value >> bits, 1);
    return *this;
  }

  Bytes bytes;

 private:
  u32 used_ = 0;
};
