#include "codepages/converting/jis_forms.h"

#include <string_view>

#include "codepages/converting/character_lengths.h"
#include "codepages/japanese_encodings.h"

namespace {

struct JisForm {
  JapaneseConverter* full;
  JapaneseConverter* narrow;
  bool for_devices = false;
};

JisForm form_of(const VEM_UC* code_page) {
  const std::u16string_view name(code_page, 4);
  if (name == u"8200") return {nlsjcnv_sjis_to_jis_esc_str, nlsjcnv_sjis_to_jis_esc_narrow_str};
  if (name == u"8210") return {nlsjcnv_sjis_to_jis_fs_str, nlsjcnv_sjis_to_jis_fs_narrow_str, true};
  if (name == u"8211") return {nlsjcnv_sjis_to_jis_gs_str, nlsjcnv_sjis_to_jis_gs_narrow_str, true};
  return {nlsjcnv_sjis_to_jis_pad_str, nlsjcnv_sjis_to_jis_pad_narrow_str};
}

i32 run_length(const u8* input, i32 length, bool (*is_pair)(const u8*)) {
  i32 run = 0;
  while (run + 1 < length && is_pair(input + run)) run += 2;
  return run;
}

}  // namespace

i32 rscpjsd__jis_sjis_dispatch(u8* output, i32* output_length, const u8* input, i32* input_length,
                               const VEM_UC* code_page) {
  *input_length = run_length(input, *input_length, is_shift_jis_pair);
  return form_of(code_page).full(output, output_length, input, input_length);
}

i32 rscpjsd2__jis_sjis_dispatch2(u8* output, i32* output_length, const u8* input, i32* input_length,
                                 const VEM_UC* code_page) {
  *input_length = run_length(input, *input_length, is_level_1_pair);
  return form_of(code_page).narrow(output, output_length, input, input_length);
}

bool shifts_for_devices(const VEM_UC* code_page) { return form_of(code_page).for_devices; }
