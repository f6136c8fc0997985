#include "compression/stream_format.h"

#include <limits>

namespace {

constexpr u8 kMagic[] = {0x1F, 0x9D};

}  // namespace

i32 CsRGetHead(const u8* head) {
  if (head[5] != kMagic[0] || head[6] != kMagic[1]) return CS_BAD_MAGIC;
  const i32 length = compression::load<i32>(head);
  return length >= 0 ? length : CS_BAD_LENGTH;
}

i32 CsRSetHead(u8* head, i64 length, u8 algorithm_byte, u8 parameter) {
  if (length < 0 || length > std::numeric_limits<i32>::max()) return CS_BAD_LENGTH;
  compression::store(head, u32(length));
  head[4] = algorithm_byte;
  head[5] = kMagic[0];
  head[6] = kMagic[1];
  head[7] = parameter;
  return CS_OK;
}

namespace compression {

i32 write_head(Buffers& buffers, i64 length, i32 algorithm, u8 parameter) {
  if (buffers.out_left < CS_HEAD_SIZE) return CS_OUTPUT_TOO_SMALL;
  const i32 result = CsRSetHead(buffers.out, length, u8(CS_HEAD_VERSION_1 | algorithm), parameter);
  if (result == CS_OK) buffers.skip_output(CS_HEAD_SIZE);
  return result;
}

i32 read_head(Buffers& buffers) {
  if (buffers.in_left < CS_HEAD_SIZE) return CS_INPUT_TOO_SMALL;
  const i32 length = CsRGetHead(buffers.in);
  if (length >= 0) buffers.skip_input(CS_HEAD_SIZE);
  return length;
}

}  // namespace compression
