// structure_installation.h
// Installing structures (zop/structures.h): a program's, and those of the library itself.
#pragma once

#include <span>

#include "core/shared_value.h"
#include "platform/types.h"
#include "zop/structures.h"

// ZOP_INVALID_PARAMETER, with the reason in the error file, when a field's length is not one that
// its type can have. The name and the array may be null.
ZOP_RC zop_check_type_elements(const VEM_UC* name, const ZOP_TYPE_ELEMENT* elements, u32 count);
ZOP_RC zop_check_type_elements(const VEM_UC* name, const ZOP_TYPE_ELEMENT2* elements, u32 count);

// 0 until they are installed.
struct ZopSystemTypes {
  SharedValue<ZOP_TYPEHANDLE> unit_data;  // AZOPSDATA: a line of a recorded unit, 1918 bytes
  SharedValue<ZOP_TYPEHANDLE> fields;     // ZOP_FIELDS: a field of a structure, 140 bytes
  // The other rows of a partner's metadata.
  SharedValue<ZOP_TYPEHANDLE> fields_3x, unicode_fields, parameters, parameters_3x;
};
inline constinit ZopSystemTypes zop_system_types;

// Each starts the library and installs its structure, once. ZOP_OK or ZOP_MEMORY_INSUFFICIENT.
ZOP_RC zop_install_system_structures();  // unit_data
ZOP_RC zop_install_fields_structure();
ZOP_RC zop_install_once(SharedValue<ZOP_TYPEHANDLE>& place, const VEM_UC* name,
                        std::span<const ZOP_UNICODE_TYPE_ELEMENT> fields);
