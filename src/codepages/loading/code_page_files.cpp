#include "codepages/loading/code_page_files.h"

#include <algorithm>
#include <cerrno>
#include <memory>

#include "codepages/cache/converter_cache.h"
#include "codepages/host_hooks.h"
#include "codepages/loading/internal_characters.h"
#include "platform/files.h"
#include "text/c_runtime_text16.h"
#include "text/digits.h"
#include "text/fields.h"
#include "text/utf8_streams.h"

namespace {

constexpr const VEM_UC* kModule = u"rscpdl";
constexpr std::size_t kLongestLine = 274;
constexpr std::size_t kLongestFileName = 1024;

constexpr u32 kPageDigits = 4;
constexpr u32 kNumberDigits = 5;

// A row is a character's number, the length of its code, and the code.
struct Section {
  const VEM_UC* name;
  CatalogueTable table;
  u32 length_digits;  // none: the code is one byte
  u32 most_bytes;
};
constexpr Section kOneByte = {u"TCP02", kTCP02, 0, 1};
constexpr Section kShortCodes = {u"TCP03", kTCP03, 1, 4};
constexpr Section kLongCodes = {u"TCP07", kTCP07, 3, kLongestCode};

struct Point {
  u32 character;
  u32 length;
  u8 code[kLongestCode];
};

// Padded with blanks, so that a short row shows nothing of the one before. Every byte is a unit:
// remarks may be in any encoding. The rest of a longer line is the next line.
bool read_line(std::FILE* file, VEM_UC (&line)[kLongestLine]) {
  std::ranges::fill(line, u' ');
  for (VEM_UC& unit : line) {
    const int byte = std::getc(file);
    if (byte == EOF) return &unit != line;
    if (byte == '\n') break;
    if (byte != '\r') unit = static_cast<VEM_UC>(byte);
  }
  return true;
}

const Section* section_named(std::u16string_view line) {
  for (const Section* section : {&kOneByte, &kShortCodes, &kLongCodes})
    if (line.starts_with(section->name)) return section;
  return nullptr;
}

// Reads the fields of a row up to the first that is not as it should be. So many units stand
// between them, whatever they are but digits.
struct RowFields {
  const VEM_UC* at;
  u32 gap;
  bool well_formed = true;

  u32 take(u32 digits, i32 base) {
    u32 number = 0;
    for (; well_formed && digits > 0; --digits) {
      const i32 digit = hex_digit_value(*at++);
      well_formed = digit >= 0 && digit < base;
      number = number * base + digit;
    }
    for (u32 i = 0; well_formed && i < gap; ++i) well_formed = hex_digit_value(*at++) < 0;
    return number;
  }
};

// Of a load, only the first such row is logged.
u32 refuse_row(const ConverterFault& fault) {
  report_fault(u"rscpll", kTolerateAll, fault);
  ConverterThreadRecord& thread = *rscptd_thread_data();
  if (thread.loader_mark) rscpesr_error_syslog_report(&thread.errors);
  thread.loader_mark = false;
  return RSCPENOOBJ;
}

// False, with a report, for a row that has another form or names no character. The bytes of a long
// code are one field. A row in the form of a database table has no blanks between the fields.
bool read_point(const Section& section, const VEM_UC* code_page, const VEM_UC* row, u32 gap,
                Point* point) REQUIRES(converter_cache_lock) {
  RowFields fields = {row, gap};
  fields.take(kNumberDigits, 10);
  point->length = section.length_digits != 0 ? fields.take(section.length_digits, 10) : 1;
  // The enterers refuse an impossible length.
  const u32 bytes = point->length <= section.most_bytes ? point->length : 0;
  for (u32 i = 0; i < bytes; ++i) {
    const bool is_within_field = section.table == kTCP07 && i + 1 < bytes;
    fields.gap = is_within_field ? 0 : gap;
    point->code[i] = static_cast<u8>(fields.take(2, 16));
  }
  if (!fields.well_formed) {
    refuse_row({RSCPENOOBJ, 80, u"F23", u"row of another form",
                FaultText(u"%.20s&%s&%.*s&", row, section.name, kPageDigits, code_page)});
    return false;
  }

  u16 number;
  if (rscpllcn__check_charno(&number, section.name, row, kNumberDigits, code_page, kPageDigits) !=
      0)
    return false;
  point->character = rscpgcb_get_ccc_buffer()->character_of_number(number);
  return true;
}

u32 enter_point(const TableLoad& load, const Section& section, const Point& point, EntryMode mode)
    REQUIRES(converter_cache_lock) {
  const auto& [character, length, code] = point;
  if (load.is_output()) {
    if (section.table == kTCP07) {
      return rscpeo126__enter_out_126code(load.output, section.name, character, length, code, mode,
                                          load.copy);
    }
    return rscpeo4__enter_out_4code(load.output, section.name, character, length, code[0], code[1],
                                    code[2], code[3], mode, load.copy);
  }
  if (section.table == kTCP03 && length > section.most_bytes) {
    return report_fault(kModule, kTolerateAll,
                        {RSCPEINTERN, 6, u"F22", u"field CPCODELEN ill.value [1..4]",
                         FaultText(u"%s&%d&CPCODELEN&", section.name, length)});
  }
  return rscpeic__enter_in_code(load.input, section.name, character, load.copy, length, code, mode,
                                kNoGroup);
}

u32 enter_table_row(const Section& section, T1Entry* input, T2Entry* output, CopyMode copy,
                    const VEM_UC* row, EntryMode mode) REQUIRES(converter_cache_lock) {
  Point point{};
  if (!read_point(section, row, row + kPageDigits, 0, &point)) return RSCPENOOBJ;
  return enter_point({table_kind(output != nullptr, false, false), nullptr, input, output, 0, copy},
                     section, point, mode);
}

u32 enter_rows(TableLoad& load, std::FILE* file, EntryMode mode) REQUIRES(converter_cache_lock) {
  const Section* section = nullptr;
  for (VEM_UC units[kLongestLine]; read_line(file, units);) {
    const std::u16string_view line(units, kLongestLine);
    if (line.starts_with(u"TCP")) {
      section = section_named(line);
      continue;
    }
    if (section == nullptr || isblankfieldU16(units, kLongestLine)) continue;
    count_records(section->table);
    Point point{};
    if (!read_point(*section, load.row->code_page, units, 1, &point)) continue;
    if (point.character == u' ' && section->table != kTCP07)
      load.set_blank(point.length, point.code);
    const u32 result = load.tally(enter_point(load, *section, point, mode));
    // Callers rely on: a long code of an impossible length does not keep a page from being read.
    if (result == RSCPEINTERN && section->table == kTCP07 && !load.is_output()) continue;
    if (result != 0) return result;
  }
  return 0;
}

// The pattern's first four '+' stand for the page's digits.
u32 name_page_file(const CatalogueRow& row, std::u16string_view pattern,
                   VEM_UC (&name)[kLongestFileName]) {
  VEM_UC* const end = name + pattern.copy(name, kLongestFileName - 1);
  *end = 0;
  for (const VEM_UC digit : row.code_page) {
    VEM_UC* const place = std::find(name, end, u'+');
    if (place == end) {
      return report_fault(
          kModule, kTolerateAll,
          {RSCPEINTERN, 8, u"CPF", u"profile \"rscp/file/codepage\" miss \"++++\"", pattern});
    }
    *place = digit;
  }
  return 0;
}

// The log hears of RSCPEIO at once, but not of RSCPENOOBJ.
u32 report_unreadable(const CatalogueRow& row, const VEM_UC* name, u32 code = RSCPEIO) {
  const i32 error = errno;
  rscpefe_error_file_errno(error, name, 0);
  report_fault(kModule, kTolerateAll,
               {code, 10, u"CPA", u"Cannot read flat file with database table",
                FaultText(u"%.4s&%ld&", row.code_page, error)});
  return RSCPEIO;
}

}  // namespace

u32 load_page_file(TableLoad& load, EntryMode mode) {
  rscptd_thread_data()->loader_mark = true;
  VEM_UC name[kLongestFileName];
  const VEM_UC* const given = rscpHooks.profile_parameter(u"rscp/file/codepage");
  const std::u16string_view pattern = given != nullptr ? given : u"S++++.CPA";
  if (const u32 result = name_page_file(*load.row, pattern, name)) return result;
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(
      given != nullptr ? fopenU(name, u"rb") : open_foundU(name, platform::FoundFile::kTables),
      std::fclose);
  u32& flags = load.row->flags;
  if (!file) {
    const bool is_told = flags & CatalogueRow::kMissingFlag;
    flags |= CatalogueRow::kMissingFlag;
    return report_unreadable(*load.row, name, is_told ? RSCPENOOBJ : RSCPEIO);
  }
  flags &= ~CatalogueRow::kMissingFlag;
  skip_byte_order_mark(file.get());
  if (const u32 result = enter_rows(load, file.get(), mode)) return result;
  return std::ferror(file.get()) ? report_unreadable(*load.row, name) : 0;
}

u32 rscpllcn__check_charno(u16* number, const VEM_UC* table, const VEM_UC* field, u32 field_length,
                           const VEM_UC* code_page, u32 code_page_length) {
  const i32 given = leading_number({field, field_length});
  if (given == kInternalNull ||
      (given > 0 && rscpgcb_get_ccc_buffer()->character_of_number(given) != 0)) {
    *number = static_cast<u16>(given);
    return 0;
  }
  return refuse_row(
      {RSCPENOOBJ, 79, u"F23", u"CPCHARNO out of range",
       FaultText(u"%.*s&%s&%.*s&", field_length, field, table, code_page_length, code_page)});
}

u32 rscpll2i__enter_TCP02_in(T1Entry* input, const VEM_UC* row, EntryMode mode) {
  return enter_table_row(kOneByte, input, nullptr, kChangeInPlace, row, mode);
}

u32 rscpll3i__enter_TCP03_in(T1Entry* input, CopyMode copy, const VEM_UC* row, EntryMode mode) {
  return enter_table_row(kShortCodes, input, nullptr, copy, row, mode);
}

u32 rscpll7i__enter_TCP07_in(T1Entry* input, CopyMode copy, const VEM_UC* row, EntryMode mode) {
  return enter_table_row(kLongCodes, input, nullptr, copy, row, mode);
}

u32 rscpll2o__enter_TCP02_out(T2Entry* output, CopyMode copy, const VEM_UC* row, EntryMode mode) {
  return enter_table_row(kOneByte, nullptr, output, copy, row, mode);
}

u32 rscpll3o__enter_TCP03_out(T2Entry* output, CopyMode copy, const VEM_UC* row, EntryMode mode) {
  return enter_table_row(kShortCodes, nullptr, output, copy, row, mode);
}

u32 rscpll7o__enter_TCP07_out(T2Entry* output, CopyMode copy, const VEM_UC* row, EntryMode mode) {
  return enter_table_row(kLongCodes, nullptr, output, copy, row, mode);
}
