// Containers written and read back in memory, beside the coded streams of Protocol Buffers on the
// same fields; and what it costs to find a connection or to be refused one.

#include <benchmark/benchmark.h>
#include <google/protobuf/io/coded_stream.h>
#include <google/protobuf/io/zero_copy_stream_impl_lite.h>

#include <cstdlib>
#include <string>

#include "compare.h"
#include "core/container_reader.h"
#include "core/container_writer.h"
#include "core/receive_loop.h"
#include "core/test_drivers.h"

namespace io = google::protobuf::io;

struct ZopRecvDesc {
  u8 line[1024];
  u32 lines;
};

namespace {

constexpr u32 kLines = 1000;
constexpr u32 kBufferSize = 16000;

// The transport of both sides: a message passes into it and out of it in pieces, through a buffer
// of the same size.
class Wire : public io::CopyingOutputStream, public io::CopyingInputStream {
 public:
  void clear() { size_ = 0; }
  void rewind() { position_ = 0; }
  bool Write(const void* bytes, int length) override {
    std::memcpy(&bytes_[size_], bytes, length);
    size_ += length;
    return true;
  }
  int Read(void* buffer, int room) override {
    const int length = std::min(room, size_ - position_);
    std::memcpy(buffer, &bytes_[position_], length);
    position_ += length;
    return length;
  }

 private:
  Bytes bytes_ = Bytes(kLines * 1100);
  int size_ = 0;
  int position_ = 0;
} wire;

ZOP_HANDLE open_connection() {
  const ZopDriver driver = {
      .open = [](ZopCntl*, ZopOpenInfo*, ZopDriverBlock*, ZopOpenOptions*) { return 0; },
      .write = [](ZopDriverBlock*, const u8* bytes, u32 length,
                  u32) { return i32{!wire.Write(bytes, length)}; },
      .read =
          [](ZopDriverBlock*, u8* buffer, u32 room, u32* received) {
            *received = wire.Read(buffer, room);
            return 0;
          },
      .flush_write = [](ZopDriverBlock*) { return 0; },
      .flush_read = [](ZopDriverBlock*) { return 0; },
      .info = [](ZopDriverBlock*, char*) {},
      .buffer_size = kBufferSize,
  };
  zopio_register_driver(kTypeGateway, driver);
  return open_test_connection(kTypeGateway);
}

void require(bool condition) {
  if (!condition) std::abort();
}

GetCode read_line(ReceivedContainer& container) {
  ZopRecvDesc& target = *container.descriptor;
  if (container.length > sizeof target.line) return ZOPGET_BAD_PARAMETER;
  ++target.lines;
  return zopget_read(*container.connection, target.line, container.length);
}

void with_containers(ZOP_HANDLE handle, const Bytes& line) {
  wire.clear();
  for (u32 i = 0; i < kLines; ++i) {
    require(ox_zopput(handle, kIdLine, line.data(), static_cast<u32>(line.size())) == ZOPIO_OK);
  }
  require(ox_zopput_end(handle) == ZOPIO_OK);

  wire.rewind();
  ZopRecvDesc target;
  target.lines = 0;
  require(ox_zopget(handle, kPhaseTableLines, &target) == ZOPGET_OK && target.lines == kLines);
}

void with_coded_streams(const Bytes& line) {
  constexpr u32 kTag = kIdLine << 3 | 2;  // a field with a length
  wire.clear();
  {
    io::CopyingOutputStreamAdaptor buffer(&wire, kBufferSize);
    io::CodedOutputStream out(&buffer);
    for (u32 i = 0; i < kLines; ++i) {
      out.WriteTag(kTag);
      out.WriteVarint32(static_cast<u32>(line.size()));
      out.WriteRaw(line.data(), static_cast<int>(line.size()));
    }
    require(!out.HadError());
  }

  wire.rewind();
  ZopRecvDesc target;
  target.lines = 0;
  io::CopyingInputStreamAdaptor buffer(&wire, kBufferSize);
  io::CodedInputStream in(&buffer);
  for (u32 length; in.ReadTag() == kTag; ++target.lines) {
    require(in.ReadVarint32(&length) && length <= sizeof target.line &&
            in.ReadRaw(target.line, static_cast<int>(length)));
  }
  require(target.lines == kLines);
}

// Not inlined, so that each is a call as a program would make it.
[[gnu::noipa]] ZOP_HANDLE empty_function(ZOP_HANDLE handle) { return handle; }
[[gnu::noipa]] ZopCntl* look_up(ZOP_HANDLE handle) {
  return zop_admit(zop_get_globals(), handle).connection;
}

}  // namespace

int main() {
  const ZOP_HANDLE handle = open_connection();
  zop_receive_handlers.line = read_line;
  for (const auto& [what, size] : {std::pair{"1000 containers of 20 bytes, there and back", 20},
                                   {"1000 containers of 1 KB, there and back", 1024}}) {
    const Bytes line(size, 'x');
    bench::compare(
        what, [&] { with_containers(handle, line); }, "Protocol Buffers",
        [&] { with_coded_streams(line); });
  }

  const auto call = [handle] { benchmark::DoNotOptimize(empty_function(handle)); };
  bench::compare(
      "handle looked up and checked", [handle] { benchmark::DoNotOptimize(look_up(handle)); },
      "empty function", call);
  bench::compare(
      "call refused for an unknown handle", [] { benchmark::DoNotOptimize(ox_zopput_end(77)); },
      "empty function", call);
}
