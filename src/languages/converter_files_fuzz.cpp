// The files that the converter reads from the current directory may hold anything. The same bytes
// are given to it as each of them; a page that it accepts must then convert within its buffers.

#include <cstdlib>
#include <cstring>
#include <vector>

#include "codepages/converting/conversion.h"
#include "codepages/converting/converter_activation.h"
#include "codepages/test_host.h"
#include "languages/locale_table_file.h"

namespace {

void require(bool condition) {
  if (!condition) std::abort();
}

void convert(const VEM_UC* from, const VEM_UC* to, std::span<const u8> input) {
  rscpCObj_t converter;
  require(rscpCInit(&converter, from, to, MISS_SUBSTITUTE, BROKEN_LIKE_MISS, FILL_BLANKS) == 0);
  rscpCSetCtrlCode(&converter, CONTROLS_TRY);
  if (rscpCActivate(&converter) != 0) return;
  std::vector<u8> output(300);
  u8* out = output.data();
  const u8* in = input.data();
  rscpCConvert(&converter, &out, out + output.size(), &in, in + input.size());
  require(out >= output.data() && out <= output.data() + output.size());
  require(in >= input.data() && in <= input.data() + input.size());
}

// The file line by line and the table made of it must agree.
void look_up_locale() {
  LocaleRow from_file{.language = u'E', .country = {u'U', u'S', u' '}};
  std::ranges::fill(from_file.platform, u' ');
  std::ranges::fill(from_file.modifier, u' ');
  LocaleRow from_table = from_file;
  require(look_up_tcp0c(&from_file, kTolerateAll) ==
          LocaleTable().look_up(&from_table, kTolerateAll));
  require(std::memcmp(&from_file, &from_table, sizeof from_file) == 0);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const u8* data, std::size_t size) {
  // Silences the readers' complaints; sanitizers write to the descriptor.
  [[maybe_unused]] static std::FILE* const silence = stderr = std::fopen("/dev/null", "w");
  const TestHost host;
  TestHost::profile[u"rsts/ccc/cachesize"] = u"600000";  // small enough to be filled
  for (const char* name : {"S1102.CPA", "TCPDB.DAT", "TCP0C.DAT"})
    TestHost::write_file(name, {reinterpret_cast<const char*>(data), size});

  convert(u"1102", u"1100", {data, size});
  convert(u"1100", u"1102", {data, size});
  require(TestHost::image().db_cp_count <= std::size(TestHost::image().db_code_pages));
  look_up_locale();
  return 0;
}
