// Opens, units and the library's own functions, while each allocation fails in turn.

#include "api/test_serving.h"
#include "api/unit_records.h"
#include "platform/failing_allocations.h"

namespace short_memory_test {

constexpr VEM_UC kTid[] = u"0A0000010001000000010001";
constexpr u32 kValueBytes = 5000;  // several lines of a unit

// What a real conversation has carried is played again, by a transport that allocates nothing.
class ShortMemory : public ServingTest {
 protected:
  void replay(VEM_UC role) {
    hang_up();
    recording = sent_by(role);
    const auto succeed = [](auto...) { return 0; };
    const auto start = [](auto...) { return delivered = 0, 0; };
    zopio_register_driver(kTypeGateway, {.open = start,
                                         .accept = start,
                                         .write = succeed,
                                         .read = deliver,
                                         .flush_write = succeed,
                                         .flush_read = succeed,
                                         .close = [](auto...) {},
                                         .abort = [](auto...) {},
                                         .error_info = [](auto...) {},
                                         .listen = deliver,
                                         .info = [](auto...) {},
                                         .buffer_size = 16000});
  }
  static i32 deliver(ZopDriverBlock*, u8* buffer, u32 room, u32* received) {
    *received = std::min<u32>(room, recording.size() - delivered);
    if (*received == 0) return zop_set_io_error(ZOPIO_ERROR_DEALLOCATED, __LINE__), 1;
    std::copy_n(recording.begin() + delivered, *received, buffer);
    delivered += *received;
    return 0;
  }

  static bool serve_one_call() {
    const ZOP_HANDLE server = ox_zopaccept(kTypeGateway, nullptr, 0);
    return end(server, server != 0 && ZopDispatchU(server) == ZOP_OK);
  }
  static bool end(ZOP_HANDLE handle, bool succeeded) {
    if (zop_get_cntl(handle) != nullptr) ZopCloseU(handle);
    zop_free_failed_open();
    zop_for_each_connection([](ZOP_HANDLE left, ZopCntl&) { ADD_FAILURE() << left << " is left"; });
    return succeeded;
  }

  static ZOP_RC send_unit(ZOP_HANDLE handle) {
    static u8 value[kValueBytes];
    std::ranges::fill(value, 7);
    const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"VALUE", ZOPTYPE_BYTE, value), {}};
    return ZopIndirectCallExU(handle, u"Z_BOOK", importing, nullptr, kTid);
  }
  static void keep_books() {
    ZopInstallTransactionControlU([](auto) { return ++books.locked, 0; },
                                  [](auto) { ++books.committed; },
                                  [](auto) { ++books.rolled_back; }, nullptr);
    const ZOP_ONCALL book = [](ZOP_HANDLE handle) {
      u8 value[kValueBytes] = {};
      const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"VALUE", ZOPTYPE_BYTE, value), {}};
      if (const ZOP_RC rc = ZopGetDataU(handle, importing, nullptr)) return rc;
      books.booked += std::ranges::count(value, 7) == kValueBytes;
      return ZopSendDataU(handle, nullptr, nullptr);
    };
    ZopInstallFunctionU(u"Z_BOOK", book, nullptr);
  }

  static inline struct { int locked, booked, committed, rolled_back; } books;
  static inline Bytes recording;
  static inline u32 delivered;
};

TEST_F(ShortMemory, AnOpenSaysWhyAndLeavesNoConnection) {
  connect();
  ASSERT_EQ(call(u"ZOP_PING"), ZOP_OK);
  replay(kRoleServer);
  platform::set_environment("ZOP_INI", folder.path.c_str());
  platform::set_environment("ZOP_LOGON_INI_PATH", folder.path.c_str());
  std::ofstream(folder.path / "vemzop.ini") << "DEST=D\nTYPE=A\nASHOST=app\nSYSNR=1\n";
  std::ofstream(folder.path / "vemmsg.ini") << "C11=messages\n";
  for (const VEM_UC* text : {u"DEST=D USER=me PASSWD=secret ALIAS_USER=other TRACE=1",
                             u"Y5NAME=C11 MYVEMSSO2=ticket X509CERT=paper"}) {
    const auto open = [text] {
      ZOP_ERROR_INFO_EX error;
      const ZOP_HANDLE handle = ZopOpenExU(text, &error);
      EXPECT_TRUE(handle != 0 || error.message[0] != 0);
      return end(handle, handle != 0);
    };
    EXPECT_TRUE(survives_failing_allocations(open, true, {false}));
  }
}

TEST_F(ShortMemory, AUnitIsAnsweredOnlyWhenItIsCommitted) {
  keep_books();
  connect();
  ASSERT_EQ(send_unit(client), ZOP_OK);
  replay(kRoleClient);
  const auto serve_unit = [] {
    books = {};
    const bool answered = serve_one_call();
    EXPECT_EQ(books.locked, books.committed + books.rolled_back);
    EXPECT_LE(books.committed, books.booked);
    EXPECT_LE(answered, books.committed);
    return answered;
  };
  EXPECT_TRUE(survives_failing_allocations(serve_unit, true, {false}));
}

TEST_F(ShortMemory, AUnitIsShippedOrRefused) {
  keep_books();
  connect();
  ASSERT_EQ(send_unit(client), ZOP_OK);
  replay(kRoleServer);
  const auto ship = [] {
    const ZOP_HANDLE handle = open_test_connection(kTypeGateway);
    return end(handle, handle != 0 && send_unit(handle) == ZOP_OK);
  };
  EXPECT_TRUE(survives_failing_allocations(ship, true, {false}));
}

class ShortMemoryIn : public ShortMemory, public testing::WithParamInterface<const char*> {};

TEST_P(ShortMemoryIn, TheFunctionEndsItsConnectionAtMost) {
  ZopAllowStartProgramU(u"/nowhere/");
  const OwnedTable tables[] = {text_table(80), text_table(17, {u"a"}), text_table(17),
                               text_table(17, {u"b"})};
  ZOP_TABLE entries[] = {entry(u"DOCU", tables[0]),
                         entry(u"PINGIN", tables[1]),
                         entry(u"PINGOUT", tables[2]),
                         entry(u"TAB", tables[3]),
                         {}};
  const ZOP_PARAMETER importing[] = {text_parameter(u"COMMAND", u"$/nowhere/a program"),
                                     text_parameter(u"STGUICMD", u"/H/system/S/3200 /x"),
                                     {}};
  const std::string_view name = GetParam();
  connect();
  ASSERT_EQ(call(std::u16string(name.begin(), name.end()).c_str(), importing, nullptr, entries),
            ZOP_OK);
  replay(kRoleClient);
  EXPECT_TRUE(survives_failing_allocations(serve_one_call, true, {false}));
}

INSTANTIATE_TEST_SUITE_P(Library, ShortMemoryIn,
                         testing::Values("ZOP_DOCU", "ZOP_PING2", "ZOP_DP_TEST", "API_CREATE_TID",
                                         "ZOP_START_PROGRAM", "ZOP_START_GUI"),
                         [](const auto& test) { return test.param; });

}  // namespace short_memory_test
