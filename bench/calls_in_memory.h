// calls_in_memory.h
// For benchmarks of calls without a network: a client and its server on one thread.
#pragma once

#include <cstdlib>
#include <cstring>

#include "call/call_start.h"
#include "core/settings.h"
#include "core/test_drivers.h"
#include "core/text_conversion.h"

namespace bench {

inline void require(bool condition) {
  if (!condition) std::abort();
}

// Holds one message at a time, of at most 20 MB.
class Wire {
 public:
  void write(const void* bytes, std::size_t length) {
    std::memcpy(&bytes_[end_], bytes, length);
    end_ += length;
  }
  std::size_t read(void* buffer, std::size_t room) {
    const std::size_t length = std::min(room, end_ - start_);
    std::memcpy(buffer, &bytes_[start_], length);
    start_ += length;
    if (start_ == end_) start_ = end_ = 0;
    return length;
  }

 private:
  Bytes bytes_ = Bytes(20'000'000);
  std::size_t start_ = 0, end_ = 0;
};
inline Wire wire;

struct Connection {
  ZOP_HANDLE client, server;
};

inline Connection connect(const ZopOpenInfo& info) {
  zop_settings.initialized = true;
  ox_cnvrscp_init();
  zop_install_calls();
  const ZopDriver driver = {
      .open = [](ZopCntl*, ZopOpenInfo*, ZopDriverBlock*, ZopOpenOptions*) { return 0; },
      .accept = [](ZopDriverBlock*, void*, u32) { return 0; },
      .write = [](ZopDriverBlock*, const u8* bytes, u32 length,
                  u32) { return wire.write(bytes, length), 0; },
      .read = [](ZopDriverBlock*, u8* buffer, u32 room,
                 u32* received) { return *received = wire.read(buffer, room), 0; },
      .flush_write = [](ZopDriverBlock*) { return 0; },
      .flush_read = [](ZopDriverBlock*) { return 0; },
      .info = [](ZopDriverBlock*, char*) {},
      .buffer_size = 16000,
  };
  zopio_register_driver(kTypeGateway, driver);
  return {open_test_connection(kTypeGateway, info), ox_zopaccept(kTypeGateway, nullptr, 0)};
}

}  // namespace bench
