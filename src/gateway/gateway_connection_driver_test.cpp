#include <thread>

#include "core/gateway_texts.h"
#include "gateway/logon_record.h"
#include "gateway/program_arguments.h"
#include "gateway/test_connects.h"
#include "gateway/test_conversation.h"
#include "gateway/test_gateway_drivers.h"

namespace gateway_connection_driver_test {

using stand_in::Bytes, stand_in::set_number;

Bytes ebcdic(std::string_view text) {
  Bytes bytes(text.begin(), text.end());
  ox_toebcdic_from_sys(bytes.data(), bytes.size());
  return bytes;
}

struct ConnectionDriverTest : GatewayDriverTest {
  // Opens and sends. The gateway's answers get this code and data, and pass no right to send.
  void ask(u32 rc, Bytes data) {
    gateway.misbehave({});
    block = &block_of(open()).driver;
    gateway.misbehave({.tamper = [=](Bytes& answer) {
      answer.resize(80);
      set_number(answer, stand_in::kAtReturnCode, 4, rc);
      set_number(answer, stand_in::kAtReceivedLength, 4, data.size());
      set_number(answer, stand_in::kAtStatus, 4, CM_NO_STATUS_RECEIVED);
      stand_in::append(answer, data);
    }});
    ASSERT_EQ(zop_cpix_write(block, buffer, 20, 1), 0);
  }
  i32 read() { return zop_cpix_read(block, buffer, sizeof buffer, &received); }
  ZOP_ERROR_INFO error_info() {
    ZOP_ERROR_INFO result = {};
    zop_cpix_error_info(block, &result);
    return result;
  }

  ZopDriverBlock* block = nullptr;
  u8 buffer[2000] = {};
  u32 received = 0;
};

TEST_F(ConnectionDriverTest, AMessageThatComesWithTheEndIsDelivered) {
  ask(CM_DEALLOCATED_NORMAL, {0xFF, 0xFF, 0, 0, 0xFF, 0xFF});
  EXPECT_EQ(read(), 0);
  EXPECT_EQ(received, 6u);
  EXPECT_TRUE(block_of(block->own_handle).state.broken);
  EXPECT_EQ(read(), 1);
  EXPECT_EQ(last_error().io_error, ZOPIO_ERROR_DEALLOCATED);
  EXPECT_EQ(zop_cpix_write(block, buffer, 1, 1), 1);
  EXPECT_EQ(message(), "CPIC-CALL: 'CMSEND'\nconnection closed\n");
}

TEST_F(ConnectionDriverTest, AnyOtherDataThatComesWithTheEndIsItsReason) {
  const std::string cases[][2] = {{"FREE12345678No more room", "No more room"},
                                  {"FREE12345678", ""},
                                  {"FREE now", "FREE now"},
                                  {std::string(1500, 'x'), std::string(511, 'x')},
                                  {"", "connection closed without message"}};
  for (const auto& [sent, shown] : cases) {
    ask(CM_DEALLOCATED_NORMAL, sent.empty() ? Bytes{} : ebcdic(sent));
    EXPECT_EQ(read(), 1);
    EXPECT_EQ(last_error().io_error, ZOPIO_ERROR_DEALLOCATED);
    EXPECT_EQ(message(), shown);
  }
}

TEST_F(ConnectionDriverTest, NoDataOfAMessageThatBreaksOffAreItsReason) {
  enum Place { kAtBeginning, kAmidMessage, kFirstOfServer };
  const std::string broken = "connection closed amid a message";
  const Bytes container = {0x02, 0x03, 0, 9, 's', 'e', 'c', 'r', 'e', 't'};
  const auto record = zop_cpix_make_logon_record(ZopOpenInfo::blank());
  Bytes first(record.begin(), record.end());
  first.insert(first.end(), container.begin(), container.end());
  const std::tuple<Place, Bytes, std::string> cases[] = {
      {kAtBeginning, container, broken},
      {kAmidMessage, ebcdic("a secret"), broken},
      {kAmidMessage, ebcdic("FREE12345678No more room"), "No more room"},
      {kFirstOfServer, first, broken},
      {kFirstOfServer, ebcdic("The end"), "The end"}};
  for (const auto& [place, data, shown] : cases) {
    ask(CM_DEALLOCATED_NORMAL, data);
    block_of(block->own_handle).io.within_message = place == kAmidMessage;
    block->cpix.check_first = place == kFirstOfServer;
    EXPECT_EQ(read(), 1);
    EXPECT_EQ(last_error().io_error, ZOPIO_ERROR_DEALLOCATED);
    EXPECT_EQ(message(), shown);
  }
}

TEST_F(ConnectionDriverTest, EveryFailureOfAReceiveEndsTheConversationAtOnce) {
  for (const u32 rc : {CM_CANCEL_REQUEST, CM_PROGRAM_ERROR_PURGING, CM_PRODUCT_SPECIFIC_ERROR,
                       CM_DEALLOCATED_ABEND}) {
    ask(rc, {});
    EXPECT_EQ(read(), 1);
    EXPECT_EQ(last_error().io_error, ZOPIO_ERROR_SYSERROR);
    EXPECT_TRUE(message().starts_with("CPIC-CALL: 'CMRCV'\n"));
    EXPECT_EQ(cpic::conversations_in_use(), 0) << rc;
    EXPECT_TRUE(gateway.await_connections(0));
  }
  EXPECT_EQ(narrowed(error_info().message), "connection closed");
  const std::string status = narrowed(error_info().status);
  EXPECT_TRUE(status.starts_with("CODE=CM_DEALLOCATED_ABEND STATUS=CM_NO_STATUS_RECEIVED DATA=CM_"))
      << status;
  EXPECT_TRUE(status.ends_with(" ID=C0000004")) << status;
}

TEST_F(ConnectionDriverTest, AnAnswerWithoutDataBreaksTheConnection) {
  ask(CM_OK, {});
  EXPECT_EQ(read(), 1);
  EXPECT_EQ(last_error().io_error, ZOPIO_ERROR_NO_DATA);
  EXPECT_EQ(narrowed(error_info().message), "connection broken");
  EXPECT_EQ(zop_cpix_flush_write(block), 1);
  zop_cpix_close(block);
  EXPECT_EQ(cpic::conversations_in_use(), 0);
}

TEST_F(ConnectionDriverTest, TheRestOfAnAnswerIsDroppedBeforeTheNextMessage) {
  block = &block_of(open()).driver;
  ASSERT_EQ(zop_cpix_write(block, buffer, 20, 1), 0);
  ASSERT_EQ(zop_cpix_read(block, buffer, 4, &received), 0);
  ASSERT_FALSE(block->cpix.send_control);
  EXPECT_EQ(zop_cpix_flush_read(block), 0);
  EXPECT_TRUE(block->cpix.send_control);
  EXPECT_EQ(zop_cpix_listen(block, buffer, sizeof buffer, &received), -1);
}

TEST_F(ConnectionDriverTest, TheDataOfASecretCallStayOutOfTheTrace) {
  const conversation_test::CapturedTrace trace(2);
  for (const bool secret : {true, false}) {
    std::memcpy(buffer, "hunter22", 8);
    ask(CM_OK, {'w', 'e', 'l', 'c', 'o', 'm', 'e'});
    block_of(block->own_handle).secret_call = secret;
    ASSERT_EQ(read(), 0);
    EXPECT_EQ(trace.holds("hunter22"), !secret);
    EXPECT_EQ(trace.holds("welcome"), !secret);
  }
}

TEST_F(ConnectionDriverTest, AnAcceptKeepsToItsOwnArgumentsWhileAnotherThreadBringsOthers) {
  const auto listener = network_test::TestPeer::listening();
  const std::u16string service = gateway_test::service_of(listener);
  network_test::TestPeer peer;
  std::jthread other([&] {
    peer = listener.accept();
    const VEM_UC* const others[] = {u"server", u"host", u"service", u"C2", u"IDX=2", nullptr};
    VEM_CMACCP(others);
    peer.send(network_test::message(connect_test::acceptance()));
  });
  const VEM_UC* own[] = {u"server", u"127.0.0.1", service.c_str(), u"C1", u"IDX=1", nullptr};
  const ZOP_HANDLE handle = ox_zopaccept(kTypeGateway, own, 0);
  other.join();
  ASSERT_NE(handle, 0u);
  EXPECT_EQ(STISearchConv(block_of(handle).conversation_id.data(), 0)->conn_idx, 1);
}

TEST_F(ConnectionDriverTest, NothingIsKnownBeforeTheFirstConversation) {
  ZopDriverBlock fresh = {};
  block = &fresh;
  EXPECT_EQ(narrowed(error_info().status), "CODE=CM_OK STATUS=??? DATA=??? ID=???");
  fresh.cpix.last_rc = 4;
  EXPECT_TRUE(narrowed(error_info().status).starts_with("CODE=??? "));
  EXPECT_EQ(zop_cpix_cancel(block, 0), 1);
  received = 1;
  zop_cpix_ops.wait(block, buffer, sizeof buffer, &received);
  EXPECT_EQ(received, 0u);
}

TEST_F(ConnectionDriverTest, CompressionIsTakenOutOfAHandshakeWhenItIsSwitchedOff) {
  ZopDriverBlock fresh = {};
  EXPECT_EQ(zop_cpix_option(&fresh, kOptionHandshakeReceived, 0x206), 0x206u);
  EXPECT_TRUE(fresh.cpix.dealloc_after_reply);
  zop_settings.no_compress = true;
  EXPECT_EQ(zop_cpix_option(&fresh, kOptionHandshakeReceived, 6), 4u);
  EXPECT_FALSE(fresh.cpix.dealloc_after_reply);
}

TEST_F(ConnectionDriverTest, QuestionsAboutProtectionNeedAConversation) {
  const ZOP_HANDLE handle = open();
  u32 mode = 7;
  EXPECT_EQ(zop_cpix_qap_mode(handle, &mode), 0);
  EXPECT_EQ(mode, 0u);
  VEM_UC name[20];
  EXPECT_EQ(zop_cpix_qap_partner_name(handle, name, std::size(name)), 1);
  EXPECT_TRUE(message().starts_with("CPIC-CALL: 'VEM_CMQAPNAME'\n"));
  EXPECT_EQ(zop_cpix_qap_partner_aclkey(handle, buffer, 100, &received), 1);
  EXPECT_TRUE(message().starts_with("CPIC-CALL: 'VEM_CMACLKEY'\n"));
  EXPECT_EQ(zop_cpix_qap_mode(0, &mode), 1);

  ZOP_ERROR_INFO_EX error = {};
  EXPECT_EQ(zop_cpix_qap_name_to_aclkey(u"lib", u"p:CN=ME", buffer, 100, &received, &error), 1);
  EXPECT_EQ(error.group, ZOP_ERROR_COMMUNICATION);
  EXPECT_TRUE(contains(narrowed(error.message), "Unable to load the GSS-API DLL"));
}

}  // namespace gateway_connection_driver_test
