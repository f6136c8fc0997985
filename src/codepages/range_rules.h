// range_rules.h
// A range of characters whose codes count up like an odometer, as the four-byte codes of GB 18030.
#pragma once

#include "codepages/conversion_rules.h"

// From "first,last,first code" and "minimum bytes,maximum bytes", all hexadecimal, such as
// "0452,200F,8130D330" and "81308130,FE39FE39".
RangeRule rscpdlrr__parse_range_rule(const RuleAttributes& attributes);

// Finds the rule among the image's by its texts, or appends it. RSCPETOOLONG when they are full.
u32 rscpdlri__register_rule_info(const RangeRule& rule, u32* index);

u32 enter_range_rule(TableLoad& load, const RuleAttributes& attributes, EntryMode mode);
