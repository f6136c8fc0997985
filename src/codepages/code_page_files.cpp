#include "codepages/code_page_files.h"

#include <algorithm>
#include <cerrno>
#include <memory>

#include "codepages/cache_parameters.h"
#include "codepages/converter_cache.h"
#include "codepages/host_hooks.h"
#include "codepages/internal_characters.h"
#include "text/c_runtime_text16.h"

namespace {

constexpr const VEM_UC* kModule = u"rscpdl";
constexpr std::size_t kLongestLine = 274;
constexpr std::size_t kLongestFileName = 1024;

// Where the rows of a section keep their code.
struct Section {
  const VEM_UC* name;
  CatalogueTable table;
  u32 length_digits;  // at unit 6; none: the code is one byte
  u32 first_byte;
  u32 byte_distance;
  u32 most_bytes;
};
constexpr Section kSections[] = {{u"TCP02", kTCP02, 0, 6, 0, 1},
                                 {u"TCP03", kTCP03, 1, 8, 3, 4},
                                 {u"TCP07", kTCP07, 3, 10, 2, kLongestCode}};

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

i32 number_in(std::u16string_view field) {
  VEM_UC text[12] = {};
  field.copy(text, std::size(text) - 1);
  return leading_number(text);
}

const Section* section_named(std::u16string_view line) {
  for (const Section& section : kSections)
    if (line.starts_with(section.name)) return &section;
  return nullptr;
}

// False for a row that names no character.
bool read_point(const Section& section, std::u16string_view line, const CatalogueRow& row,
                Point* point) {
  if (rscpllcn__check_charno(&point->character, section.name, line.substr(0, 5), row.name()) != 0)
    return false;
  point->length = section.length_digits == 0 ? 1 : number_in(line.substr(6, section.length_digits));
  for (u32 i = 0; i < section.most_bytes; ++i)
    point->code[i] = rscphxb__hex_byte(&line[section.first_byte + i * section.byte_distance]);
  return true;
}

u32 enter_point(const TableLoad& load, const Section& section, const Point& point, EntryMode mode) {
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
  const u32 answer = rscpeic__enter_in_code(load.input, section.name, character, load.copy, length,
                                            code, mode, kNoGroup);
  // Callers rely on: a long code of an impossible length does not keep a page from being read.
  return section.table == kTCP07 && answer == RSCPEINTERN ? RSCPENOOBJ : answer;
}

u32 enter_rows(TableLoad& load, std::FILE* file, EntryMode mode) {
  const Section* section = nullptr;
  for (VEM_UC units[kLongestLine]; read_line(file, units);) {
    const std::u16string_view line(units, kLongestLine);
    if (line.starts_with(u"TCP")) {
      section = section_named(line);
      continue;
    }
    if (section == nullptr) continue;
    count_records(section->table);
    Point point{};
    if (!read_point(*section, line, *load.row, &point)) continue;
    if (point.character == u' ' && section->table != kTCP07)
      load.set_blank(point.length, point.code);
    if (const u32 result = load.tally(enter_point(load, *section, point, mode))) return result;
  }
  return 0;
}

// The pattern's first four '+' stand for the page's digits.
u32 name_page_file(const CatalogueRow& row, VEM_UC (&name)[kLongestFileName]) {
  const VEM_UC* const given = rscpHooks.profile_parameter(u"rscp/file/codepage");
  const std::u16string_view pattern = given != nullptr ? given : u"S++++.CPA";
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

u32 report_unreadable(const CatalogueRow& row, const VEM_UC* name) {
  const i32 error = errno;
  rscpefe_error_file_errno(error, name, 0);
  return report_fault(kModule, kTolerateAll,
                      {RSCPEIO, 10, u"CPA", u"Cannot read flat file with database table",
                       FaultText(u"%.4s&%ld&", row.code_page, error)});
}

}  // namespace

u32 rscpdlff__load_from_file(TableLoad& load, EntryMode mode) {
  rscptd_thread_data()->loader_mark = true;
  VEM_UC name[kLongestFileName];
  if (const u32 result = name_page_file(*load.row, name)) return result;
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(fopenU(name, u"rb"), std::fclose);
  if (!file) return report_unreadable(*load.row, name);
  if (const u32 result = enter_rows(load, file.get(), mode)) return result;
  return std::ferror(file.get()) ? report_unreadable(*load.row, name) : 0;
}

u32 rscpllcn__check_charno(u32* character, const VEM_UC* table, std::u16string_view field,
                           std::u16string_view code_page) {
  const i32 number = number_in(field);
  *character = number > 0 ? rscpgcb_get_ccc_buffer()->character_of_number(number) : 0;
  if (*character != 0 || number == kInternalNull) return 0;
  report_fault(u"rscpll", kTolerateAll,
               {RSCPENOOBJ, 79, u"F23", u"CPCHARNO out of range",
                FaultText(u"%.*s&%s&%.*s&", static_cast<int>(field.size()), field.data(), table,
                          static_cast<int>(code_page.size()), code_page.data())});
  ConverterThreadRecord& thread = *rscptd_thread_data();
  if (thread.loader_mark) rscpesr_error_syslog_report(&thread.errors);
  thread.loader_mark = false;
  return RSCPENOOBJ;
}
