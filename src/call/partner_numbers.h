// partner_numbers.h
// Brings a partner's numbers into this side's byte order and format, be they values or fields.
#pragma once

#include <span>

#include "core/control_block.h"
#include "core/conversion_errors.h"

// An integer or FLOAT, where it lies. Any other type stays as it is, and so does a number that
// needs no conversion, whatever its length.
ConversionVerdict convert_number(const PartnerFormat& format, u32 type, std::span<u8> bytes);

// The same for every type that keeps its length: the 16-bit units of wide texts too.
ConversionVerdict convert_number_or_units(const PartnerFormat& format, u32 type,
                                          std::span<u8> bytes);
