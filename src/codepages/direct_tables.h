// direct_tables.h
// T1 shortcuts: copies of a page's input tables whose entries hold the output bytes of one other
// page, so that a character needs no second look-up. All objects of a pair share one.
#pragma once

#include "codepages/cache_image.h"
#include "codepages/converter_object.h"

// Gives an activated object the shortcut of its pair, where pages and policies allow one; builds it
// at the first need. Without room the object keeps its plain tables. The caller holds the lock.
void use_direct_table(rscpCObj_t* obj, CatalogueRow* input_row, CatalogueRow* output_row);
