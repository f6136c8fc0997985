// remote_instances.h
// SYSTEM_CREATE_INSTANCE, called and served: an object that a driver makes for the partner.
#pragma once

#include <optional>

#include "services/remote_objects/object_table.h"

// RemObjCallbacks::create_instance.
ZOP_RC remObjCreateInstanceCall(ZOP_HANDLE handle, const VEM_UC* class_name,
                                const VEM_UC* interface_id, const u8* id, u32 object_size,
                                u32 object_type, VEM_UC* message, void* object);

// ZopServiceHooks::create_object: ZOP_OK, ZOP_FAILURE or ZOP_MEMORY_INSUFFICIENT.
i32 remObjCreateInstance(ZOP_HANDLE handle, const VEM_UC* class_name, const VEM_UC* interface_id,
                         const Uuid* id, VEM_UC* message, void** object, u32* driver);

// ---- Its steps ---------------------------------------------------------------------------------
// scheme://host/path, scheme:/path or a bare path.
struct ObjectUrl {
  TextView scheme;
  std::optional<TextView> host;
  TextView path;
};
ObjectUrl remObjParseUrl(TextView text);

// The type of a scheme's objects; 0 for an unknown scheme.
u32 zop_obj_namespace(TextView scheme);

// Registers a proxy for each of the first ids of the partner's list, so that each hangs from that
// of the next id, and answers the first. Null for no ids, and when one is refused: the chain is
// then released.
RemObjRecord* remObjLinkConnIds(ZOP_HANDLE handle, u32 count);
RemObjRecord* remObjLinkConnIdsAll(ZOP_HANDLE handle);
