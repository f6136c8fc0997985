#include "call/value_info.h"

#include "call/structure_types.h"

void zop_valinfo_from_param(ZopValueInfo* value, void* address,
                            const ZopTypeDescription* description) {
  ZopTypeDescription own = *description;  // which may be the value's
  zop_resolve_line_type(&own);
  *value = {
      .address = address, .capacity = own.desc_length, .type = own.desc_type, .description = own};
}

void zop_valinfo_set_type(ZopValueInfo* value, void* address, u32 capacity, u32 type,
                          RuntimeDataId descriptor) {
  ZopTypeDescription description;
  zop_valinfo_string(&description, capacity, type, descriptor, false);
  zop_valinfo_from_param(value, address, &description);
}

void zop_valinfo_string(ZopTypeDescription* description, u32 length, u32 type,
                        RuntimeDataId descriptor, bool resolved) {
  *description = {.desc_kind = kDescribedByDescriptor,
                  .resolved = resolved,
                  .desc_type = type,
                  .desc_length = length,
                  .descriptor = descriptor};
}

void zop_resolve_line_type(ZopTypeDescription* description) {
  if (description->desc_type != ZOPTYPE_ITAB) return;
  description->desc_type = ZOPTYPE_STRUCTURE;
  if (description->desc_kind == kDescribedByHandle) {
    zop_type_resolve(description->handle, &description->desc_type, &description->descriptor);
  }
  description->resolved = true;
}
