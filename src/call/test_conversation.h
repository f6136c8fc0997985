// test_conversation.h
// For tests of whole calls: the test is the client, and a server runs on another thread.
//
//   functions[u"Z_NOTHING"] = [](ZOP_HANDLE server) { return ZopSendDataU(server, nullptr,
//   nullptr); }; connect(); EXPECT_EQ(call(u"Z_NOTHING"), ZOP_OK);
//
// What a function has stored before it answered may be read after the call; all else after hang_up.
#pragma once

#include <thread>

#include "call/call_start.h"
#include "core/container_ids.h"
#include "core/test_transport.h"
#include "core/text_conversion.h"
#include "zop/zop.h"

// Both sides then take the other for a program of one byte a character.
inline ZopOpenInfo narrow_open_info() { return ZopOpenInfo::blank(); }

class ConversationTest : public ConnectionTest {
 protected:
  using Function = std::function<ZOP_RC(ZOP_HANDLE server)>;

  explicit ConversationTest(u32 buffer_size = 16000) : pair(buffer_size) {
    ox_cnvrscp_init();
    zop_install_calls();
  }
  // Before the members of a derived fixture, which the server may still be using, are gone.
  void TearDown() override { hang_up(); }

  // The server runs serve, and then closes.
  void connect(const ZopOpenInfo& info = unicode_open_info()) {
    client = pair.open(info);
    ASSERT_NE(client, 0u);
    narrow_ = info.partner_char_size != u'2' && !may_agree_on_unicode;
    listen_in();
    server_ = std::thread([this] {
      const ZOP_HANDLE server = pair.accept();
      const ConnectionRef ref = ConnectionRef::of(block_of(server));
      server_result = serve(server);
      if (ref.get() != nullptr) ZopCloseU(server);
    });
  }

  void hang_up() {
    if (client != 0) ZopCloseU(std::exchange(client, 0));
    if (server_.joinable()) server_.join();
  }

  ZOP_RC call(const VEM_UC* function, const ZOP_PARAMETER* importing = nullptr,
              const ZOP_PARAMETER* exporting = nullptr, ZOP_TABLE* tables = nullptr) {
    key_ = nullptr;
    return ZopCallReceiveU(client, function, importing, exporting, tables, &key_);
  }
  TextView exception() const { return text_or_empty(key_); }

  // Until something fails.
  ZOP_RC serve_by_name(ZOP_HANDLE server) {
    for (;;) {
      VEM_UC name[ZOP_NAME_UNITS];
      if (const ZOP_RC rc = ZopGetNameU(server, name)) return rc;
      if (!functions.contains(name)) return ZOP_NOT_FOUND;
      if (const ZOP_RC rc = functions.at(name)(server)) return rc;
    }
  }

  // What a side has sent since the last look.
  static Bytes sent_by(VEM_UC role) {
    const std::lock_guard guard(wire_mutex_);
    return std::exchange(wire_[role], {});
  }
  // The data of the containers with that id.
  static std::vector<Bytes> containers(const Bytes& bytes, u16 id) {
    std::vector<Bytes> found;
    const auto at = [&](std::size_t i) { return u32{bytes.at(i)} << 8 | bytes.at(i + 1); };
    for (std::size_t head = 0, data, length; head < bytes.size(); head = data + length + 2) {
      const bool is_long = at(head + 2) == kLongLengthMark;
      data = head + (is_long ? 8 : 4);
      length = is_long ? at(head + 4) << 16 | at(head + 6) : at(head + 2);
      if (at(head) == id) found.emplace_back(&bytes.at(data), &bytes.at(data + length));
    }
    return found;
  }

  std::map<std::u16string, Function> functions;
  Function serve = [this](ZOP_HANDLE server) { return serve_by_name(server); };
  bool may_agree_on_unicode = false;  // though they begin with one byte a character
  TransportPair pair;
  ZOP_HANDLE client = 0;
  ZOP_RC server_result = ZOP_OK;

 private:
  void listen_in() const {
    ZopDriver driver = zop_driver(block_of(client));
    if (driver.write == write_and_note) return;
    write_ = std::exchange(driver.write, write_and_note);
    zopio_register_driver(kTypeGateway, driver);
  }
  static i32 write_and_note(ZopDriverBlock* block, const u8* bytes, u32 length, u32 last) {
    Bytes piece(bytes, bytes + length);
    if (narrow_) hide_unicode_header(piece);
    {
      const std::lock_guard guard(wire_mutex_);
      Bytes& sent = wire_[block_of(block->own_handle).role];
      sent.insert(sent.end(), piece.begin(), piece.end());
    }
    return write_(block, piece.data(), length, last);
  }
  // By which the two would agree on Unicode after one message. It gets an id that nobody knows.
  static void hide_unicode_header(Bytes& piece) {
    static constexpr u8 kHandshakeThenHeader[] = {0x01, 0x03, 0x01, 0x06, 0, 11};
    const auto data = std::ranges::search(piece, kHandshakeThenHeader).end();
    if (piece.end() - data >= 13) data[-3] = data[12] = 0x07;
  }

  std::thread server_;
  VEM_UC* key_ = nullptr;
  static inline decltype(ZopDriver::write) write_;
  static inline bool narrow_;
  static inline std::mutex wire_mutex_;
  static inline std::map<VEM_UC, Bytes> wire_;
};

// The last error of this thread.
struct ToldError {
  u32 group;
  std::u16string key, message;
  bool operator==(const ToldError&) const = default;

  static ToldError ask() {
    ZOP_ERROR_INFO_EX error;
    ZopLastErrorExU(&error);
    return {error.group, error.key, error.message};
  }
  friend void PrintTo(const ToldError& error, std::ostream* out) {
    *out << error.group << ' ' << testing::PrintToString(error.key) << ' '
         << testing::PrintToString(error.message);
  }
};
