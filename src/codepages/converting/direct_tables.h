// direct_tables.h
// T1 shortcuts: copies of a page's input tables whose entries hold the output bytes of one other
// page, so that a character needs no second look-up. All objects of a pair share one.
#pragma once

#include "codepages/cache/cache_image.h"
#include "codepages/converting/converter_object.h"

// Gives an activated object the shortcut of its pair, where pages and policies allow one; builds it
// at the first need. Without room the object keeps its plain tables. The caller holds the lock.
void use_direct_table(rscpCObj_t* obj, CatalogueRow* input, CatalogueRow* output)
    REQUIRES(converter_cache_lock);

// Its steps: whether method and policies allow a shortcut, and whether both pages do;
bool rscpt1p__t1_shortcut_possible(const rscpCObj_t* obj);
bool rscpt1a__t1_shortcut_allowed(const rscpCObj_t* obj, const CatalogueRow* input,
                                  const CatalogueRow* output);
// whether the pair has one already; and making its table the object's first, which answers 0.
bool rscpt1f__find_t1_shortcut(const rscpCObj_t* obj, const CatalogueRow* input,
                               const CatalogueRow* output, const ShortcutRecord** record)
    REQUIRES(converter_cache_lock);
u32 rscpt1u__use_t1_shortcut(rscpCObj_t* obj, const CatalogueRow* input, const CatalogueRow* output,
                             const ShortcutRecord* const* record);
