// side_info_file.h
// The side-info file says where a symbolic destination is. It is UTF-8:
//
//   # The entry COMMON_PART holds what the others leave out; it is read once in a process.
//   DEST=COMMON_PART
//   GWHOST=gateway.example.org
//   # This one serves SRV_1 to SRV_20.
//   DEST=SRV_[1-20]
//   TP=orders ; a comment
#pragma once

#include "platform/types.h"

enum GW_SI_TYPE : u32 {
  GW_SI_TEXT = 1,       // capacity + 1 units
  GW_SI_CHARACTER = 2,  // a u8: the first character
  GW_SI_DIGIT = 3,      // a u8; 255 for more than one character
  GW_SI_U16 = 4,
  GW_SI_U32 = 5,
};

// A key that the caller wants. A row without a key ends the table.
struct GW_SI_PARAM {
  const VEM_UC* key = nullptr;
  u32 key_length = 0;
  void* value = nullptr;
  u32 capacity = 0;  // the most units of a text; becomes the stored length
  u32 type = 0;
  u32 value_length = 0;  // as found in the file
  u8 assigned = 0;       // rows that have a value already are left alone
  u8 from_common_part = 0;
};

// Fills the table from the destination's entry. Without a name the file is that of SIDE_INFO, or
// "sideinfo"; while one is kept open the name is not looked at. Only the first 8 characters of the
// destination count. Answers 0, 24 without a destination, or 20; *error is then a CpicError, and
// recorded for the thread. C_NO_SIDE_INFO and C_NO_SIDE_INFO_ENTRY say that there is no file or
// entry. Any other may hide one that asks for protection.
u32 ReadSideInfo(const VEM_UC* file_name, const VEM_UC* destination, GW_SI_PARAM* table,
                 u8 keep_open, u32* error);

// Whether the value of a DEST line stands for the wanted destination.
bool GwIDestFound(const VEM_UC* wanted, const VEM_UC* dest_value);

// 1 and the two halves of a line, each in a buffer as large as the line's; 0 for a comment.
i32 GwISideInfoSplit(VEM_UC* key, VEM_UC* value, const VEM_UC* line);

namespace gateway {

void forget_side_info();  // closes a file that was kept open; COMMON_PART will be read anew

}  // namespace gateway
