// test_drivers.h
// For tests and fuzzers: transports in memory. Each enters the table of drivers while it lives.
#pragma once

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "core/connection_errors.h"
#include "core/connection_lifecycle.h"
#include "core/connection_table.h"
#include "core/thread_block.h"
#include "core/transport_drivers.h"

using Bytes = std::vector<u8>;

struct MessagePiece {
  Bytes bytes;
  bool last;
  bool operator==(const MessagePiece&) const = default;
};

// A client connection of that type, to a partner with two bytes a character unless info says else.
inline ZopOpenInfo unicode_open_info() {
  ZopOpenInfo info = ZopOpenInfo::blank();
  info.partner_char_size = u'2';
  return info;
}
inline ZOP_HANDLE open_test_connection(u32 type, ZopOpenInfo info = unicode_open_info(),
                                       ZopOpenOptions* options = nullptr) {
  return ox_zopopen(u"TEST", 4, 0, u"PARTNER", 7, type, &info, options);
}

// Records what is written and serves what the test has given it. When that is used up, a read finds
// the partner gone and a listen finds nothing. Its connections are freed with it.
//
//   ScriptedTransport transport;
//   transport.serve({0xFF, 0xFF, 0, 0, 0xFF, 0xFF}, 2);
//   const ZOP_HANDLE handle = transport.open();
class ScriptedTransport {
 public:
  explicit ScriptedTransport(u32 buffer_size = 16000, ConnectionType type = kTypeGateway)
      : driver(make_driver(buffer_size)), type_(type) {
    install();
  }
  ~ScriptedTransport() {
    zop_for_each_connection([&](ZOP_HANDLE handle, ZopCntl& connection) {
      if (connection.driver.state == this) ox_zopfree(handle, u"test", __LINE__);
    });
    if (installed_[type_] != this) return;
    installed_[type_] = nullptr;
    zopio_register_driver(type_, {});
  }
  ScriptedTransport(const ScriptedTransport&) = delete;
  ScriptedTransport& operator=(const ScriptedTransport&) = delete;

  // New connections of its type come to this transport, with driver as it stands now.
  void install() {
    installed_[type_] = this;
    zopio_register_driver(type_, driver);
  }
  ZOP_HANDLE open(const ZopOpenInfo& info = unicode_open_info(),
                  ZopOpenOptions* options = nullptr) {
    install();
    return open_test_connection(type_, info, options);
  }
  ZOP_HANDLE accept() {
    install();
    return ox_zopaccept(type_, nullptr, 0);
  }

  // What the next reads deliver: bytes in pieces of at most that size, or a failure. No bytes are a
  // read that succeeds with nothing; ZOPIO_OK is a failure for which no code is recorded.
  void serve(const Bytes& bytes, std::size_t piece_size = SIZE_MAX) {
    std::size_t at = 0;
    do {
      const std::size_t length = std::min(piece_size, bytes.size() - at);
      input_.push_back({.bytes = Bytes(bytes.begin() + at, bytes.begin() + at + length)});
      at += length;
    } while (at < bytes.size());
  }
  void serve_failure(IoCode code, std::u16string message = {}) {
    input_.push_back({.fails = true, .code = code, .message = std::move(message)});
  }

  Bytes written() const {
    Bytes all;
    for (const auto& piece : pieces) all.insert(all.end(), piece.bytes.begin(), piece.bytes.end());
    return all;
  }
  std::size_t count(const std::string& operation) const {
    return std::ranges::count(calls, operation);
  }

  ZopDriver driver;
  std::vector<MessagePiece> pieces;        // as they were written
  std::vector<std::string> calls;          // by their names in ZopDriver, without info and option
  std::map<std::string, IoCode> failures;  // operations that fail, and with what
  std::map<std::string, std::function<void()>> during;  // what happens inside an operation
  std::string conversation = "12345678";
  std::u16string error_text = u"the scripted transport failed";

 private:
  struct Input {
    Bytes bytes;
    bool fails = false;
    IoCode code = ZOPIO_OK;
    std::u16string message;
  };

  static ScriptedTransport& of(ZopDriverBlock* block) {
    if (!block->state) block->state = installed_[zop_get_cntl(block->own_handle)->driver_id];
    return *static_cast<ScriptedTransport*>(block->state);
  }
  static i32 fail(IoCode code) {
    if (code != ZOPIO_OK) zop_set_io_error(code, __LINE__);
    return 1;
  }

  i32 call(const std::string& operation) {
    calls.push_back(operation);
    if (during.contains(operation)) during[operation]();
    return failures.contains(operation) ? fail(failures[operation]) : 0;
  }

  i32 deliver(u8* buffer, u32 room, u32* received) {
    if (input_.empty()) return fail(ZOPIO_ERROR_DEALLOCATED);
    Input& next = input_.front();
    *received = static_cast<u32>(std::min<std::size_t>(room, next.bytes.size()));
    std::copy_n(next.bytes.begin(), *received, buffer);
    next.bytes.erase(next.bytes.begin(), next.bytes.begin() + *received);
    if (!next.message.empty()) zop_set_message(u"%s", next.message.c_str());
    const i32 result = next.fails ? fail(next.code) : 0;
    if (next.bytes.empty()) input_.pop_front();
    return result;
  }

  static ZopDriver make_driver(u32 buffer_size) {
    using Block = ZopDriverBlock*;
    return {
        .open = [](ZopCntl*, ZopOpenInfo*, Block b, ZopOpenOptions*) { return of(b).call("open"); },
        .accept = [](Block b, void*, u32) { return of(b).call("accept"); },
        .write =
            [](Block b, const u8* bytes, u32 length, u32 last) {
              if (of(b).call("write") != 0) return 1;
              of(b).pieces.push_back({Bytes(bytes, bytes + length), last != 0});
              return 0;
            },
        .read =
            [](Block b, u8* buffer, u32 room, u32* received) {
              return of(b).call("read") != 0 ? 1 : of(b).deliver(buffer, room, received);
            },
        .flush_write = [](Block b) { return of(b).call("flush_write"); },
        .flush_read = [](Block b) { return of(b).call("flush_read"); },
        .close = [](Block b) { of(b).call("close"); },
        .wait =
            [](Block b, u8* buffer, u32 room, u32* received) {
              if (of(b).call("wait") == 0) of(b).deliver(buffer, room, received);
            },
        .abort = [](Block b) { of(b).call("abort"); },
        .error_info = [](Block b,
                         ZOP_ERROR_INFO* info) { set_text(info->message, of(b).error_text); },
        .listen =
            [](Block b, u8* buffer, u32 room, u32* received) {
              if (of(b).call("listen") != 0) return 1;
              return of(b).input_.empty() ? -1 : of(b).deliver(buffer, room, received);
            },
        .info = [](Block b, char* text) { of(b).conversation.copy(text, kDriverInfoSize); },
        .cancel = [](Block b, u32) { return of(b).call("cancel"); },
        .buffer_size = buffer_size,
    };
  }

  static inline ScriptedTransport* installed_[kConnectionTypes];
  const ConnectionType type_;
  std::deque<Input> input_;
};

// Joins clients to servers on other threads. An open never waits; an accept waits for the oldest
// open that has none yet. A side that closes reports kEventBroken, as the gateway's driver does,
// and the other finds it gone behind what it had sent. Listening takes its time-out in seconds.
//
//   TransportPair pair;
//   std::jthread server([&] { serve(pair.accept()); });
//   const ZOP_HANDLE client = pair.open();
class TransportPair {
 public:
  explicit TransportPair(u32 buffer_size = 16000, ConnectionType client_type = kTypeGateway,
                         ConnectionType server_type = kTypeGateway)
      : driver{
            .open = connect,
            .accept = take,
            .write = write,
            .read = read,
            .flush_write = [](ZopDriverBlock*) { return 0; },
            .flush_read = drop_rest,
            .close = close,
            .abort = [](ZopDriverBlock*) {},
            .error_info = [](ZopDriverBlock*, ZOP_ERROR_INFO*) {},
            .listen = listen,
            .info = [](ZopDriverBlock*, char* text) { std::strcpy(text, "PAIR0001"); },
            .buffer_size = buffer_size,
        },
        client_type_(client_type),
        server_type_(server_type) {
    zopio_register_driver(client_type, driver);
    zopio_register_driver(server_type, driver);
  }
  ~TransportPair() {
    const std::lock_guard guard(mutex_);
    unaccepted_.clear();
  }
  TransportPair(const TransportPair&) = delete;
  TransportPair& operator=(const TransportPair&) = delete;

  ZOP_HANDLE open(const ZopOpenInfo& info = unicode_open_info()) const {
    return open_test_connection(client_type_, info);
  }
  ZOP_HANDLE accept() const { return ox_zopaccept(server_type_, nullptr, 0); }

  // A test may register a changed one, before it opens a connection: all threads look at it.
  const ZopDriver driver;

 private:
  // A test that would hang fails after this time instead.
  static constexpr std::chrono::seconds kPatience{30};

  struct Direction {
    std::deque<MessagePiece> pieces;
    bool closed = false;
  };
  struct End {
    std::shared_ptr<Direction> in, out;
    bool within_message = false;
  };

  static End& end_of(ZopDriverBlock* block) { return *static_cast<End*>(block->state); }
  static i32 fail(IoCode code) {
    zop_set_io_error(code, __LINE__);
    return 1;
  }

  static i32 connect(ZopCntl*, ZopOpenInfo*, ZopDriverBlock* block, ZopOpenOptions*) {
    const End client = {std::make_shared<Direction>(), std::make_shared<Direction>()};
    block->state = new End(client);
    const std::lock_guard guard(mutex_);
    unaccepted_.push_back({client.out, client.in});
    changed_.notify_all();
    return 0;
  }

  static i32 take(ZopDriverBlock* block, void*, u32) {
    std::unique_lock guard(mutex_);
    if (!changed_.wait_for(guard, kPatience, [] { return !unaccepted_.empty(); })) {
      return fail(ZOPIO_ERROR_SYSERROR);
    }
    block->state = new End(unaccepted_.front());
    unaccepted_.pop_front();
    return 0;
  }

  static i32 write(ZopDriverBlock* block, const u8* bytes, u32 length, u32 last) {
    const std::lock_guard guard(mutex_);
    End& end = end_of(block);
    if (end.in->closed) {
      zop_set_message(u"The other side has gone");  // as the gateway's driver says something
      return fail(ZOPIO_ERROR_DEALLOCATED);
    }
    end.out->pieces.push_back({Bytes(bytes, bytes + length), last != 0});
    changed_.notify_all();
    return 0;
  }

  // What does not fit comes next. A null buffer drops it.
  static i32 receive(End& end, u8* buffer, u32 room, u32* received, std::chrono::seconds patience) {
    std::unique_lock guard(mutex_);
    Direction& in = *end.in;
    if (!changed_.wait_for(guard, patience, [&] { return in.closed || !in.pieces.empty(); })) {
      return -1;
    }
    if (in.pieces.empty()) return fail(ZOPIO_ERROR_DEALLOCATED);
    auto& [bytes, last] = in.pieces.front();
    *received = static_cast<u32>(std::min<std::size_t>(room, bytes.size()));
    if (buffer) std::copy_n(bytes.begin(), *received, buffer);
    bytes.erase(bytes.begin(), bytes.begin() + *received);
    end.within_message = !last || !bytes.empty();
    if (bytes.empty()) in.pieces.pop_front();
    return 0;
  }

  static i32 read(ZopDriverBlock* block, u8* buffer, u32 room, u32* received) {
    return receive(end_of(block), buffer, room, received, kPatience) != 0;
  }

  static i32 listen(ZopDriverBlock* block, u8* buffer, u32 room, u32* received) {
    const i32 timeout = zop_drv_wait_timeout(block);
    return receive(end_of(block), buffer, room, received,
                   timeout < 0 ? kPatience : std::chrono::seconds(timeout));
  }

  static i32 drop_rest(ZopDriverBlock* block) {
    for (u32 dropped; end_of(block).within_message;) {
      if (receive(end_of(block), nullptr, UINT32_MAX, &dropped, kPatience) != 0) return 1;
    }
    return 0;
  }

  static void close(ZopDriverBlock* block) {
    ox_drvstate(block, kEventBroken);
    const std::unique_ptr<End> end(static_cast<End*>(std::exchange(block->state, nullptr)));
    const std::lock_guard guard(mutex_);
    if (end) end->out->closed = true;
    changed_.notify_all();
  }

  static inline std::mutex mutex_;
  static inline std::condition_variable changed_;
  static inline std::deque<End> unaccepted_;
  const ConnectionType client_type_, server_type_;
};
