#include "api/ini_lines.h"

#include <cerrno>

#include "text/c_runtime_text16.h"
#include "text/record_texts.h"
#include "text/utf8_streams.h"

namespace {

bool begins_comment(VEM_UC unit) { return unit == u' ' || unit == u'*' || unit == u'/'; }

void skip_rest_of_line(std::FILE* file) {
  for (int byte = 0; byte != '\n' && byte != EOF;) byte = std::getc(file);
}

}  // namespace

bool IniLines::open(const VEM_UC* path) {
  file_.reset(fopenU(path, u"r"));
  if (!file_) return false;
  // A directory can be opened, but not read.
  std::ungetc(std::getc(file_.get()), file_.get());
  if (!std::ferror(file_.get())) return true;
  const int reason = errno;
  file_.reset();
  errno = reason;
  return false;
}

VEM_UC* IniLines::next() {
  std::FILE* const file = file_.get();
  for (;;) {
    line_[0] = 0;
    if (fgetsU16(line_, std::size(line_), file)) {
      line_[text_of(line_).find_last_not_of(u"\r\n") + 1] = 0;
      if (line_[0] != 0 && !begins_comment(line_[0])) return line_;
    } else if (begins_comment(line_[0]) && !std::ferror(file)) {
      skip_rest_of_line(file);  // a comment may be in any encoding
    } else {
      failed_ = line_[0] != 0 || !std::feof(file);
      return nullptr;
    }
  }
}
