#include "services/statistics/statistics_library.h"

#include <cstring>
#include <future>
#include <map>

#include "api/test_serving.h"
#include "core/trace_files.h"
#include "platform/services.h"
#include "services/statistics/statistics_records.h"

namespace statistics_library_test {

// The stand-in: what it offers, and what it has been given.
std::map<std::string, void*> offered;
std::atomic<bool> installed = false;
std::atomic<int> searches = 0;
std::atomic<i64> skipped_ns = 0;
std::vector<std::map<u32, Bytes>> written;
const char* passport_e = "context";
std::u16string told;

i32 get_time(u32* first, u32* second) {
  *first = 11;
  *second = 22;
  return 0;
}

i32 get_passport(u8* id, char** a, u16* short_value, char** b, char**, u64*, char** d, char** e,
                 u32* long_value) {
  std::memset(*a, 'a', 48);
  std::strcpy(*b, "J\xC3\xB6rg");
  *d = nullptr;
  *e = const_cast<char*>(passport_e);
  *short_value = 5;
  *long_value = id[0];
  return 0;
}

void write_records(StaRecordNode* node) {
  for (written.emplace_back(); node != nullptr; node = node->next) {
    written.back()[node->type].assign(node->record, node->record + 1016);
  }
}

std::u16string text_at(const u8* record, u32 at) {
  VEM_UC text[100];
  std::memcpy(text, record + at, sizeof text);
  return std::u16string(text_of(text));
}

i32 init(const VEM_UC* name, u8 on, u8, u8* record, const VEM_UC*) {
  told = name + text_at(record, 0) + text_at(record, 0xC7A);
  return on ? 0 : 3;
}

class StatisticsLibrary : public ServingTest {
 protected:
  StatisticsLibrary() {
    offered = {{"staGetTime", reinterpret_cast<void*>(get_time)},
               {"staGetNetPassport", reinterpret_cast<void*>(get_passport)},
               {"staWrite", reinterpret_cast<void*>(write_records)},
               {"staInit", reinterpret_cast<void*>(init)}};
    static const platform::Services real = platform::services;
    platform::services.open_library = [](const char* name) -> void* {
      if (name != std::string_view("stalib.dll")) return real.open_library(name);
      ++searches;
      return installed ? &offered : nullptr;
    };
    platform::services.library_function = [](void* library, const char* name) {
      return library == &offered ? offered[name] : real.library_function(library, name);
    };
    platform::services.monotonic_ns = [] { return i64{1'000'000} + skipped_ns; };
  }

  // The first message of a connection that nobody serves.
  void send_call(bool with_id, TextView user = u"") {
    const ZOP_HANDLE handle = pair.open(unicode_open_info());
    set_text(block_of(handle).logon.user, user);
    block_of(handle).destination_length = set_text(block_of(handle).destination, u"FAR");
    opened = block_of(handle).statistics.start;
    ASSERT_EQ(ZopSetClientIdExU(handle, "\x2Aid", with_id ? 3 : 0), ZOP_OK);
    ASSERT_EQ(ZopCallU(handle, u"Z_ANY", nullptr, nullptr), ZOP_OK);
    ZopCloseU(handle);
  }

  std::u16string opened;
};

TEST_F(StatisticsLibrary, StubsAnswerByTheirFamily) {
  const auto answers = [] {
    staInitMainRec(nullptr);
    return std::vector{staGetGuid(), stacitCommit(1), staTrcRead(),
                       staFlush(),   staActive(),     staWriteTraceF({}, u"")};
  };
  EXPECT_EQ(answers(), (std::vector{4748, 4748, 7, 1, 0, 4748}));
  installed = true;
  EXPECT_EQ(answers(), (std::vector{4849, 4849, 8, 0, 0, 4849}));
  EXPECT_EQ(offered.size(), 104u);
  installed = false;
  RstrStaUnbind();
  EXPECT_EQ(answers(), (std::vector{4748, 4748, 7, 1, 0, 4748}));
}

TEST_F(StatisticsLibrary, FormattedLinesFollowItsTraceLevel) {
  using Word = std::uintptr_t;
  installed = true;
  offered["staGetTraceLevel"] = reinterpret_cast<void*>(+[] { return 15; });
  offered["staWriteTrace"] = reinterpret_cast<void*>(
      +[](i32 level, Word, Word, Word, Word, Word, Word, Word, Word eighth, const VEM_UC* text,
          Word, Word last) { return told = text, static_cast<i32>(level + eighth + last); });
  EXPECT_EQ(staWriteTraceF({}, u"error"), 1);
  EXPECT_EQ(staWriteTraceF2({0, 0, 0, 0, 0, 0, 0, 100, 0, 1000}, u"%d lines", 3), 1115);
  EXPECT_EQ(staWriteTraceF3({}, u"detail"), 0);
  EXPECT_EQ(told, u"3 lines");
}

TEST_F(StatisticsLibrary, IsStartedByTheProgram) {
  zop_set_trace(0, 1);
  EXPECT_EQ(ZopStaInitU(u"app", 1, 0, 0, nullptr), ZOP_FAILURE);
  EXPECT_TRUE(contains(trace_file(),
                       "staInit failed (7)\n    appName: app, statOn: 1, userB: 0\n"
                       "    custTracePath: NULL\n"));
  installed = true;
  EXPECT_EQ(ZopStaInitU(nullptr, 1, 0, 0, nullptr), ZOP_INVALID_PARAMETER);
  EXPECT_EQ(told, u"");
  EXPECT_EQ(ZopStaInitU(u"app", 0, 0, 0, u"path"), ZOP_FAILURE);
  EXPECT_EQ(ZopStaInitU(u"app", 1, 0, 0, u"path"), ZOP_OK);
  EXPECT_EQ(told, u"appWUX/ZOP-LayerMiddleware");
}

TEST_F(StatisticsLibrary, CallsLookForItOnceASecond) {
  for (int i = 0; i < 3; ++i) send_call(true);
  EXPECT_EQ(searches, 1);
  installed = true;
  skipped_ns = 1'001'000'000;
  send_call(true);
  EXPECT_EQ(written.size(), 1u);
}

TEST_F(StatisticsLibrary, GetsThreeRecordsOfACall) {
  installed = true;
  send_call(true);
  send_call(true, u"OWN");
  ASSERT_EQ(written.size(), 2u);
  const u8 *main = written[0][1].data(), *cert = written[0][2].data(), *call = written[0][3].data();
  EXPECT_EQ(Bytes(main + 1, main + 9), (Bytes{11, 0, 0, 0, 22, 0, 0, 0}));
  EXPECT_EQ(text_at(main, 0x012), opened.substr(0, 8) + opened.substr(9, 6));
  EXPECT_EQ(text_at(main, 0x04A) + text_at(main, 0x08C), u"contextZOP-Call");
  EXPECT_EQ(text_at(main, 0x18E) + text_at(cert, 0x148), u"JörgJörg");
  EXPECT_EQ(main[0x1D1], static_cast<u8>(platform::process_number()));
  EXPECT_EQ(cert[0], 0x2A);
  EXPECT_EQ(text_at(cert, 0x004), std::u16string(32, u'a') + u'\5');
  EXPECT_EQ(text_at(call, 0x002) + text_at(call, 0x056), u"MiddlewareZOP-LIBRARYFAR");
  EXPECT_EQ(call[0x166], 1);
  EXPECT_EQ(text_at(written[1][1].data(), 0x18E), u"OWN");
}

TEST_F(StatisticsLibrary, IsToldHowManyBytesHaveTravelled) {
  installed = true;
  client = pair.open();
  const ZOP_HANDLE server = pair.accept();
  ASSERT_EQ(ZopSetClientIdExU(client, "id", 2), ZOP_OK);
  ASSERT_EQ(ZopCallU(client, u"Z_ANY", nullptr, nullptr), ZOP_OK);
  VEM_UC name[ZOP_NAME_UNITS];
  ASSERT_EQ(ZopGetNameU(server, name), ZOP_OK);
  ASSERT_EQ(ZopGetDataU(server, nullptr, nullptr), ZOP_OK);
  ASSERT_EQ(ZopSendDataU(server, nullptr, nullptr), ZOP_OK);
  VEM_UC* exception;
  ASSERT_EQ(ZopReceiveU(client, nullptr, nullptr, &exception), ZOP_OK);

  ASSERT_EQ(written.size(), 2u);
  const auto sent_and_read = [](const Bytes& call) {
    return std::pair(call[0x160] << 8 | call[0x161], call[0x164] << 8 | call[0x165]);
  };
  const auto [request, before_request] = sent_and_read(written[0][3]);
  const auto [reply, before_reply] = sent_and_read(written[1][3]);
  EXPECT_GT(request, 0);
  EXPECT_EQ(before_request, 0);
  EXPECT_GT(before_reply, 0);
  EXPECT_EQ(before_reply, block_of(server).statistics.recv_bytes_sum);
  EXPECT_EQ(reply, block_of(client).statistics.recv_bytes_sum);
}

TEST_F(StatisticsLibrary, IsNotLetReadBeyondAShortId) {
  installed = true;
  static Bytes seen;
  offered["staGetNetPassport"] =
      reinterpret_cast<void*>(+[](u8* id) { return seen.assign(id, id + 256), 1; });
  send_call(true);
  Bytes expected = {0x2A, 'i', 'd'};
  expected.resize(256);
  EXPECT_EQ(seen, expected);
}

// A thread that is loading another library holds the system's lock, and may make a call.
TEST_F(StatisticsLibrary, IsSearchedWithoutALock) {
  platform::services.open_library = [](const char*) -> void* {
    if (++searches != 1) return nullptr;
    static const auto other = std::async(std::launch::async, zop_sta_load);
    const bool ended = other.wait_for(std::chrono::seconds(30)) == std::future_status::ready;
    return ended ? &offered : nullptr;
  };
  EXPECT_EQ(zop_sta_load(), 0);
}

TEST_F(StatisticsLibrary, GetsNoneWithoutAReadableIdOrWhenSwitchedOff) {
  installed = true;
  send_call(false);
  for (const char* text :
       {static_cast<const char*>(nullptr), "a text of more than 32 characters."}) {
    passport_e = text;
    send_call(true);
  }
  passport_e = "";
  platform::set_environment("ZOP_NO_STA", "0");
  send_call(true);
  EXPECT_TRUE(written.empty());
}

}  // namespace statistics_library_test
