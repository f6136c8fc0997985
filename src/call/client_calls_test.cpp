// The calling side against a partner whose bytes the test chooses.

#include "call/client_calls.h"

#include "call/call_hooks.h"
#include "call/test_conversation.h"
#include "core/test_containers.h"

namespace client_calls_test {

Bytes value(TextView name, const Bytes& bytes) {
  return container(kIdParameterName, bytes_of(name)) + container(kIdValue, bytes);
}
Bytes reply(const Bytes& content = {}) { return container(kIdReply) + content + container(kIdEnd); }
Bytes text(u16 id, TextView content) { return container(id, bytes_of(content)); }

class ClientCalls : public ConversationTest {
 protected:
  ClientCalls() { client = partner.open(); }
  ZopCntl& connection() const { return block_of(client); }
  std::vector<Bytes> sent(u16 id) const { return containers(partner.written(), id); }

  ScriptedTransport partner;
  i32 n = 0;
  const ZOP_PARAMETER values[2] = {ZOP_PARAM(u"N", ZOPTYPE_INT, n), ZOP_PARAM_END};
};

TEST_F(ClientCalls, AreRefusedInTheOrderOfTheChecks) {
  EXPECT_EQ(ZopCallU(client + 1, u"F", nullptr, nullptr), ZOP_INVALID_HANDLE);
  connection().state.broken = true;
  EXPECT_EQ(call(u"F"), ZOP_CLOSED);
  connection_table::owner_check = true;
  std::thread([&] { EXPECT_EQ(call(u"F"), ZOP_NOT_OWNER); }).join();
  zop_settings.initialized = false;
  EXPECT_EQ(call(u"F"), ZOP_NOT_INITIALIZED);
  zop_settings.initialized = true;
  EXPECT_TRUE(partner.pieces.empty());
}

TEST_F(ClientCalls, AWrongLengthSendsNothingAndLeavesNoCallPending) {
  char date[8];
  const ZOP_PARAMETER wrong[] = {values[0], ZOP_PARAM(u"DAY", ZOPTYPE_DATE, date), ZOP_PARAM_END};
  EXPECT_EQ(ZopCallU(client, u"Z_F", wrong, nullptr), ZOP_INVALID_PARAMETER);
  EXPECT_EQ(ZopCallExU(client, u"Z_F", values, wrong, nullptr), ZOP_INVALID_PARAMETER);
  EXPECT_EQ(call(u"Z_F", values, wrong), ZOP_INVALID_PARAMETER);
  EXPECT_TRUE(partner.pieces.empty());
  EXPECT_EQ(connection().calls.awaited, 0u);
  EXPECT_TRUE(contains(error_file(),
                       "Invalid Parameter in function Z_F detected\n parameter[1].name = DAY\n"
                       " parameter[1].type = 1\n parameter[1].leng = 8 expected 16\n"));
  EXPECT_EQ(ToldError::ask().message, u"The length of parameter DAY is 8 and must be 16");
  // Those of objects too, both ways: the place of one that arrives must hold its address.
  for (const u32 type :
       {ZOPTYPE_OXIL4OBJECT, ZOPTYPE_IUNKNOWN, ZOPTYPE_STUB, ZOPTYPE_CORBA_OBJECT}) {
    const ZOP_PARAMETER half[] = {ZOP_PARAM(u"OBJECT", type, n), ZOP_PARAM_END};
    EXPECT_EQ(call(u"Z_F", half), ZOP_INVALID_PARAMETER) << type;
    EXPECT_EQ(call(u"Z_F", nullptr, half), ZOP_INVALID_PARAMETER) << type;
  }
  partner.serve(reply());
  EXPECT_EQ(call(u"Z_F", values, values), ZOP_OK);
}

TEST_F(ClientCalls, AFailedSendClosesAndTheLastErrorFrees) {
  partner.failures["write"] = ZOPIO_ERROR_NOMEM;
  EXPECT_EQ(ZopCallExU(partner.open(), u"F", nullptr, nullptr, nullptr), ZOP_MEMORY_INSUFFICIENT);
  EXPECT_EQ(ZopCallU(client, u"F", nullptr, nullptr), ZOP_FAILURE);
  EXPECT_EQ(partner.count("close"), 2u);
  EXPECT_EQ(ZopCallU(client, u"F", nullptr, nullptr), ZOP_CLOSED);
  ZOP_ERROR_INFO_EX error;
  EXPECT_EQ(ZopIsValidHandleU(client, &error), ZOP_CLOSED);
  EXPECT_EQ(TextView(error.message), u"ZOP_CLOSED");
  EXPECT_EQ(ToldError::ask().group, u32{ZOP_ERROR_RESOURCE});
  EXPECT_EQ(ZopIsValidHandleU(client, &error), ZOP_INVALID_HANDLE);
  EXPECT_EQ(TextView(error.key), u"ZOP_ERROR_PROGRAM");
}

TEST_F(ClientCalls, NamesMustMatchWholeAndChangingParametersGoBothWays) {
  i32 changing = 5, longer = 6;
  const ZOP_PARAMETER exporting[] = {ZOP_PARAM(u"NN", ZOPTYPE_INT, longer), values[0],
                                     ZOP_PARAM_END};
  const ZOP_PARAMETER both[] = {ZOP_PARAM(u"C", ZOPTYPE_INT, changing), ZOP_PARAM_END};
  partner.serve(reply(value(u"C", {7, 0, 0, 0}) + value(u"NNN", {9}) + value(u"N", {8, 0, 0, 0})));
  ASSERT_EQ(ZopCallReceiveExU(client, u"F", nullptr, exporting, both, nullptr, nullptr), ZOP_OK);
  EXPECT_EQ(sent(kIdValue), (std::vector<Bytes>{{5, 0, 0, 0}}));
  EXPECT_EQ((std::array{changing, n, longer}), (std::array{7, 8, 6}));
}

TEST_F(ClientCalls, EachEndOfAReplyHasItsCode) {
  const Bytes raised = reply(text(kIdException, u"NOT_FOUND"));
  const Bytes table_for_value =
      reply(text(kIdTableName, u"N") + container(kIdTableInfo, {0, 0, 0, 4, 0, 0, 0, 0}));
  const struct {
    Bytes bytes;
    bool takes_key;
    ZOP_RC code;
    TextView key;
    bool stays_open;
  } kCases[] = {
      {raised, true, ZOP_EXCEPTION, u"NOT_FOUND", true},
      {raised, false, ZOP_EXCEPTION, u"", false},
      {reply(text(kIdMessageText, u"dump")), true, ZOP_SYS_EXCEPTION, u"SYSTEM_FAILURE", false},
      {container(kIdClose), true, ZOP_CLOSED, u"COMMUNICATION_FAILURE", false},
      {reply(value(u"N", {1, 2, 3, 4, 5})), true, ZOP_INVALID_PARAMETER, u"", false},
      {table_for_value, true, ZOP_SYS_EXCEPTION, u"SYSTEM_FAILURE", false},
      {container(kIdInterrupt), true, ZOP_FAILURE, u"", true},
  };
  for (const auto& expected : kCases) {
    SCOPED_TRACE(&expected - kCases);
    ScriptedTransport other;
    const ZOP_HANDLE handle = other.open();
    other.serve(expected.bytes);
    VEM_UC* key = nullptr;
    EXPECT_EQ(ZopCallReceiveU(handle, u"F", nullptr, values, nullptr,
                              expected.takes_key ? &key : nullptr),
              expected.code);
    EXPECT_EQ(text_or_empty(key), expected.key);
    EXPECT_EQ(ZopIsValidHandleU(handle, nullptr) == ZOP_OK, expected.stays_open);
    const ToldError told = ToldError::ask();
    if (expected.code != ZOP_INVALID_PARAMETER) continue;
    EXPECT_EQ(told.message, u"The received parameter N does not fit its place");
    EXPECT_TRUE(contains(error_file(), "The received parameter N does not fit its place\n"));
  }
}

TEST_F(ClientCalls, TheOlderFormsCopyTheKeyAndStayOpenWithoutABuffer) {
  const ZOP_EXT_PARAMETERS arrays = {.send = values, .receive = values};
  const std::u16string longest(32, u'K');
  partner.serve(reply(text(kIdException, longest)));
  partner.serve(reply(text(kIdException, u"AGAIN")));
  partner.serve(reply(value(u"N", {4, 0, 0, 0})));
  VEM_UC key[ZOP_KEY_UNITS];
  EXPECT_EQ(ZopCallReceiveExtU(client, &arrays, u"F", key), ZOP_EXCEPTION);
  EXPECT_EQ(key, longest);
  EXPECT_EQ(ZopCallReceiveExtU(client, &arrays, u"F", nullptr), ZOP_EXCEPTION);
  EXPECT_EQ(ZopCallExtU(client, &arrays, u"F"), ZOP_OK);
  EXPECT_EQ(ZopReceiveExtU(client, &arrays, key), ZOP_OK);
  EXPECT_EQ(n, 4);
}

TEST_F(ClientCalls, TheLastErrorTellsTheException) {
  EXPECT_EQ(ToldError::ask(),
            (ToldError{104, u"ZOP_ERROR_SYSTEM_FAILURE",
                       u"See ZOP trace file or VEM system log for more details"}));
  ZOP_ERROR_INFO older;
  EXPECT_NE(ZopLastErrorU(&older), 0);
  EXPECT_EQ(TextView(older.key), u"zop system error raised");

  const struct {
    Bytes containers;
    ToldError told;
  } kCases[] = {
      {text(kIdException, u"SYSTEM_FAILURE"),
       {104, u"ZOP_ERROR_SYSTEM_FAILURE", u"ZOP_ERROR_SYSTEM_FAILURE"}},
      {text(kIdErrorName, u"ID") + text(kIdException, u"KEY"), {105, u"ID", u"ID"}},
      {text(kIdException, u"A_KEY_WITH_THIRTY_TWO_CHARACTERS"),
       {105, u"A_KEY_WITH_THIRTY_TWO_CHARACTERS", u"A_KEY_WITH_THIRTY_TWO_CHARACTERS"}},
      {text(kIdException, u"NO_SEATS"), {105, u"NO_SEATS", u"NO_SEATS"}},
  };
  for (const auto& [containers, told] : kCases) {
    partner.serve(reply(containers));
    ASSERT_EQ(call(u"F"), ZOP_EXCEPTION);
    EXPECT_EQ(ToldError::ask(), told);
  }
  EXPECT_EQ(ZopLastErrorU(&older), 0);
  EXPECT_EQ(TextView(older.status), u"EXCEPTION NO_SEATS RAISED");

  ExceptionInfo& last = zop_get_globals()->exception_info;
  last.key_length = static_cast<u8>(set_padded(last.key, u"SR042"));
  last.message_length = static_cast<u8>(set_padded(last.message, u"eleven char"));
  block_of(client).state.broken = true;  // as after the reply of a registered program
  EXPECT_EQ(ZopIsValidHandleU(client, nullptr), ZOP_CLOSED);
  EXPECT_EQ(ToldError::ask(),
            (ToldError{105, u"ERROR SR042",
                       u"See VEM table T100, message class SR, entry 042 for details"}));
}

TEST_F(ClientCalls, ACallBackThatFailsEndsTheConnection) {
  zop_call_hooks.dispatch_internal = [](ZOP_HANDLE) -> ZOP_RC { return ZOP_EXCEPTION; };
  partner.serve(container(kIdCall) + text(kIdFunctionName, u"BACK") + container(kIdEnd));
  EXPECT_EQ(call(u"F"), ZOP_FAILURE);
  EXPECT_EQ(ZopIsValidHandleU(client, nullptr), ZOP_CLOSED);
}

TEST_F(ClientCalls, AHiddenFrontEndIsHiddenAgainAfterEachReply) {
  zop_set_gui_mode(client, 0, kFrontEndHidden);
  partner.serve(reply());
  partner.serve(reply());
  EXPECT_EQ(call(u"F"), ZOP_OK);
  EXPECT_EQ(sent(kIdFunctionName),
            (std::vector{bytes_of(u"F"), bytes_of(u"SYSTEM_INVISIBLE_GUI")}));
  EXPECT_EQ(zop_get_gui_mode(client), kFrontEndHidden);
}

TEST_F(ClientCalls, SwitchesAndIdsLeaveWithTheNextCall) {
  for (int i = 0; i < 3; ++i) partner.serve(reply());
  ASSERT_EQ(call(u"F"), ZOP_OK);
  partner.pieces.clear();
  EXPECT_EQ(ZopSetClientIdExU(client, nullptr, 3), ZOP_INVALID_PARAMETER);
  EXPECT_EQ(ZopSetClientIdExU(client, "abc", 3), ZOP_OK);
  EXPECT_EQ(ZopCharConversionU(client, ZOP_CONVERSION_OFF), ZOP_OK);
  ASSERT_EQ(call(u"F"), ZOP_OK);
  EXPECT_EQ(sent(kIdConvertFlag).size(), 1u);
  ASSERT_EQ(call(u"F"), ZOP_OK);
  EXPECT_EQ(sent(kIdExtendedClientId), std::vector<Bytes>{bytes_of("abc")});
  EXPECT_EQ(sent(kIdDeltaOff).size(), 2u);
}

TEST_F(ClientCalls, ACancelThatWorksAnswersCanceled) {
  ASSERT_EQ(ZopCallU(client, u"F", nullptr, nullptr), ZOP_OK);
  EXPECT_EQ(ZopCancelU(client, ZOP_CANCEL_SOFT), ZOP_CANCELED);
  EXPECT_EQ(ZopCancelU(client, ZOP_CANCEL_CLOSE), ZOP_CLOSED);
  partner.driver.cancel = nullptr;
  EXPECT_EQ(ZopCancelU(client = partner.open(), ZOP_CANCEL_HARD), ZOP_CALL_NOT_SUPPORTED);
}

TEST_F(ClientCalls, ACancelEndsABrokenConnectionToo) {
  connection().state.broken = true;
  EXPECT_EQ(ZopCancelU(client, ZOP_CANCEL_CLOSE), ZOP_CLOSED);
  EXPECT_EQ(zop_get_cntl(client), nullptr);
}

TEST_F(ClientCalls, AContextIsResetOrElseItsConnectionClosed) {
  set_text(connection().partner.kind, u"3");
  set_text(connection().partner.release, u"640");
  partner.serve(reply());
  EXPECT_EQ(ZopCleanupContextU(client), ZOP_OK);
  EXPECT_EQ(sent(kIdFunctionName), std::vector<Bytes>{bytes_of(u"SYSTEM_RESET_ZOP_SERVER")});
  set_text(connection().partner.kind, u"E");
  EXPECT_EQ(ZopCleanupContextU(client), ZOP_CLOSED);
  EXPECT_EQ(ZopIsValidHandleU(client, nullptr), ZOP_INVALID_HANDLE);
}

TEST_F(ClientCalls, InSafeModeDamagedMemoryStopsEveryCall) {
  zop_settings.safe_mode = true;
  ZOP_ERROR_INFO_EX error;
  EXPECT_EQ(ZopHealthCheckU(&error), 0);
  u8& behind_buffer = connection().io.start[connection().io.size];
  [&]() __attribute__((no_sanitize("address"))) { behind_buffer ^= 0xFF; }
  ();
  EXPECT_EQ(ZopHealthCheckU(&error), 1);
  EXPECT_EQ(TextView(error.message), u"RSTG_DEFECT");
  EXPECT_EQ(call(u"F"), ZOP_MEMORY_INSUFFICIENT);
  [&]() __attribute__((no_sanitize("address"))) { behind_buffer ^= 0xFF; }
  ();
}

TEST_F(ClientCalls, TheTraceShowsWhatWasSentAndReceived) {
  zop_settings.trace_dump_level = 1;
  connection().traced = true;
  partner.serve(reply(value(u"N", {4, 0, 0, 0})));
  VEM_UC* not_set = reinterpret_cast<VEM_UC*>(8);
  ASSERT_EQ(ZopCallReceiveU(client, u"Z_F", values, values, nullptr, &not_set), ZOP_OK);
  const std::string trace = trace_file();
  for (const char* part :
       {">>> ZopCallReceive [1] ...", "Function ZopCall Sends...",
        "Function ZopReceive Received...", "<* ZopReceive [1] : returns 0:ZOP_OK"}) {
    EXPECT_TRUE(contains(trace, part)) << part;
  }
}

}  // namespace client_calls_test
