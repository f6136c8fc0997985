// table_records.h
// The records behind an internal table: the header that callers hold as its handle, and what hangs
// at it. Lines have one fixed width. Callers number them from 1 in logical order; the storage keeps
// them in physical slots numbered from 0, and the table's index maps the one to the other.
#pragma once

#include <cstddef>

#include "platform/types.h"

struct TsvLinear;  // linear_index.h
struct TsvBtree;   // btree_index.h
struct TsvHash;    // hash_index.h

// Values of TABH::kind.
enum TableKind : u32 {
  kStandardTable = 1,
  kEarlyTreeTable = 2,  // moves to a B-tree at 192 lines instead of 4096
  kHashedTable = 4,     // lines are found by key; positions are refused
};

// Values of TABH::index_kind.
enum IndexKind : u32 {
  kNoIndex = 0,  // logical line p lies in slot p - 1
  kLinearIndex = 1,
  kBtreeIndex = 2,
  kHashOrder = 3,  // a hashed table whose hash index keeps the order of insertion
};

// Space for lines. Made with the first line.
struct TableBody {
  u8* first_block;
  struct PageDirectory* directory;  // null while the first block suffices
  union {                           // which one: TABH::kind and TABH::index_kind
    void* any;
    TsvLinear* linear;
    TsvBtree* btree;
    TsvHash* hash;
  } index;
  u32 share_count;      // always 0
  u32 capacity;         // lines that can be addressed without growing the directory
  u32 allocated_lines;  // lines that have memory
  u32 reference_count;  // always 1
};

// Blocks behind the first one: pages of 2^page_shift lines, the first of them replaced by a block
// of twice the first block's lines when has_double_block is set. The page pointers follow the
// record.
struct PageDirectory {
  u32 slots;
  u32 used;  // the leading slots whose block is allocated
  u8 has_double_block;
  u16 page_shift;
  u16 page_mask;
  u16 first_paged_slot;  // behind the first block and the double block

  u8** pages() { return reinterpret_cast<u8**>(this + 1); }
};
static_assert(sizeof(PageDirectory) == 16 && sizeof(PageDirectory) % alignof(u8*) == 0);

// What the delta manager knows of the type of a registered table's lines.
struct DELTA_INFO {
  u32 value;
  u32 locinfo;
  u64 XTYP;     // runtime data id of the line type
  u32 ulen;     // used length of the line type
  u32 va_ulen;  // bit 0: ulen is valid
};

// A table's registration for the change log. It belongs to the delta manager; the tables only pass
// its address to the change hook.
struct DELTA_HEAD {
  u32 lgHANDLE;  // connection of the primary registration, 0 = none
  u32 lgLOGO;    // its object id
  DELTA_INFO info;
  u32 va : 3;        // 5 = valid registration
  u32 lo : 1;        // link only
  mutable u64 calm;  // its owner's changes need no word until that step of messages ends
};
static_assert(sizeof(DELTA_HEAD) == 48);

struct TableExtension2 {
  struct TABH* table;  // right before the registration, from which the table is reached
  DELTA_HEAD registration;
  const VEM_UC* name;  // both as ItRegTableU got them
  void* user_data;
  u64 unused;
};
static_assert(offsetof(TableExtension2, registration) == sizeof(TABH*));

struct TableExtension {
  u64 unused[2];
  TableExtension2* second;
};

// The table's header; its address is the handle.
struct TABH {
  TableBody* body;  // null while the table has never held a line
  TableExtension* extension;
  mutable u64 owner;  // the thread whose calls may change a registered table; 0: nobody's may
  u32 number;         // names the table in runtime errors
  u32 line_count;
  u32 line_width;  // bytes, never 0
  u16 first_block_lines;
  u8 registered;  // for the change log; a byte of its own, as any thread may look at it
  u32 kind : 3;
  u32 index_kind : 2;
  u32 : 8;
  u32 no_expected_lines : 1;  // made without an expected line count
  u32 : 3;
  u32 holds_received : 1;  // a partner has sent lines since the program last cleared it
  u32 : 14;
  u32 record_width;     // of that, what ItCpyLineU and ItPutLineU copy
  u32 received_length;  // of the longest line that a partner has sent; 0: none has come
};

// Whether a table has a logical line p. A null table has none.
inline bool has_line(const TABH* table, u32 p) {
  return table != nullptr && p - 1 < table->line_count;
}

inline bool is_empty(const TABH* table) { return !has_line(table, 1); }

// Where new lines went.
struct TablePosition {
  void* address;  // of the first new line; null when nothing was inserted
  u32 logical;    // its line number
  u32 physical;   // its slot; all ones when nothing was inserted
};
