#include "core/connection_queries.h"

#include "core/connection_buffer.h"
#include "core/container_writer.h"
#include "core/test_transport.h"

namespace connection_queries_test {

using ConnectionQueries = ConnectionTest;

TEST_F(ConnectionQueries, SearchesFindOpenClientsAndFreeBrokenOnes) {
  ScriptedTransport transport;
  const ZOP_HANDLE server = transport.accept();
  const ZOP_HANDLE first = transport.open(), second = transport.open(), third = transport.open();
  const u32 other_group = 1;
  EXPECT_EQ(zop_find_by_driver_info(kTypeGateway, {'1', '2', '3', '4', '5', '6', '7', '8'}),
            server);
  EXPECT_EQ(zop_get_globals()->current.handle, server);
  EXPECT_EQ(zop_find_by_driver_info(kTypeGateway, {'1'}), 0u);
  EXPECT_EQ(zop_count_open_handles(u"PARTNER", 7, nullptr), 3u);
  EXPECT_EQ(zop_count_open_handles(u"PART", 4, nullptr), 0u);
  EXPECT_EQ(zop_count_open_handles(nullptr, 0, &other_group), 0u);

  block_of(first).state.broken = block_of(third).state.broken = true;
  EXPECT_EQ(zop_find_open_handle(u"TEST", 4, 0), 0u);
  EXPECT_EQ(zop_find_open_handle(u"TEST", 4, 0), second);
  EXPECT_EQ(zop_count_open_handles(nullptr, 0, nullptr), 1u);
  EXPECT_EQ(zop_get_cntl(third), nullptr);
}

TEST_F(ConnectionQueries, ASearchTakesNoBufferFromATransportThatWaits) {
  ScriptedTransport transport;
  const ZOP_HANDLE handle = transport.open();
  transport.serve({1});
  transport.during["read"] = [&] {
    block_of(handle).state.broken = true;
    EXPECT_EQ(zop_count_open_handles(nullptr, 0, nullptr), 0u);
  };
  EXPECT_EQ(ox_zopread(handle, nullptr, 1), ZOPIO_OK);
}

TEST_F(ConnectionQueries, TheLayoutVariantCanBeSwitchedOn) {
  ScriptedTransport transport;
  const ZOP_HANDLE handle = transport.open();
  block_of(handle).layout_variant = false;
  bool variant = true;
  EXPECT_EQ(zop_get_layout_flag(handle, &variant), ZOP_OK);
  EXPECT_FALSE(variant);
  EXPECT_EQ(zop_set_layout_flag(handle), ZOP_OK);
  zop_get_layout_flag(handle, &variant);
  EXPECT_TRUE(variant);
  EXPECT_EQ(zop_set_layout_flag(99), ZOP_INVALID_HANDLE);
  EXPECT_EQ(zop_get_layout_flag(99, &variant), ZOP_INVALID_HANDLE);
}

TEST_F(ConnectionQueries, DescribesAHandle) {
  ScriptedTransport transport;
  EXPECT_EQ(zop_dump_handle(0), nullptr);
  ZopOpenInfo info = ZopOpenInfo::blank();
  set_padded(info.host, u"hostA");
  const ZOP_HANDLE handle = transport.open(info);
  EXPECT_EQ(TextView(zop_dump_handle(0)),
            u" 1 TEST             EXT  0 16000 00/???"
            u"/????"
            u"/1100 LZ    hostA           "
            u"0000> <0000 :0003       12345678");
  EXPECT_EQ(TextView(zop_dump_handle(1)), u" 2");
  EXPECT_EQ(zop_dump_handle(31), nullptr);

  VEM_UC text[65];
  char area[kDriverInfoSize];
  transport.conversation = std::string(64, 'x');
  ox_zopinfo(handle, text, area);
  EXPECT_EQ(TextView(text), u"EXT/" + std::u16string(60, u'x'));
  ox_zopinfo(99, text, area);
  EXPECT_EQ(TextView(text), u"????");
}

TEST_F(ConnectionQueries, TheLastBufferIsDumpedWithoutItsSecrets) {
  ScriptedTransport transport;
  const ZOP_HANDLE handle = transport.open();
  block_of(handle).handshake_received = 523;
  ox_zopput(handle, kIdUser, "ALICE", 5);
  ox_zopput(handle, kIdPassword, "QQQQQQ", 6);
  ox_zopput_end(handle);
  zop_dump_last_buffer(handle);
  EXPECT_EQ(trace_file(), "");
  zop_debug_level = kBufferDumpLevel;
  zop_dump_last_buffer(handle);
  EXPECT_TRUE(contains(trace_file(), "[1] ZOP last sent buffer (leng: 29)\n"));
  EXPECT_TRUE(contains(trace_file(), "ALICE"));
  EXPECT_FALSE(contains(trace_file(), "QQ"));
}

}  // namespace connection_queries_test
