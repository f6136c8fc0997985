#include "call/call_message_writer.h"

#include "call/call_hooks.h"
#include "call/parameter_writer.h"
#include "call/test_structures.h"
#include "call/test_written_messages.h"
#include "core/connection_memory.h"
#include "tables/raised_error.h"

namespace call_message_writer_test {

const std::string kTable =
    "03 02 00 08 00 00 00 04 00 00 00 02 03 02 "
    "03 04 00 02 07 00 03 04 "
    "03 04 00 04 04 03 02 01 03 04 "
    "FF FF 00 00 FF FF";
const std::string kTableName = "03 01 00 06 54 00 41 00 42 00 03 01 ";

class CallMessageWriter : public WriterTest {
 protected:
  IoCode call(const ZOP_PARAMETER* parameters = nullptr, const ZOP_TABLE* list = nullptr,
              u32 flags = 0) const {
    ZopCallCtx call;
    IoCode code =
        ZopCallNew(&call, &kNoCallOps, handle, kCallOrdinary, kDetailPlain, flags, u"Z_ADD", 5);
    if (code == ZOPIO_OK) code = zop_send_param_list(&call, parameters, nullptr, list);
    return code == ZOPIO_OK ? ZopCallEnd(&call) : code;
  }
  IoCode reply(const ZOP_PARAMETER* parameters = nullptr, const ZOP_TABLE* list = nullptr,
               CallKind kind = kCallOrdinary) const {
    ZopCallCtx back;
    IoCode code = ZopBackNew(&back, &kNoCallOps, handle, kind, kDetailPlain);
    if (code == ZOPIO_OK) code = zop_send_param_list(&back, nullptr, parameters, list);
    return code == ZOPIO_OK ? ZopBackEnd(&back) : code;
  }
  IoCode put(u32 type, const void* value, u32 length) const {
    const ZOP_PARAMETER parameters[] = {{u"P", 1, type, length, const_cast<void*>(value)}, {}};
    ZopCallCtx call = context();
    return zop_send_param_list(&call, parameters, nullptr, nullptr);
  }
  Bytes value_of(u32 type, const void* value, u32 length) {
    EXPECT_EQ(put(type, value, length), ZOPIO_OK);
    const Containers containers = sent();
    EXPECT_EQ(ids_of(containers), (Ids{kIdParameterName, kIdValue}));
    return containers.at(1).data;
  }

  ZOP_TABLE tables[2] = {{u"TAB", 3, ZOPTYPE_INT, 4, table_with(4, {{7, 0, 0, 0}, {4, 3, 2, 1}})},
                         {}};
};

TEST_F(CallMessageWriter, ACallByteForByte) {
  connection().delta.off = true;
  VEM_UC name[] = u"AB   ";
  i32 count = 258;
  const ZOP_PARAMETER parameters[] = {
      {u"NAME", 4, ZOPTYPE_CHAR, 10, name}, {u"CNT", 3, ZOPTYPE_INT, 4, &count}, {}};
  ASSERT_EQ(call(parameters, tables), ZOPIO_OK);
  EXPECT_EQ(transport.written(), from_hex("05 02 00 00 05 02 "
                                          "00 0B 00 06 36 00 34 00 30 00 00 0B "
                                          "01 02 00 0A 5A 00 5F 00 41 00 44 00 44 00 01 02 "
                                          "03 37 00 00 03 37 "
                                          "02 01 00 08 4E 00 41 00 4D 00 45 00 02 01 "
                                          "02 03 00 0A 41 00 42 00 20 00 20 00 20 00 02 03 "
                                          "02 01 00 06 43 00 4E 00 54 00 02 01 "
                                          "02 03 00 04 02 01 00 00 02 03 " +
                                          kTableName + kTable));
}

TEST_F(CallMessageWriter, AReplyByteForByte) {
  connection().delta.off = true;
  i32 sum = -2;
  const ZOP_PARAMETER parameters[] = {{u"SUM", 3, ZOPTYPE_INT, 4, &sum}, {}};
  ASSERT_EQ(reply(parameters, tables), ZOPIO_OK);
  EXPECT_EQ(transport.written(), from_hex("05 00 00 00 05 00 "
                                          "02 01 00 06 53 00 55 00 4D 00 02 01 "
                                          "02 03 00 04 FE FF FF FF 02 03 " +
                                          kTableName + kTable));
}

TEST_F(CallMessageWriter, WithDeltasATableComesWithItsId) {
  ASSERT_EQ(call(nullptr, tables), ZOPIO_OK);
  EXPECT_EQ(transport.written(), from_hex("05 02 00 00 05 02 "
                                          "00 0B 00 06 36 00 34 00 30 00 00 0B "
                                          "01 02 00 0A 5A 00 5F 00 41 00 44 00 44 00 01 02 " +
                                          kTableName + "03 30 00 04 00 00 00 01 03 30 " + kTable));
}

TEST_F(CallMessageWriter, AReplyOffersNoCopyOfATableThatItDeletes) {
  tables[0].newitab = 3;
  ASSERT_EQ(reply(nullptr, tables), ZOPIO_OK);
  EXPECT_EQ(transport.written(), from_hex("05 00 00 00 05 00 " + kTableName + kTable));
}

TEST_F(CallMessageWriter, OptionalContainersKeepTheirOrderAndSomeGoOnlyOnce) {
  ZopCntl& c = connection();
  c.type = kTypeAsynchronous;
  c.has_uuid = true;
  c.state.accepted = true;  // a client begins each call without an earlier read
  c.statistics.end_read = 1;
  c.idle_timeout_s = 300;
  c.client_id = {.own = {static_cast<u8*>(zop_resize(nullptr, 2)), 2},
                 .to_send = true,
                 .due_at_the_end = true};
  ASSERT_EQ(call(), ZOPIO_OK);
  const Containers first = sent();
  EXPECT_EQ(ids_of(first),
            (Ids{0x0502, 0x000B, 0x0102, 0x0337, 0x050F, 0x0514, 0x0667, 0x0131, 0x0518, 0xFFFF}));
  EXPECT_EQ(first.at(8).data, numbers({300}));

  zop_settings.no_uuid_check = 2;
  c.statistics.end_read = 0;
  ASSERT_EQ(call(), ZOPIO_OK);
  EXPECT_EQ(ids_of(sent()), (Ids{0x0502, 0x000B, 0x0102, 0x0337, 0x050F, 0xFFFF}));
}

TEST_F(CallMessageWriter, AnXmlCallHasNoNameAndEndsDeltas) {
  ASSERT_EQ(call(nullptr, tables, kCallXml), ZOPIO_OK);
  const Containers containers = sent();
  EXPECT_EQ(ids_of(containers),
            (Ids{0x0502, 0x3CFF, 0x0337, 0x0301, 0x0302, 0x0304, 0x0304, 0xFFFF}));
  EXPECT_EQ(containers.at(1).data, Bytes{1});
}

TEST_F(CallMessageWriter, ATicketIsIssuedOnceAndNeverTraced) {
  auto* text = static_cast<VEM_UC*>(zop_resize(nullptr, 14));
  std::copy_n(u"SECRET", 6, text);
  connection().logon.ticket = {text, 6};
  connection().logon.wants_ticket = connection().traced = true;
  ASSERT_EQ(reply(), ZOPIO_OK);
  EXPECT_EQ(sent(), (Containers{{kIdReply}, {kIdIssuedTicket, bytes_of(u"SECRET")}, {kIdEnd}}));
  ASSERT_EQ(reply(), ZOPIO_OK);
  EXPECT_EQ(ids_of(sent()), (Ids{kIdReply, kIdEnd}));
  EXPECT_NE(trace_file().find("ticket (6 characters)"), std::string::npos);
  EXPECT_EQ(trace_file().find("SECRET"), std::string::npos);

  connection().role = kRoleServer;  // whose caller has signed on with it
  ASSERT_TRUE(zop_assign(connection().logon.ticket, u"SECRET"));
  ASSERT_EQ(reply(), ZOPIO_OK);
  EXPECT_EQ(ids_of(sent()), (Ids{kIdReply, kIdEnd}));
}

TEST_F(CallMessageWriter, AQueuedObjectCallWaitsForTheNextAndIsNotAnswered) {
  const u8 object[] = {1, 2};
  u8 packed[] = {0x1C};
  const ZopSentParameter by_name = {.name_buffer = u"A",
                                    .index1 = 3,
                                    .direction = 1,
                                    .type = ZOPTYPE_BCD,
                                    .decimals = 2,
                                    .length = 1,
                                    .address = packed};
  const ZopSentParameter by_index = {.index2 = 5,
                                     .direction = 3,
                                     .type = ZOPTYPE_ITAB,
                                     .type_handle = ZOPTYPE_INT,
                                     .address = table_with(4)};
  use_narrow_partner();
  ZopCallCtx queued;
  ASSERT_EQ(ZopCallNew(&queued, &kNoCallOps, handle, kCallQueued, kDetailTyped,
                       kCallSetProperty | kCallWithoutAnswer, nullptr, 0, u"GO\0X", 8, 9,
                       ZOPTYPE_WIRE_OBJECT, object, 2),
            ZOPIO_OK);
  ASSERT_EQ(zop_send_params(&queued, &by_name), ZOPIO_OK);
  ASSERT_EQ(zop_send_params(&queued, &by_index), ZOPIO_OK);
  ASSERT_EQ(ZopCallEnd(&queued), ZOPIO_OK);
  ASSERT_EQ(reply(nullptr, tables, kCallQueued), ZOPIO_OK);
  EXPECT_TRUE(transport.pieces.empty());

  ASSERT_EQ(reply(), ZOPIO_OK);
  EXPECT_EQ(sent(), (Containers{{0x0502},
                                {0x0507},
                                {0x000B, bytes_of("640")},
                                {0x0102, bytes_of("SYSTEM_INVOKE")},
                                {0x0341, Bytes{1, 2} + Bytes(14)},
                                {0x0193, {9, 0, 0, 0}},
                                {0x0194, {12, 0, 0, 0}},
                                {0x0192, bytes_of(u"GO")},
                                {0x0211, Bytes{0, 2} + numbers({1, 2})},
                                {0x0200, {1, 0, 0, 0}},
                                {0x0193, {3, 0, 0, 0}},
                                {0x020F, bytes_of(u"A")},
                                {0x0203, {0x1C}},
                                {0x0212, Bytes{0, 5} + Bytes(20)},
                                {0x0200, {3, 0, 0, 0}},
                                {0x030E, {5, 0, 0, 0}},
                                {0x0302, numbers({4, 0})},
                                {0x7FFF},
                                {0x0500},
                                {0xFFFF}}));
}

TEST_F(CallMessageWriter, EachTypeHasItsForm) {
  u8 bytes[] = {9, 8};
  const char *string = "abc", *no_string = nullptr;
  const ZOP_XSTRING xstring = {2, bytes}, no_xstring = {5, nullptr};
  const ZOP_BLOB blob = {9, ZOPTYPE_BYTE, 2, bytes};
  const Bytes structure = {1, 0, 0, 0, 'x', 0, 0xAA, 0xBB};
  const struct {
    u32 type;
    const void* value;
    u32 length;
    Bytes wide, narrow = wide;
  } cases[] = {
      {ZOPTYPE_CHAR, u"ab ", 6, bytes_of(u"ab "), bytes_of("ab ")},
      {ZOPTYPE_DATE_1, u"12", 4, bytes_of(u"12"), bytes_of("12")},
      {ZOPTYPE_WIDE_2, u" a  ", 8, bytes_of(u" a"), bytes_of(" a")},
      {ZOPTYPE_WIDE_2, u"  ", 4, {}},
      {ZOPTYPE_WSTRING, u"a\0b", 6, bytes_of(u"a"), bytes_of("a")},
      {ZOPTYPE_WSTRING, u"abc", 4, bytes_of(u"ab"), bytes_of("ab")},
      {ZOPTYPE_INT2, bytes, 2, {9, 8}},
      {ZOPTYPE_STRUCTURE, bytes, 2, {9, 8}},
      {ZOPTYPE_STRING, &string, 8, {'a', 'b', 'c', 0}},
      {ZOPTYPE_STRING, &no_string, 8, {}},
      {ZOPTYPE_XSTRING, &xstring, 16, {9, 8}},
      {ZOPTYPE_XSTRING, &no_xstring, 16, {}},
      {ZOPTYPE_BLOB, &blob, 24, {9, 8}},
      {padded_structure(), structure.data(), 8, {1, 0, 0, 0, 'x', 0}, {1, 0, 0, 0, 'x', 0, 0, 0}},
  };
  for (const auto& c : cases) EXPECT_EQ(value_of(c.type, c.value, c.length), c.wide) << c.type;
  connection().full_lengths = true;
  EXPECT_EQ(value_of(padded_structure(), structure.data(), 8), structure);
  use_narrow_partner();
  for (const auto& c : cases) EXPECT_EQ(value_of(c.type, c.value, c.length), c.narrow) << c.type;
  connection().full_lengths = false;
  EXPECT_EQ(value_of(padded_structure(), structure.data(), 8), (Bytes{1, 0, 0, 0, 'x'}));

  // The same where only the partner has padding, in which a newer version has its next field.
  const ZOP_TYPEHANDLE unpadded = install({{u"N", ZOPTYPE_INT, 4}, {u"C", ZOPTYPE_CHAR, 4}});
  const Bytes value = {1, 0, 0, 0, 'x', 0, 'y', 0}, there = {1, 0, 0, 0, 'x', 'y'};
  EXPECT_EQ(value_of(unpadded, value.data(), 8), there);
  const ZOP_TABLE lines[] = {{u"T", 1, unpadded, 8, table_with(8, {value})}, {}};
  ZopCallCtx reply = context(kDirectionReply);
  EXPECT_EQ(zop_send_param_list(&reply, nullptr, nullptr, lines), ZOPIO_OK);
  EXPECT_EQ(sent().back(), (Written{kIdLine, there}));
}

TEST_F(CallMessageWriter, AValueThatCannotBeSentIsNamed) {
  const ZOP_BLOB odd_blob = {3, ZOPTYPE_BYTE, 0, nullptr};
  EXPECT_EQ(put(ZOPTYPE_BLOB, &odd_blob, 24), ZOPIO_ERROR_INTERNAL);
  EXPECT_EQ(put(ZOPTYPE_WIDE_4, "abc", 4), ZOPIO_ERROR_INTERNAL);
  EXPECT_EQ(put(ZOPTYPE_ITAB, &handle, 8), ZOPIO_ERROR_INTERNAL);
  const ZOP_TABLE strings[] = {{u"T", 1, ZOPTYPE_STRING, 8, table_with(8, {Bytes(8, 1)})}, {}};
  ZopCallCtx call = context();
  EXPECT_EQ(zop_send_param_list(&call, nullptr, nullptr, strings), ZOPIO_ERROR_INTERNAL);

  zop_set_field_name(u"", 0);
  use_narrow_partner();
  connection().conversion.ignore_errors = 0;
  EXPECT_EQ(put(ZOPTYPE_CHAR, u"\u4E00", 2), ZOPIO_ERROR_CONVERSION);
  EXPECT_EQ(TextView(zop_get_field_name(), zop_get_field_name_len()), u"P");
}

TEST_F(CallMessageWriter, ObjectsTravelByTheirIds) {
  void* object = this;
  zop_call_hooks.register_object = [](auto...) { return 1u; };
  EXPECT_EQ(error_of([&] { put(ZOPTYPE_IUNKNOWN, &object, 4); }).id, u"CALL_FUNCTION_OBJECT_SIZE");
  EXPECT_EQ(error_of([&] { put(ZOPTYPE_IUNKNOWN, &object, 8); }).id, u"CALL_FUNCTION_ROT_REGISTER");
  EXPECT_EQ(error_of([&] { put_object(handle, kIdObject, ZOPTYPE_INT, &object, 8, u"P"); }).id,
            u"CALL_FUNCTION_PARAMETER_TYPE");
  sent();
  zop_call_hooks.register_object = [](ZOP_HANDLE, void*, u32 type, u32, Uuid* id) {
    id->fill(static_cast<u8>(type));
    return 0u;
  };
  EXPECT_EQ(value_of(ZOPTYPE_IUNKNOWN, &object, 8), Bytes(16, ZOPTYPE_IUNKNOWN));
}

TEST_F(CallMessageWriter, APartnerThatGoesFailsTheMessage) {
  tables[0].ithandle = table_with(100, std::vector<Bytes>(500, Bytes(99, 1)));
  connection().compression_level = 0;
  transport.failures["write"] = ZOPIO_ERROR_DEALLOCATED;
  EXPECT_EQ(call(nullptr, tables), ZOPIO_ERROR_DEALLOCATED);
  ox_zopfree(handle, u"test", __LINE__);
  EXPECT_EQ(call(), ZOPIO_ERROR_NOHANDLE);
  EXPECT_EQ(reply(), ZOPIO_ERROR_NOHANDLE);
}

}  // namespace call_message_writer_test
