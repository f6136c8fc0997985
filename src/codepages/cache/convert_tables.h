// convert_tables.h
// Builds convert tables in the current image, one code or rule at a time. The caller holds the
// cache's lock. Results are 0 or an RSCPE code, RSCPETOOLONG when the image is full.
//
// Other threads read the finished tables meanwhile, so a build changes only tables of its own: a
// variant starts from a copy of another one's root and copies every further table before it
// changes it. The marks say which tables are the build's own.
#pragma once

#include "codepages/cache/cache_image.h"
#include "platform/types.h"

enum CopyMode : u32 { kChangeInPlace = 0, kCopyOnWrite = 1, kOnlyWalk = 2 };
enum EntryMode : u32 { kKeepFirst = 0, kReplace = 1 };

constexpr i32 kNoGroup = -1;  // else the shift state, 0..11, whose tables are meant

// ---- Space ----

// The point that a roll-back returns to. Every build takes its own.
void take_save_point() REQUIRES(converter_cache_lock);
// Gives up all T1s, T2s and T3s taken since. The space is always zeroed, whatever the flag says.
void rscpcar__cache_alloc_rollback(bool zero, const VEM_UC* reason) REQUIRES(converter_cache_lock);
void rscpcsr__counts_since_rollback_point(u16* t1s, u16* t2s, u16* t3s)
    REQUIRES(converter_cache_lock);  // each may be null

// Takes a save point, then the root for one side: a T2 for output kinds, else a T1.
u32 rscpnts__new_table_set(u32 kind, T1Entry** t1, T2Entry** t2, u32 mask)
    REQUIRES(converter_cache_lock);

// These answer an offset or a number, or 0 when the image is full. For a T2 that is reported and
// rolled back.
u32 take_t1() REQUIRES(converter_cache_lock);
u32 take_t3() REQUIRES(converter_cache_lock);
u32 rscpat2__alloc_t2() REQUIRES(converter_cache_lock);
u32 rscpct2__copy_t2(u32 source_offset) REQUIRES(converter_cache_lock);
u32 rscpct1__copy_t1(u32 number) REQUIRES(converter_cache_lock);
// Moves a T1's entries into a new one, and makes that its group 0.
u32 rscpgr1__group_root_t1(u32 number) REQUIRES(converter_cache_lock);

u32 t1_number_of(const T1Entry* entry) REQUIRES(converter_cache_lock);  // of the T1 that holds it

// Records that the image is full, as RSCPETOOLONG of the given module and location.
u32 report_image_full(const VEM_UC* module, i32 location, u32 mask = ~0u)
    REQUIRES(converter_cache_lock);

// With a line on standard error. Not for anything that a partner or a file can bring about.
[[noreturn]] void end_process_over_tables(const char* message);

u32 rscprrr__room_for_row(u32 mask) REQUIRES(converter_cache_lock);

// Without memory for marks, the tables taken since the save point count as the build's own.
void rscpmla__alloc_marks(u16 count);
void rscpmls__set_mark(u16 number);
bool is_marked(u32 number);
void rscpmlf__free_marks();

// Marks for every table number that fits the image, as long as it lives.
class [[nodiscard]] TableMarks {
 public:
  TableMarks();
  ~TableMarks() { rscpmlf__free_marks(); }
  TableMarks(const TableMarks&) = delete;
  TableMarks& operator=(const TableMarks&) = delete;
};

// ---- Walking ----

// The table behind an entry, made or copied if need be; 0 when the image is full. A result in a T1
// entry is pushed down: it stays the answer, of code_length bytes, for every continuation. A
// compact rule in a T2 entry becomes a T3 again.
u32 rscpn1__next_t1(T1Entry* entry, CopyMode mode, u32 code_length) REQUIRES(converter_cache_lock);
u32 rscpn3__next_t3(T2Entry* entry, CopyMode mode) REQUIRES(converter_cache_lock);

// ---- Entering. The table's name serves in messages only. ----

u32 rscpeic__enter_in_code(T1Entry* root, const VEM_UC* table, u32 character, CopyMode copy,
                           u32 length, const u8* bytes, EntryMode mode, i32 group)
    REQUIRES(converter_cache_lock);
// With at_prefix the rule stands at the first free entry on the way of the bytes.
u32 rscpeir__enter_in_rule(T1Entry* root, const VEM_UC* table, CopyMode copy, u32 rule,
                           u32 attribute, u32 length, const u8* bytes, EntryMode mode,
                           bool at_prefix, i32 group) REQUIRES(converter_cache_lock);

// For all four, a character beyond the T2 is not entered: RSCPENOOBJ.
u32 rscpeo1__enter_out_1code(T2Entry* root, const VEM_UC* table, u32 character, u8 byte,
                             EntryMode mode, CopyMode copy) REQUIRES(converter_cache_lock);
u32 rscpeo4__enter_out_4code(T2Entry* root, const VEM_UC* table, u32 character, u32 length, u8 b0,
                             u8 b1, u8 b2, u8 b3, EntryMode mode, CopyMode copy)
    REQUIRES(converter_cache_lock);
u32 rscpeo126__enter_out_126code(T2Entry* root, const VEM_UC* table, u32 character, u32 length,
                                 const u8* bytes, EntryMode mode, CopyMode copy)
    REQUIRES(converter_cache_lock);
// RSCPEUNIQ when the character has an entry already, whatever the mode.
u32 rscpeor__enter_out_rule(T2Entry* root, const VEM_UC* table, u32 character, u32 rule,
                            u32 attribute, EntryMode mode, CopyMode copy)
    REQUIRES(converter_cache_lock);

// Two upper-case hexadecimal digits; any other character counts as 0.
u8 rscphxb__hex_byte(const VEM_UC* digits);
