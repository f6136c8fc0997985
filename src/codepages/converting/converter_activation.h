// converter_activation.h
// Activation does once what depends on the pair of pages: it finds both in the cache, has their
// tables built if they are not there yet, and chooses the method. When the cache is full, it has
// it laid out anew and tries once more. It takes the cache's lock itself.
#pragma once

#include "codepages/cache/cache_image.h"
#include "codepages/converting/converter_object.h"

// Looks both sides up. After 0 the object can be handed to rscpCConvert; 2048 is an unknown page or
// an unsupported pair, 32 a cache too small for the pair; other codes are the loader's. Equal pages
// are copied, whether they are known or not.
u32 rscpCActivate(rscpCObj_t* obj);

// Looks up the sides asked for; `reset` forgets both first. The method is chosen only when both
// are asked for.
u32 lookup_convert_tables(rscpCObj_t* obj, u8 reset, u8 input, u8 output, u32 errmask);
u32 rscpCLookup(rscpCObj_t* obj, u8 reset, u8 input, u8 output, u32 errmask);

// One side from the tables of the given page, for the holder of the cache's lock. The method is
// left unknown; after a failure the object is as it was.
u32 rscplic__load_in_codepage(rscpCObj_t* obj, const VEM_UC* code_page, CatalogueRow** row,
                              u32 errmask) REQUIRES(converter_cache_lock);
u32 rscploc__load_out_codepage(rscpCObj_t* obj, const VEM_UC* code_page, CatalogueRow** row,
                               u32 errmask) REQUIRES(converter_cache_lock);

// The key of a filter in the cache's list of loaded ones.
u64 rscpf1h__f1_table_hash(const VEM_UC* name);
