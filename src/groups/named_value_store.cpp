#include "groups/named_value_store.h"

#include <span>
#include <utility>

using namespace named_value;

namespace {

constexpr i32 kEntries = 200;
constexpr i32 kLongTextUnits = 200;
constexpr i32 kPieceUnits = 70;
constexpr i32 kMostLongAnswers = 90;

// The values of one type, as they stand in a body.
class Shelf {
 public:
  using Name = VEM_UC[kNameUnits];
  constexpr explicit Shelf(i32 value_units, Name* names, VEM_UC* values)
      : value_units_(value_units), names_(names), values_(values) {}

  Name& name(i32 index) const { return names_[index]; }
  std::span<VEM_UC> value(i32 index) const {
    return {values_ + index * value_units_, static_cast<std::size_t>(value_units_)};
  }

  // These answer kEntries when there is none.
  i32 next_used(i32 index) const {
    while (index < kEntries && is_empty(index)) ++index;
    return std::min(index, kEntries);
  }
  i32 find(const Name& wanted) const {
    i32 index = next_used(0);
    while (index < kEntries && !std::ranges::equal(name(index), wanted))
      index = next_used(index + 1);
    return index;
  }
  i32 first_empty() const {
    i32 index = 0;
    while (index < kEntries && !is_empty(index)) ++index;
    return index;
  }

 private:
  bool is_empty(i32 index) const { return names_[index][0] == 0; }

  i32 value_units_;
  Name* names_;
  VEM_UC* values_;
};

template <i32 kValueUnits>
Shelf shelf_for() {
  static constinit Shelf::Name names[kEntries] = {};
  static constinit VEM_UC values[kEntries * kValueUnits] = {};
  return Shelf(kValueUnits, names, values);
}

Shelf shelf_of(Type type) {
  if (type == kInteger) return shelf_for<kIntegers * sizeof(i32) / sizeof(VEM_UC)>();
  return type == kText ? shelf_for<kTextUnits>() : shelf_for<kLongTextUnits>();
}

constinit bool is_in_use = false;

// Where the answering of one request stands.
constinit struct Cursor {
  u8 request_kind;
  u8 kind;
  i32 index;
  i32 most_answers;
  i32 offset;  // of the next piece of a long text
  i32 length;  // of the last
  i32 answers;
} cursor = {};

void trace_kind(u8 kind) {
  static constexpr const VEM_UC* kNames[][3] = {{u"READALL_I", u"READALL_C", u"READALL_LC"},
                                                {u"READ_I", u"READ_C", u"READ_LC"},
                                                {u"WRITE_I", u"WRITE_C", u"WRITE_LC"},
                                                {u"DEL_I", u"DEL_C", u"DEL_LC"},
                                                {u"CREATE_I", u"CREATE_C", u"CREATE_LC"}};
  TRACE(2, u"AdXStrg: %-15s%s", kNames[operation_of(kind) / 10 - 1][type_of(kind) - 1],
        kind == kind_of(kReadAll, kText) ? u"\n" : u"");
}

// Puts the value, or its next piece, into the answer. False while pieces remain.
bool read_entry(Type type, i32 index, Body& answer) {
  const Shelf shelf = shelf_of(type);
  std::span<VEM_UC> value = shelf.value(index);
  if (type == kLongText) {
    answer.value_offset = cursor.offset;
    answer.value_length = cursor.length = std::min(kPieceUnits, kLongTextUnits - cursor.offset);
    value = value.subspan(cursor.offset, cursor.length);
    cursor.offset = (cursor.offset + cursor.length) % kLongTextUnits;
  }
  std::ranges::copy(shelf.name(index), answer.name);
  std::ranges::copy(value, answer.value);
  return cursor.offset == 0;
}

i32 read_next(Body& answer, u8* state) {
  for (;; ++cursor.kind, cursor.index = 0) {
    trace_kind(answer.kind = cursor.kind);
    cursor.index = shelf_of(type_of(cursor.kind)).next_used(cursor.index);
    if (cursor.index < kEntries) break;
    if (cursor.request_kind != kReadEverything || type_of(cursor.kind) == kLongText) {
      return AD_STRG_NOT_FOUND;
    }
  }
  const Type type = type_of(cursor.kind);
  if (read_entry(type, cursor.index, answer)) ++cursor.index;
  *state = AD_MORE;
  if (type == kLongText) {
    ++cursor.answers;
    const bool is_enough =
        cursor.answers == cursor.most_answers || cursor.answers == kMostLongAnswers;
    if (is_enough || shelf_of(type).next_used(cursor.index) == kEntries) *state = AD_LAST;
  }
  return 0;
}

i32 write(const Body& request, i32 index) {
  const Shelf shelf = shelf_of(type_of(request.kind));
  const bool is_long = type_of(request.kind) == kLongText;
  const i32 offset = is_long ? request.value_offset : 0;
  const i32 length = is_long ? std::min<i32>(request.value_length, kLongTextUnits - offset)
                             : static_cast<i32>(shelf.value(0).size());
  if (request.name[0] == 0) return AD_STRG_INVALID_ARG;  // it would count as empty
  if (length < 0 || length > kValueBytesOnWire) return AD_STRG_NO_ROOM;
  if (index == kEntries) {
    index = shelf.first_empty();
    if (index == kEntries) return AD_STRG_NO_ROOM;
    std::ranges::copy(request.name, shelf.name(index));
    std::ranges::fill(shelf.value(index), u' ');
  }
  const std::span<VEM_UC> rest = shelf.value(index).subspan(offset);
  std::fill(std::copy_n(request.value, length, rest.begin()), rest.end(), u' ');
  return 0;
}

// The answer comes as a copy of the request.
i32 execute_by_name(Body& answer, u8* state) {
  trace_kind(answer.kind);
  const Operation operation = operation_of(answer.kind);
  const Shelf shelf = shelf_of(type_of(answer.kind));
  const i32 index = shelf.find(answer.name);
  const bool exists = index != kEntries;
  if (operation == kCreate && exists) return AD_STRG_EXISTS;
  if (operation == kCreate || operation == kWrite) return write(answer, index);
  if (!exists) return AD_STRG_NOT_FOUND;
  if (operation == kDelete) {
    std::ranges::fill(shelf.name(index), u'\0');
  } else if (!read_entry(type_of(answer.kind), index, answer)) {
    *state = AD_MORE;
  }
  return 0;
}

void trace_shelf(Type type) {
  const Shelf shelf = shelf_of(type);
  for (i32 i = shelf.next_used(0); i < kEntries; i = shelf.next_used(i + 1)) {
    const std::span<VEM_UC> value = shelf.value(i);
    if (type == kInteger) {
      Body body = {};
      std::ranges::copy(value, body.value);
      TRACE(2, u"%4d %.*s %d\n", i, kNameUnits, shelf.name(i), body.integers()[0]);
    } else {
      TRACE(2, u"%4d %.*s %.*s\n", i, kNameUnits, shelf.name(i), static_cast<i32>(value.size()),
            value.data());
    }
  }
}

}  // namespace

i32 AdXStrg(const VEM_UC* request, VEM_UC* answer, u8* state) {
  Body body = Body::of(request);
  const bool is_first = std::exchange(*state, AD_LAST) == AD_FIRST;
  if (is_first) {
    const u8 kind = body.kind == kReadEverything ? kind_of(kReadAll, kInteger) : body.kind;
    cursor = {body.kind, kind, body.value_offset, body.value_length};
  }
  TRACE(2, u"AdXStrg: Request  Type %d  Idx %d  Offset %d  Len %d  RecNr %d\n", cursor.request_kind,
        cursor.index, cursor.offset, cursor.length, cursor.answers);
  if (!std::exchange(is_in_use, true)) TRACE(2, u"AdXStrg: Initialize storage area\n");
  if (cursor.request_kind == kWriteToTrace) {
    AdXStrgDump();
    return 0;
  }

  i32 rc = AD_STRG_ERROR;
  if (is_known(cursor.kind) && operation_of(cursor.kind) == kReadAll) {
    rc = is_first && cursor.index >= kEntries ? AD_STRG_INVALID_ARG : read_next(body, state);
  } else {
    if (is_known(cursor.kind)) rc = execute_by_name(body, state);
    TRACE(2, u"AdXStrg: Name: %.*s\n", kNameUnits, body.name);
  }
  body.store(answer);
  return rc;
}

void AdXStrgDump() {
  const trace::LineBracket bracket(2);  // its lock keeps others from raising the level meanwhile
  const i32 level = DpTrcGetLevel();
  DpTrcSetLevel(std::max(level, 2));
  if (is_in_use) {
    TRACE(2, u"-----------  Adm Storage Area  -----------\n");
    TRACE(2, u"------------------------------------------\n");
    for (const Type type : {kInteger, kText, kLongText}) trace_shelf(type);
  } else {
    TRACE(2, u"Adm Strg Area not initialized\n");
  }
  DpTrcSetLevel(level);
}
