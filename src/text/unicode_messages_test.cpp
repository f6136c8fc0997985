#include "text/unicode_messages.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <string>

#include "platform/platform.h"

namespace unicode_messages_test {

std::string sent;

int keep(const char* text, std::size_t length) {
  sent.append(text, length) += '|';
  errno = EBADF;
  return 0;
}

std::string sent_by(auto action) {
  sent.clear();
  action();
  return sent;
}

std::string framed(const std::string& place, const std::string& body) {
  return "--- Unicode interface [" + place +
         "] pid = " + std::to_string(platform::process_number()) + " :\n" + body +
         "\n--- Unicode interface ------ End of message ------|";
}

TEST(UnicodeMessages, LevelIsReported) {
  EXPECT_EQ(sent_by([] { u16aux_setLevel(keep, U16AUX_NONE); }), "");
  EXPECT_EQ(sent_by([] { u16aux_setLevel(nullptr, U16AUX_HIGH); }),
            framed("u16_aux line 111", "U16 trace level set to high"));
  EXPECT_EQ(sent_by([] { u16aux_setLevel(nullptr, U16AUX_NONE); }),
            framed("u16_aux line 111", "U16 trace level set to none"));
}

TEST(UnicodeMessages, ReportsAreFramedAndFiltered) {
  u16aux_setLevel(keep, U16AUX_LOW);
  errno = 0;
  EXPECT_EQ(sent_by([] { u16aux_arrayTooSmall("size", "copy", "target", "file", 7); }),
            framed("file line 7", "Function copy :\nArray target length size is too small."));
  EXPECT_EQ(errno, 0);
  EXPECT_EQ(sent_by([] { u16aux_formatError(u"%y", u'y', "file", 7); }), "");
  EXPECT_EQ(sent_by([] { u16aux_internalError("file", 7); }),
            framed("file line 7", "Internal error"));
  EXPECT_EQ(sent_by([] { u16aux_outOfMemory("copy", "file", 7); }),
            framed("file line 7", "copy : malloc : Out of memory."));
  EXPECT_EQ(errno, ENOMEM);

  u16aux_setLevel(nullptr, U16AUX_MEDIUM);
  EXPECT_EQ(sent_by([] { u16aux_formatError(u"%y", u'y', "file", 7); }),
            framed("file line 7", "Error in format string at or near 'y':\n%y"));
  const std::string path(90, 'p');
  EXPECT_EQ(sent_by([&] { u16aux_fileTrace(path.c_str(), 26, "fopenU", "file", 7); }),
            framed("file line 7", "fopenU \"..." + std::string(80, 'p') + "\" (fileno 0x1a)"));

  silence_unicode_messages();
  EXPECT_EQ(sent_by([] { u16aux_internalError("file", 7); }), "");
}

TEST(UnicodeMessages, LongTextsAreCut) {
  u16aux_setLevel(keep, U16AUX_LOW);
  const std::string text(1000, 'x');
  const std::size_t header = framed("f line 1", "").find(":\n") + 1;
  EXPECT_EQ(sent_by([&] { u16aux_message(text.c_str(), "f", 1, false); }).length(), 316 + 2);
  EXPECT_EQ(sent_by([&] { u16aux_message(text.c_str(), "f", 1, true); }),
            framed("f line 1", std::string(264 - header, 'x')));
}

TEST(UnicodeMessages, PlaceOfInvalidInputIsShown) {
  u16aux_setLevel(keep, U16AUX_LOW);
  const std::string text = sent_by(
      [] { u16aux_invalidUtf8(nullptr, "\xF0\x9F\x98\x80z\xC3(", 99, "file", 7, "convert"); });
  EXPECT_NE(text.find("\nconvert encountered invalid UTF-8| c3 28   "), text.npos) << text;
  EXPECT_NE(text.find("| d83d de00 007a       "), text.npos) << text;
  EXPECT_NE(sent_by([] {
              u16aux_invalidUtf8(nullptr, "z", 9, "file", 7, "convert");
            }).find("invalid UTF-8 (but where?)|Characters previously read:|"),
            text.npos);
}

TEST(UnicodeMessages, OddAddressIsReported) {
  u16aux_setLevel(keep, U16AUX_LOW);
  alignas(2) const char bytes[] = "#odd";
  const VEM_UC* even = reinterpret_cast<const VEM_UC*>(bytes);
  const VEM_UC* odd = reinterpret_cast<const VEM_UC*>(bytes + 1);
  EXPECT_EQ(sent_by([&] { EXPECT_EQ(dbgAlignCheckStringU16(even), even); }), "");
  EXPECT_NE(sent_by([&] { EXPECT_EQ(dbgAlignCheckStringU16(odd), odd); }).find(":\nodd\n"),
            sent.npos);
}

}  // namespace unicode_messages_test
