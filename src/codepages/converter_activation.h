// converter_activation.h
// Activation does once what depends on the pair of pages: it finds both in the cache, has their
// tables built if they are not there yet, and chooses the method. When the cache is full, it has
// it laid out anew and tries once more. It takes the cache's lock itself.
#pragma once

#include "codepages/converter_object.h"

// Looks both sides up. After 0 the object can be handed to rscpCConvert; 2048 is an unknown page or
// an unsupported pair, 32 a cache too small for the pair; other codes are the loader's. Equal pages
// are copied, whether they are known or not.
u32 rscpCActivate(rscpCObj_t* obj);

// Looks up the sides asked for; `reset` forgets both first. The method is chosen only when both
// are asked for.
u32 lookup_convert_tables(rscpCObj_t* obj, u8 reset, u8 input, u8 output, u32 errmask);
u32 rscpCLookup(rscpCObj_t* obj, u8 reset, u8 input, u8 output, u32 errmask);
