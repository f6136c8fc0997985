// fields.h
// Fields: a fixed number of units, padded with blanks and without a terminator. Partners exchange
// names, code pages, languages and administration records in this form. A field's text ends with
// its last non-blank. A count below 1 is an empty field; a missing field or string is null.
#pragma once

#include "platform/types.h"

// Into a field of n units: what does not fit is cut, the rest becomes blanks, and a missing source
// gives an all-blank field.
void strcpy_blankpadU16(VEM_UC* field, const VEM_UC* string, i32 n);
void strncpy_blankpadU16(VEM_UC* field, i32 n, const VEM_UC* source, i32 m);  // m counted units
inline void rscpStrToField(VEM_UC* field, const VEM_UC* string, i32 n) {
  strcpy_blankpadU16(field, string, n);
}
inline void rscpMemToField(VEM_UC* field, i32 n, const VEM_UC* source, i32 m) {
  strncpy_blankpadU16(field, n, source, m);
}

// Out of a field into a string, terminated. The target needs room for n units and the terminator.
void rtrimcpyU16(VEM_UC* target, const VEM_UC* field, i32 n);
// The first word: up to a blank, a terminator or n units. The number copied.
i32 wordcpyU16(VEM_UC* target, const VEM_UC* source, i32 n);
i32 wordcpyBytes(char* target, const char* source, i32 n);

// Length without trailing blanks.
i32 fieldlenU16(const VEM_UC* field, i32 n);
i32 ox_rtrimlenU16(const VEM_UC* field, i32 n);

bool isblankfieldU16(const VEM_UC* field, i32 n);
bool isfillfieldU16(const VEM_UC* field, VEM_UC value, i32 n);
bool isfillfieldBytes(const void* field, u8 value, i32 n);
VEM_UC* fieldchrU16(const VEM_UC* field, VEM_UC value, i32 n);  // first such unit, or null

// No program's call leads here yet.
// Equal apart from trailing blanks of the fields.
// Callers rely on: a string's own trailing blanks count.
bool fieldeqstrU16(const VEM_UC* field, const VEM_UC* string, i32 n);
bool fieldeqU16(const VEM_UC* a, i32 na, const VEM_UC* b, i32 nb);
// Order by the same rule: the difference of the first units that differ, where the end of a text
// counts as 0.
int fieldcmpstrU16(const VEM_UC* field, const VEM_UC* string, i32 n);
int fieldcmpU16(const VEM_UC* a, i32 na, const VEM_UC* b, i32 nb);
