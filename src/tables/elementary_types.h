// elementary_types.h
// Descriptors of the elementary types: fixed types once, packed numbers, texts, digits and bytes
// once for each usual length. Runtime data ids name them.
#pragma once

#include "platform/types.h"

// What all fields of a type share.
struct BasicType {
  char letter;
  u8 length;         // bytes; 0: varies
  u8 alignment;      // bytes; 31: none
  u8 output_length;  // units needed to print a value, before those that depend on its length
  u8 output_halves;  // and how many halves of a unit each byte adds
  bool is_text;
};
constexpr u32 kBasicTypes = 24;
constexpr u32 kPackedType = 2;
extern const BasicType kBasicTypeTable[kBasicTypes];  // by type number

// Units needed to print a field of a basic type: at most 255.
u32 output_length(u32 type, u32 length, u32 decimals);

// The head of every type descriptor, those of structures included.
struct TypeDescriptor {
  u64 unused1;
  u64 component;  // runtime data id of the component type or the component array
  u32 unused2;
  u32 check_a;  // dual CRC-32 of what tells the type from others
  u32 check_b;
  u32 link;  // all ones
  u16 components;
  u16 leaves;
  u32 alignment : 5;
  u32 type : 5;
  u32 decimals : 4;
  u32 length : 18;  // bytes
  u32 is_text : 1;
  u32 has_structures : 1;  // of a structure: a component is one too
  u32 output_length : 8;
  u32 is_generated : 1;  // one of the entries for each length
  u32 : 5;
  u32 flags : 3;
  u32 variant : 4;
  u32 : 9;
};

constexpr u32 kElementaryTypes = 586;

// The descriptor with an index below kElementaryTypes. Built at the first call.
const TypeDescriptor* ox_XtypInit(u32 index);

// Index of the descriptor for a type, its length in bytes (0: the type's own) and its decimals. A
// combination without one is a runtime error.
u32 ox_XtypElementIndex(u32 type, u32 length, u32 decimals);

// The type number behind a name of the data dictionary, such as "CHAR": 0, or 4 for no such name.
int ox_XtypOfDictType(const VEM_UC* name, u8* type);

// Dual CRC-32 of the two bytes, continued from the values passed in.
void ox_XtypCheckValues(u8 first, u32 unused, u8 second, u32* value_a, u32* value_b);
