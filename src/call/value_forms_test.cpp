#include "call/call_message_writer.h"
#include "call/test_partners.h"
#include "call/test_structures.h"

// Values of every type from and to every form of partner, in every length.
namespace value_forms_test {

struct Value {
  u32 type;
  Bytes bytes;
};

class FormsOf : public AnyPartnerTest {
 protected:
  void SetUp() override {
    const ZOP_TYPEHANDLE inner = install_unicode(
        {{u"C", ZOPTYPE_CHAR, 0, 2, 0, 4, 0, 8, 0}, {u"I", ZOPTYPE_INT, 0, 4, 4, 4, 4, 4, 8}});
    structure = install_unicode({{u"S", inner, 0, 8, 0, 8, 0, 12, 0},
                                 {u"N", ZOPTYPE_NUM, 0, 3, 8, 6, 8, 12, 12},
                                 {u"P", ZOPTYPE_BCD, 0, 2, 11, 2, 14, 2, 24}});
  }

  // What this side sends to the partner.
  Bytes sent(const ZOP_PARAMETER* values, const ZOP_TABLE* with_tables) {
    connect();
    PartnerFormat& format = connection().format;
    format.char_size = format.first_char_size = static_cast<u8>(partner.char_size);
    std::ranges::copy(partner.code_page, format.code_page.begin());
    connection().state.message_started = connection().delta.off = true;
    ZopCallCtx call = {&kNoCallOps, kDirectionCall, handle, kCallOrdinary, 0, kDetailPlain, 0};
    EXPECT_EQ(zop_send_param_list(&call, values, nullptr, with_tables), ZOPIO_OK);
    ox_zopflush(handle);
    return transport->written();
  }

  ZOP_TYPEHANDLE structure = 0;
};
using FormsAndBack = FormsOf;
INSTANTIATE_TEST_SUITE_P(Partners, FormsOf, kAllPartners, testing::PrintToStringParamName());
// Numbers travel as they are, so these can send back what they got.
INSTANTIATE_TEST_SUITE_P(Partners, FormsAndBack, testing::Values(kUnicode, kLatin, kUtf8, kWide),
                         testing::PrintToStringParamName());

TEST_P(FormsAndBack, EveryTypeReturnsAsItWas) {
  const Value cases[] = {
      {ZOPTYPE_CHAR, bytes_of(u"äö   ")},
      {ZOPTYPE_NUM, bytes_of(u"0042")},
      {ZOPTYPE_DATE, bytes_of(u"20240229")},
      {ZOPTYPE_TIME, bytes_of(u"235959")},
      {ZOPTYPE_WIDE_2, bytes_of(u"äöü  ")},
      {ZOPTYPE_WSTRING, bytes_of(u"äöü") + Bytes(2)},
      {ZOPTYPE_BCD, {0x12, 0x3C}},
      {ZOPTYPE_BYTE, {1, 0, 2}},
      {ZOPTYPE_INT, {1, 2, 3, 4}},
      {ZOPTYPE_INT2, {1, 2}},
      {ZOPTYPE_INT1, {1}},
      {ZOPTYPE_FLOAT, kUnicode.real(-1.75)},
      {structure, bytes_of(u"ab") + Bytes{1, 2, 3, 4} + bytes_of(u"123") + Bytes{0x12, 0x3C}},
  };
  for (const auto& [type, value] : cases) {
    const auto size = static_cast<u32>(value.size());
    Bytes content = value, arrived(size, 0xEE);
    const OwnedTable table(ItCreateU(u"T", size, 0, 0));
    for (int line = 0; line < 3; ++line) std::ranges::copy(value, (u8*)ItAppLineU(table.get()));
    const ZOP_PARAMETER values[] = {{u"V", 1, type, size, content.data()}, {}};
    const ZOP_TABLE lines[] = {{u"T", 1, type, size, table.get()}, {}};
    const Bytes message = sent(values, lines);

    parameters = {{u"V", 1, type, size, arrived.data()}};
    ZOP_TABLE& back = want_table(u"T", type, size);
    ASSERT_EQ(receive(partner.header() + message), RCV_OK) << type;
    EXPECT_EQ(arrived, value) << type;
    EXPECT_EQ(lines_of(back.ithandle), std::vector<Bytes>(3, value)) << type;
    ItDeleteU(back.ithandle);
    tables.clear();
  }
}

TEST_P(FormsOf, OnlyTextsAndBytesChangeTheirLength) {
  const struct {
    u32 type;
    TextView sent, arrived;  // the second is empty when the value is refused
  } cases[] = {
      {ZOPTYPE_CHAR, u"ab", u"ab  "},      {ZOPTYPE_CHAR, u"abcdef", u"abcd"},
      {ZOPTYPE_WIDE_2, u"ab", u"ab  "},    {ZOPTYPE_WIDE_2, u"abcdef", u"abcd"},
      {ZOPTYPE_WSTRING, u"abcd", u"abcd"}, {ZOPTYPE_NUM, u"1234", u"1234"},
      {ZOPTYPE_NUM, u"12", u""},           {ZOPTYPE_NUM, u"123456", u""},
      {ZOPTYPE_NUM, u"12345678", u""},     {ZOPTYPE_DATE, u"20240", u""},
      {ZOPTYPE_TIME, u"235", u""},
  };
  for (const auto& [type, text, expected] : cases) {
    connect();
    VEM_UC target[] = u"????";
    parameters = {{u"V", 1, type, 8, target}};
    const Bytes message = partner.header() + partner.parameter(u"V", partner.text(text));
    EXPECT_EQ(receive(message), expected.empty() ? RCV_BAD_PARAMETER : RCV_OK) << type;
    EXPECT_EQ(TextView(target, 4), expected.empty() ? u"????" : expected) << type;
  }

  Bytes target(16);
  for (const u32 rest : {1, 3}) {  // bytes of the INT behind the text
    connect();
    parameters = {{u"V", 1, structure, 16, target.data()}};
    const Bytes value = partner.text(u"ab") + Bytes(partner.char_size == 1 ? 2 : 0) + Bytes(rest);
    EXPECT_EQ(receive(partner.header() + partner.parameter(u"V", value)), RCV_BAD_PARAMETER);
  }
}

}  // namespace value_forms_test
