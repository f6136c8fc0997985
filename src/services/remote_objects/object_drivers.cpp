#include "services/remote_objects/object_drivers.h"

#include <cstring>

#include "tables/tagged_storage.h"

namespace {

constexpr u32 kDriverVersion = 1;

constinit RemObjDriver drivers[kObjectDrivers] = {};  // version 0: none

// Null without a driver too.
template <class Slot>
Slot slot_of(u32 index, Slot RemObjDriver::*slot) {
  return index < kObjectDrivers ? drivers[index].*slot : nullptr;
}

RemObjRecord* stamped(RemObjRecord* record, u32 index, bool made_by_library) {
  if (record == nullptr) return nullptr;
  record->driver = index;
  record->made_by_library = made_by_library;
  return record;
}

}  // namespace

void RemObjInstallDriverU(uint32_t type, const RemObjDriver* driver) {
  if (type >= kObjectDrivers || driver == nullptr) return;
  if (driver->version == kDriverVersion && driver->size >= sizeof *driver) drivers[type] = *driver;
}

const RemObjDriver* remObjGetDriver(u32 index) {
  return index < kObjectDrivers && drivers[index].version != 0 ? &drivers[index] : nullptr;
}

RemObjRecord* remObjDrvAlloc(u32 index) {
  if (const auto allocate = slot_of(index, &RemObjDriver::allocate_record)) {
    return stamped(run_driver(allocate), index, false);
  }
  return stamped(static_cast<RemObjRecord*>(allocate_tagged(sizeof(RemObjRecord), 0)), index, true);
}

void remObjDrvFree(RemObjRecord* record) {
  if (record->made_by_library) {
    rstg_free_tagged(record);
  } else if (const auto free_record = slot_of(record->driver, &RemObjDriver::free_record)) {
    run_driver(free_record, record);
  }
}

i32 remObjDrvCreate(u32 index, ZOP_HANDLE handle, RemObjRecord** record) {
  *record = nullptr;
  const auto create = slot_of(index, &RemObjDriver::create_proxy);
  if (create == nullptr) return kNoObjectDriver;
  RemObjRecord* made = nullptr;
  const i32 result = run_driver(create, 0, handle, &made);
  if (result == 0) *record = stamped(made, index, false);
  return result;
}

i32 remObjDrvCreateByName(const VEM_UC* path, const VEM_UC* host, const VEM_UC* interface_id,
                          VEM_UC* message, RemObjRecord* record) {
  const auto create = slot_of(record->driver, &RemObjDriver::create_by_name);
  return create ? run_driver(create, path, host, interface_id, message, record) : kNoObjectDriver;
}

i32 remObjDrvConnect(RemObjRecord* record) {
  const auto connect = record ? slot_of(record->driver, &RemObjDriver::connect) : nullptr;
  return connect ? run_driver(connect, record) : kNoObjectDriver;
}

i32 remObjDrvDisconnect(RemObjRecord* record) {
  const auto disconnect = record ? slot_of(record->driver, &RemObjDriver::disconnect) : nullptr;
  return disconnect ? run_driver(disconnect, record) : kNoObjectDriver;
}

u32 remObjDrvConvert(u32 index, void* target, u32 size, void* object) {
  // A stub is the library's own record, whoever has installed a driver under that number.
  const auto convert = index == ZOPTYPE_STUB ? nullptr : slot_of(index, &RemObjDriver::convert);
  if (convert != nullptr) return run_driver(convert, target, size, object) != 0;
  if (size < sizeof object) return 1;
  std::memcpy(target, &object, sizeof object);
  return 0;
}
