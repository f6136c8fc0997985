#include "api/ini_lines.h"

#include "platform/files.h"
#include "text/c_runtime_text16.h"
#include "text/record_texts.h"
#include "text/utf8_streams.h"

namespace {

bool begins_comment(const VEM_UC* line) { return *line == u'*' || *line == u'/'; }

VEM_UC* behind_blanks(VEM_UC* line) {
  while (TextView(u" \t\uFEFF").find(*line) != TextView::npos) ++line;
  return line;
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

bool IniLines::open(const VEM_UC* path) {
  file_.reset(platform::settled_copy(fopenU(path, u"r")));
  return file_ != nullptr;
}

VEM_UC* IniLines::next() {
  std::FILE* const file = file_.get();
  for (;;) {
    line_[0] = 0;
    const bool is_read = fgetsU16(line_, std::size(line_), file) != nullptr;
    VEM_UC* const line = behind_blanks(line_);
    if (is_read) {
      is_cut_ = !text_of(line_).ends_with(u'\n') && skip_rest_of_line(file);
      line_[text_of(line_).find_last_not_of(u"\r\n") + 1] = 0;
      if (*line != 0 && !begins_comment(line)) return line;
    } else if (begins_comment(line) && !std::ferror(file)) {
      skip_rest_of_line(file);  // a comment may be in any encoding
    } else {
      failed_ = line_[0] != 0 || !std::feof(file);
      return nullptr;
    }
  }
}
