#include "codepages/loading/internal_characters.h"

#include <optional>

#include "codepages/cache/converter_cache.h"
#include "codepages/converter_errors.h"

namespace {

u32 report(i32 location, const VEM_UC* text, std::u16string_view parameter) {
  if (rscptd_thread_data()->hide_data) parameter = {};
  return report_fault(kConverterModule, kTolerateAll,
                      {RSCPENOCONV, location, u"F40", text, parameter});
}

// The misspelling is in the message that operators know.
constexpr VEM_UC kOutOfRange[] = u"character number ot of range";

u32 look_up(u32* character, u16 vemchar) {
  const ImageGuard image;
  const u32 highest = image ? image->tcp01_mappings : 0;
  if (!image || vemchar > highest) {
    return report(82, kOutOfRange, FaultText(u"VEMchar %ld > %ld (TCP01mapMax)", vemchar, highest));
  }
  *character = image->character_of_number(vemchar);
  return 0;
}

std::optional<u16> first_number_of(u32 character) {
  const ImageGuard image;
  for (u32 number = 0; image && number <= image->tcp01_mappings; number++) {
    if (image->character_of_number(number) == character) return static_cast<u16>(number);
  }
  return {};
}

}  // namespace

u32 report_number_without_character(u16 vemchar) {
  return report(177, kOutOfRange, FaultText(u"VEMchar %05ld without Unicode mapping", vemchar));
}

u32 rscpvtu__vemchar_to_uchar(u16 vemchar) {
  u32 character = 0;
  look_up(&character, vemchar);
  return character;
}

u16 rscputv__uchar_to_vemchar(u32 character) { return first_number_of(character).value_or(0); }

u32 rscpvtus__vemchar_to_uchar_chk(u32* character, u16 vemchar) {
  u32 found = 0;
  if (const u32 result = look_up(&found, vemchar)) return result;
  if (found == 0 && vemchar != kInternalNull) return report_number_without_character(vemchar);
  *character = found;
  return 0;
}

u32 rscputvs__uchar_to_vemchar_chk(u16* vemchar, u32 character) {
  const std::optional<u16> number = character == 0 ? kInternalNull : first_number_of(character);
  if (!number) {
    return report(82, u"charid without matching VEM-charno",
                  FaultText(u"charid %06lx has no aequivalent VEM-charno", character));
  }
  *vemchar = *number;
  return 0;
}
