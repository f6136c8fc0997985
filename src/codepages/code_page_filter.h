// code_page_filter.h
// What it takes to bring text from one code page into another, told without loading either:
// nothing, a table of 256 bytes, or a real conversion. The filter knows 81 pages, each by its
// character set and its manufacturer.
//
// A page is four units, digits of ASCII or EBCDIC. Any thread may call at any time. While the
// variable NLS_F1_FILTER_OFF is neither empty nor "0" (it is read once), the slightly modified
// pages count as their originals.
#pragma once

#include "platform/types.h"

enum FilterVerdict : i32 {
  kFilterNoTranslation = 0,
  // Sums of one for the source and one for the destination occur too.
  kFilterSourceUnknown = 1,
  kFilterSourceDisallowed = 2,
  kFilterDestinationUnknown = 4,
  kFilterDestinationDisallowed = 8,
  kFilterNotSure = 11,
  kFilterNotCompatible = 16,
  kFilterTable = 17,
  kFilterMultibyte = 19,
  // With unification, alone or added to kFilterTable.
  kFilterSimilar = 32,
  kFilterUnified = 64,
};

// For a verdict with a table, *table (256 bytes) and *name (zero-terminated) are set where given;
// both last as long as the process. A table whose pages' content is not known gives kFilterNotSure.
i32 rscpfcp_check_codepage_pair(const VEM_UC* source, const VEM_UC* destination, const u8** table,
                                const VEM_UC** name, bool unification);
// With unification, and without its marks in the verdict.
i32 rscpf1_check_basic(const VEM_UC* source, const VEM_UC* destination, const u8** table,
                       const VEM_UC** name);

// From now on the filter is not sure about this pair, nor about others of the same character set
// and manufacturers. A text when that changed anything, else null.
const VEM_UC* rscpfsp_stop_codepage_pair(const VEM_UC* source, const VEM_UC* destination);

// Done by the first call that needs it.
void rscpf1_init();

// ---- The pages ---------------------------------------------------------------------------------

struct FilterRow {
  VEM_UC key[4];
  i32 character_set;
  i32 manufacturer;
  i32 status;  // 1 in the filter, 0 disallowed
};

// No program's call leads here yet.
// 0 in the filter, 1 not listed (the row is left alone), 2 disallowed. get_row tells the slightly
// modified pages as their originals in any case.
i32 rscpf1_lookup(const VEM_UC* page, FilterRow* row);
i32 rscpf1_get_row(const VEM_UC* page, FilterRow* row);
// Answers as a look-up before the change.
i32 rscpf1_disallow(const VEM_UC* page);
// A walk over the allowed pages: the first, and the one after *row. False when there is none.
bool rscpf1_first_allowed(FilterRow* row);
bool rscpf1_next_allowed(FilterRow* row);

void rscpf1_normalize_digits(VEM_UC* page);

// No program's call leads here yet.
// The text for an unknown number belongs to the calling thread and lasts until its next call.
const VEM_UC* rscpf1_class_text(i32 character_set);
const VEM_UC* rscpf1_vendor_text(i32 manufacturer);
const VEM_UC* rscpf1_verdict_text(i32 verdict);
