// code_page_loader.h
// Builds the convert tables of a code page when they are first needed: from the compiled-in
// segments or, for a page that has none, from its file. The caller holds the cache's lock.
#pragma once

#include "codepages/cache/cache_image.h"
#include "codepages/cache/convert_tables.h"
#include "platform/types.h"

struct TableLoad;

// Loads one side and variant (table_kind) of a page, and the variants that it builds on. With 0
// the row's slot for the kind names complete tables. Otherwise the slot stays 0 and nothing of the
// failed step is left; after RSCPETOOLONG a fresh image may have the room.
u32 rscplcc__load_control_codes(u32 kind, CatalogueRow* row) REQUIRES(converter_cache_lock);

// Variant `to` as a copy of the loaded variant `from` and what the mask (LoadMask) selects.
u32 rscpdlic__load_input_ctrl_codes(CatalogueRow* row, u32 from, u32 to, u32 mask)
    REQUIRES(converter_cache_lock);
u32 rscpdloc__load_output_ctrl_codes(CatalogueRow* row, u32 from, u32 to, u32 mask)
    REQUIRES(converter_cache_lock);

// One step, from the source that the page's row names.
u32 load_page(TableLoad& load, EntryMode mode, i32 depth) REQUIRES(converter_cache_lock);
// RSCPENOOBJ, without a report, when the library does not know the page's content.
u32 load_compiled_in_page(TableLoad& load, EntryMode mode, i32 depth)
    REQUIRES(converter_cache_lock);
