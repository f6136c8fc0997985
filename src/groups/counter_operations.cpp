#include "groups/counter_operations.h"

#include <algorithm>

using namespace message_server;

namespace {

constexpr i32 kValueOffset = kAfterName;
constexpr i32 kSecondValueOffset = kAfterName + 4;

struct CounterOperation : Operation {
  CounterOperation(const VEM_UC* operation_name, u8 opcode)
      : Operation(operation_name, {opcode, 0, 1, 3}, kCounterRecordLength) {}

  // False for an id that is none.
  bool put_id(MsCounterId id) {
    const i32 length = length_within(id.units.data(), static_cast<i32>(id.units.size()));
    if (id.units.empty()) {
      TRACE(2, u"%s: uuid = NULL\n", name);
    } else if (length > kMsNameLength) {
      TRACE(2, u"%s: uuid %.*s too large\n", name, length, id.units.data());
    } else {
      put_client(id.units.data());
      return true;
    }
    return false;
  }

  const VEM_UC* take_id(MsCounterId id) const {
    reply().units_at(kNameOffset, kMsNameLength, id.units.data());
    return id.units.data();
  }
};

// The operations that send one number at most, and learn no more than the id.
struct Change {
  const VEM_UC* name;
  u8 opcode;
  const VEM_UC* value_name;
};

i32 change(const Change& what, MsCounterId id, i32 value, u8 option, const Delivery& delivery) {
  CounterOperation op(what.name, what.opcode);
  if (!op.put_id(id)) return MSOP_EINVAL;
  if (value < 0) {
    TRACE(2, u"%s: %s = %d\n", what.name, what.value_name, value);
    return MSOP_EINVAL;
  }
  op.put_u32(kValueOffset, value);
  op.put_u32(kSecondValueOffset, option);
  if (!op.is_answered(delivery, kAfterName)) return op.result();

  const VEM_UC* const received = op.take_id(id);
  const u32 now = op.reply().u32_at(kValueOffset);
  if (what.opcode == MS_COUNTER_CREATE || what.opcode == MS_COUNTER_DELETE) {
    TRACE(2, u"%s : received counter id %.40s (#%d)\n", what.name, received, now);
  } else {
    TRACE(2, u"%s : received counter id >%.40s< (%d)\n", what.name, received, now);
  }
  return 0;
}

}  // namespace

i32 MsCreateCounter(MsCounterId id, i32 initial, u8 option, bool wait, i32 timeout, u8* buffer,
                    i32* buffer_length) {
  return change({u"MsCreateCounter", MS_COUNTER_CREATE, u"init"}, id, initial, option,
                {wait, timeout, buffer, buffer_length});
}

i32 MsDeleteCounter(MsCounterId id, bool wait, i32 timeout, u8* buffer, i32* buffer_length) {
  return change({u"MsDeleteCounter", MS_COUNTER_DELETE}, id, 0, 0,
                {wait, timeout, buffer, buffer_length});
}

i32 MsIncrementCounter(MsCounterId id, i32 step, bool wait, i32 timeout, u8* buffer,
                       i32* buffer_length) {
  return change({u"MsIncrementCounter", MS_COUNTER_INCREMENT, u"step"}, id, step, 0,
                {wait, timeout, buffer, buffer_length});
}

i32 MsDecrementCounter(MsCounterId id, i32 step, bool wait, i32 timeout, u8* buffer,
                       i32* buffer_length) {
  return change({u"MsDecrementCounter", MS_COUNTER_DECREMENT, u"step"}, id, step, 0,
                {wait, timeout, buffer, buffer_length});
}

i32 MsRegisterCounter(MsCounterId id, i32 threshold, bool wait, i32 timeout, u8* buffer,
                      i32* buffer_length) {
  return change({u"MsRegisterCounter", MS_COUNTER_REGISTER, u"thrshold"}, id, threshold, 0,
                {wait, timeout, buffer, buffer_length});
}

i32 MsGetCounter(MsCounterId id, i32* value, i32* second_value, bool wait, i32 timeout, u8* buffer,
                 i32* buffer_length) {
  CounterOperation op(u"MsGetCounter", MS_COUNTER_GET);
  if (!op.put_id(id)) return MSOP_EINVAL;
  if (op.is_answered({wait, timeout, buffer, buffer_length}, kCounterRecordLength)) {
    const VEM_UC* const received = op.take_id(id);
    const i32 first = op.reply().u32_at(kValueOffset);
    const i32 second = op.reply().u32_at(kSecondValueOffset);
    deliver(value, first);
    deliver(second_value, second);
    TRACE(2, u"%s : received counter id %.40s (%d/%d)\n", op.name, received, first, second);
  } else if (op.has_failed()) {
    deliver(value, 0);
    deliver(second_value, 0);
  }
  return op.result();
}

i32 MsLstCounter(i32* total, i32* count, const MsCounterEntry** entries, bool wait, i32 timeout,
                 u8* buffer, i32* buffer_length) {
  const Delivery delivery = {wait, timeout, buffer, buffer_length};
  CounterOperation op(u"MsLstCounter", MS_COUNTER_LST);
  if (delivery.is_to_buffer()) op.set_length(kMsOpHeadLength);
  if (op.is_answered(delivery, kCounterRecordLength)) {
    const u32 all = op.reply().u32_at(kValueOffset);
    const u32 listed = op.reply().u32_at(kSecondValueOffset);
    const FieldReader list = op.reply().from(kCounterRecordLength);
    deliver(total, all);
    deliver(count, std::min<u32>(listed, list.length() / sizeof(MsCounterEntry)));
    deliver(entries, reinterpret_cast<const MsCounterEntry*>(list.data()));
    TRACE(2, u"%s : received counter (%d/%d)\n", op.name, all, listed);
  } else if (op.has_failed()) {
    deliver(total, 0);
    deliver(count, 0);
  }
  return op.result();
}
