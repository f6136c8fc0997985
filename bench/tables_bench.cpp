// Internal tables beside std::vector, with rows of 100 bytes.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <numeric>
#include <random>
#include <vector>

#include "compare.h"
#include "zop/zop.h"

namespace {

constexpr uint32_t kRows = 1'000'000;
using Row = std::array<uint32_t, 25>;
using Rows = std::vector<Row>;

class Table {
 public:
  Table() : handle_(ItCreateU(u"BENCH", sizeof(Row), 0, 0)) {}
  ~Table() { ItDeleteU(handle_); }
  Table(const Table&) = delete;
  Table& operator=(const Table&) = delete;
  operator ITAB_H() const { return handle_; }

 private:
  ITAB_H handle_;
};

Row row_of(uint32_t i) {
  Row row;
  row.fill(i);
  return row;
}

void fill(ITAB_H table) {
  for (uint32_t i = 0; i < kRows; ++i)
    std::memcpy(ItAppLineU(table), row_of(i).data(), sizeof(Row));
}

void fill(Rows& rows) {
  for (uint32_t i = 0; i < kRows; ++i) rows.push_back(row_of(i));
}

void compare_appending() {
  bench::compare(
      "append 1,000,000 rows",
      [] {
        Table table;
        fill(table);
      },
      "std::vector",
      [] {
        Rows rows;
        fill(rows);
        benchmark::DoNotOptimize(rows.data());
      });
}

// Reads one number of each row, the least that a program does with it. At random the time goes to
// cache misses, and fewer of them overlap the more instructions lie between two: the call and the
// page directory cost that, and no index is consulted.
void compare_reading(const char* what, ITAB_H table, const Rows& rows,
                     const std::vector<uint32_t>& order) {
  bench::compare(
      what,
      [&] {
        uint64_t sum = 0;
        for (const uint32_t i : order)
          sum += (*static_cast<const Row*>(ItGetLineU(table, i + 1)))[7];
        benchmark::DoNotOptimize(sum);
      },
      "std::vector",
      [&] {
        uint64_t sum = 0;
        for (const uint32_t i : order) sum += rows[i][7];
        benchmark::DoNotOptimize(sum);
      });
}

}  // namespace

int main() {
  compare_appending();

  Table table;
  Rows rows;
  fill(table);
  fill(rows);
  std::mt19937 random(1);
  std::vector<uint32_t> order(kRows);
  std::iota(order.begin(), order.end(), 0);
  compare_reading("read 1,000,000 rows in order", table, rows, order);
  std::shuffle(order.begin(), order.end(), random);
  compare_reading("read 1,000,000 rows at random", table, rows, order);

  // The row inserted and the row deleted lie equally far from the two ends: whatever the position,
  // the vector moves as many rows as it has.
  const Row row = row_of(1);
  uint32_t position = 0;
  const auto next_position = [&] { return position = static_cast<uint32_t>(random() % kRows); };
  bench::compare(
      "insert a row at random, delete another",
      [&] {
        std::memcpy(ItInsLineU(table, next_position() + 1), row.data(), sizeof(Row));
        ItDelLineU(table, kRows - position + 1);
      },
      "std::vector",
      [&] {
        rows.insert(rows.begin() + next_position(), row);
        rows.erase(rows.begin() + (kRows - position));
      });
}
