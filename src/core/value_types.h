// value_types.h
// What the library knows of each type of values: one row for every ZOPTYPE_ of zop/types.h, and
// the questions that all rooms ask about types. A ZOPTYPE_ without a row does not compile. With a
// row it is checked, converted, read and written. Only a type whose variables are addresses also
// needs code that follows them: put_what_it_leads_to in call/parameter_writer.cpp and read_value in
// call/parameter_reader.cpp.
#pragma once

#include <array>

#include "platform/types.h"
#include "zop/types.h"

// What a value is made of. How it is checked, filled, written and converted follows from this.
enum ValueForm : u8 {
  kFormNone,        // the type has no values
  kFormText,        // characters, padded with blanks; half as long in the narrow layout
  kFormDigits,      // the same, but the length is part of the value
  kFormOldDate,     // digits that keep their length in the narrow layout
  kFormWideText,    // 16-bit units in every layout, padded with blanks
  kFormWideString,  // the same, up to a terminator
  kFormText32,      // 32-bit units, which no partner takes
  kFormBytes,       // any, padded with zeros
  kFormDecimal,     // packed digits, the same at every partner
  kFormInteger,     // in the byte order of its system
  kFormFloat,       // in the byte order and float format of its system
  kFormStructure,   // fields
  kFormPointed,     // the place of bytes that travel as they are
  kFormObject,      // the place of an object, which travels as its id
  kFormAddress,     // the place of anything else in this process
};

// The numbers of some types in the runtime (tables/elementary_types.h).
constexpr u8 kRuntimeBytes = 4;
constexpr u8 kRuntimeWide = 11;
constexpr u8 kRuntimeFlatStructure = 14;
constexpr u8 kRuntimeString = 19;
constexpr u8 kRuntimeByteString = 20;
constexpr u8 kRuntimeUnknown = 23;

struct ValueType {
  const VEM_UC* name;
  ValueForm form;
  u8 length = 0;  // of every variable of the type, in bytes; 0: the program gives it
  u8 runtime_type = kRuntimeUnknown;
};

constexpr ZOP_TYPEHANDLE kFirstInstalledType = 31;
constexpr bool zop_type_is_installed(ZOP_TYPEHANDLE type) { return type >= kFirstInstalledType; }

namespace value_types {

using Code = decltype(ZOPTYPE_CHAR);

#pragma GCC diagnostic push
#pragma GCC diagnostic error "-Wswitch"
#define ROW(code, ...)                                                                  \
  case code:                                                                            \
    static_assert(code < kFirstInstalledType, "installed structures have this number"); \
    return {u"" #code, __VA_ARGS__};
constexpr ValueType row_of(Code code) {
  // clang-format off
  switch (code) {
    //  code                   form             length, runtime type
    ROW(ZOPTYPE_CHAR,          kFormText,       0,  0)
    ROW(ZOPTYPE_DATE,          kFormDigits,     16, 1)
    ROW(ZOPTYPE_BCD,           kFormDecimal,    0,  2)
    ROW(ZOPTYPE_TIME,          kFormDigits,     12, 3)
    ROW(ZOPTYPE_BYTE,          kFormBytes,      0,  kRuntimeBytes)
    ROW(ZOPTYPE_ITAB,          kFormAddress,    0,  5)
    ROW(ZOPTYPE_NUM,           kFormDigits,     0,  6)
    ROW(ZOPTYPE_FLOAT,         kFormFloat,      8,  7)
    ROW(ZOPTYPE_INT,           kFormInteger,    4,  8)
    ROW(ZOPTYPE_INT2,          kFormInteger,    2,  9)
    ROW(ZOPTYPE_INT1,          kFormInteger,    1,  10)
    ROW(ZOPTYPE_DATE_1,        kFormOldDate,    0,  12)
    ROW(ZOPTYPE_DATE_2,        kFormOldDate,    0,  13)
    ROW(ZOPTYPE_NULL,          kFormNone)
    ROW(ZOPTYPE_WIDE_2,        kFormWideText)
    ROW(ZOPTYPE_WIDE_4,        kFormText32)
    ROW(ZOPTYPE_STRUCTURE,     kFormStructure,  0,  kRuntimeFlatStructure)
    ROW(ZOPTYPE_OXIL4OBJECT,   kFormObject)
    ROW(ZOPTYPE_IUNKNOWN,      kFormObject)
    ROW(ZOPTYPE_WSTRING,       kFormWideString)
    ROW(ZOPTYPE_VEMAUTOMATION, kFormNone)
    ROW(ZOPTYPE_STUB,          kFormObject)
    ROW(ZOPTYPE_WIRE_OBJECT,   kFormNone)
    ROW(ZOPTYPE_BLOB,          kFormAddress,    24, kRuntimeByteString)
    ROW(ZOPTYPE_CORBA_OBJECT,  kFormObject)
    ROW(ZOPTYPE_PADDING,       kFormBytes,      0,  kRuntimeBytes)
    ROW(ZOPTYPE_UNICODE,       kFormNone)
    ROW(ZOPTYPE_XMLDATA,       kFormAddress,    8)
    ROW(ZOPTYPE_STRING,        kFormPointed,    8,  kRuntimeString)
    ROW(ZOPTYPE_XSTRING,       kFormPointed,    16, kRuntimeByteString)
  }
  // clang-format on
  return {u"", kFormNone, 0, kRuntimeWide};  // 11, the one number without a ZOPTYPE_
}
#undef ROW
#pragma GCC diagnostic pop

// The last row stands for installed structures.
constexpr auto kRows = [] {
  std::array<ValueType, kFirstInstalledType + 1> rows = {};
  for (u32 code = 0; code < kFirstInstalledType; ++code) rows[code] = row_of(Code(code));
  rows[kFirstInstalledType] = {u"*****", kFormNone};
  return rows;
}();

}  // namespace value_types

constexpr const ValueType& value_type(u32 code) {
  return value_types::kRows[code < kFirstInstalledType ? code : kFirstInstalledType];
}

constexpr ValueForm form_of(u32 code) { return value_type(code).form; }

// The types that have half their length in the narrow layout.
constexpr bool is_character_type(u32 code) {
  const ValueForm form = form_of(code);
  return form == kFormText || form == kFormDigits;
}

// The types that are converted between code pages.
constexpr bool is_text_type(u32 code) {
  return is_character_type(code) || form_of(code) == kFormOldDate;
}

constexpr bool is_wide_text_type(u32 code) {
  const ValueForm form = form_of(code);
  return form == kFormWideText || form == kFormWideString;
}

constexpr bool is_number_type(u32 code) {
  const ValueForm form = form_of(code);
  return form == kFormDecimal || form == kFormInteger || form == kFormFloat;
}

// Whether a value may arrive shorter or longer than its place. Of any other, a part would be
// another value: 2024 is no year of 202402.
constexpr bool may_differ_in_length(u32 code) {
  const ValueForm form = form_of(code);
  return form == kFormText || form == kFormBytes || is_wide_text_type(code) ||
         form == kFormStructure;
}

// Programs declare digits with a terminator or without, and a partner may do the other. What a date
// or time lacks is a part of it.
constexpr bool lacks_only_terminator(u32 code, u64 missing_bytes) {
  return code == ZOPTYPE_NUM && missing_bytes == sizeof(VEM_UC);
}

// Values of these types are addresses: no partner may choose one, and none may leave the process.
constexpr bool holds_address(u32 code) {
  const ValueForm form = form_of(code);
  return form == kFormPointed || form == kFormObject || form == kFormAddress;
}

// The types that can be taken from a partner whose data need conversion, structures aside.
constexpr bool has_conversion_rule(u32 code) {
  return is_text_type(code) || is_wide_text_type(code) || is_number_type(code) ||
         form_of(code) == kFormBytes || form_of(code) == kFormPointed;
}

// In bytes; 0 when the values of the type differ in length, or lie elsewhere.
constexpr u32 fixed_length(u32 code) { return holds_address(code) ? 0 : value_type(code).length; }

// The length itself if a value of the type can have so many bytes here, else one that it can have.
constexpr u32 fitting_length(u32 code, u32 length) {
  constexpr u32 kLongestDecimal = 16;
  if (fixed_length(code) != 0) return fixed_length(code);
  if (form_of(code) == kFormObject) return sizeof(void*);
  if (form_of(code) == kFormDecimal) return length < kLongestDecimal ? length : kLongestDecimal;
  return is_character_type(code) ? length - length % sizeof(VEM_UC) : length;
}
