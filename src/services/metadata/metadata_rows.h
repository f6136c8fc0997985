// metadata_rows.h
// The rows in which a partner describes functions and structures, as they lie in memory here, and
// the tables that hold them.
#pragma once

#include <ranges>

#include "call/owned_table.h"
#include "core/control_block.h"
#include "tables/attempt.h"
#include "text/text_case.h"
#include "zop/metadata.h"

// Release 3 has names of 10 characters where later ones have 30.
template <std::size_t kNameUnits>
struct ParameterRowOf {
  VEM_UC paramclass;
  VEM_UC parameter[30];
  VEM_UC tabname[kNameUnits];
  VEM_UC fieldname[kNameUnits];
  VEM_UC exid;
  i32 position, offset, intlength, decimals;
  VEM_UC default_value[21];
  VEM_UC paramtext[79];
};
using ZOP_FUNINT_3X = ParameterRowOf<10>;
struct ZOP_FUNINT : ParameterRowOf<30> {
  VEM_UC optional;
};
static_assert(sizeof(ZOP_FUNINT) == 404 && sizeof(ZOP_FUNINT_3X) == 320);

template <std::size_t kNameUnits>
struct FieldRowOf {
  VEM_UC tabname[kNameUnits];
  VEM_UC fieldname[kNameUnits];
  i32 position, offset, intlength, decimals;
  VEM_UC exid;
};
using ZOP_FLD3X = FieldRowOf<10>;
using ZOP_FIELDS = FieldRowOf<30>;
static_assert(sizeof(ZOP_FIELDS) == 140 && sizeof(ZOP_FLD3X) == 60);

// The installed type of each, which is good after ZOP_OK.
enum class RowKind { kFunint, kFunint3x, kFields, kFld3x, kFldsU };
ZOP_RC zop_meta_row_type(RowKind kind, ZOP_TYPEHANDLE* type);

inline bool is_release_below(const ZopCntl& connection, VEM_UC digit) {
  return connection.partner.release[0] < digit;
}

// ---- Tables of rows ----------------------------------------------------------------------------
template <class Row>
OwnedTable new_table_of(const VEM_UC* name) {
  return OwnedTable(ItCreateU(name, sizeof(Row), 0, 0));
}

// Zeroed; null when memory is short.
template <class Row>
Row* append_row(ITAB_H table) {
  void* line = nullptr;
  return tables::attempt([&] { line = ItAppLineU(table); }) ? static_cast<Row*>(line) : nullptr;
}

// For a loop. Rows that are not const count as changed.
template <class Row>
auto rows_of(ITAB_H table) {
  return std::views::iota(1u, ItFillU(table) + 1) | std::views::transform([table](u32 n) -> Row& {
           if constexpr (std::is_const_v<Row>) {
             return *static_cast<Row*>(ItGetLineU(table, n));
           } else {
             return *static_cast<Row*>(ItGupLineU(table, n));
           }
         });
}

// ---- Names -------------------------------------------------------------------------------------
template <std::size_t N>
TextView name_in(const VEM_UC (&field)[N]) {
  return without_trailing_blanks(text_of(field));
}

// A program's name as it is sent: cut, and in upper case.
template <std::size_t kUnits>
struct UpperName {
  explicit UpperName(const VEM_UC* name) {
    set_text(text, name);
    struprU16(text);
  }
  VEM_UC text[kUnits + 1];
};
using FunctionName = UpperName<60>;
using StructureName = UpperName<30>;

// Under the heads of the lists in the trace.
constexpr VEM_UC kTraceRule[] =
    u"---------------------------------------------------------------------------------";
static_assert(std::size(kTraceRule) == 82);
