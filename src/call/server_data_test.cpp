// The serving side against a partner whose bytes the test chooses.

#include "call/server_data.h"

#include "call/call_hooks.h"
#include "call/call_names.h"
#include "call/front_end_fields.h"
#include "call/test_call_values.h"
#include "call/test_conversation.h"
#include "core/connection_options.h"
#include "core/test_containers.h"
#include "core/trace_files.h"
#include "platform/failing_allocations.h"

namespace server_data_test {

Bytes text(u16 id, TextView content) { return container(id, bytes_of(content)); }
Bytes value(TextView name, const Bytes& bytes) {
  return text(kIdParameterName, name) + container(kIdValue, bytes);
}
Bytes numbers(TextView name, u8 announced, u8 sent) {
  Bytes bytes =
      text(kIdTableName, name) + container(kIdTableInfo, {0, 0, 0, 4, 0, 0, 0, announced});
  for (u8 n = 1; n <= sent; ++n) bytes = bytes + container(kIdLine, {n, 0, 0, 0});
  return bytes;
}
Bytes call_of(TextView name, const Bytes& content = {}) {
  return container(kIdCall) + text(kIdFunctionName, name) + content + container(kIdEnd);
}

// Lets a function with captures be the callback.
template <class Callback>
ZOP_RC get_data_with(ZOP_HANDLE server, Callback callback) {
  return ZopDynamicGetDataU(
      server,
      [](void* user, const VEM_UC* name, u32 units, ZOP_PARAMETER** value, ZOP_TABLE** table) {
        return (*static_cast<Callback*>(user))(TextView(name, units), value, table);
      },
      &callback);
}

class Serving : public ConversationTest {
 protected:
  Serving() { zop_set_partner_char_size(connection(), 2); }
  ZopCntl& connection() const { return block_of(server); }
  std::vector<Bytes> sent(u16 id) const { return containers(partner.written(), id); }
  void take(const Bytes& call) {
    partner.serve(call);
    ASSERT_EQ(ZopGetNameU(server, name), ZOP_OK);
  }

  static ZOP_RC dispatch_ping(ZOP_HANDLE handle) {
    VEM_UC called[kCallNameUnits];
    if (const ZOP_RC rc = ox_ZopGetName(handle, called, kCallNameUnits)) return rc;
    return TextView(called) == u"PING" ? ZopSendDataU(handle, nullptr, nullptr) : ZOP_NOT_FOUND;
  }

  ScriptedTransport partner;
  const ZOP_HANDLE server = partner.accept();
  VEM_UC name[ZOP_NAME_UNITS];
  i32 n = 0;
  ZOP_PARAMETER values[2] = {ZOP_PARAM(u"N", ZOPTYPE_INT, n), ZOP_PARAM_END};
  ZOP_TABLE tables[3] = {ZOP_TABLE_PARAM(u"A", ZOPTYPE_INT, 4, nullptr),
                         ZOP_TABLE_PARAM(u"B", ZOPTYPE_INT, 4, nullptr), ZOP_TABLE_END};
};

TEST_F(Serving, InstalledFunctionsAreServedWhileTheProgramWaitsForAName) {
  zop_call_hooks.dispatch_internal = dispatch_ping;
  for (const VEM_UC* called : {u"PING", u"PING", u"Z_A  ", u"PING", u"Z_B", u"PING", u"Z_C"}) {
    partner.serve(call_of(called));
  }
  ASSERT_EQ(ZopGetNameU(server, name), ZOP_OK);
  EXPECT_EQ(TextView(name), u"Z_A");
  EXPECT_EQ(sent(kIdReply).size(), 2u);
  ASSERT_EQ(ZopSendDataU(server, nullptr, nullptr), ZOP_OK);
  EXPECT_EQ(ZopGetNameExU(server, name), ZOP_SYSTEM_CALLED);
  ASSERT_EQ(ZopGetNameExU(server, name), ZOP_OK);
  EXPECT_EQ(TextView(name), u"Z_B");
  ASSERT_EQ(ZopSendDataU(server, nullptr, nullptr), ZOP_OK);
  EXPECT_EQ(ZopGetLongNameExU(server, name, 4), ZOP_SYSTEM_CALLED);
  ASSERT_EQ(ZopGetLongNameExU(server, name, 4), ZOP_OK);
  EXPECT_EQ(TextView(name), u"Z_C");
  ASSERT_EQ(ZopSendDataU(server, nullptr, nullptr), ZOP_OK);
  EXPECT_EQ(ZopGetNameU(server, name), ZOP_CLOSED);
}

TEST_F(Serving, AHeadOfManyPiecesKeepsItsLongName) {
  zop_call_hooks.dispatch_internal = dispatch_ping;
  const std::u16string long_name(100, u'L');
  partner.serve(
      container(kIdCertificate, Bytes(40000, 'c')) + call_of(long_name, value(u"N", {7, 0, 0, 0})),
      1000);
  VEM_UC buffer[200];
  ASSERT_EQ(ZopGetLongNameU(server, buffer, std::size(buffer)), ZOP_OK);
  EXPECT_EQ(buffer, long_name);
  ASSERT_EQ(ZopGetDataU(server, values, nullptr), ZOP_OK);
  EXPECT_EQ(n, 7);
  ASSERT_EQ(ZopSendDataU(server, nullptr, nullptr), ZOP_OK);

  // Cut, it could be the name of another function.
  partner.serve(call_of(long_name));
  EXPECT_EQ(ZopGetNameU(server, name), ZOP_FAILURE);
  EXPECT_EQ(sent(kIdMessageText),
            std::vector<Bytes>{bytes_of(u"Function " + long_name + u" is not available")});
}

TEST_F(Serving, ANameThatNobodyFetchedIsNotThatOfTheNextCall) {
  take(call_of(u"FIRST"));
  zop_put_name_back(server);
  ASSERT_EQ(ZopSendDataU(server, nullptr, nullptr), ZOP_OK);
  take(call_of(u"SECOND"));
  EXPECT_EQ(TextView(name), u"SECOND");
}

TEST_F(Serving, AHeadThatCannotBeReadClosesTheConnection) {
  const std::pair<Bytes, ZOP_RC> kCases[] = {
      {value(u"N", {1}), ZOP_FAILURE},
      {container(kIdProtocolHeader, {9, 1, 1, 5, 4, 1, 0, 3}), ZOP_INVALID_PROTOCOL}};
  for (const auto& [bytes, code] : kCases) {
    ScriptedTransport other;
    other.serve(bytes);
    EXPECT_EQ(ZopGetNameU(other.accept(), name), code);
    EXPECT_EQ(other.count("close"), 1u);
  }
}

TEST_F(Serving, ACallerThatAbortsBetweenItsCallsHasClosed) {
  partner.serve(text(kIdErrorName, u"ZOP_EXTERNAL_ABORT") + text(kIdMessageText, u"Bye") +
                container(kIdEnd));
  EXPECT_EQ(ZopGetNameU(server, name), ZOP_FAILURE);
  EXPECT_EQ(ToldError::ask(), (ToldError{ZOP_ERROR_SYSTEM_FAILURE, u"ZOP_ERROR_SYSTEM_FAILURE",
                                         u"connection closed without message"}));
}

TEST_F(Serving, ACallWhoseConnectionEndsWhileItIsJudgedFailsAsClosed) {
  connection().logon_handler = [](ZOP_HANDLE judged, const ZOP_AUTHORITY*, VEM_UC*) {
    std::jthread([judged] { ZopCloseU(judged); });
    return i32{0};
  };
  partner.serve(call_of(u"Z_A"));
  EXPECT_EQ(ZopGetNameU(server, name), ZOP_FAILURE);
  EXPECT_EQ(ToldError::ask().message, u"Invalid ZOP handle or connection already closed");
}

TEST_F(Serving, TheLogonHandlerSeesEachCallOnceAndMayRefuse) {
  static std::vector<ZOP_AUTHORITY> asked;
  zop_call_hooks.dispatch_internal = dispatch_ping;
  connection().logon_handler = [](ZOP_HANDLE, const ZOP_AUTHORITY* call, VEM_UC*) {
    asked.push_back(*call);
    return i32{TextView(call->function) == u"Z_SECRET"};
  };
  take(text(kIdUser, u"ALICE") + text(kIdClient, u"100") + text(kIdLanguage, u"E") +
       call_of(u"Z_OPEN "));
  ASSERT_EQ(asked.size(), 1u);
  EXPECT_EQ(
      (std::vector<TextView>{asked[0].function, asked[0].user, asked[0].client, asked[0].language}),
      (std::vector<TextView>{u"Z_OPEN", u"ALICE", u"100", u"E"}));
  ASSERT_EQ(ZopSendDataU(server, nullptr, nullptr), ZOP_OK);

  partner.serve(call_of(u"Z_SECRET"));
  EXPECT_EQ(ZopGetNameU(server, name), ZOP_FAILURE);
  EXPECT_EQ(sent(kIdMessageText), std::vector<Bytes>{bytes_of(u"External autority check failed")});
  EXPECT_EQ(ZopIsValidHandleU(server, nullptr), ZOP_INVALID_HANDLE);
}

TEST_F(Serving, BothSidesHearWhyTheLogonHandlerRefuses) {
  static constexpr TextView kReason = u"Not for EVE\nT:1 at all";
  connection().logon_handler = [](ZOP_HANDLE, const ZOP_AUTHORITY*, VEM_UC* message) {
    return static_cast<i32>(kReason.copy(message, 256));
  };
  partner.serve(call_of(u"Z_SECRET"));
  EXPECT_EQ(ZopGetNameU(server, name), ZOP_FAILURE);
  EXPECT_EQ(sent(kIdMessageText), std::vector<Bytes>{bytes_of(kReason)});
  EXPECT_EQ(ToldError::ask().message, kReason);
  EXPECT_TRUE(contains(error_file(), "======> Not for EVE␊T:1 at all\n"));
}

TEST_F(Serving, TheReplyDeletesTheLibrarysTablesButNotThoseToKeep) {
  tables[1].itmode = ZOP_ITMODE_KEEPALIVE;
  take(call_of(u"F", numbers(u"A", 2, 2) + numbers(u"B", 3, 3)));
  const ZOP_EXT_PARAMETERS arrays = {.tables = tables};
  ASSERT_EQ(ZopGetDataExtU(server, &arrays), ZOP_OK);
  EXPECT_EQ(ItFillU(tables[0].ithandle), 2u);
  ASSERT_EQ(ZopSendDataExtU(server, &arrays), ZOP_OK);
  EXPECT_EQ(sent(kIdLine).size(), 5u);
  EXPECT_EQ(tables[0].ithandle, nullptr);
  const OwnedTable kept(tables[1].ithandle);
  EXPECT_EQ(ItFillU(kept.get()), 3u);

  take(call_of(u"F"));
  ASSERT_EQ(ZopGetDataU(server, nullptr, tables), ZOP_OK);
  EXPECT_EQ(tables[1].ithandle, nullptr);
}

// The caller's tables have their ids, and it may not take others for them.
TEST_F(Serving, AReplyOffersNoCopyOfATableButWithdrawsThoseThatItBreaks) {
  const auto shared = [](TextView called, u8 id) {
    return text(kIdTableName, called) + container(kIdDeltaRequest, {0, 0, 0, id}) +
           container(kIdTableInfo, {0, 0, 0, 4, 0, 0, 0, 1}) + container(kIdLine, {id, 0, 0, 0});
  };
  const OwnedTable own(ItCreateU(u"OWN", 4, 0, 0));
  ItAppLineU(own.get());
  for (const bool swaps : {true, false}) {
    ScriptedTransport other;
    const ZOP_HANDLE handle = other.accept();
    zop_set_partner_char_size(block_of(handle), 2);
    tables[0].itmode = tables[1].itmode = ZOP_ITMODE_KEEPALIVE;
    other.serve(call_of(u"F", shared(u"A", 1) + shared(u"B", 2)));
    ASSERT_EQ(ZopGetNameU(handle, name), ZOP_OK);
    ASSERT_EQ(ZopGetDataU(handle, nullptr, tables), ZOP_OK);
    const OwnedTable a(tables[0].ithandle), b(tables[1].ithandle);
    tables[0].ithandle = swaps ? b.get() : own.get();
    if (swaps) tables[1].ithandle = a.get();
    ASSERT_EQ(ZopSendDataU(handle, nullptr, tables), ZOP_OK);
    const Bytes written = other.written();
    EXPECT_EQ(containers(written, kIdDeltaRequest).size(), 0u);
    EXPECT_EQ(containers(written, kIdLine).size(), swaps ? 2u : 1u);
    std::vector<Bytes> withdrawn = containers(written, kIdDeltaWithdraw);
    std::ranges::sort(withdrawn);
    const std::vector<Bytes> both = {{0, 0, 0, 1}, {0, 0, 0, 2}}, first = {{0, 0, 0, 1}};
    EXPECT_EQ(withdrawn, swaps ? both : first);
  }
}

TEST_F(Serving, ATableThatTheCallLacksHidesNoneBehindIt) {
  take(call_of(u"F", numbers(u"B", 2, 2)));
  ASSERT_EQ(ZopGetDataU(server, nullptr, tables), ZOP_OK);
  ASSERT_EQ(tables[0].ithandle, nullptr);
  ASSERT_EQ(ZopSendDataU(server, nullptr, tables), ZOP_OK);
  const Bytes written = partner.written();
  EXPECT_EQ(containers(written, kIdTableName), std::vector<Bytes>{bytes_of(u"B")});
  EXPECT_EQ(containers(written, kIdLine).size(), 2u);
}

TEST_F(Serving, ANarrowPartnerGetsNoFormThatItCannotRead) {
  const Bytes narrow = container(kIdProtocolHeader, {1, 1, 1, 1, 1, 1, 0, 0});
  const OwnedTable own(ItCreateU(u"A", 4, 0, 0));
  for (int line = 0; line < 3000; ++line) ItAppLineU(own.get());
  for (const auto& [agreed, form] : {std::pair{u8{0}, kIdLine},
                                     {u8{kAllowsCutLines}, kIdCutLine},
                                     {u8{kAllowsCompression}, kIdCompressedPiece}}) {
    ScriptedTransport other;
    const ZOP_HANDLE handle = other.accept();
    other.serve(narrow + container(kIdHandshake, {0, 0, 0, agreed}) + container(kIdCall) +
                container(kIdFunctionName, {'F'}) + container(kIdEnd));
    ASSERT_EQ(ZopGetNameU(handle, name), ZOP_OK);
    ASSERT_EQ(ZopGetDataU(handle, nullptr, tables), ZOP_OK);
    tables[0].ithandle = own.get();
    ASSERT_EQ(ZopSendDataU(handle, nullptr, tables), ZOP_OK);
    const Bytes written = other.written();
    for (const u16 id : {kIdLine, kIdCutLine, kIdCompressedPiece}) {
      EXPECT_EQ(!containers(written, id).empty(), id == form) << id;
    }
  }
}

TEST_F(Serving, TheValuesOfACallCanBeReceivedOnce) {
  const auto refuses_all = [&] {
    const auto callback = [](auto...) -> i32 { return ZOP_TAKE_NOTHING; };
    EXPECT_EQ(ZopGetDataU(server, values, tables), ZOP_FAILURE);
    EXPECT_EQ(get_data_with(server, callback), ZOP_FAILURE);
  };
  refuses_all();
  take(call_of(u"F", numbers(u"A", 2, 2)));
  partner.serve(call_of(u"G", value(u"N", {7, 0, 0, 0})));
  ASSERT_EQ(ZopGetDataU(server, values, tables), ZOP_OK);
  refuses_all();
  EXPECT_EQ(ItFillU(tables[0].ithandle), 2u);
  ASSERT_EQ(ZopSendDataU(server, values, tables), ZOP_OK);
  refuses_all();
  ASSERT_EQ(ZopGetNameU(server, name), ZOP_OK);
  ASSERT_EQ(ZopGetDataU(server, values, tables), ZOP_OK);
  EXPECT_EQ(n, 7);
}

TEST_F(Serving, AFailedReceiveLeavesNoTableBehind) {
  take(call_of(u"F", numbers(u"A", 1, 1) + numbers(u"B", 2, 2) + value(u"N", Bytes(5))));
  EXPECT_EQ(ZopGetDataU(server, values, tables), ZOP_INVALID_PARAMETER);
  EXPECT_EQ(tables[0].ithandle, nullptr);
  EXPECT_EQ(tables[1].ithandle, nullptr);
  EXPECT_EQ(ZopIsValidHandleU(server, nullptr), ZOP_CLOSED);
}

TEST_F(Serving, AnErrorMessageGoesInPartsBeforeItsException) {
  take(call_of(u"F", numbers(u"A", 2, 2)));
  ASSERT_EQ(ZopGetDataU(server, nullptr, tables), ZOP_OK);
  const std::u16string a(50, u'a'), b(50, u'b'), c(20, u'c');
  ASSERT_EQ(ZopRaiseErrorMessageU(server, u"too_späte", tables, (a + b + c).c_str()), ZOP_OK);
  const Bytes expected = text(kIdMessageClass, u"SR") + text(kIdMessageType, u"E") +
                         text(kIdMessageNumber, u"000") + text(kIdMessageVariable1, a) +
                         text(kIdMessageVariable2, b) + text(kIdMessageVariable3, c) +
                         container(kIdReply) + text(kIdException, u"TOO_SPÄTE") + container(kIdEnd);
  const Bytes written = partner.written();
  ASSERT_GE(written.size(), expected.size());
  EXPECT_EQ(Bytes(written.end() - expected.size(), written.end()), expected);
  EXPECT_EQ(tables[0].ithandle, nullptr);
}

TEST_F(Serving, EveryAnswerThatFailsClosesTheConnectionAndDeletesItsTables) {
  const Function answers[] = {
      [&](ZOP_HANDLE h) { return ZopSendDataU(h, values, tables); },
      [&](ZOP_HANDLE h) { return ZopRaiseTablesU(h, u"KEY", tables); },
      [&](ZOP_HANDLE h) { return ZopRaiseErrorMessageU(h, u"KEY", tables, u"text"); }};
  for (const Function& answer : answers) {
    ScriptedTransport other(20);
    const ZOP_HANDLE handle = other.accept();
    zop_set_partner_char_size(block_of(handle), 2);
    other.serve(call_of(u"F", numbers(u"A", 1, 1)));
    ASSERT_EQ(ZopGetNameU(handle, name), ZOP_OK);
    ASSERT_EQ(ZopGetDataU(handle, nullptr, tables), ZOP_OK);
    other.failures["write"] = ZOPIO_ERROR_SYSERROR;
    EXPECT_EQ(answer(handle), ZOP_FAILURE);
    EXPECT_EQ(other.count("close"), 1u);
    EXPECT_EQ(tables[0].ithandle, nullptr);
  }
}

TEST_F(Serving, TheCallbackIsAskedForEachNameUntilItHandsOutArrays) {
  take(call_of(u"F", text(kIdRequestedParameter, u"RESULT") + value(u"UNWANTED", {1}) +
                         value(u"X", {5, 0, 0, 0}) + numbers(u"A", 2, 2) + numbers(u"B", 1, 1) +
                         value(u"N", {6, 0, 0, 0})));
  i32 x = 0;
  ZOP_PARAMETER single = ZOP_PARAM(u"", ZOPTYPE_INT, x);
  std::vector<std::u16string> asked;
  const auto callback = [&](TextView arrived, ZOP_PARAMETER** place, ZOP_TABLE** table) -> i32 {
    asked.emplace_back(arrived);
    *place = arrived == u"X" ? &single : values;
    *table = tables;
    return arrived == u"X"   ? ZOP_TAKE_PARAMETER
           : arrived == u"A" ? ZOP_TAKE_TABLE
           : arrived == u"B" ? ZOP_TAKE_ARRAYS
                             : ZOP_TAKE_NOTHING;
  };
  zop_set_trace(0, 3);
  ASSERT_EQ(get_data_with(server, callback), ZOP_OK);
  EXPECT_EQ(asked, (std::vector<std::u16string>{u"UNWANTED", u"X", u"A", u"B"}));
  const std::string trace = trace_file();
  EXPECT_TRUE(
      contains(trace, "ZopGetDynamicData Received ...\n>PD>parameter = X, (ZOPTYPE_INT,4)"));
  EXPECT_TRUE(contains(trace, "Received ...\n>TD>table = A, (ZOPTYPE_INT,4), fill: 2"));
  EXPECT_FALSE(contains(trace, "table = B"));
  EXPECT_EQ((std::array{x, n}), (std::array{5, 6}));
  ASSERT_EQ(ZopSendDataU(server, nullptr, tables), ZOP_OK);
  EXPECT_EQ(sent(kIdLine).size(), 3u);
  EXPECT_EQ(tables[0].ithandle, nullptr);
}

TEST_F(Serving, TheCallbacksTablesThatDoNotComeAreLeftAlone) {
  take(call_of(u"F", numbers(u"A", 1, 1)));
  const OwnedTable own(ItCreateU(u"B", 4, 0, 0));
  ItAppLineU(own.get());
  ItDelLineU(own.get(), 1);
  ASSERT_NE(own->body, nullptr);
  tables[1].ithandle = own.get();  // it might as well be one that the last call has deleted
  const auto callback = [&](TextView, ZOP_PARAMETER**, ZOP_TABLE** table) -> i32 {
    *table = tables;
    return ZOP_TAKE_ARRAYS;
  };
  ASSERT_EQ(get_data_with(server, callback), ZOP_OK);
  EXPECT_NE(own->body, nullptr);
  EXPECT_EQ(ZopSendDataU(server, nullptr, tables), ZOP_OK);
}

TEST_F(Serving, AConnectionThatTheCallbackUsesDoesNotPayForAValueThatDoesNotFit) {
  const ZOP_HANDLE other = partner.open();
  take(call_of(u"F", value(u"X", {1, 2, 3})));
  i32 x = 0;
  ZOP_PARAMETER place = ZOP_PARAM(u"X", ZOPTYPE_INT, x);
  const auto callback = [&](TextView, ZOP_PARAMETER** parameter, auto) -> i32 {
    EXPECT_EQ(ZopCallU(other, u"G", nullptr, nullptr), ZOP_OK);
    *parameter = &place;
    return ZOP_TAKE_PARAMETER;
  };
  EXPECT_NE(get_data_with(server, callback), ZOP_OK);
  ZOP_ERROR_INFO_EX error;
  EXPECT_EQ(ZopLastErrorExU(&error), 0);
  EXPECT_NE(zop_get_cntl(other), nullptr);
  EXPECT_EQ(zop_get_cntl(server), nullptr);
}

TEST_F(Serving, AFrontEndInstallsTheStructureThatThePartnerDescribes) {
  ASSERT_EQ(ox_drvstate(&connection().driver, kEventTypeInformation), 0);
  take(call_of(u"F", container(kIdStructureDescription, {2, ZOPTYPE_CHAR, 4, ZOPTYPE_INT, 4}) +
                         value(u"S", bytes_of(u"ab") + Bytes{9, 0, 0, 0})));
  const OwnedTable fields(ItCreateU(u"FIELDS", sizeof(FrontEndField), 0, 0));
  const OwnedTable too_narrow(ItCreateU(u"FIELDS", sizeof(FrontEndField) - 1, 0, 0));
  set_padded(static_cast<FrontEndField*>(ItAppLineU(fields.get()))->name,
             std::u16string(30, u' ') + u"CODE");
  struct {
    VEM_UC code[2];
    i32 number;
  } structure = {};
  ZOP_PARAMETER described = ZOP_PARAM(u"S", 0, structure);
  u32 lengths[3] = {};
  const auto callback = [&](TextView, ZOP_PARAMETER** place, ZOP_TABLE**) -> i32 {
    EXPECT_EQ(ZopGetMetaDaten4GUIU(server, too_narrow.get(), lengths, &described.type),
              ZOP_INVALID_PARAMETER);
    EXPECT_EQ(ZopGetMetaDaten4GUIU(server, fields.get(), lengths, &described.type), ZOP_OK);
    *place = &described;
    return ZOP_TAKE_PARAMETER;
  };
  ASSERT_EQ(get_data_with(server, callback), ZOP_OK);
  EXPECT_EQ(lengths[0], 8u);
  EXPECT_EQ(structure.number, 9);
  EXPECT_EQ(zop_structure_of(TypeHandleToRudi(described.type))->names(), u"CODE\tF2_I4\t");
}

TEST_F(Serving, TheStructureOfANarrowPartnerIsInstalledInBothLayouts) {
  ASSERT_EQ(ox_drvstate(&connection().driver, kEventTypeInformation), 0);
  const Bytes narrow = container(kIdProtocolHeader, {1, 1, 1, 1, 1, 1, 0, 0});
  take(narrow + container(kIdCall) + container(kIdFunctionName, {'F'}) +
       container(kIdStructureDescription, {5, ZOPTYPE_CHAR, 1, ZOPTYPE_PADDING, 3, ZOPTYPE_CHAR, 3,
                                           ZOPTYPE_PADDING, 1, ZOPTYPE_INT, 4}) +
       container(kIdParameterName, {'S'}) +
       container(kIdValue, {'a', 0, 0, 0, 'b', 'c', 'd', 0, 9, 0, 0, 0}) + container(kIdEnd));
  const OwnedTable fields(ItCreateU(u"FIELDS", sizeof(FrontEndField), 0, 0));
  Bytes structure(16, 0xEE);
  ZOP_PARAMETER described = {u"S", 1, 0, 16, structure.data()};
  u32 lengths[3] = {};
  const auto install = [&] {
    return ZopGetMetaDaten4GUIU(server, fields.get(), lengths, &described.type);
  };
  const auto callback = [&](TextView, ZOP_PARAMETER** place, ZOP_TABLE**) -> i32 {
    {
      const FailingAllocation failing(1);
      EXPECT_EQ(install(), ZOP_MEMORY_INSUFFICIENT);
    }
    zop_set_trace(server, 1);
    EXPECT_EQ(install(), ZOP_OK);
    *place = &described;
    return ZOP_TAKE_PARAMETER;
  };
  ASSERT_EQ(get_data_with(server, callback), ZOP_OK);
  EXPECT_EQ(lengths[0], 16u);
  EXPECT_EQ(structure, (Bytes{'a', 0, 0, 0} + bytes_of(u"bcd") + Bytes{0, 0, 9, 0, 0, 0}));
  EXPECT_EQ(zop_structure_of(TypeHandleToRudi(described.type))->names(), u"F1_C1\tF2_C3\tF3_I4\t");
  const std::string trace = trace_file();
  EXPECT_TRUE(contains(trace, "field 1 t:X, padd to %4, lenB1 3, lenB2 2\n"));
  EXPECT_TRUE(contains(trace, "Skip padding on field 3 t:X, ignored len 1\n"));
  EXPECT_TRUE(contains(error_file(), "ZopGetMetaDaten4GUI: No Memory for itUFields\n"));
}

TEST_F(ConversationTest, AnAbortReachesTheCallerAsItsErrorMessage) {
  functions[u"F"] = [](ZOP_HANDLE server) {
    ZopAbortU(server, u"100% out of %s order");
    return ZOP_FAILURE;
  };
  connect();
  EXPECT_EQ(call(u"F"), ZOP_SYS_EXCEPTION);
  EXPECT_EQ(ToldError::ask(),
            (ToldError{104, u"ZOP_ERROR_SYSTEM_FAILURE", u"100% out of %s order"}));
}

}  // namespace server_data_test
