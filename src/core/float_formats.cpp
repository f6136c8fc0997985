#include "core/float_formats.h"

#include <bit>
#include <cstring>
#include <limits>

static_assert(std::numeric_limits<double>::is_iec559 && std::bit_cast<u64>(-0.0) == u64{1} << 63,
              "a double is an IEEE number in the byte order of an integer");

namespace {

constexpr bool kLittleEndian = std::endian::native == std::endian::little;

u64 big_endian_at(const void* bytes) {
  u64 value;
  std::memcpy(&value, bytes, sizeof value);
  return kLittleEndian ? __builtin_bswap64(value) : value;
}

void* store(void* bytes, u64 value) { return std::memcpy(bytes, &value, sizeof value); }

constexpr u64 low_bits(u64 value, int count) { return value & ((u64{1} << count) - 1); }

}  // namespace

void* ox_flconv_from_ieee_be(void* native, const void* big_endian) {
  return store(native, big_endian_at(big_endian));
}

void* ox_flconv_to_ieee_be(void* big_endian, const void* native) {
  return ox_flconv_from_ieee_be(big_endian, native);  // the exchange of bytes is its own inverse
}

// The value is 16^(exponent - 64) * fraction / 2^56, always within a double's normal range.
void* ox_flconv_from_ibm(void* native, const void* ibm) {
  constexpr int kFractionBits = 56;
  constexpr int kIbmBias = 64;
  constexpr int kMantissaBits = 52;
  constexpr int kIeeeBias = 1023;

  const u64 bits = big_endian_at(ibm);
  const u64 sign = bits & u64{1} << 63;
  const u64 fraction = low_bits(bits, kFractionBits);
  if (fraction == 0) return store(native, sign);

  const int leading_bit = std::bit_width(fraction) - 1;
  if (leading_bit < kMantissaBits) return nullptr;  // its first hexadecimal digit is 0
  const int power_of_16 = static_cast<int>(low_bits(bits >> kFractionBits, 7)) - kIbmBias;
  const auto exponent = static_cast<u64>(4 * power_of_16 - kFractionBits + leading_bit + kIeeeBias);
  const u64 mantissa = low_bits(fraction >> (leading_bit - kMantissaBits), kMantissaBits);
  return store(native, sign | exponent << kMantissaBits | mantissa);
}

i32 ox_flconv_byteorder() { return kLittleEndian ? 7 : 0; }
