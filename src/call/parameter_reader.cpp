#include "call/parameter_reader.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "base/big_endian.h"
#include "call/blob_values.h"
#include "call/call_hooks.h"
#include "call/partner_fault.h"
#include "call/table_delta_trace.h"
#include "call/type_codes.h"
#include "call/value_reader.h"
#include "core/connection_errors.h"
#include "core/shown_texts.h"
#include "core/thread_block.h"
#include "core/trace_files.h"
#include "core/value_dump.h"
#include "tables/checksums_and_digest.h"
#include "zop/zop.h"

namespace {

// ---- Types -------------------------------------------------------------------------------------
void publish(ZopCntl& connection, const ZopTypeDescription& description) {
  const OwnedBytes& area = connection.type_information;
  if (area.length >= sizeof description) std::memcpy(area.data, &description, sizeof description);
}

// A zero, the type and the length; then the decimals or a type's id.
GetCode read_short_description(ZOP_HANDLE handle, u32 length, u32 id,
                               ZopTypeDescription* description) {
  constexpr u32 kTypeAt = 1, kLengthAt = 2, kRestAt = 6;
  u8 bytes[kRestAt + sizeof description->type_id];
  if (const GetCode failure = read_bytes(handle, length, bytes)) return failure;
  description->desc_kind = kDescribedPlainly;
  description->desc_type = bytes[kTypeAt];
  description->desc_length = get32(bytes + kLengthAt);
  if (id == kIdDecimalType) {
    description->desc_kind = kDescribedWithDecimals;
    description->decimals = get32(bytes + kRestAt);
  } else if (id == kIdComplexType) {
    description->desc_kind = kDescribedByTypeId;
    std::copy(bytes + kRestAt, std::end(bytes), description->type_id.begin());
  }
  return ZOPGET_OK;
}

GetCode read_field_list(ZopCntl& connection, u32 length, ZopTypeDescription* description) {
  OwnedBytes& scratch = connection.scratch;
  const GetCode result = length <= scratch.length ? zopget_read(connection, scratch.data, length)
                                                  : read_owned(connection, scratch, length);
  if (result != ZOPGET_OK) return result;
  if (const GetCode failure = zop_check_description(connection.handle, {scratch.data, length})) {
    return failure;
  }
  *description = {.desc_kind = kDescribedByPartner,
                  .desc_type = ZOPTYPE_STRUCTURE,
                  .fields = scratch.data,
                  .fields_size = length};
  return ZOPGET_OK;
}

// ---- Names -------------------------------------------------------------------------------------
GetCode read_wide_name(ZOP_HANDLE handle, ZopRecvDesc& descriptor, u32 length) {
  u32 received = 0;
  const GetCode result = zop_getdata_buffer(handle, descriptor.name2, sizeof descriptor.name,
                                            ZOPTYPE_WSTRING, length, &received);
  descriptor.name2_length = received / sizeof(VEM_UC);
  descriptor.name2[descriptor.name2_length] = 0;
  if (result != ZOPGET_OK || descriptor.name2_length <= kLongestParameterName) return result;
  return partner_fault(handle, u"CALL_FUNCTION_NAME_TOO_LONG", {length});
}

GetCode read_object(ZOP_HANDLE handle, ZopRecvDesc& descriptor, u32 length) {
  ZopValueInfo value;
  descriptor.object_id = nullptr;
  zop_valinfo_init(&value, &descriptor.object_id, sizeof descriptor.object_id, ZOPTYPE_STUB);
  return RotGetObjectFromId(handle, &value, length);
}

GetCode read_name(ZopCntl& connection, ZopRecvDesc& descriptor, u32 length, u32 id) {
  const ZOP_HANDLE handle = connection.handle;
  if (descriptor.drops_values()) return zopget_read(connection, nullptr, length);
  switch (id) {
    case kIdParameterName:
    case kIdTableName:
      descriptor.name_kind = kNamedByText;
      return read_name_text(connection, descriptor.name, length, &descriptor.name_length);
    case kIdWideParameterName:
    case kIdWideTableName:
      descriptor.name_kind = kNamedByWideText;
      return read_wide_name(handle, descriptor, length);
    case kIdParameterIndex:
    case kIdTableIndex:
      descriptor.name_kind = kNamedByIndex;
      return read_integer(handle, length, &descriptor.param_id);
    case kIdMethodName:
    case kIdGetPropertyName:
    case kIdSetPropertyName:
      descriptor.name_kind = static_cast<NameKind>(kNamedMethod + (id - kIdMethodName));
      return read_wide_name(handle, descriptor, length);
    case kIdObject:
      descriptor.name_kind = kNamedObject;
      return read_object(handle, descriptor, length);
    case kIdMemberId:
      return read_integer(handle, length, &descriptor.member_id);
    case kIdCallFlags:
      return read_integer(handle, length, &descriptor.item_count);
    default:
      return zopget_read(connection, nullptr, length);
  }
}

void trace_table_name(const ZopCntl& connection, const ZopRecvDesc& descriptor) {
  if (descriptor.name_kind == kNamedByText) {
    const TextView name(descriptor.name, descriptor.name_length);
    delta_trace_at(connection, 2, kDeltaGetName, 0, name);
  } else if (descriptor.name_kind == kNamedByIndex) {
    delta_trace_at(connection, 2, kDeltaGetPosition, 0, descriptor.param_id);
  } else {
    delta_trace_at(connection, 2, kDeltaGetWideName, 0);
  }
}

GetCode still_there(ConnectionRef connection) {
  return zop_check_still_open(connection) == ZOPIO_OK ? ZOPGET_OK : ZOPGET_READ_ERROR;
}

// ---- Values of any length ----------------------------------------------------------------------
// resize(size) is as for read_growing, and is called at least once; size 0 may answer null.
template <class Resize>
GetCode read_resizing(ZopCntl& connection, u32 length, bool scrambled, Resize resize) {
  u32 seed = 0;
  ZopReadSource source = {connection.handle};
  if (const GetCode failure = scrambled ? read_seed(&source, &length, &seed) : ZOPGET_OK) {
    return failure;
  }
  constexpr u32 kLongestValue = 0x7FFFFFFF;
  if (length > kLongestValue) return ZOPGET_NO_MEMORY;
  u8* bytes = nullptr;
  const GetCode result =
      read_growing(connection, length, [&](u32 size) { return bytes = resize(size); });
  if (result != ZOPGET_OK || length == 0) {
    resize(0);
  } else if (scrambled) {
    ox_scramble(bytes, length, seed);
  }
  return result;
}

// A program that is asked for each name sees the repetition, and may have taken the first string.
bool store_string(ZopRecvDesc& descriptor, void* target, u8* string) {
  std::vector<void*>& filled = descriptor.filled_strings;
  if (std::ranges::find(filled, target) != filled.end()) {
    void* earlier;
    std::memcpy(&earlier, target, sizeof earlier);
    std::free(earlier);
  } else if (!descriptor.dynamic) {
    try {
      filled.push_back(target);
    } catch (const std::bad_alloc&) {
      return false;
    }
  }
  std::memcpy(target, &string, sizeof string);
  return true;
}

GetCode read_c_string(ZopCntl& connection, ZopRecvDesc& descriptor, void* target, u32 length,
                      bool scrambled) {
  const ZOP_HANDLE handle = connection.handle;
  u8* string = nullptr;
  GetCode result = read_resizing(connection, length, scrambled, [&](u32 size) {
    auto* resized = static_cast<u8*>(std::realloc(string, size + 1));
    if (resized) (string = resized)[size] = 0;
    return resized;
  });
  if (result == ZOPGET_OK) {
    if (string && store_string(descriptor, target, string)) return ZOPGET_OK;
    result = ZOPGET_NO_MEMORY;
  }
  std::free(string);
  if (result == ZOPGET_NO_MEMORY) {
    zop_error_printf(handle, u"Error [%u]: Could not alloc memory for String\n", handle);
    zop_error_printf(handle, u"Error: Filed is %.*s\n\n", descriptor.name_length, descriptor.name);
  }
  return result;
}

GetCode read_xstring(ZopCntl& connection, ZOP_XSTRING* string, u32 length, bool scrambled) {
  return read_resizing(connection, length, scrambled, [&](u32 size) {
    return ZopResizeXStringU(string, static_cast<i32>(size)) == ZOP_OK ? string->data : nullptr;
  });
}

GetCode read_blob(ZopCntl& connection, ZOP_BLOB* blob, u32 length, bool scrambled) {
  check_blob(blob);
  const GetCode result = read_resizing(connection, length, scrambled, [&](u32 size) {
    return resize_blob_buffer(blob, size) ? blob->data : nullptr;
  });
  const bool is_foreign_text = result == ZOPGET_OK && blob->subkind == ZOPTYPE_CHAR &&
                               blob->length != 0 && connection.format.code_page_differs;
  if (!is_foreign_text) return result;

  const u32 count = blob->length;
  if (!resize_blob_buffer(blob, static_cast<u32>(converted_size(connection, count)))) {
    return ZOPGET_NO_MEMORY;
  }
  // It travels as it lies in memory: in 16-bit units also from a Unicode program that still speaks
  // a narrow code page, as it does until both have agreed on Unicode.
  const bool has_units = connection.format.first_char_size == sizeof(VEM_UC);
  ZopValueInfo text;
  zop_valinfo_init(&text, blob->data, blob->length, has_units ? ZOPTYPE_WIDE_2 : ZOPTYPE_CHAR);
  text.received = count;
  const GetCode conversion = zop_convert(connection.handle, &text);
  blob->length = text.received;
  return conversion;
}

// To a partner of another character size wide texts are written as all others.
bool is_narrowed_wide_text(const PartnerFormat& format, u32 type) {
  return is_wide_text_type(type) && format.char_size != sizeof(VEM_UC);
}

GetCode read_narrowed_wide_text(ZopReadSource* source, const ZopValueInfo& value, u32 length,
                                ReadMode mode) {
  ZopValueInfo text;
  zop_valinfo_init(&text, value.address, value.capacity, ZOPTYPE_CHAR);
  if (const GetCode failure = zop_getdata(source, &text, length, mode)) return failure;
  if (value.type == ZOPTYPE_WSTRING && value.address) {
    std::memset(static_cast<u8*>(value.address) + text.received, 0, text.capacity - text.received);
  }
  return ZOPGET_OK;
}

GetCode read_value(ZopCntl& connection, ZopRecvDesc& descriptor, ZopValueInfo& value, u32 length,
                   bool scrambled) {
  if (!value.address || !holds_address(value.type)) [[likely]] {
    if (value.type == ZOPTYPE_CHAR) value.no_convert = connection.conversion.off;
    ZopReadSource source = {connection.handle};
    const ReadMode mode = scrambled ? kReadScrambled : kReadPlain;
    return is_narrowed_wide_text(connection.format, value.type)
               ? read_narrowed_wide_text(&source, value, length, mode)
               : zop_getdata(&source, &value, length, mode);
  }
  switch (value.type) {
    case ZOPTYPE_STRING:
      return read_c_string(connection, descriptor, value.address, length, scrambled);
    case ZOPTYPE_XSTRING:
      return read_xstring(connection, static_cast<ZOP_XSTRING*>(value.address), length, scrambled);
    case ZOPTYPE_BLOB:
      return read_blob(connection, static_cast<ZOP_BLOB*>(value.address), length, scrambled);
    case ZOPTYPE_ITAB:  // these have containers of their own
    case ZOPTYPE_XMLDATA:
      return partner_fault(connection.handle, u"CALL_FUNCTION_ILLEGAL_DATA_TYP", {value.type});
    default:
      return RotGetObjectFromId(connection.handle, &value, length);
  }
}

void trace_received(ZOP_HANDLE handle, const ZopRecvDesc& descriptor, const ZopValueInfo& value) {
  const ZOP_PARAMETER parameters[2] = {
      {descriptor.name, descriptor.name_length, value.type, value.capacity, value.address}};
  zop_trc_function(handle, u"ZopGetDynamicData", u"Received ...", parameters, nullptr, nullptr,
                   nullptr);
}

bool is_conversion_failure(GetCode code) {
  return code == ZOPGET_CONVERSION || code == ZOPGET_FIELD_CONVERSION ||
         code == ZOPGET_STRUCTURE_CONVERSION;
}

[[gnu::cold]] GetCode wrong_sort(ZOP_HANDLE handle, bool is_table, const ZopValueInfo& value) {
  zop_error_printf(handle,
                   u"ZOP %s> CALL_FUNCTION_ILLEGAL_P_TYPE expected: %s; received: %u Parameter",
                   is_table ? u"tab_search_init" : u"ox_zopfvalue",
                   is_table ? u"tab" : u"imp, exp, chg", value.kind);
  return partner_fault(handle, u"CALL_FUNCTION_ILLEGAL_P_TYPE", {u32{value.kind}});
}

}  // namespace

GetCode zop_read_param_type(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 length, u32 id) {
  if (descriptor->drops_values()) return zopget_read(handle, nullptr, length);
  if (id == kIdParameterKind) return read_integer(handle, length, &descriptor->param_kind);
  if (id < kIdElementaryType || id > kIdStructureDescription) return ZOPGET_OK;
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return not_referenced(handle, u"zop_read_param_type");

  forget_parameter_type(*connection, *descriptor);
  ZopTypeDescription& description = descriptor->parameter_description = {};
  const GetCode result = id == kIdStructureDescription
                             ? read_field_list(*connection, length, &description)
                             : read_short_description(handle, length, id, &description);
  if (result == ZOPGET_OK) publish(*connection, description);
  return result;
}

void forget_parameter_type(ZopCntl& connection, ZopRecvDesc& descriptor) {
  descriptor.param_kind = kParameterUnspecified;
  descriptor.parameter_description.desc_kind = kNotDescribed;
  if (connection.type_information.data) publish(connection, {});
}

GetCode zop_read_param_name(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 length, u32 id) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return not_referenced(handle, u"zop_read_param_name");
  descriptor->name_length = 0;
  if (const GetCode failure = read_name(*connection, *descriptor, length, id)) return failure;
  descriptor->delta_id = descriptor->delta_reg_flags = descriptor->used_length = 0;
  descriptor->table_entry = nullptr;
  descriptor->delta_state = kOrdinaryReceive;

  if (id == kIdTableName || id == kIdTableIndex || id == kIdWideTableName) {
    descriptor->param_kind = kParameterTable;
    trace_table_name(*connection, *descriptor);
  } else if (descriptor->named && (id == kIdObject || (id >= kIdMethodName && id < kIdMemberId))) {
    const ConnectionRef ref = ConnectionRef::of(*connection);
    descriptor->named(descriptor);
    return still_there(ref);
  }
  return ZOPGET_OK;
}

GetCode zop_read_requested_param(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 length) {
  const GetCode result = zop_read_param_name(handle, descriptor, length, kIdParameterName);
  if (result != ZOPGET_OK || !descriptor->find) return result;
  constexpr u32 kRequested = 2;
  const ConnectionRef ref = ConnectionRef::of(*zop_get_cntl(handle));
  const u32 kind = std::exchange(descriptor->param_kind, kRequested);
  ZopValueInfo unused = {};
  descriptor->find(descriptor, &unused, kRequested);
  descriptor->param_kind = kind;
  return still_there(ref);
}

void note_misfit(const ZopRecvDesc& descriptor) {
  const TextView name(descriptor.name, descriptor.name_length);
  zop_set_message(u"The received parameter %s does not fit its place", zop_shown_line(name).data());
}

GetCode find_target(ZopCntl& connection, ZopRecvDesc& descriptor, bool is_table,
                    ZopValueInfo* value, bool* wanted) {
  const ConnectionRef ref = ConnectionRef::of(connection);
  *value = {};
  descriptor.table_entry = nullptr;
  *wanted = descriptor.find && descriptor.find(&descriptor, value, descriptor.param_kind) == 0;
  if (const GetCode failure = still_there(ref)) return failure;
  forget_parameter_type(connection, descriptor);

  const int letter = is_table ? u'T' : u'P';
  if (!*wanted) {
    ZOP_TRACE(connection, u"***Discarding unrequested %c:%.*s\n", letter, descriptor.name_length,
              descriptor.name);
    *value = {};
    descriptor.table_entry = nullptr;
    return ZOPGET_OK;
  }
  ZOP_TRACE(connection, u"Receiving %c:%.*s\n", letter, descriptor.name_length, descriptor.name);

  // Whatever stands for a table must be one, and no value may be written over a table's header.
  const bool found_table = descriptor.table_entry || value->description.resolved;
  if (is_table) {
    const bool fits = value->kind == kParameterTable ||
                      (value->kind == kParameterUnspecified && (found_table || !value->address));
    return fits ? ZOPGET_OK : wrong_sort(ref.handle, true, *value);
  }
  const bool is_scalar = value->kind == kParameterUnspecified ||
                         (value->kind >= kParameterImport && value->kind <= kParameterChanging);
  if (!is_scalar) return wrong_sort(ref.handle, false, *value);
  return found_table ? partner_fault(ref.handle, u"CALL_FUNCTION_ILLEGAL_DATA_TYP", {value->type})
                     : ZOPGET_OK;
}

GetCode ox_zopfvalue(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 length, bool scrambled) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return not_referenced(handle, u"ox_zopfvalue");
  ZopTypeDescription& current = descriptor->current;
  if (current.desc_kind == kNotDescribed) {
    current.desc_type = ZOPTYPE_NULL;
    current.desc_length = length;
  }
  ZopValueInfo value;
  bool wanted;
  if (const GetCode failure = find_target(*connection, *descriptor, false, &value, &wanted)) {
    return failure;
  }
  if (const GetCode failure = read_value(*connection, *descriptor, value, length, scrambled)) {
    if (is_conversion_failure(failure)) {
      ZOP_TRACE(handle, u"Error: Could not convert contents for scalar field %.*s\n\n",
                descriptor->name_length, descriptor->name);
      zop_set_field_name(descriptor->name, descriptor->name_length);
    } else if (failure == ZOPGET_BAD_PARAMETER) {
      note_misfit(*descriptor);
    }
    return failure;
  }
  if (descriptor->dynamic && value.address && zop_is_trace_on(*connection)) {
    trace_received(handle, *descriptor, value);
  }
  if (value.move && value.move(value.move_context, &current.desc_kind) != 0) {
    OX_RAISE(u"ZOP_MOVE_ERROR", u"cannot move parameter");
  }
  current.desc_kind = kNotDescribed;
  return ZOPGET_OK;
}

void free_received_strings(ZopRecvDesc& descriptor) {
  for (void* const place : descriptor.filled_strings) {
    void* string;
    std::memcpy(&string, place, sizeof string);
    std::free(string);
    std::memset(place, 0, sizeof string);
  }
  descriptor.filled_strings.clear();
}

GetCode RotGetObjectFromId(ZOP_HANDLE handle, ZopValueInfo* value, u32 length) {
  Uuid id;
  if (const GetCode failure = read_bytes(handle, length, id)) return failure;
  const ZopCallHooks& hooks = zop_call_hooks;
  if (!value->address) return ZOPGET_OK;
  const ConnectionRef ref = ConnectionRef::of(*zop_get_cntl(handle));
  void* object;
  u32 type;
  const u32 failure = hooks.find_object(handle, id, value->type, &object, &type);
  if (const GetCode end = still_there(ref)) return end;
  if (failure != 0) return failure == kNoMemoryForObject ? ZOPGET_NO_MEMORY : ZOPGET_OK;
  if (type != value->type) return ZOPGET_OK;
  const bool fits = hooks.store_object(type, value->address, value->capacity, object) == 0;
  if (const GetCode end = still_there(ref)) return end;
  if (!fits) OX_RAISE(u"CALL_FUNCTION_ILLEGAL_OBJECT_SIZE", value->capacity);
  return ZOPGET_OK;
}

u32 zop_container_hook(ZOP_HANDLE, ZopRecvDesc* descriptor, u32 id, u32) {
  descriptor->mark_seen |= id == kIdReceiveMark;
  descriptor->parameters_begun |= id == kIdParametersBegin;
  return 1;
}
