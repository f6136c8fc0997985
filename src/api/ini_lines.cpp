#include "api/ini_lines.h"

#include "base/protection_keywords.h"
#include "text/c_runtime_text16.h"
#include "text/record_texts.h"
#include "text/utf8_streams.h"

namespace {

// A wish for protection must not be overlooked: who reads the lines refuses it.
bool begins_comment(const VEM_UC* line) {
  const bool is_indented = *line == u' ' || *line == u'\t';
  return TextView(u"*/#;").find(*line) != TextView::npos ||
         (is_indented && !protection_in_line(line));
}

// Whether there was more than blanks.
bool skip_rest_of_line(std::FILE* file) {
  bool has_more = false;
  for (int byte; (byte = std::getc(file)) != '\n' && byte != EOF;) {
    has_more |= byte != ' ' && byte != '\t' && byte != '\r';
  }
  return has_more;
}

}  // namespace

bool IniLines::open(const VEM_UC* path, bool is_named) {
  file_.reset(open_settingsU(path, is_named));
  if (file_) skip_byte_order_mark(file_.get());
  return file_ != nullptr;
}

VEM_UC* IniLines::next() {
  while (read_line_of_settings(line_, kLongestLine + 1, file_.get())) {
    is_cut_ = !text_of(line_).ends_with(u'\n') && skip_rest_of_line(file_.get());
    line_[text_of(line_).find_last_not_of(u"\r\n") + 1] = 0;
    if (line_[0] != 0 && !begins_comment(line_)) return line_;
  }
  return nullptr;
}
