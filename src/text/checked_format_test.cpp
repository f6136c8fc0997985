#include "text/checked_format.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "text/formatted_text.h"

namespace checked_format_test {

template <std::size_t N>
struct Literal {
  VEM_UC text[N];
  constexpr Literal(const VEM_UC (&units)[N]) { std::copy_n(units, N, text); }
};

// Whether a call with this literal would compile.
template <Literal format, class Checked>
constexpr bool kAccepts = requires {
  typename std::bool_constant<(Checked(format.text), true)>;
};

enum class Colour : u8 { kRed };
using Text = const VEM_UC*;

static_assert(kAccepts<u"100%%", Format<>>);
static_assert(kAccepts<u"%d %lu %hx %c %d", Format<u32, i32, u16, VEM_UC, Colour>>);
static_assert(kAccepts<u"%I64d %zu %-8.2f", Format<u64, std::size_t, float>>);
static_assert(kAccepts<u"%*.*s %S %s", Format<int, int, Text, const char*, std::nullptr_t>>);
static_assert(kAccepts<u"%p %p", Format<Colour*, Text>>);
static_assert(!kAccepts<u"%d", Format<>>);
static_assert(!kAccepts<u"%d", Format<int, int>>);
static_assert(!kAccepts<u"%ld", Format<i64>>);
static_assert(!kAccepts<u"%I64d", Format<i32>>);
static_assert(!kAccepts<u"%.*s", Format<std::size_t, Text>>);
static_assert(!kAccepts<u"%s", Format<const char*>>);
static_assert(!kAccepts<u"%s", Format<std::u16string>>);
static_assert(!kAccepts<u"%f", Format<int>>);
static_assert(!kAccepts<u"%n", Format<int*>>);
static_assert(!kAccepts<u"100%", Format<>>);

static_assert(kAccepts<u"%hd %*d %lf %9[^]%d]%n", ScanFormat<i16*, double*, VEM_UC*, int*>>);
static_assert(!kAccepts<u"%d", ScanFormat<int>>);
static_assert(!kAccepts<u"%d", ScanFormat<i16*>>);
static_assert(!kAccepts<u"%f", ScanFormat<double*>>);
static_assert(!kAccepts<u"%s", ScanFormat<Text>>);
static_assert(!kAccepts<u"%[a", ScanFormat<VEM_UC*>>);

static_assert(kAccepts<u"%s", LeadingFormat<Text, int>>);
static_assert(kAccepts<u"%d", TrailingFormat<Text, int>>);
static_assert(!kAccepts<u"%d", LeadingFormat<Text, int>>);
static_assert(!kAccepts<u"%s", TrailingFormat<Text, int>>);
static_assert(!kAccepts<u"%d %d", TrailingFormat<int>>);

TEST(CheckedFormat, formats_known_only_at_run_time_pass_as_they_are) {
  VEM_UC buffer[16];
  VEM_UC writable[] = u"%d";
  const VEM_UC* pointer = writable;
  writable[1] = u'x';
  sprintfU16(buffer, writable, 255);
  EXPECT_EQ(std::u16string(buffer), u"ff");
  sprintfU16(buffer, pointer, 254, u"one too many");
  EXPECT_EQ(std::u16string(buffer), u"fe");
}

}  // namespace checked_format_test
