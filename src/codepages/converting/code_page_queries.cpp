#include "codepages/converting/code_page_queries.h"

#include <cstring>
#include <string_view>

#include "codepages/cache/cache_parameters.h"
#include "codepages/cache/converter_cache.h"
#include "codepages/code_page_settings.h"
#include "codepages/converter_errors.h"
#include "codepages/host_hooks.h"
#include "text/formatted_text.h"

namespace {

constexpr u8 kAsciiBlank = 0x20;
constexpr u8 kEbcdicBlank = 0x40;

u32 report_unknown(const VEM_UC* code_page) {
  return report_fault(kConverterModule, kTolerateAll,
                      {RSCPENOCONV,
                       114,
                       u"F43",
                       FaultText(u"character code \"%*.*s\" unknown", 4, 4, code_page),
                       {code_page, 4}});
}

u32 copy_row(const VEM_UC* code_page, CatalogueRow* row) {
  CacheLock lock;
  if (const u32 result = make_cache_ready(112, 113, kTolerateAll)) return result;
  rscpnca_note_cache_address();
  CacheImage& image = *rscpgcb_get_ccc_buffer();
  image.lookups++;
  const CatalogueRow* const found = image.find_row(code_page);
  if (found == nullptr) return report_unknown(code_page);
  *row = *found;
  return 0;
}

CodePageFamily family_by_blank(const CatalogueRow& row) {
  switch (rscpssk__space_kind(space_of(row))) {
    case kSpaceAscii:
      return kFamilyAscii;
    case kSpaceEbcdic:
      return kFamilyEbcdic;
    default:
      return row.blank_length == 0 ? kFamilyUnknown : kFamilyOtherSingleByte;
  }
}

CodePageFamily family_of(const CatalogueRow& row) {
  switch (row.major) {
    case NLS_not:
      return family_by_blank(row);
    case NLS_JIS:
      return row.minor != 0 ? kFamilyOtherSingleByte : kFamilyAscii;
    case NLS_EUC:
    case NLS_shiftJIS:
    case NLS_tradiCh:
    case NLS_simplCh:
    case NLS_corea:
    case NLS_HK_PUA_Ch:
    case NLS_KWE_A:
    case NLS_shiftJIS_L1:
    case NLS_tradiCh_sJIS_L1:
    case NLS_simplCh_sJIS_L1:
    case NLS_corea_sJIS_L1:
    case NLS_AsianUni:
      return kFamilyAscii;
    case NLS_KWE_E:
      return kFamilyEbcdic;
    case NLS_UTF_8:
      return kFamilyUtf8;
    case NLS_UCS_2h:
    case NLS_UTF_16h:
    case NLS_VEM16:
      return kFamily16BigEndian;
    case NLS_UCS_2l:
    case NLS_UTF_16l:
      return kFamily16LittleEndian;
    case NLS_UCS_4h:
      return kFamily32BigEndian;
    case NLS_UCS_4l:
      return kFamily32LittleEndian;
    default:
      return kFamilyUnknown;
  }
}

VEM_UC letter_of(const CatalogueRow& row) {
  if (row.major >= NLS_UCS_2h && row.major <= NLS_UTF_16l) return u'U';
  const CodePageFamily family = family_of(row);
  if (family == kFamilyAscii || row.major == NLS_JIS) return u'A';
  return family == kFamilyEbcdic ? u'E' : 0;
}

VEM_UC letter_by_digits(const VEM_UC* digits) {
  switch (digits[0]) {
    case u'0':
      return u'E';
    case u'1':
    case u'6':
    case u'8':
      return u'A';
    case u'4':
      return digits[1] >= u'1' && digits[1] <= u'4' ? u'U' : 0;
    default:
      return 0;
  }
}

}  // namespace

const VEM_UC* rscpcmn__module_name(i32 form) {
  return form == 1 ? kConverterModule : u"@(#) $Id: rscpc";
}

u32 report_missing_parameter(i32 location, u32 errmask) {
  return report_fault(kConverterModule, errmask,
                      {RSCPENOCONV, location, u"F38", u"missing char code param"});
}

u32 report_cache_not_initialised(i32 location, u32 errmask) {
  return report_fault(kConverterModule, errmask,
                      {RSCPENOCONV, location, u"F34", u"CCC not proper initialized"});
}

u32 make_cache_ready(i32 location_before, i32 location_after, u32 errmask) {
  if (cache_state() != kCacheInitialised && cache_state() != kCacheWrongVersion) {
    return report_cache_not_initialised(location_before, errmask);
  }
  if (rscpgcb_get_ccc_buffer()->reorg_done != 0) return 0;
  if (const u32 result = reorganise_cache_if_needed(errmask)) return result;
  if (cache_state() == kCacheInitialised) return 0;
  return report_cache_not_initialised(location_after, errmask);
}

u32 GetCPInfo(const VEM_UC* code_page, CatalogueRow* row) {
  TracedCall trace(u"GetCPInfo");
  return trace.leave(copy_row(code_page, row));
}

u32 rscpcpe_code_page_exists(const VEM_UC* code_page) {
  CatalogueRow row;
  return GetCPInfo(code_page, &row);
}

u32 rscpcpk__code_page_known(const VEM_UC* code_page) {
  const ImageGuard image;
  return image && image->find_row(code_page) != nullptr ? 0 : report_unknown(code_page);
}

u32 rscpLengthOfBasicChar(const VEM_UC* code_page) {
  if (rscpsmc__shortcut_many_converters()) {
    const std::u16string_view name(code_page, 4);
    if (name[0] == u'1' || name == u"4110") return 1;
    if (name >= u"4100" && name <= u"4103") return 2;
    if (name == u"4104" || name == u"4105") return 3;  // Callers rely on: not 4
  }
  CatalogueRow row;
  if (GetCPInfo(code_page, &row) != 0 || row.unit_bits < 5) return 0;
  return row.unit_bits <= 8 ? 1 : row.unit_bits <= 16 ? 2 : 4;
}

u8 rscpIsStacking(const VEM_UC* code_page) {
  CatalogueRow row;
  return GetCPInfo(code_page, &row) == 0 ? row.ambiguous : 0;
}

CodePageFamily rscpKindiOfCP(const VEM_UC* code_page) {
  TracedCall trace(u"rscpKindiOfCP");
  CatalogueRow row;
  const CodePageFamily family = GetCPInfo(code_page, &row) == 0 ? family_of(row) : kFamilyUnknown;
  trace.leave(family);
  return family;
}

VEM_UC rscpKindiOfCPA(const void* code_page) {
  TracedCall trace(u"rscpKindiOfCP");
  VEM_UC digits[4];
  rscpcpd__code_page_digits(code_page, digits);
  CatalogueRow row;
  const VEM_UC letter = GetCPInfo(digits, &row) == 0 ? letter_of(row) : letter_by_digits(digits);
  trace.leave(letter);
  return letter;
}

u32 rscpldc_lookup_default_country(VEM_UC* country, u32 errmask) {
  if (country == nullptr) {
    return report_fault(kConverterModule, errmask, {RSCPENOCONV, 83, u"F38", u"missing parameter"});
  }
  if (errmask != kTolerateAll) {
    fprintfU16(stderr, u"rscpc(%d): p_errmask = %lx ?\n", __LINE__, errmask);
  }
  CacheLock lock;
  if (const u32 result = make_cache_ready(88, 88, errmask)) return result;
  std::ranges::copy(rscpgcb_get_ccc_buffer()->def_country, country);
  return 0;
}

bool rscpsmc__shortcut_many_converters() {
  return number_parameter(u"rscp/shortcut_many_converters").value_or(0) != 0;
}

SpaceKind rscpssk__space_kind(const rscpSpace_t& space) {
  if (space.length == 1) {
    if (space.bytes[0] == kAsciiBlank) return kSpaceAscii;
    return space.bytes[0] == kEbcdicBlank ? kSpaceEbcdic : kSpaceUnknown;
  }
  if (space.length != 2 && space.length != 4) return kSpaceUnknown;
  const bool wide = space.length == 4;
  if (space.bytes[0] == kAsciiBlank) return wide ? kSpace32LittleEndian : kSpace16LittleEndian;
  if (space.bytes[space.length - 1] != kAsciiBlank) return kSpaceUnknown;
  return wide ? kSpace32BigEndian : kSpace16BigEndian;
}

SpaceKind rscprsk__row_space_kind(const CatalogueRow& row) {
  const SpaceKind kind = rscpssk__space_kind(space_of(row));
  if (kind == kSpace16BigEndian && row.major == NLS_VEM16) return kSpaceInternalNumber;
  if (kind != kSpaceAscii) return kind;
  if (row.major == NLS_UTF_8) return kSpaceUtf8;
  const bool japanese = row.major == NLS_EUC || row.major == NLS_JIS || row.major == NLS_shiftJIS ||
                        has_shift_jis_level_1(row.major);
  return japanese ? kSpaceJapanese : kind;
}

rscpSpace_t space_of(const CatalogueRow& row) {
  rscpSpace_t space = {.length = row.blank_length};
  std::memcpy(space.bytes, row.blank, sizeof space.bytes);
  return space;
}

const VEM_UC* rscpt2r__t2_range_text(u32 block) {
  static thread_local VEM_UC text[24];
  const u32 first = block * kT3Characters;
  sprintfU16(text, u"[%06lx..%06lx]", first, first + kT3Characters - 1);
  return text;
}
