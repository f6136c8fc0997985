// hash_index_report.h
// No program's call leads here yet.
#pragma once

#include "tables/table_records.h"

// Reports how evenly the lines of a hashed table are spread over its chains, as lines of 72 16-bit
// characters appended to the output table; when verbose is set, with every chain.
void ox_hsDump(TABH* table, int verbose, TABH* output);
