// test_counters.h
// For tests: a driver whose objects are counters, and the calls of a client that uses them.
//
//   Add(step) -> TOTAL     Fail (the method)   Raise   Unknown (its init fails)   Forget (a result)
//   Mirror(LINES)          Ask(other): adds 1 to the caller's counter, and answers its total
#pragma once

#include <atomic>
#include <cstring>
#include <string>
#include <utility>

#include "text/record_texts.h"
#include "zop/zop.h"

namespace counters {

struct Counter {
  int32_t total = 0;
  bool is_proxy = false;
};

// The records that the driver has made and not freed; and what it has been asked to do.
inline std::atomic<int> records, connects, disconnects, stored;
inline std::u16string last_creation;

inline const RemObjCallbacks& library() {
  const RemObjCallbacks* callbacks;
  ZopGetDriverCallBackU(1, sizeof *callbacks, &callbacks);
  return *callbacks;
}

constexpr RemObjValue kNumber = REMOBJ_VALUE(ZOPTYPE_INT, 4);
constexpr RemObjValue kObject = REMOBJ_VALUE(ZOPTYPE_IUNKNOWN, sizeof(void*));
constexpr RemObjValue kNumbers = REMOBJ_TABLE(ZOPTYPE_INT, 4);

// ---- The client ---------------------------------------------------------------------------------

struct Answer {
  ZOP_RC rc;
  int32_t total = 0;
  std::u16string exception;
  VEM_UC text[80] = {};
  ITAB_H lines = nullptr;

  std::u16string told() const {
    return exception + u" " + std::u16string(without_trailing_blanks(text_of(text)));
  }
};

inline int32_t describe_answer(void* data, uint32_t direction, const VEM_UC* name, int32_t, int32_t,
                               RemObjValue* value, void** address) {
  Answer& answer = *static_cast<Answer*>(data);
  if (direction == REMOBJ_EXCEPTION) {
    answer.exception = name;
    *value = REMOBJ_VALUE(ZOPTYPE_CHAR, sizeof answer.text);
    *address = answer.text;
  } else if (text_or_empty(name) == u"LINES") {
    *value = kNumbers;
    *address = answer.lines;
  } else {
    *value = kNumber;
    *address = &answer.total;
  }
  return 0;
}

inline Answer invoke(ZOP_HANDLE connection, void* self, const VEM_UC* method,
                     const RemObjValue& value, const void* address, uint32_t kind = REMOBJ_METHOD) {
  Answer answer = {.lines = value.table_mark ? (ITAB_H)address : nullptr};
  const VEM_UC* const name = value.table_mark                 ? u"Lines"
                             : value.type == ZOPTYPE_IUNKNOWN ? u"Other"
                                                              : nullptr;
  RemObjCall* call;
  (answer.rc = library().call_init(connection, ZOPTYPE_IUNKNOWN, &self, sizeof self, kind, method,
                                   0, &call)) ||
      (answer.rc = library().export_param(call, REMOBJ_IN, name, 1, &value, address)) ||
      (answer.rc = library().call_send(call, &answer, describe_answer, nullptr, 0));
  return answer;
}

inline Answer add(ZOP_HANDLE connection, void* self, int32_t step, uint32_t kind = REMOBJ_METHOD) {
  return invoke(connection, self, u"Add", kNumber, &step, kind);
}

inline void* create(ZOP_HANDLE connection, const uint8_t* id = nullptr) {
  void* proxy = nullptr;
  library().create_instance(connection, u"counter", nullptr, id, sizeof proxy, ZOPTYPE_IUNKNOWN,
                            nullptr, &proxy);
  return proxy;
}

// ---- The driver ---------------------------------------------------------------------------------

// With the object and the call being served behind it, so that a late use is one of freed memory.
struct Record : RemObjRecord {
  Counter counter;
  ZOP_HANDLE connection;
  std::u16string method;
  uint32_t step;
  void* other;
  ITAB_H lines;
};

inline RemObjRecord* allocate() { return ++records, new Record(); }

inline int32_t run_method(void* data, void* context, RemObjReturn send, void*, int32_t*) {
  Record& call = *static_cast<Record*>(data);
  int32_t total = static_cast<Counter*>(call.object)->total += std::exchange(call.step, 0);
  if (call.method == u"Fail") return 1;
  if (call.method == u"Raise")
    return send(context, REMOBJ_EXCEPTION, u"FULL", -1, nullptr, nullptr);
  if (call.method == u"Forget")
    return send(context, REMOBJ_OUT, u"TOTAL", -1, &kNumber, nullptr), 0;
  if (call.method == u"Ask") total = add(call.connection, call.other, 1).total;
  if (call.method == u"Mirror") {
    for (uint32_t line = ItFillU(call.lines); line != 0; --line) {
      int32_t number;
      ItCpyLineU(call.lines, line, &number);
      std::memcpy(ItAppLineU(call.lines), &number, sizeof number);
    }
    send(context, REMOBJ_OUT, u"LINES", -1, &kNumbers, call.lines);
  }
  return send(context, REMOBJ_OUT, u"TOTAL", -1, &kNumber, &total);
}

inline constexpr RemObjDriver kDriver = {
    .version = 1,
    .size = sizeof(RemObjDriver),
    .allocate_record = allocate,
    .free_record =
        [](RemObjRecord* record) {
          if (ITAB_H lines = static_cast<Record*>(record)->lines) ItDeleteU(lines);
          delete static_cast<Record*>(record);
          --records;
        },
    .disconnect = [](RemObjRecord*) { return ++disconnects, 0; },
    .connect = [](RemObjRecord*) { return ++connects, 0; },
    .create_proxy =
        [](uint32_t, ZOP_HANDLE, RemObjRecord** made) {
          auto* const record = static_cast<Record*>(*made = allocate());
          record->counter.is_proxy = true;
          record->object = &record->counter;
          return 0;
        },
    .create_by_name =
        [](const VEM_UC* path, const VEM_UC* host, const VEM_UC* interface_id, VEM_UC* message,
           RemObjRecord* record) {
          last_creation = std::u16string(host ? host : u"-") + u" " + path + u" " +
                          (interface_id ? interface_id : u"-");
          if (TextView(path) == u"none") return TextView(u"no such class").copy(message, 20), 1;
          record->object = &static_cast<Record*>(record)->counter;
          return 0;
        },
    .method_init = [](ZOP_HANDLE connection, RemObjRecord* self, uint32_t, const VEM_UC* name,
                      uint32_t units, void** data) -> int32_t {
      auto* const call = static_cast<Record*>(self);
      call->connection = connection;
      call->method.assign(name, units);
      *data = call;
      return call->method == u"Unknown";
    },
    .describe = [](void* data, uint32_t, const VEM_UC* name, int32_t index, int32_t naming,
                   RemObjValue* value, void** address) -> int32_t {
      Record& call = *static_cast<Record*>(data);
      if (naming == REMOBJ_BY_INDEX) {
        *value = kNumber;
        *address = &call.step;
      } else if (TextView(name) == u"Other") {
        *value = kObject;
        *address = &call.other;
      } else {
        *value = kNumbers;
        *address = call.lines = call.lines ? call.lines : ItCreateU(u"LINES", 4, 0, 0);
      }
      return index != 1;
    },
    .method_call = run_method,
    .parameter_done = [](void*, const RemObjValue*) { ++stored; },
};

}  // namespace counters
