#include "call/line_allowance.h"

#include "core/thread_block.h"

namespace {

double arrived_bytes(const ZopCntl& connection, const ZopRecvDesc& descriptor) {
  const ReplayAccount* const unit = connection.driver.play.account;
  return unit ? unit->arrived : connection.statistics.read_bytes - descriptor.bytes_before;
}

u64& taken_memory(const ZopCntl& connection, ZopRecvDesc& descriptor) {
  ReplayAccount* const unit = connection.driver.play.account;
  return unit ? unit->line_memory : descriptor.line_memory;
}

}  // namespace

GetCode allow_lines(const ZopCntl& connection, ZopRecvDesc& descriptor, u64 lines, u32 width) {
  if (allow_bytes(connection, descriptor, lines * width)) return ZOPGET_OK;
  const u64 wanted = taken_memory(connection, descriptor) + lines * width;
  zop_set_message(u"Table %.*s: %.0f bytes received ask for %.0f bytes of lines",
                  descriptor.name_length, descriptor.name, arrived_bytes(connection, descriptor),
                  static_cast<double>(wanted));
  return ZOPGET_NO_MEMORY;
}

bool allow_bytes(const ZopCntl& connection, ZopRecvDesc& descriptor, u64 bytes) {
  const ReplayAccount* const unit = connection.driver.play.account;
  const double arrived = arrived_bytes(connection, descriptor);
  const double allowed = unit ? kFreeUnitMemory + kUnitMemoryPerByte * arrived +
                                    2.0 * static_cast<double>(unit->replayed)
                              : kFreeLineMemory + kLineMemoryPerByte * arrived;
  u64& taken = taken_memory(connection, descriptor);
  if (static_cast<double>(taken + bytes) > allowed) return false;
  taken += bytes;
  return true;
}
