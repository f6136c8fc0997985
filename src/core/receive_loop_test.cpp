#include "core/receive_loop.h"

#include <optional>
#include <span>

#include "core/container_reader.h"
#include "core/freed_handles.h"
#include "core/test_containers.h"
#include "core/test_transport.h"
#include "platform/failing_allocations.h"

// What the handlers of these tests have been given, as "name:data name:data ".
struct ZopRecvDesc {
  std::string seen;
};

namespace receive_loop_test {

template <std::size_t N>
struct Name {
  constexpr Name(const char (&name)[N]) { std::copy_n(name, N, text); }
  char text[N];
};

template <Name name>
GetCode note(ReceivedContainer& container) {
  std::string data(container.length, 0);
  const GetCode result = zopget_read(*container.connection, data.data(), container.length);
  container.descriptor->seen += name.text + (data.empty() ? "" : ":" + data) + " ";
  if (container.id == kIdTableInfo) container.phase = kPhaseTableLines;
  if (data == "last") container.phase = kPhaseParameters;
  return result;
}

const Bytes kEnd = container(kIdEnd);
Bytes with(u16 id, std::string_view data) { return container(id, bytes_of(data)); }

constexpr ReceivePhase kPhases[] = {kPhaseCallHead,    kPhaseParameters,  kPhaseValue,
                                    kPhaseTableInfo,   kPhaseTableLines,  kPhaseDeltaData,
                                    kPhaseReplyOrCall, kPhaseObjectMember};

class ReceiveLoop : public ConnectionTest {
 protected:
  ReceiveLoop() {
#define NOTE(slot) zop_receive_handlers.slot = note<#slot>
    NOTE(protocol_header), NOTE(unicode_header), NOTE(connect_data), NOTE(sign_on);
    NOTE(sign_on_mode), NOTE(function_name), NOTE(front_end_code_page), NOTE(code_page_list);
    NOTE(partner_flag), NOTE(convert_flag), NOTE(uuid), NOTE(idle_timeout), NOTE(issued_ticket);
    NOTE(name), NOTE(requested_parameter), NOTE(parameter_type), NOTE(value), NOTE(mark);
    NOTE(error_info), NOTE(table_info), NOTE(line), NOTE(cut_line), NOTE(used_length);
    NOTE(compressed_piece), NOTE(table_reference), NOTE(delta), NOTE(xml);
#undef NOTE
  }

  // On a new server connection, whose partner goes away behind these bytes.
  GetCode receive(ReceivePhase phase, const Bytes& bytes, std::size_t piece_size = SIZE_MAX) {
    transport.emplace();
    handle = transport->accept();
    transport->serve(bytes, piece_size);
    descriptor = {};
    return ox_zopget(handle, phase, &descriptor);
  }

  std::optional<ScriptedTransport> transport;
  ZOP_HANDLE handle = 0;
  ZopRecvDesc descriptor;
};

TEST_F(ReceiveLoop, ReadsACallInAnyPieces) {
  const Bytes call = container(kIdCall) + with(kIdCallRelease, "640") + with(kIdUser, "me") +
                     with(kIdFunctionName, "Z_ADD") + container(kIdDeltaOff) +
                     with(kIdParameterName, "CNT") + with(kIdValue, "258") +
                     with(0x0999, "unknown") + with(kIdTableName, "TAB") + with(kIdTableInfo, "2") +
                     with(kIdCutLine, "7") + with(kIdLine, "last") + with(kIdParameterName, "X") +
                     with(kIdValue, "") + kEnd;
  for (std::size_t piece_size = 1; piece_size <= call.size(); ++piece_size) {
    ASSERT_EQ(receive(kPhaseCallHead, call, piece_size), ZOPGET_OK);
    ASSERT_EQ(descriptor.seen, "sign_on:me function_name:Z_ADD ");
    descriptor = {};
    ASSERT_EQ(ox_zopget(handle, kPhaseParameters, &descriptor), ZOPGET_OK);
    ASSERT_EQ(
        descriptor.seen,
        "connect_data name:CNT value:258 name:TAB table_info:2 cut_line:7 line:last name:X value ");
    ASSERT_EQ(block_of(handle).statistics.read_bytes, call.size());
    ASSERT_FALSE(block_of(handle).io.within_message);
  }
}

TEST_F(ReceiveLoop, AMessageThatBreaksOffAnywhereIsAReadError) {
  const Bytes reply = container(kIdReply) + container(kIdHandshake, {0, 0, 0, 3}) +
                      container(kIdReleaseObject, Bytes(16)) + with(kIdParameterName, "A") +
                      with(kIdValue, "1") + with(kIdDeltaLog, "operation") + kEnd;
  for (std::size_t length = 1; length < reply.size(); ++length) {
    EXPECT_EQ(receive(kPhaseParameters, {reply.begin(), reply.begin() + length}),
              ZOPGET_READ_ERROR);
    EXPECT_EQ(last_error().get_error, ZOPGET_READ_ERROR) << length;
    EXPECT_EQ(zop_get_cntl(handle), nullptr);
  }
}

TEST_F(ReceiveLoop, EachContainerHasItsHandlerItsPhasesAndItsSuccessor) {
  constexpr int kAny = -1, kNotInHead = -2, kHeadOrReply = -3, kSame = -1;
  const struct {
    std::vector<u16> ids;
    std::string handler;
    int phase;
    u32 step;
    int next = kSame;
  } rows[] = {
      {{0x0002, 0x0006, 0x000A, 0x0011, 0x0013, 0x0015, 0x0125, 0x0126, 0x0128, 0x0130, 0x0132,
        0x0337, 0x050E, 0x0666, 0x0667, 0x3CFF},
       "connect_data ",
       kAny},
      {{0x0003, 0x000C, 0x000E, 0x000F, 0x0111, 0x0119, 0x0120, 0x0123, 0x0129, 0x0670, 0x0672,
        0x0674},
       "sign_on ",
       0,
       727},
      {{0x0004, 0x000B, 0x000D, 0x0010, 0x0014, 0x0104, 0x0110, 0x011A, 0x0124, 0x0127, 0x0202,
        0x0307, 0x0503, 0x0507, 0x0508, 0x0516, 0x06FF, 0x0700, 0x3C01, 0x3C05, 0x7FFF},
       "",
       kAny},
      {{0x0016}, "front_end_code_page ", kAny},
      {{0x0101}, "protocol_header ", kAny},
      {{0x0106}, "unicode_header ", kAny},
      {{0x0133}, "code_page_list ", kAny},
      {{0x0501}, "partner_flag ", kAny},
      {{0x0510}, "convert_flag ", kAny},
      {{0x0514}, "uuid ", kAny},
      {{0x0518}, "idle_timeout ", kAny},
      {{0x0504, 0x0513, 0x0519}, "sign_on_mode ", kHeadOrReply, 802},
      {{0x0193, 0x0194, 0x0341}, "name ", kNotInHead},
      {{0x0205}, "requested_parameter ", kNotInHead},
      {{0x0512}, "mark ", kNotInHead, 0, 1},
      {{0x3C02}, "xml ", kNotInHead, 0, 1},
      {{0x0311}, "table_reference ", kNotInHead, 0, 1},
      {{0x0331}, "delta ", kNotInHead},
      {{0x0200}, "parameter_type ", 1, 503},
      {{0x0210, 0x0213}, "parameter_type ", 1, 513},
      {{0x0201, 0x020E, 0x020F}, "name ", 1, 385, 2},
      {{0x0203, 0x0204}, "value ", 2, 481, 1},
      {{0x0301, 0x030E, 0x030F}, "name ", 1, 527, 3},
      {{0x0302}, "table_info ", 3, 535, 4},
      {{0x0303}, "line ", 4, 556},
      {{0x0304}, "cut_line ", 4, 563},
      {{0x0305}, "compressed_piece ", 4, 570},
      {{0x0306}, "compressed_piece ", 4, 578, 1},
      {{0x0310}, "used_length ", 4, 548},
      {{0x0300}, "delta ", 3, 519, 1},
      {{0x0330}, "delta ", 3, 586},
      {{0x0332}, "delta ", 1, 596},
      {{0x0336}, "delta ", 1, 602},
      {{0x0333}, "delta ", 1, 615, 5},
      {{0x0334}, "delta ", 5, 622, 1},
      {{0x0335}, "delta ", 1, 608, 3},
      {{0x0403, 0x0404}, "error_info ", 1, 670},
      {{0x0411, 0x0417}, "error_info ", 1, 651},
      {{0x0505, 0x050F}, "mark ", 1, 792},
  };
  static int phase_behind;
  zop_receive_handlers.issued_ticket = [](ReceivedContainer& probe) {
    phase_behind = probe.phase;
    probe.skip = true;
    return ZOPGET_OK;
  };
  for (const auto& row : rows) {
    for (const u16 id : row.ids) {
      for (const ReceivePhase phase : kPhases) {
        SCOPED_TRACE(testing::Message() << std::hex << id << " in phase " << phase);
        const GetCode result = receive(phase, container(id) + with(kIdIssuedTicket, "?") + kEnd);
        if (row.phase == kAny || row.phase == phase || (row.phase == kNotInHead && phase != 0) ||
            (row.phase == kHeadOrReply && phase <= 1)) {
          EXPECT_EQ(result, ZOPGET_OK);
          EXPECT_EQ(descriptor.seen, row.handler);
          EXPECT_EQ(phase_behind, row.next == kSame ? phase : row.next);
        } else {
          EXPECT_EQ(result, ZOPGET_WRONG_PHASE);
          EXPECT_EQ(descriptor.seen, "");
          EXPECT_EQ(last_error().get_error_id, id);
          EXPECT_TRUE(row.phase == kNotInHead || last_error().get_error_line == row.step);
        }
      }
    }
  }
}

TEST_F(ReceiveLoop, SomeContainersEndTheReceive) {
  const struct {
    u16 id;
    ReceivePhase phase;
    GetCode result;  // ZOPGET_READ_ERROR: the loop has gone on
  } cases[] = {
      {kIdEnd, kPhaseTableLines, ZOPGET_OK},
      {kIdFunctionName, kPhaseCallHead, ZOPGET_OK},
      {kIdFunctionName, kPhaseParameters, ZOPGET_WRONG_PHASE},
      {kIdException, kPhaseParameters, ZOPGET_EXCEPTION},
      {kIdMessageText, kPhaseParameters, ZOPGET_MESSAGE},
      {kIdInterrupt, kPhaseValue, ZOPGET_INTERRUPTED},
      {kIdCall, kPhaseParameters, ZOPGET_CALL},
      {kIdCall, kPhaseReplyOrCall, ZOPGET_CALL},
      {kIdCall, kPhaseCallHead, ZOPGET_READ_ERROR},
      {kIdReply, kPhaseReplyOrCall, ZOPGET_OK},
      {kIdReply, kPhaseParameters, ZOPGET_READ_ERROR},
      {kIdMethodName, kPhaseObjectMember, ZOPGET_OK},
      {kIdSetPropertyName, kPhaseParameters, ZOPGET_READ_ERROR},
      {kIdMethodName, kPhaseCallHead, ZOPGET_WRONG_PHASE},
      {kIdXmlPart, kPhaseCallHead, ZOPGET_WRONG_PHASE},
      {kIdXmlLastPart, kPhaseCallHead, ZOPGET_OK},
      {kIdRawData, kPhaseValue, ZOPGET_OK},
      {kIdClose, kPhaseCallHead, ZOPGET_CLOSED},
      {0x0000, kPhaseCallHead, ZOPGET_INVALID},
      {0x2020, kPhaseCallHead, ZOPGET_INVALID},
      {0x4040, kPhaseParameters, ZOPGET_INVALID},
      {0xC6D9, kPhaseParameters, ZOPGET_INVALID},
  };
  for (const auto& [id, phase, result] : cases) {
    EXPECT_EQ(receive(phase, container(id)), result) << std::hex << id << " in phase " << phase;
    if (id == kIdClose) {
      EXPECT_TRUE(zop_get_cntl(handle)->state.closed);
    }
  }
  EXPECT_EQ(receive(kPhaseCallHead, with(kIdRawData, "data")), ZOPGET_UNEXPECTED_LENGTH);
  EXPECT_EQ(ox_zopget(77, kPhaseCallHead, &descriptor), ZOPGET_READ_ERROR);
}

TEST_F(ReceiveLoop, NoHandlerLeadsOutOfTheHeadOfACall) {
  EXPECT_EQ(receive(kPhaseCallHead, with(kIdHost, "last") + with(kIdParameterName, "A")),
            ZOPGET_WRONG_PHASE);
}

TEST_F(ReceiveLoop, AFailureOfAnyHandlerEndsTheReceive) {
  const ContainerHandler fail = [](ReceivedContainer& container) {
    container.skip = true;
    return ZOPGET_LINE_CONVERSION;
  };
  zop_receive_handlers.delta = zop_receive_handlers.xml = fail;
  EXPECT_EQ(receive(kPhaseDeltaData, with(kIdDeltaData, "line") + kEnd), ZOPGET_LINE_CONVERSION);
  EXPECT_EQ(receive(kPhaseParameters, container(kIdXmlDocument) + kEnd), ZOPGET_LINE_CONVERSION);
  EXPECT_EQ(receive(kPhaseCallHead, container(kIdXmlLastPart) + kEnd), ZOPGET_INVALID);
}

TEST_F(ReceiveLoop, TheXmlHandlerReadsARunOfContainers) {
  zop_receive_handlers.xml = [](ReceivedContainer& first) {
    ContainerHead head;
    EndCheck(first.handle, first.id);
    while (GetHead(first.handle, &head) == ZOPGET_OK && head.id() == 0x3C05)
      Skip(first.handle, &head);
    return ZOPGET_OK;
  };
  const Bytes text = with(0x3C05, "<a/>");
  EXPECT_EQ(receive(kPhaseParameters, container(0x3C02) + text + container(0x3C02) + kEnd),
            ZOPGET_OK);
  EXPECT_EQ(receive(kPhaseParameters, container(0x3C04) + text + container(0x3C03) + kEnd),
            ZOPGET_OK);
}

TEST_F(ReceiveLoop, DataThatAHandlerLeavesAreNeverTakenForContainers) {
  zop_receive_handlers.partner_flag = [](ReceivedContainer& container) {
    return zopget_read(container.handle, nullptr, 1);
  };
  const Bytes smuggled = Bytes{0, 0x05, 0x01} + with(kIdHost, "smuggled") + kEnd;
  EXPECT_EQ(receive(kPhaseParameters, container(kIdPartnerFlag, smuggled)), ZOPGET_CHAIN_BROKEN);
  EXPECT_EQ(descriptor.seen, "");
  EXPECT_EQ(receive(kPhaseParameters, container(kIdPartnerFlag) + kEnd), ZOPGET_CHAIN_BROKEN);
  EXPECT_EQ(receive(kPhaseParameters, with(0x0516, "x") + kEnd), ZOPGET_CHAIN_BROKEN);
}

TEST_F(ReceiveLoop, AHandlerThatHidesALostConnectionDisturbsNoOther) {
  static ScriptedTransport* partner;
  static ZOP_HANDLE successor;
  zop_receive_handlers.uuid = [](ReceivedContainer& container) {
    zopget_read(container.handle, nullptr, container.length);
    zop_end_rest(container.handle);
    do successor = partner->accept();
    while (successor != container.handle);
    partner->serve(Bytes{0x05, 0x14} + kEnd);
    return ZOPGET_OK;
  };
  ScriptedTransport own;
  partner = &own;
  own.serve({0x05, 0x14, 0, 16});
  EXPECT_EQ(ox_zopget(own.accept(), kPhaseParameters, &descriptor), ZOPGET_READ_ERROR);
  EXPECT_EQ(block_of(successor).statistics.read_bytes, 0);
}

TEST_F(ReceiveLoop, ContainersWithoutAHandlerAreSkipped) {
  zop_receive_handlers = {};
  EXPECT_EQ(receive(kPhaseParameters, with(kIdParameterName, "A") + with(kIdValue, "1") +
                                          with(kIdIssuedTicket, "t") + with(kIdXmlPart, "x") +
                                          container(kIdReleaseObject, Bytes(16)) +
                                          with(kIdException, "E")),
            ZOPGET_EXCEPTION);
}

TEST_F(ReceiveLoop, TheCoreNotesWhatConcernsTheConnection) {
  static std::vector<Uuid> released;
  zop_receive_handlers.release_object = [](ZOP_HANDLE, const Uuid& id) { released.push_back(id); };
  const Bytes object = Bytes{9} + Bytes(15);
  EXPECT_EQ(
      receive(kPhaseCallHead, container(kIdHandshake, {0, 0, 2, 0x0B}) + container(kIdWideArea) +
                                  container(kIdIssuedTicket) + container(kIdStatisticsRequest) +
                                  container(kIdReleaseObject, object) +
                                  container(kIdReleaseObject, Bytes(17)) + kEnd),
      ZOPGET_OK);
  const ZopCntl& connection = block_of(handle);
  EXPECT_EQ(connection.handshake_received, 0x020Bu);
  EXPECT_EQ(connection.compression_level, 0x020Bu);
  EXPECT_TRUE(connection.wide_area && connection.logon.wants_ticket);
  EXPECT_TRUE(connection.statistics.stat_level == 3 && connection.follows_wish);
  EXPECT_EQ(released, std::vector<Uuid>{{9}});
  EXPECT_EQ(descriptor.seen, "");
}

TEST_F(ReceiveLoop, ARequestForAnEmptyMessageIsAnsweredAtOnce) {
  const Bytes request = container(kIdAnswerEmpty);
  EXPECT_EQ(receive(kPhaseParameters, request + request + kEnd, request.size()), ZOPGET_OK);
  EXPECT_EQ(transport->pieces, std::vector<MessagePiece>(2, {kEnd, true}));

  transport->serve(request + request + kEnd, request.size());
  transport->failures["write"] = ZOPIO_ERROR_DEALLOCATED;
  EXPECT_EQ(ox_zopget(handle, kPhaseParameters, &descriptor), ZOPGET_READ_ERROR);
}

TEST_F(ReceiveLoop, EndlessRequestsAndHugeContainersTakeNoMemory) {
  static u32 pieces;
  ScriptedTransport endless;
  endless.driver.write = [](ZopDriverBlock*, const u8*, u32, u32) { return 0; };
  endless.driver.flush_write = endless.driver.flush_read = [](ZopDriverBlock*) { return 0; };
  endless.driver.read = [](ZopDriverBlock*, u8* buffer, u32 room, u32* received) {
    static constexpr u8 kRequest[] = {0x7F, 0xF7, 0, 0, 0x7F, 0xF7};
    static constexpr u8 kHugeHead[] = {0x09, 0x99, 0xFF, 0xFF, 0x3B, 0x9A, 0xCA, 0x00};  // 10^9
    static constexpr u8 kLast[] = {0x09, 0x99, 0xFF, 0xFF, 0, 0, 0xFF, 0xFF};
    const u32 n = pieces++, data_pieces = 1'000'000'000 / room;
    std::span<const u8> piece = kRequest;
    if (n >= 10000) piece = n == 10000 ? kHugeHead : kLast;
    std::ranges::copy(piece, buffer);
    *received = n > 10000 && n <= 10000 + data_pieces ? room : static_cast<u32>(piece.size());
    return 0;
  };
  const ZOP_HANDLE server = endless.accept();
  ASSERT_EQ(ox_zopread(server, nullptr, 0), ZOPIO_OK);
  const FailingAllocation any(1);
  const GetCode result = ox_zopget(server, kPhaseCallHead, &descriptor);
  EXPECT_FALSE(any.happened());
  EXPECT_EQ(result, ZOPGET_OK);
}

}  // namespace receive_loop_test
