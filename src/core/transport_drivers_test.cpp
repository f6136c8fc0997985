#include "core/transport_drivers.h"

#include "core/connection_buffer.h"
#include "core/test_transport.h"
#include "core/uuids.h"
#include "tables/scarce_memory.h"

namespace transport_drivers_test {

using TransportDrivers = ConnectionTest;

TEST_F(TransportDrivers, ATypeWithoutADriverCannotBeOpened) {
  const ScriptedTransport transport;
  zopio_register_driver(kConnectionTypes, transport.driver);
  for (const u32 type : {5u, 19u, 0xFFFFFFFFu}) {
    EXPECT_EQ(open_test_connection(type), 0u);
    EXPECT_EQ(last_error().io_error, ZOPIO_ERROR_ILL_TYPE);
    EXPECT_EQ(ox_zopaccept(type, nullptr, 0), 0u);
    EXPECT_EQ(last_error().io_error, ZOPIO_ERROR_ILL_TYPE);
  }
  EXPECT_TRUE(transport.calls.empty());
  EXPECT_TRUE(contains(error_file(), "Error ZOPIO_ERROR_ILL_TYPE in oxzopio : "));
}

TEST_F(TransportDrivers, EachEventChangesItsPartOfTheConnection) {
  const struct {
    DriverEvent event;
    bool (*holds)(const ZopCntl&);
  } cases[] = {
      {kEventApplicationServer, [](auto& c) { return c.partner.is_application_server; }},
      {kEventDeltaOff, [](auto& c) { return c.delta.off; }},
      {kEventMessageEnded, [](auto& c) { return !c.state.message_started; }},
      {kEventStatisticsOff, [](auto& c) { return c.statistics.off; }},
      {kEventBroken, [](auto& c) { return c.state.broken.get(); }},
      {kEventFullLengths, [](auto& c) { return c.full_lengths; }},
      {kEventOneByteCharacters,
       [](auto& c) {
         return c.format.char_size == 1 && c.format.code_page == code_page_of(u"1100");
       }},
      {kEventFourByteCharacters, [](auto& c) { return c.format.first_char_size == 4; }},
      {kEventFrontEndCharacters,
       [](auto& c) {
         return c.format.char_size == 1 && c.format.code_page == code_page_of(u"4103");
       }},
      {kEventTwoByteCharacters, [](auto& c) { return c.format.char_size == 2; }},
      {kEventServer, [](auto& c) { return c.role == kRoleServer; }},
      {kEventClient, [](auto& c) { return c.role == kRoleClient; }},
      {kEventDefaultConversion, [](auto& c) { return c.conversion.replacement == u'?'; }},
      {kEventTraceOn, [](auto& c) { return c.traced.get(); }},
      {kEventCreateUuid, [](auto& c) { return c.has_uuid && !zop_uuid_is_null(&c.uuid); }},
      {kEventTypeInformation, [](auto& c) { return c.type_information.length == 64; }},
  };
  ScriptedTransport transport;
  ZopCntl& connection = block_of(transport.open());
  ox_zopwrite(connection.handle, "x", 1);
  zop_settings.replacement_char = u'?';
  for (const auto& [event, holds] : cases) {
    EXPECT_FALSE(holds(connection)) << event;
    EXPECT_EQ(ox_drvstate(&connection.driver, event), 0) << event;
    EXPECT_TRUE(holds(connection)) << event;
  }
  EXPECT_TRUE(contains(trace_file(), "UUID: ox_drvstate create uuid {"));
}

TEST_F(TransportDrivers, EventsThatCannotBeCarriedOut) {
  ScriptedTransport transport;
  const ZOP_HANDLE handle = transport.open();
  ZopDriverBlock* block = zop_get_drvblock(handle);
  EXPECT_EQ(ox_drvstate(block, 18), 0);
  EXPECT_EQ(ox_drvstate(block, -1), 0);
  {
    const ScarceMemory none(0);
    EXPECT_EQ(ox_drvstate(block, kEventTypeInformation), 2);
  }
  ox_zopfree(handle, u"test", __LINE__);
  EXPECT_EQ(ox_drvstate(block, kEventTraceOn), 1);
  EXPECT_EQ(last_error().io_error, ZOPIO_ERROR_NOHANDLE);
  EXPECT_EQ(zop_drv_resize_buffer(block, 10), 1);
}

TEST_F(TransportDrivers, ADriverPutsAndTakesAllBytesOrNone) {
  ScriptedTransport transport(4);
  transport.serve({1, 2, 3});
  const ZOP_HANDLE handle = transport.open();
  ZopDriverBlock* block = zop_get_drvblock(handle);
  EXPECT_EQ(zop_drv_buffer_put(block, "abcde", 5), 1);
  EXPECT_EQ(zop_drv_buffer_put(block, "abcd", 4), 0);
  ox_zopwrite(handle, "e", 1);
  ox_zopread(handle, nullptr, 1);
  EXPECT_EQ(transport.written(), (Bytes{'a', 'b', 'c', 'd', 'e'}));
  const u8* bytes;
  EXPECT_EQ(zop_drv_buffer_take(block, &bytes, 3), 1);
  ASSERT_EQ(zop_drv_buffer_take(block, &bytes, 2), 0);
  EXPECT_EQ(Bytes(bytes, bytes + 2), (Bytes{2, 3}));
}

TEST_F(TransportDrivers, ADriverAsksAboutItsConnectionUntilThatIsFreed) {
  ScriptedTransport transport;
  ZopCntl& connection = block_of(transport.open());
  ZopDriverBlock* block = &connection.driver;
  const auto switches = [&] {
    return std::pair(zop_drv_trace_on(block), zop_drv_test_flag(block));
  };
  EXPECT_EQ(switches(), std::pair(0, 0));
  connection.traced = true;
  EXPECT_EQ(switches(), std::pair(1, 0));
  connection.driver_flag = true;
  EXPECT_EQ(switches(), std::pair(1, 1));

  connection.format = {.version = 3,
                       .byte_order = 2,
                       .float_format = 1,
                       .character_form = 5,
                       .header_code_page = code_page_of(u"4102")};
  u8 head[8];
  ASSERT_EQ(zop_drv_transport_head(block, head), 0);
  EXPECT_EQ(Bytes(head, head + 8), (Bytes{3, 2, 1, 5, 4, 1, 0, 2}));

  ox_zopfree(connection.handle, u"test", __LINE__);
  EXPECT_EQ(zop_drv_transport_head(block, head), 1);
  EXPECT_EQ(switches(), std::pair(0, 0));
  EXPECT_EQ(last_error().io_error, ZOPIO_ERROR_NOHANDLE);
}

}  // namespace transport_drivers_test
