#include "core/code_page_files.h"

#include "core/test_transport.h"
#include "tables/raised_error.h"

namespace code_page_files_test {

class CodePageFiles : public ConnectionTest {
 protected:
  CodePageFiles() { platform::set_environment("PATH_TO_CODEPAGE", (folder.path / "").c_str()); }

  // A table that adds the distance to each byte.
  void write(const std::string& pair, const char* format, int distance, int count = 256,
             const char* start = "") {
    std::FILE* const file = std::fopen((folder.path / (pair + ".CDP")).c_str(), "w");
    std::fputs(start, file);
    for (int i = 0; i < count; ++i) std::fprintf(file, format, (i + distance) % 256);
    std::fclose(file);
  }

  // In place; the result is cut to the length that comes back.
  std::string convert(const VEM_UC* from, const VEM_UC* to, std::string text = "ab") {
    i32 in_len = static_cast<i32>(text.size()), out_len = in_len;
    code = ox_cnvchr_convert(text.data(), &in_len, from, text.data(), &out_len, to, &key);
    return text.substr(0, out_len);
  }

  FileConversionCode code;
  const VEM_UC* key = nullptr;
};

TEST_F(CodePageFiles, ReadsEveryNotation) {
  write("90009001", "%02X", 1);
  write("90009002", "0x%x\n", 2, 256, "\xEF\xBB\xBF");
  write("90009003", " %02x", 3, 257);
  write("90009004", "%02x ", 4, 'a' + 1);
  write("11009005", "%02x ", 5);
  EXPECT_EQ(convert(u"9000", u"9001"), "bc");
  EXPECT_EQ(convert(u"9000", u"9002"), "cd");
  EXPECT_EQ(convert(u"9000", u"9003"), "de");
  EXPECT_EQ(convert(u"9000", u"9004"), "eb");  // a short table leaves the rest alone
  EXPECT_EQ(convert(nullptr, u"9005"), "fg");
}

TEST_F(CodePageFiles, AMissingOrOverlongFileHasAKeyOrIsARuntimeError) {
  write("90009001", "%02x ", 1, 300);
  const std::tuple<const VEM_UC*, FileConversionCode, TextView> cases[] = {
      {u"9001", kFileNotLoadable, u"CONVERSION_TABLE_TOO_LONG"},
      {u"9002", kFileMissing, u"CODEPAGE_NOT_FOUND_ON_HARDDISK"},
  };
  for (const auto& [page, failure, expected_key] : cases) {
    EXPECT_EQ(convert(u"9000", page), "");
    EXPECT_EQ(code, failure);
    EXPECT_EQ(key, expected_key);
    i32 length = 0;
    const VEM_UC* const to = page;
    EXPECT_EQ(
        error_of([&] { ox_cnvstr_cdp("", &length, u"9000", nullptr, &length, to, nullptr); }).id,
        expected_key);
  }
}

TEST_F(CodePageFiles, ATableCanBeLoadedAhead) {
  write("90009001", "%02x ", 1);
  write("90009002", "%02x ", 1, 258);
  std::FILE* file;
  u32 status = 0;
  const auto load = [&](const VEM_UC* to) {
    const i32 found = cnvfile_exist(&file, u"9000", to, &status, &key);
    const i32 result = found != 0 ? found : ld_cnvfile(file, u"9000", to, &status, &key);
    return std::pair(result, status);
  };
  EXPECT_EQ(load(u"9001"), std::pair(0, 0u));
  EXPECT_EQ(load(u"9002"), std::pair(2, 2u));
  EXPECT_EQ(load(u"9003"), std::pair(-1, 3u));
  std::filesystem::remove(folder.path / "90009001.CDP");
  EXPECT_EQ(convert(u"9000", u"9001"), "bc");
}

TEST_F(CodePageFiles, APagesNameLeadsIntoNoOtherFolder) {
  std::filesystem::create_directory(folder.path / "sub");
  write("sub/9001", "%02x ", 1);
  convert(u"sub/", u"9001");
  EXPECT_EQ(code, kFileMissing);
}

TEST_F(CodePageFiles, TheEleventhTableReplacesTheFirst) {
  const auto page = [](int n) {
    return std::u16string(u"90") + VEM_UC(u'0' + n / 10) + VEM_UC(u'0' + n % 10);
  };
  for (int n = 10; n <= 20; ++n) {
    write("900090" + std::to_string(n), "%02x", 1);
    EXPECT_EQ(convert(u"9000", page(n).c_str()), "bc");
    write("900090" + std::to_string(n), "%02x", 2);
  }
  EXPECT_EQ(convert(u"9000", u"9011"), "bc");
  EXPECT_EQ(convert(u"9000", u"9010"), "cd");
}

TEST_F(CodePageFiles, TheEnginesFilterComesFirst) {
  EXPECT_EQ(convert(u"1100", u""), "");
  EXPECT_EQ(convert(u"1100", u"0120"), "\x81\x82");
  EXPECT_EQ(code, kFileConverted);
}

TEST_F(CodePageFiles, WithoutAFolderNothingIsTranslatedAndThatIsSaidOnce) {
  platform::set_environment("PATH_TO_CODEPAGE", nullptr);
  for (int twice = 0; twice < 2; ++twice) EXPECT_EQ(convert(u"9000", u"9001"), "");
  EXPECT_EQ(code, kFileConverted);
  const std::string trace = trace_file();
  const char* const line = "CRITICAL WARNING--  File 90009001.CDP not found";
  EXPECT_NE(trace.find(line), trace.npos);
  EXPECT_EQ(trace.find(line), trace.rfind(line));
}

}  // namespace code_page_files_test
