// object_references.h
// Objects as values of a call. An own object gets a stub when it is first sent, and an id of the
// partner's a proxy when it first arrives. A null id stands for a new one; an owner may be null.
#pragma once

#include "services/remote_objects/object_table.h"

// The id under which the partner may use an object; zeros for null. With connect, the driver is
// told again of one that is known. 0 or a RotCode.
u32 zop_oput(ZOP_HANDLE handle, void* object, u32 driver, u32 connect, Uuid* id);
// The object behind an id, and its type. ZOPTYPE_STUB asks for the record itself, and makes no
// proxy. 0 or a RotCode.
u32 zop_oget(ZOP_HANDLE handle, const Uuid& id, u32 type, void** object, u32* object_type);

// A connected and registered record; *record is null after a failure.
RotCode remObjCreateStub(ZopRot* table, void* object, u32 driver, const Uuid* id,
                         RemObjRecord* owner, RemObjRecord** record);
// A registered proxy, or its object.
RotCode remObjNewProxyLinked(ZOP_HANDLE handle, u32 driver, const Uuid& id, RemObjRecord* owner,
                             RemObjRecord** record);
RotCode remObjNewProxyRegistered(ZOP_HANDLE handle, u32 driver, const Uuid& id, void** object);

// ---- Their steps -------------------------------------------------------------------------------
// Neither connected nor registered; null when none can be had.
RemObjRecord* remObjDrvNewRecord(ZopRot* table, void* object, u32 driver, const Uuid* id);
RemObjRecord* remObjNewProxy(ZOP_HANDLE handle, u32 driver, const Uuid& id);

// Takes the record in every case: one that the table refuses is released.
RotCode remObjRegisterLinked(ZopRot* table, RemObjRecord* record, RemObjRecord* owner);
