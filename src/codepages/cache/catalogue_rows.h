// catalogue_rows.h
// Enters the records of the catalogue into the image that is being laid out.
#pragma once

#include "codepages/cache/cache_image.h"
#include "codepages/code_page_catalogue.h"
#include "platform/types.h"

// Appends the row of a code page, for which the caller has found room. A record from an older
// source has only the first of its 24 fields.
void rscpll00__enter_TCP00(const WideCatalogueRecord& record, i32 fields, VEM_UC source_of_TCP00)
    REQUIRES(converter_cache_lock);

// One internal number (a row of rscpf5tn__tcp01_next). A row without a value only reserves numbers.
// RSCPEINTERN when the map does not fit the image.
u32 rscpll01__enter_TCP01(const VEM_UC* row, u32 mask = ~0u) REQUIRES(converter_cache_lock);

// The default country (3 units) and language (1 unit). The host's profile has the last word.
void rscpll0db__begin_TCP0D();
void rscpll0d__enter_TCP0D(const VEM_UC* row) REQUIRES(converter_cache_lock);
void rscpll0de__end_TCP0D() REQUIRES(converter_cache_lock);

// The database code pages. 4103 is always the first; any but 4102 and 4103 is complained about.
void rscplldbb__begin_TCPDB() REQUIRES(converter_cache_lock);
void rscplldb__enter_TCPDB(const VEM_UC* code_page) REQUIRES(converter_cache_lock);
void rscplldbe__end_TCPDB() REQUIRES(converter_cache_lock);
