#include "core/connection_options.h"

#include <numeric>

#include "core/test_transport.h"
#include "core/uuids.h"

namespace connection_options_test {

struct ConnectionOptions : ConnectionTest {
  const ZopCntl& opened(ZopOpenOptions* options = nullptr) {
    return block_of(transport.open(info, options));
  }
  ScriptedTransport transport;
  ZopOpenInfo info = ZopOpenInfo::blank();
};

TEST_F(ConnectionOptions, UserAndPasswordAreUpperCasedUnlessTheirCaseIsKept) {
  set_padded(info.user, u"jürgen k");
  EXPECT_EQ(text_of(opened().logon.password), u"");
  set_padded(info.password, u"geheim12");
  set_padded(info.client, u"00");
  const LogonData& upper = opened().logon;
  EXPECT_EQ(text_of(upper.user), u"JÜRGEN K");
  EXPECT_EQ(text_of(upper.password), u"GEHEIM12");
  EXPECT_EQ(text_of(upper.client), u"00");
  EXPECT_TRUE(upper.scramble_password);

  ZopOpenOptions options = {.keep_case = 1};
  const LogonData& kept = opened(&options).logon;
  EXPECT_EQ(text_of(kept.user), u"jürgen k");
  EXPECT_EQ(text_of(kept.password), u"geheim12");
}

TEST_F(ConnectionOptions, FieldsThatAreFullEndWithinTheirPlaces) {
  ZopOpenOptions options = {};
  std::ranges::fill(options.host, u'h');
  std::ranges::fill(options.gateway_host, u'g');
  std::ranges::fill(info.tp_host, u't');
  set_padded(info.client, u"001");
  const PartnerIdentity& partner = opened(&options).partner;
  EXPECT_EQ(TextView(partner.host), std::u16string(2049, u'h'));
  EXPECT_EQ(partner.tp_host_length, 32u);
}

TEST_F(ConnectionOptions, CharacterSizeAndConversionErrors) {
  zop_settings.system_code_page = code_page_of(u"1401");
  zop_settings.replacement_char = 0xFFFD;
  const struct {
    VEM_UC size, errors;
    const VEM_UC* digits;
    u8 char_size, ignore_errors;
    u32 replacement;
  } cases[] = {{u' ', u' ', u"", 1, 1, u'#'},     {u'2', u' ', u"", 2, 1, 0xFFFD},
               {u'4', u' ', u"", 4, 1, u'#'},     {u'?', u'd', u"", 2, 0, 0xFFFD},
               {u'1', u'x', u"2a 1", 1, 1, 0x2A}, {u'2', u'X', u"0001F600", 2, 1, 0x1F600},
               {u'1', u'X', u"", 1, 1, u'#'},     {u'2', u'X', u"0", 2, 1, 0xFFFD}};
  for (const auto& one : cases) {
    info.partner_char_size = one.size;
    info.conversion_errors = one.errors;
    set_padded(info.replacement, one.digits);
    const ZopCntl& connection = opened();
    EXPECT_EQ(connection.format.char_size, one.char_size);
    EXPECT_EQ(connection.format.code_page == code_page_of(u"1401"), one.char_size == 1);
    EXPECT_EQ(connection.conversion.ignore_errors, one.ignore_errors);
    EXPECT_EQ(connection.conversion.replacement, one.replacement);
  }
}

TEST_F(ConnectionOptions, EachBitOfTheMaskHasItsEffect) {
  const ScriptedTransport shared_memory(100, kTypeSharedMemory);
  const struct {
    const VEM_UC* mask;
    bool (*holds)(const ZopCntl&);
  } cases[] = {
      {u"1", [](auto& c) { return c.delta.off; }},
      {u"2", [](auto& c) { return c.statistics.stat_level == 3; }},
      {u"4", [](auto& c) { return c.no_compression && c.compression_level == kAllowsCutLines; }},
      {u"00000010", [](auto& c) { return c.driver_id == kTypeSharedMemory; }},
      {u"80", [](auto& c) { return c.delta.trace_level == 2; }},
      {u"200", [](auto& c) { return c.format.code_page == code_page_of(u"8000"); }},
      {u"400", [](auto& c) { return c.logon_options.extended_debugger; }},
      {u"1868", [](auto& c) { return c.logon_options.others == 0x18E; }},
  };
  info.language = u'J';
  const ZopCntl& plain = opened();
  for (const auto& [mask, holds] : cases) {
    set_padded(info.bitmask, mask);
    EXPECT_FALSE(holds(plain)) << zop_parse_partner_bitmask(&info);
    EXPECT_TRUE(holds(opened())) << zop_parse_partner_bitmask(&info);
  }
}

TEST_F(ConnectionOptions, HandshakesAreKeptAsTheyTravelledEvenWithoutCompression) {
  zop_settings.no_compress = true;
  transport.driver.option = [](ZopDriverBlock*, u32, u32 value) { return value | 0x100; };
  const ZopCntl& connection = opened();
  EXPECT_EQ(zop_drv_option(connection.handle, kOptionHandshakeToSend, 0x20B), 0x309u);
  EXPECT_EQ(zop_drv_option(connection.handle, kOptionHandshakeReceived, 0x3), 0x101u);
  EXPECT_EQ(connection.handshake_sent, 0x30Bu);
  EXPECT_EQ(connection.handshake_received, 0x3u);
}

TEST_F(ConnectionOptions, ADriverThatWantsFullLengthsGetsNoDeltas) {
  const ZOP_HANDLE handle = transport.open();
  for (const bool wanted : {false, true}) {
    if (wanted) ox_drvstate(zop_get_drvblock(handle), kEventFullLengths);
    bool full_lengths = !wanted;
    EXPECT_EQ(zop_get_option7(handle, &full_lengths), ZOPIO_OK);
    EXPECT_EQ(full_lengths, wanted);
    EXPECT_EQ(zop_delta_enabled(handle), !wanted);
  }
  bool answer;
  EXPECT_FALSE(zop_delta_enabled(99));
  EXPECT_EQ(zop_get_delta_enabled(99, &answer), ZOPIO_ERROR_NOHANDLE);
  EXPECT_EQ(last_error().io_error, ZOPIO_OK);
  EXPECT_EQ(zop_get_option7(99, &answer), ZOPIO_ERROR_NOHANDLE);
  EXPECT_EQ(last_error().io_error, ZOPIO_ERROR_NOHANDLE);
}

TEST_F(ConnectionOptions, AWordEndsAtABlankOrWithItsField) {
  VEM_UC word[] = u"xxxxxx";
  zop_copy_until_blank(word, u"abcdef", 4);
  EXPECT_EQ(text_of(word), u"abcd");
  zop_copy_until_blank(word, u"ab def", 4);
  EXPECT_EQ(text_of(word), u"ab");
}

TEST_F(ConnectionOptions, AServerShowsAUuidInItsClientsByteOrder) {
  Uuid uuid;
  std::iota(uuid.begin(), uuid.end(), 0);
  UuidText text;
  ZopCntl &client = block_of(transport.open()), &server = block_of(transport.accept());
  client.format.byte_order_differs = server.format.byte_order_differs = true;
  EXPECT_TRUE(
      TextView(zop_format_uuid(uuid, text, &client)).starts_with(u"{03020100-0504-0706-08"));
  EXPECT_TRUE(
      TextView(zop_format_uuid(uuid, text, &server)).starts_with(u"{00010203-0405-0607-08"));
}

TEST_F(ConnectionOptions, AskingForACodePageIsTraced) {
  zop_settings.cpic_trace_level = 1;
  CodePage page;
  EXPECT_EQ(GetCodePage(kPageDefault, nullptr), 2);
  GetCodePage(kPagePartner, page.data());
  GetCodePage(9, page.data());
  EXPECT_TRUE(contains(trace_file(), "L-GetCodePage (PCS-CP) rc = 0: 1100\n"));
  EXPECT_TRUE(contains(trace_file(),
                       "L-GetCodePage (?"
                       "?-CP) rc = 0: 4103\n"));
}

}  // namespace connection_options_test
