#include "call/partner_numbers.h"

#include <algorithm>

#include "core/float_formats.h"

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
  if (type == ZOPTYPE_FLOAT && format.float_format_differs) return convert_float(format, bytes);
  if (!format.byte_order_differs || (type != ZOPTYPE_INT && type != ZOPTYPE_INT2)) {
    return kValueConverted;
  }
  if (type == ZOPTYPE_INT && bytes.size() != sizeof(i32)) return kValueBadIntLength;
  if (type == ZOPTYPE_INT2 && bytes.size() != sizeof(i16)) return kValueBadInt2Length;
  std::ranges::reverse(bytes);
  return kValueConverted;
}

ConversionVerdict convert_number_or_units(const PartnerFormat& format, u32 type,
                                          std::span<u8> bytes) {
  if (format.byte_order_differs && (type == ZOPTYPE_WIDE_2 || type == ZOPTYPE_WSTRING)) {
    for (std::size_t i = 1; i < bytes.size(); i += 2) std::swap(bytes[i - 1], bytes[i]);
  }
  return convert_number(format, type, bytes);
}
