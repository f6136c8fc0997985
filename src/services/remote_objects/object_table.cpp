#include "services/remote_objects/object_table.h"

#include <cstring>
#include <numeric>
#include <utility>

#include "core/connection_table.h"
#include "core/uuids.h"
#include "platform/notices.h"
#include "platform/randomness.h"
#include "services/remote_objects/driver_reports.h"
#include "services/remote_objects/object_drivers.h"
#include "tables/raise.h"
#include "tables/tagged_storage.h"

namespace {

constexpr u32 kMarker = 0;  // its address stands in every record

// ---- The three indexes --------------------------------------------------------------------------

const RemObjRecord& record_at(const void* entry) {
  return *static_cast<const RemObjRecord*>(entry);
}

u32 mixed(u32 hash, u32 value) {
  hash = (hash << 5) ^ (hash >> 1) ^ value;
  return hash ^ (hash >> 25);
}

// Partners choose ids. If they could tell which collide, one message would keep a server busy for
// hours; so each word counts by a factor that only this process knows.
u32 hash_id(const void* id) {
  static const auto factors = [] {
    std::array<u64, 4> drawn;
    platform::random_bytes({reinterpret_cast<u8*>(drawn.data()), sizeof drawn});
    return drawn;
  }();
  u32 words[4];
  std::memcpy(words, id, sizeof words);
  const u64 sum = std::inner_product(factors.begin(), factors.end(), words, u64{0});
  constexpr u64 kGoldenRatio = 0x9E3779B97F4A7C15;
  return static_cast<u32>((sum ^ sum >> 32) * kGoldenRatio >> 32);
}

u32 hash_address(const void* address) {
  const auto low = static_cast<u32>(reinterpret_cast<std::uintptr_t>(address));
  u32 hash = 0;
  for (u32 shift = 0; shift < 32; shift += 8) hash = mixed(hash, (low >> shift) * 15);
  return hash;
}

TextView name_at(const void* name) { return static_cast<const VEM_UC*>(name); }

// Over as many bytes as the name has units.
u32 hash_name(const void* name) {
  const auto* const bytes = static_cast<const u8*>(name);
  const auto count = static_cast<u32>(name_at(name).size());
  u32 hash = 0;
  for (u32 i = 0; i < count; ++i) hash = mixed(hash, bytes[i] * 15 + i + 1);
  return hash;
}

struct IndexKind {
  FastIndex* ZopRot::*index;
  FastIndexEquals equals;
  FastIndexHash hash;
  FastIndexKeyOf key_of;  // null: the record does not belong in it
};

constexpr IndexKind kIndexes[] = {
    {&ZopRot::ids,
     [](const void* a, const void* b) -> int { return std::memcmp(a, b, sizeof(Uuid)) == 0; },
     hash_id, [](void*, const void* entry) -> const void* { return record_at(entry).id; }},
    {&ZopRot::addresses, [](const void* a, const void* b) -> int { return a == b; }, hash_address,
     [](void*, const void* entry) -> const void* { return record_at(entry).object; }},
    {&ZopRot::names, [](const void* a, const void* b) -> int { return name_at(a) == name_at(b); },
     hash_name, [](void*, const void* entry) -> const void* { return record_at(entry).name; }},
};

RotCode code_of(FastIndexCode code) {
  // clang-format off
  switch (code) {
    case kFastIndexDone:      return kRotDone;
    case kFastIndexAbsent:    return kRotNotFound;
    case kFastIndexNoMemory:  return kRotNoMemory;
    case kFastIndexDuplicate: return kRotKnownId;
    default:                  return kRotFailed;
  }
  // clang-format on
}

RotCode find(FastIndex* index, const void* key, RemObjRecord** record) {
  void* entry = nullptr;
  const RotCode code = index && key ? code_of(FastIndexFind(index, key, &entry)) : kRotNotFound;
  *record = code == kRotDone ? static_cast<RemObjRecord*>(entry) : nullptr;
  return code;
}

// A key that leads to another record stays.
void remove_from_indexes(ZopRot& table, const RemObjRecord* record) {
  for (const IndexKind& kind : kIndexes) {
    const void* const key = kind.key_of(nullptr, record);
    RemObjRecord* found;
    find(table.*kind.index, key, &found);
    if (found == record) FastIndexDelete(table.*kind.index, key);
  }
}

void free_table(ZopRot* table) {
  for (const IndexKind& kind : kIndexes) FastIndexFree(table->*kind.index);
  rstg_free_tagged(table);
}

// ---- Releasing ----------------------------------------------------------------------------------
// First the records leave the indexes, which runs no driver and needs no memory. They are
// disconnected when the last hold ends, so a driver always finds the table in order.

void push(RemObjRecord*& list, RemObjRecord* record) {
  if (record != nullptr) record->previous = std::exchange(list, record);
}

RemObjRecord* pop(RemObjRecord*& list) {
  return list ? std::exchange(list, std::exchange(list->previous, nullptr)) : nullptr;
}

void retire(ZopRot& table, RemObjRecord* record) {
  if (!table.deleted) remove_from_indexes(table, record);
  record->owner = record->first_linked = record->next = nullptr;
  const platform::LockGuard guard(table.lock);
  push(table.released, record);
}

// Without recursion, since a partner can make a chain of any length.
void retire_with_followers(ZopRot& table, RemObjRecord* first) {
  if (first->previous != nullptr) {
    first->previous->next = nullptr;
  } else if (first->owner != nullptr) {
    first->owner->first_linked = nullptr;
  }
  RemObjRecord* work = nullptr;
  push(work, first);
  while (RemObjRecord* const record = pop(work)) {
    push(work, record->first_linked);
    push(work, record->next);
    retire(table, record);
  }
}

void retire_all(ZopRot& table) {
  RemObjRecord* work = nullptr;
  FastIndexIterator walk;
  FastIndexIterBegin(table.ids, &walk);
  void* entry;
  for (u32 count; FastIndexIterNext(&walk, 1, &entry, &count) == kFastIndexDone;) {
    if (count != 0) push(work, static_cast<RemObjRecord*>(entry));
  }
  while (RemObjRecord* const record = pop(work)) retire(table, record);
}

void dispose(RemObjRecord* record) {
  remObjDrvDisconnect(record);
  remObjDrvFree(record);
}

// The next record for the last hold to dispose of. Null: the hold has ended.
RemObjRecord* next_released_or_leave(ZopRot& table) {
  bool is_last = false;
  {
    const platform::LockGuard guard(table.lock);
    RemObjRecord* const record = table.holds == 1 ? pop(table.released) : nullptr;
    if (record != nullptr) return record;
    is_last = --table.holds == 0 && table.deleted;
  }
  if (is_last) free_table(&table);
  return nullptr;
}

// Without making one.
ZopRot* table_of(const ZopCntl* connection) {
  return connection ? static_cast<ZopRot*>(connection->object_table) : nullptr;
}

}  // namespace

ObjectTableHold::~ObjectTableHold() noexcept(false) {
  if (table_ == nullptr) return;
  while (RemObjRecord* const record = next_released_or_leave(*table_)) dispose(record);
}

ZopRot* ox_zoprot(ZOP_HANDLE handle) {
  ZopRot* const table = object_table_for_partner(handle);
  if (table == nullptr && zop_get_cntl(handle) != nullptr) OX_RAISE(u"ROT_NO_MEMORY");
  return table;
}

ZopRot* object_table_for_partner(ZOP_HANDLE handle) {
  ZopCntl* const connection = zop_get_cntl(handle);
  ZopRot* table = table_of(connection);
  if (connection == nullptr || table != nullptr) return table;
  if (zop_rot_create(true, &table) == kRotDone) connection->object_table = table;
  return table;
}

void zop_release_objects(ZopCntl* connection) {
  const CurrentConnection current(connection->handle);  // for the drivers
  // A driver that uses the connection while it disconnects may make a new one.
  const ConnectionRef ref = ConnectionRef::of(*connection);
  do {
    zop_rot_delete(static_cast<ZopRot*>(std::exchange(connection->object_table, nullptr)));
  } while (table_of(ref.get()) != nullptr);
}

RotCode zop_rot_create(bool with_names, ZopRot** table) {
  auto* const made = static_cast<ZopRot*>(allocate_tagged(sizeof(ZopRot), 0));
  *table = nullptr;
  if (made == nullptr) return kRotNoMemory;
  for (const IndexKind& kind : kIndexes) {
    if (kind.index == &ZopRot::names && !with_names) continue;
    if (const FastIndexCode failure =
            FastIndexNew(nullptr, kind.equals, kind.hash, kind.key_of, &(made->*kind.index))) {
      free_table(made);
      return code_of(failure);
    }
  }
  *table = made;
  return kRotDone;
}

void zop_rot_cleanup(ZopRot* table) {
  const ObjectTableHold hold(table);
  retire_all(*table);
}

void zop_rot_delete(ZopRot* table) {
  if (table == nullptr) return;
  const ObjectTableHold hold(table);
  retire_all(*table);
  table->deleted = true;
}

void zop_rot_init_record(RemObjRecord* record, ZopRot* table, const Uuid* id) {
  Uuid new_id;
  if (id == nullptr) zop_uuid_create_obj(&new_id);
  std::ranges::copy(id ? *id : new_id, record->id);
  record->marker = &kMarker;
  record->table = table;
  record->name = nullptr;
  record->owner = record->first_linked = record->previous = record->next = nullptr;
}

RotCode zop_rot_register(ZopRot* table, RemObjRecord* record) {
  if (table->deleted) return kRotFailed;
  if (const FastIndexCode failure = FastIndexInsert(table->ids, record)) {
    report_object_error(u"ZOP_CANNOT_REGISTER", u"Cannot register object, id already known");
    return code_of(failure);
  }
  const FastIndexCode code =
      record->object ? FastIndexInsert(table->addresses, record) : kFastIndexDone;
  if (code == kFastIndexDone) {
    if (table->names && record->name) FastIndexInsert(table->names, record);
    return kRotDone;
  }
  // Or the partner could still reach the object by this id, also when the program has freed it.
  remove_from_indexes(*table, record);
  if (code != kFastIndexDuplicate) return code_of(code);
  remObjDrvError(u"ZOP_OBJECT_ALREADY_THERE", kObjectsSource, __LINE__,
                 u"Address %p already registered.", record->object);
  return kRotKnownAddress;
}

void remObjLinkRecord(RemObjRecord* owner, RemObjRecord* record) {
  record->owner = owner;
  record->next = std::exchange(owner->first_linked, record);
  if (record->next == nullptr) return;
  record->next->owner = nullptr;
  record->next->previous = record;
}

RotCode zop_rot_unregister(ZopRot* table, const Uuid& id) {
  RemObjRecord* record;
  const RotCode code = zop_rot_find_guid(table, id, &record);
  if (code == kRotDone) zop_rot_release_object(record);
  return code;
}

void zop_rot_release_object(RemObjRecord* record) {
  if (record->table == nullptr) return dispose(record);
  const ObjectTableHold hold(record->table);
  retire_with_followers(*record->table, record);
}

RotCode zop_rot_find_guid(ZopRot* table, const Uuid& id, RemObjRecord** record) {
  return find(table->ids, id.data(), record);
}

RotCode zop_rot_find_addr(ZopRot* table, const void* object, RemObjRecord** record) {
  return find(table->addresses, object, record);
}

RotCode zop_rot_find_name(ZopRot* table, const VEM_UC* name, RemObjRecord** record) {
  return find(table->names, name, record);
}

bool zop_rot_is_record(const void* address) {
  return address != nullptr && *static_cast<const void* const*>(address) == &kMarker;
}

Uuid zop_rot_record_id(RemObjRecord* record, bool connect) {
  const Uuid id = object_id_at(record->id);
  if (connect) remObjDrvConnect(record);
  return id;
}

ZOP_RC RemObjGetObjectU(ZOP_HANDLE connection, const uint8_t id[REMOBJ_ID_BYTES], uint32_t type,
                        void** object) {
  if (id == nullptr || object == nullptr) return ZOP_FAILURE;
  const Uuid wanted = object_id_at(id);
  if (zop_uuid_is_null(&wanted)) {
    *object = nullptr;
    return ZOP_OK;
  }
  const CurrentConnection current(connection);
  ZopRot* const table = table_of(zop_get_usable_cntl(connection));
  RemObjRecord* record;
  if (!table || zop_rot_find_guid(table, wanted, &record) != kRotDone || record->driver != type) {
    return ZOP_FAILURE;
  }
  *object = record->object;
  return ZOP_OK;
}

int32_t RemObjReleaseObjectU(ZOP_HANDLE connection, const uint8_t id[REMOBJ_ID_BYTES]) {
  const CurrentConnection current(connection);
  const ZopCntl* const block = zop_get_cntl(connection);
  if (block == nullptr) return kRotDone;
  if (zop_handle_unusable(connection)) return kRotFailed;
  ZopRot* const table = table_of(block);
  return table && id ? zop_rot_unregister(table, object_id_at(id)) : kRotNotFound;
}
