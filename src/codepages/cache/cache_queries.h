// cache_queries.h
// Single facts out of the converter cache. A code page is 4 digits without a terminator.
#pragma once

#include <array>

#include "codepages/cache/cache_image.h"
#include "platform/types.h"

struct CacheImage;

// For a holder of the cache's lock, once the cache exists: when it has been invalidated since the
// caller took his stamp, it is reorganised. He receives the image and its stamp; after a failure
// both stay as they were.
constexpr u32 kNeverAttached = ~u32{0};
u32 rscpmia_attach_current_cache(CacheImage** cache, u32* stamp) REQUIRES(converter_cache_lock);

// The database code pages, at most capacity of them, 4 units each. RSCPETOOLONG when there are
// more, RSCPEBUSY before the cache exists.
u32 rscpGetDBCodePages(VEM_UC* code_pages, i32 capacity, u32* count, void* unused = nullptr);

// 0 for "4103", the only system code page, else RSCPENOOBJ. allowed, where given, receives the
// list u"4103." in 6 units.
u32 rscpcpa_codepage_allowed(const VEM_UC* code_page, VEM_UC* allowed, u32 tolerated);

// No program's call leads here yet.
// Display options; 0 after a failure. RSCPETOOLONG before the cache exists.
u32 rscpgug__get_utf8gui(u32* allow);            // 0 yes, 1 user's choice, 2 never, 3 enforce
u32 rscpgrl__get_rtlinltr(u32* allow);           // 0 or 1
u32 rscpgbf__get_bidi_ctrl_filter(u32* filter);  // 0 or 1

// The shift sequences of stateful code pages. For callers that hold the cache's lock or read the
// cache: the pointers lead into it.
bool rscpi2p__iso2022_pair(i32 index, u32* start_length, const u8** start, u32* back_length,
                           const u8** back);
// The index of the first pair with these sequences, or -1.
i32 rscpi2b__iso2022_find_back(u32 length, const u8* back);
i32 rscpi2f__iso2022_find_pair(i32 start_length, const u8* start, i32 back_length, const u8* back);

// "4102". The second form also brings the cache up to date.
std::array<VEM_UC, 4> rscpicp__internal_code_page();
std::array<VEM_UC, 4> rscpicpa__attach_internal_code_page();
