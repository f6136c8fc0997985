#include "services/metadata/field_layout.h"

#include "call/type_codes.h"
#include "core/cut_text.h"
#include "core/error_file.h"
#include "core/last_error.h"
#include "tables/elementary_types.h"
#include "text/character_classes.h"
#include "text/text_case.h"

namespace {

struct LayoutRule {
  i32 placement;  // to which an offset is rounded up when it is worked out
  i32 alignment;  // which every offset must have
  i32 length;     // 0: any
};

LayoutRule rule_of(u32 type, i32 char_size) {
  const BasicType& basic = kBasicTypeTable[type];
  if (is_character_type(type)) return {char_size, char_size, basic.length / 2 * char_size};
  // clang-format off
  switch (basic.letter) {
    case 'u': return {1, 1, 0};
    case 'v': return {8, 1, 0};
    case 'o': return {4, 4, 8};
    case 'q': return {8, 4, 8};
    default:  return {basic.alignment, basic.alignment, basic.length};
  }
  // clang-format on
}

i32 alignment_that_leads_to(i64 offset, i64 end) {
  for (const i32 alignment : {2, 4, 8}) {
    if (zop_meta_roundup(end, alignment) == offset) return alignment;
  }
  return 0;
}

template <class... A>
PlacingResult refuse(PlacingResult result, std::FILE* header, Format<A...> format, A... arguments) {
  zop_meta_report(header, 0, result, nullptr, format, arguments...);
  return result;
}

VEM_UC letter_for(VEM_UC sign) {
  // clang-format off
  switch (sign) {
    case u'#': return u'N';
    case u'$': return u'D';
    case u'%': return u'P';
    case u'-': return u'S';
    default:   return u'X';
  }
  // clang-format on
}

void write_warnings(std::FILE* header, const PerLayout<LayoutState>& layouts) {
  const i32 alignment = std::ranges::max(layouts, {}, &LayoutState::alignment).alignment;
  const i32 fillers = std::ranges::max(layouts, {}, &LayoutState::filler_bytes).filler_bytes;
  if (alignment >= 2) {
    fprintfU16(header, u"\n/* Warning : Structure may need %d-bytes alignment. */\n", alignment);
  }
  if (fillers != 0) {
    fprintfU16(header, u"\n/* Warning : up to %d filler bytes inserted. */\n", fillers);
  }
  if (layouts[0].padding_fields != 0) {
    fprintfU16(header,
               u"\n/* Warning : ON NON-UNICODE PROGRAMS:\n"
               u" *           %d padding field[s] must be inserted for ZopInstallStructure\n"
               u" *           as done in the ZOP_TYPE_ELEMENT table below.\n"
               u" *\n"
               u" *           UNICODE PROGRAMS use RcInstallUnicodeStructure and are\n"
               u" *           not affected by this warning.\n"
               u" */\n",
               layouts[0].padding_fields);
  }
}

}  // namespace

u32 zop_meta_type_index(VEM_UC letter, bool* missing, bool tolerate) {
  bool not_found;
  const u32 type = zop_exid_to_type(letter, &not_found);
  if (missing != nullptr) *missing = not_found;
  if (not_found && !tolerate) printfU16(u"\n%s \"type %c unknown.\"\n", kErrorLine, letter);
  return not_found ? u32{ZOPTYPE_CHAR} : type;
}

void write_error_line(std::FILE* header, std::u16string_view text) {
  VEM_UC line[512];
  set_text(line, text.substr(0, text.find_last_not_of(u'\n') + 1));
  const auto is_unsafe = [](VEM_UC unit) { return unit < u' ' || unit == u'"' || unit == u'\\'; };
  std::replace_if(line, line + text_of(line).size(), is_unsafe, u' ');
  fprintfU16(header, u"%s \"%s\"\n", kErrorLine, line);
}

ZOP_RC unchecked::zop_meta_report(std::FILE* header, ZOP_HANDLE handle, ZOP_RC code,
                                  const VEM_UC* structure, const VEM_UC* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const CutText<511> message(
      format ? format : u"genh: internal failure check zop traces and VEM system system log",
      arguments);
  va_end(arguments);
  if (header != nullptr) write_error_line(header, message.view());
  if (!zop_has_reason()) {
    zop_clear_last_failure();
    zop_set_message_quiet(u"%s", message.c_str());
  }
  ::zop_error_printf(handle, u"genh:%s: \"%s\"\n", structure ? structure : u"<>", message.c_str());
  return code != ZOP_OK ? code : ZOP_FAILURE;
}

PlacingResult Compute1Field(i32 char_size, std::FILE* header, bool offset_given,
                            const Filler& narrow_filler, Filler* filler, LayoutState* layout,
                            ZOP_FLDS_U* row, const ZOP_FLDS_X& field) {
  if (std::ranges::count(kCharSizes, char_size) == 0) {
    return refuse(kNoSuchCharSize, header, u"Compute1Field c%d invalid sizeofCn", char_size);
  }
  const VEM_UC* const name = row->fieldname;
  const LayoutRule rule = rule_of(field.type, char_size);
  const Place place = place_of(*row, char_size);
  const i64 end = layout->end;
  const i64 offset = offset_given
                         ? place.offset
                         : zop_meta_roundup(end, std::max(rule.placement, narrow_filler.alignment));
  if (offset < end) {
    return refuse(kBadPlace, header, u"Position error at field %.30s: Offset %d, CurrOffset %d.",
                  name, place.offset, static_cast<i32>(end));
  }
  if (offset > end) {
    const i64 natural = zop_meta_roundup(end, rule.placement);
    if (natural > offset) {
      return refuse(kInsideAlignment, header,
                    u"c%d Alignment error at field %.30s offset %I64d Offset %d.", char_size, name,
                    natural, place.offset);
    }
    filler->is_padding = natural < offset;
    if (filler->is_padding && char_size == 1) {
      filler->alignment = alignment_that_leads_to(offset, end);
    }
    filler->bytes = static_cast<i32>(offset - end);
  }
  if (place.length < 0 || offset + place.length > kLargestOffset ||
      (rule.length != 0 && place.length != rule.length)) {
    return refuse(kBadPlace, header, u"c%d Size error at field %.30s.", char_size, name);
  }
  place.offset = static_cast<i32>(offset);
  layout->end = offset + place.length;
  if (offset % rule.alignment != 0) {
    return refuse(kBadPlace, header, u"c%d Alignment error at field %.30s Offset %d, Align %d.\n",
                  char_size, name, place.offset, rule.alignment);
  }
  layout->alignment = std::max(layout->alignment, rule.alignment);
  return kPlaced;
}

const ZOP_FLDS_X* zop_meta_compute_fields(std::FILE* header, bool offsets_given, ZOP_FLDS_U* row,
                                          PerLayout<LayoutState>* layouts,
                                          std::vector<ZOP_FLDS_X>* fields) try {
  ZOP_FLDS_X& field = fields->emplace_back();
  ZopNormalizeTabOrFldNameU(row->fieldname, std::size(row->fieldname), field.name,
                            std::size(field.name));
  strnuprU16(strcpylwrU16(field.display_name, field.name), 1);
  field.type = zop_meta_type_index(row->exid);
  for (u32 i = 0; i < kLayoutCount; ++i) {
    if (Compute1Field(kCharSizes[i], header, offsets_given || i == 0, field.fillers[0],
                      &field.fillers[i], &(*layouts)[i], row, field) != kPlaced) {
      zop_meta_report(header, 0, ZOP_INVALID_PARAMETER, nullptr, u"Compute1Field c%d %.30s.\n",
                      kCharSizes[i], row->fieldname);
      return nullptr;
    }
  }
  return &field;
} catch (const std::bad_alloc&) {
  zop_meta_report(header, 0, ZOP_MEMORY_INSUFFICIENT, nullptr, u"No MEMORY for field %.30s.\n",
                  row->fieldname);
  return nullptr;
}

i32 genh_final_checks(std::FILE* header, bool compare, const PerLayout<LayoutState>& layouts,
                      PerLayout<u32>* lengths) {
  for (u32 i = 0; i < kLayoutCount; ++i) {
    const i64 computed = layouts[i].length();
    u32& given = (*lengths)[i];
    if (!compare && i != 0) given = static_cast<u32>(computed);
    if (computed == given && computed <= kLargestOffset) continue;
    if (header != nullptr) {
      fprintfU16(header,
                 u"%s \" Computed structure length for %d bytes per VEM_UC systems\n"
                 u"%s \" Differs from VEM system length: Computed %I64d, VEMsystem %d\n",
                 kErrorLine, kCharSizes[i], kErrorLine, computed, given);
    }
    return 1;
  }
  if (compare && header != nullptr) write_warnings(header, layouts);
  return 0;
}

uint32_t ZopNormalizeTabOrFldNameU(const VEM_UC* name, uint32_t name_units, VEM_UC* identifier,
                                   uint32_t identifier_units) {
  if (identifier == nullptr || identifier_units == 0) return 0;
  std::fill_n(identifier, identifier_units, u'\0');
  if (name == nullptr) return 0;

  u32 length = 0;
  const auto put = [&](std::initializer_list<VEM_UC> units) {
    for (const VEM_UC unit : units) {
      if (length + 1 < identifier_units) identifier[length++] = unit;
    }
  };
  for (const VEM_UC unit : up_to_blank(without_leading_blanks(text_within(name, name_units)))) {
    if (length == 0 && isdigitU16(unit)) {
      put({u'D', u'G', u'_'});
    } else if (unit == u'_' || isalnumU16(unit)) {
      put({unit});
    } else {
      if (length != 0) put({u'_'});
      put({letter_for(unit), u'_'});
    }
  }
  return length;
}
