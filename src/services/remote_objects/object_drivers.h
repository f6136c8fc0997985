// object_drivers.h
// The drivers that the program has installed, one for each type of object, and the calls of their
// slots. They are installed before a connection needs them, and so have no lock.
#pragma once

#include "core/connection_table.h"
#include "services/remote_objects/object_table.h"

constexpr u32 kObjectDrivers = 31;
constexpr i32 kNoObjectDriver = -1;  // what a call answers without record, driver or slot

// Runs a driver's function amid the work on the thread's current connection, on which others have
// their turn meanwhile. Its records stay, though it may be closed.
template <class Function, class... Arguments>
auto run_driver(Function function, Arguments... arguments) {
  const ZopThreadGlobals* const thread = zop_get_globals();
  ZopCntl* connection = thread != nullptr ? thread->current.get() : nullptr;
  if (connection != nullptr && !connection->turn.is_mine()) connection = nullptr;
  const ObjectTableHold hold(connection ? static_cast<ZopRot*>(connection->object_table) : nullptr);
  const OthersTurn others(connection);
  return function(arguments...);
}

// Null when none is installed.
const RemObjDriver* remObjGetDriver(u32 index);

// A record from the driver, or else one of zeros; null without memory. Both know their driver, and
// go back to where they came from by remObjDrvFree.
RemObjRecord* remObjDrvAlloc(u32 index);
void remObjDrvFree(RemObjRecord* record);
// The driver's record for an object of the partner.
i32 remObjDrvCreate(u32 index, ZOP_HANDLE handle, RemObjRecord** record);

i32 remObjDrvCreateByName(const VEM_UC* path, const VEM_UC* host, const VEM_UC* interface_id,
                          VEM_UC* message, RemObjRecord* record);
i32 remObjDrvConnect(RemObjRecord* record);
i32 remObjDrvDisconnect(RemObjRecord* record);

// Stores an object in a parameter, by the driver or else as its pointer. Not 0: it does not fit.
u32 remObjDrvConvert(u32 index, void* target, u32 size, void* object);
