#include "call/receive_reply.h"

#include "call/test_partners.h"
#include "core/last_error.h"
#include "tables/raised_error.h"

namespace receive_reply_test {

using Keys = std::vector<std::u16string>;

class ReceiveReply : public ReaderTest {
 protected:
  static u32 refuse(ZopRecvDesc* descriptor) {
    offered.emplace_back(descriptor->exception, descriptor->exception_length);
    message.assign(descriptor->message, descriptor->message_length);
    message_id.assign(descriptor->message_id, descriptor->message_id_length);
    return 1;
  }
  static u32 take(ZopRecvDesc* descriptor) { return refuse(descriptor) - 1; }

  static inline Keys offered;
  static inline std::u16string message, message_id;
};

TEST_F(ReceiveReply, AnExceptionThatIsTakenLeavesTheConnectionOpen) {
  on_error = take;
  const Partner& p = kBigLatin;
  EXPECT_EQ(receive(p.header() + container(kIdMessageClass, p.text(u"SR")) +
                    container(kIdException, p.text(std::u16string(40, u'K')))),
            RCV_EXCEPTION);
  EXPECT_EQ(offered, Keys{std::u16string(32, u'K')});
  EXPECT_EQ(receive_unended(container(kIdReply) + container(kIdCall)), RCV_CALL);
}

TEST_F(ReceiveReply, AnExceptionThatIsNotTakenClosesItOrIsFatal) {
  const Bytes reply = container(kIdException, bytes_of(u"NO_STOCK"));
  EXPECT_EQ(receive(reply), RCV_EXCEPTION);
  EXPECT_TRUE(connection().state.closed);
  EXPECT_EQ(TextView(zop_get_message()), u"Exception: NO_STOCK");

  connect();
  zop_settings.exception_is_fatal = true;
  const RaisedError error = error_of([&] { receive(reply); });
  EXPECT_EQ(error.id, u"RAISE_EXCEPTION");
  EXPECT_EQ(error.parameters, Keys{u"NO_STOCK"});
}

TEST_F(ReceiveReply, AMessageClosesTheConnectionAlsoWhenItIsTaken) {
  on_error = take;
  EXPECT_EQ(receive(container(kIdErrorName, bytes_of(u"ID")) +
                    container(kIdMessageText, bytes_of(u"100%s wrong"))),
            RCV_SYSTEM_FAILURE);
  EXPECT_EQ(offered, Keys{u"SYSTEM_FAILURE"});
  EXPECT_EQ(message, u"100%s wrong");
  EXPECT_EQ(message_id, u"ID");
  EXPECT_EQ(TextView(zop_get_message()), message);
  EXPECT_TRUE(connection().state.closed);
}

TEST_F(ReceiveReply, EachFailureOffersItsKeysAndLeavesALastError) {
  on_error = refuse;
  VEM_UC text[2];
  want(u"T", ZOPTYPE_CHAR, text);
  const std::u16string system = u"SYSTEM_FAILURE", communication = u"COMMUNICATION_FAILURE";
  const struct {
    Bytes bytes;
    IoCode then;
    std::u16string text;
    ReceiveResult result;
    Keys keys;
  } cases[] = {
      {container(kIdMemberId, {1}), ZOPIO_OK, u"", RCV_BAD_PARAMETER, {system, communication}},
      {kUtf8.header() + kUtf8.parameter(u"T", {0xFF, 0xFF}),
       ZOPIO_OK,
       u"",
       RCV_CONVERSION,
       {system, communication}},
      {container(kIdValue), ZOPIO_OK, u"", RCV_SYSTEM_FAILURE, {system}},
      {container(kIdReply), ZOPIO_ERROR_DEALLOCATED, u"", RCV_CLOSED, {communication}},
      {container(kIdReply), ZOPIO_ERROR_DEALLOCATED, u"lost", RCV_SYSTEM_FAILURE, {system}},
      {container(kIdReply),
       ZOPIO_ERROR_DEALLOCATED,
       u"a / CPI-C error",
       RCV_SYSTEM_FAILURE,
       {communication}},
      {container(kIdReply), ZOPIO_ERROR_LOCAL_LAYER, u"", RCV_LOCAL_LAYER, {communication, system}},
  };
  for (const auto& [bytes, then, failure_text, result, keys] : cases) {
    connect();
    offered.clear();
    connection().conversion.ignore_errors = 0;
    transport->serve(bytes);
    transport->serve_failure(then, failure_text);
    zop_set_message_quiet(u"another connection's / CPI-C error");
    zop_set_io_error(ZOPIO_ERROR_DEALLOCATED, 1);
    EXPECT_EQ(receive({}), result);
    EXPECT_EQ(offered, keys) << result;
    EXPECT_TRUE(connection().state.closed);
    ZOP_ERROR_INFO info;
    EXPECT_EQ(zop_get_error_info(&info, kClearLastError), 0);
  }
  EXPECT_EQ(message, u"ZOP_IO28");
}

TEST_F(ReceiveReply, ThePartnerMayClose) { EXPECT_EQ(receive(container(kIdClose)), RCV_CLOSED); }

TEST_F(ReceiveReply, NoHandleClosesNobodyElse) {
  EXPECT_EQ(zop_extended_receive(0, nullptr, nullptr, nullptr, nullptr, nullptr),
            RCV_SYSTEM_FAILURE);
  EXPECT_EQ(receive({}), RCV_OK);
}

}  // namespace receive_reply_test
