#include "text/utf8.h"

#include "text/utf_converters.h"

std::u16string text_from_utf8(std::string_view bytes) {
  static constexpr VEM_UC kReplacement = 0xFFFD;
  std::u16string text(bytes.size(), u'\0');  // a byte gives at most one unit
  const u8* in = reinterpret_cast<const u8*>(bytes.data());
  const u8* const end = in + bytes.size();
  VEM_UC* out = text.data();
  VEM_UC* const out_end = out + text.size();
  // A form cut off by the end stops the converter; its first byte is replaced here.
  while (rscpUtf8ToUtf16(&in, end, &out, out_end, &kReplacement, nullptr) != CONV_OK) {
    *out++ = kReplacement;
    in++;
  }
  text.resize(static_cast<std::size_t>(out - text.data()));
  return text;
}

std::optional<std::string> utf8_from_text(std::u16string_view text) {
  std::string bytes(3 * text.size(), '\0');  // a unit takes at most three
  const VEM_UC* in = text.data();
  u8* const start = reinterpret_cast<u8*>(bytes.data());
  u8* out = start;
  if (rscpUtf16ToUtf8(&in, in + text.size(), &out, start + bytes.size()) != CONV_OK) return {};
  bytes.resize(static_cast<std::size_t>(out - start));
  return bytes;
}
