// structure_description.h
// The class CVEMzopStructDescImpl: a structure that is described field by field. zop/com.h has its
// interfaces.
#pragma once

#include "zop/com.h"

namespace zop_com {

// A new, open one. Answers as ZopCreateItabObjU.
HRESULT create_description(const GUID& interface_id, void** object);

}  // namespace zop_com
