// structure_conversion.h
// Brings structures and table lines into a partner's layout and back, and sets values to their
// initial contents. The first two calls are the whole road, one for each direction; they take no
// memory, no lock and none of the thread's buffers.
#pragma once

#include "call/field_plan.h"
#include "core/control_block.h"
#include "core/conversion_errors.h"

// For a partner of another layout: converts the size bytes of a value or line, be it a structure or
// elementary, and writes every one of the plan's bytes in that layout at converted. Numbers stay as
// they are, since the receiver adapts. ZOPIO_ERROR_CONVERSION or ZOPIO_ERROR_REPLACEMENT when a
// text has no form or no known place there.
IoCode zop_convert_to_partner(const ZopCntl& connection, const FieldPlan& plan, const void* value,
                              u32 size, u8* converted);

// What an earlier version of a structure may hold behind its last field, where this one has one
// more. Other bytes or a whole text there are that field, which is shorter at the partner. No
// number or date is ever shorter.
enum class Padding : u8 {
  kZeros,
  kAnyBytes,  // in the lines of a reply: older servers don't clear them
};

// Makes a structure of the size bytes that any partner sent for it. Every one of the capacity bytes
// at target is written, and none beyond: fields that did not arrive get their initial contents.
// The bytes of a partner of the own layout may lie at target already; if they fill it and the
// connection needs no conversion, nothing is left to do. Those of any other lie elsewhere, and no
// more than the plan's length in its layout of them are looked at.
//
// ZOPGET_STRUCTURE_CONVERSION or ZOPGET_REPLACEMENT: a field could not be converted; its number is
// the thread's field index. ZOPGET_BAD_PARAMETER (the caller reports a length mismatch): the bytes
// end within a field that is no text, bytes or padding. That or ZOPGET_CONVERSION: a field has no
// initial contents. ZOPGET_INVALID: a partner_fault.
GetCode zop_convert_from_partner(const ZopCntl& connection, const FieldPlan& plan, const u8* bytes,
                                 u32 size, void* target, u32 capacity,
                                 Padding padding = Padding::kZeros);

// Blanks, zero digits or zero over the whole capacity, whatever has been received.
// ZOPGET_CONVERSION for a type that has no initial contents.
GetCode zop_clear_value(const ZopValueInfo* value, u32 char_size);
GetCode zop_clear_struct(const ZopValueInfo* value, u32 char_size);

// ---- The same for values that are described one by one ------------------------------------------

// Converts a structure whose received bytes lie in its own place. For a partner of the own layout
// the converter is run on each field; for a narrow one a conversion buffer is borrowed.
using ElementaryConverter = GetCode (*)(ZOP_HANDLE handle, ZopValueInfo* value);
GetCode zop_convert_view(ZOP_HANDLE handle, ZopValueInfo* value, ElementaryConverter converter);

// Convert between two views (structure_views.h) of count elements, from a narrow partner and to
// one. With check_distance, a source that does not lie that far behind the target is
// kValueMisplaced.
ConversionVerdict zop_convert_struct_in(const ZopCntl* connection, void* target, const void* source,
                                        const ZopValueInfo* target_elements,
                                        const ZopValueInfo* source_elements, u32 count,
                                        bool check_distance, i64 distance);
ConversionVerdict zop_convert_struct_out(const ZopCntl* connection, void* target,
                                         const void* source, const ZopValueInfo* target_elements,
                                         const ZopValueInfo* source_elements, u32 count,
                                         bool check_distance, i64 distance);

// For the health check: 0 while the marks around this module's static data are whole, else 1.
u32 zop_check_guard_words();
