#include "compression/lzh_decoding_tables.h"

#include "compression/lzh_alphabets.h"
#include "compression/stream_format.h"

namespace compression {
namespace {

Meaning meaning_of(Alphabet alphabet, u32 symbol, u8 code_bits) {
  const auto plain = [&](Meaning::Kind kind) { return Meaning{u16(symbol), code_bits, 0, kind}; };
  const auto one_of = [&](std::span<const Range> ranges, u32 index) {
    if (index >= ranges.size()) return plain(Meaning::kInvalid);
    return Meaning{ranges[index].base, code_bits, ranges[index].extra_bits, Meaning::kRange};
  };
  if (alphabet == Alphabet::kDistances) return one_of(kDistanceRanges, symbol);
  if (alphabet == Alphabet::kHeader || symbol < kEndOfBlock) return plain(Meaning::kPlain);
  if (symbol == kEndOfBlock) return plain(Meaning::kBlockEnd);
  return one_of(kLengthRanges, symbol - kFirstLengthSymbol);
}

// Into each entry of a table whose index begins with the code.
void spread(Meaning* table, u32 table_bits, u32 code, u32 code_bits, Meaning meaning) {
  for (u32 index = code; index < 1u << table_bits; index += 1 << code_bits) table[index] = meaning;
}

}  // namespace

template <Alphabet alphabet>
i32 DecodingTable<alphabet>::build(std::span<const u8> lengths) {
  constexpr u32 kFirstSize = 1 << kFirstBits;
  u16 codes[kFixedLiteralLengths.size()];
  if (!assign_codes(lengths, codes)) return CS_BAD_DATA;

  // Long codes that begin alike share a second table, as wide as the longest of them needs.
  u8 longest[kFirstSize] = {};
  for (u32 s = 0; s < lengths.size(); s++) {
    u8& known = longest[codes[s] % kFirstSize];
    known = std::max(known, lengths[s]);
  }
  u32 used = kFirstSize;
  for (u32 s = 0; s < lengths.size(); s++) {
    if (lengths[s] == 0) continue;
    const Meaning meaning = meaning_of(alphabet, s, lengths[s]);
    if (lengths[s] <= kFirstBits) {
      spread(entries_, kFirstBits, codes[s], lengths[s], meaning);
      continue;
    }
    const u32 first = codes[s] % kFirstSize;
    if (longest[first] != 0) {
      const u8 bits = u8(longest[first] - kFirstBits);
      entries_[first] = {u16(used), 0, bits, Meaning::kSecondLook};
      longest[first] = 0;
      used += 1 << bits;
      if (used > kSize) return CS_TABLES_TOO_LARGE;
    }
    spread(entries_ + entries_[first].value, entries_[first].extra_bits, codes[s] >> kFirstBits,
           lengths[s] - kFirstBits, meaning);
  }
  return CS_OK;
}

template class DecodingTable<Alphabet::kLiterals>;
template class DecodingTable<Alphabet::kDistances>;
template class DecodingTable<Alphabet::kHeader>;

}  // namespace compression
