// converter_cache.h
// The process's converter cache: its start and end, its lock, its settings, and the way from a
// full image to a fresh one. Results are 0 or an RSCPE code; a mask names the codes that the caller
// tolerates.
#pragma once

#include "codepages/cache/cache_image.h"
#include "codepages/cache/image_guard.h"
#include "platform/types.h"

enum CacheState : u32 {
  kCacheFresh = 0,
  kCacheInitStarted = 1,
  kCacheInitialised = 2,
  kCacheFailed = 3,
  kCacheWrongVersion = 4,
};
extern constinit std::atomic<CacheState> converter_cache_state;
inline CacheState cache_state() { return converter_cache_state.load(std::memory_order_acquire); }

// Once a process; a second thread waits for the first. Without memory the next call tries again.
u32 rscpi_init(u32 mask);
// Back to the fresh state. Threads that are still converting keep their image until they are done.
u32 rscpf_finish(u32 mask);

// The lock is recursive and cannot fail. Taking it adds the thread's byte counts to the image's.
u32 rscpmtl_mutex_lock(i32 location, u32 mask) ACQUIRES(converter_cache_lock);
u32 rscpmtu_mutex_unlock(i32 location, u32 mask) RELEASES(converter_cache_lock);

class [[nodiscard]] LOCK_HOLDER CacheLock {
 public:
  CacheLock() ACQUIRES(converter_cache_lock) { rscpmtl_mutex_lock(0, ~0u); }
  ~CacheLock() RELEASES() { rscpmtu_mutex_unlock(0, ~0u); }
  CacheLock(const CacheLock&) = delete;
  CacheLock& operator=(const CacheLock&) = delete;
};

// The image, or null, for the holder of the lock; others take an ImageGuard. It and all pointers
// into it are good until the lock is left or rscpnr__need_reorg is called.
CacheImage* rscpgcb_get_ccc_buffer() REQUIRES(converter_cache_lock);

// ---- Under the lock ----

// The offset of so many bytes of the long-code area. 0 when it is full, which is recorded as
// RSCPETOOLONG of that module and location.
u32 take_long_code_room(u32 length, u32 alignment, const VEM_UC* module, i32 location)
    REQUIRES(converter_cache_lock);
// Copies bytes into the long-code area, at a multiple of 8; null bytes leave the place zero.
// RSCPETOOLONG, with both outputs 0, when it is full.
u32 rscpa07__alloc_cache07(const void* bytes, u32 length, u32* offset, void** pointer)
    REQUIRES(converter_cache_lock);

// Appends a shift pair. The caller has looked for an equal one.
u32 rscpess_enter_shift_sequence(u32 start_length, const u8* start, u32 back_length, const u8* back)
    REQUIRES(converter_cache_lock);

// The same for a caller without the lock.
u32 lock_and_enter_shift_sequence(u32 start_length, const u8* start, u32 back_length,
                                  const u8* back);

void rscpnca_note_cache_address() REQUIRES(converter_cache_lock);

// Records read of each table; the image has its own counts beside these.
struct RecordCounts {
  u32 of_process[kCatalogueTableCount];
  u32 since_last_status[kCatalogueTableCount];
};
RecordCounts& record_counts();
void count_records(CatalogueTable table, u32 records = 1) REQUIRES(converter_cache_lock);

// ---- Invalidation and reorganisation (cache_reorganisation.cpp) ----

// Declares all tables invalid; the next rscpnr__need_reorg replaces the image. A reason of length
// -1 is terminated. Both take the lock themselves; the null arguments have no meaning.
u32 rscpict3_invalidate_convert_tables(const void*, i32, const VEM_UC* reason, i32 reason_length,
                                       u32 mask);
inline constexpr auto& invalidate_convert_tables = rscpict3_invalidate_convert_tables;
// For a changed table of the dictionary ("DD...") it also starts a new dictionary generation.
u32 rscpict4_invalidate_convert_tables(const VEM_UC* table, i32 table_length, const void*, i32,
                                       const VEM_UC* reason, i32 reason_length, u32 mask);

// Replaces an invalidated image by a fresh one that inherits its statistics and settings. Without
// memory for it the call fails and the old image waits for the next try.
u32 rscpnr__need_reorg(bool already_locked, u32 mask);
// The same inside the host's trace block "rscpmreorg".
u32 reorganise_cache_if_needed(u32 mask);
u32 nested_reorganisations();  // how many such calls are under way

// ---- Options (cache_options.cpp) ----

enum CacheOption : u32 {
  kOptionMbcInSbcs = 1,
  kOptionMbcCopy = 2,
  kOptionCache07Size = 3,
  kOptionIntu = 4,
  kOptionTraceLevel = 5,
  kOptionOnErrorLevel = 6,
  kOptionDatabase = 7,
  kOptionTraceLanguages = 9,
  kOptionTraceConversions = 10,
  kOptionTraceFlagA = 11,  // these two can only be read
  kOptionTraceFlagB = 12,
  kOptionProtection = 13,
};

// 0, or 1 when there is no such item or the cache is not in order. Before the start only the two
// trace switches are written, as 0.
u32 rscpgi_get_info(u32 item, u32* value);
u32 rscpso_set_option(u32 option, i32 value, u32 mask);
inline u32 work_without_database(u32 mask) { return rscpso_set_option(kOptionDatabase, 0, mask); }

// For the start: the levels from profile and environment, and the check of a new image.
void rscpsoa__set_options_after_init();
void rscpssr__set_text_env_reinit();
