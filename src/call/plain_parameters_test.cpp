#include "call/test_conversation.h"
#include "platform/failing_allocations.h"

namespace plain_parameters_test {

// The buffer's size moves the places where a run must stop.
class PlainParameters : public ConversationTest, public testing::WithParamInterface<u32> {
 protected:
  PlainParameters() : ConversationTest(GetParam()) {}
};
INSTANTIATE_TEST_SUITE_P(, PlainParameters, testing::Values(31, 47, 64, 100, 16000));

TEST_P(PlainParameters, GoOnBehindThoseThatNeedMore) {
  struct {
    i32 first = 0, middle = 0, last = 0;
    VEM_UC longer[4] = {}, shorter[2] = {}, guard = u'!';
    char* string = nullptr;
  } got;
  functions[u"Z_MIXED"] = [&](ZOP_HANDLE server) {
    const ZOP_PARAMETER wanted[] = {ZOP_PARAM(u"LAST", ZOPTYPE_INT, got.last),
                                    ZOP_PARAM(u"FIRST", ZOPTYPE_INT, got.first),
                                    ZOP_PARAM(u"LONGER", ZOPTYPE_CHAR, got.longer),
                                    ZOP_PARAM(u"SHORTER", ZOPTYPE_CHAR, got.shorter),
                                    ZOP_PARAM(u"MIDDLE", ZOPTYPE_INT, got.middle),
                                    ZOP_PARAM(u"STRING", ZOPTYPE_STRING, got.string),
                                    ZOP_PARAM_END};
    if (const ZOP_RC rc = ZopGetDataU(server, wanted, nullptr)) return rc;
    return ZopSendDataU(server, nullptr, nullptr);
  };
  connect();

  i32 first = 1, unwanted = 2, middle = 3, last = 4;
  VEM_UC text[3] = {u'a', u'b', u'c'};
  char letters[] = "7 bytes";  // with its terminator as long as the pointer that stands for it
  char* string = letters;
  const ZOP_PARAMETER sent[] = {
      ZOP_PARAM(u"FIRST", ZOPTYPE_INT, first),   ZOP_PARAM(u"UNWANTED", ZOPTYPE_INT, unwanted),
      ZOP_PARAM(u"LONGER", ZOPTYPE_CHAR, text),  ZOP_PARAM(u"MIDDLE", ZOPTYPE_INT, middle),
      ZOP_PARAM(u"SHORTER", ZOPTYPE_CHAR, text), ZOP_PARAM(u"STRING", ZOPTYPE_STRING, string),
      ZOP_PARAM(u"LAST", ZOPTYPE_INT, last),     ZOP_PARAM_END};
  ASSERT_EQ(call(u"Z_MIXED", sent), ZOP_OK);
  EXPECT_EQ(std::tuple(got.first, got.middle, got.last), std::tuple(1, 3, 4));
  EXPECT_EQ(text_of(got.longer), u"abc ");
  EXPECT_EQ(text_of(got.shorter), u"ab");
  EXPECT_EQ(got.guard, u'!');
  EXPECT_STREQ(got.string, "7 bytes");
  ZopFreeStringU(got.string);
}

// Enough for an index of their names, with and without memory for it.
TEST_P(PlainParameters, ManyGoToTheFirstPlaceOfTheirName) {
  constexpr std::size_t kMany = 300;
  std::vector<std::u16string> names;
  std::vector<i32> sent(kMany), got(kMany), second(kMany);
  std::vector<ZOP_PARAMETER> sending, receiving, changing;
  const auto add = [&](auto& entries, std::size_t n, i32& value) {
    entries.push_back(
        {names[n].c_str(), static_cast<u32>(names[n].size()), ZOPTYPE_INT, 4, &value});
  };
  for (std::size_t n = 0; n < kMany; ++n) {
    const std::string digits = std::to_string(n);
    names.emplace_back(digits.begin(), digits.end());
    sent[n] = static_cast<i32>(n + 1);
  }
  for (std::size_t n = 0; n < kMany; ++n) {
    add(sending, kMany - 1 - n, sent[kMany - 1 - n]);
    add(receiving, n, got[n]);
    add(n < kMany / 2 ? receiving : changing, n, second[n]);  // listed twice
  }
  for (auto* entries : {&sending, &receiving, &changing}) entries->push_back(ZOP_PARAM_END);
  functions[u"Z_MANY"] = [&](ZOP_HANDLE server) {
    if (const ZOP_RC rc = ZopGetDataU(server, nullptr, nullptr)) return rc;
    return ZopSendDataU(server, sending.data(), nullptr);
  };
  connect();

  for (const bool has_memory : {true, false}) {
    std::ranges::fill(got, 0);
    ASSERT_EQ(ZopCallU(client, u"Z_MANY", nullptr, nullptr), ZOP_OK);
    const FailingAllocation failing(has_memory ? 1'000'000 : 1, FailingAllocation::kAndAllLater);
    ASSERT_EQ(ZopReceiveExU(client, receiving.data(), changing.data(), nullptr, nullptr), ZOP_OK);
    EXPECT_EQ(failing.happened(), !has_memory);
    EXPECT_EQ(got, sent);
    EXPECT_EQ(std::ranges::count(second, 0), kMany);
  }
}

}  // namespace plain_parameters_test
