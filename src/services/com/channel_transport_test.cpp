#include "services/com/channel_transport.h"

#include <semaphore>
#include <thread>

#include "api/library_calls.h"
#include "api/test_library.h"
#include "call/owned_table.h"
#include "core/container_ids.h"
#include "services/com/com_objects.h"
#include "tables/platform_description.h"
#include "tables/runtime_error.h"
#include "zop/zop.h"

namespace channel_transport_test {

using namespace zop_com;

// These live in the test's frame, and only count.
template <class Interface>
struct Uncounted : Interface {
  HRESULT QueryInterface(const GUID&, void**) override { return E_NOINTERFACE; }
  u32 AddRef() override { return ++references; }
  u32 Release() override { return --references; }
  i32 references = 0;
};

struct Failure : Uncounted<IVEMZopTrZenuk> {
  const ChannelError* GetError() override { return &error; }
  ChannelError error = {1000, 77, u"wire.cpp", u"line is down"};
};

// Two queues of bytes.
struct Channel : Uncounted<IVEMzopChannel> {
  HRESULT QueryInterface(const GUID& id, void** object) override {
    return id == IID_IVEMzopChannel ? hand_out<IVEMzopChannel>(this, object) : E_NOINTERFACE;
  }
  i32 Accept(IVEMzopChannelCallback* given, void* argument, u32 length) override {
    callback = share(given);
    accepted_with = {argument, length};
    return note("Accept") + callback->ResizeBuffer(100);
  }
  i32 Write(const u8* data, u32 length, u32) override {
    output.insert(output.end(), data, data + length);
    return note("Write");
  }
  i32 Read(u8* buffer, u32 size, u32* received) override {
    *received = std::min<u32>(size, input.size());
    note("Read");
    std::copy_n(input.begin(), *received, buffer);
    input.erase(input.begin(), input.begin() + *received);
    return *received == 0;
  }
  i32 Open() override { return note("Open"); }
  i32 FlushRead() override { return note("FlushRead"); }
  i32 FlushWrite() override { return note("FlushWrite"); }
  i32 Close() override { return note("Close"); }
  i32 Wait(u8*, u32, u32*) override { return note("Wait"); }
  i32 AsyncWaitTest(u8*, u32, u32*) override { return note("AsyncWaitTest"); }
  i32 Abort() override { return note("Abort"); }
  i32 ErrorInfo(ZOP_ERROR_INFO*) override { return note("ErrorInfo"); }
  i32 Listen() override { return note("Listen"); }
  i32 DriverInfo(char*) override { return note("DriverInfo"); }
  u32 Handshake(u32, u32 value) override { return note("Handshake") + value; }

  i32 note(const std::string& operation) {
    calls += operation + " ";
    const bool is_due = ++operations >= first_throw && operations <= last_throw;
    if (!is_due && throws_in.find(" " + operation + " ") == std::string::npos) return 0;
    failure.AddRef();
    throw static_cast<IVEMZopTrZenuk*>(&failure);
  }

  Bytes input, output;
  std::string calls, throws_in;
  u32 operations = 0, first_throw = 0, last_throw = 0;  // those between throw too
  Failure failure;
  Reference<IVEMzopChannelCallback> callback;
  std::pair<void*, u32> accepted_with;
};

std::u16string thrown_by(const std::function<void()>& action) try {
  action();
  return u"nothing";
} catch (const VEM_UC* text) {
  return text;
}

class ChannelTest : public LibraryTest {
 protected:
  void TearDown() override {
    channel.throws_in.clear();
    ox_zopfree(0, u"test", __LINE__);
    EXPECT_EQ(channel.references, 0);
    EXPECT_EQ(channel.failure.references, 0);
  }

  // The client's message goes into the channel.
  void send(const VEM_UC* function, const ZOP_PARAMETER* importing = nullptr,
            ZOP_TABLE* tables = nullptr) {
    wire.pieces.clear();
    ASSERT_EQ(ZopCallU(client, function, importing, tables), ZOP_OK);
    channel.input = wire.written();
  }
  ZOP_RC receive(const ZOP_PARAMETER* exporting = nullptr, ZOP_TABLE* tables = nullptr) {
    wire.serve(std::exchange(channel.output, {}));
    VEM_UC* exception;
    return ZopReceiveU(client, exporting, tables, &exception);
  }

  Channel channel;
  ScriptedTransport wire;
  ZOP_HANDLE client = wire.open();
};

TEST_F(ChannelTest, ServesWholeCalls) {
  ZopInstallFunctionU(
      u"Z_DOUBLE",
      [](ZOP_HANDLE server) {
        i32 number = 0;
        const ZOP_PARAMETER values[] = {ZOP_PARAM(u"N", ZOPTYPE_INT, number), {}};
        if (const ZOP_RC rc = ZopGetDataU(server, values, nullptr)) return rc;
        number *= 2;
        return ZopSendDataU(server, values, nullptr);
      },
      nullptr);
  const ZOP_HANDLE server = ZopAcceptWithChannelU(&channel);
  ASSERT_NE(server, 0u);
  EXPECT_EQ(channel.accepted_with, (std::pair<void*, u32>{&channel, 8}));
  EXPECT_EQ(channel.callback->GetHandle(), server);
  EXPECT_EQ(TextView(ox_GetSysFormat() + kInfoProgramKind.offset, 8), u"DIRODI  ");

  i32 number = 21;
  const ZOP_PARAMETER values[] = {ZOP_PARAM(u"N", ZOPTYPE_INT, number), {}};
  for (const i32 expected : {42, 84}) {
    send(u"Z_DOUBLE", values);
    ASSERT_EQ(ZopDispatchU(server), ZOP_OK);
    ASSERT_EQ(receive(values), ZOP_OK);
    EXPECT_EQ(number, expected);
  }
  ZopCloseU(server);
  EXPECT_TRUE(channel.calls.ends_with("Close "));
  EXPECT_EQ(channel.references, 0);

  wire.open();  // may get the same block
  EXPECT_EQ(channel.callback->GetHandle(), 0u);
  EXPECT_EQ(channel.callback->ResizeBuffer(10), 1);
}

TEST_F(ChannelTest, ForwardsEachOperationToItsOwn) {
  ZopDriverBlock* const block = zop_get_drvblock(ZopAcceptWithChannelU(&channel));
  channel.calls.clear();
  zop_com_ops.flush_write(block);
  zop_com_ops.flush_read(block);
  zop_com_ops.wait(block, nullptr, 0, nullptr);
  zop_com_ops.async_wait(block, nullptr, 0, nullptr);
  zop_com_ops.error_info(block, nullptr);
  zop_com_ops.info(block, nullptr);
  EXPECT_EQ(zop_com_ops.option(block, 1, 7), 7u);
  zop_com_ops.abort(block);
  zop_com_ops.close(block);
  EXPECT_EQ(zop_com_ops.flush_write(block), 1);
  EXPECT_EQ(channel.calls,
            "FlushWrite FlushRead Wait AsyncWaitTest ErrorInfo DriverInfo Handshake Abort Close ");
}

TEST_F(ChannelTest, ItsCallbackPutsDataIntoTheBuffer) {
  const ZOP_HANDLE server = ZopAcceptWithChannelU(&channel);
  Reference<IVEMzopChannelCallback> callback;
  EXPECT_EQ(query(*channel.callback, IID_IVEMzopChannel, &callback), E_NOINTERFACE);
  ASSERT_EQ(query(*channel.callback, IID_IVEMzopChannelCallback, &callback), S_OK);
  EXPECT_EQ(callback->PutData("abc", 3), 0);
  EXPECT_EQ(callback->PutData(Bytes(98).data(), 98), 1);  // the channel has asked for 100 bytes
  const u8* const end = block_of(server).io.cursor;
  EXPECT_EQ(Bytes(end - 3, end), (Bytes{'a', 'b', 'c'}));
}

TEST_F(ChannelTest, RefusesWhatIsNoChannel) {
  EXPECT_EQ(ZopAcceptWithChannelU(nullptr), 0u);
  EXPECT_EQ(ZopAcceptWithChannelU(&channel.failure), 0u);
  EXPECT_EQ(last_error().io_error, ZOPIO_ERROR_VEMTEMU_ILLEGAL);
  EXPECT_EQ(ox_zopaccept(kTypeChannel, &channel, 7), 0u);
  EXPECT_EQ(open_test_connection(kTypeChannel), 0u);
  for (const std::string line : {"499", "508", "699", "641"}) {
    EXPECT_TRUE(contains(error_file(), "ZOPIO_ERROR_VEMTEMU_ILLEGAL in oxzopcom : " + line));
  }
  EXPECT_EQ(channel.calls, "");
}

TEST_F(ChannelTest, FirstAcceptsMayMeet) {
  Channel channels[4];
  std::vector<std::jthread> threads;
  for (Channel& own : channels) {
    threads.emplace_back([&own] {
      const ZOP_HANDLE server = ZopAcceptWithChannelU(&own);
      ASSERT_NE(server, 0u);
      ZopCloseU(server);
    });
  }
}

// Its code may wait for the thread that reads, or close the connection itself.
TEST_F(ChannelTest, ACloseBreaksOffTheWaitForItsPartner) {
  struct SilentChannel : Channel {
    i32 Read(u8*, u32, u32*) override {
      reads.release();
      aborted.acquire();
      return 1;
    }
    i32 Abort() override {
      if (closes_itself) ZopCloseU(callback->GetHandle());
      aborted.release();
      return 0;
    }
    i32 Close() override {
      if (!closes_itself) has_read.acquire();
      return 0;
    }
    bool closes_itself = false;
    std::counting_semaphore<> reads{0}, aborted{0}, has_read{0};
  };
  for (const bool closes_itself : {false, true}) {
    SilentChannel silent;
    silent.closes_itself = closes_itself;
    const ZOP_HANDLE server = ZopAcceptWithChannelU(&silent);
    std::jthread closer([&] {
      silent.reads.acquire();
      ZopCloseU(server);
    });
    EXPECT_NE(ZopDispatchU(server), ZOP_OK);
    silent.has_read.release();
    closer.join();
    EXPECT_EQ(silent.references, 0);
  }
}

TEST_F(ChannelTest, MayCloseItsConnectionWhileItReads) {
  struct ClosingChannel : Channel {
    i32 Read(u8*, u32, u32*) override {
      ZopCloseU(callback->GetHandle());
      return 1;
    }
  } closing;
  EXPECT_NE(ZopDispatchU(ZopAcceptWithChannelU(&closing)), ZOP_OK);
  EXPECT_EQ(closing.references, 0);
}

TEST_F(ChannelTest, KeepsAValueAndPassesOnlyItsOwnEvents) {
  const ZOP_HANDLE server = ZopAcceptWithChannelU(&channel);
  u32 value = 0, given = 5;
  EXPECT_EQ(ZopIoCtlU(server, ZOP_IOCTL_FRONT_END_1, 3, &given, 0, nullptr), ZOP_FAILURE);
  EXPECT_EQ(ZopIoCtlU(client, ZOP_IOCTL_FRONT_END_1, 4, &given, 0, nullptr), ZOP_FAILURE);
  for (const u32 expected : {0xFFFFFFFF, given}) {
    EXPECT_EQ(ZopIoCtlU(server, ZOP_IOCTL_FRONT_END_2, 0, nullptr, 4, &value), ZOP_OK);
    EXPECT_EQ(value, expected);
    EXPECT_EQ(ZopIoCtlU(server, ZOP_IOCTL_FRONT_END_1, 4, &given, 0, nullptr), ZOP_OK);
  }
  channel.callback->DriverState(kEventClient);
  EXPECT_EQ(block_of(server).role, kRoleServer);
  channel.callback->DriverState(kEventTraceOn);
  EXPECT_EQ(channel.callback->IsTraceOn(), 1);
}

TEST_F(ChannelTest, ItsExceptionsLeaveAsTexts) {
  for (const i32 level : {0, 1}) {
    ZopSetTraceU(0, level);
    for (const std::string where : {"Accept", "DriverInfo", "Read", "Handshake", "FlushRead",
                                    "Write", "FlushWrite", "Close", "Read ErrorInfo"}) {
      SCOPED_TRACE(where);
      client = wire.open();
      send(u"ZOP_PING");
      channel.throws_in = " " + where + " ";
      ZOP_HANDLE server = 0;
      EXPECT_EQ(thrown_by([&] {
                  server = ZopAcceptWithChannelU(&channel);
                  ZopDispatchU(server);
                  ZopCloseU(server);
                }),
                u"line is down");
      channel.throws_in.clear();
      if (server != 0) ZopCloseU(server);
      zop_free_failed_open();
      EXPECT_EQ(channel.references, 0);
    }
  }
  EXPECT_TRUE(contains(trace_file(), "line is down, file wire.cpp, 77\n"));
  EXPECT_TRUE(contains(error_file(), "Error ZOPIO_ERROR_SYSERROR in oxzopcom : 959"));
}

TEST_F(ChannelTest, OneCloseFreesItWhereverItHasThrown) {
  const OwnedTable lines(ItCreateU(u"TAB", 200, 0, 0));
  ItAppLineU(lines.get());
  ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"TAB", ZOPTYPE_BYTE, 200, lines.get()), {}};
  for (const VEM_UC* const function : {u"ZOP_DP_TEST", u"SYSTEM_INVOKE", u"Z_UNKNOWN"}) {
    for (const auto& [further_throws, trace_level] : {std::pair{0u, 0}, {1000, 0}, {1000, 1}}) {
      ZopSetTraceU(0, trace_level);
      u32 operation = 0;
      do {
        SCOPED_TRACE(++operation);
        client = wire.open();
        send(function, nullptr, tables);
        ZopCloseU(client);
        channel.operations = 0;
        channel.first_throw = operation;
        channel.last_throw = operation + further_throws;
        ZOP_HANDLE server = 0;
        thrown_by([&] { ZopDispatchU(server = ZopAcceptWithChannelU(&channel)); });
        if (server != 0) thrown_by([&] { ZopCloseU(server); });
        zop_free_failed_open();
        ASSERT_EQ(channel.references, 0) << channel.calls;
        ASSERT_EQ(zop_get_cntl(server), nullptr) << channel.calls;
        channel.calls.clear();
      } while (channel.operations >= operation);
    }
  }
}

TEST_F(ChannelTest, AFailedAcceptLeavesNothingToThrowAtTheThreadsEnd) {
  channel.throws_in = " Accept Close ";
  std::jthread(
      [&] { EXPECT_EQ(thrown_by([&] { ZopAcceptWithChannelU(&channel); }), u"line is down"); });
}

TEST_F(ChannelTest, RuntimeErrorsBecomeExceptionsUnlessForbidden) {
  ZopAcceptWithChannelU(&channel);
  const auto raise = [] {
    ox_zenukPar(1, u"detail");
    ox_zenuk(u"work", u"BROKEN", 12, u"$Id: src/some/file.cpp#1 $");
  };
  EXPECT_DEATH((platform::set_environment("virtualgly", "1"), raise()), "runtime error BROKEN");
  EXPECT_EQ(thrown_by(raise), u"BROKEN");
  EXPECT_TRUE(contains(trace_file(), "* module    file.cpp\n"));
  EXPECT_FALSE(contains(trace_file(), "detail"));
  ZopSetTraceU(0, ZOP_TRACE_WITH_VALUES);
  EXPECT_EQ(thrown_by(raise), u"BROKEN");
  EXPECT_TRUE(contains(trace_file(), "* parameter 0  detail\n"));
}

TEST_F(ChannelTest, APartnerCannotInstallStructuresWithoutEnd) {
  constexpr u8 kFields = 120;
  const ZOP_HANDLE server = ZopAcceptWithChannelU(&channel);
  const OwnedTable lines(ItCreateU(u"TAB", kFields + 1, 0, 0));
  ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"TAB", ZOPTYPE_BYTE, kFields + 1, lines.get()), {}};
  const auto next_handle = [](const VEM_UC* name) {
    const ZOP_TYPE_ELEMENT field = {name, ZOPTYPE_INT, 4};
    ZOP_TYPEHANDLE type = 0;
    EXPECT_EQ(ZopInstallStructureU(name, &field, 1, &type), ZOP_OK);
    return type;
  };

  const ZOP_TYPEHANDLE before = next_handle(u"BEFORE");
  for (u32 longer = 0; longer < kFields; ++longer) {
    constexpr u8 kHigh = kIdStructureDescription >> 8, kLow = kIdStructureDescription & 0xFF;
    constexpr u32 kLength = 1 + 2 * kFields;
    Bytes description = {kHigh, kLow, kLength >> 8, kLength & 0xFF, kFields};
    for (u32 field = 0; field < kFields; ++field) {
      description.insert(description.end(), {ZOPTYPE_BYTE, u8(field == longer ? 2 : 1)});
    }
    description.insert(description.end(), {kHigh, kLow});
    send(u"ZOP_DP_TEST", nullptr, tables);
    const auto name = std::ranges::search(channel.input, Bytes{'T', 0, 'A', 0, 'B', 0});
    ASSERT_FALSE(name.empty());
    channel.input.insert(name.begin() - 4, description.begin(), description.end());
    ASSERT_EQ(ZopDispatchU(server), ZOP_OK) << error_file();
    ASSERT_EQ(receive(), ZOP_OK);
  }
  const u32 installed = next_handle(u"AFTER") - before;
  EXPECT_GT(installed, 10u);
  EXPECT_LT(installed, 100u);
}

}  // namespace channel_transport_test
