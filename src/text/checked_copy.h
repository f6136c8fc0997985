// checked_copy.h
// No program's call leads here yet.
// A copy of UTF-16 text that repairs lone surrogates.
#pragma once

#include "platform/error_numbers.h"
#include "platform/types.h"

// Copies until the source or the room ends and moves both positions there. A lone surrogate becomes
// '#'. Answers 32 when the room ended; else 512 when the last unit was a lone high surrogate, 2048
// when another was replaced, and 0 when all was copied as it stood.
i32 rscpu66r_u16_check_copy(const VEM_UC** source, const VEM_UC* source_end, VEM_UC** target,
                            VEM_UC* target_end);
