#include "tables/hash_index_report.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "tables/hash_index.h"
#include "tables/table_operations.h"
#include "tables/table_storage.h"
#include "text/formatted_text.h"
#include "text/text16.h"

namespace {

constexpr u32 kReportCharacters = 72;

class Report {
 public:
  explicit Report(TABH* output) : output_(output) {}

  template <class... Values>
  void add(Format<Values...> format, Values... values) {
    snprintfTruncU16(text_ + length(), std::size(text_) - length(), format, values...);
  }
  void end_line() {
    const std::size_t width = output_->line_width / sizeof(VEM_UC);
    std::fill(text_ + length(), std::end(text_), u' ');
    std::memcpy(ox_tappend(output_, nullptr), text_,
                std::min<std::size_t>(width, kReportCharacters) * sizeof(VEM_UC));
    text_[0] = 0;
  }
  template <class... Values>
  void line(Format<Values...> format, Values... values) {
    add(format, values...);
    end_line();
  }
  std::size_t length() const { return strlenU16(text_); }

 private:
  TABH* output_;
  VEM_UC text_[kReportCharacters + 1] = {};
};

}  // namespace

void ox_hsDump(TABH* table, int verbose, TABH* output) {
  const TsvHash* index = hash_index_of(table);
  Report report(output);
  report.line(u"Hash-Table-Id: %u ", table->number);

  constexpr u32 kLongest = 999;
  u32 chains_of_length[kLongest + 1] = {};
  u32 longest = 0;
  for (u32 i = 0; i < index->size; ++i) {
    u32 length = 0;
    if (verbose != 0) report.add(u"[%i] ", i);
    for (u32 slot = index->buckets[i]; slot != kNoSlot; slot = index->chain[slot].link) {
      ++length;
      if (verbose == 0) continue;
      if (report.length() > 60) {
        report.end_line();
        report.add(u"     ");
      }
      report.add(u" -> %d(%u)", slot, index->chain[slot].hash);
    }
    if (verbose != 0) report.end_line();
    ++chains_of_length[std::min(length, kLongest)];
    longest = std::max(longest, length);
  }
  for (u32 length = 0; length <= kLongest; ++length) {
    if (chains_of_length[length] > 0) report.line(u"[%d] %d", length, chains_of_length[length]);
  }

  const u32 lines = table->line_count;
  const u32 used_buckets = std::max(1u, index->size - chains_of_length[0]);
  const u32 order_bytes = index->order == nullptr ? 0 : 8 * index->size + 24;
  const u32 bytes = 12 * index->size + 40 + order_bytes;
  // Callers rely on: "Schnitt" for the average, here and below.
  report.line(u"Cnt = %d COLL-Max = %d   COLL-Schnitt %f", lines, longest,
              1.0 * lines / used_buckets);
  report.line(u"Leng[%d], HsSize[%d] Ov[%d] Schnitt[%f]", table->line_width, index->size, bytes,
              1.0 * bytes / std::max(1u, lines));
  report.line(u"HS[%d], CO[%d], PN[%d]", 4 * index->size, 8 * index->size, order_bytes);
  report.line(u"****************************************");
}
