#include "services/remote_objects/object_references.h"

#include "call/call_hooks.h"
#include "core/connection_table.h"
#include "core/uuids.h"
#include "services/remote_objects/driver_reports.h"
#include "services/remote_objects/object_drivers.h"

static_assert(kRotNoMemory == kNoMemoryForObject);

u32 zop_oput(ZOP_HANDLE handle, void* object, u32 driver, u32 connect, Uuid* id) {
  zop_uuid_clear(id);
  if (object == nullptr) return kRotDone;
  ZopRot* const table = ox_zoprot(handle);
  if (table == nullptr) return kRotFailed;
  const ObjectTableHold hold(table);
  RemObjRecord* record;
  const bool is_known = zop_rot_find_addr(table, object, &record) == kRotDone;
  if (!is_known) {
    if (const RotCode failure =
            remObjCreateStub(table, object, driver, nullptr, nullptr, &record)) {
      return failure;
    }
  }
  *id = zop_rot_record_id(record, is_known && connect != 0);
  return kRotDone;
}

u32 zop_oget(ZOP_HANDLE handle, const Uuid& id, u32 type, void** object, u32* object_type) {
  *object = nullptr;
  *object_type = type;
  if (zop_uuid_is_null(&id)) return kRotDone;
  ZopRot* const table = object_table_for_partner(handle);
  if (table == nullptr) return zop_get_cntl(handle) ? kRotNoMemory : kRotFailed;
  RemObjRecord* record;
  const RotCode code = zop_rot_find_guid(table, id, &record);
  if (type == ZOPTYPE_STUB) {
    *object = record;
    return code;
  }
  if (code != kRotDone) return remObjNewProxyRegistered(handle, type, id, object);
  *object = record->object;
  *object_type = record->driver;
  return kRotDone;
}

RotCode remObjCreateStub(ZopRot* table, void* object, u32 driver, const Uuid* id,
                         RemObjRecord* owner, RemObjRecord** record) {
  const ObjectTableHold hold(table);
  *record = nullptr;
  RemObjRecord* const stub = remObjDrvNewRecord(table, object, driver, id);
  if (stub == nullptr) {
    report_object_error(u"ZOP_NO_MEMORY", u"cannot create stub");
    return kRotNoMemory;
  }
  if (const RotCode code = zop_rot_register(table, stub)) {
    remObjDrvFree(stub);  // without a word to its driver: the object stays the program's
    return code;
  }
  if (owner != nullptr) remObjLinkRecord(owner, stub);
  remObjDrvConnect(stub);
  *record = stub;
  return kRotDone;
}

RotCode remObjNewProxyLinked(ZOP_HANDLE handle, u32 driver, const Uuid& id, RemObjRecord* owner,
                             RemObjRecord** record) {
  *record = nullptr;
  RemObjRecord* const proxy = remObjNewProxy(handle, driver, id);
  if (proxy == nullptr) return kRotNoMemory;
  const RotCode code = remObjRegisterLinked(proxy->table, proxy, owner);
  if (code == kRotDone) *record = proxy;
  return code;
}

RotCode remObjNewProxyRegistered(ZOP_HANDLE handle, u32 driver, const Uuid& id, void** object) {
  RemObjRecord* record;
  const RotCode code = remObjNewProxyLinked(handle, driver, id, nullptr, &record);
  *object = record ? record->object : nullptr;
  return code;
}

RemObjRecord* remObjDrvNewRecord(ZopRot* table, void* object, u32 driver, const Uuid* id) {
  RemObjRecord* const record = remObjDrvAlloc(driver);
  if (record == nullptr) return nullptr;
  zop_rot_init_record(record, table, id);
  record->object = object;
  return record;
}

RemObjRecord* remObjNewProxy(ZOP_HANDLE handle, u32 driver, const Uuid& id) {
  const ConnectionRef connection = ConnectionRef::of(*zop_get_cntl(handle));
  const RemObjDriver* const slots = remObjGetDriver(driver);
  RemObjRecord* record;
  if (slots != nullptr && slots->create_proxy != nullptr) {
    remObjDrvCreate(driver, handle, &record);
  } else {
    record = remObjDrvAlloc(driver);
  }
  if (record == nullptr) return nullptr;
  // Only now, since the driver may have closed the connection.
  zop_rot_init_record(record, connection.get() ? object_table_for_partner(handle) : nullptr, &id);
  if (record->table != nullptr) return record;
  zop_rot_release_object(record);
  return nullptr;
}

RotCode remObjRegisterLinked(ZopRot* table, RemObjRecord* record, RemObjRecord* owner) {
  const RotCode code = zop_rot_register(table, record);
  if (code == kRotDone) {
    if (owner != nullptr) remObjLinkRecord(owner, record);
  } else {
    zop_rot_release_object(record);
  }
  return code;
}

ZOP_RC RemObjRegisterObjectU(ZOP_HANDLE connection, void* object, uint32_t type, const uint8_t* id,
                             uint32_t flag) {
  if (flag != 0) return flag == 1 ? ZOP_CALL_NOT_SUPPORTED : ZOP_FAILURE;
  const CurrentConnection current(connection);
  ZopRot* const table = zop_handle_unusable(connection) ? nullptr : ox_zoprot(connection);
  if (table == nullptr || type >= kObjectDrivers) return ZOP_FAILURE;
  const Uuid given = id ? object_id_at(id) : Uuid{};
  RemObjRecord* record;
  const RotCode code =
      remObjCreateStub(table, object, type, id ? &given : nullptr, nullptr, &record);
  return code == kRotDone ? ZOP_OK : ZOP_FAILURE;
}
