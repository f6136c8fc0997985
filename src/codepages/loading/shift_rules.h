// shift_rules.h
// Stateful code pages: a mapping segment whose codes hold between a start and a back sequence.
// Pair p of the image makes shift state p + 1; state 0 is the unshifted one.
#pragma once

#include "codepages/loading/conversion_rules.h"

struct ShiftRule {
  char segment[kSegmentNameLength];  // padded with blanks
  bool unsj;                         // the segment holds Shift-JIS codes, and the page JIS codes
  bool uneuc;                        // the same for EUC codes
  ShiftPair pair;
};

// From a text like "SJ1,unsj,1B2442,1B284A": the segment, the start and the back sequence.
// RSCPENOCONV when it is faulty.
u32 parse_shift_rule(const VEM_UC* code_page, const RuleAttributes& attributes, ShiftRule* rule);

// The number of a pair, which is entered into the image if it is new.
u32 number_shift_pair(const ShiftPair& pair, u32* number) REQUIRES(converter_cache_lock);

// Makes all sequences of the page's pairs known in each of its states.
u32 rscpdl2s__enter_2022_switch_rules(const CatalogueRow* row, T1Entry* input, EntryMode mode,
                                      CopyMode copy) REQUIRES(converter_cache_lock);

u32 enter_shift_rule(TableLoad& load, const RuleAttributes& attributes, EntryMode mode)
    REQUIRES(converter_cache_lock);
