#include "api/connection_attributes.h"

#include "api/test_library.h"
#include "core/playback_driver.h"
#include "zop/zop.h"

namespace connection_attributes_test {

class ConnectionAttributes : public LibraryTest {
 protected:
  ConnectionAttributes() {
    set_text(connection.partner.host, u"application.example");
    set_text(connection.logon.client, u"100");
    set_text(connection.logon.user, u"OWN");
    set_text(connection.logon.language, u"D");
    set_text(connection.statistics.caller, u"CALLER");
    set_text(connection.statistics.caller_client, u"200");
    connection.partner.system_number = 7;
    connection.role = kRoleClient;
  }
  ZOP_ATTRIBUTES attributes_as(TextView kind) {
    set_text(connection.partner.kind, kind);
    ZOP_ATTRIBUTES attributes;
    EXPECT_EQ(ZopGetAttributesU(handle, &attributes), ZOP_OK);
    return attributes;
  }

  ScriptedTransport transport;
  const ZOP_HANDLE handle = transport.open();
  ZopCntl& connection = block_of(handle);
};

TEST_F(ConnectionAttributes, OfASystem) {
  set_text(connection.partner.system_id, u"PRD");
  const ZOP_ATTRIBUTES a = attributes_as(u"3");
  EXPECT_EQ(text_of(a.dest), u"PARTNER");
  EXPECT_FALSE(text_of(a.own_host).empty());
  EXPECT_EQ(text_of(a.partner_host), u"application.example");
  EXPECT_EQ(text_of(a.systnr), u"07");
  EXPECT_EQ(text_of(a.sysid), u"PRD");
  EXPECT_EQ(text_of(a.user), u"OWN");
  EXPECT_EQ(text_of(a.iso_language), u"DE");
  EXPECT_EQ(text_of(a.own_codepage), u"4103");
  EXPECT_EQ(text_of(a.conversation_id), u"12345678");
  EXPECT_EQ(text_of(a.partner_char_size), u"2");
  EXPECT_EQ(a.password_state[0], u' ');

  connection.logon.password_state_known = true;
  for (const auto& [state, letter] : {std::pair{2, u'M'}, {0, u'O'}, {-2, u'N'}, {5, u' '}}) {
    connection.logon.password_state = state;
    EXPECT_EQ(attributes_as(u"3").password_state[0], letter);
  }
}

TEST_F(ConnectionAttributes, OfAServerNameTheCallerWhereItHasTold) {
  connection.role = kRoleServer;
  const ZOP_ATTRIBUTES a = attributes_as(u"2");
  EXPECT_EQ(text_of(a.user), u"CALLER");
  EXPECT_EQ(text_of(a.client), u"200");
  EXPECT_EQ(text_of(a.sysid), u"applicat");
  EXPECT_EQ(text_of(a.systnr), u"  ");
}

TEST_F(ConnectionAttributes, OfAProgramHaveNoLogon) {
  set_text(connection.partner.host, std::u16string(2000, u'h'));
  const ZOP_ATTRIBUTES a = attributes_as(u"R");
  EXPECT_EQ(text_of(a.sysid), u"(extern)");
  EXPECT_EQ(text_of(a.user), std::u16string(12, u' '));
  EXPECT_EQ(text_of(a.partner_host).size(), 100u);
}

TEST_F(ConnectionAttributes, OfNoConnectionAreZeros) {
  ZOP_ATTRIBUTES a = attributes_as(u"3");
  EXPECT_EQ(ZopGetAttributesU(handle + 1, &a), ZOP_FAILURE);
  EXPECT_EQ(a.role[0], 0);
  EXPECT_EQ(ZopGetAttributesU(handle, nullptr), ZOP_FAILURE);
  connection.outer_handle = handle + 1;
  EXPECT_EQ(ZopGetAttributesU(handle, &a), ZOP_FAILURE);
}

TEST_F(ConnectionAttributes, ASetCodePageIsAnnouncedWithTheNextMessage) {
  VEM_UC own[5], header[5], partner[5], replacement;
  u32 mode, size;
  const auto set = [&](const VEM_UC* page) {
    connection.state.message_started = true;
    const ZOP_RC rc = ZopSetCodePageU(handle, page);
    EXPECT_EQ(connection.state.message_started, rc != ZOP_OK);
    EXPECT_EQ(ZopGetCodePagesInfoU(handle, own, header, partner, &replacement, &mode, &size), 0);
    return rc;
  };
  EXPECT_EQ(set(u"120"), ZOP_OK);
  EXPECT_EQ(set(u"11000"), ZOP_INVALID_PARAMETER);
  EXPECT_EQ(set(nullptr), ZOP_INVALID_PARAMETER);
  EXPECT_EQ(set(u"*"), ZOP_OK);
  EXPECT_EQ(text_of(partner), u"0120");  // which has told none yet
  connection.format.header_received = true;
  connection.format.header_code_page = code_page_of(u"1140");
  EXPECT_EQ(set(u"*"), ZOP_OK);
  EXPECT_EQ(text_of(partner), u"1140");
  EXPECT_EQ(text_of(own), u"4103");
  EXPECT_EQ(std::tuple(replacement, mode, size), std::tuple(u'#', 1u, 2u));
  EXPECT_EQ(ZopSetCodePageU(0, u"1100"), ZOP_INVALID_HANDLE);
  EXPECT_EQ(ZopGetCodePagesInfoU(handle, own, header, partner, &replacement, nullptr, &size),
            ZOP_INVALID_PARAMETER);
}

struct SeenInAUnit {
  void* context;
  u32 inherited;
  ZOP_HANDLE outer;
  ZOP_ATTRIBUTES attributes;
} seen;

ZOP_RC look_around(ZOP_HANDLE playback) {
  ZopGetAttachedContextU(playback, &seen.context, &seen.inherited);
  ZopIoCtlU(playback, ZOP_IOCTL_OUTER_HANDLE, 0, nullptr, sizeof seen.outer, &seen.outer);
  ZopGetAttributesU(playback, &seen.attributes);
  ZopGetDataU(playback, nullptr, nullptr);
  return ZopSendDataU(playback, nullptr, nullptr);
}

TEST_F(ConnectionAttributes, AReplayedCallSeesTheConnectionThatBroughtIt) {
  int mine;
  void* context;
  u32 inherited = 9;
  EXPECT_EQ(ZopGetAttachedContextU(handle, &context, &inherited), ZOP_FAILURE);
  EXPECT_EQ(inherited, 0u);
  ASSERT_EQ(ZopAttachContextU(handle, nullptr, nullptr, &mine), ZOP_OK);

  ZopInstallFunctionU(u"Z_LOOK", look_around, nullptr);
  const ITAB_H unit = ItCreateU(u"UNIT", kPlaybackChunk, 0, 0);
  EXPECT_EQ(ox_ZopPlaybackCall(u"Z_LOOK", nullptr, nullptr, unit, nullptr, 0, handle), ZOP_OK);
  EXPECT_EQ(ox_ZopPlayback(unit, 0, handle), ZOP_OK);
  ItDeleteU(unit);
  EXPECT_EQ(seen.context, &mine);
  EXPECT_EQ(seen.inherited, 1u);
  EXPECT_EQ(seen.outer, handle);
  EXPECT_EQ(text_of(seen.attributes.dest), u"PARTNER");

  ZOP_ON_HANDLE on_close, on_free;
  EXPECT_EQ(ZopDetachContextU(handle, &on_close, &on_free, &context), ZOP_OK);
  EXPECT_EQ(context, &mine);
  EXPECT_EQ(ZopGetAttachedContextU(handle, &context, nullptr), ZOP_FAILURE);
}

}  // namespace connection_attributes_test
