// type_codes.h
// The three names of an elementary type: its code in the protocol (ZOPTYPE_), its number in the
// runtime (tables/elementary_types.h), and its letter. ZopExidToZopTypeU (zop/structures.h) is here
// too.
#pragma once

#include "tables/runtime_data_ids.h"
#include "zop/types.h"

constexpr ZOP_TYPEHANDLE kFirstInstalledType = 31;

constexpr u32 kRuntimeFlatStructure = 14;
constexpr u32 kRuntimeDeepStructure = 15;
constexpr u32 kRuntimeUnknown = 23;

constexpr bool zop_type_is_installed(ZOP_TYPEHANDLE type) { return type >= kFirstInstalledType; }

// The types that have half their length in the narrow layout.
constexpr bool is_character_type(u32 code) {
  return code == ZOPTYPE_CHAR || code == ZOPTYPE_DATE || code == ZOPTYPE_TIME ||
         code == ZOPTYPE_NUM;
}

// The types that are converted between code pages.
constexpr bool is_text_type(u32 code) {
  return is_character_type(code) || code == ZOPTYPE_DATE_1 || code == ZOPTYPE_DATE_2;
}

// The elementary types that can be taken from a partner whose data need conversion.
constexpr bool has_conversion_rule(u32 code) {
  switch (code) {
    case ZOPTYPE_BCD:
    case ZOPTYPE_BYTE:
    case ZOPTYPE_FLOAT:
    case ZOPTYPE_INT:
    case ZOPTYPE_INT2:
    case ZOPTYPE_INT1:
    case ZOPTYPE_WIDE_2:
    case ZOPTYPE_WSTRING:
    case ZOPTYPE_PADDING:
    case ZOPTYPE_STRING:
    case ZOPTYPE_XSTRING:
      return true;
    default:
      return is_text_type(code);
  }
}

// A code without a counterpart gives kRuntimeUnknown, such a runtime type ZOPTYPE_NULL.
u32 zop_type_to_runtime(u32 code);
u32 zop_type_from_runtime(u32 runtime_type);

// The descriptor of an elementary code's runtime type.
RuntimeDataId zop_type_make_rudi(u32 code);

// "ZOPTYPE_CHAR" and so on, "*****" for an installed structure. Answers 0.
u32 zop_type_name(u32 code, const VEM_UC** text);

// The runtime type of a letter; kRuntimeUnknown when there is none.
u32 zop_exid_to_type(VEM_UC letter, bool* not_found);

// The length itself if a value of the type can have so many bytes here, else one that it can have.
constexpr u32 fitting_length(u32 code, u32 length) {
  constexpr u32 kLongestDecimal = 16;
  // clang-format off
  switch (code) {
    case ZOPTYPE_CHAR:
    case ZOPTYPE_NUM:   return length - length % sizeof(VEM_UC);
    case ZOPTYPE_DATE:  return 8 * sizeof(VEM_UC);
    case ZOPTYPE_TIME:  return 6 * sizeof(VEM_UC);
    case ZOPTYPE_BCD:   return length < kLongestDecimal ? length : kLongestDecimal;
    case ZOPTYPE_FLOAT: return sizeof(double);
    case ZOPTYPE_INT:   return sizeof(i32);
    case ZOPTYPE_INT2:  return sizeof(i16);
    case ZOPTYPE_INT1:  return sizeof(u8);
    default:            return length;
  }
  // clang-format on
}

// Whether a value may arrive shorter or longer than its place. Of any other, a part would be
// another value: 2024 is no year of 202402.
constexpr bool may_differ_in_length(u32 code) {
  return code == ZOPTYPE_CHAR || code == ZOPTYPE_BYTE || code == ZOPTYPE_PADDING ||
         code == ZOPTYPE_WIDE_2 || code == ZOPTYPE_WSTRING || code == ZOPTYPE_STRUCTURE;
}

// Values of these types are addresses: no partner may choose one, and none may leave the process.
constexpr bool holds_address(u32 code) {
  switch (code) {
    case ZOPTYPE_ITAB:
    case ZOPTYPE_OXIL4OBJECT:
    case ZOPTYPE_IUNKNOWN:
    case ZOPTYPE_STUB:
    case ZOPTYPE_BLOB:
    case ZOPTYPE_CORBA_OBJECT:
    case ZOPTYPE_XMLDATA:
    case ZOPTYPE_STRING:
    case ZOPTYPE_XSTRING:
      return true;
    default:
      return false;
  }
}

// The next multiple of the alignment, unless the offset is one or the alignment 0.
constexpr u64 zop_type_align_up(u64 offset, u32 alignment) {
  return alignment == 0 ? offset : (offset + alignment - 1) / alignment * alignment;
}
