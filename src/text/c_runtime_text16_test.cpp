#include "text/c_runtime_text16.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <string>

#include "platform/error_numbers.h"
#include "platform/platform.h"
#include "platform/test_folder.h"
#include "text/test_output.h"
#include "text/utf8_streams.h"

namespace c_runtime_text16_test {

class CRuntimeText16 : public testing::Test {
 protected:
  CRuntimeText16() { collect_unicode_messages(); }

  const TestFolder folder_;
};

TEST_F(CRuntimeText16, FilesAreOpenedByUtf16Paths) {
  std::u16string path = folder_.path.u16string() + u"\\\u00E4\U0001F600.txt";
  std::FILE* stream = fopenU(path.c_str(), u"w");
  ASSERT_NE(stream, nullptr);
  fputsU16(u"one", stream);
  EXPECT_TRUE(std::filesystem::exists(folder_.path / u"\u00E4\U0001F600.txt"));

  u16aux_setLevel(nullptr, U16AUX_HIGH);
  reported.clear();
  stream = freopenU(path.c_str(), u"r", stream);
  ASSERT_NE(stream, nullptr);
  EXPECT_EQ(fgetcU16(stream), 'o');
  EXPECT_EQ(reported.find("--- Unicode interface [nlsui1 line 366]"), 0) << reported;
  std::fclose(stream);

  EXPECT_EQ(fopenU(u"/missing/file", u"r"), nullptr);
  EXPECT_EQ(errno, ENOENT);
}

TEST_F(CRuntimeText16, DescriptorsTakeTheirFlags) {
  const std::u16string path = folder_.path.u16string() + u"/new";
  const int flags = platform::OPEN_WRITE | platform::OPEN_CREATE | platform::OPEN_EXCLUSIVE;
  EXPECT_EQ(openU(path.c_str(), platform::OPEN_READ), -1);
  std::FILE* stream = fdopen(openU(path.c_str(), flags, 0600), "w");
  ASSERT_NE(stream, nullptr);
  EXPECT_EQ(std::fclose(stream), 0);
  EXPECT_EQ(std::filesystem::status(folder_.path / "new").permissions(),
            std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
  EXPECT_EQ(openU(path.c_str(), flags, 0600), -1);
  EXPECT_EQ(errno, EEXIST);
}

TEST_F(CRuntimeText16, ErrorTexts) {
  VEM_UC* text = strerrorU(ENOENT);
  EXPECT_EQ(std::u16string(text), u"No such file or directory");
  EXPECT_EQ(strerrorU(RT_EILSEQ), text);
  EXPECT_EQ(std::u16string(text), u"Invalid or incomplete multibyte or wide character");
  EXPECT_EQ(std::u16string(strerrorU(4711)), u"Unknown error");

  testing::internal::CaptureStderr();
  errno = EACCES;
  perrorU(u"\u00E4");
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "\xC3\xA4: Permission denied\n");
}

TEST_F(CRuntimeText16, HostNameMustFitWithItsTerminator) {
  platform::services.own_host_name = [](std::string* name) {
    *name = "h\xC3\xB6st";
    return true;
  };
  VEM_UC name[8];
  EXPECT_EQ(gethostnameU(name, 5), 0);
  EXPECT_EQ(std::u16string(name), u"h\u00F6st");
  u16aux_setLevel(nullptr, U16AUX_LOW);
  reported.clear();
  EXPECT_EQ(gethostnameU(name, 4), -1);
  EXPECT_EQ(errno, RT_ENAMETOOLONG);
  EXPECT_NE(reported.find("Function gethostnameU :\nArray wname length length is too small."),
            reported.npos);
  EXPECT_EQ(gethostnameU(name, 0), -1);
}

TEST_F(CRuntimeText16, DigitsOfNumbers) {
  const struct {
    double value;
    int digits;
    std::u16string text;
    int point;
    int negative;
  } cases[] = {{-1234.56, 5, u"12346", 4, 1},
               {0.00124, 2, u"12", -2, 0},
               {1, 20, u"1" + std::u16string(19, u'0'), 1, 0},
               {0, 3, u"000", 0, 0},
               {9.99, 2, u"10", 2, 0},
               {5, 0, u"", 1, 0},
               {1, 200, u"1" + std::u16string(126, u'0'), 1, 0}};
  for (const auto& test : cases) {
    int point = 0;
    int negative = 0;
    EXPECT_EQ(excvtU(test.value, test.digits, &point, &negative), test.text);
    EXPECT_EQ(point, test.point) << test.value;
    EXPECT_EQ(negative, test.negative);
  }
}

TEST_F(CRuntimeText16, TextsThatAreCutCountAsTooSmall) {
  char bytes[4];
  const auto convert = [&](const VEM_UC* text) {
    errno = 0;
    return nlsui_U16ToUtf8Chk(bytes, text, 4, "file", 1, "function", "array", "length");
  };
  EXPECT_EQ(convert(u"abc"), 3);
  EXPECT_EQ(errno, 0);
  EXPECT_EQ(convert(u"abcd"), 4);
  EXPECT_EQ(errno, RT_ENAMETOOLONG);
  EXPECT_EQ(convert(u"ab\u20AC"), 4);  // the three bytes do not fit, a terminator would
  EXPECT_EQ(errno, RT_ENAMETOOLONG);
}

TEST_F(CRuntimeText16, ArgumentArrays) {
  char first[] = "a\xC3\xA4";
  char second[] = "";
  char* texts[] = {first, second};
  VEM_UC** copies = nlsui_alloc_wcsar(2, texts);
  EXPECT_EQ(std::u16string(copies[0]), u"a\u00E4");
  EXPECT_EQ(std::u16string(copies[1]), u"");
  EXPECT_EQ(copies[2], nullptr);

  char back[4] = "###";
  char* buffers[] = {back, nullptr};
  const std::size_t sizes[] = {sizeof back, 9};
  EXPECT_EQ(nlsui_wcsar_to_mbs(2, copies, buffers, sizes), 0);
  EXPECT_STREQ(back, first);
  for (VEM_UC** copy = copies; *copy != nullptr; copy++) std::free(*copy);
  std::free(copies);

  copies = nlsui_alloc_wcsar(0, nullptr);
  EXPECT_EQ(copies[0], nullptr);
  std::free(copies);
}

TEST_F(CRuntimeText16, ReportsForOtherModules) {
  u16aux_setLevel(nullptr, U16AUX_LOW);
  nlsui_invalidUtf8(nullptr, "a\xFF", 3, "file", 7, "function");
  EXPECT_NE(reported.find("[file line 7]"), reported.npos);
  EXPECT_NE(reported.find("function encountered invalid UTF-8\n ff "), reported.npos);

  alignas(2) const char bytes[2] = {};
  testing::internal::CaptureStderr();
  EXPECT_EQ(nlsui_checkOddCast(bytes, "even", 1), bytes);
  EXPECT_EQ(nlsui_checkOddCast(bytes + 1, "odd", 2), bytes + 1);
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "WARNING: Casting an odd adress to VEM_UTF16*in file odd, line 2\n");
}

}  // namespace c_runtime_text16_test
