#include "call/parameter_writer.h"

#include <cstring>

#include "base/big_endian.h"
#include "call/blob_values.h"
#include "call/call_hooks.h"
#include "call/small_containers.h"
#include "call/structure_conversion.h"
#include "call/structure_types.h"
#include "call/table_delta_trace.h"
#include "call/table_writer.h"
#include "core/connection_errors.h"
#include "core/thread_block.h"
#include "core/trace_files.h"
#include "tables/raise.h"
#include "text/formatted_text.h"

namespace {

constexpr u32 kShownNameBuffer = 128;

ShownName shown_name(const VEM_UC* name, const VEM_UC* name_buffer, u32 name_length, i32 index2) {
  ShownName shown = {};
  if (index2 != kNoParameterIndex) {
    snprintfTruncU16(shown.data(), shown.size(), u"#%d", index2);
  } else {
    const TextView text =
        name_buffer ? text_within(name_buffer, kShownNameBuffer) : TextView(name, name_length);
    store_text(shown.data(), shown.size() - 1, text, 0);
  }
  return shown;
}

struct Parameter {
  const VEM_UC* name;
  const VEM_UC* name_buffer;
  u32 name_length;
  i32 index2;
  u32 type;
  const void* value;
  u32 length;
  ZOP_TYPEHANDLE type_handle;
  const ZopTypeDescription* description;

  ShownName shown() const { return shown_name(name, name_buffer, name_length, index2); }
};

IoCode refuse(const ZopCntl& connection, const Parameter& parameter) {
  if (zop_is_trace_on(connection)) {
    const VEM_UC* const function = u"ZopExportScalarField";
    zop_trace_printf(u"ZOP ERROR %s> Parameter Type mismatch detected\n", function);
    zop_trace_printf(u"ZOP ERROR %s> Handle = %u\n", function, connection.handle);
    zop_trace_printf(u"ZOP ERROR %s> Name buffer %s\n", function, parameter.shown().data());
    zop_trace_printf(u"ZOP ERROR %s> ZOP type %ld\n", function, parameter.type);
    zop_trace_printf(u"ZOP ERROR %s> address: %p + byte size %u\n\n", function, parameter.value,
                     parameter.length);
  }
  return ZOPIO_ERROR_INTERNAL;
}

// A length without bytes counts for nothing.
IoCode put_bytes(ZOP_HANDLE handle, const void* bytes, u32 length) {
  return bytes ? ox_zopput(handle, kIdValue, bytes, length) : put_empty(handle, kIdValue);
}

IoCode put_string(ZOP_HANDLE handle, const char* string) {
  const std::size_t length = string ? std::strlen(string) + 1 : 0;
  if (length > UINT32_MAX) return ZOPIO_ERROR_TOOLONG;
  return put_bytes(handle, string, static_cast<u32>(length));
}

IoCode put_blob(const ZopCntl& connection, const Parameter& parameter) {
  const auto& blob = *static_cast<const ZOP_BLOB*>(parameter.value);
  if ((blob.kind != 0 && blob.kind != kBlobClass) ||
      (blob.subkind != ZOPTYPE_CHAR && blob.subkind != ZOPTYPE_BYTE)) {
    return refuse(connection, parameter);
  }
  return put_bytes(connection.handle, blob.data, blob.length);
}

// Without the padding behind its last field, where the partner allows that.
u32 length_to_send(const ZopCntl& connection, const Parameter& parameter) {
  u32 total = 0;
  u32 used = 0;
  if (connection.full_lengths || !parameter.description) return parameter.length;
  zop_type_lengths(layout_for(connection.format.char_size),
                   zop_described_structure(*parameter.description), &total, &used);
  if (used == 0 || used >= parameter.length || total != parameter.length) return parameter.length;
  ZOP_TRACE(connection, u"P %.*s GetRealLength returns %d, usedLen %d totalLen %d\n",
            parameter.name_length, parameter.name, 0, used, total);
  return used;
}

IoCode put_structure(const ZopCntl& connection, const Parameter& parameter) {
  const u32 length = length_to_send(connection, parameter);
  if (connection.format.char_size == sizeof(VEM_UC)) {
    return put_bytes(connection.handle, parameter.value, length);
  }
  const StructureDescriptor* structure =
      parameter.description ? zop_structure_of(zop_described_structure(*parameter.description))
                            : nullptr;
  const ZOP_TYPEHANDLE type = structure                                      ? structure->handle
                              : zop_type_is_installed(parameter.type_handle) ? parameter.type_handle
                                                                             : parameter.type;
  const FieldPlan plan(type, length);
  const Layout layout = layout_for(connection.format.char_size);
  const u32 converted_length = plan.length(layout);
  const LentBuffer converted(std::max(converted_length, 1u));
  if (!converted) {
    ZOP_TRACE(connection, u"%s> Could not alloc memory (%u bytes) for scratch buffer",
              u"zopExpScalarFieldLib", converted_length);
    return ZOPIO_ERROR_NOMEM;
  }
  if (const IoCode failure =
          zop_convert_to_partner(connection, plan, parameter.value, length, converted.data())) {
    return failure;
  }
  return put_bytes(
      connection.handle, converted.data(),
      connection.full_lengths ? converted_length : plan.length_of_first(length, layout));
}

// Of a type whose variables hold the place of something else.
IoCode put_what_it_leads_to(const ZopCntl& connection, const Parameter& parameter) {
  const ZOP_HANDLE handle = connection.handle;
  const void* const value = parameter.value;
  switch (parameter.type) {
    case ZOPTYPE_OXIL4OBJECT:
    case ZOPTYPE_IUNKNOWN:
    case ZOPTYPE_CORBA_OBJECT:
      return put_object(handle, kIdValue, parameter.type, value, parameter.length,
                        parameter.shown().data());
    case ZOPTYPE_BLOB:
      return put_blob(connection, parameter);
    case ZOPTYPE_STRING:
      return put_string(handle, *static_cast<const char* const*>(value));
    case ZOPTYPE_XSTRING: {
      const auto& bytes = *static_cast<const ZOP_XSTRING*>(value);
      return put_bytes(handle, bytes.data, bytes.length);
    }
    default:
      return refuse(connection, parameter);
  }
}

IoCode put_value(const ZopCntl& connection, const Parameter& parameter) {
  const ZOP_HANDLE handle = connection.handle;
  const void* const value = parameter.value;
  const auto* const units = static_cast<const VEM_UC*>(value);
  const u32 unit_count = parameter.length / sizeof(VEM_UC);
  switch (form_of(parameter.type)) {
    case kFormText:
    case kFormDigits:
    case kFormOldDate:
      return ox_zopput_scalar(handle, kIdValue, units, value ? parameter.length : 0);
    case kFormBytes:
    case kFormDecimal:
    case kFormInteger:
    case kFormFloat:
      return put_bytes(handle, value, parameter.length);
    case kFormWideText:
      return put_scalar_text(handle, kIdValue, without_trailing_blanks({units, unit_count}));
    case kFormWideString:
      return put_scalar_text(handle, kIdValue, text_within(units, unit_count));
    case kFormPointed:
    case kFormObject:
    case kFormAddress:
      return put_what_it_leads_to(connection, parameter);
    case kFormText32:
      return refuse(connection, parameter);
    case kFormStructure:
    case kFormNone:
      break;
  }
  return parameter.type == ZOPTYPE_NULL ? refuse(connection, parameter)
                                        : put_structure(connection, parameter);
}

IoCode register_object(ZOP_HANDLE handle, u32 type, const void* object, u32 size,
                       const VEM_UC* name, Uuid* id) {
  constexpr u32 kConnectToHandle = 1;
  void* pointer = nullptr;
  if (size != sizeof pointer) OX_RAISE_AS(u"put_object", u"CALL_FUNCTION_OBJECT_SIZE", size, name);
  std::memcpy(&pointer, object, sizeof pointer);
  const ZopCntl* const connection = zop_get_cntl(handle);
  if (!connection) return ZOPIO_ERROR_NOHANDLE;
  const ConnectionRef ref = ConnectionRef::of(*connection);
  const u32 failure = zop_call_hooks.register_object(handle, pointer, type, kConnectToHandle, id);
  if (const IoCode end = zop_check_still_open(ref)) return end;
  if (failure != 0) OX_RAISE_AS(u"put_object", u"CALL_FUNCTION_ROT_REGISTER", name, failure);
  return ZOPIO_OK;
}

}  // namespace

IoCode ZopExportScalarField(ZopCallCtx* context, const VEM_UC* name_buffer, i32 index1, i32 index2,
                            u32 direction, u32 type, u32 decimals, const VEM_UC* name,
                            u32 name_length, const void* value, u32 length,
                            ZOP_TYPEHANDLE type_handle, u32,
                            const ZopTypeDescription* description) {
  const ZOP_HANDLE handle = context->handle;
  const ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return ZOPIO_ERROR_NOHANDLE;
  if (context->is_silent()) return ZOPIO_OK;
  if (context->detail == kDetailTyped) {
    const bool has_id = description && description->desc_kind == kDescribedByTypeId;
    if (const IoCode failure = zop_put_param_type(handle, direction, type, length, decimals,
                                                  has_id ? &description->type_id : nullptr)) {
      return failure;
    }
  }
  if (const IoCode failure = zop_put_param_name(handle, false, name, name_buffer, name_length,
                                                index1, index2, nullptr)) {
    return failure;
  }
  const IoCode result = put_value(*connection, {name, name_buffer, name_length, index2, type, value,
                                                length, type_handle, description});
  if (result != ZOPIO_OK) zop_blame_parameter(name, name_buffer, name_length, index2);
  return result;
}

IoCode zop_send_params(ZopCallCtx* context, const ZopSentParameter* parameter) {
  const ZopSentParameter& p = *parameter;
  if (context->leaves_out(p.direction)) return ZOPIO_OK;
  const ZopTypeDescription by_handle = zop_describe_by_handle(p.type_handle, p.length);
  const auto* description = zop_type_is_installed(p.type_handle) ? &by_handle : nullptr;
  if (p.type == ZOPTYPE_ITAB) {
    return zop_send_tables(context, p.name, p.name_buffer, p.name_length, p.index1, p.index2,
                           p.direction, description, static_cast<ITAB_H>(p.address), nullptr,
                           p.type_handle, 0);
  }
  return ZopExportScalarField(context, p.name_buffer, p.index1, p.index2, p.direction, p.type,
                              p.decimals, p.name, p.name_length, p.address, p.length, p.type_handle,
                              0, description);
}

IoCode zop_put_param_name(ZOP_HANDLE handle, bool is_table, const VEM_UC* name,
                          const VEM_UC* name_buffer, u32 name_length, i32 index1, i32 index2,
                          ShownName* shown) {
  const ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return ZOPIO_ERROR_NOHANDLE;
  if (shown) *shown = shown_name(name, name_buffer, name_length, index2);

  if (index2 != kNoParameterIndex) {
    delta_trace_at(*connection, 1, kDeltaSendPosition, 0, static_cast<u32>(index2));
    return put_integer(handle, is_table ? kIdTableIndex : kIdParameterIndex,
                       static_cast<u32>(index2));
  }
  if (name_buffer) {
    delta_trace_at(*connection, 1, kDeltaSendWideName, 0);
    if (const IoCode failure = put_integer(handle, kIdMemberId, static_cast<u32>(index1))) {
      return failure;
    }
    return ox_zopput(handle, is_table ? kIdWideTableName : kIdWideParameterName, name_buffer,
                     bytes_in(name_buffer));
  }
  const TextView text(name, name ? name_length : 0);
  delta_trace_at(*connection, 1, kDeltaSendName, 0, text);
  return put_text(handle, is_table ? kIdTableName : kIdParameterName, text);
}

void zop_blame_parameter(const VEM_UC* name, const VEM_UC* name_buffer, u32 name_length,
                         i32 index2) {
  const ShownName shown = shown_name(name, name_buffer, name_length, index2);
  zop_set_field_name(shown.data(), static_cast<u32>(TextView(shown.data()).size()));
}

IoCode zop_put_param_type(ZOP_HANDLE handle, u32 direction, u32 type, u32 length, u32 decimals,
                          const Uuid* type_id) {
  if (type == ZOPTYPE_OXIL4OBJECT || type == ZOPTYPE_IUNKNOWN) {
    type = ZOPTYPE_WIRE_OBJECT;
    length = sizeof(Uuid);
  }
  u8 data[2 + sizeof length + sizeof(Uuid)] = {0, static_cast<u8>(type)};
  u8* end = put32(data + 2, length);
  u16 id = kIdElementaryType;
  if (type == ZOPTYPE_BCD) {
    id = kIdDecimalType;
    end = put32(end, decimals);
  } else if (type == ZOPTYPE_ITAB || type == ZOPTYPE_STRUCTURE) {
    id = kIdComplexType;
    end = std::ranges::copy(type_id ? *type_id : Uuid{}, end).out;
  }
  if (const IoCode failure = ox_zopput(handle, id, data, static_cast<u32>(end - data))) {
    return failure;
  }
  return put_integer(handle, kIdParameterKind, direction);
}

IoCode put_object(ZOP_HANDLE handle, u16 id, u32 type, const void* object, u32 size,
                  const VEM_UC* name) {
  Uuid object_id = {};
  if (type == ZOPTYPE_WIRE_OBJECT) {
    std::copy_n(static_cast<const u8*>(object), std::min<u32>(size, sizeof object_id),
                object_id.begin());
  } else if (type == ZOPTYPE_OXIL4OBJECT || type == ZOPTYPE_IUNKNOWN ||
             type == ZOPTYPE_CORBA_OBJECT) {
    if (const IoCode failure = register_object(handle, type, object, size, name, &object_id)) {
      return failure;
    }
  } else {
    VEM_UC place[40];
    snprintfTruncU16(place, std::size(place), u"%p + %u", object, size);
    OX_RAISE(u"CALL_FUNCTION_PARAMETER_TYPE", name, type, place);
  }
  return ox_zopput(handle, id, object_id.data(), sizeof object_id);
}

RuntimeDataId zop_described_structure(const ZopTypeDescription& description) {
  if (description.desc_kind == kDescribedByDescriptor) return description.descriptor;
  const bool installed =
      description.desc_kind == kDescribedByHandle && zop_type_is_installed(description.handle);
  return installed ? TypeHandleToRudi(description.handle) : 0;
}
