// translation_tables.h
// Tables that turn each byte of one single-byte page into the byte of the same character in
// another. A byte without a counterpart stays as it is.
#pragma once

#include "platform/types.h"

struct TranslationTable {
  u8 bytes[256];
  VEM_UC name[36];  // "t_1100_to_0120", then a release tag, a date and a time
};

// For a pair that the code-page filter names; pages are four units. The table is made from the
// pages' segments at the first call and lasts as long as the process. Null when the content of a
// page is not known.
const TranslationTable* translation_table(const VEM_UC* from, const VEM_UC* to);
