#include "text/ascii_and_ebcdic.h"

#include <algorithm>
#include <array>
#include <atomic>

#include "text/text16.h"

namespace {

// Code page 500, except that a control character without a use here and the soft hyphen are blanks.
// clang-format off
constexpr u8 kUnitOfEbcdic[256] = {
    0x00, 0x01, 0x02, 0x03, 0x20, 0x09, 0x20, 0x7F, 0x20, 0x20, 0x20, 0x0B, 0x0C, 0x0D, 0x0E, 0x0F,  // 00
    0x10, 0x11, 0x12, 0x13, 0x20, 0x20, 0x08, 0x20, 0x18, 0x19, 0x20, 0x20, 0x1C, 0x20, 0x20, 0x20,  // 10
    0x20, 0x20, 0x20, 0x20, 0x20, 0x0A, 0x17, 0x1B, 0x20, 0x20, 0x20, 0x20, 0x20, 0x05, 0x06, 0x07,  // 20
    0x20, 0x20, 0x16, 0x20, 0x20, 0x20, 0x20, 0x04, 0x20, 0x20, 0x20, 0x20, 0x14, 0x15, 0x20, 0x1A,  // 30
    0x20, 0xA0, 0xE2, 0xE4, 0xE0, 0xE1, 0xE3, 0xE5, 0xE7, 0xF1, 0x5B, 0x2E, 0x3C, 0x28, 0x2B, 0x21,  // 40
    0x26, 0xE9, 0xEA, 0xEB, 0xE8, 0xED, 0xEE, 0xEF, 0xEC, 0xDF, 0x5D, 0x24, 0x2A, 0x29, 0x3B, 0x5E,  // 50
    0x2D, 0x2F, 0xC2, 0xC4, 0xC0, 0xC1, 0xC3, 0xC5, 0xC7, 0xD1, 0xA6, 0x2C, 0x25, 0x5F, 0x3E, 0x3F,  // 60
    0xF8, 0xC9, 0xCA, 0xCB, 0xC8, 0xCD, 0xCE, 0xCF, 0xCC, 0x60, 0x3A, 0x23, 0x40, 0x27, 0x3D, 0x22,  // 70
    0xD8, 0x61, 0x62, 0x63, 0x64, 0x65, 0x66, 0x67, 0x68, 0x69, 0xAB, 0xBB, 0xF0, 0xFD, 0xFE, 0xB1,  // 80
    0xB0, 0x6A, 0x6B, 0x6C, 0x6D, 0x6E, 0x6F, 0x70, 0x71, 0x72, 0xAA, 0xBA, 0xE6, 0xB8, 0xC6, 0xA4,  // 90
    0xB5, 0x7E, 0x73, 0x74, 0x75, 0x76, 0x77, 0x78, 0x79, 0x7A, 0xA1, 0xBF, 0xD0, 0xDD, 0xDE, 0xAE,  // A0
    0xA2, 0xA3, 0xA5, 0xB7, 0xA9, 0xA7, 0xB6, 0xBC, 0xBD, 0xBE, 0xAC, 0x7C, 0xAF, 0xA8, 0xB4, 0xD7,  // B0
    0x7B, 0x41, 0x42, 0x43, 0x44, 0x45, 0x46, 0x47, 0x48, 0x49, 0x20, 0xF4, 0xF6, 0xF2, 0xF3, 0xF5,  // C0
    0x7D, 0x4A, 0x4B, 0x4C, 0x4D, 0x4E, 0x4F, 0x50, 0x51, 0x52, 0xB9, 0xFB, 0xFC, 0xF9, 0xFA, 0xFF,  // D0
    0x5C, 0xF7, 0x53, 0x54, 0x55, 0x56, 0x57, 0x58, 0x59, 0x5A, 0xB2, 0xD4, 0xD6, 0xD2, 0xD3, 0xD5,  // E0
    0x30, 0x31, 0x32, 0x33, 0x34, 0x35, 0x36, 0x37, 0x38, 0x39, 0xB3, 0xDB, 0xDC, 0xD9, 0xDA, 0x20,  // F0
};
// clang-format on

constexpr u8 kEbcdicBlank = 0x40;
constexpr u8 kEbcdicSubstitute = 0x7B;  // '#'

constexpr std::array<u8, 256> kEbcdicOfUnit = [] {
  std::array<u8, 256> table{};
  table.fill(kEbcdicBlank);
  for (int byte = 0; byte < 256; byte++) {
    const u8 unit = kUnitOfEbcdic[byte];
    if (unit != ' ') table[unit] = static_cast<u8>(byte);
  }
  return table;
}();

// ---- Single characters -------------------------------------------------------------------------

constexpr VEM_UC kLastAscii = 0x7F;
constexpr VEM_UC kLastLatin1 = 0xFF;

u8 ascii_or(VEM_UC unit, u8 substitute) {
  return unit <= kLastAscii ? static_cast<u8>(unit) : substitute;
}
u8 ascii_of(VEM_UC unit) { return ascii_or(unit, '#'); }

u8 ebcdic_or(VEM_UC unit, u8 substitute) {
  return unit <= kLastLatin1 ? kEbcdicOfUnit[unit] : substitute;
}
u8 ebcdic_of(VEM_UC unit) { return ebcdic_or(unit, kEbcdicSubstitute); }

u8 ebcdic_of_ascii(u8 ascii) {
  return ascii <= kLastAscii ? kEbcdicOfUnit[ascii] : kEbcdicSubstitute;
}
u8 ascii_of_ebcdic(u8 ebcdic) { return ascii_of(kUnitOfEbcdic[ebcdic]); }

VEM_UC unit_of_byte(u8 byte) { return byte; }
VEM_UC unit_of_ebcdic(u8 ebcdic) { return kUnitOfEbcdic[ebcdic]; }

// Characters that the functions for single ones have replaced.
std::atomic<u32> ascii_substitutes;
std::atomic<u32> ebcdic_substitutes;

u8 counted(u8 byte, bool replaced, std::atomic<u32>& substitutes) {
  if (replaced) substitutes.fetch_add(1, std::memory_order_relaxed);
  return byte;
}

// ---- Counted texts and strings -----------------------------------------------------------------

u8* bytes_of(void* text) { return static_cast<u8*>(text); }
const u8* bytes_of(const void* text) { return static_cast<const u8*>(text); }

template <typename To, typename From, typename Map>
void convert(To* output, const From* text, i32 n, Map map) {
  std::transform(text, text + count_of(n), output, map);
}

// Every table gives 0 for 0, so the terminator is converted with the rest.
template <typename To, typename From, typename Map>
void convert_string(To* output, const From* string, Map map) {
  do {
    *output++ = map(*string);
  } while (*string++ != 0);
}

// Stops at the first unit above the last one allowed; the number converted.
template <typename Map>
std::size_t convert_up_to(VEM_UC last, u8* output, const VEM_UC* text, std::size_t n, Map map) {
  const VEM_UC* const stop = std::find_if(text, text + n, [=](VEM_UC unit) { return unit > last; });
  std::transform(text, stop, output, map);
  return static_cast<std::size_t>(stop - text);
}

template <typename Map>
i32 convert_string_up_to(VEM_UC last, u8* output, const VEM_UC* string, Map map) {
  const std::size_t length = strlenU16(string);
  const std::size_t converted = convert_up_to(last, output, string, length, map);
  output[converted] = 0;
  return converted < length ? 1 : 0;
}

}  // namespace

// ---- ASCII -------------------------------------------------------------------------------------

void rscpb7_bytes_to_u16(VEM_UC* output, const void* bytes, i32 n) {
  convert(output, bytes_of(bytes), n, unit_of_byte);
}

void rscpb7_str_to_u16(VEM_UC* output, const char* string) {
  convert_string(output, bytes_of(string), unit_of_byte);
}

u8 rscpb7_u16_to_byte(VEM_UC unit) { return ascii_of(unit); }

void rscpb7_u16_to_bytes(void* output, const VEM_UC* units, i32 n) {
  convert(bytes_of(output), units, n, ascii_of);
}

void rscpb7_u16_str_to_bytes(char* output, const VEM_UC* string) {
  convert_string(output, string, ascii_of);
}

u8 rscpa7_byte_to_byte(u8 byte) { return rscpa7_u16_to_byte(byte); }

u8 rscpa7_u16_to_byte(VEM_UC unit) {
  return counted(ascii_of(unit), unit > kLastAscii, ascii_substitutes);
}

u32 rscpa7_get_count() { return ascii_substitutes; }
void rscpa7_reset_count() { ascii_substitutes = 0; }

void rscpa7_str_to_u16(VEM_UC* output, const char* string) { rscpb7_str_to_u16(output, string); }

void rscpa7_bytes_to_u16(VEM_UC* output, const void* bytes, i32 n) {
  rscpb7_bytes_to_u16(output, bytes, n);
}

i32 rscpa7_strn_to_u16(VEM_UC* output, const char* string, i32 n) {
  for (i32 i = 0; i < n; i++) {
    output[i] = static_cast<u8>(string[i]);
    if (string[i] == 0) return i;
  }
  return std::max(n, 0);
}

void rscpa7_u16_to_bytes(void* output, const VEM_UC* units, i32 n) {
  rscpb7_u16_to_bytes(output, units, n);
}

void rscpa7_u16_str_to_bytes(char* output, const VEM_UC* string, VEM_UC replacement) {
  const u8 substitute = ascii_of(replacement);
  convert_string(output, string, [=](VEM_UC unit) { return ascii_or(unit, substitute); });
}

void rscpa7_u16_to_bytes_repl(void* output, const VEM_UC* units, i32 n, VEM_UC replacement) {
  const u8 substitute = ascii_of(replacement);
  convert(bytes_of(output), units, n, [=](VEM_UC unit) { return ascii_or(unit, substitute); });
}

i32 rscpa7_u16_str_to_bytes_chk(char* output, const VEM_UC* string) {
  return convert_string_up_to(kLastAscii, bytes_of(output), string, ascii_of);
}

i32 rscpa7_u16_to_bytes_chk(void* output, const VEM_UC* units, i32 n) {
  const std::size_t length = count_of(n);
  return convert_up_to(kLastAscii, bytes_of(output), units, length, ascii_of) < length ? 1 : 0;
}

// ---- EBCDIC ------------------------------------------------------------------------------------

VEM_UC rscpc4_byte_to_u16(u8 ebcdic) { return unit_of_ebcdic(ebcdic); }
bool rscpc4_byte_defined(u8 ebcdic) { return unit_of_ebcdic(ebcdic) != 0; }

u8 rscpc4_u16_to_byte(VEM_UC unit) {
  return counted(ebcdic_of(unit), unit > kLastLatin1, ebcdic_substitutes);
}

u8 rscpc4_latin1_to_ebcdic_byte(u8 byte) { return ebcdic_of(byte); }

u8 rscpc4_ascii_to_ebcdic_byte(u8 ascii) {
  return counted(ebcdic_of_ascii(ascii), ascii > kLastAscii, ebcdic_substitutes);
}

u8 rscpc4_ebcdic_to_ascii_byte(u8 ebcdic) {
  return counted(ascii_of_ebcdic(ebcdic), unit_of_ebcdic(ebcdic) > kLastAscii, ebcdic_substitutes);
}

u32 rscpc4_get_count() { return ebcdic_substitutes; }
void rscpc4_reset_count() { ebcdic_substitutes = 0; }

void rscpc4_str_to_u16(VEM_UC* output, const char* ebcdic_string) {
  convert_string(output, bytes_of(ebcdic_string), unit_of_ebcdic);
}

void rscpc4_bytes_to_u16(VEM_UC* output, const void* ebcdic, i32 n) {
  convert(output, bytes_of(ebcdic), n, unit_of_ebcdic);
}

void rscpc4_u16_to_bytes(void* output, const VEM_UC* units, i32 n) {
  convert(bytes_of(output), units, n, ebcdic_of);
}

void rscpc4_u16_str_to_bytes(char* output, const VEM_UC* string, VEM_UC replacement) {
  const u8 substitute = ebcdic_of(replacement);
  convert_string(output, string, [=](VEM_UC unit) { return ebcdic_or(unit, substitute); });
}

void rscpc4_u16_to_bytes_repl(void* output, const VEM_UC* units, i32 n, VEM_UC replacement) {
  const u8 substitute = ebcdic_of(replacement);
  convert(bytes_of(output), units, n, [=](VEM_UC unit) { return ebcdic_or(unit, substitute); });
}

i32 rscpc4_u16_str_to_bytes_chk(char* output, const VEM_UC* string) {
  return convert_string_up_to(kLastLatin1, bytes_of(output), string, ebcdic_of);
}

i32 rscpc4_u16_to_bytes_chk(void* output, const VEM_UC* units, i32 n) {
  const std::size_t length = count_of(n);
  return convert_up_to(kLastLatin1, bytes_of(output), units, length, ebcdic_of) < length ? 1 : 0;
}

void rscpc4_ascii_to_ebcdic(void* buffer, i32 n) {
  convert(bytes_of(buffer), bytes_of(buffer), n, ebcdic_of_ascii);
}

void rscpc4_ebcdic_to_ascii(void* buffer, i32 n) {
  convert(bytes_of(buffer), bytes_of(buffer), n, ascii_of_ebcdic);
}
