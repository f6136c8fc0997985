#include "call/test_conversation.h"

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

}  // namespace plain_parameters_test
