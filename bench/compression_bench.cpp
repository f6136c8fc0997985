// 100,000 lines of 100 bytes, compressed and expanded beside zlib at the levels whose ratios lie
// nearest to ours.
#include <benchmark/benchmark.h>
#include <zlib.h>

#include <cstdio>
#include <cstdlib>
#include <random>
#include <string>
#include <vector>

#include "compare.h"
#include "compression/compressed_streams.h"
#include "compression/compressor_lock.h"

namespace {

using Bytes = std::vector<u8>;

void check(bool ok, const char* what) {
  if (ok) return;
  std::fprintf(stderr, "%s failed\n", what);
  std::exit(1);
}

// Seven fields of 16-bit text and five numbers.
Bytes bookings() {
  const char* carriers[] = {"LH", "AA", "UA", "JL", "SQ", "QF", "AZ", "DL"};
  const char* cities[] = {"Frankfurt", "New York", "Tokyo", "Singapore", "Rome", "Oslo", "Lima"};
  const char* syllables[] = {"an", "ber", "ko", "mil", "ler", "sa", "to", "win", "ro", "di", "ha"};
  const char* currencies[] = {"EUR", "USD", "JPY", "SGD"};
  std::mt19937 random(7);
  const auto one_of = [&](auto& texts) { return std::string(texts[random() % std::size(texts)]); };
  Bytes bytes;
  const auto number = [&](auto value) {
    const u8* first = reinterpret_cast<const u8*>(&value);
    bytes.insert(bytes.end(), first, first + sizeof value);
  };
  const auto text = [&](std::string value, std::size_t width) {
    value.resize(width, ' ');
    for (const char c : value) number(char16_t(c));
  };
  for (i32 line = 0; line < 100'000; line++) {
    text("100", 3);
    text(one_of(carriers), 3);
    text(std::to_string(20240101 + random() % 12 * 100 + random() % 28), 8);
    text(one_of(cities), 10);
    std::string name;
    for (int i = 0; i < 3; i++) name += one_of(syllables);
    text(name, 10);
    text(one_of(currencies), 3);
    text(random() % 10 == 0 ? "X" : " ", 1);
    number(line);
    for (const u32 bound : {5'000, 9, 200'000}) number(i32(random() % bound));
    number(double(random() % 400) / 10);
  }
  return bytes;
}

i32 our_compress(const Bytes& text, Bytes& stream) {
  i32 read, written;
  check(CsRCompress(CompressionHandle().get(), i64(text.size()), text.data(), i32(text.size()),
                    stream.data(), i32(stream.size()), CS_LZH | CS_FIRST_CALL, &read,
                    &written) == CS_END_OF_STREAM,
        "compression");
  return written;
}

void our_expand(const Bytes& stream, i32 size, Bytes& text) {
  i32 read, written;
  check(CsRDecompress(CompressionHandle().get(), stream.data(), size, text.data(), i32(text.size()),
                      CS_FIRST_CALL, &read, &written) == CS_END_OF_STREAM,
        "expansion");
}

z_stream stream_over(const Bytes& in, std::size_t size, Bytes& out) {
  return {.next_in = const_cast<u8*>(in.data()),
          .avail_in = uInt(size),
          .next_out = out.data(),
          .avail_out = uInt(out.size())};
}

// Like us, without a checksum.
uLong zlib_compress(const Bytes& text, Bytes& stream, int level) {
  z_stream z = stream_over(text, text.size(), stream);
  deflateInit2(&z, level, Z_DEFLATED, -15, 8, Z_DEFAULT_STRATEGY);
  check(deflate(&z, Z_FINISH) == Z_STREAM_END, "zlib's compression");
  deflateEnd(&z);
  return z.total_out;
}

void zlib_expand(const Bytes& stream, uLong size, Bytes& text) {
  z_stream z = stream_over(stream, size, text);
  inflateInit2(&z, -15);
  check(inflate(&z, Z_FINISH) == Z_STREAM_END, "zlib's expansion");
  inflateEnd(&z);
}

}  // namespace

int main() {
  const Bytes text = bookings();
  Bytes ours(text.size()), theirs(text.size()), back(text.size());
  const i32 our_size = our_compress(text, ours);
  our_expand(ours, our_size, back);
  check(back == text && text.size() == 10'000'000, "the round trip");

  // The last level that compresses less than we do, and the first that does as well.
  int as_good = 2;
  while (as_good < 9 && zlib_compress(text, theirs, as_good) > uLong(our_size)) as_good++;
  for (const int level : {as_good - 1, as_good}) {
    const uLong size = zlib_compress(text, theirs, level);
    char what[64], other[32];
    std::snprintf(other, sizeof other, "zlib level %d, %.1f %%", level, size * 100.0 / text.size());
    std::snprintf(what, sizeof what, "compress 100,000 lines to %.1f %%",
                  our_size * 100.0 / text.size());
    Bytes scratch(text.size());
    bench::compare(
        what, [&] { benchmark::DoNotOptimize(our_compress(text, scratch)); }, other,
        [&] { benchmark::DoNotOptimize(zlib_compress(text, scratch, level)); });
    bench::compare(
        "expand them", [&] { our_expand(ours, our_size, back); }, other,
        [&] { zlib_expand(theirs, size, back); });
  }
}
