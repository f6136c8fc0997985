#include "network/control_messages.h"

#include <gtest/gtest.h>

#include <string>

#include "network/buffered_handles.h"
#include "network/network_calls.h"
#include "network/socket_primitives.h"
#include "network/test_handle.h"
#include "trace/error_record.h"
#include "trace/error_record_exchange.h"

namespace control_messages_test {

using network_test::message;
using std::string;

const string kPing("NI_PING\0", 8);
const string kPong("NI_PONG\0", 8);

// An error report or opcode message with the lengths that it claims.
string report(char version, char opcode, const string& error_info, const string& data,
              char claimed_length) {
  string bytes("NI_RTERR\0", 9);
  bytes += {version, opcode, 0};
  bytes += string("\xff\xff\xff\xa6", 4);  // -90
  bytes += {0, 0, 0, claimed_length};
  return bytes + error_info + data + string(4, '\0');
}

class ControlMessages : public testing::Test, protected network_test::TestHandle {
 protected:
  i32 read() const {
    char buffer[1000];
    i32 received = 0;
    return NiRead(hdl, buffer, sizeof buffer, 1000, &received);
  }
  // The next message that the peer gets, without its length.
  string received() const {
    const string header = peer.receive(4);
    return header.size() < 4
               ? ""
               : peer.receive(static_cast<u8>(header[3]) + 256u * static_cast<u8>(header[2]));
  }
};

TEST(ControlMessage, IsKnownByItsContentAlone) {
  struct Case {
    string bytes;
    bool is_one;
    u8 opcode;
    i32 code;
    string data;
  };
  const Case cases[] = {
      {kPing, true, NIOP_PING, NIEOPCODE, ""},
      {kPong, true, NIOP_ERROR, NIEPING, ""},
      {"NI_PINGx", false, 0, 0, ""},
      {"", false, 0, 0, ""},
      {kPing + '\0', false, 0, 0, ""},
      {report(37, 5, "", "pid!", 0), true, NIOP_PASS_PROCESS, 0, "pid!"},
      {report(37, 5, "info", "pid!", 4), true, NIOP_PASS_PROCESS, 0, "pid!"},
      {report(28, 5, "", "", 0), true, NIOP_ERROR, -90, ""},  // before there were opcodes
      {report(37, 0, "", "", 0), true, NIOP_ERROR, -90, ""},
      {report(37, 0, "", "", 1), false, 0, 0, ""},  // claims more than there is
      {report(37, 5, "info", "", 127), false, 0, 0, ""},
      {report(37, 0, "", "", 0).substr(0, 23), false, 0, 0, ""},
      {"x" + report(37, 0, "", "", 0), false, 0, 0, ""},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::PrintToString(c.bytes));
    const u32 length = static_cast<u32>(c.bytes.size());
    NiControlMessage found;
    ASSERT_EQ(is_control_message(c.bytes.data(), length, &found), c.is_one);
    if (!c.is_one) continue;
    EXPECT_EQ(found.opcode, c.opcode);
    EXPECT_EQ(found.code, c.code);
    EXPECT_EQ(string(reinterpret_cast<const char*>(found.data), found.length), c.data);
  }
}

TEST_F(ControlMessages, AnErrorReportCarriesTheErrorRecordToThePartner) {
  ErrSet(u"CPIC", 3, u"module", 1, u"no such program", 4711, nullptr);
  EXPECT_EQ(NiSendErr(rec, 1000, NIECONN_REFUSED), 0);
  EXPECT_FALSE(ErrHasInfo()) << "it has left with the message";

  const string bytes = received();
  i32 code = 0;
  EXPECT_EQ(NiGetMsg(bytes.data(), static_cast<u32>(bytes.size()), nullptr, &code, nullptr, nullptr,
                     nullptr),
            0);
  EXPECT_EQ(code, NIECONN_REFUSED);
  EXPECT_EQ(std::u16string(ErrGetFld(ERR_FLD_ERROR)), u"no such program");
}

TEST_F(ControlMessages, WithoutAnErrorRecordTheCodesTextTravels) {
  EXPECT_EQ(NiSendErr(rec, 1000, NIETOO_BIG), 0);
  EXPECT_NE(received().find("Network packet too big"), string::npos);
  EXPECT_EQ(NiSendMsg(rec, 1000, NIOP_ANSWER, "data", 4), 0);
  const string bytes = received();
  EXPECT_EQ(bytes.substr(0, 16), string("NI_RTERR\0\x25\x02\0\xff\xff\xff\xf3", 16));
  EXPECT_EQ(bytes.substr(bytes.size() - 8), string("data\0\0\0\0", 8));
  EXPECT_NE(bytes.find("invalid client version"), string::npos);
}

// The buffered layer looks at the report on its way out, too.
TEST_F(ControlMessages, AnErrorReportLeavesNoErrorOnABufferedHandleEither) {
  ASSERT_EQ(NiBufHdlInit(rec), 0);
  EXPECT_EQ(NiSendErr(rec, 1000, NIETOO_BIG), 0);
  EXPECT_FALSE(ErrHasInfo());
}

TEST_F(ControlMessages, AskForLifeAndHearTheAnswerOnce) {
  EXPECT_EQ(NiCheck(hdl, 1000), 0);
  EXPECT_EQ(peer.receive(12), message(kPing));
  u32 pending = 99;
  EXPECT_EQ(NiCheck2(hdl, 1000, &pending), NIEINVAL) << "one kind of check at a time";
  peer.send(message(kPong));
  EXPECT_EQ(read(), NIEPING);
  EXPECT_EQ(rec->ping_state, 0u);
  EXPECT_EQ(NiCheck1(hdl, 1000), 0);
  EXPECT_EQ(peer.receive(12), message(kPong));
}

TEST_F(ControlMessages, CountTheAnswers) {
  u32 pending = 99;
  EXPECT_EQ(NiCheck2(hdl, 1000, nullptr), NIEINVAL);
  EXPECT_EQ(NiCheck2(hdl, 1000, &pending), 0);  // sends
  EXPECT_EQ(pending, 0u);
  EXPECT_EQ(NiCheck2(hdl, 1000, &pending), NI_NO_ANSWER);
  peer.send(message(kPong));
  EXPECT_EQ(read(), NIEPING);
  EXPECT_EQ(NiCheck2(hdl, 1000, &pending), 0);  // takes the answer
  EXPECT_EQ(NiCheck2(hdl, 1000, &pending), 0);  // sends again
  EXPECT_EQ(peer.receive(24), message(kPing) + message(kPing));
  EXPECT_EQ(NiCheck2Cancel(hdl), 0);
  EXPECT_EQ(rec->ping_state, 0u);
}

TEST_F(ControlMessages, APingThatWasCutIsFinished) {
  ni_fragment_limit = 3;
  u32 sent = 0;
  for (i32 rc = NIETIMEOUT; rc != 0;) {
    rc = NiCheckEx(hdl, 1000, 0, &sent);
    ASSERT_TRUE(rc == 0 || rc == NIETIMEOUT);
    ASSERT_LE(sent, 8u);
  }
  EXPECT_EQ(peer.receive(12), message(kPing));
}

TEST_F(ControlMessages, AReportWithoutAUsableRecordNeverTellsOfAnOlderFailure) {
  for (const std::size_t size : {0, 512}) {
    ErrSet(u"CPIC", 3, u"module", 1, u"of another connection", 4711, nullptr);
    string bytes = report(37, 0, string(size, 'x'), "", 0);
    bytes[18] = static_cast<char>(size / 256);
    peer.send(message(bytes));
    EXPECT_EQ(read(), NIEROUT_HOST_UNKNOWN);
    EXPECT_EQ(std::u16string(ErrGetFld(ERR_FLD_ERROR)), u"hostname '?' unknown");
  }
}

}  // namespace control_messages_test
