#include "languages/partner_code_page.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "codepages/cache/converter_cache.h"
#include "codepages/cache/legacy_callers.h"
#include "codepages/converter_errors.h"
#include "languages/installed_languages.h"
#include "text/ascii_and_ebcdic.h"
#include "text/character_classes.h"
#include "text/fields.h"
#include "text/formatted_text.h"

namespace {

using Text = std::u16string_view;

constexpr struct {
  Text languages;
  const VEM_UC* code_page;
  const VEM_UC* ebcdic_code_page;
} kLegacyLanguages[] = {
    {u"DEFIKNOPSUVabci7", u"1100", u"0120"},
    {u"J", u"8000", nullptr},
    {u"1", u"8400", nullptr},
    {u"3", u"8500", nullptr},
    {u"A", u"8700", nullptr},
    {u"M", u"8300", nullptr},
    {u"0456CHLQd", u"1401", u"0410"},
    {u"2", u"8600", u"0860"},
    {u"8RW", u"1500", u"0500"},
    {u"B", u"1800", u"0800"},
    {u"G", u"1700", u"0700"},
    {u"T", u"1610", u"0610"},
    {u"9XY", u"1900", u"0120"},
};

// A result, and the code page or, for the trace, a word of four units that says why there is none.
struct Answer {
  u32 result;
  const VEM_UC* code_page;

  u32 deliver(VEM_UC* output) const {
    if (result == 0 || result == RSCPENOOBJ) std::memmove(output, code_page, 4 * sizeof(VEM_UC));
    return result;
  }

  const VEM_UC* outcome() const {
    switch (result) {
      case 0:
        return u"VEM_O_K";
      case RSCPENOOBJ:
        return u"RSCPENOOBJ";
      case RSCPENOCONV:
        return u"RSCPENOCONV";
      default:
        return u"RSCPEINVAL";
    }
  }
};

constexpr Answer kNotListed = {RSCPENOCONV, u"eror"};

// ---- The trace ---------------------------------------------------------------------------------
enum TracePoint : i32 {
  kPointStatus = 1,
  kPointListSize,
  kPointList,
  kPointByteList,
  kPointTextList,
  kPointDestination,
  kPointLegacyCaller,
  kPointFound,
  kPointNoEbcdic,
  kPointUnknownLanguage,
};

bool tracing() {
  u32 on = 0;
  return rscpgi_get_info(kOptionTraceLanguages, &on) == 0 && on != 0;
}

VEM_UC printable(VEM_UC unit) { return isprintU16(unit) ? unit : u'.'; }

// One line, and behind it as many of the bytes as fit.
template <typename... Values>
void trace(TracePoint point, std::span<const u8> bytes, const VEM_UC* format, Values... values) {
  constexpr i32 kLongestLine = 256;
  constexpr i32 kPiece = 62;
  if (!tracing()) return;
  VEM_UC line[kLongestLine + 1];
  i32 length = snprintfU16(line, std::size(line), format, values...);
  if (length < 0) {
    length = sprintfU16(line, u"INTERNAL ERROR: trc buf overflow rscpmc2;%d", point);
    bytes = {};
  }
  for (const u8 byte : bytes)
    if (length < kLongestLine) line[length++] = printable(byte);
  for (i32 start = 0; start < length; start += kPiece)
    rscpgtw_get_text_writer(1)(line + start, std::min(kPiece, length - start));
}

// For a holder of the cache's lock.
const CacheImage* checked_image(const VEM_UC* function, const VEM_UC* outcome)
    REQUIRES(converter_cache_lock) {
  const CacheImage* const image = image_with_language_map();
  if (!image) trace(kPointStatus, {}, u"checkCCCstatus failed in %s, rc=%s.\n", function, outcome);
  return image;
}

// ---- The searches ------------------------------------------------------------------------------
Answer search_text_list(Text list, VEM_UC language) {
  if (list.find(u"$$", 1) == Text::npos) return {RSCPEINVAL, u"eTrm"};
  for (list.remove_prefix(1); list[0] != u'$';) {
    const Text entry = list.substr(0, list.find(u'$'));
    if (entry.size() < 4) return {RSCPEINVAL, u"eTic"};
    if (entry.find(language, 4) != Text::npos) return {0, entry.data()};
    list.remove_prefix(entry.size() + 1);
  }
  return kNotListed;
}

Answer read_text_list(const VEM_UC* list, VEM_UC language) {
  const Answer answer = search_text_list(list, language);
  trace(kPointTextList, {}, u"readLClistA;%d: %s %.4s. list=%s lang=`%c'.", kPointTextList,
        answer.outcome(), answer.code_page, list, language);
  return answer;
}

// Leaves the cursor behind the entries that were read. The digits that it finds are put in `found`.
Answer search_byte_list(const u8*& cursor, VEM_UC language, VEM_UC* found) {
  constexpr u8 kMostEntries = 50;
  const u8 entries = *cursor++;
  if (entries > kMostEntries) return {RSCPEINVAL, u"eror"};
  for (u8 i = 0; i < entries; ++i) {
    rscpb7_bytes_to_u16(found, cursor, 4);
    const std::span keys(cursor + 5, cursor[4]);
    cursor += 5 + keys.size();
    if (keys.empty()) return {RSCPENOOBJ, found};
    if (std::ranges::count(keys, language) != 0) return {0, found};
  }
  return kNotListed;
}

bool is_neutral(VEM_UC language) { return language == u' ' || language == u'Z'; }

bool serves_all_languages(Text code_page) {
  if (code_page == u"1180" || code_page == u"4110") return true;
  return code_page[0] == u'6' && code_page != u"6100" && code_page != u"6200" &&
         code_page != u"6500";
}

Answer search_legacy_table(VEM_UC language, const VEM_UC* present) {
  if (is_neutral(language) || serves_all_languages({present, 4})) return {0, present};
  for (const auto& row : kLegacyLanguages) {
    if (row.languages.find(language) == Text::npos) continue;
    const VEM_UC* const code_page = present[0] == u'0' ? row.ebcdic_code_page : row.code_page;
    return code_page ? Answer{0, code_page} : kNotListed;
  }
  return {RSCPEINVAL, u"eror"};
}

void trace_legacy_table(Answer answer, VEM_UC language, const VEM_UC* present,
                        const VEM_UC* system) {
  if (!tracing()) return;
  if (answer.result == 0) {
    trace(kPointFound, {}, u"rscpLCgetCtry;%d: %.4s;`%s' `%c' conCP=`%.4s'.", kPointFound,
          answer.code_page, system, language, present);
  } else if (answer.result == RSCPENOCONV) {
    trace(kPointNoEbcdic, {},
          u"rscpLCgetCtry;%d: RSCPENOCONV (no EBCDIC-CP);sid=%s lang=`%c' conCP=%.4s.",
          kPointNoEbcdic, system, language, present);
  } else {
    trace(kPointUnknownLanguage, {},
          u"rscpLCgetCtry;%d: RSCPEINVAL (language unknown);sid=%s lang=`%c'(%Xx) conCP=%.4s.",
          kPointUnknownLanguage, system, printable(language), language, present);
  }
}

}  // namespace

u32 rscpLCgetCtry(VEM_UC* code_page, VEM_UC language, const VEM_UC* partner_code_page,
                  const VEM_UC* partner_system) {
  constexpr i32 kSystemLength = 8;
  VEM_UC system[kSystemLength + 1];
  wordcpyU16(system, partner_system, kSystemLength);

  const CacheLock lock;
  const VEM_UC* const list = legacyInfoGet(system);
  if (!list) {
    const Answer answer = search_legacy_table(language, partner_code_page);
    trace_legacy_table(answer, language, partner_code_page, system);
    return answer.deliver(code_page);
  }
  Answer answer = read_text_list(list, language);
  if (answer.result == RSCPENOCONV && is_neutral(language)) answer = {0, partner_code_page};
  trace(kPointLegacyCaller, {}, u"rscpLCgetCtry;%d: Legacy rc=%d `%.4s'; `%s' `%c' conCP=`%.4s'.",
        kPointLegacyCaller, answer.result, answer.result == 0 ? answer.code_page : u"nnnn", system,
        language, partner_code_page);
  return answer.deliver(code_page);
}

u32 readLClistA(VEM_UC* code_page, const VEM_UC* list, VEM_UC language) {
  return read_text_list(list, language).deliver(code_page);
}

u32 rscpLCgetCdst(VEM_UC* code_page, const VEM_UC* list, VEM_UC language,
                  const VEM_UC* partner_code_page, const VEM_UC* destination) {
  Answer answer = {0, partner_code_page};
  if (language != u' ') {
    answer = list[0] == u'A' ? read_text_list(list, language) : Answer{RSCPEINVAL, u"uTyp"};
    if (answer.result != 0 && list[0] == u'A') answer.code_page = u"eror";
  }
  trace(kPointDestination, {}, u"rscpLCgetCdst;%d: %s %.4s; lang=`%c' conCP=%.4s dst=%s.",
        kPointDestination, answer.outcome(), answer.code_page, language, partner_code_page,
        destination);
  return answer.deliver(code_page);
}

const VEM_UC* legacyInfoGet(const VEM_UC* partner_system) {
  const CacheLock lock;
  const CacheImage* const image = checked_image(u"legacyInfoGet", u"0");
  if (!image) return nullptr;
  return languages_of_legacy_caller(image->at<VEM_UC>(image->legacy_callers_offset),
                                    image->legacy_callers_length, partner_system);
}

u32 rscpLCgetC(VEM_UC* code_page, const u8* list, VEM_UC language, const VEM_UC* partner_code_page,
               const VEM_UC* partner_system) {
  VEM_UC found[4];
  const u8* cursor = list;
  const Answer answer =
      language == u' ' ? Answer{0, partner_code_page} : search_byte_list(cursor, language, found);
  trace(kPointByteList, {list, cursor},
        u"rscpLCgetC;%d: %s %.4s;listP=%p lang=`%c' conCP=%.4s sid=%s %d. list=", kPointByteList,
        answer.outcome(), answer.code_page, list, language, partner_code_page, partner_system,
        static_cast<i32>(cursor - list));
  return answer.deliver(code_page);
}

u32 rscpLCListGetSize(u32* size) {
  const CacheLock lock;
  const CacheImage* const image = checked_image(u"rscpLCListGetSize", u"RSCPEINTERN");
  if (!image) return RSCPEINTERN;
  *size = image->lc_list_size;
  trace(kPointListSize, {}, u"rscpLCListGetSize: size=%d=%#X\n", *size, *size);
  return 0;
}

u32 rscpLCListGet(u8* list, u32 capacity) {
  const CacheLock lock;
  const CacheImage* const image = checked_image(u"rscpLCListGet", u"RSCPEINTERN");
  if (!image) return RSCPEINTERN;
  const bool fits = image->lc_list_size <= capacity;
  const std::span own(image->at(image->lc_list_offset), fits ? image->lc_list_size : 0);
  std::ranges::copy(own, list);
  trace(kPointList, own, u"rscpLCListGet: listP=%p size=%d; haveSize=%d list=%s", list,
        image->lc_list_size, capacity, fits ? u"" : u"TOOLONG");
  return fits ? 0 : RSCPETOOLONG;
}
