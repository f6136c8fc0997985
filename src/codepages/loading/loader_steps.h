// loader_steps.h
// No program's call leads here yet.
// The steps of a load one by one, for a caller who has tables of his own and holds the cache's
// lock. The loader itself hands the same values down as one TableLoad.
//
// Of the two tables and the two modes, those of the kind's side count. The characters that a step
// enters are added to the row's slot for the kind. Results are 0 or the first error; the caller
// rolls back. A code page has 4 units and the name of a segment 5.
#pragma once

#include "codepages/loading/segment_loader.h"

// A whole page: from the source that its row names, from the compiled-in segments, from its file.
u32 rscpdlcp__load_codepage(u32 kind, CatalogueRow* row, const VEM_UC* code_page, T1Entry* input,
                            T2Entry* output, u32 mask, EntryMode output_mode, EntryMode input_mode,
                            i32 depth, CopyMode copy) REQUIRES(converter_cache_lock);
u32 rscpdlf5__load_from_f5(u32 kind, CatalogueRow* row, const VEM_UC* code_page, T1Entry* input,
                           T2Entry* output, u32 mask, EntryMode output_mode, EntryMode input_mode,
                           i32 depth, CopyMode copy) REQUIRES(converter_cache_lock);
u32 rscpdlff__load_from_file(u32 kind, CatalogueRow* row, const VEM_UC* code_page, T1Entry* input,
                             T2Entry* output, u32 mask, EntryMode output_mode, EntryMode input_mode,
                             i32 depth, CopyMode copy) REQUIRES(converter_cache_lock);

u32 rscpdlgs__get_segment_recursively(u32 kind, CatalogueRow* row, const VEM_UC* name,
                                      T1Entry* input, T2Entry* output, u32 mask,
                                      SegmentClass segment_class, EntryMode output_mode,
                                      EntryMode input_mode, i32 depth, CopyMode copy)
    REQUIRES(converter_cache_lock);
u32 rscpdlms__enter_mapping_segment(u32 kind, CatalogueRow* row, const VEM_UC* name,
                                    const Segment* segment, T1Entry* input, T2Entry* output,
                                    u32 mask, EntryMode output_mode, EntryMode input_mode,
                                    i32 depth, CopyMode copy) REQUIRES(converter_cache_lock);

// Any rule, and any but a shift rule.
u32 rscpdlrs__enter_rule_segment(u32 rule, u32 kind, CatalogueRow* row, const VEM_UC* name,
                                 T1Entry* input, T2Entry* output, EntryMode output_mode,
                                 EntryMode input_mode, i32 depth, CopyMode copy,
                                 const VEM_UC* attr1, u32 length1, const VEM_UC* attr2, u32 length2)
    REQUIRES(converter_cache_lock);
u32 rscpdler__enter_rule(u32 rule, u32 kind, CatalogueRow* row, const VEM_UC* name, T1Entry* input,
                         T2Entry* output, EntryMode output_mode, EntryMode input_mode, i32 depth,
                         CopyMode copy, const VEM_UC* attr1, u32 length1, const VEM_UC* attr2,
                         u32 length2) REQUIRES(converter_cache_lock);

// The parts of a shift rule (shift_rules.h). The second form also numbers its pair, which is
// entered into the image if it is new.
u32 rscpdlsb__parse_strt_back_rule(const VEM_UC* code_page, const VEM_UC* attr1, u32 length1,
                                   const VEM_UC* attr2, u32 length2, bool* unsj, bool* uneuc,
                                   ShiftPair* pair, VEM_UC* segment);
u32 rscpdlsp__shift_pair_of_rule(const VEM_UC* code_page, const VEM_UC* attr1, u32 length1,
                                 const VEM_UC* attr2, u32 length2, bool* unsj, bool* uneuc,
                                 ShiftPair* pair, VEM_UC* segment, u32* number)
    REQUIRES(converter_cache_lock);
