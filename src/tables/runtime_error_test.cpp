#include "tables/runtime_error.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>

#include "base/threads.h"
#include "tables/raised_error.h"

namespace runtime_error_test {

using testing::ElementsAre;

constexpr VEM_UC kSourceId[] = u"$Id: src/tables/runtime_error_test.cpp#1 $";

RaisedError raise() {
  return error_of([] { ox_zenuk(u"here", u"SOMETHING_WRONG", __LINE__, kSourceId); });
}

TEST(RuntimeError, HandsItsParametersToTheHandler) {
  ox_zenukPar(0, u"no such parameter");
  ox_zenukPar(10, u"no such parameter");
  ox_zenukPar(1, u"%s has %d", u"IT_7", 12);
  ox_zenukPar(1, u"%s", u"");  // changes nothing
  ox_zenukPar(3, u"%250d", 5);
  const RaisedError error = raise();
  EXPECT_EQ(error.function, u"here");
  EXPECT_EQ(error.id, u"SOMETHING_WRONG");
  EXPECT_THAT(error.parameters, ElementsAre(u"IT_7 has 12", u"", std::u16string(200, u' ')));

  EXPECT_THAT(raise().parameters, ElementsAre()) << "left over from the raise before";
}

TEST(RuntimeError, StartsAnewWhenItsKeyHasBeenDeleted) {
  ox_zenukPar(1, u"before");
  OxErrorParameters* const old = ox_zenukGetPar();
  ox_zenukKeyDelete();
  ox_zenukPar(2, u"after");
  ASSERT_NE(ox_zenukGetPar(), old);
  EXPECT_THAT(raise().parameters, ElementsAre(u"", u"after"));
  ox_zenukParFree(old);
}

TEST(RuntimeError, AlwaysNamesNineParameters) {
  static u32 parameters = 0;
  ox_zenukSetHandler(
      [](const VEM_UC*, const VEM_UC*, u32, const VEM_UC*, const VEM_UC* const*, u32 count) {
        parameters = count;
        throw 0;
      });
  EXPECT_THROW(ox_assert(u"here", __LINE__, kSourceId), int);
  EXPECT_EQ(parameters, 9u);
}

TEST(RuntimeError, EndsTheThreadAloneWhenNoHandlerDoesMore) {
  const OxErrorHandler returning = [](const VEM_UC*, const VEM_UC*, u32, const VEM_UC*,
                                      const VEM_UC* const*, u32) {};
  for (const OxErrorHandler handler : {OxErrorHandler{nullptr}, returning}) {
    ox_zenukSetHandler(handler);
    ThrId thread;
    const auto raising = [](void* survived) -> u32 {
      ox_zenukPar(1, u"%d", 1);
      ox_zenuk(u"here", u"SOMETHING_WRONG", __LINE__, kSourceId);
      *static_cast<bool*>(survived) = true;
    };
    bool survived = false;
    ASSERT_EQ(ThrCreateDefault(raising, &survived, &thread), THR_ERR_OK);
    u32 code = 0;
    ASSERT_EQ(ThrJoin(thread, &code), THR_ERR_OK);
    EXPECT_EQ(static_cast<i32>(code), -1);
    EXPECT_FALSE(survived);
    EXPECT_EQ(ox_zenukSetHandler(nullptr), handler);
  }
}

}  // namespace runtime_error_test
