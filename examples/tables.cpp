// A program that keeps its data in an internal table: it fills the table, changes it, reads it and
// frees it.
#include <zop/zop.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace {

struct Flight {
  char from[4];
  char to[4];
  uint32_t free_seats;
};

void check(bool holds, const char* what) {
  if (holds) return;
  std::printf("FAILED: %s\n", what);
  std::exit(1);
}

Flight* flight(ITAB_H table, uint32_t line) {
  void* address = ItGetLineU(table, line);
  check(address != nullptr, "a line that must be there is missing");
  return static_cast<Flight*>(address);
}

void print(ITAB_H table) {
  for (uint32_t line = 1; line <= ItFillU(table); ++line) {
    const Flight* row = flight(table, line);
    std::printf("  %u. %s to %s, %u free seats\n", line, row->from, row->to, row->free_seats);
  }
}

}  // namespace

int main() {
  ITAB_H table = ItCreateU(u"FLIGHTS", sizeof(Flight), 0, 0);
  check(table != nullptr, "no memory for a table");

  std::puts("A new table with three flights:");
  const Flight flights[] = {{"FRA", "JFK", 12}, {"FRA", "SFO", 3}, {"JFK", "LAX", 40}};
  for (const Flight& row : flights) std::memcpy(ItAppLineU(table), &row, sizeof row);
  print(table);
  check(ItFillU(table) == 3, "the table should have three lines");

  std::puts(
      "One seat of the second is taken, a flight is put before the first, the last is deleted:");
  static_cast<Flight*>(ItGupLineU(table, 2))->free_seats -= 1;
  const Flight early = {"BER", "FRA", 77};
  std::memcpy(ItInsLineU(table, 1), &early, sizeof early);
  check(ItDelLineU(table, 4) == 0, "the last line should be deleted");
  print(table);
  check(flight(table, 1)->free_seats == 77 && flight(table, 3)->free_seats == 2,
        "the changes should be there");

  ItFreeU(table);
  std::printf("Emptied, the table has %u lines.\n", ItFillU(table));
  check(ItFillU(table) == 0, "the table should be empty");

  constexpr uint32_t kMany = 1'000'000;
  for (uint32_t i = 0; i < kMany; ++i) static_cast<Flight*>(ItAppLineU(table))->free_seats = i;
  for (uint32_t i = 0; i < kMany / 2; ++i) ItDelLineU(table, i + 1);
  for (uint32_t i = 0; i < kMany / 2; ++i) {
    check(flight(table, i + 1)->free_seats == 2 * i + 1, "every other line should be left");
  }
  std::printf("Filled with %u lines and every other one deleted, it has %u.\n", kMany,
              ItFillU(table));

  ItDeleteU(table);
  std::puts("The table is deleted.");
}
