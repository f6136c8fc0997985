#include "text/formatted_text.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cerrno>
#include <cfloat>
#include <climits>
#include <cmath>
#include <cstring>
#include <string>
#include <utility>

#include "text/c_runtime_text16.h"

namespace formatted_text_test {

std::u16string widened(const std::string& text) { return {text.begin(), text.end()}; }

std::u16string formatted(const VEM_UC* format, ...) {
  VEM_UC buffer[2000];
  va_list arguments;
  va_start(arguments, format);
  const int length = vswprintfU16(buffer, 2000, format, arguments);
  va_end(arguments);
  return {buffer, static_cast<std::size_t>(std::max(length, 0))};
}

std::string formatted_narrow(const char* format, ...) {
  char buffer[2000];
  va_list arguments;
  va_start(arguments, format);
  const int length = format_narrow_text(buffer, sizeof buffer, format, arguments);
  va_end(arguments);
  EXPECT_EQ(std::strlen(buffer), length);
  return buffer;
}

// Both widths of our formatter against the C library's.
template <typename... Arguments>
void expect_like_c_library(const std::string& format, Arguments... arguments) {
  char expected[2000];
  std::snprintf(expected, sizeof expected, format.c_str(), arguments...);
  EXPECT_EQ(formatted(widened(format).c_str(), arguments...), widened(expected)) << format;
  EXPECT_EQ(formatted_narrow(format.c_str(), arguments...), expected) << format;
}

// With '#' the C library drops zeros of these that it should keep.
bool rounds_up_to_a_power(double value) { return value == 99999.95 || value == 999999.5; }

TEST(FormattedText, NumbersLikeTheCLibrary) {
  const char* const flags[] = {"", "-", "0", "+", " ", "#", "-0", "+0", " 0", "#0", "+ ", "-#+"};
  const char* const sizes[] = {"", "1", "5", "12", ".0", ".", ".1", ".3", "12.5", "3.12"};
  const int whole[] = {0, 1, -1, 7, 255, -4096, INT_MAX, INT_MIN};
  const double floating[] = {0.0,    -0.0,      1.0,     0.5,      -2.5,      9.9995, 99999.95,
                             1e-5,   123456789, 1.5e300, DBL_MIN,  0.0001,    1e6,    999999.5,
                             5e-324, -1e21,     1e15,    INFINITY, -INFINITY, NAN};
  for (const std::string flag : flags) {
    for (const std::string size : sizes) {
      for (const char letter : std::string("diuxXoc")) {
        for (const int value : whole) {
          if (letter == 'c' && value != 'A') continue;
          expect_like_c_library("<%" + flag + size + letter + "|", value);
        }
      }
      for (const char letter : std::string("efgEG")) {
        for (const double value : floating) {
          if (flag.find('#') != flag.npos && rounds_up_to_a_power(value)) continue;
          expect_like_c_library("<%" + flag + size + letter + "|", value);
        }
      }
    }
  }
}

TEST(FormattedText, KeepsTheZerosOfARoundedNumber) {
  EXPECT_EQ(formatted(u"%#g %#.5g %#g", 999999.5, 99999.95, 0.00001),
            u"1.00000e+06 1.0000e+05 1.00000e-05");
}

TEST(FormattedText, LengthsAreFixed) {
  EXPECT_EQ(formatted(u"%ld %lu %lX", i64{-1}, i64{-1}, i64{-1}), u"-1 4294967295 FFFFFFFF");
  EXPECT_EQ(formatted(u"%I64d %I64u %016I64x", INT64_MIN, UINT64_MAX, u64{0xAB} << 32),
            u"-9223372036854775808 18446744073709551615 000000ab00000000");
  EXPECT_EQ(formatted(u"%lld %zu", i64{1} << 40, std::size_t{1} << 40),
            u"1099511627776 1099511627776");
  EXPECT_EQ(formatted(u"%02hx %hd", 0x12345, 0xFFFF), u"2345 -1");
  EXPECT_EQ(formatted(u"%p|%016p|%-18p|%p", 0xABCDEF, 0x10, 0x1, nullptr),
            u"0000000000ABCDEF|0000000000000010|0000000000000001  |0000000000000000");
}

TEST(FormattedText, Texts) {
  EXPECT_EQ(
      formatted(u"%s|%5s|%-5s|%.2s|%-6.3s|%02s", u"a\u20AC", u"ab", u"ab", u"abc", u"abcd", u"7"),
      u"a\u20AC|   ab|ab   |ab|abc   |07");
  EXPECT_EQ(formatted(u"%*.*s|%-*s|%.*s|%*s|", 5, 2, u"abc", 3, u"x", -1, u"whole", -3, u"y"),
            u"   ab|x  |whole|y  |");
  EXPECT_EQ(formatted(u"%c%3c%-3c|100%%", u'\u00E4', u'b', u'c'), u"\u00E4  bc  |100%");
  EXPECT_EQ(formatted(u"%s %S", nullptr, nullptr), u"(null) (null)");
  const VEM_UC unterminated[] = {u'a', u'b'};
  EXPECT_EQ(formatted(u"%.2s", unterminated), u"ab");
}

TEST(FormattedText, TextsOfTheOtherWidth) {
  EXPECT_EQ(formatted(u"%S|%6S|%.1S", "a\xC3\xA4", "\xF0\x9F\x98\x80", "abc"),
            u"a\u00E4|    \U0001F600|a");
  EXPECT_EQ(formatted_narrow("%s %S %.1S", "x", u"a\u20AC", u"bc"), "x a\xE2\x82\xAC b");
  EXPECT_EQ(formatted_narrow("%.3S|%.4S", u"a\u20AC", u"a\u20AC"), "a|a\xE2\x82\xAC");
}

TEST(FormattedText, BoundedBuffers) {
  VEM_UC buffer[8] = u"#######";
  EXPECT_EQ(snprintfU16(buffer, 5, u"%s", u"abcd"), 4);
  EXPECT_EQ(std::u16string(buffer), u"abcd");
  EXPECT_EQ(snprintfU16(buffer, 5, u"%s", u"abcde"), -1);
  EXPECT_EQ(buffer[0], 0);

  EXPECT_EQ(snprintfTruncU16(buffer, 5, u"abcdefg"), 5);
  EXPECT_EQ(std::u16string(buffer), u"abcd");
  EXPECT_EQ(buffer[5], u'#');

  EXPECT_EQ(swprintfU16(buffer, 5, u"%d-%s", 12, u"xyzzy"), 8);
  EXPECT_EQ(std::u16string(buffer, 6), u"12-xy#");

  buffer[0] = u'#';
  EXPECT_EQ(snprintfU16(buffer, 0, u"a"), -1);
  EXPECT_EQ(snprintfTruncU16(buffer, 0, u"a"), 0);
  EXPECT_EQ(buffer[0], u'#');
}

TEST(FormattedText, BoundedNarrowBuffers) {
  char buffer[8] = "#######";
  EXPECT_EQ(snprintfTrunc(buffer, 3, "abcdef"), 3);
  EXPECT_STREQ(buffer, "ab");
  EXPECT_EQ(snprintfTerm(buffer, 3, "%s", "ABCDEF"), -1);
  EXPECT_STREQ(buffer, "AB");
  EXPECT_EQ(snprintfTerm(buffer, 3, "x"), 1);
  EXPECT_EQ(buffer[3], '#');
  EXPECT_EQ(snprintfTerm(buffer, 0, "a"), -1);
  EXPECT_EQ(snprintfTrunc(buffer, 0, "a"), 0);
  EXPECT_STREQ(buffer, "x");
}

TEST(FormattedText, FaultyFormatKeepsItsRest) {
  VEM_UC buffer[40];
  testing::internal::CaptureStderr();
  EXPECT_EQ(swprintfU16(buffer, 40, unchecked_format(u"%d of %y, %s\n"), 3, 4, u"x"), -1);
  EXPECT_EQ(std::u16string(buffer), u"3 of %y, %s\n");
  EXPECT_EQ(swprintfU16(buffer, 40, unchecked_format(u"50%")), -1);
  EXPECT_EQ(std::u16string(buffer), u"50%");
  EXPECT_EQ(testing::internal::GetCapturedStderr().substr(0, 51),
            "Error in format string at or near 'y':\n%d of %y, %s");
}

class FormattedStream : public testing::Test {
 protected:
  ~FormattedStream() override { std::fclose(file_); }

  std::string content() {
    std::string text(static_cast<std::size_t>(std::ftell(file_)), '\0');
    std::rewind(file_);
    EXPECT_EQ(std::fread(text.data(), 1, text.size(), file_), text.size());
    return text;
  }

  std::FILE* const file_ = std::tmpfile();
};

TEST_F(FormattedStream, IsUtf8WithEachUnitByItself) {
  EXPECT_EQ(fprintfU16(file_, u"%s %d%s", u"\u00E4\u20AC", 7, u"\U0001F600"), 6);
  EXPECT_EQ(content(), "\xC3\xA4\xE2\x82\xAC 7\xED\xA0\xBD\xED\xB8\x80");
}

// Texts are read in blocks: one may begin at any place of a block and end there.
TEST_F(FormattedStream, TextsMayLieAnywhere) {
  std::string expected;
  for (std::size_t begin = 0; begin < 8; begin++) {
    for (std::size_t length = 0; length < 20; length++) {
      alignas(16) VEM_UC units[32];
      std::fill_n(units, 32, u'%');
      std::fill_n(units + begin, length, u'x');
      units[begin + length] = 0;
      std::string text(length, 'x');
      if (length > 2) {
        units[begin + length / 2] = u'\u00E4';
        text.replace(length / 2, 1, "\xC3\xA4");
      }
      EXPECT_EQ(fprintfU16(file_, u"%s|", units + begin), length + 1);
      EXPECT_EQ(fprintfU16(file_, units + begin), length);
      expected += text + '|' + text;
    }
  }
  EXPECT_EQ(content(), expected);
}

#ifndef __SANITIZE_ADDRESS__  // it comes with a check that objects to such addresses everywhere
TEST_F(FormattedStream, TextsMayLieAtOddAddresses) {
  char bytes[64];
  const void* const odd = std::memcpy(bytes + 1, u"a name from a message", 44);
  EXPECT_EQ(fprintfU16(file_, unchecked_format(u"%s\u00E4"), odd), 22);
  EXPECT_EQ(content(), "a name from a message\xC3\xA4");
}
#endif

TEST_F(FormattedStream, LongTextsKeepTheirOrder) {
  std::string expected;
  for (int length = 1; length < 6000; length = length * 3 / 2 + 1) {
    const std::u16string text(static_cast<std::size_t>(length), u'\u20AC');
    EXPECT_EQ(fprintfU16(file_, u"[%s%*d]", text.c_str(), length, length), 2 * length + 2);
    std::string number = std::to_string(length);
    expected += '[';
    for (int i = 0; i < length; i++) expected += "\xE2\x82\xAC";
    expected += std::string(length - number.size(), ' ') + number + ']';
  }
  EXPECT_EQ(content(), expected);
}

TEST_F(FormattedStream, FailureIsTold) {
  std::FILE* full = std::fopen("/dev/full", "w");
  std::setvbuf(full, nullptr, _IONBF, 0);
  EXPECT_EQ(fprintfU16(full, u"text"), -1);
  EXPECT_EQ(errno, ENOSPC);
  std::fclose(full);

  errno = EBADF;
  EXPECT_EQ(fprintfU16(file_, u"%.3f", 0.5), 5);
  EXPECT_EQ(errno, EBADF);
}

TEST(ScannedText, Numbers) {
  u32 a = 0;
  u32 b = 0;
  EXPECT_EQ(sscanfU16(u" 0x4A ff", u" %x %x", &a, &b), 2);
  EXPECT_EQ(a, 0x4A);
  EXPECT_EQ(b, 0xFF);
  EXPECT_EQ(sscanfU16(u"C3a4", u"%2x%2x", &a, &b), 2);
  EXPECT_EQ(a, 0xC3);
  EXPECT_EQ(b, 0xA4);
  i32 i = 0;
  i64 wide = 0;
  i16 narrow[2] = {0, 7};
  EXPECT_EQ(sscanfU16(u"-12,+9000000000:65535 017", u"%d,%I64d:%hd %i", &i, &wide, &narrow[0], &a),
            4);
  EXPECT_EQ(i, -12);
  EXPECT_EQ(wide, 9'000'000'000);
  EXPECT_EQ(narrow[0], -1);
  EXPECT_EQ(narrow[1], 7);
  EXPECT_EQ(a, 15);
  float f = 0;
  double d = 0;
  EXPECT_EQ(sscanfU16(u"1.5 -2.5e3", u"%f%lf", &f, &d), 2);
  EXPECT_EQ(f, 1.5F);
  EXPECT_EQ(d, -2500);
}

TEST(ScannedText, numbers_beyond_the_range_become_infinity_or_zero) {
  const std::string zeros(400, '0');
  const std::string texts[] = {"1e999",
                               "-1e999",
                               "1e-999",
                               "-1e-999",
                               "1e39",
                               "5e-324",
                               "1e99999999999999999999",
                               "1e-99999999999999999999",
                               "1" + zeros + "e-5",
                               zeros + "." + zeros + "1e5"};
  for (const std::string& text : texts) {
    double wide = 1;
    float narrow = 1;
    EXPECT_EQ(sscanfU16(widened(text + " " + text).c_str(), u"%lf%f", &wide, &narrow), 2);
    EXPECT_EQ(wide, std::strtod(text.c_str(), nullptr)) << text;
    EXPECT_EQ(narrow, std::strtof(text.c_str(), nullptr)) << text;
    EXPECT_EQ(std::signbit(wide), text[0] == '-') << text;
  }
}

TEST(ScannedText, TextsAndSets) {
  VEM_UC name[16];
  VEM_UC value[8];
  VEM_UC unit = 0;
  int end = 0;
  EXPECT_EQ(sscanfU16(u"  key-1=a]b;x", u"%s", name), 1);
  EXPECT_EQ(sscanfU16(u"key-1=a]b;x", u"%7[a-z0-9-]=%7[^;];%c%n", name, value, &unit, &end), 3);
  EXPECT_EQ(std::u16string(name), u"key-1");
  EXPECT_EQ(std::u16string(value), u"a]b");
  EXPECT_EQ(unit, u'x');
  EXPECT_EQ(end, 11);
  EXPECT_EQ(sscanfU16(u"abcdef 5", u"%*3s%3s %d", name, &end), 2);
  EXPECT_EQ(std::u16string(name), u"def");
}

TEST(ScannedText, FailuresAreTold) {
  u32 first = 0;
  u32 value = 7;
  EXPECT_EQ(sscanfU16(u"", u"%x", &value), -1);
  EXPECT_EQ(sscanfU16(u"  ", u" %2x", &value), -1);
  EXPECT_EQ(sscanfU16(u"xyz", u"%x", &value), 0);
  EXPECT_EQ(sscanfU16(u"-", u"%x", &value), 0);
  EXPECT_EQ(sscanfU16(u"12 ", u"%x %x", &first, &value), 1);
  EXPECT_EQ(value, 7);
  errno = 0;
  EXPECT_EQ(sscanfU16(nullptr, u"%x", &value), -1);
  EXPECT_EQ(errno, EBADF);
}

TEST_F(FormattedStream, IsScannedAndKeepsWhatWasNotTaken) {
  std::fputs("41 42\xE2\x82\xAC!", file_);
  std::rewind(file_);
  u32 a = 0;
  u32 b = 0;
  VEM_UC text[4];
  EXPECT_EQ(fscanfU16(file_, u"%x", &a), 1);
  EXPECT_EQ(fscanfU16(file_, u"%x", &b), 1);
  EXPECT_EQ(fscanfU16(file_, u"%s", text), 1);
  EXPECT_EQ(a, 0x41);
  EXPECT_EQ(b, 0x42);
  EXPECT_EQ(std::u16string(text), u"\u20AC!");
  EXPECT_EQ(fscanfU16(file_, u"%x", &a), -1);
}

// Hands what follows the format on as a list.
template <typename Call>
int with_list(Call call, const VEM_UC* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int result = call(format, arguments);
  va_end(arguments);
  return result;
}

TEST_F(FormattedStream, StandardStreamsTakeListsToo) {
  std::FILE* const output = std::exchange(stdout, file_);
  const int length = with_list(vprintfU16, u"%x!", 255);
  stdout = output;
  EXPECT_EQ(length, 3);
  std::rewind(file_);
  u32 number = 0;
  std::FILE* const input = std::exchange(stdin, file_);
  EXPECT_EQ(with_list(vscanfU16, u"%x", &number), 1);
  stdin = input;
  EXPECT_EQ(number, 255u);
}

TEST(FormattedText, TheWideFormMayFillItsBufferToTheEnd) {
  const struct {
    std::size_t n;
    int length;
    std::u16string buffer;
  } cases[] = {{4, 3, {u"123\0-", 5}}, {3, 3, u"123--"}, {2, -1, u"12---"}};
  for (const auto& c : cases) {
    std::u16string buffer = u"-----";
    const auto bounded = [&](auto... rest) { return vsnprintfW(buffer.data(), c.n, rest...); };
    EXPECT_EQ(with_list(bounded, u"%d", 123), c.length);
    EXPECT_EQ(buffer, c.buffer);
  }
  VEM_UC text[4];
  EXPECT_EQ(with_list([&](auto... rest) { return vsprintfW(text, rest...); }, u"%s!", u"ab"), 3);
  EXPECT_EQ(std::u16string(text), u"ab!");
}

}  // namespace formatted_text_test
