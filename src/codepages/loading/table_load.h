// table_load.h
// One step of loading a code page: what is being built, and where its entries go. It is handed
// down from the page through its segments and rules, or its file.
#pragma once

#include "codepages/cache/cache_image.h"
#include "codepages/cache/convert_tables.h"
#include "codepages/code_page_catalogue.h"
#include "codepages/converter_errors.h"

constexpr i32 kInclusionDepth = 10;

// What a step takes of a page; of a pair of bits, neither means both.
enum LoadMask : u32 {
  kOnlyOrdinarySegments = 1,
  kOnlyControlSegments = 2,
  kOnlyUnicodeCharacters = 4,
  kOnlyOwnCharacters = 8,
};

struct TableLoad {
  u32 kind;
  CatalogueRow* row;
  T1Entry* input;  // only the root of the kind's side is used
  T2Entry* output;
  u32 mask;
  CopyMode copy;
  u32 characters = 0;  // entered so far
  const Segment* (*find_segment)(std::string_view name) = rscpf5gs__get_segment;

  bool is_output() const { return (kind & kOutputSide) != 0; }
  // The codes of a stateful page's ordinary segments belong to its unshifted state.
  i32 plain_group() const { return row->flags & CatalogueRow::kShiftPairFlags ? 0 : kNoGroup; }

  // Counts an entry that was made. An enterer's answers "no entry" and "is there already" become
  // 0; any other ends the load.
  u32 tally(u32 answer) {
    if (answer == 0) ++characters;
    return answer == RSCPENOOBJ || answer == RSCPEUNIQ ? 0 : answer;
  }

  // An explicit code of any length, on the side that is being built. The enterer's answer.
  u32 enter_code(const VEM_UC* table, u32 character, u32 length, const u8* code,
                 EntryMode mode) const REQUIRES(converter_cache_lock) {
    if (!is_output())
      return rscpeic__enter_in_code(input, table, character, copy, length, code, mode,
                                    plain_group());
    if (length > 4)
      return rscpeo126__enter_out_126code(output, table, character, length, code, mode, copy);
    u8 b[4] = {};
    std::copy_n(code, length, b);
    return rscpeo4__enter_out_4code(output, table, character, length, b[0], b[1], b[2], b[3], mode,
                                    copy);
  }

  void set_blank(u32 length, const u8* code) const {
    if (length < 1 || length > std::size(row->blank)) return;
    std::ranges::fill(row->blank, 0);
    std::copy_n(code, length, row->blank);
    row->blank_length = length;
  }
};
