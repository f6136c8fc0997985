// Whole calls over TCP, through the stand-in gateway and the public interface alone.
#include "remote_calls.h"

#include <sys/wait.h>
#include <unistd.h>

#include <fstream>
#include <semaphore>
#include <sstream>

#include "stand_in/gateway_messages.h"

namespace remote {
namespace remote_calls_test {

using namespace std::chrono_literals;
using enum Partner;
using Clock = std::chrono::steady_clock;

struct RemoteCalls : Test {};
struct EveryPartner : Test, testing::WithParamInterface<Partner> {};
struct EveryProgram : EveryPartner {};
INSTANTIATE_TEST_SUITE_P(RemoteCalls, EveryPartner, all_partners());
INSTANTIATE_TEST_SUITE_P(RemoteCalls, EveryProgram, programs());

std::string read_error_file() {
  std::ostringstream text;
  text << std::ifstream("dev_zop.trc").rdbuf();
  return text.str();
}

ZOP_RC await_arrival(ZOP_HANDLE connection) {
  ZOP_RC rc;
  while ((rc = ZopListenU(connection)) == ZOP_RETRY) std::this_thread::sleep_for(1ms);
  return rc;
}

// ---- Values and tables -------------------------------------------------------------------------
TEST_P(EveryPartner, AddsTwoNumbers) {
  Site site;
  const ZOP_HANDLE connection = site.connect(GetParam());
  EXPECT_EQ(add(connection, 20, 22), (Sum{ZOP_OK, 42}));
  ZopCloseU(connection);
}

TEST_F(RemoteCalls, ACloseWaitsForSilenceOnlyWhileSomethingIsUnanswered) {
  Site site;
  const auto quickest_close = [&](bool is_answered) {
    auto quickest = Clock::duration::max();
    for (int i = 0; i < 10; ++i) {
      const ZOP_HANDLE connection = site.open(kApplicationServer);
      if (!is_answered) ZopCallU(connection, u"ZOP_PING", nullptr, nullptr);
      const auto start = Clock::now();
      ZopCloseU(connection);
      quickest = std::min(quickest, Clock::now() - start);
    }
    return quickest;
  };
  EXPECT_LT(quickest_close(true), 9ms);
  EXPECT_GT(quickest_close(false), 9ms);
}

TEST_P(EveryPartner, TakesAndReturnsTablesOfManyBuffers) {
  Site site;
  for (const std::size_t count : {0, 1, 150, 3000}) {
    const ZOP_HANDLE connection = site.connect(GetParam());
    Lines lines = random_lines(count);
    EXPECT_EQ(mirror(connection, &lines), ZOP_OK) << last_error().message;
    EXPECT_TRUE(lines == mirrored(random_lines(count))) << count;
    ZopCloseU(connection);
  }
}

TEST_P(EveryPartner, SpeaksTwoBytesACharacter) {
  Site site;
  EXPECT_EQ(echo(site.connect(GetParam(), "PCS=2"), u"Grüße Ω€"), u"Grüße Ω€");
}

TEST_P(EveryProgram, TakesStructuresWithWideTexts) {
  struct Row {
    VEM_UC text[3], wide[2];
    int32_t number;
    bool operator==(const Row&) const = default;
  };
  static ZOP_TYPEHANDLE type;
  const ZOP_TYPE_ELEMENT fields[] = {{u"TEXT", ZOPTYPE_CHAR, 6, 0},
                                     {u"WIDE", ZOPTYPE_WIDE_2, 4, 0},
                                     {u"NUMBER", ZOPTYPE_INT, 4, 0}};
  ASSERT_EQ(ZopInstallStructureU(u"ROW", fields, 3, &type), ZOP_OK);
  const auto give_back = [](ZOP_HANDLE connection) {
    Row row;
    const ZOP_PARAMETER values[] = {ZOP_PARAM(u"ROW", type, row), ZOP_PARAM_END};
    ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"ROWS", type, sizeof row, nullptr), ZOP_TABLE_END};
    const ZOP_RC rc = ZopGetDataU(connection, values, tables);
    return rc != ZOP_OK ? rc : ZopSendDataU(connection, values, tables);
  };
  ZopInstallFunctionU(u"Z_GIVE_BACK", give_back, nullptr);
  for (const char* const size : {"PCS=1", "PCS=2"}) {
    Site site;
    const ZOP_HANDLE connection = site.connect(GetParam(), size);
    const Row row = {{u'a', u'ä', u' '}, {u'Ω', u'€'}, 7};
    Row received = {};
    const ITAB_H table = ItCreateU(u"ROWS", sizeof row, 0, 0);
    std::memcpy(ItAppLineU(table), &row, sizeof row);
    const ZOP_PARAMETER importing[] = {{u"ROW", 3, type, sizeof row, const_cast<Row*>(&row)}, {}};
    const ZOP_PARAMETER exporting[] = {ZOP_PARAM(u"ROW", type, received), ZOP_PARAM_END};
    ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"ROWS", type, sizeof row, table), ZOP_TABLE_END};
    EXPECT_EQ(ZopCallReceiveU(connection, u"Z_GIVE_BACK", importing, exporting, tables, nullptr),
              ZOP_OK)
        << last_error().message;
    EXPECT_EQ(received, row);
    EXPECT_EQ(*static_cast<Row*>(ItGetLineU(table, 1)), row);
    ItDeleteU(table);
  }
}

TEST_P(EveryPartner, RaisesAnException) {
  Site site;
  VEM_UC* exception = nullptr;
  const ZOP_HANDLE connection = site.connect(GetParam());
  const std::string told_before = read_error_file();
  ASSERT_EQ(add(connection, INT32_MAX, 1, u"Z_ADD", &exception).rc, ZOP_EXCEPTION);
  EXPECT_EQ(narrow(exception), "OVERFLOW");
  const Error error = last_error();
  EXPECT_EQ(error.group, ZOP_ERROR_APPLICATION_EXCEPTION) << error.message;
  EXPECT_EQ(read_error_file(), told_before);
}

TEST_P(EveryPartner, SaysThatAFunctionIsUnknown) {
  Site site;
  EXPECT_EQ(add(site.connect(GetParam()), 1, 2, u"Z_NOWHERE").rc, ZOP_SYS_EXCEPTION);
  const Error error = last_error();
  EXPECT_TRUE(error.says("Z_NOWHERE")) << error.message;
}

TEST_P(EveryPartner, AnswersWhileTheClientListens) {
  Site site;
  const ZOP_HANDLE connection = site.connect(GetParam());
  int32_t value = 21;
  const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"A", ZOPTYPE_INT, value),
                                     ZOP_PARAM(u"B", ZOPTYPE_INT, value), ZOP_PARAM_END};
  const ZOP_PARAMETER exporting[] = {ZOP_PARAM(u"SUM", ZOPTYPE_INT, value), ZOP_PARAM_END};
  ASSERT_EQ(ZopCallU(connection, u"Z_ADD", importing, nullptr), ZOP_OK);
  ASSERT_EQ(await_arrival(connection), ZOP_OK);
  EXPECT_EQ(ZopReceiveU(connection, exporting, nullptr, nullptr), ZOP_OK);
  EXPECT_EQ(value, 42);
}

TEST_P(EveryPartner, IsReachedThroughGatewaysOfEveryVersion) {
  for (uint8_t version = 1; version <= 6; ++version) {
    Site site({.misbehaviour = {.version = version}});
    const ZOP_HANDLE connection = site.connect(GetParam());
    Lines lines = random_lines(1200);
    EXPECT_EQ(mirror(connection, &lines), ZOP_OK) << +version << ": " << last_error().message;
    EXPECT_TRUE(lines == mirrored(random_lines(1200))) << +version;
    ZopCloseU(connection);
  }
}

// Every length around the end of a buffer, where the end marker is split or travels alone.
TEST_F(RemoteCalls, MessagesOfEveryLengthAroundABufferArrive) {
  ZopInstallFunctionU(
      u"Z_BYTES",
      [](ZOP_HANDLE connection) {
        ZOP_XSTRING bytes = ZOP_XSTRING_INIT;
        const ZOP_PARAMETER value[] = {ZOP_PARAM(u"X", ZOPTYPE_XSTRING, bytes), ZOP_PARAM_END};
        ZOP_RC rc = ZopGetDataU(connection, value, nullptr);
        if (rc == ZOP_OK) rc = ZopSendDataU(connection, value, nullptr);
        ZopResizeXStringU(&bytes, 0);
        return rc;
      },
      nullptr);
  Site site;
  site.register_server();
  Lines source = random_lines(170);
  for (uint32_t length = 15'400; length < 16'010; ++length) {
    ZOP_XSTRING sent = {length, reinterpret_cast<uint8_t*>(source.data())};
    ZOP_XSTRING received = ZOP_XSTRING_INIT;
    const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"X", ZOPTYPE_XSTRING, sent), ZOP_PARAM_END};
    const ZOP_PARAMETER exporting[] = {ZOP_PARAM(u"X", ZOPTYPE_XSTRING, received), ZOP_PARAM_END};
    const ZOP_HANDLE connection = site.open(kRegistered);
    ASSERT_EQ(ZopCallReceiveU(connection, u"Z_BYTES", importing, exporting, nullptr, nullptr),
              ZOP_OK)
        << length << ": " << last_error().message;
    ASSERT_EQ(received.length, length);
    ASSERT_EQ(std::memcmp(received.data, sent.data, length), 0);
    ZopResizeXStringU(&received, 0);
    ZopCloseU(connection);
  }
}

// ---- The application server --------------------------------------------------------------------
TEST_F(RemoteCalls, AnApplicationServerGetsTheLogonInItsDialect) {
  const auto who = [](const stand_in::Call& call) {
    stand_in::Reply reply;
    reply.exception = call.client + call.user + call.language + std::to_string(call.char_size);
    return reply;
  };
  Site site({.functions = {{"Z_WHO", who}}});
  for (const std::string size : {"1", "2"}) {
    const ZOP_HANDLE connection = site.open(kApplicationServer, "PCS=" + size);
    EXPECT_EQ(echo(connection, u"Grüße!  "), u"Grüße!  ");
    VEM_UC* exception = nullptr;
    ASSERT_EQ(add(connection, 0, 0, u"Z_WHO", &exception).rc, ZOP_EXCEPTION);
    EXPECT_EQ(narrow(exception), "001TESTERE" + size);
    EXPECT_EQ(add(connection, 1, 2), (Sum{ZOP_OK, 3}));
  }
}

TEST_F(RemoteCalls, ARefusedLogonLeavesNoConnection) {
  const auto refuse = [](auto&) { return stand_in::Reply{.failure = "Name or password is wrong"}; };
  Site site({.functions = {{"ZOPPING", refuse}}});
  Error error;
  EXPECT_EQ(site.open(kApplicationServer, "", &error), 0u);
  EXPECT_TRUE(error.says("Name or password is wrong")) << error.message;
  EXPECT_TRUE(site.gateway().await_connections(0));
}

TEST_F(RemoteCalls, AnOrdinaryCallIsOneRequestAndOneAnswer) {
  Site site;
  const ZOP_HANDLE connection = site.open(kApplicationServer);
  const int before = site.gateway().messages();
  for (int i = 0; i < 20; ++i) ASSERT_EQ(add(connection, i, i), (Sum{ZOP_OK, 2 * i}));
  EXPECT_EQ(site.gateway().messages() - before, 2 * 20);
}

TEST_F(RemoteCalls, NoTraceHoldsThePassword) {
  {
    Site site;
    ZopSetTraceU(0, ZOP_TRACE_WITH_VALUES);
    ASSERT_EQ(add(site.open(kApplicationServer, "TRACE=1 PCS=1 PASSWORD=SECRET"), 1, 2),
              (Sum{ZOP_OK, 3}));
    ZopCloseU(0);
  }
  std::ostringstream traces;
  for (const auto& file : std::filesystem::directory_iterator(folder.path)) {
    if (file.file_size() != 0) traces << std::ifstream(file.path()).rdbuf();
  }
  EXPECT_NE(traces.str().find("Z_ADD"), std::string::npos);
  EXPECT_EQ(traces.str().find("SECRET"), std::string::npos);
}

// ---- Registered programs -----------------------------------------------------------------------
TEST_F(RemoteCalls, ARegisteredProgramServesOneCallAConversation) {
  Site site;
  site.register_server();
  for (int i = 0; i < 3; ++i) {
    const ZOP_HANDLE connection = site.open(kRegistered);
    EXPECT_EQ(add(connection, i, 1), (Sum{ZOP_OK, i + 1}));
    EXPECT_EQ(add(connection, i, 2).rc, ZOP_CLOSED);
    ZopCloseU(connection);
  }
}

TEST_F(RemoteCalls, AConversationThatHasEndedWithAnExceptionIsClosedForTheNextCall) {
  Site site;
  const ZOP_HANDLE connection = site.connect(kRegistered);
  ASSERT_EQ(add(connection, INT32_MAX, 1).rc, ZOP_EXCEPTION);
  EXPECT_EQ(add(connection, 1, 2).rc, ZOP_CLOSED);
}

// Neither the one that is refused something, nor another that has ended with its reply.
TEST_F(RemoteCalls, ToAskForARefusalEndsNoConnection) {
  Site site;
  const ZOP_HANDLE answered = site.connect(kRegistered);
  const ZOP_HANDLE healthy = site.open(kApplicationServer);
  int32_t number = 0;
  const ZOP_PARAMETER too_short[] = {{u"A", 1, ZOPTYPE_INT, 3, &number}, ZOP_PARAM_END};
  const std::pair<const char*, std::function<int32_t()>> refused[] = {
      {"receive", [&] { return ZopReceiveU(healthy, nullptr, nullptr, nullptr); }},
      {"get data", [&] { return ZopGetDataU(healthy, nullptr, nullptr); }},
      {"wrong length", [&] { return ZopCallU(healthy, u"Z_ADD", too_short, nullptr); }},
      {"call info",
       [&] {
         ZOP_CALL_INFO info;
         return ZopGetCallInfoU(healthy, &info);
       }},
      {"id", [] { return ZopCreateLocalTransIDU(nullptr); }},
      {"name",
       [&] {
         VEM_UC name[100];
         return ZopQapPartnerNameU(healthy, name, 100);
       }},
      {"key",
       [&] {
         uint8_t key[100];
         uint32_t length;
         return ZopQapPartnerAclKeyU(healthy, key, sizeof key, &length);
       }},
  };
  ASSERT_EQ(add(answered, 1, 2), (Sum{ZOP_OK, 3}));
  for (const auto& [what, refuse] : refused) {
    SCOPED_TRACE(what);
    EXPECT_NE(refuse(), ZOP_OK);
    last_error();
    ZOP_ATTRIBUTES attributes;
    ASSERT_EQ(ZopGetAttributesU(answered, &attributes), ZOP_OK);
    ASSERT_EQ(add(healthy, 2, 3), (Sum{ZOP_OK, 5}));
  }
}

TEST_F(RemoteCalls, AFrontEndIsNotAskedForWhileAReplyIsOutstanding) {
  Site site;
  const ZOP_HANDLE connection = site.open(kApplicationServer);
  int32_t a = 1, b = 2, sum = 0;
  const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"A", ZOPTYPE_INT, a),
                                     ZOP_PARAM(u"B", ZOPTYPE_INT, b), ZOP_PARAM_END};
  const ZOP_PARAMETER exporting[] = {ZOP_PARAM(u"SUM", ZOPTYPE_INT, sum), ZOP_PARAM_END};
  ASSERT_EQ(ZopCallU(connection, u"Z_ADD", importing, nullptr), ZOP_OK);
  ZopListenU(connection);
  VEM_UC command[ZOP_GUI_CONNECT_UNITS];
  ZOP_ERROR_INFO_EX error;
  EXPECT_EQ(ZopGuiPrepareU(connection, ZOP_GUI_BY_LIBRARY, 0, 1, nullptr, command, &error),
            ZOP_FAILURE);
  EXPECT_EQ(Error(error).message, "The reply to an earlier call must be received first");
  EXPECT_EQ(ZopReceiveU(connection, exporting, nullptr, nullptr), ZOP_OK) << last_error().message;
  EXPECT_EQ(sum, 3);
}

TEST_F(RemoteCalls, ARegisteredProgramServesCallersOfBothDialectsInTurn) {
  Site site;
  site.register_server();
  for (const char* dialect : {"PCS=1", "PCS=2", "PCS=1", "PCS=1", "PCS=2", "PCS=2"}) {
    const ZOP_HANDLE connection = site.open(kRegistered, dialect);
    const auto& text = dialect[4] == '1' ? u"Grüße!  " : u"Grüße Ω€";
    EXPECT_EQ(echo(connection, text), text) << dialect;
    ZopCloseU(connection);
  }
}

TEST_F(RemoteCalls, AnExclusiveProgramStaysWithItsCallerUntilItIsLetGo) {
  Site site;
  const ZOP_HANDLE connection = site.connect(kExclusive);
  for (int i = 0; i < 10; ++i) ASSERT_EQ(add(connection, i, i), (Sum{ZOP_OK, 2 * i}));
  EXPECT_EQ(set_exclusive(connection, u'N'), ZOP_OK);
  EXPECT_EQ(add(connection, 1, 1).rc, ZOP_CLOSED);
  EXPECT_EQ(add(site.open(kRegistered), 2, 3), (Sum{ZOP_OK, 5}));
}

TEST_F(RemoteCalls, AServerEndsWhenItsCallerCloses) {
  for (const Partner partner : {kExclusive, kStarted}) {
    Site site;
    const ZOP_HANDLE connection = site.connect(partner);
    for (int i = 0; i < 3; ++i) ASSERT_EQ(add(connection, i, i), (Sum{ZOP_OK, 2 * i}));
    ZopCloseU(connection);
    EXPECT_EQ(site.last_server().await_end().rc, ZOP_CLOSED);
    EXPECT_TRUE(site.gateway().await_connections(0));
  }
}

TEST_F(RemoteCalls, NoOlderFailureIsToldInPlaceOfANewOne) {
  Site site;
  const ZOP_HANDLE connection = site.connect(kApplicationServer);
  for (const VEM_UC* const function : {u"Z_ADD", static_cast<const VEM_UC*>(nullptr)}) {
    ASSERT_EQ(add(connection, INT32_MAX, 1).rc, ZOP_EXCEPTION);
    EXPECT_EQ(add(connection, 1, 2, function).rc, function ? ZOP_OK : ZOP_INVALID_PARAMETER);
    EXPECT_FALSE(last_error().says("OVERFLOW"));
  }

  const std::string nobody = "TYPE=E TPNAME=ORDERS GWHOST=127.0.0.1 GWSERV=" + site.port;
  ASSERT_EQ(ZopOpenExU(wide(nobody).c_str(), nullptr), 0u);
  ASSERT_EQ(ZopOpenExU(u"TYPE=X", nullptr), 0u);
  const Error error = last_error();
  EXPECT_NE(error.group, ZOP_ERROR_BUSY) << error.message;
  EXPECT_TRUE(error.says("type unknown")) << error.message;

  Site lost;
  const ZOP_HANDLE ended = lost.open(kApplicationServer);
  ASSERT_EQ(ZopCallU(ended, u"Z_ECHO", nullptr, nullptr), ZOP_OK);
  lost.shut_down();
  for (int twice = 0; twice < 2; ++twice) {
    VEM_UC* exception;
    EXPECT_EQ(ZopReceiveU(connection, nullptr, nullptr, &exception), ZOP_FAILURE);
    EXPECT_EQ(ZopReceiveU(ended, nullptr, nullptr, &exception), ZOP_SYS_EXCEPTION);
  }
  const Error loss = last_error();
  EXPECT_EQ(loss.group, ZOP_ERROR_SYSTEM_FAILURE);
  EXPECT_TRUE(loss.says("connection to partner broken")) << loss.message;
}

// But a question that finds nothing is no failure: an error handler may ask it first.
TEST_F(RemoteCalls, EveryFunctionTellsItsOwnReason) {
  Site site;
  constexpr const char* kOlder = "Function Z_OLDER is not known";
  ZOP_HANDLE connection = 0, failed = 0;
  void* object;
  ITAB_H rows;
  VEM_UC ticket[1024];
  VEM_UC* exception;
  const struct {
    const char* what;
    ZOP_RC code;
    const char* reason;
    std::function<ZOP_RC()> run;
  } kCases[] = {
      {"context", ZOP_FAILURE, kOlder,
       [&] { return ZopGetAttachedContextU(connection, &object, nullptr); }},
      {"ticket", ZOP_FAILURE, kOlder, [&] { return ZopGetTicketU(connection, ticket); }},
      {"failed one", ZOP_CLOSED, kOlder, [&] { return ZopIsValidHandleU(failed, nullptr); }},
      {"failed one's partner", ZOP_FAILURE, kOlder,
       [&] { return ZopQapPartnerNameU(failed, ticket, std::size(ticket)); }},
      {"attributes", ZOP_FAILURE, "ZopGetAttributes: the record is missing",
       [&] { return ZopGetAttributesU(connection, nullptr); }},
      {"client id", ZOP_INVALID_PARAMETER, "ZopSetClientIdEx: an argument is missing",
       [&] { return ZopSetClientIdExU(connection, nullptr, 3); }},
      {"enqueue key", ZOP_INVALID_PARAMETER, "ZopSetEnqueueKey: an argument is missing",
       [&] { return ZopSetEnqueueKeyU(connection, nullptr); }},
      {"mode", ZOP_INVALID_PARAMETER, "ZopQapMode: an argument is missing",
       [&] { return ZopQapModeU(connection, nullptr); }},
      {"closed one", ZOP_INVALID_HANDLE, "Invalid ZOP handle or connection already closed",
       [&] {
         ZOP_STATISTIC statistic;
         ZopCloseU(connection);
         return ZopStatisticU(connection, &statistic);
       }},
      {"closed one that had failed", ZOP_INVALID_HANDLE,
       "Invalid ZOP handle or connection already closed",
       [&] {
         ZopCloseU(failed);
         return add(failed, 1, 2).rc;
       }},
      {"closed one's attributes", ZOP_FAILURE, "Invalid ZOP handle or connection already closed",
       [&] {
         ZOP_ATTRIBUTES attributes;
         ZopCloseU(connection);
         return ZopGetAttributesU(connection, &attributes);
       }},
      {"failed open", ZOP_INVALID_HANDLE, "partner not reached",
       [] {
         ZOP_CONNOPT_CPIC nowhere = {u"127.0.0.1", u"1"};
         const ZOP_OPTIONS options = {u"D", ZOP_MODE_CPIC, &nowhere};
         return add(ZopOpenU(&options), 1, 2).rc;
       }},
      {"control", ZOP_CALL_NOT_SUPPORTED, "ZopIoCtl: this is not supported",
       [&] { return ZopIoCtlU(connection, 4711, 0, nullptr, 0, nullptr); }},
      {"structure", ZOP_INVALID_PARAMETER, "The length 3 does not fit the type of field NUMBER",
       [] {
         const ZOP_TYPE_ELEMENT field = {u"NUMBER", ZOPTYPE_INT, 3, 0};
         ZOP_TYPEHANDLE type;
         return ZopInstallStructureU(u"Z_ROW", &field, 1, &type);
       }},
      {"file", ZOP_FAILURE, "Cannot open /nowhere/row.h",
       [&] { return ZopStructureToFileByNameU(connection, u"Z_ROW", u"/nowhere/row.h"); }},
      {"header", ZOP_FAILURE, "Function ZOP_GET_FUNCTION_INTERFACE is not",
       [&] { return ZopStructureToFileByNameU(connection, u"Z_ROW", u"row.h"); }},
      {"interface", ZOP_SYS_EXCEPTION, "Function ZOP_GET_FUNCTION_INTERFACE is not",
       [&] { return ZopGetFunctionInfoAsTableU(connection, u"Z_ADD", &rows, &exception); }},
      {"clean-up", ZOP_CLOSED, "The partner cannot forget",
       [&] { return ZopCleanupContextU(site.open(kStarted)); }},
  };
  for (const auto& [what, code, reason, run] : kCases) {
    SCOPED_TRACE(what);
    connection = site.open(kApplicationServer);
    failed = site.open(kApplicationServer);
    ASSERT_EQ(add(failed, 1, 2, u"Z_OLDER").rc, ZOP_SYS_EXCEPTION);
    EXPECT_EQ(run(), code);
    const Error error = last_error();
    EXPECT_TRUE(error.says(reason)) << error.message;
    ZopCloseU(connection);
    ZopCloseU(failed);
  }
}

// Its calls are the thread's last ones then, and the program has not asked yet.
TEST_F(RemoteCalls, AHandlerOfAConnectionsEndHidesNoReason) {
  Site site;
  ZOP_HANDLE other = site.open(kApplicationServer);
  const auto call_another = [](ZOP_HANDLE, uint32_t, void* context) {
    VEM_UC* exception;
    EXPECT_EQ(add(*static_cast<ZOP_HANDLE*>(context), 1, 2, u"Z_OLDER", &exception).rc,
              ZOP_SYS_EXCEPTION);
    *static_cast<ZOP_HANDLE*>(context) = 0;
  };
  site.register_server();
  const ZOP_HANDLE connection = site.open(kRegistered);
  ASSERT_EQ(ZopAttachContextU(connection, call_another, nullptr, &other), ZOP_OK);
  VEM_UC* exception = nullptr;
  EXPECT_EQ(add(connection, INT32_MAX, 1, u"Z_ADD", &exception).rc, ZOP_EXCEPTION);
  ZopCloseU(connection);
  EXPECT_EQ(other, 0u);
  EXPECT_EQ(std::u16string(exception), u"OVERFLOW");
  EXPECT_EQ(last_error().message, "OVERFLOW");
}

TEST_F(RemoteCalls, AProgramThatIsNotThereIsNamed) {
  Site site;
  Error error;
  EXPECT_EQ(site.open(kRegistered, "", &error), 0u);
  EXPECT_EQ(error.group, ZOP_ERROR_BUSY);
  EXPECT_TRUE(error.says("TPNAME=ORDERS") && error.says("tp not registered")) << error.message;

  const std::string text = "TYPE=E TPNAME=ORDERS GWHOST=127.0.0.1 GWSERV=" + site.port;
  EXPECT_EQ(ZopOpenExU(wide(text).c_str(), nullptr), 0u);
  const Error asked_for_later = last_error();
  EXPECT_EQ(asked_for_later.group, ZOP_ERROR_BUSY);
  EXPECT_TRUE(asked_for_later.says("tp not registered")) << asked_for_later.message;
}

TEST_F(RemoteCalls, ACodePageThatIsNotThereIsNamed) {
  Site site;
  for (const std::string option : {"COMM_CP=9999", "COMM_CP=1102"}) {
    const std::string page = option.substr(option.size() - 4);
    Error error;
    EXPECT_EQ(site.open(kApplicationServer, option, &error), 0u);
    EXPECT_TRUE(error.says(page)) << error.message;
    EXPECT_NE(read_error_file().find(page), std::string::npos);
  }
}

// A receive would give the turn away, and the next call would fail.
TEST_P(EveryPartner, HasNothingToSayUntilItIsCalled) {
  Site site;
  const ZOP_HANDLE connection = site.connect(GetParam(), "LCHECK=0");
  for (int32_t i = 0; i < (GetParam() == kRegistered ? 1 : 2); ++i) {
    EXPECT_EQ(ZopListenU(connection), ZOP_RETRY);
    EXPECT_EQ(ZopWaitForRequestU(connection, 1), ZOP_RETRY);
    EXPECT_EQ(add(connection, i, 3), (Sum{ZOP_OK, i + 3}));
  }
}

// One thread is client and server, and neither of them ever waits for the other.
TEST_F(RemoteCalls, AServerWithOtherWorkListensWithoutWaiting) {
  Site site;
  const ZOP_HANDLE server = accept(site.registration());
  ASSERT_EQ(ZopListenU(server), ZOP_RETRY);
  const ZOP_HANDLE client = site.open(kRegistered);
  VEM_UC yes = u'Y';
  const ZOP_PARAMETER exclusive[] = {ZOP_PARAM(u"EXCLUSIV", ZOPTYPE_CHAR, yes), ZOP_PARAM_END};
  for (const VEM_UC* function : {u"ZOP_SET_REG_SERVER_PROPERTY", u"ZOP_PING", u"Z_ADD"}) {
    ASSERT_EQ(ZopCallU(client, function, exclusive, nullptr), ZOP_OK);
    ASSERT_EQ(ZopListenU(client), ZOP_RETRY);
    ASSERT_EQ(await_arrival(server), ZOP_OK);
    ASSERT_EQ(ZopDispatchU(server), ZOP_OK);
    ASSERT_EQ(ZopListenU(server), ZOP_RETRY);
    ASSERT_EQ(ZopReceiveU(client, nullptr, nullptr, nullptr), ZOP_OK);
  }
  ZopCloseU(client);
  EXPECT_EQ(await_arrival(server), ZOP_CLOSED);
}

TEST_F(RemoteCalls, WaitingForARequestEndsInTime) {
  Site site;
  const ZOP_HANDLE server = accept(site.registration());
  const auto start = Clock::now();
  EXPECT_EQ(ZopWaitForRequestU(server, 1), ZOP_RETRY);
  EXPECT_GE(Clock::now() - start, 1s);
  site.add_server([=] { return serve(server); });
  EXPECT_EQ(add(site.open(kRegistered), 2, 3), (Sum{ZOP_OK, 5}));
}

TEST_F(RemoteCalls, ASilentCallerHoldsNoServerUpAndIsServedWhenItCalls) {
  Site site;
  const ZOP_HANDLE server = accept(site.registration());
  ASSERT_EQ(ZopListenU(server), ZOP_RETRY);
  const ZOP_HANDLE client = site.open(kRegistered);
  const auto start = Clock::now();
  EXPECT_EQ(ZopWaitForRequestU(server, 1), ZOP_RETRY);
  EXPECT_GE(Clock::now() - start, 1s);
  EXPECT_EQ(ZopListenU(server), ZOP_RETRY);
  site.add_server([=] {
    EXPECT_EQ(ZopWaitForRequestU(server, 30), ZOP_OK);
    return serve(server);
  });
  EXPECT_EQ(add(client, 2, 3), (Sum{ZOP_OK, 5}));
}

TEST_F(RemoteCalls, ACallerWithoutRoomIsRefusedAndItsServerGoesOn) {
  Site site;
  std::vector<ZOP_HANDLE> others(98);  // and the server, its caller, and their conversation
  for (ZOP_HANDLE& other : others) {
    other = accept({"server", "-aOTHER", "-g127.0.0.1", "-x" + site.port});
    ASSERT_NE(other, 0u);
  }
  const ZOP_HANDLE refused = site.connect(kRegistered);
  EXPECT_EQ(add(refused, 2, 3).rc, ZOP_SYS_EXCEPTION);
  ZopCloseU(refused);
  ZopCloseU(others[0]);
  EXPECT_EQ(add(site.open(kRegistered), 2, 3), (Sum{ZOP_OK, 5}));
}

TEST_F(RemoteCalls, RegistrationsAreCountedAndCancelled) {
  Site site;
  site.connect(kExclusive);
  const ZOP_HANDLE waiting = accept(site.registration());
  ASSERT_EQ(ZopListenU(waiting), ZOP_RETRY);
  ASSERT_NE(accept(site.registration()), 0u);

  const std::u16string port = wide(site.port);
  std::array<uint32_t, 4> n = {};
  ZOP_ERROR_INFO_EX error;
  ASSERT_EQ(ZopCheckRegisterServerU(u"ORDERS", u"127.0.0.1", port.c_str(), &n[0], &n[1], &n[2],
                                    &n[3], &error),
            ZOP_OK);
  EXPECT_EQ(n, (std::array<uint32_t, 4>{3, 1, 1, 1}));

  ASSERT_EQ(ZopCancelRegisterServerU(u"ORDERS", u"127.0.0.1", port.c_str(), &n[0], &n[1], &error),
            ZOP_OK);
  EXPECT_EQ(n[1], 1u);
  EXPECT_EQ(serve(waiting).error.group, ZOP_ERROR_CANCELLED);

  site.shut_down();
  EXPECT_EQ(ZopCancelRegisterServerU(u"ORDERS", u"127.0.0.1", port.c_str(), &n[0], &n[1], &error),
            ZOP_FAILURE);
  EXPECT_EQ(error.group, ZOP_ERROR_COMMUNICATION);
}

// ---- Another process ---------------------------------------------------------------------------
// A server that gets its arguments later. Make it before the first thread.
class ServerProcess {
 public:
  ServerProcess() {
    int ends[2];
    if (pipe(ends) != 0 || (id_ = fork()) < 0) std::abort();
    close(ends[id_ == 0]);
    pipe_ = ends[id_ != 0];
    if (id_ != 0) return;
    char line[256] = {};
    std::istringstream words(read(pipe_, line, sizeof line - 1) > 0 ? line : "");
    _exit(serve(accept({std::istream_iterator<std::string>(words), {}})).calls);
  }

  bool start(const Arguments& arguments) const {
    std::string line;
    for (const std::string& argument : arguments) line += argument + " ";
    return write(pipe_, line.data(), line.size()) > 0;
  }

  int await_calls() const {
    int status = 0;
    waitpid(id_, &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
  }

 private:
  pid_t id_;
  int pipe_;
};

TEST_F(RemoteCalls, ServersInOtherProcessesAreCalled) {
  const ServerProcess registered, started;
  Site site({.start_program = [&](const Arguments& words) { return started.start(words); }});
  ASSERT_TRUE(registered.start(site.registration()));
  ASSERT_TRUE(site.gateway().await_registration("ORDERS"));
  for (const Partner partner : {kRegistered, kStarted, kRegistered}) {
    const ZOP_HANDLE connection = site.open(partner);
    Lines lines = random_lines(2000);
    EXPECT_EQ(mirror(connection, &lines), ZOP_OK) << last_error().message;
    EXPECT_TRUE(lines == mirrored(random_lines(2000)));
    ZopCloseU(connection);
  }
  EXPECT_EQ(started.await_calls(), 1);
  site.shut_down();
  EXPECT_EQ(registered.await_calls(), 2);
}

// A program that knows only the beginning of its caller's structure gives the rest back, also what
// lies in the padding of its own.
TEST_P(EveryProgram, ReturnsTheStructuresOfANewerCallerWhole) {
  struct Row {
    int32_t number;
    VEM_UC text[3], mark;
    int32_t added;
  };
  static ZOP_TYPEHANDLE older, newer;
  constexpr uint32_t kOlderWidth = 12;
  const ZOP_TYPE_ELEMENT fields[] = {{u"NUMBER", ZOPTYPE_INT, 4, 0},
                                     {u"TEXT", ZOPTYPE_CHAR, 6, 0},
                                     {u"MARK", ZOPTYPE_CHAR, 2, 0},
                                     {u"ADDED", ZOPTYPE_INT, 4, 0}};
  ASSERT_EQ(ZopInstallStructureU(u"OLDER", fields, 2, &older), ZOP_OK);
  const auto count = [](ZOP_HANDLE connection) {
    ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"ROWS", older, kOlderWidth, nullptr), ZOP_TABLE_END};
    if (const ZOP_RC rc = ZopGetDataU(connection, nullptr, tables)) return rc;
    ++static_cast<Row*>(ItGupLineU(tables[0].ithandle, 1))->number;
    return ZopSendDataU(connection, nullptr, tables);
  };
  ZopInstallFunctionU(u"Z_COUNT", count, nullptr);

  for (const uint32_t width : {kOlderWidth, uint32_t{sizeof(Row)}}) {
    SCOPED_TRACE(width);
    ASSERT_EQ(ZopInstallStructureU(u"NEWER", fields, width / 4, &newer), ZOP_OK);
    Site site;
    const ZOP_HANDLE connection = site.connect(GetParam(), "PCS=2");
    const ITAB_H table = ItCreateU(u"ROWS", width, 0, 0);
    Row row = {0, {'a', 'b', 'c'}, 'x', 7};
    for (int line = 0; line < 2; ++line) std::memcpy(ItAppLineU(table), &row, width);
    ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"ROWS", newer, width, table), ZOP_TABLE_END};
    for (int calls = (GetParam() == kRegistered ? 1 : 3); calls > 0; --calls) {
      VEM_UC* exception;
      ASSERT_EQ(ZopCallReceiveU(connection, u"Z_COUNT", nullptr, nullptr, tables, &exception),
                ZOP_OK)
          << last_error().message;
      ++row.number;
      ASSERT_EQ(ItFillU(table), 2u);
      EXPECT_EQ(std::memcmp(ItGetLineU(table, 1), &row, width), 0);
      const int32_t unchanged = 0;
      EXPECT_EQ(std::memcmp(ItGetLineU(table, 2), &unchanged, 4), 0);
      EXPECT_EQ(std::memcmp(static_cast<uint8_t*>(ItGetLineU(table, 2)) + 4, &row.text, width - 4),
                0);
    }
    ItDeleteU(table);
  }
}

// ---- Calls back, and giving up -----------------------------------------------------------------
TEST_P(EveryProgram, CallsInstalledFunctionsOfItsCallerBack) {
  Site site;
  EXPECT_EQ(add(site.connect(GetParam()), 2, 20, u"Z_ADD_TWICE"), (Sum{ZOP_OK, 42}));
}

// Whatever its caller asks of the connection before it asks why, and what that function has heard.
TEST_P(EveryProgram, FailsWithTheFunctionThatItCallsBack) {
  Site site;
  const ZOP_HANDLE connection = site.connect(GetParam());
  const auto give_up = [](ZOP_HANDLE caller) -> ZOP_RC {
    EXPECT_EQ(ZopSetClientIdExU(caller, nullptr, 3), ZOP_INVALID_PARAMETER);
    EXPECT_TRUE(last_error().says("an argument is missing"));
    ZopAbortU(caller, u"No");
    return ZOP_FAILURE;
  };
  ZopInstallFunctionU(u"Z_ADD", give_up, nullptr);
  EXPECT_EQ(add(connection, 2, 20, u"Z_ADD_TWICE").rc, ZOP_FAILURE);
  void* context;
  EXPECT_EQ(ZopGetAttachedContextU(connection, &context, nullptr), ZOP_INVALID_HANDLE);
  EXPECT_EQ(last_error().message, "The function that served a call back has answered ZOP_FAILURE");
}

TEST_P(EveryProgram, CallsBackToACallerThatServesByName) {
  ZopUninstallFunctionU(u"Z_ADD");
  Site site;
  const ZOP_HANDLE connection = site.connect(GetParam());
  Sum sum = add(connection, 2, 20, u"Z_ADD_TWICE");
  const ZOP_PARAMETER exporting[] = {ZOP_PARAM(u"SUM", ZOPTYPE_INT, sum.value), ZOP_PARAM_END};
  while (sum.rc == ZOP_CALL) {
    VEM_UC name[ZOP_NAME_UNITS];
    VEM_UC* exception;
    ASSERT_EQ(ZopGetNameU(connection, name), ZOP_OK);
    ASSERT_EQ(narrow(name), "Z_ADD");
    ASSERT_EQ(serve_add(connection), ZOP_OK);
    sum.rc = ZopReceiveU(connection, exporting, nullptr, &exception);
  }
  EXPECT_EQ(sum, (Sum{ZOP_OK, 42}));
}

// What a caller serves meanwhile neither counts as a call of its own nor ends one.
TEST_P(EveryProgram, LeavesItsCallersTurnAloneWhenItCallsForTransactionIds) {
  static const VEM_UC* called_back;
  const auto call_back = [](ZOP_HANDLE connection) {
    VEM_UC* exception;
    if (const ZOP_RC rc = ZopGetDataU(connection, nullptr, nullptr)) return rc;
    EXPECT_EQ(ZopCallReceiveU(connection, called_back, nullptr, nullptr, nullptr, &exception),
              ZOP_OK);
    EXPECT_EQ(add(connection, 1, 2, u"Z_BY_NAME"), (Sum{ZOP_OK, 3}));
    return ZopSendDataU(connection, nullptr, nullptr);
  };
  ZopInstallFunctionU(u"Z_CALL_BACK", call_back, nullptr);
  for (const VEM_UC* const function : {u"API_CREATE_TID", u"API_CLEAR_TID"}) {
    SCOPED_TRACE(narrow(called_back = function));
    Site site;
    const ZOP_HANDLE connection = site.connect(GetParam(), "LCHECK=0");
    VEM_UC name[ZOP_NAME_UNITS], *exception;
    ASSERT_EQ(ZopCallReceiveU(connection, u"Z_CALL_BACK", nullptr, nullptr, nullptr, &exception),
              ZOP_CALL);
    ASSERT_EQ(ZopGetNameU(connection, name), ZOP_OK);
    ASSERT_EQ(serve_add(connection), ZOP_OK);
    ZOP_RC rc = ZOP_RETRY;
    for (int i = 0; i < 10'000 && rc == ZOP_RETRY; ++i) {
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
      rc = ZopListenU(connection);
    }
    ASSERT_EQ(rc, ZOP_OK);
    ASSERT_EQ(ZopReceiveU(connection, nullptr, nullptr, &exception), ZOP_OK);
    EXPECT_EQ(ZopListenU(connection), ZOP_RETRY);
    if (GetParam() != kRegistered) {
      EXPECT_EQ(add(connection, 2, 3), (Sum{ZOP_OK, 5}));
    }
  }
}

TEST_P(EveryProgram, TellsWhyItAborts) {
  const auto give_up = [](ZOP_HANDLE connection) -> ZOP_RC {
    ZopGetDataU(connection, nullptr, nullptr);
    ZopAbortU(connection, u"The disk is full");
    return ZOP_FAILURE;
  };
  ZopInstallFunctionU(u"Z_GIVE_UP", give_up, nullptr);
  Site site;
  EXPECT_EQ(add(site.connect(GetParam()), 1, 2, u"Z_GIVE_UP").rc, ZOP_SYS_EXCEPTION);
  EXPECT_EQ(last_error().message, "The disk is full");
}

// However much of the call is still on its way.
TEST_P(EveryProgram, TellsWhyItCannotReadACall) {
  const auto read = [](ZOP_HANDLE connection) {
    int32_t number;
    const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"TEXT", ZOPTYPE_INT, number), ZOP_PARAM_END};
    return ZopGetDataU(connection, importing, nullptr);
  };
  ZopInstallFunctionU(u"Z_READ", read, nullptr);
  for (const int lines : {0, 6000}) {
    Site site;
    const ZOP_HANDLE connection = site.connect(GetParam());
    const ITAB_H table = ItCreateU(u"LINES", sizeof(Line), 0, 0);
    append(table, random_lines(lines));
    VEM_UC text[8] = {}, *exception;
    const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"TEXT", ZOPTYPE_CHAR, text), ZOP_PARAM_END};
    ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"LINES", ZOPTYPE_BYTE, sizeof(Line), table),
                          ZOP_TABLE_END};
    EXPECT_EQ(ZopCallReceiveU(connection, u"Z_READ", importing, nullptr, tables, &exception),
              ZOP_SYS_EXCEPTION);
    EXPECT_EQ(last_error().message, "The received parameter TEXT does not fit its place") << lines;
    ItDeleteU(table);
  }
}

std::binary_semaphore slow_call_begun(0), slow_call_may_end(0);

// Answers with as many lines as the caller has asked for.
ZOP_RC serve_slowly(ZOP_HANDLE connection) {
  int32_t count = 0;
  const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"COUNT", ZOPTYPE_INT, count), ZOP_PARAM_END};
  if (const ZOP_RC rc = ZopGetDataU(connection, importing, nullptr)) return rc;
  slow_call_begun.release();
  slow_call_may_end.acquire();
  ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"LINES", ZOPTYPE_BYTE, sizeof(Line),
                                        ItCreateU(u"LINES", sizeof(Line), 0, 0)),
                        ZOP_TABLE_END};
  append(tables[0].ithandle, random_lines(count));
  return ZopSendDataU(connection, nullptr, tables);
}

TEST_P(EveryProgram, IsLeftWhenTheTimeLimitHasPassed) {
  ZopInstallFunctionU(u"Z_SLOW", serve_slowly, nullptr);
  Site site;
  const ZOP_HANDLE connection = site.connect(GetParam());
  const auto start = Clock::now();
  EXPECT_EQ(ZopCallReceiveTimedU(connection, u"Z_SLOW", nullptr, nullptr, nullptr, nullptr, 100),
            ZOP_TIMEOUT);
  EXPECT_GE(Clock::now() - start, 100ms);
  EXPECT_LT(Clock::now() - start, 5s);
  EXPECT_TRUE(site.gateway().await_connections(1));
  slow_call_may_end.release();
}

TEST_P(EveryProgram, AnswersWithinATimeLimit) {
  Site site;
  EXPECT_EQ(ZopCallReceiveTimedU(site.connect(GetParam()), u"Z_ADD", nullptr, nullptr, nullptr,
                                 nullptr, 60'000),
            ZOP_OK);
}

// The program is told in the midst of a long reply, and otherwise when it looks for its next call.
TEST_P(EveryProgram, OutlivesACancelledCall) {
  ZopInstallFunctionU(u"Z_SLOW", serve_slowly, nullptr);
  Site site;
  ZOP_HANDLE connection = site.connect(GetParam());
  const auto cancel = [&](uint32_t type, int32_t count) {
    const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"COUNT", ZOPTYPE_INT, count), ZOP_PARAM_END};
    EXPECT_EQ(ZopCallU(connection, u"Z_SLOW", importing, nullptr), ZOP_OK);
    EXPECT_EQ(ZopListenU(connection), ZOP_RETRY);
    slow_call_begun.acquire();
    const ZOP_RC rc = ZopCancelU(connection, type);
    slow_call_may_end.release();
    return rc;
  };
  for (const uint32_t type : {ZOP_CANCEL_HARD, ZOP_CANCEL_SOFT}) {
    for (const int32_t count : {0, 3000}) {
      EXPECT_EQ(cancel(type, count), ZOP_CANCELED);
      if (GetParam() == kRegistered) connection = site.open(kRegistered);
      Lines lines = random_lines(600);
      const Lines expected = mirrored(lines);
      EXPECT_EQ(mirror(connection, &lines), ZOP_OK) << last_error().message;
      EXPECT_TRUE(lines == expected);
      if (GetParam() == kRegistered) connection = site.open(kRegistered);
    }
  }
  EXPECT_EQ(cancel(ZOP_CANCEL_CLOSE, 0), ZOP_CLOSED);
}

// Whether the program has looked for the reply or not.
TEST_P(EveryPartner, CanBeCalledAfterACancelThatComesTooLate) {
  Site site;
  ZOP_HANDLE connection = site.connect(GetParam());
  for (const std::size_t count : {0, 3000}) {
    for (const bool listens : {true, false}) {
      ITAB_H table = ItCreateU(u"LINES", sizeof(Line), 0, 0);
      append(table, random_lines(count));
      ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"LINES", ZOPTYPE_BYTE, sizeof(Line), table),
                            ZOP_TABLE_END};
      ASSERT_EQ(ZopCallU(connection, u"Z_MIRROR", nullptr, tables), ZOP_OK);
      ZopListenU(connection);
      mirror_has_read.acquire();  // a cancel before that may end the connection
      std::this_thread::sleep_for(20ms);
      EXPECT_EQ(listens ? await_arrival(connection) : ZOP_OK, ZOP_OK);
      const ZOP_RC rc = ZopCancelU(connection, ZOP_CANCEL_SOFT);
      // This program ends the conversation with its reply, which may cross the cancel.
      const bool may_have_ended = GetParam() == kRegistered && !listens;
      EXPECT_TRUE(rc == ZOP_CANCELED || (may_have_ended && rc == ZOP_CLOSED))
          << rc << " " << last_error().message;
      ItDeleteU(table);
      if (GetParam() == kRegistered) connection = site.open(kRegistered);
      EXPECT_EQ(add(connection, 2, 3), (Sum{ZOP_OK, 5}));
      if (GetParam() == kRegistered) connection = site.open(kRegistered);
    }
  }
}

// A function has nothing to break off, whichever side it serves: its caller awaits the answer.
TEST_F(RemoteCalls, ACancelWithinAFunctionLeavesItsCallAlone) {
  static ZOP_RC cancelled;
  ZopInstallFunctionU(
      u"Z_CANCELS",
      [](ZOP_HANDLE connection) {
        cancelled = ZopCancelU(connection, ZOP_CANCEL_SOFT);
        return serve_add(connection);
      },
      nullptr);
  ZopInstallFunctionU(
      u"Z_CALLS_BACK",
      [](ZOP_HANDLE connection) {
        ZopGetDataU(connection, nullptr, nullptr);
        int32_t sum = add(connection, 4, 5, u"Z_CANCELS").value;
        const ZOP_PARAMETER exporting[] = {ZOP_PARAM(u"SUM", ZOPTYPE_INT, sum), ZOP_PARAM_END};
        return ZopSendDataU(connection, exporting, nullptr);
      },
      nullptr);
  Site site;
  const ZOP_HANDLE connection = site.connect(kStarted);
  for (const VEM_UC* function : {u"Z_CANCELS", u"Z_CALLS_BACK"}) {
    cancelled = ZOP_OK;
    EXPECT_EQ(add(connection, 4, 5, function), (Sum{ZOP_OK, 9}));
    EXPECT_EQ(cancelled, ZOP_CANCELED);
  }
  EXPECT_EQ(add(connection, 2, 3), (Sum{ZOP_OK, 5}));
}

// What the program owes the client, or expects of it, when the call is given up.
TEST_F(RemoteCalls, AStartedProgramOutlivesACancelInTheMidstOfOtherBusiness) {
  ZopInstallFunctionU(u"Z_SLOW", serve_slowly, nullptr);
  ZopInstallFunctionU(
      u"Z_SLOW_CALLS_BACK",
      [](ZOP_HANDLE connection) {
        ZopGetDataU(connection, nullptr, nullptr);
        slow_call_begun.release();
        slow_call_may_end.acquire();
        add(connection, 1, 2);
        return ZopSendDataU(connection, nullptr, nullptr);
      },
      nullptr);
  static const auto give_up = [](ZOP_HANDLE connection, const VEM_UC* function) {
    ASSERT_EQ(ZopCallU(connection, function, nullptr, nullptr), ZOP_OK);
    ASSERT_EQ(ZopListenU(connection), ZOP_RETRY);
    slow_call_begun.acquire();
    EXPECT_EQ(ZopCancelU(connection, ZOP_CANCEL_SOFT), ZOP_CANCELED);
    slow_call_may_end.release();
  };
  ZopInstallFunctionU(
      u"Z_GIVES_UP",  // a call of its own, while it serves one
      [](ZOP_HANDLE connection) {
        ZopGetDataU(connection, nullptr, nullptr);
        give_up(connection, u"Z_SLOW");
        return ZopSendDataU(connection, nullptr, nullptr);
      },
      nullptr);
  ZopInstallFunctionU(
      u"Z_LETS_GIVE_UP",
      [](ZOP_HANDLE connection) {
        ZopGetDataU(connection, nullptr, nullptr);
        EXPECT_EQ(ZopCallReceiveU(connection, u"Z_GIVES_UP", nullptr, nullptr, nullptr, nullptr),
                  ZOP_OK);
        return ZopSendDataU(connection, nullptr, nullptr);
      },
      nullptr);
  Site site;
  const ZOP_HANDLE connection = site.connect(kStarted);
  EXPECT_EQ(ZopCallReceiveU(connection, u"Z_LETS_GIVE_UP", nullptr, nullptr, nullptr, nullptr),
            ZOP_OK);
  EXPECT_EQ(add(connection, 2, 3), (Sum{ZOP_OK, 5}));

  const VEM_UC unconfirmed[] = u"0A0000010001000000010001";
  EXPECT_EQ(ZopIndirectCallExU(connection, u"Z_ECHO", nullptr, nullptr, unconfirmed), ZOP_OK);
  give_up(connection, u"Z_SLOW");
  EXPECT_EQ(add(connection, 2, 3), (Sum{ZOP_OK, 5}));

  give_up(connection, u"Z_SLOW_CALLS_BACK");
  EXPECT_EQ(add(connection, 2, 3), (Sum{ZOP_OK, 5}));
}

TEST_P(EveryPartner, CanBeCalledAfterACancelOfNothing) {
  Site site;
  const ZOP_HANDLE connection = site.connect(GetParam(), "LCHECK=0");
  EXPECT_EQ(ZopCancelU(connection, ZOP_CANCEL_SOFT), ZOP_CANCELED);
  EXPECT_EQ(add(connection, 2, 3), (Sum{ZOP_OK, 5}));
}

// ---- Transactional calls -----------------------------------------------------------------------
std::string journal;
Lines stored;

TEST_F(RemoteCalls, ATransactionalCallIsCarriedOutOnce) {
  ZopInstallTransactionControlU(
      [](const VEM_UC*) -> int32_t { return journal.find("commit") != journal.npos; },
      [](const VEM_UC*) { journal += "commit "; }, [](const VEM_UC*) { journal += "rollback "; },
      [](const VEM_UC*) { journal += "confirm "; });
  const auto store = [](ZOP_HANDLE connection) {
    ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"LINES", ZOPTYPE_BYTE, sizeof(Line), nullptr),
                          ZOP_TABLE_END};
    if (const ZOP_RC rc = ZopGetDataU(connection, nullptr, tables)) return rc;
    stored = lines_of(tables[0].ithandle);
    journal += "store ";
    return ZopSendDataU(connection, nullptr, tables);
  };
  ZopInstallFunctionU(u"Z_STORE", store, nullptr);

  Site site;
  ITAB_H table = ItCreateU(u"LINES", sizeof(Line), 0, 0);
  append(table, random_lines(400));
  ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"LINES", ZOPTYPE_BYTE, sizeof(Line), table),
                        ZOP_TABLE_END};
  VEM_UC tid[25] = {};
  ASSERT_EQ(ZopCreateLocalTransIDU(tid), ZOP_OK);
  const ZOP_HANDLE connection = site.connect(kStarted);
  for (int attempt = 0; attempt < 2; ++attempt) {
    EXPECT_EQ(ZopIndirectCallExU(connection, u"Z_STORE", nullptr, tables, tid), ZOP_OK)
        << last_error().message;
  }
  EXPECT_EQ(ZopConfirmTransIDU(connection, tid), ZOP_OK);
  ZopCloseU(connection);
  site.last_server().await_end();
  EXPECT_EQ(journal, "store commit confirm ");
  EXPECT_TRUE(stored == random_lines(400));
  ItDeleteU(table);
}

}  // namespace remote_calls_test
}  // namespace remote
