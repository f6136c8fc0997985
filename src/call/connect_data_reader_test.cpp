#include "call/connect_data_reader.h"

#include "call/sign_on_reader.h"
#include "call/test_partners.h"
#include "call/travelling_ids.h"
#include "core/trace_files.h"
#include "tables/tagged_storage.h"

namespace connect_data_reader_test {

using ConnectData = ReaderTest;
using ConnectDataOf = AnyPartnerTest;
INSTANTIATE_TEST_SUITE_P(Partners, ConnectDataOf, kAllPartners, testing::PrintToStringParamName());

Bytes unicode_header(u8 char_size) {
  return container(kIdUnicodeHeader, {4, 1, 0, 3, 0, 1, char_size, 0, 0, 0, '?'});
}

TextView text_in(const OwnedText& text) { return {text.data, text.length}; }

GetCode read_head(ScriptedTransport& transport, ZOP_HANDLE handle, ZopRecvDesc& descriptor,
                  const Bytes& containers) {
  transport.serve(containers, 7);
  return ox_zopget(handle, kPhaseCallHead, &descriptor);
}

TEST_P(ConnectDataOf, GoIntoTheConnection) {
  const Partner& p = partner;
  const auto text = [&](u16 id, TextView units) { return container(id, p.text(units)); };
  set_text(connection().partner.host, u"");
  ASSERT_EQ(
      receive(p.header() + text(kIdDestination, u"ORDERS  ") + text(kIdAddress, u"10.0.0.1") +
              text(kIdHost, u"my_host_ABC_07 x") + text(kIdCallingUser, u"A_VERY_LONG_USER") +
              text(kIdSystemKind, u"2") + text(kIdRelease, u"46C") + text(kIdEnqueueKey, u"KEY") +
              text(kIdProgramName, u"prog") + text(kIdFrontEndCodePage, u"1160") +
              text(kIdIssuedTicket, u"a whole ticket") + container(kIdPasswordState, p.number(2)) +
              container(kIdPasswordState, p.number(1)) +
              container(kIdExtendedClientId, Bytes(300, 5)) +
              container(kIdCodePageList, {1, 2, 3}) + container(kIdObjectList, Bytes(32)) +
              container(kIdObjectList, Bytes(17)) + container(kIdDeltaOff, {1}) +
              container(kIdExecutionTime, p.real(1.5)) + container(kIdExecutionTimeInteger, {1}) +
              container(kIdXmlOptions, {4}) + container(kIdPartnerFlag, {1}) +
              container(kIdIdleTimeout, Bytes(4))),
      RCV_OK);
  const ZopCntl& c = connection();
  EXPECT_EQ(text_of(c.partner.name), u"ORDERS");
  EXPECT_EQ(text_of(c.statistics.partner_ip), u"10.0.0.1");
  EXPECT_EQ(text_of(c.partner.host), u"my_host");
  EXPECT_EQ(text_of(c.partner.system_id), u"ABC");
  EXPECT_EQ(c.partner.system_number, 7);
  EXPECT_EQ(text_of(c.statistics.caller), u"A_VERY_LONG_");
  EXPECT_EQ(c.partner.kind[0], u'2');
  EXPECT_EQ(text_of(c.partner.release), u"46C ");
  EXPECT_EQ(text_of(c.enqueue_key), u"KEY");
  EXPECT_EQ(text_of(c.statistics.remote_program_id), u"prog");
  EXPECT_EQ(c.partner.front_end_code_page, code_page_of(u"1160"));
  EXPECT_EQ(text_in(c.logon.ticket), u"a whole ticket");
  EXPECT_EQ(c.logon.password_state, 2);
  EXPECT_TRUE(c.client_id.received_extended && c.client_id.bytes.length == 300);
  EXPECT_TRUE(c.partner.code_page_list_complete && c.partner.code_page_list.length == 3);
  EXPECT_EQ(c.object_ids.length, 32u);
  EXPECT_TRUE(c.delta.off && c.xml_options == 4 && c.partner.flag == 1);
  EXPECT_EQ(c.statistics.rexe_time, 1.5);
}

TEST_P(ConnectDataOf, ASignOnLeavesItsTextsAndNoSecrets) {
  connect(kRoleServer);
  const Partner& p = partner;
  const auto text = [&](u16 id, TextView units) { return container(id, p.text(units)); };
  VEM_UC name[6];
  ZopRecvDesc descriptor;
  descriptor.function_name = name;
  ASSERT_EQ(read_head(*transport, handle, descriptor,
                      p.header() + text(kIdUser, u"MAXIMILIAN") + text(kIdClient, u"0012") +
                          text(kIdLanguage, u"E") + text(kIdAliasUser, u"alias") +
                          text(kIdCallerTransaction, std::u16string(5000, u'T')) +
                          text(kIdCallerProgram, u"P") + text(kIdPassword, u"secret") +
                          text(kIdLogonTicket, u"ticket") + text(kIdCertificate, u"certificate") +
                          container(kIdLogonNumber1, p.number(7)) + container(kIdSignOnMode2) +
                          text(kIdFunctionName, u"ADD")),
            ZOPGET_OK);
  EXPECT_EQ(TextView(name, descriptor.name_length), u"ADD");
  const LogonData& logon = connection().logon;
  EXPECT_EQ(text_of(logon.user), u"MAXIMILIAN  ");
  EXPECT_EQ(text_of(logon.client), u"001");
  EXPECT_EQ(text_of(logon.language), u"E");
  EXPECT_EQ(text_of(logon.transaction), std::u16string(20, u'T'));
  EXPECT_EQ(text_of(logon.password), u"");
  EXPECT_FALSE(logon.ticket.data || logon.certificate.data);
  EXPECT_TRUE(descriptor.sign_on_mode2 && !descriptor.sign_on_mode3);

  ASSERT_EQ(
      read_head(*transport, handle, descriptor, container(kIdUser) + text(kIdFunctionName, u"ADD")),
      ZOPGET_OK);
  EXPECT_EQ(text_of(logon.user), u"");
}

TEST_F(ConnectData, ParametersCannotComeBeforeTheFunctionsName) {
  for (const u16 id : {kIdRequestedParameter, kIdMethodName, kIdObject, kIdParametersBegin}) {
    connect(kRoleServer);
    ZopRecvDesc descriptor;
    EXPECT_EQ(read_head(*transport, handle, descriptor, container(id, Bytes(16))),
              ZOPGET_WRONG_PHASE);
  }
}

TEST_F(ConnectData, HeadersThatCannotBeSpokenAreRefused) {
  for (const Bytes& header : {container(kIdProtocolHeader, {4, 1, 1, 5, 4, 1, 0, 3}),
                              container(kIdProtocolHeader, {1, 1, 1, 2, 4, 1, 0, 3}),
                              container(kIdProtocolHeader, {1, 9, 9, 99}),
                              container(kIdProtocolHeader), unicode_header(0), unicode_header(3)}) {
    connect();
    connection().traced = true;
    EXPECT_EQ(receive(header), RCV_SYSTEM_FAILURE);
    EXPECT_EQ(last_error().get_error, ZOPGET_INVALID_PROTOCOL);
  }
}

TEST_F(ConnectData, APartnerMayName16CodePages) {
  const auto header = [](u8 page) {
    return container(kIdProtocolHeader, {1, 1, 1, 5, 5, 0, 0, page});
  };
  for (const Bytes& one_more : {header(16), unicode_header(2)}) {
    connect();
    for (int twice = 0; twice < 2; ++twice) {
      for (u8 page = 0; page < 16; ++page) ASSERT_EQ(receive(header(page)), RCV_OK);
    }
    const ZOP_HANDLE caller = std::exchange(handle, transport->open());
    connection().outer_handle = caller;  // as when it replays the caller's unit
    EXPECT_EQ(receive(one_more), RCV_SYSTEM_FAILURE);
    EXPECT_EQ(last_error().get_error, ZOPGET_INVALID_PROTOCOL);
  }
}

TEST_F(ConnectData, AClientChangesItsCodePageWhenTheMessageHasEnded) {
  const PartnerFormat& format = connection().format;
  ASSERT_EQ(receive(kLatin.header()), RCV_OK);
  connection().state.message_started = true;
  ASSERT_EQ(receive_unended(kUtf8.header() + container(kIdInterrupt)), RCV_INTERRUPTED);
  EXPECT_EQ(format.code_page, code_page_of(u"1100"));
  EXPECT_TRUE(format.tunnels_unicode && !connection().state.message_started);
  ASSERT_EQ(receive({}), RCV_OK);
  EXPECT_EQ(format.code_page, code_page_of(u"4110"));
}

TEST_F(ConnectData, AUnicodeHeaderHoldsFromTheNextMessageOn) {
  connect(kRoleServer);
  VEM_UC text[] = u"??";
  want(u"T", ZOPTYPE_CHAR, text, 4);
  ASSERT_EQ(receive(kLatin.header() + unicode_header(2) + kLatin.parameter(u"T", {'a'})), RCV_OK);
  EXPECT_EQ(TextView(text), u"a ");
  EXPECT_EQ(connection().conversion.replacement, u32{'?'});
  EXPECT_FALSE(connection().format.needs_conversion);
  ASSERT_EQ(receive(kUnicode.parameter(u"T", bytes_of(u"€"))), RCV_OK);
  EXPECT_EQ(TextView(text), u"€ ");
}

TEST_F(ConnectData, AnotherUuidIsAnotherConversation) {
  const Bytes first = container(kIdUuid, Bytes(16, 1)), other = container(kIdUuid, Bytes(16, 2));
  ASSERT_EQ(receive(first + first), RCV_OK);
  zop_settings.no_uuid_check = 2;
  EXPECT_EQ(receive(other), RCV_OK);
  EXPECT_FALSE(contains(error_file(), "Mismatch"));
  zop_settings.no_uuid_check = 1;
  EXPECT_EQ(receive(other), RCV_OK);
  EXPECT_TRUE(contains(error_file(), "Mismatch between zop uuid's detected:"));
  zop_settings.no_uuid_check = 0;
  EXPECT_EQ(receive(other), RCV_SYSTEM_FAILURE);
}

TEST_F(ConnectData, ClaimedLengthsTakeNoMemory) {
  for (const u16 id : {kIdIssuedTicket, kIdCodePageList, kIdObjectList, kIdStructureDescription}) {
    connect();
    EXPECT_EQ(receive_unended(claim(id, 0xFFFFFFF0)), RCV_CLOSED);
  }
  u32 highest;
  rstg_stat(nullptr, nullptr, nullptr, &highest);
  EXPECT_LT(highest, 1u << 20);
}

// Whatever the partner sends before that.
TEST_F(ConnectData, TheProgramsOwnClientIdGoesOutAndThePartnersStays) {
  for (const u16 form : {kIdClientId, kIdExtendedClientId}) {
    ASSERT_EQ(ZopSetClientIdExU(handle, "own", 3), ZOP_OK);
    ASSERT_EQ(receive(container(form, {7, 8})), RCV_OK);
    transport->pieces.clear();
    ASSERT_EQ(zopext_connect(handle), ZOPIO_OK);
    ASSERT_EQ(zopext_ThConnect(handle), ZOPIO_OK);
    ox_zopflush(handle);
    EXPECT_EQ(transport->written(), container(kIdExtendedClientId, bytes_of("own")));
    u8 received[4];
    u32 size = sizeof received;
    const auto get = form == kIdClientId ? ZopGetClientIdU : ZopGetClientIdExU;
    ASSERT_EQ(get(handle, received, &size), ZOP_OK);
    EXPECT_EQ(Bytes(received, received + size), (Bytes{7, 8}));
  }
}

TEST_F(ConnectData, AHandlerWithoutAConnectionSaysSo) {
  zop_set_trace(0, 1);
  EXPECT_EQ(ox_zopidle_timeout(999, 4), ZOPGET_NO_HANDLE);
  EXPECT_TRUE(contains(trace_file(), "ZOP ox_zopidle_timeout> handle 999 not referenced"));
}

TEST_F(ConnectData, TheProgramsIdsGoOut) {
  ASSERT_EQ(zop_set_trans_id(handle, u"KEY", 3), ZOPGET_OK);
  ASSERT_EQ(ZopSetClientIdExU(handle, "id", 2), ZOP_OK);
  ASSERT_EQ(zopext_connect(handle), ZOPIO_OK);
  EXPECT_TRUE(connection().client_id.due_at_the_end);
  ASSERT_EQ(zopext_ThConnect(handle), ZOPIO_OK);
  ASSERT_EQ(zopext_ThConnect(handle), ZOPIO_OK);
  ox_zopflush(handle);
  EXPECT_EQ(transport->written(), container(kIdEnqueueKey, bytes_of(u"KEY")) +
                                      container(kIdExtendedClientId, bytes_of("id")));
}

}  // namespace connect_data_reader_test
