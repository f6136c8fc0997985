#include "call/parameter_reader.h"

#include "call/blob_values.h"
#include "call/call_hooks.h"
#include "call/test_partners.h"
#include "call/test_structures.h"
#include "platform/failing_allocations.h"
#include "tables/raised_error.h"
#include "zop/zop.h"

namespace parameter_reader_test {

using ParameterReader = ReaderTest;
using ParametersOf = AnyPartnerTest;
INSTANTIATE_TEST_SUITE_P(Partners, ParametersOf, kAllPartners, testing::PrintToStringParamName());

TEST_P(ParametersOf, ArriveInThisSidesForm) {
  for (const std::size_t piece_size : {std::size_t{16000}, std::size_t{3}}) {
    VEM_UC name[] = u"??????", cut[] = u"???", date[] = u"????????", secret[] = u"????????";
    i32 count = 0;
    i16 small = 0;
    double rate = 0;
    u8 bytes[4] = {9, 9, 9, 9};
    parameters.clear();
    want(u"NAME", ZOPTYPE_CHAR, name, 12);
    want(u"CUT", ZOPTYPE_CHAR, cut, 6);
    want(u"DATE", ZOPTYPE_DATE, date, 16);
    want(u"SECRET", ZOPTYPE_CHAR, secret, 16);
    want(u"COUNT", ZOPTYPE_INT, count);
    want(u"SMALL", ZOPTYPE_INT2, small);
    want(u"RATE", ZOPTYPE_FLOAT, rate);
    want(u"BYTES", ZOPTYPE_BYTE, bytes);
    const Partner& p = partner;
    ASSERT_EQ(
        receive(p.header() + p.parameter(u"NAME", p.text(u"Abcde")) +
                    p.parameter(u"OTHER", Bytes(70000, 1)) +
                    p.parameter(u"CUT", p.text(std::u16string(100, u'x'))) +
                    p.parameter(u"DATE", p.text(u"20240229")) +
                    p.parameter(u"SECRET", scrambled_by(p, p.text(u"open")), kIdScrambledValue) +
                    p.parameter(u"COUNT", p.number(258)) + p.parameter(u"SMALL", p.number(-2, 2)) +
                    p.parameter(u"RATE", p.real(-1.75)) + p.parameter(u"BYTES", {1, 2}),
                piece_size),
        RCV_OK);
    EXPECT_EQ(TextView(name), u"Abcde ");
    EXPECT_EQ(TextView(cut), u"xxx");
    EXPECT_EQ(TextView(date), u"20240229");
    EXPECT_EQ(TextView(secret), u"open    ");
    EXPECT_EQ(count, 258);
    EXPECT_EQ(small, -2);
    EXPECT_EQ(rate, -1.75);
    EXPECT_EQ(Bytes(bytes, bytes + 4), (Bytes{1, 2, 0, 0}));
  }
}

TEST_F(ParameterReader, FewerCharactersThanBytesLeaveNoOldText) {
  VEM_UC text[] = u"????";
  want(u"T", ZOPTYPE_CHAR, text, 8);
  ASSERT_EQ(receive(kUtf8.header() + kUtf8.parameter(u"T", {'a', 0xE2, 0x82, 0xAC})), RCV_OK);
  EXPECT_EQ(TextView(text), u"a€  ");
}

TEST_F(ParameterReader, CharactersStayAsTheyAreWhenThePartnerSaysSo) {
  VEM_UC text[] = u"???";
  want(u"T", ZOPTYPE_CHAR, text, 6);
  ASSERT_EQ(receive(kLatin.header() + container(kIdConvertFlag, {1}) +
                    kLatin.parameter(u"T", {0x34, 0x12, 0x56})),
            RCV_OK);
  EXPECT_EQ(TextView(text), u"\u1234V ");
  EXPECT_TRUE(connection().delta.off);
}

TEST_F(ParameterReader, WideTextsAreSwappedAndEnded) {
  VEM_UC padded[] = u"????", ended[] = u"????";
  want(u"P", ZOPTYPE_WIDE_2, padded, 8);
  want(u"E", ZOPTYPE_WSTRING, ended, 8);
  for (const Partner& p : {kBigUnicode, kBigLatin}) {
    connect();
    padded[0] = ended[0] = u'?';
    ASSERT_EQ(
        receive(p.header() + p.parameter(u"P", p.text(u"ab")) + p.parameter(u"E", p.text(u"c"))),
        RCV_OK);
    EXPECT_EQ(TextView(padded), u"ab  ");
    EXPECT_EQ(TextView(ended), u"c");
  }
}

TEST_F(ParameterReader, HexadecimalFloatsAreConverted) {
  double value = 0;
  want(u"F", ZOPTYPE_FLOAT, value);
  const Bytes header = container(kIdProtocolHeader, {1, 2, 2, 1, 1, 1, 0, 0});
  ASSERT_EQ(receive(header + kLatin.parameter(u"F", {0x41, 0x18, 0, 0, 0, 0, 0, 0})), RCV_OK);
  EXPECT_EQ(value, 1.5);
  EXPECT_EQ(receive(kLatin.parameter(u"F", {0x41, 0x01, 0, 0, 0, 0, 0, 0})), RCV_SYSTEM_FAILURE);
  EXPECT_TRUE(contains(error_file(), "CALL_FUNCTION_ILL_FLOAT_FORMAT"));
}

TEST_F(ParameterReader, WhatDoesNotFitEndsTheConnectionAndTouchesNothing) {
  u8 target[16] = {};
  want(u"INT", ZOPTYPE_INT, target, 4);
  want(u"DATE", ZOPTYPE_DATE, target);
  want(u"TEXT", ZOPTYPE_CHAR, target);
  want(u"XML", ZOPTYPE_XMLDATA, target, 8);
  want_table(u"TAB", ZOPTYPE_BYTE, 8);
  const Partner& p = kLatin;
  const struct {
    Bytes message;
    ReceiveResult result;
    const char* error;
  } cases[] = {
      {p.parameter(u"INT", {1, 2}), RCV_BAD_PARAMETER,
       "Read length: 2. Expected length: 4. Type: 8"},
      {p.parameter(u"DATE", p.text(u"2024")), RCV_BAD_PARAMETER, "Expected length: 16. Type: 1"},
      {p.parameter(u"TEXT", {1, 2, 3}, kIdScrambledValue), RCV_BAD_PARAMETER, "Read length: 3."},
      {p.parameter(u"XML", Bytes(8, 1)), RCV_SYSTEM_FAILURE, "CALL_FUNCTION_ILLEGAL_DATA_TYP"},
      {p.parameter(u"TAB", Bytes(8, 1)), RCV_SYSTEM_FAILURE,
       "expected: imp, exp, chg; received: 5"},
      {p.table(u"TEXT", 4, 1), RCV_SYSTEM_FAILURE, "expected: tab; received: 4"},
  };
  for (const auto& [message, result, error] : cases) {
    connect();
    EXPECT_EQ(receive(p.header() + message), result) << error;
    EXPECT_TRUE(contains(error_file(), error)) << error;
    EXPECT_TRUE(connection().state.closed);
    EXPECT_EQ(Bytes(target, target + 16), Bytes(16));
  }
}

struct Person {
  VEM_UC name[3];
  i32 age;
  VEM_UC number[2];
};

TEST_F(ParameterReader, FieldsThatDidNotComeGetTheirInitialContents) {
  const ZOP_TYPEHANDLE type =
      install({{u"NAME", ZOPTYPE_CHAR, 6}, {u"AGE", ZOPTYPE_INT, 4}, {u"NO", ZOPTYPE_NUM, 4}});
  Person person;
  want(u"P", type, person);
  for (const Partner& p : {kUnicode, kBigUnicode, kLatin, kBigLatin}) {
    std::memset(&person, 0x55, sizeof person);
    ASSERT_EQ(receive(p.header() + p.parameter(u"P", p.text(u"Ann_") + p.number(41)), 5), RCV_OK);
    EXPECT_EQ(TextView(person.name, 3), u"Ann");
    EXPECT_EQ(person.age, 41);
    EXPECT_EQ(TextView(person.number, 2), u"00");
  }
}

TEST_F(ParameterReader, APartnerMayDescribeAStructure) {
  Person person = {};
  want(u"P", ZOPTYPE_STRUCTURE, person, offsetof(Person, number));
  const Partner& p = kBigLatin;
  const Bytes fields = varints({2, ZOPTYPE_CHAR, 3, ZOPTYPE_INT, 4});
  const Bytes value = p.parameter(u"P", p.text(u"Ann_") + p.number(41));
  ASSERT_EQ(receive(p.header() + container(kIdStructureDescription, fields) + value), RCV_OK);
  EXPECT_EQ(TextView(person.name, 3), u"Ann");
  EXPECT_EQ(person.age, 41);
  EXPECT_EQ(receive(container(kIdStructureDescription, varints({2, ZOPTYPE_CHAR})) + value),
            RCV_SYSTEM_FAILURE);
}

TEST_F(ParameterReader, ValuesOfAnyLengthGetTheirMemory) {
  char *empty = nullptr, *string = nullptr;
  ZOP_XSTRING bytes = {};
  ZOP_BLOB text = {9, ZOPTYPE_CHAR};
  want(u"E", ZOPTYPE_STRING, empty);
  want(u"S", ZOPTYPE_STRING, string);
  want(u"X", ZOPTYPE_XSTRING, bytes);
  want(u"B", ZOPTYPE_BLOB, text);
  Bytes many(200'000);
  std::ranges::generate(many, [n = 0]() mutable { return u8(++n % 251); });
  const Partner& p = kLatin;
  ASSERT_EQ(receive(p.header() + p.parameter(u"E", {}) + p.parameter(u"X", many) +
                    p.parameter(u"S", scrambled_by(p, bytes_of("abc")), kIdScrambledValue) +
                    p.parameter(u"B", p.text(u"Grüße"))),
            RCV_OK);
  EXPECT_STREQ(empty, "");
  EXPECT_STREQ(string, "abc");
  EXPECT_EQ(Bytes(bytes.data, bytes.data + bytes.length), many);
  EXPECT_EQ(Bytes(text.data, text.data + text.length), bytes_of(u"Grüße"));

  ASSERT_EQ(receive(p.parameter(u"X", {}) + p.parameter(u"B", {})), RCV_OK);
  EXPECT_TRUE(!bytes.data && bytes.length == 0 && !text.data && text.length == 0);
  ZopFreeStringU(empty);
  ZopFreeStringU(string);
}

TEST_F(ParameterReader, AStringFromBeforeACallBackIsFreed) {
  char* string = nullptr;
  want(u"S", ZOPTYPE_STRING, string);
  const auto value = [](const char* text) { return kLatin.parameter(u"S", bytes_of(text)); };
  ASSERT_EQ(receive_unended(kLatin.header() + value("early") + container(kIdCall)), RCV_CALL);
  EXPECT_EQ(string, nullptr);
  ASSERT_EQ(receive(value("late")), RCV_OK);
  EXPECT_STREQ(string, "late");
  ZopFreeStringU(string);
}

TEST_F(ParameterReader, ALengthIsOnlyAClaim) {
  char* string = nullptr;
  static ZOP_XSTRING bytes;
  want(u"S", ZOPTYPE_STRING, string);
  want(u"X", ZOPTYPE_XSTRING, bytes);
  for (const VEM_UC* name : {u"S", u"X"}) {
    for (const auto& [length, result] : {std::pair{0x7FFFFFFFu, RCV_CLOSED},
                                         {0x80000000u, RCV_NO_MEMORY},
                                         {0xFFFFFFFFu, RCV_NO_MEMORY}}) {
      connect();
      transport->during["read"] = [] { EXPECT_LT(bytes.length, 100'000u); };
      const Bytes message = container(kIdParameterName, bytes_of(name)) + claim(kIdValue, length);
      EXPECT_EQ(receive_unended(message), result);
      EXPECT_TRUE(!string && !bytes.data && bytes.length == 0);
    }
  }
}

TEST_F(ParameterReader, ABlobOfAnotherKindIsTheProgramsMistake) {
  ZOP_BLOB blob = {9, ZOPTYPE_INT};
  want(u"B", ZOPTYPE_BLOB, blob);
  EXPECT_EQ(error_of([&] { receive(kUnicode.parameter(u"B", {1})); }).id,
            u"CALL_FUNCTION_BLOB_TYPE");
  ASSERT_EQ(ZopResizeBlobU(&blob, 5), ZOP_OK);
  {
    const FailingAllocation failing(1);
    EXPECT_EQ(ZopResizeBlobU(&blob, 500), ZOP_FAILURE);
  }
  EXPECT_EQ(blob.length, 5u);
  EXPECT_EQ(ZopResizeBlobU(&blob, 0), ZOP_OK);
  EXPECT_EQ(blob.data, nullptr);
  EXPECT_EQ(error_of([&] { resizeBlob(&blob, 3); }).id, u"CALL_FUNCTION_BLOB_TYPE");
  blob.subkind = ZOPTYPE_BYTE;
  resizeBlob(&blob, 3);
  EXPECT_EQ(blob.length, 3u);
  const auto without_memory = [&] {
    const FailingAllocation failing(1);
    resizeBlob(&blob, 500);
  };
  EXPECT_EQ(error_of(without_memory).id, u"CALL_FUNCTION_BLOB_NO_MEMORY");
  resizeBlob(&blob, 0);
  blob.kind = 1;
  EXPECT_EQ(error_of([&] { ZopResizeBlobU(&blob, 1); }).id, u"CALL_FUNCTION_BLOB_CLASS");
}

TEST_F(ParameterReader, TellsTheCallbacksOfObjectsNamesAndTypes) {
  static std::vector<std::u16string> named;
  static std::vector<std::array<u32, 5>> asked;
  static int object;
  zop_call_hooks.find_object = [](ZOP_HANDLE, const Uuid& id, u32, void** found, u32* type) {
    *found = &object;
    *type = ZOPTYPE_STUB;
    return id[15] == 7 ? 0u : 2u;
  };
  zop_call_hooks.store_object = [](u32, void* target, u32, void* found) {
    *static_cast<void**>(target) = found;
    return 0u;
  };
  const ZopNamedCallback on_name = [](ZopRecvDesc* d) {
    EXPECT_EQ(d->object_id, &object);
    named.emplace_back(d->name_kind == kNamedObject ? u"object" : d->name2);
  };
  const ZopFindCallback ask = [](ZopRecvDesc* d, ZopValueInfo*, u32 kind) {
    const ZopTypeDescription& type = d->parameter_description;
    asked.push_back({kind, d->name_kind, d->param_id, type.desc_kind, type.decimals});
    return 1u;
  };
  const Partner& p = kBigUnicode;
  transport->serve(p.header() + container(kIdObject, Bytes(16, 7)) +
                   container(kIdGetPropertyName, p.text(u"Size")) + container(kIdReceiveMark) +
                   container(kIdDecimalType, Bytes{0, 2} + numbers({8, 3})) +
                   container(kIdParameterKind, p.number(4)) +
                   container(kIdParameterIndex, p.number(6)) + container(kIdValue, Bytes(8)) +
                   container(kIdRequestedParameter, p.text(u"OUT")) + container(kIdEnd));
  ZopReceiveState state = {.phase = kPhaseParameters};
  ASSERT_EQ(ZopExtendedReceive(handle, on_name, ask, nullptr, nullptr, nullptr, &state), RCV_OK);
  EXPECT_EQ(named, (std::vector<std::u16string>{u"object", u"Size"}));
  EXPECT_EQ(asked, (decltype(asked){{4, kNamedByIndex, 6, kDescribedWithDecimals, 3},
                                    {2, kNamedByText, 6, kNotDescribed, 3}}));
  EXPECT_TRUE(state.mark_seen && !state.parameters_begun);
}

}  // namespace parameter_reader_test
