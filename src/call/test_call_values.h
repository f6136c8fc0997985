// test_call_values.h
// For tests and fuzzers: a structure, and tables of it.
#pragma once

#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "call/receive_descriptor.h"
#include "call/structure_types.h"
#include "text/record_texts.h"
#include "zop/zop.h"

inline ZOP_TYPEHANDLE install_structure(std::span<const ZOP_TYPE_ELEMENT> fields) {
  ZopTypeCandidate candidate;
  bool is_new;
  ZOP_TYPEHANDLE type = 0;
  if (zop_new_struct_desc(fields.data(), static_cast<u32>(fields.size()), &candidate, false) ||
      zopInstallType(&candidate, &is_new, &type)) {
    std::abort();
  }
  return type;
}

// With padding between its fields, whatever the size of a character.
struct Flight {
  VEM_UC carrier[3];
  i32 seats;
  double price;
  VEM_UC date[8];
  u8 booked[3];
  VEM_UC remark[10];

  bool operator==(const Flight&) const = default;

  static Flight number(i32 n) {
    Flight flight;
    std::memset(&flight, 0, sizeof flight);
    set_padded(flight.carrier, n % 2 == 0 ? u"ZÜ" : u"ABC");
    flight.seats = n;
    flight.price = n + 0.25;
    set_padded(flight.date, u"20240229");
    flight.booked[2] = static_cast<u8>(n % 10 << 4 | 0xC);
    set_padded(flight.remark, n % 3 == 0 ? u"" : u"on time");
    return flight;
  }

  static ZOP_TYPEHANDLE type() {
    const ZOP_TYPE_ELEMENT fields[] = {
        {u"CARRIER", ZOPTYPE_CHAR, 6}, {u"SEATS", ZOPTYPE_INT, 4},  {u"PRICE", ZOPTYPE_FLOAT, 8},
        {u"DATE", ZOPTYPE_DATE, 16},   {u"BOOKED", ZOPTYPE_BCD, 3}, {u"REMARK", ZOPTYPE_CHAR, 20}};
    return install_structure(fields);
  }
};
using Flights = std::vector<Flight>;

inline void set_flight(void* line, i32 n) {
  const Flight flight = Flight::number(n);
  std::memcpy(line, &flight, sizeof flight);
}

inline OwnedTable table_of_flights(i32 count) {
  OwnedTable table(ItCreateU(u"FLIGHTS", sizeof(Flight), 0, 0));
  for (i32 n = 1; n <= count; ++n) set_flight(ItAppLineU(table.get()), n);
  return table;
}

inline Flights flights_in(ITAB_H table) {
  Flights flights(ItFillU(table));
  for (u32 i = 0; i < flights.size(); ++i) {
    std::memcpy(&flights[i], ItGetLineU(table, i + 1),
                std::min<u32>(ItLengU(table), sizeof(Flight)));
  }
  return flights;
}

// The array of a function whose one table is FLIGHTS.
struct FlightsParameter {
  explicit FlightsParameter(ITAB_H table = nullptr, u32 mode = ZOP_ITMODE_BYREFERENCE)
      : tables{ZOP_TABLE_PARAM(u"FLIGHTS", Flight::type(), sizeof(Flight), table), ZOP_TABLE_END} {
    tables[0].itmode = mode;
  }
  operator ZOP_TABLE*() { return tables; }
  ITAB_H table() const { return tables[0].ithandle; }

  ZOP_TABLE tables[2];
};
