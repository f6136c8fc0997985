#include "core/gateway_texts.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "core/connection_options.h"
#include "core/settings.h"
#include "core/text_conversion.h"
#include "tables/raise.h"
#include "text/record_texts.h"

namespace {

constexpr VEM_UC kEbcdic[] = u"0100";
constexpr VEM_UC kLatin1[] = u"1100";

// The length of the result; nothing for a failure.
std::optional<u32> convert_in_place(void* buffer, i32 length, i32 room, const VEM_UC* from_page,
                                    const VEM_UC* to_page, std::optional<u32> substitute) {
  const ConversionCode result =
      ox_cnvstrFull(buffer, &length, from_page, buffer, &room, to_page, substitute.has_value(),
                    substitute.value_or(0), kDumpAllowed, nullptr);
  if (!is_converted(result)) return std::nullopt;
  return static_cast<u32>(room);
}

// As much of the message as fits into size bytes with a terminator; its length in bytes.
template <class Unit>
u32 replace_text(void* buffer, u32 size, std::basic_string_view<Unit> message) {
  const std::size_t units = size / sizeof(Unit);
  if (units == 0) return 0;
  const std::size_t bytes = std::min(message.size(), units - 1) * sizeof(Unit);
  std::memset(buffer, 0, units * sizeof(Unit));
  std::memcpy(buffer, message.data(), bytes);
  return static_cast<u32>(bytes);
}

}  // namespace

u32 ox_tosys_from_ebcdic(void* buffer, u32 length, u16 room) {
  const auto size = static_cast<u16>(length);
  VEM_UC system_page[4];
  GetCodePage(kPageDefault, system_page);
  const std::optional<u32> converted = convert_in_place(buffer, size, room, kEbcdic, system_page,
                                                        zop_settings.replacement_char.get());
  if (converted) return *converted;
  return replace_text<VEM_UC>(buffer, size,
                              u"The given ebcdic string could not be converted to system codepage");
}

u32 ox_toebcdic_from_sys(void* buffer, u32 length) {
  const auto to_ebcdic = [buffer](u32 bytes) {
    const auto size = static_cast<i32>(bytes);
    return convert_in_place(buffer, size, size, kLatin1, kEbcdic, std::nullopt);
  };
  const auto size = static_cast<u16>(length);
  if (const std::optional<u32> converted = to_ebcdic(size)) return *converted;
  const u32 message =
      replace_text<char>(buffer, size, "The given string could not be converted to ebcdic");
  return to_ebcdic(message).value_or(message);
}

u32 ox_zopcnvc(void* text, u16 length, const VEM_UC* to_page, const VEM_UC* from_page,
               const VEM_UC** error_key) {
  if (from_page == nullptr) from_page = kLatin1;
  if (code_page_of(from_page) == code_page_of(to_page)) return 0;
  i32 in_len = length;
  i32 out_len = length;
  const ConversionCode result = ox_cnvstrFull(text, &in_len, from_page, text, &out_len, to_page, 1,
                                              u'#', kDumpAllowed, error_key);
  if (is_converted(result)) return 0;
  if (error_key != nullptr) return result;
  ox_zenukPar(1, u"%.4s", to_page);
  ox_zenukPar(2, u"%.4s", from_page);
  OX_RAISE(u"CONVERSION_NOT_ONE_TO_ONE");
}
