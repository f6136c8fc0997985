// range_rules.h
// A range of characters whose codes count up like an odometer, as the four-byte codes of GB 18030.
#pragma once

#include "codepages/loading/conversion_rules.h"

struct CodeRange {
  u32 first;
  u32 last;
  u32 length;  // of a code
  u8 first_code[4];
  u8 minimum[4];  // of each byte
  u8 maximum[4];
};

// From "first,last,first code" and "minimum bytes,maximum bytes", all hexadecimal, such as
// "0452,200F,8130D330" and "81308130,FE39FE39".
CodeRange rscpdlrr__parse_range_rule(const VEM_UC* attr1, u32 length1, const VEM_UC* attr2,
                                     u32 length2);

// The index of the image's RangeRule with these texts, which is appended if it is new. -1, with
// RSCPETOOLONG recorded, when there is no room for it.
i32 rscpdlri__register_rule_info(const VEM_UC* attr1, u32 length1, const VEM_UC* attr2, u32 length2,
                                 u32 first, u32 last, u32 code_length, const u8* first_code,
                                 const u8* minimum, const u8* maximum)
    REQUIRES(converter_cache_lock);

u32 enter_range_rule(TableLoad& load, const RuleAttributes& attributes, EntryMode mode)
    REQUIRES(converter_cache_lock);
