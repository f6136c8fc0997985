#include "gateway/logon_record.h"

#include "core/gateway_texts.h"
#include "core/test_transport.h"
#include "core/text_conversion.h"

namespace logon_record_test {

struct LogonRecordTest : ConnectionTest {
  LogonRecordTest() { ox_cnvrscp_init(); }
  ZopOpenInfo info = ZopOpenInfo::blank();
};

TEST_F(LogonRecordTest, HoldsTheLogonInEbcdic) {
  set_padded(info.client, u"001");
  set_padded(info.user, u"JÖRG");
  set_padded(info.password, u"SECRET");
  info.language = u'E';
  info.trace = u'X';
  VEM_UC text[76] = {};
  std::ranges::copy(zop_cpix_make_logon_record(info), reinterpret_cast<u8*>(text));
  ox_tosys_from_ebcdic(text, sizeof(EbcdicLogonRecord), sizeof text);
  EXPECT_EQ(text, u"CONNCPIC1   001J#RG        SECRET  E %ZOPCALLTRACE" + std::u16string(25, u'%'));
}

TEST_F(LogonRecordTest, TheMarkerEndsWithTheWishForATrace) {
  ServerMarker marker = {0xE9, 0xD6, 0xD7, 0xF0, 0xF0, 0xF0, 0xF0, 0xF0, 0xF0, 0xF0, 0xF0, 0xF0};
  EXPECT_EQ(zop_cpix_make_marker(info), marker);
  info.trace = u'X';
  marker.back() = 0xE3;
  EXPECT_EQ(zop_cpix_make_marker(info), marker);
}

TEST_F(LogonRecordTest, AServerFindsWhatStandsInFrontOfTheMessage) {
  const EbcdicLogonRecord plain = zop_cpix_make_logon_record(info);
  info.trace = u'X';
  const EbcdicLogonRecord traced = zop_cpix_make_logon_record(info);
  const u8 letter[] = {'T', 1}, ebcdic_letter[] = {0xE3, 1}, container[] = {1, 1};
  const struct {
    std::span<const u8> data;
    u32 length;
    bool trace;
  } cases[] = {{plain, 75, false},
               {traced, 75, true},
               {{traced.data(), 60}, 75, false},
               {{plain.data(), 3}, 75, false},
               {{}, 75, false},
               {letter, 1, true},
               {ebcdic_letter, 1, true},
               {container, 0, false}};
  for (const auto& each : cases) {
    const LogonPrefix prefix = zop_cpix_find_logon_prefix(each.data);
    EXPECT_EQ(prefix.length, each.length) << &each - cases;
    EXPECT_EQ(prefix.asks_for_trace, each.trace) << &each - cases;
  }
}

}  // namespace logon_record_test
