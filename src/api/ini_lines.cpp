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
         (is_indented && !names_protection(line));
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
  std::FILE* const file = file_.get();
  for (;;) {
    line_[0] = 0;
    const bool is_read = fgetsU16(line_, std::size(line_), file) != nullptr;
    if (is_read) {
      is_cut_ = !text_of(line_).ends_with(u'\n') && skip_rest_of_line(file);
      line_[text_of(line_).find_last_not_of(u"\r\n") + 1] = 0;
      if (line_[0] != 0 && !begins_comment(line_)) return line_;
    } else if (begins_comment(line_) && !std::ferror(file)) {
      skip_rest_of_line(file);  // a comment may be in any encoding
    } else {
      failed_ = line_[0] != 0 || !std::feof(file);
      return nullptr;
    }
  }
}
