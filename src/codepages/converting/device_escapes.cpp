#include "codepages/converting/device_escapes.h"

#include <algorithm>
#include <optional>
#include <string_view>

#include "codepages/converting/character_input.h"
#include "codepages/converting/output_codes.h"

namespace {

// The signs of the escapes in both forms.
constexpr std::string_view kAscii = "0123456789ABCDEF#@^JMKHejskuU";
constexpr std::string_view kEbcdic =
    "\xF0\xF1\xF2\xF3\xF4\xF5\xF6\xF7\xF8\xF9\xC1\xC2\xC3\xC4\xC5\xC6"
    "\x7B\xB5\x5F\xD1\xD4\xD2\xC8\x85\x91\xA2\x92\xA4\xE4";
static_assert(kAscii.size() == kEbcdic.size());

std::string_view signs_of(u32 kind) { return kind == NLS_KWE_A ? kAscii : kEbcdic; }

// 0 for a byte that is no sign.
char sign_of(u8 byte, u32 kind) {
  const std::size_t index = signs_of(kind).find(static_cast<char>(byte));
  return index < kAscii.size() ? kAscii[index] : 0;
}

u8 byte_of(char sign, u32 kind) { return signs_of(kind)[kAscii.find(sign)]; }

std::optional<u32> number_at(const u8* digits, std::size_t count, u32 base, u32 kind) {
  u32 number = 0;
  for (std::size_t i = 0; i < count; i++) {
    const std::size_t digit = signs_of(kind).find(static_cast<char>(digits[i]));
    if (digit >= base) return {};
    number = number * base + static_cast<u32>(digit);
  }
  return number;
}

struct Script {
  char letter;
  NlsKind kind;
  u32 bytes;
};
constexpr Script kScripts[] = {
    {'J', NLS_shiftJIS, 2},  {'M', NLS_tradiCh, 2}, {'C', NLS_simplCh, 2}, {'K', NLS_corea, 2},
    {'H', NLS_HK_PUA_Ch, 2}, {'E', NLS_EUC, 2},     {'e', NLS_EUC, 3},     {'j', NLS_JIS, 2},
    {'s', NLS_JIS, 2},       {'k', NLS_JIS, 1},     {'u', NLS_UCS_2h, 2},  {'U', NLS_UCS_4h, 4},
};

Verdict convert_script_escape(Conversion& c, u32 kind) {
  const auto* const found = std::ranges::find(kScripts, sign_of(c.in[1], kind), &Script::letter);
  const Script script = found != std::end(kScripts) ? *found : Script{};
  const std::size_t length = 2 + 2 * script.bytes;
  if (c.rest() < length) return Verdict::kPartial;
  // Copying takes the two signs; the digits follow as text.
  if (script.kind != c.obj.out_major) return replace_piece(c, c.obj.use_c_subst ? length : 2);

  u8 bytes[4];
  for (u32 i = 0; i < script.bytes; i++) {
    const std::optional<u32> byte = number_at(c.in + 2 + 2 * i, 2, 16, kind);
    if (!byte) return replace_piece(c, 1);
    bytes[i] = static_cast<u8>(*byte);
  }
  return c.consume(length, c.write(bytes, script.bytes));
}

}  // namespace

i32 device_character_length(u8 first, u32 kind) {
  switch (sign_of(first, kind)) {
    case '#':
      return 4;
    case '@':
      return 5;
    case '^':
      return kScriptEscapeLength;
    default:
      return 1;
  }
}

bool starts_script_escape(u8 first, u32 kind) { return first == byte_of('^', kind); }

Verdict write_script_escape(Conversion& c, char letter) {
  const u32 kind = c.obj.out_major;
  const auto digit = [&](u32 value) { return static_cast<u8>(signs_of(kind)[value & 15]); };
  const u8 escape[] = {byte_of('^', kind), byte_of(letter, kind), digit(c.in[0] >> 4),
                       digit(c.in[0]),     digit(c.in[1] >> 4),   digit(c.in[1])};
  return c.consume(2, c.write(escape, sizeof escape));
}

Verdict convert_device_escape(Conversion& c, u32 kind) {
  if (starts_script_escape(*c.in, kind)) return convert_script_escape(c, kind);
  const std::size_t length = device_character_length(*c.in, kind);
  const std::optional<u32> number = number_at(c.in + 1, length - 1, 10, kind);
  if (!number) return replace_piece(c, 1);
  return c.consume(length, verdict_of(c, encode_internal_number(c, static_cast<u16>(*number))));
}
