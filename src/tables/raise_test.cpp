#include "tables/raise.h"

#include <gtest/gtest.h>

#include "tables/raised_error.h"

namespace raise_test {

void some_operation() {
  ox_zenukPar(2, u"%04X", 255);
  OX_RAISE(u"SOMETHING_WRONG", -1, u"", ~u64{0}, u"text");
}

TEST(Raise, ReportsFunctionAndParameters) {
  const RaisedError error = error_of(some_operation);
  EXPECT_EQ(error.function, u"some_operation");
  EXPECT_EQ(error.id, u"SOMETHING_WRONG");
  EXPECT_EQ(error.parameters,
            (std::vector<std::u16string>{u"-1", u"00FF", u"18446744073709551615", u"text"}));
}

TEST(Raise, ReportsItsPlace) {
  ox_zenukSetHandler([](const VEM_UC*, const VEM_UC*, u32 line, const VEM_UC* source_id,
                        const VEM_UC* const*, u32) {
    EXPECT_EQ(std::u16string(source_id), u"$Id: src/tables/raise_test.cpp#1 $");
    EXPECT_EQ(line, __LINE__ + 3u);
    throw 0;
  });
  EXPECT_THROW(OX_RAISE_AS(u"another", u"SOMETHING_WRONG"), int);
}

}  // namespace raise_test
