// owned_table.h
// A table that is deleted with its owner.
#pragma once

#include <memory>

#include "zop/tables.h"

struct DeleteTable {
  void operator()(ITAB_H table) const { ItDeleteU(table); }
};
using OwnedTable = std::unique_ptr<TABH, DeleteTable>;
