#include "call/plain_parameters.h"

#include <optional>

#include "base/big_endian.h"
#include "call/received_parameter_lookup.h"
#include "core/connection_buffer.h"
#include "core/container_ids.h"
#include "core/thread_block.h"
#include "core/trace_files.h"
#include "core/value_types.h"

namespace {

constexpr u32 kFrameSize = kShortHeadSize + kTrailerSize;

// The types whose values travel as they lie in memory, between partners of one kind.
bool is_plain(u32 type) {
  return is_character_type(type) || is_number_type(type) || form_of(type) == kFormBytes;
}

u8* store_container(u8* place, u16 id, const void* data, u32 length) {
  place = put16(put16(place, id), length);
  zop_copy_value(place, data, length);
  return put16(place + length, id);
}

// The data of a short container with this id that lies whole at the front; rest moves behind it.
std::optional<std::span<const u8>> split_container(std::span<const u8>& rest, u16 id) {
  if (rest.size() < kFrameSize || get16(&rest[0]) != id) return std::nullopt;
  const u32 length = get16(&rest[2]);
  if (length == kLongLengthMark || rest.size() < kFrameSize + length ||
      get16(&rest[kShortHeadSize + length]) != id) {
    return std::nullopt;
  }
  const std::span<const u8> data = rest.subspan(kShortHeadSize, length);
  rest = rest.subspan(kFrameSize + length);
  return data;
}

bool reads_plainly(const ZopCntl& connection, const ZopRecvDesc& descriptor) {
  return descriptor.find == zop_find_param &&
         !zop_receive_is_dynamic(static_cast<const ZopFindCtx*>(descriptor.context)) &&
         connection.format.char_size == sizeof(VEM_UC) && !connection.format.needs_conversion &&
         descriptor.param_kind == kParameterUnspecified &&
         descriptor.parameter_description.desc_kind == kNotDescribed &&
         !zop_is_trace_on(connection) && !trace::is_on(3);
}

}  // namespace

const ZOP_PARAMETER* put_plain_parameters(const ZopCallCtx& context,
                                          const ZOP_PARAMETER* parameter) {
  ZopCntl* const connection = zop_admit_at_once(zop_get_globals(), context.handle);
  if (connection == nullptr || context.detail == kDetailTyped ||
      connection->format.char_size != sizeof(VEM_UC) || connection->scramble_values ||
      connection->delta.trace_level != 0) {
    return parameter;
  }
  for (; parameter->name && parameter->addr && is_plain(parameter->type); ++parameter) {
    const u64 name_size = u64{parameter->nlen} * sizeof(VEM_UC);
    const u64 size = kFrameSize + name_size + kFrameSize + parameter->leng;
    u8* place = size < kLongLengthMark ? zop_claim_output(*connection, size) : nullptr;
    if (place == nullptr) break;
    place = store_container(place, kIdParameterName, parameter->name, static_cast<u32>(name_size));
    store_container(place, kIdValue, parameter->addr, parameter->leng);
  }
  return parameter;
}

void take_plain_parameters(ZopCntl& connection, ZopRecvDesc* descriptor) {
  if (descriptor == nullptr || !reads_plainly(connection, *descriptor)) return;
  auto& places = *static_cast<ZopFindCtx*>(descriptor->context);
  for (;;) {
    std::span<const u8> rest(connection.io.cursor, connection.io.unread);
    const auto name = split_container(rest, kIdParameterName);
    if (!name || name->size() > kLongestParameterName * sizeof(VEM_UC) ||
        name->size() % sizeof(VEM_UC) != 0)
      return;
    const auto value = split_container(rest, kIdValue);
    if (!value) return;

    zop_copy_value(descriptor->name, name->data(), static_cast<u32>(name->size()));
    descriptor->name_length = static_cast<u32>(name->size() / sizeof(VEM_UC));
    const ZOP_PARAMETER* const target =
        find_parameter(places, {descriptor->name, descriptor->name_length});
    if (target == nullptr || !is_plain(target->type) || target->leng != value->size() ||
        zop_take_input(connection, connection.io.unread - rest.size()) == nullptr) {
      return;
    }
    zop_copy_value(target->addr, value->data(), target->leng);
  }
}
