#include "call/logon_ticket_check.h"

#include "core/test_containers.h"
#include "core/test_transport.h"
#include "core/text_conversion.h"
#include "tables/checksums_and_digest.h"

namespace logon_ticket_check_test {

using LogonTicketCheck = ConnectionTest;

const Bytes kUnwritten(kTicketCheckSize, 0xEE);

Bytes check_of(const TicketFields& fields, const Bytes& key = {}) {
  Bytes check = kUnwritten;
  const bool made = zop_make_ticket(fields, key.data(), key.size(), check.data());
  EXPECT_EQ(made, check != kUnwritten);
  return check;
}

Bytes digest_of(const Bytes& bytes) {
  u32 words[5];
  ox_Sha1(bytes.data(), bytes.size(), words, 64);
  Bytes check;
  for (const u32 word : words) check = check + big_endian_16(word >> 16) + big_endian_16(word);
  return check + Bytes(4);
}

TEST_F(LogonTicketCheck, CoversTheFieldsInUtf8TheKeyAndFourZeros) {
  EXPECT_EQ(check_of({}), digest_of(Bytes(4)));
  EXPECT_EQ(check_of({u"ä", u"", TextView(u"bcd", 2), u"", u"", u"", u"", u"z"}, {1, 2}),
            digest_of({0xC3, 0xA4, 'b', 'c', 'z', 1, 2, 0, 0, 0, 0}));
}

TEST_F(LogonTicketCheck, WritesNothingForWhatItCannotCoverWhole) {
  const std::u16string text(500, u'a');
  EXPECT_NE(check_of({text, text}, Bytes(20)), kUnwritten);
  EXPECT_EQ(check_of({text, text}, Bytes(21)), kUnwritten);
  EXPECT_EQ(check_of({text, text, text}), kUnwritten);
  EXPECT_EQ(check_of({std::u16string(512, u'a')}), kUnwritten);
  EXPECT_EQ(check_of({u"\xD800"}), kUnwritten);
}

TEST_F(LogonTicketCheck, SenderAndReceiverAgreeInThePartnersCodePage) {
  ox_cnvrscp_init();
  ScriptedTransport transport;
  ZopCntl& connection = block_of(transport.open());
  connection.own_code_page = code_page_of(u"4103");
  connection.format.char_size = 1;
  connection.format.code_page = code_page_of(u"1100");
  const Bytes travelled = {0xE4, 'b'};
  Bytes sent = kUnwritten, received = kUnwritten;
  EXPECT_TRUE(ox_MakeTicketSnd(connection.handle, {u"ä", u"b"}, "key", 3, sent.data()));
  EXPECT_TRUE(ox_MakeTicketRcv({travelled}, "key", 3, received.data()));
  EXPECT_EQ(sent, received);
  EXPECT_FALSE(ox_MakeTicketSnd(0, {}, nullptr, 0, sent.data()));
}

}  // namespace logon_ticket_check_test
