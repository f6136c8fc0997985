// Whole calls and replies from a partner that names things twice, and without memory.

#include "call/call_start.h"
#include "call/test_call_values.h"
#include "call/test_partners.h"
#include "platform/failing_allocations.h"
#include "zop/zop.h"

namespace hostile_calls_test {

class HostileCalls : public ReaderTest {
 protected:
  HostileCalls() {
    zop_install_calls();
    connect(kRoleServer);
  }

  void announce(const Bytes& message) {
    transport->serve(container(kIdCall) + container(kIdFunctionName, bytes_of(u"F")) + message +
                     container(kIdEnd));
    VEM_UC name[ZOP_NAME_UNITS];
    EXPECT_EQ(ZopGetNameU(handle, name), ZOP_OK);
  }
  ZOP_RC get_data(const Bytes& message, const ZOP_PARAMETER* values, ZOP_TABLE* entries) {
    announce(message);
    return ZopGetDataU(handle, values, entries);
  }
};

TEST_F(HostileCalls, AStringThatIsNamedAgainLeavesNoMemoryBehind) {
  char* string = nullptr;
  const ZOP_PARAMETER values[] = {ZOP_PARAM(u"S", ZOPTYPE_STRING, string), ZOP_PARAM_END};
  Bytes message;
  for (int n = 0; n < 200; ++n) message = message + kUnicode.parameter(u"S", bytes_of("first"));
  const i64 blocks = heap_blocks_in_use();
  ASSERT_EQ(get_data(message + kUnicode.parameter(u"S", bytes_of("last")), values, nullptr),
            ZOP_OK);
  EXPECT_STREQ(string, "last");
  EXPECT_LT(heap_blocks_in_use() - blocks, 50);
  ZopFreeStringU(string);
}

// The program deletes the table of B, and the library that of A.
TEST_F(HostileCalls, TwoEntriesNeverHoldOneTable) {
  const Bytes twice = kUnicode.table(u"A", 1, 1, container(kIdDeltaRequest, numbers({1}))) +
                      container(kIdLine, {7}) + container(kIdTableName, bytes_of(u"B")) +
                      container(kIdTableObject, numbers({1}));
  ZOP_TABLE entries[] = {ZOP_TABLE_PARAM(u"A", ZOPTYPE_BYTE, 1, nullptr),
                         ZOP_TABLE_PARAM(u"B", ZOPTYPE_BYTE, 1, nullptr), ZOP_TABLE_END};
  entries[1].itmode = ZOP_ITMODE_KEEPALIVE;
  ASSERT_EQ(get_data(twice, nullptr, entries), ZOP_OK);
  ASSERT_NE(entries[0].ithandle, entries[1].ithandle);
  const OwnedTable kept(entries[1].ithandle);
  EXPECT_EQ(ZopSendDataU(handle, nullptr, entries), ZOP_OK);
  EXPECT_EQ(lines_of(kept.get()), std::vector<Bytes>{{7}});

  connect(kRoleServer);
  EXPECT_EQ(get_data(twice + container(kIdLine), nullptr, entries), ZOP_FAILURE);
  EXPECT_EQ(entries[1].ithandle, nullptr);
}

TEST_F(HostileCalls, ADynamicReceiveKeepsNoTableThatTheAnswerDeletes) {
  ZOP_TABLE entries[] = {ZOP_TABLE_PARAM(u"A", ZOPTYPE_BYTE, 1, nullptr),
                         ZOP_TABLE_PARAM(u"B", ZOPTYPE_BYTE, 1, nullptr), ZOP_TABLE_END};
  entries[1].itmode = ZOP_ITMODE_KEEPALIVE;
  const auto choose = [](void* user, const VEM_UC* name, u32, ZOP_PARAMETER**, ZOP_TABLE** table) {
    *table = static_cast<ZOP_TABLE*>(user) + (*name - u'A');
    return i32{ZOP_TAKE_TABLE};
  };
  announce(kUnicode.table(u"A", 1, 0, container(kIdDeltaRequest, numbers({1}))) +
           container(kIdTableName, bytes_of(u"B")) + container(kIdTableObject, numbers({1})));
  EXPECT_EQ(ZopDynamicGetDataU(handle, choose, entries), ZOP_FAILURE);
  EXPECT_EQ(entries[1].ithandle, nullptr);
  ItDeleteU(entries[0].ithandle);
}

// Each entry is followed by a record of its own length.
TEST_F(HostileCalls, ATableUnderTwoNamesOverrunsNoRecord) {
  const Bytes line(100, 7);
  const Bytes message = kUnicode.table(u"A", 100, 1, container(kIdDeltaRequest, numbers({1}))) +
                        container(kIdLine, line) + container(kIdTableName, bytes_of(u"B")) +
                        container(kIdTableObject, numbers({1}));
  for (const u32 mode : {ZOP_ITMODE_BYREFERENCE, ZOP_ITMODE_KEEPALIVE, ZOP_ITMODE_BYVALUE}) {
    connect(kRoleServer);
    ZOP_TABLE entries[] = {ZOP_TABLE_PARAM(u"A", ZOPTYPE_BYTE, 8, nullptr),
                           ZOP_TABLE_PARAM(u"B", ZOPTYPE_BYTE, 60, nullptr), ZOP_TABLE_END};
    entries[1].itmode = mode;
    ASSERT_EQ(get_data(message, nullptr, entries), ZOP_OK);
    for (const ZOP_TABLE& entry : {entries[0], entries[1]}) {
      Bytes record(100), expected(100);
      std::fill_n(expected.begin(), entry.leng, 7);
      ASSERT_EQ(ItCpyLineU(entry.ithandle, 1, record.data()), 0);
      EXPECT_EQ(record, expected) << entry.leng;
    }
    const OwnedTable kept(mode == ZOP_ITMODE_KEEPALIVE ? entries[1].ithandle : nullptr);
    EXPECT_EQ(ZopSendDataU(handle, nullptr, entries), ZOP_OK);
  }
}

// A transport that needs no memory: all connections write into one place and read from it.
struct Wire {
  static inline std::array<u8, 100'000> bytes;
  static inline u32 written, taken;

  static ZopDriver driver() {
    using Block = ZopDriverBlock*;
    return {.open = [](ZopCntl*, ZopOpenInfo*, Block, ZopOpenOptions*) { return 0; },
            .accept = [](Block, void*, u32) { return 0; },
            .write =
                [](Block, const u8* piece, u32 length, u32) {
                  std::copy_n(piece, length, &bytes.at(written));
                  written += length;
                  return 0;
                },
            .read =
                [](Block, u8* buffer, u32 room, u32* received) {
                  *received = std::min(room, written - taken);
                  std::copy_n(&bytes.at(taken), *received, buffer);
                  taken += *received;
                  return i32{*received == 0};
                },
            .flush_write = [](Block) { return 0; },
            .flush_read = [](Block) { return 0; },
            .close = [](Block) {},
            .abort = [](Block) {},
            .error_info = [](Block, ZOP_ERROR_INFO*) {},
            .info = [](Block, char*) {},
            .buffer_size = 16000};
  }
};

TEST_F(HostileCalls, WithoutMemoryACallFailsOrIsRight) {
  constexpr i64 kRight = 0, kFailed = 1, kWrong = 2;
  zopio_register_driver(kTypeGateway, Wire::driver());
  const ZOP_TYPEHANDLE type = Flight::type();
  const OwnedTable table = table_of_flights(150);  // which goes compressed

  // The first call brings the table, and the second only names it.
  const auto converse = [&](ZOP_HANDLE client, ZOP_HANDLE server, ITAB_H result, OwnedTable& kept) {
    for (const u32 mode : {ZOP_ITMODE_KEEPALIVE, ZOP_ITMODE_BYVALUE}) {
      char text[] = "text";
      char *sent = text, *served = nullptr;
      const ZOP_PARAMETER out[] = {ZOP_PARAM(u"S", ZOPTYPE_STRING, sent), ZOP_PARAM_END};
      const ZOP_PARAMETER in[] = {ZOP_PARAM(u"S", ZOPTYPE_STRING, served), ZOP_PARAM_END};
      ZOP_TABLE own[] = {ZOP_TABLE_PARAM(u"T", type, sizeof(Flight), table.get()), ZOP_TABLE_END};
      ZOP_TABLE got[] = {ZOP_TABLE_PARAM(u"T", type, sizeof(Flight), nullptr), ZOP_TABLE_END};
      got[0].itmode = mode;
      VEM_UC name[ZOP_NAME_UNITS];
      if (ZopCallU(client, u"Z_F", out, own) || ZopGetNameU(server, name)) return kFailed;
      const ZOP_RC rc = ZopGetDataU(server, in, got);
      if (mode == ZOP_ITMODE_KEEPALIVE) kept.reset(got[0].ithandle);
      const bool has_text = served && std::strcmp(served, text) == 0;
      ZopFreeStringU(served);
      if (rc != ZOP_OK) return kFailed;
      if (!has_text || ItFillU(got[0].ithandle) != 150) return kWrong;
      if (mode == ZOP_ITMODE_BYVALUE) own[0].ithandle = result;
      if (ZopSendDataU(server, nullptr, got) || ZopReceiveU(client, nullptr, own, nullptr)) {
        return kFailed;
      }
    }
    return ItFillU(result) == 150 ? kRight : kWrong;
  };
  EXPECT_TRUE(survives_failing_allocations(
      [&] {
        Wire::written = Wire::taken = 0;
        const OwnedTable result(ItCreateU(u"RESULT", sizeof(Flight), 0, 0));
        OwnedTable kept;
        const ZOP_HANDLE client = open_test_connection(kTypeGateway);
        const ZOP_HANDLE server = ox_zopaccept(kTypeGateway, nullptr, 0);
        const i64 outcome =
            result && client && server ? converse(client, server, result.get(), kept) : kFailed;
        ZopCloseU(0);
        return outcome;
      },
      kRight, {kFailed}));
}

}  // namespace hostile_calls_test
