// A partner names any code page and sends any bytes. The first eight bytes choose the pages, the
// policies and the room; the rest is the text. The sanitizers watch the ends of both buffers.
#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "codepages/code_page_catalogue.h"
#include "codepages/converter_errors.h"
#include "codepages/converting/character_lengths.h"
#include "codepages/converting/conversion.h"
#include "codepages/converting/converter_activation.h"

namespace {

using Page = std::array<VEM_UC, 4>;
using Bytes = std::vector<u8>;

constexpr u8 kUntouched = 0xA5;

std::vector<Page> loadable_pages() {
  std::vector<Page> pages;
  for (const CatalogueRecord& record : catalogue_records()) {
    Page page;
    std::ranges::copy(record.codepage, page.begin());
    if (rscpf5cr__codepage_record(page.data()) != nullptr) pages.push_back(page);
  }
  return pages;
}

void require(bool holds, const char* what, const rscpCObj_t& obj) {
  if (holds) return;
  const auto digits = [](const VEM_UC* page) { return std::string(page, page + 4); };
  std::fprintf(stderr, "%s -> %s, method %u: %s\n", digits(obj.incode).c_str(),
               digits(obj.outcode).c_str(), obj.method, what);
  std::abort();
}

struct Outcome {
  u32 result;
  std::size_t consumed;
  Bytes output;
  bool operator==(const Outcome&) const = default;
};

Outcome convert(rscpCObj_t obj, const Bytes& text, std::size_t room) {
  Bytes buffer(room, kUntouched);
  const u8* in = text.data();
  u8* out = buffer.data();
  const u32 result = rscpCConvert(&obj, &out, out + room, &in, in + text.size());
  const auto consumed = static_cast<std::size_t>(in - text.data());
  const auto produced = static_cast<std::size_t>(out - buffer.data());
  require(result == 0 || result == RSCPETOOLONG || result == RSCPEUNIQ || result == RSCPENOCONV,
          "another result", obj);
  require(consumed <= text.size() && produced <= room, "a cursor outside its buffer", obj);
  require(result != 0 || consumed == text.size(), "success with input left", obj);
  require(std::all_of(out, buffer.data() + room, [](u8 byte) { return byte == kUntouched; }),
          "output behind the cursor", obj);
  buffer.resize(produced);
  return {result, consumed, buffer};
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const u8* data, std::size_t size) {
  constexpr std::size_t kHeader = 8;
  if (size < kHeader) return 0;
  static const std::vector<Page> pages = loadable_pages();
  set_text_writer(1, [](const VEM_UC*, i32) {});  // the notices of a full cache

  // Mostly one side is the library's own form.
  const u8 direction = data[2] % 3;
  const VEM_UC* const from = direction == 1 ? u"4103" : pages[data[0] % pages.size()].data();
  const VEM_UC* const to = direction == 0 ? u"4103" : pages[data[1] % pages.size()].data();
  rscpCObj_t obj;
  rscpCInit(&obj, from, to, data[3] % 4, data[3] / 4 % 3, data[3] / 16 % 4);
  rscpCSetCtrlCode(&obj, data[4] & 1);
  rscpCSetVEMOwnChCv(&obj, data[4] >> 1 & 1);
  rscpCSetDrop(&obj, data[4] >> 2 & 3);
  rscpCSetFilter(&obj, data[4] >> 4 & 1);
  rscpCSetLangu(&obj, u"EJM13GTC"[data[5] % 8]);
  const u32 activated = rscpCActivate(&obj);
  require(activated == 0 || activated == RSCPENOCONV, "activation failed", obj);
  if (activated != 0) return 0;

  const Bytes text(data + kHeader, data + size);
  const Outcome outcome = convert(obj, text, data[6] + 256 * (data[7] % 4));

  // The linear runs are only a quicker way to the same.
  rscpCObj_t without_runs = obj;
  without_runs.runs[0] = without_runs.runs[1] = {};
  require(convert(without_runs, text, data[6] + 256 * (data[7] % 4)) == outcome,
          "the runs differ from the tables", obj);

  i32 length = 0;
  rscpCLengthOfChar(text.data(), static_cast<i32>(text.size()), &obj, &length, kTolerateAll);
  require(length >= 0 && static_cast<std::size_t>(length) <= text.size(), "a length too long", obj);
  return 0;
}
