// test_languages.h
// A running converter in an empty working directory, into which a test may put TCP0C.DAT.
#pragma once

#include <gtest/gtest.h>

#include <fstream>

#include "codepages/cache/converter_cache.h"
#include "codepages/test_lines.h"
#include "platform/test_folder.h"

class LanguagesTest : public testing::Test {
 protected:
  LanguagesTest() {
    std::filesystem::current_path(folder_.path);
    EXPECT_EQ(rscpi_init(kTolerateAll), 0u);
    set_text_writer(1, keep_line);
  }
  ~LanguagesTest() override { std::filesystem::current_path(before_); }

  static void write_file(const std::string& text) { std::ofstream("TCP0C.DAT") << text; }
  static void write_table(const std::string& lines) { write_file(";TCP0C\n" + lines); }
  // A line for this platform.
  static std::string row(char language, const std::string& code_page,
                         const std::string& country = " ") {
    return std::string("; ;") + language + ";" + country + "; ;" + code_page + ";x;loc_" +
           language + "\n";
  }

  // For tests with a single thread.
  static CacheImage& image() {
    const CacheLock lock;
    return *rscpgcb_get_ccc_buffer();
  }
  // Puts a text into the long-code area; its offset.
  static u32 store(std::u16string_view text) {
    const CacheLock lock;
    u32 offset;
    void* place;
    rscpa07__alloc_cache07(text.data(), 2 * text.size(), &offset, &place);
    return offset;
  }

 private:
  const std::filesystem::path before_ = std::filesystem::current_path();
  const TestFolder folder_;
};
