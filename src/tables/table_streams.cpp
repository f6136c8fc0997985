#include "tables/table_streams.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>
#include <limits>

#include "base/big_endian.h"
#include "tables/table_api.h"
#include "tables/table_operations.h"

namespace {

constexpr u8 kFirstMark = 0x7B;
constexpr u8 kSecondMark = 0xEA;
constexpr u32 kSecondMarkAt = 3;
constexpr u32 kLengthAt = 4;
using Header = std::array<u8, kItsHeaderSize>;

std::atomic<ItsErrorHook> error_hook;

i32 failed(i32 site, const VEM_UC* operation, const VEM_UC* what = u"ITS_ERROR",
           i32 result = ITS_ERROR) {
  if (const ItsErrorHook hook = error_hook) hook(site, operation, what);
  return result;
}

// The bytes from the stream's position to the end of their line.
struct LineRest {
  u32 line;
  u32 offset;
  u32 length;
};
LineRest rest_of_line(const ItsStream& stream) {
  const u32 offset = static_cast<u32>(stream.position % stream.width);
  return {static_cast<u32>(stream.position / stream.width) + 1, offset, stream.width - offset};
}

u64 end_of_data(const ItsStream& stream) {
  u64 end = u64{ItFillU(stream.table)} * stream.width;
  if (stream.mode & kItsWrite) end = std::min(end, stream.written);
  return stream.limit != 0 ? std::min<u64>(end, stream.limit) : end;
}

i32 write_header(ItsStream* stream, const u8* given) {
  Header header = {};
  if (given) std::copy_n(given, header.size(), header.begin());
  header[0] = kFirstMark;
  header[kSecondMarkAt] = kSecondMark;
  const i32 result = ItsWrite(stream, header.data(), kItsHeaderSize);
  return result == ITS_OK ? ITS_OK : failed(69, u"ItsOpen", u"ItsWrite", result);
}

i32 read_header(ItsStream* stream, u8* wanted) {
  Header header = {};
  u32 count;
  stream->position = 0;
  const i32 result = ItsRead(stream, header.data(), kItsHeaderSize, &count);
  if (result != ITS_OK) return failed(85, u"ItsOpen", u"ItsRead", result);
  if (wanted) std::ranges::copy(header, wanted);
  if (header[0] != kFirstMark || header[kSecondMarkAt] != kSecondMark) {
    return failed(91, u"ItsOpen");
  }
  stream->limit = get32(&header[kLengthAt]);
  return ITS_OK;
}

i32 write_length(ItsStream* stream) {
  if (u64{ItFillU(stream->table)} * stream->width < kItsHeaderSize) return failed(550, u"ItsClose");
  u8 bytes[4];
  put32(bytes, stream->written);
  stream->position = kLengthAt;  // in narrow tables it is not on the first line
  return ItsWrite(stream, bytes, sizeof bytes);
}

}  // namespace

void ItsSetErrorHook(ItsErrorHook hook) { error_hook = hook; }

i32 ItsOpen(ITAB_H table, u32 mode, ItsStream* stream, u8* header) {
  *stream = {.table = table, .width = ItLengU(table), .mode = mode};
  if (mode & kItsWrite) ox_tclear(table);
  if (!(mode & kItsHeader)) return ITS_OK;
  const i32 result = mode & kItsWrite ? write_header(stream, header) : ITS_OK;
  return result == ITS_OK && mode & kItsRead ? read_header(stream, header) : result;
}

i32 ItsWrite(ItsStream* stream, const void* bytes, u32 count) {
  if (!(stream->mode & kItsWrite)) return failed(120, u"ItsWrite");
  const bool too_long = stream->position + count > std::numeric_limits<u32>::max();
  if (count != 0 && (stream->width == 0 || too_long)) return failed(157, u"ItsWrite");
  for (auto* source = static_cast<const u8*>(bytes); count != 0;) {
    const LineRest rest = rest_of_line(*stream);
    const u32 lines = ItFillU(stream->table);
    if (rest.line - 1 > lines) return failed(150, u"ItsWrite");
    void* line =
        rest.line > lines ? ItAppLineU(stream->table) : ItGupLineU(stream->table, rest.line);
    if (!line) return failed(157, u"ItsWrite");
    const u32 length = std::min(count, rest.length);
    std::memcpy(static_cast<u8*>(line) + rest.offset, source, length);
    source += length;
    count -= length;
    stream->position += length;
    stream->written = std::max(stream->written, stream->position);
  }
  return ITS_OK;
}

i32 ItsRead(ItsStream* stream, void* buffer, u32 count, u32* count_read) {
  *count_read = 0;
  if (!(stream->mode & kItsRead)) return failed(225, u"ItsRead");
  const u64 end = end_of_data(*stream);
  while (!stream->at_end && *count_read < count) {
    if (stream->position >= end) {
      stream->at_end = true;
      break;
    }
    const LineRest rest = rest_of_line(*stream);
    const u32 length =
        static_cast<u32>(std::min<u64>({count - *count_read, rest.length, end - stream->position}));
    const auto* line = static_cast<const u8*>(ItGetLineU(stream->table, rest.line));
    std::memcpy(static_cast<u8*>(buffer) + *count_read, line + rest.offset, length);
    *count_read += length;
    stream->position += length;
  }
  return stream->at_end ? ITS_END : ITS_OK;
}

i32 ItsSeek(ItsStream* stream, u32 origin, i32 offset) {
  if (!stream || origin > kItsEnd) return ITS_ERROR;
  if (stream->written == 0) return offset == 0 ? ITS_OK : ITS_END;
  const u64 origins[] = {0, stream->position, stream->written};
  const i64 target = static_cast<i64>(origins[origin]) + offset;
  if (target < 0 || static_cast<u64>(target) > stream->written) return ITS_END;
  stream->position = static_cast<u64>(target);
  stream->at_end = false;
  return ITS_OK;
}

u32 ItsTell(const ItsStream* stream) {
  if (stream->mode == 0) return 0;
  const u64 header = stream->mode & kItsHeader ? kItsHeaderSize : 0;
  return static_cast<u32>(stream->position - std::min(header, stream->position));
}

i32 ItsClose(ItsStream* stream) {
  const i32 result = stream->mode == (kItsWrite | kItsHeader) ? write_length(stream) : ITS_OK;
  stream->mode = 0;
  return result;
}
