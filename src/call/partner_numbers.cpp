#include "call/partner_numbers.h"

#include <algorithm>

#include "core/float_formats.h"
#include "core/value_types.h"

namespace {

// As a protocol header tells them.
constexpr u8 kLittleEndian = 1;
constexpr u8 kIeeeFloats = 1;

ConversionVerdict convert_float(const PartnerFormat& format, std::span<u8> bytes) {
  if (bytes.size() != sizeof(double)) return kValueBadFloatLength;
  if (format.byte_order == kLittleEndian) std::ranges::reverse(bytes);
  const auto convert =
      format.float_format == kIeeeFloats ? ox_flconv_from_ieee_be : ox_flconv_from_ibm;
  return convert(bytes.data(), bytes.data()) != nullptr ? kValueConverted : kValueBadFloat;
}

}  // namespace

ConversionVerdict convert_number(const PartnerFormat& format, u32 type, std::span<u8> bytes) {
  const ValueForm form = form_of(type);
  if (form == kFormFloat && format.float_format_differs) return convert_float(format, bytes);
  const u32 length = value_type(type).length;
  if (form != kFormInteger || length == 1 || !format.byte_order_differs) return kValueConverted;
  if (bytes.size() != length) {
    return length == sizeof(i16) ? kValueBadInt2Length : kValueBadIntLength;
  }
  std::ranges::reverse(bytes);
  return kValueConverted;
}

ConversionVerdict convert_number_or_units(const PartnerFormat& format, u32 type,
                                          std::span<u8> bytes) {
  if (format.byte_order_differs && is_wide_text_type(type)) {
    for (std::size_t i = 1; i < bytes.size(); i += 2) std::swap(bytes[i - 1], bytes[i]);
  }
  return convert_number(format, type, bytes);
}
