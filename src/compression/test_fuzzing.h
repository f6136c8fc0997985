// test_fuzzing.h
// What the fuzzers of both codecs do. An input is three bytes that choose the pieces and the level,
// then a stream, which is also taken as a text to compress.
#pragma once

#include <cstdio>
#include <cstdlib>

#include "compression/compression_debug.h"
#include "compression/test_streams.h"

inline void require(bool ok, const char* what) {
  if (ok) return;
  std::fprintf(stderr, "%s\n", what);
  std::abort();
}

inline void fuzz_decoder(const Bytes& stream, Pieces pieces) {
  const Outcome whole = decompressed(stream);
  const Outcome cut = decompressed(stream, pieces);
  // Of two faults in one stream, the pieces decide which is met first.
  require(whole.result == cut.result || (whole.result < 0 && cut.result < 0), "results differ");
  require(whole.result < 0 || whole.bytes == cut.bytes, "texts differ");
  if (stream.size() < CS_HEAD_SIZE) return;
  const std::size_t claimed = std::max(0, CsRGetHead(stream.data()));
  require(std::max(whole.bytes.size(), cut.bytes.size()) <= claimed, "more than the head tells");
  require(whole.result != CS_END_OF_STREAM || whole.bytes.size() == claimed, "ended early");
}

inline void fuzz_codec(const u8* data, std::size_t size, i32 algorithm, i32 least_room) {
  if (size <= 3) return;
  CsRSetDebug(8, nullptr);  // no flag that does anything, but the streams lose their random bits
  const Pieces pieces = {1 + data[0], 1 + data[1]};
  const i32 options = algorithm | data[2] % 10 << CS_LEVEL_SHIFT;
  Bytes bytes(data + 3, data + size);

  const Outcome stream = compressed(bytes, options, {pieces.in, std::max(pieces.out, least_room)});
  require(stream.result == CS_END_OF_STREAM, "not compressed");
  require(stream.bytes == compressed(bytes, options).bytes, "the pieces changed the stream");
  const Outcome text = decompressed(stream.bytes, pieces);
  require(text.result == CS_END_OF_STREAM && text.bytes == bytes, "the text did not come back");

  if (bytes.size() > 4) bytes[4] = stream.bytes[4];
  fuzz_decoder(bytes, pieces);
}
