#include "call/front_end_fields.h"

#include <cstring>

#include "call/field_plan.h"
#include "call/type_codes.h"
#include "core/trace_files.h"
#include "tables/attempt.h"
#include "zop/tables.h"

namespace {

VEM_UC letter_of(u32 type) { return kBasicTypeTable[zop_type_to_runtime(type)].letter; }

// Changes the line of that number, which may be the next new one. Lines lie at any address.
template <class Line, class Change>
bool write_line(ITAB_H table, u32 number, Change change) {
  Line line = {};
  void* place = ItGupLineU(table, number);
  if (place != nullptr) {
    std::memcpy(&line, place, sizeof line);
  } else {
    set_padded(line.name, u"");
    if (!tables::attempt([&] { place = ItAppLineU(table); })) return false;
  }
  change(line);
  std::memcpy(place, &line, sizeof line);
  return true;
}

class FieldList {
 public:
  FieldList(ZOP_HANDLE handle, ITAB_H fields, ITAB_H layouts)
      : handle_(handle), fields_(fields), layouts_(layouts) {}

  ZOP_RC add(const PlannedField& field, u32 decimals) {
    ++listed_;
    const auto common = [&](auto& line) {
      line.number = listed_;
      line.letter = letter_of(field.type);
      line.decimals = decimals;
      line.offset = field.offset;
      line.length = field.length;
    };
    const auto both_layouts = [&](FrontEndFieldLayouts& line) {
      common(line);
      line.narrow_offset = field.partner_offset;
      line.narrow_length = field.partner_length;
      line.wide_offset = line.wide_length = 0;
    };
    if (write_line<FrontEndField>(fields_, listed_, common) &&
        (layouts_ == nullptr ||
         write_line<FrontEndFieldLayouts>(layouts_, listed_, both_layouts))) {
      return ZOP_OK;
    }
    zop_error_printf(handle_, u"zop_get_meta_4_gui: no mem for line %d\n", listed_);
    return ZOP_MEMORY_INSUFFICIENT;
  }

  // The lines that the caller had prepared for what turned out to be padding.
  void drop_unused(u32 fields) {
    for (u32 number = fields; number > listed_; --number) {
      ItDelLineU(fields_, number);
      ItDelLineU(layouts_, number);
    }
  }

 private:
  const ZOP_HANDLE handle_;
  const ITAB_H fields_;
  const ITAB_H layouts_;
  u32 listed_ = 0;
};

ZOP_RC list_elementary(const ZopCntl& connection, const ZopTypeDescription& description,
                       FieldList& list, u32* length) {
  const u32 sent = description.desc_length;
  PlannedField field = {description.desc_type, 0, 0, sent, 0, sent};
  if (is_character_type(field.type)) {
    if (layout_for(connection.format.char_size) == kOwnLayout) {
      field.partner_length = sent / 2;
    } else {
      field.length = static_cast<u32>(std::min<u64>(u64{sent} * 2, UINT32_MAX));
    }
  }
  *length = field.length;
  return list.add(field, description.decimals);
}

void trace_padding(const PlannedField& field, u32 padded_to) {
  if (padded_to != 0) {
    zop_trace_printf_l3(u"zop_get_meta_4_gui: field %d t:%c, padd to %%%d, lenB1 %d, lenB2 %d\n",
                        field.number, letter_of(field.type), padded_to, field.partner_length,
                        field.length);
  } else if (field.length == 0) {
    zop_trace_printf_l3(u"zop_get_meta_4_gui: Skip padding on field %d t:%c, ignored len %d\n",
                        field.number, letter_of(field.type), field.partner_length);
  }
}

ZOP_RC list_structure(const ZopCntl& connection, const ZopTypeDescription& description,
                      FieldList& list, u32* length) {
  DescribedFields fields({description.fields, description.fields_size},
                         connection.format.char_size);
  for (PlannedField field; fields.next(&field);) {
    if (field.type != ZOPTYPE_PADDING) {
      if (const ZOP_RC failure = list.add(field, 0)) return failure;
    } else if (zop_is_trace_on(connection)) {
      trace_padding(field, fields.padded_to());
    }
  }
  if (!fields.complete()) {
    zop_error_printf(connection.handle, u"zop_get_meta_4_gui: type info lost\n");
    return ZOP_FAILURE;
  }
  list.drop_unused(fields.announced());
  *length = fields.length(kOwnLayout);
  ZOP_TRACE(connection, u"zop_get_meta_4_gui: len %d, lenB1 %d\n", *length,
            fields.length(kNarrowLayout));
  return ZOP_OK;
}

}  // namespace

ZOP_RC zop_get_meta_4_gui(const ZopCntl* connection, u32* length, ITAB_H fields, ITAB_H layouts) {
  if (ItLengU(fields) < sizeof(FrontEndField) ||
      (layouts != nullptr && ItLengU(layouts) < sizeof(FrontEndFieldLayouts))) {
    return ZOP_INVALID_PARAMETER;
  }
  const auto* const description =
      reinterpret_cast<const ZopTypeDescription*>(connection->type_information.data);
  if (description == nullptr) {
    zop_error_printf(connection->handle, u"zop_get_meta_4_gui: no type info received\n");
    return ZOP_CALL_NOT_SUPPORTED;
  }
  FieldList list(connection->handle, fields, layouts);
  switch (description->desc_kind) {
    case kDescribedPlainly:
    case kDescribedWithDecimals:
      return list_elementary(*connection, *description, list, length);
    case kDescribedByPartner:
      return list_structure(*connection, *description, list, length);
    default:
      zop_error_printf(connection->handle, u"zop_get_meta_4_gui: unimplemented type %d\n",
                       description->desc_kind);
      return ZOP_CALL_NOT_SUPPORTED;
  }
}
