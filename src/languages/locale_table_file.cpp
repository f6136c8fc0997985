#include "languages/locale_table_file.h"

#include <algorithm>
#include <cerrno>
#include <new>

#include "codepages/converter_errors.h"
#include "platform/error_numbers.h"
#include "platform/files.h"
#include "text/c_runtime_text16.h"
#include "text/fields.h"
#include "text/formatted_text.h"
#include "text/utf8_streams.h"

namespace {

using Text = std::u16string_view;

constexpr const VEM_UC* kFileName = u"TCP0C.DAT";

Text trimmed(Text text) { return text.substr(0, text.find_last_not_of(u' ') + 1); }

bool fits(const VEM_UC* key, std::size_t longest) { return !key || Text(key).size() <= longest; }

// A field that the line lacks agrees with no key.
bool agrees(const VEM_UC* key, Text field) {
  return !key || (!field.empty() && trimmed(field) == trimmed(key));
}

// False when more than blanks are cut off.
template <std::size_t n>
bool store(VEM_UC (&field)[n], Text text) {
  strncpy_blankpadU16(field, n, text.data(), static_cast<i32>(text.size()));
  return trimmed(text).size() <= n;
}

// False for a line whose key is incomplete or too long: no row can ask for it.
bool make_row(const LocaleFileReader::Line& line, LocaleRow* row) {
  if (line.modifier.empty() || !is_language(line.language[0])) return false;
  row->language = line.language[0];
  store(row->locale, line.locale);
  store(row->code_page, line.code_page);
  return store(row->platform, line.platform) && store(row->country, line.country) &&
         store(row->modifier, line.modifier);
}

bool same_key(const LocaleRow& a, const LocaleRow& b) {
  return a.language == b.language && std::ranges::equal(a.platform, b.platform) &&
         std::ranges::equal(a.country, b.country) && std::ranges::equal(a.modifier, b.modifier);
}

u32 report_no_row(u32 tolerated) {
  return report_fault(u"rscploca", tolerated,
                      {RSCPENOOBJ, 11, u"???", u"Cannot read TCP0C file", kFileName});
}

// A field of a row as a key of the filter.
template <std::size_t n>
struct Key {
  explicit Key(const VEM_UC* field) { rtrimcpyU16(text, field, n); }
  VEM_UC text[n + 1];
};

}  // namespace

LocaleFileReader::OpenResult LocaleFileReader::open(const VEM_UC* name, const Filter& filter) {
  close();
  if (!fits(filter.platform, 16) || !fits(filter.languages, 30) || !fits(filter.country, 3) ||
      !fits(filter.modifier, 16))
    return kKeyTooLong;
  filter_ = filter;
  if (filter.name_platform && filter.platform && Text(filter.platform) == u".") {
    VEM_UC scratch[2][20];
    filter.name_platform(scratch[0], scratch[1], own_platform_, std::size(own_platform_));
    filter_.platform = own_platform_;
  }
  line_number_ = 0;
  matches_ = 0;
  file_ = open_foundU(name, platform::FoundFile::kTables);
  lacked_resources_ = !file_ && is_shortage(errno);
  if (!file_) {
    perrorU(name);
    return kCannotOpen;
  }
  if (!read_line()) {
    fprintfU16(stderr, u"%s is empty\n", name);
  } else if (text_[0] == 0 || Text(text_ + 1) != u"TCP0C") {
    fprintfU16(stderr, u"%s is not a TCP0C dump\n", name);
  } else {
    separator_ = text_[0];
    return kOpen;
  }
  close();
  return kNotADump;
}

i32 LocaleFileReader::next(Line* line) {
  if (!file_) return -1;
  while (read_line()) {
    if (text_[0] == u'#') continue;
    *line = split_line();
    if (!wanted(*line)) continue;
    ++matches_;
    return 0;
  }
  close();
  return matches_ > 0 ? matches_ : -1;
}

void LocaleFileReader::close() {
  if (file_) std::fclose(file_);
  file_ = nullptr;
}

bool LocaleFileReader::read_line() {
  ++line_number_;
  if (!fgetsU16(text_, std::size(text_), file_)) return false;
  if (const std::size_t end = Text(text_).find(u'\n'); end != Text::npos) text_[end] = 0;
  return true;
}

LocaleFileReader::Line LocaleFileReader::split_line() const {
  Text rest = text_;
  const auto field = [&] {
    rest.remove_prefix(std::min(rest.find_first_not_of(separator_), rest.size()));
    const Text text = rest.substr(0, rest.find(separator_));
    rest.remove_prefix(text.size());
    return text;
  };
  const Line line = {field(), field(), field(), field(), field(), field(), field()};
  if (line.locale.empty() || !field().empty())
    fprintfU16(stderr, u"format error in line %d:\n%s\n", line_number_, text_);
  return line;
}

bool LocaleFileReader::wanted(const Line& line) const {
  if (filter_.languages &&
      (line.language.empty() || Text(filter_.languages).find(line.language[0]) == Text::npos))
    return false;
  return agrees(filter_.platform, line.platform) && agrees(filter_.country, line.country) &&
         agrees(filter_.modifier, line.modifier);
}

u32 look_up_tcp0c(LocaleRow* row, u32 tolerated) {
  const Key<16> platform(row->platform);
  const Key<1> language(&row->language);
  const Key<3> country(row->country);
  const Key<8> modifier(row->modifier);
  LocaleFileReader reader;
  reader.open(kFileName, {platform.text, language.text, country.text, modifier.text});
  LocaleFileReader::Line line;
  return reader.next(&line) == 0 && make_row(line, row) ? 0 : report_no_row(tolerated);
}

LocaleTable::LocaleTable() {
  LocaleFileReader reader;
  reader.open(kFileName, {});
  if (reader.lacked_resources()) throw std::bad_alloc();
  LocaleRow row;
  for (LocaleFileReader::Line line; reader.next(&line) == 0;)
    if (make_row(line, &row)) rows_.push_back(row);
}

u32 LocaleTable::look_up(LocaleRow* row, u32 tolerated) const {
  for (const LocaleRow& known : rows_) {
    if (!same_key(known, *row)) continue;
    *row = known;
    return 0;
  }
  return report_no_row(tolerated);
}
