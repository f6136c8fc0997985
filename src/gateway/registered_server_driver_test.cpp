#include "core/connection_memory.h"
#include "gateway/test_gateway_drivers.h"

namespace registered_server_driver_test {

using stand_in::Bytes;

struct RegisteredDriverTest : GatewayDriverTest {
  RegisteredDriverTest() {
    ZopRegistration registration = {.program_id = u"ORDERS", .gateway_host = u"127.0.0.1"};
    set_text(registration.gateway_service, port());
    server = &block_of(ox_zopaccept(kTypeRegistered, &registration, 0));
    block = &server->driver;
    info.application_server = u' ';
    info.kind = u'R';
    set_text(options.host, u"ORDERS");
  }

  i32 listen() { return zop_reg_listen(block, buffer, sizeof buffer, &received); }
  i32 read() { return zop_reg_read(block, buffer, sizeof buffer, &received); }

  // A client sends its first data and so many bytes in all, and waits for the answer.
  ZopDriverBlock* call(u32 length) {
    EXPECT_EQ(listen(), -1);
    ZopCntl& client = block_of(open());
    std::fill_n(client.io.cursor, 100, 'x');
    EXPECT_EQ(zop_cpix_write(&client.driver, client.io.start, length, 1), 0);
    EXPECT_EQ(zop_cpix_listen(&client.driver, buffer, sizeof buffer, &received), -1);
    return &client.driver;
  }

  ZopCntl* server;
  ZopDriverBlock* block;
  u8 buffer[200] = {};
  u32 received = 0;
};

TEST_F(RegisteredDriverTest, ACallersLogonAndWishForATraceEndWithItsConversation) {
  info.trace = u'X';
  call(75 + 3);
  ASSERT_EQ(read(), 0);
  EXPECT_EQ(std::string(buffer, buffer + received), "xxx");
  EXPECT_TRUE(server->traced);
  server->has_uuid = true;
  set_text(server->logon.user, u"ADMIN");
  ASSERT_EQ(zop_reg_flush_write(block), 0);
  EXPECT_EQ(listen(), -1);
  EXPECT_FALSE(server->traced || server->has_uuid);
  EXPECT_EQ(narrowed(server->logon.user), "");
}

TEST_F(RegisteredDriverTest, NothingThatACallerHasToldOfItselfIsTakenForTheNextOnes) {
  call(80);
  ASSERT_EQ(read(), 0);
  set_text(server->statistics.caller, u"ADMIN");
  set_text(server->statistics.caller_client, u"000");
  set_text(server->enqueue_key, u"HIS-LOCKS");
  server->partner.name_length = set_text(server->partner.name, u"HIS-DEST");
  server->partner.unicode_metadata = UnicodeMetadata::kNotOffered;
  server->client_id = {.bytes = {static_cast<u8*>(zop_resize(nullptr, 8)), 8}};
  server->format.header_received = server->format.tunnels_unicode = true;
  server->format.first_char_size = server->xml_options = 1;
  server->statistics.stat_level = kStatisticsInTrace;
  server->conversion.off = server->conversion.set_by_program = true;
  const u32 own_replacement = std::exchange(server->conversion.replacement, u32{0x21});
  ASSERT_EQ(zop_reg_flush_write(block), 0);
  EXPECT_EQ(narrowed(server->statistics.caller), "ADMIN");  // the program may still ask
  EXPECT_FALSE(server->conversion.off || server->conversion.set_by_program);

  server->exclusive = true;
  server->calls.functions = 64;  // left by longjmp, for example
  EXPECT_EQ(listen(), -1);
  EXPECT_EQ(server->calls.functions, 0u);
  EXPECT_EQ(narrowed(server->statistics.caller), "");
  EXPECT_EQ(narrowed(server->statistics.caller_client), "");
  EXPECT_EQ(narrowed(server->enqueue_key), "");
  EXPECT_EQ(narrowed(server->partner.name), "");
  EXPECT_EQ(server->partner.name_length, 0u);
  EXPECT_EQ(server->partner.unicode_metadata, UnicodeMetadata::kNotProbed);
  EXPECT_EQ(server->client_id.bytes.length, 0u);
  EXPECT_FALSE(server->format.header_received || server->format.tunnels_unicode);
  EXPECT_EQ(server->format.first_char_size, 2);
  EXPECT_EQ(server->xml_options, 0);
  EXPECT_EQ(server->statistics.stat_level, 0u);
  EXPECT_FALSE(server->exclusive);
  EXPECT_EQ(server->conversion.replacement, own_replacement);

  set_text(server->enqueue_key, u"THE-PROGRAMS");
  EXPECT_EQ(listen(), -1);
  EXPECT_EQ(narrowed(server->enqueue_key), "THE-PROGRAMS");
}

TEST_F(RegisteredDriverTest, AnOpenReachesNobody) {
  EXPECT_EQ(zop_cpix_reg_ops.open(server, &info, block, &options), 0);
  EXPECT_EQ(cpic::conversations_in_use(), 1);
}

TEST_F(RegisteredDriverTest, ACutLogonRecordIsNoMessage) {
  call(10);
  EXPECT_EQ(read(), 1);
  EXPECT_EQ(last_error().io_error, ZOPIO_ERROR_NO_DATA);
  EXPECT_EQ(message(), "CPIC-CALL: 'CMRCV'\nno login data received\n");
}

TEST_F(RegisteredDriverTest, AConversationEndsWithTheReplyUnlessSomethingKeepsIt) {
  call(80);
  ASSERT_EQ(read(), 0);
  const auto is_kept = [&] { return zop_reg_flush_write(block) == 0 && block->cpix.conv_active; };
  server->calls.awaited = 1;
  EXPECT_TRUE(is_kept());
  server->calls.awaited = 0;
  server->exclusive = true;
  EXPECT_TRUE(is_kept());
  server->exclusive = false;
  zop_cpix_option(block, kOptionHandshakeReceived, 0x0B);
  EXPECT_TRUE(is_kept());
  zop_cpix_option(block, kOptionHandshakeReceived, 0x20B);
  EXPECT_FALSE(is_kept());
  EXPECT_EQ(cpic::conversations_in_use(), 2);  // the registration and the client
}

TEST_F(RegisteredDriverTest, AnIdleRegistrationIsRenewed) {
  EXPECT_EQ(listen(), -1);
  EXPECT_EQ(listen(), -1);
  block->cpix.last_time -= zop_settings.max_registered_idle_s;
  EXPECT_EQ(listen(), -1);
  call(80);
  EXPECT_EQ(requests(stand_in::kStopWaiting).size(), 1u);
  EXPECT_EQ(requests(stand_in::kWait).size(), 2u);
  EXPECT_EQ(read(), 0);
}

TEST_F(RegisteredDriverTest, TheIdleCheckCanBeSwitchedOff) {
  zop_settings.max_registered_idle_s = 0;
  EXPECT_EQ(listen(), -1);
  EXPECT_EQ(listen(), -1);
  call(80);
  EXPECT_EQ(requests(stand_in::kStopWaiting).size(), 0u);
  EXPECT_EQ(read(), 0);
}

TEST_F(RegisteredDriverTest, ARegistrationThatIsGoneLeavesTheNextOwnerOfItsHandleAlone) {
  ASSERT_EQ(listen(), -1);
  u32 total, cancelled;
  ASSERT_EQ(zop_cpix_cancel_register_server(u"ORDERS", u"127.0.0.1", port().c_str(), &total,
                                            &cancelled, nullptr),
            0);
  EXPECT_EQ(read(), 1);
  EXPECT_EQ(last_error().io_error, ZOPIO_ERROR_CANCELLED);
  ASSERT_TRUE(gateway.await_connections(0));

  ZopRegistration registration = {.program_id = u"OTHER", .gateway_host = u"127.0.0.1"};
  set_text(registration.gateway_service, port());
  const ZopCntl& other = block_of(ox_zopaccept(kTypeRegistered, &registration, 0));
  ASSERT_EQ(other.driver.cpix.reg_handle, block->cpix.reg_handle);
  EXPECT_EQ(listen(), 1);
  zop_cpix_close(block);
  EXPECT_EQ(cpic::conversations_in_use(), 1);
}

}  // namespace registered_server_driver_test
