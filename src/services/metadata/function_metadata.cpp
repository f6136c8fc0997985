#include "services/metadata/function_metadata.h"

#include "api/library_calls.h"
#include "call/api_entry.h"
#include "core/last_error.h"
#include "services/metadata/field_layout.h"
#include "services/metadata/metadata_rows.h"

namespace {

constexpr VEM_UC kGetInterface[] = u"ZOP_GET_FUNCTION_INTERFACE";

constexpr VEM_UC kImportClass = u'I';
constexpr VEM_UC kTableClass = u'T';
constexpr VEM_UC kExceptionClass = u'X';

constexpr i64 kParameterAlignment = 8;
using Lengths = PerLayout<i64>;
constexpr Lengths kPointerLengths = {8, 8, 8};

// ---- The area of parameters ---------------------------------------------------------------------

// The area then holds a pointer or a handle.
bool lies_elsewhere(const ZOP_U_FUNINT& row) {
  return row.paramclass == kTableClass || TextView(u"ghvy").find(row.exid) != TextView::npos;
}

class ParameterArea {
 public:
  // False for a length that is negative or leads beyond the largest offset.
  bool place(ZOP_U_FUNINT& row, const Lengths& lengths) {
    for (u32 i = 0; i < kLayoutCount; ++i) {
      const i64 offset = zop_meta_roundup(ends_[i], kParameterAlignment);
      if (lengths[i] < 0 || offset + lengths[i] > kLargestOffset) return false;
      const Place place = place_of(row, kCharSizes[i]);
      place.offset = static_cast<i32>(offset);
      place.length = static_cast<i32>(lengths[i]);
      ends_[i] = offset + lengths[i];
    }
    return true;
  }

 private:
  Lengths ends_ = {};
};

// From the one length that the partner has told, which counts its own characters' bytes.
Lengths lengths_of(const ZOP_U_FUNINT& row, i64 length, u32 partner_char_size) {
  if (lies_elsewhere(row)) return kPointerLengths;
  if (row.exid == u' ') length = kPointerLengths[0];
  const i64 wide = partner_char_size == 1 ? 2 * length : length;
  switch (row.exid) {
    case u'C':
    case u'N':
      return {partner_char_size == 2 ? length / 2 : length, wide, 2 * wide};
    case u'D':
      return {8, 16, 32};
    case u'T':
      return {6, 12, 24};
    case u' ':
    case u'u':
      return {length, wide, 2 * wide};
    default:
      bool missing;
      zop_meta_type_index(row.exid, &missing);
      return missing ? Lengths{length, wide, 2 * wide} : Lengths{length, length, length};
  }
}

// ---- The trace ----------------------------------------------------------------------------------

void trace_interface(const VEM_UC* label, const FunctionName& function, ITAB_H table) {
  const auto width = [](const auto& field) { return static_cast<i32>(name_in(field).size()); };
  i32 parameter = 0, tabname = 0, fieldname = 0;
  for (const ZOP_U_FUNINT& row : rows_of<const ZOP_U_FUNINT>(table)) {
    parameter = std::max(parameter, width(row.parameter));
    tabname = std::max(tabname, width(row.tabname));
    fieldname = std::max(fieldname, width(row.fieldname));
  }
  zop_trace_printf(u"*> %s(%s): \n", label, function.text);
  zop_trace_printf(u"\n  %-*.*s:%-*.*s-%-*.*s\tT Dec. Len.1 Off.1 Len.2 Off.2 Optional\n%s\n",
                   parameter, parameter, u"Parameter", tabname, tabname, u"Table", fieldname,
                   fieldname, u"Field", kTraceRule);
  for (const ZOP_U_FUNINT& row : rows_of<const ZOP_U_FUNINT>(table)) {
    zop_trace_printf(u"%c:%-*.*s:%-*.*s-%-*.*s", row.paramclass, parameter, parameter,
                     row.parameter, tabname, tabname, row.tabname, fieldname, fieldname,
                     row.fieldname);
    zop_trace_printf(u"\t%c   %2d  %4d  %4d  %4d  %4d %c:%-21.*s\n", row.exid, row.decimals,
                     row.length_b1, row.offset_b1, row.length_b2, row.offset_b2, row.optional,
                     width(row.default_value), row.default_value);
  }
}

ZOP_RC refuse_length(const ApiEntry& entry, const FunctionName& function, u32 line,
                     const ZOP_U_FUNINT& row, ZOP_RC code) {
  zop_clear_last_failure();
  zop_set_message_quiet(u"Invalid length of parameter %.30s", row.parameter);
  zop_error_printf(entry.handle, u"%s, %s line %d %.30s Invalid length\n", entry.name,
                   function.text, line, row.parameter);
  return code;
}

// ---- Asking the partner -------------------------------------------------------------------------

template <class Received>
void copy_description(const Received& from, ZOP_U_FUNINT& row) {
  row.paramclass = from.paramclass;
  set_padded(row.parameter, text_of(from.parameter));
  set_padded(row.tabname, text_of(from.tabname));
  set_padded(row.fieldname, text_of(from.fieldname));
  row.exid = from.exid;
  row.position = from.position;
  row.decimals = from.decimals;
  set_padded(row.default_value, text_of(from.default_value));
  row.optional = u' ';
  if constexpr (std::is_same_v<Received, ZOP_FUNINT>) {
    set_padded(row.paramtext, text_of(from.paramtext));
    row.optional = from.optional;
  }
}

// What a partner leaves unsaid.
void complete(ZOP_U_FUNINT& row, i32 length, const ZopCntl& connection) {
  if (row.paramclass == kExceptionClass) {
    row.exid = u' ';
  } else if (row.paramclass != kTableClass && row.exid == u' ' && length != 0) {
    row.exid = u'u';
  }
  if (is_release_below(connection, u'5') && row.paramclass == kImportClass &&
      row.optional == u' ' && !name_in(row.default_value).empty()) {
    row.optional = u'X';
  }
}

template <class Received>
ZOP_RC read_interface(const ApiEntry& entry, RowKind kind, const FunctionName& function,
                      ITAB_H result, VEM_UC** exception) {
  ZOP_TYPEHANDLE type;
  if (const ZOP_RC rc = zop_meta_row_type(kind, &type)) return rc;
  const OwnedTable received = new_table_of<Received>(u"ZOP_FUNINT");
  if (!received) return ZOP_MEMORY_INSUFFICIENT;
  const ZOP_PARAMETER sent[] = {text_parameter(u"FUNCNAME", function.text), ZOP_PARAM_END};
  ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"PARAMS", type, sizeof(Received), received.get()),
                        ZOP_TABLE_END};
  const ZOP_RC rc = ZopCallReceiveU(entry.handle, kGetInterface, sent, nullptr, tables, exception);
  if (rc != ZOP_OK) return rc;
  const ZopCntl* const connection = entry.ref.get();
  if (connection == nullptr) return ZOP_CLOSED;

  ParameterArea area;
  for (const Received& from : rows_of<const Received>(received.get())) {
    ZOP_U_FUNINT* const row = append_row<ZOP_U_FUNINT>(result);
    if (row == nullptr) return ZOP_MEMORY_INSUFFICIENT;
    copy_description(from, *row);
    complete(*row, from.intlength, *connection);
    if (row->paramclass == kExceptionClass) continue;
    if (!area.place(*row, lengths_of(*row, from.intlength, connection->format.char_size))) {
      return refuse_length(entry, function, ItFillU(result), *row, ZOP_FAILURE);
    }
  }
  return ZOP_OK;
}

// The form of the rows depends on the release, which the partner tells with its first reply. Only a
// system is probed for it: a program may serve no second call, and its form is the present one.
bool has_rows_of_release_3(const ApiEntry& entry, const FunctionName& function) {
  const PartnerIdentity& partner = entry.connection->partner;
  if (is_unset(partner.release)) {
    if (partner.kind[0] == u'E' || partner.kind[0] == u'R') return false;
    zop_meta_probe_function(entry.handle, function.text);
  }
  const ZopCntl* const connection = entry.ref.get();
  return connection != nullptr && is_release_below(*connection, u'4');
}

ZOP_RC get_interface(const ApiEntry& entry, const FunctionName& function, ITAB_H* parameters,
                     VEM_UC** exception) {
  const bool is_release_3 = has_rows_of_release_3(entry, function);
  if (entry.ref.get() == nullptr) return ZOP_CLOSED;

  OwnedTable result = new_table_of<ZOP_U_FUNINT>(u"ZOP_U_FUNINT");
  if (!result) return ZOP_MEMORY_INSUFFICIENT;
  const ZOP_RC rc = is_release_3 ? read_interface<ZOP_FUNINT_3X>(entry, RowKind::kFunint3x,
                                                                 function, result.get(), exception)
                                 : read_interface<ZOP_FUNINT>(entry, RowKind::kFunint, function,
                                                              result.get(), exception);
  if (rc != ZOP_OK) return rc;
  if (entry.traced) trace_interface(entry.name, function, result.get());
  *parameters = result.release();
  return ZOP_OK;
}

// ---- Placing a program's rows anew --------------------------------------------------------------

bool check_letter(const ApiEntry& entry, const FunctionName& function, u32 line,
                  const ZOP_U_FUNINT& row) {
  bool missing;
  zop_meta_type_index(row.exid, &missing, /*tolerate=*/true);
  if (!missing || row.paramclass == kTableClass) return true;
  if (row.exid == u' ') {
    zop_error_printf(entry.handle, u"%s, %s line %d %.30s Exid is space\n", entry.name,
                     function.text, line, row.parameter);
  } else {
    zop_error_printf(entry.handle, u"%s, %s line %d %.30s Unknown EXID %c\n", entry.name,
                     function.text, line, row.parameter, row.exid);
  }
  return false;
}

ZOP_RC align_interface(const ApiEntry& entry, const FunctionName& function, ITAB_H table) {
  ZOP_RC rc = ZOP_OK;
  ParameterArea area;
  u32 line = 0;
  for (ZOP_U_FUNINT& row : rows_of<ZOP_U_FUNINT>(table)) {
    ++line;
    if (row.paramclass == kExceptionClass) continue;
    if (!check_letter(entry, function, line, row)) rc = ZOP_INVALID_PARAMETER;
    const Lengths own = {row.length_b1, row.length_b2, row.length_b4};
    if (!area.place(row, lies_elsewhere(row) ? kPointerLengths : own)) {
      return refuse_length(entry, function, line, row, ZOP_INVALID_PARAMETER);
    }
  }
  if (rc == ZOP_OK && entry.traced) trace_interface(entry.name, function, table);
  return rc;
}

}  // namespace

ZOP_RC zop_meta_probe_function(ZOP_HANDLE handle, const VEM_UC* function) {
  const ZOP_PARAMETER sent[] = {text_parameter(u"FUNCNAME", function), ZOP_PARAM_END};
  const ZOP_RC rc = zop_call_partner(handle, kGetInterface, sent);
  // Any other failure has ended the connection, and the program must be able to learn why.
  if (ZopThreadGlobals* const thread = zop_get_globals(); thread && rc == ZOP_EXCEPTION) {
    zop_clear_message();
    thread->exception_info = {};
    set_text(thread->error_key, u"");
  }
  return rc == ZOP_OK ? ZOP_OK : ZOP_NOT_FOUND;
}

ZOP_RC ZopGetFunctionInfoAsTableU(ZOP_HANDLE connection, const VEM_UC* function, ITAB_H* parameters,
                                  VEM_UC** exception) {
  const ApiEntry entry(connection, u"ZopGetFunctionInfoAsTable");
  if (parameters != nullptr) *parameters = nullptr;
  if (entry.refusal) return entry.answer(entry.refusal);
  if (function == nullptr || parameters == nullptr) return entry.answer(ZOP_INVALID_PARAMETER);
  VEM_UC* unread = nullptr;
  return entry.answer(
      get_interface(entry, FunctionName(function), parameters, exception ? exception : &unread));
}

ZOP_RC ZopAlignFunctionInterfaceU(ZOP_HANDLE connection, const VEM_UC* function,
                                  ITAB_H parameters) {
  const ApiEntry entry(connection, u"ZopAlignFunctionInterface");
  if (entry.refusal) return entry.answer(entry.refusal);
  if (function == nullptr || parameters == nullptr ||
      ItLengU(parameters) < offsetof(ZOP_U_FUNINT, reserved)) {
    return entry.answer(ZOP_INVALID_PARAMETER);
  }
  return entry.answer(align_interface(entry, FunctionName(function), parameters));
}
