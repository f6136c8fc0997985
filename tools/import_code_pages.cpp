// import_code_pages.cpp
// Writes the mapping segments in src/codepages/data from the tables of the installed ICU:
//
//     import_code_pages src/codepages/data
//
// The result is checked in and the library never asks ICU for it, since ICU's tables change with
// its releases while stored text must not. Run this to add a table, and read the difference.
#include <unicode/uchar.h>
#include <unicode/ucnv.h>
#include <unicode/unorm2.h>

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <functional>
#include <map>
#include <stdexcept>
#include <string>
#include <vector>

namespace {

// ---- Points ------------------------------------------------------------------------------------

struct Point {
  std::string code;
  char32_t character;
  bool preferred = true;  // the code that the character is written as

  unsigned byte(std::size_t i) const { return static_cast<unsigned char>(code[i]); }
};
using Points = std::vector<Point>;
using Condition = std::function<bool(const Point&)>;

Points operator+(Points a, const Points& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

Points only(Points points, const Condition& wanted) {
  std::erase_if(points, std::not_fn(wanted));
  return points;
}

Points without(Points points, const Condition& unwanted) {
  std::erase_if(points, unwanted);
  return points;
}

// The points that the base lacks or gives another meaning.
Points beyond(const Points& base, const Points& points) {
  std::map<std::string, Point> known;
  for (const Point& point : base) known.emplace(point.code, point);
  return without(points, [&](const Point& point) {
    const auto same = known.find(point.code);
    return same != known.end() && same->second.character == point.character &&
           (same->second.preferred || !point.preferred);
  });
}

bool is_control(const Point& p) { return u_charType(p.character) == U_CONTROL_CHAR; }
bool is_private(const Point& p) { return u_charType(p.character) == U_PRIVATE_USE_CHAR; }
bool is_ascii(const Point& p) { return p.character < 0x80; }
bool is_single(const Point& p) { return p.code.size() == 1; }
bool is_preferred(const Point& p) { return p.preferred; }
bool is_from_a1(const Point& p) { return p.byte(0) >= 0xA1 && p.byte(p.code.size() - 1) >= 0xA1; }

// ---- Asking ICU --------------------------------------------------------------------------------

class Converter {
 public:
  explicit Converter(const char* name) {
    UErrorCode status = U_ZERO_ERROR;
    icu_.adoptInstead(ucnv_open(name, &status));
    ucnv_setToUCallBack(get(), UCNV_TO_U_CALLBACK_STOP, nullptr, nullptr, nullptr, &status);
    ucnv_setFromUCallBack(get(), UCNV_FROM_U_CALLBACK_STOP, nullptr, nullptr, nullptr, &status);
    if (U_FAILURE(status)) throw std::runtime_error(std::string("ICU does not know ") + name);
  }

  // Empty when there is none.
  std::string code_of(char32_t character) {
    UChar units[2];
    int count = 0;
    U16_APPEND_UNSAFE(units, count, character);
    char code[8];
    UErrorCode status = U_ZERO_ERROR;
    const int length = ucnv_fromUChars(get(), code, sizeof code, units, count, &status);
    return U_SUCCESS(status) ? std::string(code, length) : "";
  }

  // All codes of one character each that begin so, in ascending order.
  void collect(const std::string& prefix, std::size_t longest, Points* points) {
    for (int byte = 0; byte < 256; byte++) {
      const std::string code = prefix + static_cast<char>(byte);
      UChar units[8];
      UErrorCode status = U_ZERO_ERROR;
      const int count = ucnv_toUChars(get(), units, 8, code.data(), code.size(), &status);
      if (status == U_TRUNCATED_CHAR_FOUND && code.size() < longest) collect(code, longest, points);
      if (U_FAILURE(status) || count == 0) continue;
      int taken = 0;
      char32_t character;
      U16_NEXT_UNSAFE(units, taken, character);
      if (taken == count) points->push_back({code, character, code_of(character) == code});
    }
  }

 private:
  UConverter* get() { return icu_.getAlias(); }
  icu::LocalUConverterPointer icu_;
};

Points all_points(const char* name, std::size_t longest = 2) {
  Points points;
  Converter(name).collect("", longest, &points);
  return points;
}

// Control characters have segments of their own: ICU swaps some in the PC pages, and fills the
// unused bytes of other pages with them. Private-use characters mean nothing to a partner.
Points graphics(const char* name, std::size_t longest = 2) {
  return without(without(all_points(name, longest), is_control), is_private);
}

Points beyond_ascii(const char* name, std::size_t longest = 2) {
  return without(graphics(name, longest), [](const Point& p) { return p.byte(0) < 0x80; });
}

Points controls(const char* name) {
  Converter converter(name);
  Points points;
  for (char32_t character = 0; character < 0xA0; character++) {
    points.push_back({converter.code_of(character), character});
  }
  std::ranges::sort(points, {}, &Point::code);
  return only(points, is_control);
}

// ---- Writing -----------------------------------------------------------------------------------

std::string formatted(const char* format, auto... values) {
  char text[100];
  std::snprintf(text, sizeof text, format, values...);
  return text;
}

// What an editor would hide, reorder or normalise is written as an escape.
std::string spelling(char32_t character) {
  if (character == '"' || character == '\\') return formatted("\\%c", static_cast<char>(character));
  const bool normalised = u_getIntPropertyValue(character, UCHAR_NFC_QUICK_CHECK) != UNORM_YES;
  const UCharDirection direction = u_charDirection(character);
  const bool hidden = U_GET_GC_MASK(character) & (U_GC_C_MASK | U_GC_M_MASK | U_GC_Z_MASK) ||
                      u_hasBinaryProperty(character, UCHAR_DEFAULT_IGNORABLE_CODE_POINT);
  if (character != ' ' && (normalised || hidden || direction == U_RIGHT_TO_LEFT ||
                           direction == U_RIGHT_TO_LEFT_ARABIC)) {
    return formatted(character > 0xFFFF ? "\\U%08X" : "\\u%04X", static_cast<unsigned>(character));
  }
  char bytes[4];
  int length = 0;
  U8_APPEND_UNSAFE(bytes, length, character);
  return {bytes, bytes + length};
}

bool continues(const Point& previous, const Point& point) {
  std::string code = previous.code;
  return ++code.back() != 0 && code == point.code;
}

class DataFile {
 public:
  DataFile(const std::string& folder, const std::string& name)
      : name_(name), out_(folder + "/" + name + "_characters.cpp") {
    out_.exceptions(std::ios::failbit | std::ios::badbit);
    out_ << "// Written by tools/import_code_pages.cpp from ICU " U_ICU_VERSION ". Do not edit.\n"
         << "// clang-format off\n#include \"codepages/data/imported_segments.h\"\n"
         << "#include \"codepages/table_entries.h\"\n\n"
         << "using namespace std::string_view_literals;\n\nnamespace {\n";
  }

  void segment(const std::string& name, const std::string& content, Points points) {
    if (points.empty()) throw std::runtime_error("nothing for segment " + name);
    std::ranges::stable_partition(points, is_preferred);
    out_ << "\n// " << content << "\nconstexpr MappingRun k" << name << "[] = {\n";
    for (std::size_t i = 0; i < points.size();) {
      out_ << "{\"";
      for (const unsigned char byte : points[i].code) out_ << formatted("\\x%02X", byte);
      out_ << "\"sv, U\"";
      do {
        out_ << spelling(points[i++].character);
      } while (i < points.size() && continues(points[i - 1], points[i]));
      out_ << "\"sv},\n";
    }
    out_ << "};\n";
    directory_ += "{\"" + name + "\", SegmentKind::kMapping, k" + name + "},\n";
  }

  // A build list of range rules, each given by its two texts. A range shares its first bytes with
  // its neighbours, so it must replace what they have left there.
  void ranges(const std::string& name, const std::vector<std::string>& ranges,
              const std::string& bounds) {
    out_ << "\nconstexpr BuildEntry k" << name << "[] = {\n";
    for (std::size_t i = 1; i <= ranges.size(); i++) {
      const std::string rule = name + std::to_string(i);
      out_ << "{.name = \"" << rule << "\", .order = " << i << ", .replaces_input = true},\n";
      directory_ += "{\"" + rule + "\", SegmentKind::kRule, {}, {kRuleRange, \"" + ranges[i - 1] +
                    "\", \"" + bounds + "\"}},\n";
    }
    out_ << "};\n";
    directory_ += "{\"" + name + "\", SegmentKind::kBuildList, {}, {}, k" + name + "},\n";
  }

  void finish() {
    out_ << "\nconstexpr Segment kSegments[] = {\n"
         << directory_ << "};\n\n}  // namespace\n\nstd::span<const Segment> " << name_
         << "_segments() { return kSegments; }\n";
    out_.close();
  }

 private:
  std::string name_;
  std::ofstream out_;
  std::string directory_;
};

// ---- The segments ------------------------------------------------------------------------------

struct Source {
  const char* segment;
  const char* converter;
};

void write_controls(DataFile file) {
  file.segment("C0", "The control characters of ASCII", only(controls("ISO-8859-1"), is_ascii));
  file.segment("C1", "The others, in ISO 8859", without(controls("ISO-8859-1"), is_ascii));
  file.segment("C1U8", "In UTF-8", without(controls("UTF-8"), is_ascii));
  file.segment("C1GB", "In GB 18030", without(controls("gb18030"), is_ascii));
  const Source forms[] = {{"CE", "ibm-500"},
                          {"CU2H", "UTF-16BE"},
                          {"CU2L", "UTF-16LE"},
                          {"CU4H", "UTF-32BE"},
                          {"CU4L", "UTF-32LE"}};
  for (const auto& [segment, converter] : forms) {
    file.segment(segment, std::string("All control characters in ") + converter,
                 controls(converter));
  }
  file.finish();
}

void write_single_byte(DataFile file) {
  file.segment("ASCII", "US-ASCII", graphics("US-ASCII"));
  const Source upper_halves[] = {
      {"ISO1", "ISO-8859-1"},    {"ISO2", "ISO-8859-2"},    {"ISO4", "ISO-8859-4"},
      {"ISO5", "ISO-8859-5"},    {"ISO6", "ISO-8859-6"},    {"ISO7", "ISO-8859-7"},
      {"ISO8", "ISO-8859-8"},    {"ISO9", "ISO-8859-9"},    {"W1250", "windows-1250"},
      {"W1251", "windows-1251"}, {"W1252", "windows-1252"}, {"W1253", "windows-1253"},
      {"W1254", "windows-1254"}, {"W1255", "windows-1255"}, {"W1256", "windows-1256"},
      {"W1257", "windows-1257"}, {"W874", "windows-874"},   {"PC850", "ibm-850"},
      {"PC852", "ibm-852"},      {"PC855", "ibm-855"},      {"PC869", "ibm-869"},
      {"MAC", "macintosh"},      {"MACCE", "x-mac-ce"},     {"MACGR", "x-mac-greek"}};
  for (const auto& [segment, converter] : upper_halves) {
    file.segment(segment, converter, beyond_ascii(converter));
  }
  file.segment("THAI", "TIS-620", only(beyond_ascii("windows-874"), is_from_a1));

  const Source ebcdic[] = {{"E273", "ibm-273"},   {"E424", "ibm-424"},  {"E500", "ibm-500"},
                           {"E838", "ibm-838"},   {"E870", "ibm-870"},  {"E875", "ibm-875"},
                           {"E1025", "ibm-1025"}, {"E1026", "ibm-1026"}};
  for (const auto& [segment, converter] : ebcdic) {
    file.segment(segment, converter, graphics(converter));
  }
  file.segment("E500A", "The ASCII characters of ibm-500", only(graphics("ibm-500"), is_ascii));

  const auto plain_for_devices = [](const Point& p) {
    return is_ascii(p) && p.character != '#' && p.character != '@' && p.character != '^';
  };
  file.segment("DEVA", "ASCII without the escapes of devices",
               only(graphics("US-ASCII"), plain_for_devices));
  file.segment("DEVE", "The same characters in ibm-273",
               only(graphics("ibm-273"), plain_for_devices));
  file.finish();
}

void write_japanese(DataFile file) {
  const Points shift_jis = beyond_ascii("windows-932");
  const Points pairs = without(shift_jis, is_single);
  const auto is_low = [](const Point& p) { return p.byte(0) < 0xA0; };
  // Other systems read six codes as these characters, which must find their way back.
  const Points other_readings = {{"\x81\x60", 0x301C, false}, {"\x81\x61", 0x2016, false},
                                 {"\x81\x7C", 0x2212, false}, {"\x81\x91", 0x00A2, false},
                                 {"\x81\x92", 0x00A3, false}, {"\x81\xCA", 0x00AC, false}};
  file.segment("KANA", "windows-932: half-width katakana", only(shift_jis, is_single));
  file.segment("SJ1", "windows-932: leads 81 to 9F", only(pairs, is_low) + other_readings);
  file.segment("SJ2", "windows-932: leads from E0", without(pairs, is_low));
  file.segment("EUCJP", "EUC-JP", beyond_ascii("EUC-JP", 3));
  file.finish();
}

void write_korean(DataFile file) {
  const Points points = beyond_ascii("windows-949");
  file.segment("KSC", "windows-949: the codes of EUC-KR", only(points, is_from_a1));
  file.segment("UHC", "windows-949: the others", without(points, is_from_a1));
  file.finish();
}

void write_traditional_chinese(DataFile file) {
  const Points big5 = beyond_ascii("windows-950");
  file.segment("BIG5", "windows-950", big5);
  const auto additions = [&](const Points& points) {
    return beyond(big5, without(points, is_single));
  };
  // This form has the characters of Hong Kong in the private-use area.
  file.segment("HKP", "ibm-5471 beyond windows-950", additions(all_points("ibm-5471")));
  file.segment("HKU", "Big5-HKSCS beyond windows-950", additions(graphics("Big5-HKSCS")));
  file.finish();
}

// The four-byte codes of GB 18030 count through the characters that have no shorter one. The
// longest runs become range rules, of which the engine holds only a few.
void write_four_byte_codes(DataFile* file) {
  constexpr std::size_t kRangeRules = 12;
  Converter converter("gb18030");
  std::vector<Points> runs;
  int previous = -1;
  for (char32_t character = 0xA0; character <= 0xFFFF; character++) {
    const Point p = {converter.code_of(character), character};
    if (p.code.size() != 4) continue;
    const int index = ((p.byte(0) * 10 + p.byte(1)) * 126 + p.byte(2)) * 10 + p.byte(3);
    if (index != previous + 1 || character != runs.back().back().character + 1) runs.emplace_back();
    runs.back().push_back(p);
    previous = index;
  }
  std::ranges::stable_sort(runs, std::greater(), &Points::size);
  Points points;
  std::vector<std::string> ranges;
  for (const Points& run : runs) {
    const Point& p = run.front();
    if (ranges.size() < kRangeRules) {
      ranges.push_back(formatted("%04X,%04X,%02X%02X%02X%02X", p.character, run.back().character,
                                 p.byte(0), p.byte(1), p.byte(2), p.byte(3)));
    } else {
      points.insert(points.end(), run.begin(), run.end());
    }
  }
  ranges.push_back("10000,10FFFF90308130");  // 20 characters leave no room for the second comma
  std::ranges::sort(points, {}, &Point::code);
  file->segment("GBX4", "gb18030: codes of four bytes outside the ranges", points);
  file->ranges("GBR", ranges, "81308130,FE39FE39");
}

void write_simplified_chinese(DataFile file) {
  const Points gbk = beyond_ascii("windows-936");
  const Points pairs = without(gbk, is_single);
  file.segment("GB", "windows-936: the codes of GB 2312", only(pairs, is_from_a1));
  file.segment("GBK", "windows-936: the other pairs", without(pairs, is_from_a1));
  file.segment("GBK1", "windows-936: single bytes", only(gbk, is_single));
  // GB 18030 has a code for every character, the private-use ones too.
  file.segment("GBX2", "gb18030: pairs beyond windows-936",
               beyond(pairs, without(all_points("gb18030"), is_single)));
  write_four_byte_codes(&file);
  file.finish();
}

}  // namespace

int main(int argc, char** argv) try {
  if (argc != 2) throw std::runtime_error("usage: import_code_pages FOLDER");
  write_controls({argv[1], "control"});
  write_single_byte({argv[1], "single_byte"});
  write_japanese({argv[1], "japanese"});
  write_korean({argv[1], "korean"});
  write_traditional_chinese({argv[1], "traditional_chinese"});
  write_simplified_chinese({argv[1], "simplified_chinese"});
} catch (const std::exception& problem) {
  std::fprintf(stderr, "%s\n", problem.what());
  return 1;
}
