#include "codepages/converting/jis_forms.h"

#include "codepages/test_converter.h"

namespace jis_forms_test {

TEST(JisForms, ThePageChoosesTheShiftsOfTheLeadingRun) {
  const struct {
    decltype(rscpjsd__jis_sjis_dispatch)* dispatch;
    const VEM_UC* page;
    i32 taken;
    const char* output;
  } cases[] = {
      {rscpjsd__jis_sjis_dispatch, u"8200", 4, "1B 24 42 30 21 74 26 1B 28 4A"},
      {rscpjsd__jis_sjis_dispatch, u"8210", 4, "1C 26 30 21 74 26 1C 2E"},
      {rscpjsd__jis_sjis_dispatch, u"8299", 4, "30 21 74 26"},
      {rscpjsd2__jis_sjis_dispatch2, u"8211", 2, "1D 31 3B 31 73 6D 4D 30 21 1D 30 3B 31 73 6D 4D"},
      {rscpjsd2__jis_sjis_dispatch2, u"8299", 2, "30 21"},
  };
  const u8 text[] = {0x88, 0x9F, 0xEA, 0xA4, 0x41, 0x88, 0x9F};
  for (const auto& [dispatch, page, taken, output] : cases) {
    u8 out[32];
    i32 out_length = sizeof out;
    i32 in_length = sizeof text;
    EXPECT_EQ(dispatch(out, &out_length, text, &in_length, page), 0);
    EXPECT_EQ(in_length, taken);
    EXPECT_EQ(hex_of_bytes(out, out + out_length), output);
  }
}

}  // namespace jis_forms_test
