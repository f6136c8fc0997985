// code_page_loader.h
// Builds the convert tables of a code page when they are first needed: from the compiled-in
// segments or, for a page that has none, from its file. The caller holds the cache's lock.
#pragma once

#include "codepages/cache_image.h"
#include "platform/types.h"

// Loads one side and variant (table_kind) of a page, and the variants that it builds on. With 0
// the row's slot for the kind names complete tables. Otherwise the slot stays 0 and nothing of the
// failed step is left; after RSCPETOOLONG a fresh image may have the room.
u32 rscplcc__load_control_codes(u32 kind, CatalogueRow* row);

u32 rscpflf__finish_loader(u32 mask);
