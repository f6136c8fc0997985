// locale_table_file.h
// The table TCP0C gives the code page and locale of a language. Without a database it is read from
// TCP0C.DAT in the working directory, a UTF-8 file whose first character is its separator:
//
//   ;TCP0C
//   # platform;language;country;modifier;code page;unused;locale
//   ; ;E;US ; ;1100;x;en_US;
//
// A run of separators counts as one, so a blank field is written as blanks.
#pragma once

#include <cstdio>
#include <string_view>
#include <vector>

#include "languages/language_profile.h"

// ---- The file, line by line --------------------------------------------------------------------
class LocaleFileReader {
 public:
  // Which lines are wanted; null asks for any. Trailing blanks do not count. The texts must live as
  // long as the reader.
  struct Filter {
    const VEM_UC* platform = nullptr;   // at most 16 units
    const VEM_UC* languages = nullptr;  // any of at most 30 keys
    const VEM_UC* country = nullptr;    // at most 3 units
    const VEM_UC* modifier = nullptr;   // at most 16 units
    // Names this machine's platform when that key is "."; the first two are scratch of 20 units.
    // Without it "." is a key like any other.
    void (*name_platform)(VEM_UC*, VEM_UC*, VEM_UC* platform, i32 size) = nullptr;
  };
  // Valid until the next read. A field that the line lacks is empty.
  struct Line {
    std::u16string_view platform, language, country, modifier, code_page, unused, locale;
  };
  enum OpenResult : i32 { kOpen = 0, kCannotOpen = 1, kNotADump = 2, kKeyTooLong = 3 };

  LocaleFileReader() = default;
  ~LocaleFileReader() { close(); }
  LocaleFileReader(const LocaleFileReader&) = delete;
  LocaleFileReader& operator=(const LocaleFileReader&) = delete;

  // What is wrong with the file or one of its lines is said on standard error.
  OpenResult open(const VEM_UC* name, const Filter& filter);
  // 0 with the next wanted line. At the end the file is closed and the answer is the number of
  // lines that were handed out, or -1 for none.
  i32 next(Line* line);
  void close();
  // Whether the last open failed for want of memory or descriptors, whatever the file is like.
  bool lacked_resources() const { return lacked_resources_; }

 private:
  bool read_line();
  Line split_line() const;
  bool wanted(const Line& line) const;

  std::FILE* file_ = nullptr;
  Filter filter_;
  VEM_UC own_platform_[17] = {};
  VEM_UC separator_ = 0;
  VEM_UC text_[498];  // the rest of a longer line counts as the next one
  i32 line_number_ = 0;
  i32 matches_ = 0;
  bool lacked_resources_ = false;
};

// ---- Rows --------------------------------------------------------------------------------------
// Fields, padded with blanks. The first four are the key.
struct LocaleRow {
  VEM_UC platform[16];
  VEM_UC language;
  VEM_UC country[3];
  VEM_UC modifier[8];
  VEM_UC locale[kLocaleNameLength];
  VEM_UC code_page[4];
};

// Completes the row from the first line with its key, as the file is now. 0 or RSCPENOOBJ.
u32 look_up_tcp0c(LocaleRow* row, u32 tolerated);

// The whole file, read once for many look-ups. Throws std::bad_alloc, also for want of a
// descriptor: an empty table would pass for that of a missing file.
class LocaleTable {
 public:
  LocaleTable();
  u32 look_up(LocaleRow* row, u32 tolerated) const;  // as look_up_tcp0c

 private:
  std::vector<LocaleRow> rows_;
};
