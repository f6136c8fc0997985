// catalogue_readers.h
// What the layout of a fresh image reads, in this order. Each answers 0 or an RSCPE code.
#pragma once

#include "codepages/cache/cache_image.h"
#include "platform/types.h"

u32 read_TCP00(u32 mask) REQUIRES(converter_cache_lock);  // the code pages
u32 read_TCP01(u32 mask) REQUIRES(converter_cache_lock);  // the internal character numbers
u32 read_TCP0D(u32 mask) REQUIRES(converter_cache_lock);  // the default country and language
// The database code pages: from the host's profile, else from the file TCPDB.DAT in the current
// directory, one a line.
u32 read_TCPDB(u32 mask) REQUIRES(converter_cache_lock);
// These two tables live in a database, of which this library has none.
u32 read_TCP0I(u32 mask) REQUIRES(converter_cache_lock);
u32 read_ZOPDES(u32 mask);
