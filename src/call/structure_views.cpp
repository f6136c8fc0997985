#include "call/structure_views.h"

#include <algorithm>

#include "call/field_plan.h"
#include "call/structure_types.h"
#include "tables/raise.h"

namespace {

void require_fields(const ZopValueInfo& value) {
  const DescriptionKind kind = value.description.desc_kind;
  if (kind == kNotDescribed || kind == kDescribedByTypeId || kind > kDescribedByDescriptor) {
    OX_RAISE(u"CALL_FUNCTION_VIEW_DRIVER", u32{kind});
  }
}

// Calls visit(offset, length, type, descriptor) for each element; only a structure has the last.
template <class Visit>
void for_each_element(Layout layout, u32 char_size, const ZopValueInfo& value, Visit visit) {
  require_fields(value);
  const ZopTypeDescription& description = value.description;
  if (description.desc_kind == kDescribedByPartner) {
    DescribedFields fields({description.fields, description.fields_size}, char_size);
    for (PlannedField field; fields.next(&field);) {
      const bool own = layout == kOwnLayout;
      visit(own ? field.offset : field.partner_offset, own ? field.length : field.partner_length,
            field.type, 0);
    }
    return;
  }
  u32 type = value.type;
  RuntimeDataId id = description.desc_kind == kDescribedByDescriptor ? description.descriptor : 0;
  if (description.desc_kind == kDescribedByHandle) zop_type_resolve(description.handle, &type, &id);
  const StructureDescriptor* const structure = zop_structure_of(id);
  if (structure == nullptr) return visit(0, value.capacity, type, 0);
  for (const StructureComponent& field : structure->components(layout)) {
    visit(field.offset, field.length, zop_type_from_runtime(field.type),
          field.type == kRuntimeFlatStructure ? field.descriptor : 0);
  }
}

}  // namespace

ZopValueInfo* zop_view_explode(Layout layout, u32 char_size, const ZopValueInfo* value,
                               ZopValueInfo* elements, u32* count) {
  u32 fields;
  zop_view_count(value, &fields);
  if (fields > *count) {
    OX_RAISE(u"CALL_FUNCTION_VIEW_TOO_MUCH", u32{value->description.desc_kind}, fields);
  }
  const u32 limit = value->received != 0 ? value->received : UINT32_MAX;
  *count = 0;
  for_each_element(layout, char_size, *value,
                   [&](u32 offset, u32 length, u32 type, RuntimeDataId nested) {
                     if (offset >= limit) return;
                     ZopValueInfo* const element = &elements[(*count)++];
                     void* const address = static_cast<u8*>(value->address) + offset;
                     length = std::min(length, limit - offset);
                     if (nested != 0) {
                       zop_valinfo_set_type(element, address, length, type, nested);
                     } else {
                       zop_valinfo_init(element, address, length, type);
                     }
                     element->received = length;
                   });
  return elements;
}

u32 zop_view_count(const ZopValueInfo* value, u32* count) {
  *count = 0;
  for_each_element(kOwnLayout, 2, *value, [&](u32, u32, u32, RuntimeDataId) { ++*count; });
  return 0;
}

u32 zopext_get_len(Layout layout, const ZopValueInfo* value, u32 char_size) {
  require_fields(*value);
  return FieldPlan(*value, char_size).length(layout);
}
