// test_random_tables.h
// For tests that do things to tables at random.
#pragma once

#include <random>

#include "call/test_call_values.h"

using Seats = std::vector<i32>;  // stands for the lines of a table of flights

inline Seats seats_in(ITAB_H table) {
  Seats seats;
  for (const Flight& flight : flights_in(table)) {
    seats.push_back(flight == Flight::number(flight.seats) ? flight.seats : -1);
  }
  return seats;
}

class Dice {
 public:
  explicit Dice(u32 seed) : random_(seed) {}
  u32 roll(std::size_t sides) { return static_cast<u32>(random_() % sides); }
  bool one_in(u32 sides) { return roll(sides) == 0; }

  void fill_in(void* line) { set_flight(line, static_cast<i32>(roll(1 << 30))); }

  void change(ITAB_H table, u32 times) {
    for (; times != 0; --times) {
      const u32 line = roll(ItFillU(table) + 1) + 1;
      const u32 choice = ItFillU(table) > 50 ? 99 : roll(100);
      void* const changed = choice < 25   ? ItAppLineU(table)
                            : choice < 45 ? ItInsLineU(table, line)
                            : choice < 70 ? ItGupLineU(table, line)
                                          : nullptr;
      if (changed) fill_in(changed);
      if (choice == 70) ItFreeU(table);
      if (choice > 70) ItDelLineU(table, line);
    }
  }

 private:
  std::mt19937 random_;
};
