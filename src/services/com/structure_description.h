// structure_description.h
// The class CVEMzopStructDescImpl: a structure that is described field by field. zop/com.h has its
// interfaces.
#pragma once

#include "platform/types.h"
#include "zop/com.h"

namespace zop_com {

// A new, open one. Answers as ZopCreateItabObjU.
HRESULT create_description(const GUID& interface_id, void** object);

// Of a field of an elementary type; 0 for a type that no field can have.
u32 alignment_of(u32 type);

}  // namespace zop_com
