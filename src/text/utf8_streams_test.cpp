#include "text/utf8_streams.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <string>

#include "platform/error_numbers.h"
#include "text/test_output.h"

namespace utf8_streams_test {

class Utf8Streams : public testing::Test {
 protected:
  Utf8Streams() { collect_unicode_messages(); }
  ~Utf8Streams() override { std::fclose(file_); }

  std::FILE* holding(const std::string& bytes) {
    std::rewind(file_);
    std::fwrite(bytes.data(), 1, bytes.size(), file_);
    std::rewind(file_);
    return file_;
  }

  std::string written() {
    std::string bytes(static_cast<std::size_t>(std::ftell(file_)), '\0');
    std::rewind(file_);
    EXPECT_EQ(std::fread(bytes.data(), 1, bytes.size(), file_), bytes.size());
    std::rewind(file_);
    return bytes;
  }

  VEM_UC buffer_[16] = u"###############";
  std::FILE* const file_ = std::tmpfile();
};

TEST_F(Utf8Streams, EachUnitIsWrittenByItself) {
  EXPECT_EQ(fputcU16(u'\u00E4', file_), 0xE4);
  EXPECT_EQ(fputsU16(u"\u20AC\U0001F600", file_), 3);
  EXPECT_EQ(fputsU16(u"", file_), 0);
  EXPECT_EQ(fwriteU16(u"abcdefg", 3, 2, file_), 2);
  EXPECT_EQ(written(),
            "\xC3\xA4\xE2\x82\xAC\xED\xA0\xBD\xED\xB8\x80"
            "abcdef");
}

TEST_F(Utf8Streams, LongTextsAreWrittenWhole) {
  const std::u16string text(10'000, u'\u20AC');
  std::size_t bytes = 0;
  EXPECT_EQ(fwriteU16Ex(text.data(), 1, text.size(), file_, &bytes), text.size());
  EXPECT_EQ(bytes, 30'000);
  EXPECT_EQ(written().size(), 30'000);
}

TEST_F(Utf8Streams, ShortWriteIsTold) {
  std::FILE* full = std::fopen("/dev/full", "w");
  std::setvbuf(full, nullptr, _IONBF, 0);
  std::size_t bytes = 1;
  EXPECT_EQ(fwriteU16Ex(u"abc", 1, 3, full, &bytes), 0);
  EXPECT_EQ(bytes, 0);
  EXPECT_EQ(fputsU16(u"abc", full), -1);
  EXPECT_EQ(fputcU16(u'a', full), -1);
  std::fclose(full);
}

TEST_F(Utf8Streams, CharactersAreRead) {
  holding("a\xF0\x9F\x98\x80\xEF\xBF\xBF");
  EXPECT_EQ(fgetcU16(file_), 'a');
  EXPECT_EQ(fgetcU16(file_), 0xFFFD);
  EXPECT_EQ(fgetcU16(file_), 0xFFFF);
  EXPECT_EQ(fgetcU16(file_), -1);
}

TEST_F(Utf8Streams, InvalidFormsAreConsumedAndReported) {
  u16aux_setLevel(nullptr, U16AUX_LOW);
  const struct {
    const char* bytes;
    const char* dump;
  } cases[] = {{"\xC3"
                "A",
                " c3 41"},
               {"\xF4\x90\x80\x80", " f4 90 80 80"},
               {"\x80", " 80"},
               {"\xF8", " f8"}};
  for (const auto& test : cases) {
    holding(std::string(test.bytes) + "z");
    reported.clear();
    errno = 0;
    EXPECT_EQ(fgetcU16(file_), -1);
    EXPECT_EQ(errno, RT_EILSEQ);
    EXPECT_NE(reported.find("Invalid UTF-8 encountered by fgetcU16 (fileno 0x"), reported.npos);
    EXPECT_NE(reported.find(test.dump), reported.npos) << reported;
    EXPECT_EQ(fgetcU16(file_), 'z');
  }
}

TEST_F(Utf8Streams, EndInsideAFormIsAPlainEnd) {
  holding("\xE2\x82");
  errno = RT_EILSEQ;
  EXPECT_EQ(fgetcU16(file_), -1);
  EXPECT_EQ(errno, 0);
}

TEST_F(Utf8Streams, LinesAreRead) {
  holding("a\nb\r\n\r\U0001F600last");
  EXPECT_EQ(fgetsU16(buffer_, 2, file_), buffer_);
  EXPECT_EQ(std::u16string(buffer_), u"a");
  EXPECT_EQ(fgetsU16(buffer_, 16, file_), buffer_);
  EXPECT_EQ(std::u16string(buffer_), u"\n");
  EXPECT_EQ(fgetsU16(buffer_, 16, file_), buffer_);
  EXPECT_EQ(std::u16string(buffer_), u"b\n");
  EXPECT_EQ(fgetsU16(buffer_, 3, file_), buffer_);
  EXPECT_EQ(std::u16string(buffer_), u"\r\xD83D");
  EXPECT_EQ(fgetsU16(buffer_, 16, file_), buffer_);
  EXPECT_EQ(std::u16string(buffer_), u"last");
  buffer_[0] = u'#';
  EXPECT_EQ(fgetsU16(buffer_, 16, file_), nullptr);
  EXPECT_EQ(buffer_[0], u'#');
  EXPECT_EQ(fgetsU16(buffer_, 0, file_), nullptr);
}

TEST_F(Utf8Streams, InvalidLineShowsWhatWasRead) {
  u16aux_setLevel(nullptr, U16AUX_LOW);
  reported.clear();
  holding("ab\xFFz\n");
  EXPECT_EQ(fgetsU16(buffer_, 16, file_), nullptr);
  EXPECT_EQ(std::u16string(buffer_), u"ab");
  const std::string expected =
      " ff                                              |.               |\n"
      "Characters previously read:\n"
      " 0061 0062                                |ab      |\n"
      "--- Unicode interface ------ End of message ------\n";
  EXPECT_NE(reported.find(expected), reported.npos) << reported;
  EXPECT_EQ(fgetcU16(file_), 'z');
}

TEST_F(Utf8Streams, BlocksAreRead) {
  holding("a\nb\r\nc\U0001F600");
  EXPECT_EQ(freadU16(buffer_, 2, 3, file_), 3);
  EXPECT_EQ(std::u16string(buffer_, 7), u"a\nb\r\nc#");
  EXPECT_EQ(freadU16(buffer_, 1, 9, file_), 2);
  EXPECT_EQ(freadU16(buffer_, 0, 9, file_), 0);
}

TEST_F(Utf8Streams, StandardInputIsReadByLines) {
  holding("one\ntwo\nlong line\nab\n");
  std::FILE* const old_input = std::exchange(stdin, file_);
  EXPECT_EQ(gets_sU16(buffer_, 16), buffer_);
  EXPECT_EQ(std::u16string(buffer_), u"one");
  char bytes[5];
  EXPECT_STREQ(gets_sA(bytes, sizeof bytes), "two");
  EXPECT_STREQ(gets_sA(bytes, sizeof bytes), "long");
  EXPECT_EQ(gets_sU16(buffer_, 3), buffer_);
  EXPECT_EQ(std::u16string(buffer_), u" l");
  EXPECT_EQ(gets_sU16(buffer_, 1), buffer_);
  EXPECT_EQ(std::u16string(buffer_), u"");
  EXPECT_EQ(gets_sU16(buffer_, 16), buffer_);
  EXPECT_EQ(gets_sU16(buffer_, 16), buffer_);
  EXPECT_EQ(std::u16string(buffer_), u"ab");
  buffer_[0] = u'#';
  EXPECT_EQ(gets_sU16(buffer_, 16), nullptr);
  EXPECT_EQ(buffer_[0], 0);
  stdin = old_input;
}

TEST_F(Utf8Streams, StandardOutputIsWrittenByLines) {
  std::FILE* const old_output = std::exchange(stdout, file_);
  const int lengths[] = {putsU16(u"\u00E4"), putsU16(u"")};
  stdout = old_output;
  EXPECT_EQ(lengths[0], 2);
  EXPECT_EQ(lengths[1], 1);
  EXPECT_EQ(written(), "\xC3\xA4\n\n");
}

}  // namespace utf8_streams_test
