#include "text/utf_converters.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string_view>
#include <type_traits>
#include <vector>

namespace utf_converters_test {

// What a conversion answered, what it wrote and how much of the source it took.
template <typename Unit>
struct Outcome {
  i32 result;
  std::vector<Unit> text;
  std::size_t taken;
  bool operator==(const Outcome&) const = default;
  friend void PrintTo(const Outcome& outcome, std::ostream* out) {
    *out << outcome.result << ", " << testing::PrintToString(outcome.text) << ", taken "
         << outcome.taken;
  }
};

// Runs a converter with room for so many elements and checks that it leaves all others alone.
template <typename From, typename To, typename... More>
Outcome<To> run(i32 (*converter)(const From**, const From*, To**, To*, More...), const auto& text,
                std::size_t room, std::type_identity_t<More>... more) {
  constexpr To kUntouched = 0x5A;
  const std::vector<From> source(text.begin(), text.end());
  std::vector<To> target(room + 16, kUntouched);
  const From* in = source.data();
  To* out = target.data();
  const i32 result = converter(&in, in + source.size(), &out, out + room, more...);
  const auto end = target.begin() + (out - target.data());
  EXPECT_TRUE(std::all_of(end, target.end(), [](To unit) { return unit == kUntouched; }));
  target.erase(end, target.end());
  return {result, target, static_cast<std::size_t>(in - source.data())};
}

std::vector<u8> utf8(std::string_view text) { return {text.begin(), text.end()}; }
std::vector<VEM_UC> utf16(std::u16string_view text) { return {text.begin(), text.end()}; }

constexpr VEM_UC kReplacement16 = 0xFFFD;
constexpr u32 kReplacement32 = 0xFFFD;

TEST(UtfConverters, Utf16ToUtf8) {
  const auto strict = rscpUtf16ToUtf8;
  const auto printable = rscpUtf16ToUtf8Prn;
  const auto lenient = rscpUtf16ToUtf8Lax;
  const struct {
    decltype(strict) converter;
    std::u16string_view source;
    std::size_t room;
    i32 result;
    std::string_view text;
    std::size_t taken;
  } cases[] = {
      {strict, u"a\x7F\x80\x7FF\x800\xFFFF", 99, 0, "a\x7F\xC2\x80\xDF\xBF\xE0\xA0\x80\xEF\xBF\xBF",
       6},
      {strict, u"\xD83D\xDE00\xDBFF\xDFFF", 99, 0, "\xF0\x9F\x98\x80\xF4\x8F\xBF\xBF", 4},
      {strict, u"a\xD83D", 99, 512, "a", 1},
      {strict, u"a\xD83D\x41", 99, 2048, "a", 1},
      {strict, u"a\xDE00z", 99, 2048, "a", 1},
      {strict, u"a\x20AC", 3, 32, "a", 1},
      {strict, u"\xD83D\xDE00", 3, 32, "", 0},
      {strict, u"", 0, 0, "", 0},
      {printable, u"\xA0~ ", 99, 0, "\xC2\xA0~ ", 3},
      {printable, u"a\tb", 99, 2048, "a", 1},
      {printable, u"a\x7F", 99, 2048, "a", 1},
      {printable, u"a\x9F", 99, 2048, "a", 1},
      {printable, u"a\xD83D\x41", 99, 2048, "a", 1},
      {lenient, u"\xD83D\x41\xDE00\xD83D\xDE00", 99, 0,
       "\xED\xA0\xBD\x41\xED\xB8\x80\xF0\x9F\x98\x80", 5},
      {lenient, u"a\xD83D", 99, 512, "a", 1},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(run(c.converter, c.source, c.room), (Outcome<u8>{c.result, utf8(c.text), c.taken}));
  }
}

TEST(UtfConverters, Utf32ToUtf8) {
  const auto strict = rscpUtf32ToUtf8;
  const auto printable = rscpUtf32ToUtf8Prn;
  const auto lenient = rscpUtf32ToUtf8Lax;
  const struct {
    decltype(strict) converter;
    std::vector<u32> source;
    std::size_t room;
    i32 result;
    std::string_view text;
    std::size_t taken;
  } cases[] = {
      {strict,
       {0x41, 0xD800, 0x110000, 0x1FFFFF},
       99,
       0,
       "A\xED\xA0\x80\xF4\x90\x80\x80\xF7\xBF\xBF\xBF",
       4},
      {strict,
       {0x200000, 0x3FFFFFF, 0x4000000, 0x7FFFFFFF},
       99,
       0,
       "\xF8\x88\x80\x80\x80\xFB\xBF\xBF\xBF\xBF\xFC\x84\x80\x80\x80\x80\xFD\xBF\xBF\xBF\xBF\xBF",
       4},
      {strict, {0x41, 0x80000000}, 99, 2048, "A", 1},
      {strict, {0x41, 0x1F600}, 4, 32, "A", 1},
      {printable, {0xA0, 0x9F}, 99, 2048, "\xC2\xA0", 1},
      {lenient, {0x80000000, 0x41}, 99, 0, "\xEF\xBF\xBD\x41", 2},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(run(c.converter, c.source, c.room), (Outcome<u8>{c.result, utf8(c.text), c.taken}));
  }
}

TEST(UtfConverters, Utf8ToUtf16) {
  const VEM_UC* const none = nullptr;
  const VEM_UC* const replace = &kReplacement16;
  const struct {
    std::string_view source;
    std::size_t room;
    const VEM_UC* replacement;
    i32 result;
    std::u16string_view text;
    std::size_t taken;
    u32 replaced;
  } cases[] = {
      {"a\xC3\xA4\xE2\x82\xAC\xF0\x9F\x98\x80", 99, none, 0, u"a\xE4\x20AC\xD83D\xDE00", 10, 0},
      {"\xED\xA0\xBD\xED\xB8\x80", 99, none, 0, u"\xD83D\xDE00", 6, 0},  // surrogates one by one
      {{"\xC0\x80\xE0\x80\x80\xF0\x80\x81\x81", 9}, 99, none, 0, {u"\0\0A", 3}, 9, 0},  // overlong
      {"a\xE2\x82", 99, none, 512, u"a", 1, 0},
      {"a\xE2\x82", 99, replace, 512, u"a", 1, 0},
      {"a\xFF"
       "b",
       99, replace, 512, u"a", 1, 0},
      {"\xC3\x41", 99, none, 2048, u"", 0, 0},
      {"\xC3\x41", 99, replace, 0,
       u"\xFFFD"
       u"A",
       2, 1},
      {"\xE2\x82\x41", 99, replace, 0,
       u"\xFFFD\xFFFD"
       u"A",
       3, 2},
      {"a\x80", 99, none, 2048, u"a", 1, 0},
      {"a\x80\xBF"
       "b",
       99, replace, 0,
       u"a\xFFFD\xFFFD"
       u"b",
       4, 2},
      {"\xF4\x8F\xBF\xBF", 99, none, 0, u"\xDBFF\xDFFF", 4, 0},
      {"\xF4\x90\x80\x80", 99, none, 2048, u"", 0, 0},
      {"\xF4\x90\x80\x80"
       "a",
       99, replace, 0,
       u"\xFFFD"
       u"a",
       5, 1},
      {"\xFD\xBF\xBF\xBF\xBF\xBF"
       "a",
       99, replace, 0,
       u"\xFFFD"
       u"a",
       7, 1},
      {"a\xF0\x9F\x98\x80", 2, none, 32, u"a", 1, 0},
      {"a\x80", 1, replace, 32, u"a", 1, 0},
      {"", 0, none, 0, u"", 0, 0},
  };
  for (const auto& c : cases) {
    u32 replaced = 0;
    EXPECT_EQ(run(rscpUtf8ToUtf16, c.source, c.room, c.replacement, &replaced),
              (Outcome<VEM_UC>{c.result, utf16(c.text), c.taken}));
    EXPECT_EQ(replaced, c.replaced);
  }
}

TEST(UtfConverters, Utf8ToUtf32) {
  const u32* const none = nullptr;
  const u32* const replace = &kReplacement32;
  const struct {
    std::string_view source;
    std::size_t room;
    const u32* replacement;
    i32 result;
    std::vector<u32> text;
    std::size_t taken;
  } cases[] = {
      {"A\xED\xA0\x80\xF4\x90\x80\x80", 99, none, 0, {0x41, 0xD800, 0x110000}, 8},
      {"\xF8\x88\x80\x80\x80\xFD\xBF\xBF\xBF\xBF\xBF", 99, none, 0, {0x200000, 0x7FFFFFFF}, 11},
      {"\xFE\x80\x80\x80\x80\x80", 99, none, 2048, {}, 0},
      {"\xFE\x80\x80\x80\x80\x80"
       "A",
       99,
       replace,
       0,
       {0xFFFD, 0x41},
       7},
      {"\xF0\x9F\x98\x80"
       "A",
       1,
       none,
       32,
       {0x1F600},
       4},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(run(rscpUtf8ToUtf32, c.source, c.room, c.replacement, nullptr),
              (Outcome<u32>{c.result, c.text, c.taken}));
  }
}

TEST(UtfConverters, UncheckedDecodersTakeWhatComes) {
  const std::string_view source = "\x80\xC3\x41\xF0\x9F\x98\x80\xE2\x82";
  EXPECT_EQ(run(rscpUtf8ToUtf16Lax, source, 99),
            (Outcome<VEM_UC>{512, {0x80, 0x81, 0xD83D, 0xDE00}, 7}));
  EXPECT_EQ(run(rscpUtf8ToUtf16Lax, source, 3), (Outcome<VEM_UC>{32, {0x80, 0x81}, 3}));
  EXPECT_EQ(run(rscpUtf8ToUtf32Lax, source, 99), (Outcome<u32>{512, {0x80, 0x81, 0x1F600}, 7}));
  EXPECT_EQ(run(rscpUtf8ToUtf32Lax, std::string_view("\xFE\x80\x80\x80\x80\x80"), 99),
            (Outcome<u32>{0, {0xFFFD}, 6}));
}

template <typename Unit>
std::vector<Unit> swapped(std::vector<Unit> units) {
  for (Unit& unit : units) {
    std::reverse(reinterpret_cast<u8*>(&unit), reinterpret_cast<u8*>(&unit + 1));
  }
  return units;
}

template <typename Unit>
Outcome<Unit> swapped(Outcome<Unit> outcome) {
  outcome.text = swapped(outcome.text);
  return outcome;
}

TEST(UtfConverters, SwappedWritersAgreeWithTheirNativeTwins) {
  const std::pair<decltype(&rscpUtf16ToUtf8), decltype(&rscpUtf16ToUtf8)> narrow_twins[] = {
      {rscpUtf16ToUtf8, rscpUtf16SwToUtf8},
      {rscpUtf16ToUtf8Prn, rscpUtf16SwToUtf8Prn},
      {rscpUtf16ToUtf8Lax, rscpUtf16SwToUtf8Lax},
      {rscpUcs2ToUtf8, rscpUcs2SwToUtf8},
      {rscpUcs2ToUtf8Prn, rscpUcs2SwToUtf8Prn}};
  const std::pair<decltype(&rscpUtf32ToUtf8), decltype(&rscpUtf32ToUtf8)> wide_twins[] = {
      {rscpUtf32ToUtf8, rscpUtf32SwToUtf8},
      {rscpUtf32ToUtf8Prn, rscpUtf32SwToUtf8Prn},
      {rscpUtf32ToUtf8Lax, rscpUtf32SwToUtf8Lax}};
  const auto narrow = utf16(std::u16string(40, u'a') + u"\xD8\x900\xD83D\xDE00\t\xDC00z\xD83D");
  const std::vector<u32> wide = {0x41, 0xE4, 0x1F600, 0x7FFFFFFF, 0x85, 0x80000000};
  for (std::size_t room = 0; room < 200; room++) {
    for (const auto& [native, other] : narrow_twins) {
      EXPECT_EQ(run(other, swapped(narrow), room), run(native, narrow, room));
    }
    for (const auto& [native, other] : wide_twins) {
      EXPECT_EQ(run(other, swapped(wide), room), run(native, wide, room));
    }
  }
  EXPECT_EQ(run(rscpUtf32SwToUtf8Prn, swapped(std::vector{0x80000000}), 9),
            (Outcome<u8>{0, utf8("\xEF\xBF\xBD"), 1}));
}

TEST(UtfConverters, SwappedReadersAgreeWithTheirNativeTwins) {
  const auto text =
      utf8(std::string(99, 'a') +
           "\xC3\xA4\xE2\x82\xAC\xF0\x9F\x98\x80\xF4\x90\x80\x80\xE3\x41\x42\x80\xE3\x81");
  for (std::size_t room = 0; room < 120; room++) {
    for (const VEM_UC* with : {&kReplacement16, static_cast<const VEM_UC*>(nullptr)}) {
      EXPECT_EQ(swapped(run(rscpUtf8ToUtf16Sw, text, room, with, nullptr)),
                run(rscpUtf8ToUtf16, text, room, with, nullptr));
      EXPECT_EQ(swapped(run(rscpUtf8ToUcs2Sw, text, room, with, nullptr)),
                run(rscpUtf8ToUcs2, text, room, with, nullptr));
    }
    EXPECT_EQ(swapped(run(rscpUtf8ToUtf32Sw, text, room, &kReplacement32, nullptr)),
              run(rscpUtf8ToUtf32, text, room, &kReplacement32, nullptr));
    EXPECT_EQ(swapped(run(rscpUtf8ToUtf16SwRaw, text, room)), run(rscpUtf8ToUtf16Lax, text, room));
    EXPECT_EQ(swapped(run(rscpUtf8ToUtf32SwRaw, text, room)), run(rscpUtf8ToUtf32Lax, text, room));
    EXPECT_EQ(swapped(run(rscpUtf8ToUcs2SwRaw, text, room)), run(rscpUtf8ToUcs2Raw, text, room));
  }
}

TEST(UtfConverters, Ucs2KnowsNoPairs) {
  EXPECT_EQ(run(rscpUcs2ToUtf8, utf16(u"\xD83D\xDE00\xD83D"), 99),
            (Outcome<u8>{0, utf8("\xED\xA0\xBD\xED\xB8\x80\xED\xA0\xBD"), 3}));
  EXPECT_EQ(run(rscpUcs2ToUtf8Prn, utf16(u"\xA0\x85"), 99),
            (Outcome<u8>{2048, utf8("\xC2\xA0"), 1}));

  const auto text = utf8("a\xF0\x9F\x98\x80z");
  const Outcome<VEM_UC> replaced = {0, utf16(u"a\xFFFDz"), 6};
  u32 count = 0;
  EXPECT_EQ(run(rscpUtf8ToUcs2, text, 99, nullptr, &count),
            (Outcome<VEM_UC>{2048, utf16(u"a"), 1}));
  EXPECT_EQ(run(rscpUtf8ToUcs2, text, 99, &kReplacement16, &count), replaced);
  EXPECT_EQ(count, 1u);
  EXPECT_EQ(run(rscpUtf8ToUcs2Raw, text, 99), replaced);
}

}  // namespace utf_converters_test
