#include "call/connect_header_writer.h"

#include "call/call_hooks.h"
#include "call/test_written_messages.h"
#include "core/connection_memory.h"
#include "core/container_writer.h"
#include "tables/platform_description.h"

namespace connect_header_writer_test {

class ConnectHeaderWriter : public WriterTest {
 protected:
  ConnectHeaderWriter() { zop_hooks.put_connect_header = zop_put_message_start; }

  Bytes first_message() {
    connection().state.message_started = false;
    EXPECT_EQ(ox_zopput_end(handle), ZOPIO_OK);
    return sent_bytes();
  }
  static OwnedText owned(TextView text) {
    auto* data = static_cast<VEM_UC*>(zop_resize(nullptr, 2 * text.size() + 2));
    return {data, static_cast<u32>(text.copy(data, text.size()))};
  }
  static void set_own(SystemInfoField field, TextView text) {
    store_text(ox_GetSysFormat() + field.offset, field.length, text, u' ');
  }
};

TEST_F(ConnectHeaderWriter, TheFirstMessageByteForByte) {
  set_own(kInfoIpAddress, u"");
  set_own(kInfoOwnName, u"");
  EXPECT_EQ(first_message(),
            from_hex("01 01 00 08 01 01 01 05 04 01 00 03 01 01 "
                     "01 03 00 04 00 00 02 0B 01 03 "
                     "01 06 00 0B 04 01 00 03 01 00 02 00 00 00 23 01 06") +
                container(0x0011, bytes_of(u"3")) + container(0x0012, bytes_of(u"640 ")) +
                container(0x0013, bytes_of(u"640 ")) +
                container(0x0006, bytes_of(u"TEST") + Bytes(248)) + container(kIdEnd));
}

TEST_F(ConnectHeaderWriter, OptionalContainersKeepTheirOrder) {
  set_own(kInfoIpAddress, u"192.0.2.1");
  set_own(kInfoOwnName, u"here");
  ZopCntl& c = connection();
  set_text(c.enqueue_key, u"KEY");
  c.wide_area = c.has_uuid = c.conversion.set_by_program = c.conversion.off = true;
  c.statistics.stat_level = 2;
  zop_call_hooks.put_own_name = [](ZOP_HANDLE h) { return ox_zopput(h, kIdProgramName, "", 0); };
  const Containers containers = containers_in(first_message());
  EXPECT_EQ(ids_of(containers),
            (Ids{0x0101, 0x0103, 0x0106, 0x0007, 0x0011, 0x0012, 0x0013, 0x0008, 0x0006, 0x0125,
                 0x0017, 0x0514, 0x0515, 0x0130, 0x0510, 0xFFFF}));
  EXPECT_EQ(containers.at(3).data, bytes_of(u"192.0.2.1      "));
  EXPECT_EQ(containers.at(14).data, Bytes{1});
}

TEST_F(ConnectHeaderWriter, ANarrowPartnerIsToldItsOwnCodePage) {
  use_narrow_partner();
  connection().compression_level = 0;
  EXPECT_EQ(containers_in(first_message()).at(0).data, from_hex("01 01 01 01 01 01 00 00"));
  EXPECT_EQ(connection().compression_level, 0x020Bu);
  ASSERT_EQ(zop_put_front_end_code_page(handle, code_page_of(u"1160")), ZOPIO_OK);
  EXPECT_EQ(sent(), (Containers{{0x0016, bytes_of("1160")}}));
}

TEST_F(ConnectHeaderWriter, SignOnSendsOneProofAndAPasswordOnlyToAnApplicationServer) {
  const struct {
    void (*prepare)(ZopCntl&);
    Ids proof;
  } cases[] = {
      {[](ZopCntl&) {}, {kIdUser, kIdScrambledPassword}},
      {[](ZopCntl& c) { c.logon.scramble_password = false; }, {kIdUser, kIdPassword}},
      {[](ZopCntl& c) { c.partner.is_application_server = false; }, {kIdUser}},
      {[](ZopCntl& c) { c.logon.ticket = owned(u"T"); }, {kIdLogonTicket}},
      {[](ZopCntl& c) { c.logon.certificate = owned(u"C"); }, {kIdCertificate, kIdUser}},
      {[](ZopCntl& c) { c.logon.external_identity = owned(u"I"); },
       {kIdExternalIdentity, kIdExternalIdentityKind, kIdUser}},
      {[](ZopCntl& c) { c.logon.wants_ticket = true; },
       {kIdUser, kIdScrambledPassword, kIdIssuedTicket}},
  };
  for (auto [prepare, expected] : cases) {
    handle = open();
    LogonData& logon = connection().logon;
    set_text(logon.user, u"ME");
    set_text(logon.password, u"PW");
    logon.scramble_password = connection().partner.is_application_server = true;
    prepare(connection());
    ASSERT_EQ(zop_connect_signon(handle, 1), ZOPIO_OK);
    expected.insert(expected.end(), {kIdClient, kIdLanguage, kIdPartnerFlag});
    EXPECT_EQ(ids_of(sent()), expected);
    EXPECT_FALSE(logon.ticket.data || logon.certificate.data || logon.external_identity.data ||
                 logon.wants_ticket);
  }
}

TEST_F(ConnectHeaderWriter, AFrontEndGetsTheProtocolHeaderWithEveryReply) {
  connection().type = kTypeFrontEnd;
  ZopCallCtx back;
  ASSERT_EQ(ZopBackNew(&back, &kNoCallOps, handle, kCallOrdinary, kDetailPlain), ZOPIO_OK);
  EXPECT_EQ(ids_of(sent()), (Ids{kIdProtocolHeader, kIdHandshake, kIdUnicodeHeader, kIdReply}));
}

TEST_F(ConnectHeaderWriter, ATicketIsFreedAlsoWhenItCannotBeSent) {
  connection().logon.ticket = owned(std::u16string(20000, u'x'));
  transport.failures["write"] = ZOPIO_ERROR_DEALLOCATED;
  EXPECT_EQ(zop_connect_signon(handle, 1), ZOPIO_ERROR_DEALLOCATED);
  EXPECT_EQ(connection().logon.ticket.data, nullptr);
}

}  // namespace connect_header_writer_test
