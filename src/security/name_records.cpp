#include "security/name_records.h"

#include <algorithm>
#include <cstring>

#include "base/big_endian.h"
#include "security/security_errors.h"

namespace {

constexpr char kTraceModule[] = "qapxxall";

struct PrintableType {
  QapNameType type;
  char letter;
};

constexpr PrintableType kPrintableTypes[] = {
    {QAP_NT_NULL, 'n'}, {QAP_NT_USER, 'u'}, {QAP_NT_SERVICE, 's'}, {QAP_NT_PRINCIPAL, 'p'},
    {QAP_NT_X, 'x'},    {QAP_NT_Y, 'y'},    {QAP_NT_Z, 'z'},
};

// The first type that the adapter offers and whose letter and OID fit; QAP_NT_NONE without one.
template <class Fits>
QapNameType offered_type(Fits fits) REQUIRES(qap_lock) {
  for (const auto [type, letter] : kPrintableTypes) {
    const gss_OID oid = qap.adapter->name_types[type];
    if (oid != nullptr && fits(letter, *oid)) return type;
  }
  return QAP_NT_NONE;
}

std::string_view without_blanks(std::string_view text) {
  constexpr std::string_view kBlanks = " \t\r\n";
  text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
  return text.substr(0, text.find_last_not_of(kBlanks) + 1);
}

// "p:name" or "p/mechanism:name"
i32 parse_printable(std::string_view text, QapNameRec* record) REQUIRES(qap_lock) {
  if (text.size() < kQapNamePrefix) return QAPERR_BAD_NT_PREFIX;
  std::string_view name = text.substr(kQapNamePrefix);
  if (text[1] == '/' && !name.empty()) {
    const std::size_t colon = name.find(':');
    if (colon == name.npos) return QAPERR_BAD_MECH_PREFIX;
    if (colon != 0 && name.substr(0, colon) != qap.adapter->short_name) return QAPERR_UNKNOWN_MECH;
    name.remove_prefix(colon + 1);
    if (name.empty()) return QAPERR_INVALID_NAME;
  } else if (text[1] != ':') {
    return QAPERR_BAD_NT_PREFIX;
  }
  const QapNameType type = offered_type([&](char letter, auto&) { return letter == text[0]; });
  return QapPSetName(type, name.data(), name.size(), record);
}

i32 store_key(std::span<const u8> exported_name, QapNameRec* record) REQUIRES(qap_lock) {
  record->key_length = 0;
  if (exported_name.empty()) {
    QAP_TRACE_ERROR("%s(): setting an empty name? expect trouble!\n", "QapPSetName");
  }
  if (kQapNamePrefix + exported_name.size() >= kQapAclKeySize) return QAPERR_NAME_TOO_LONG;
  put16(record->key_bytes, qap.adapter->info.id);
  *std::ranges::copy(exported_name, record->key_bytes + kQapNamePrefix).out = 0;
  record->key_length = kQapNamePrefix + static_cast<u32>(exported_name.size());
  return QAP_OK;
}

// An exported name (RFC 2743, 3.2) is 04 01, the mechanism behind a length of two bytes, and the
// name behind one of four. Kerberos reads beyond a name whose length is too large, and aborts the
// process over bytes that are left. It also takes 04 02, with attributes to be parsed, which no key
// has.
bool is_exported_name(std::span<const u8> bytes) {
  if (bytes.size() < 2 || get16(bytes.data()) != 0x0401) return false;
  u64 end = 2;
  for (const u64 length_bytes : {2, 4}) {
    if (end + length_bytes > bytes.size()) return false;
    end += length_bytes + (length_bytes == 2 ? get16(&bytes[end]) : get32(&bytes[end]));
  }
  return end == bytes.size();
}

GssStatus canonicalize(GssName* name) REQUIRES(qap_lock) {
  GssName canonical;
  const GssStatus status =
      gss().canonicalize_name(name->get(), qap.adapter->mechanism, canonical.out());
  if (status.complete()) *name = std::move(canonical);
  return status;
}

}  // namespace

std::string_view QapPTrimQuotes(std::string_view text) {
  text = without_blanks(text);
  const bool quoted =
      text.size() >= 2 && text.front() == text.back() && (text[0] == '"' || text[0] == '\'');
  return quoted ? without_blanks(text.substr(1, text.size() - 2)) : text;
}

i32 QapPImportPrName(QAP_HDL* session, const char* caller, const char* text, u32 length,
                     QapNameRec* record) {
  const QapArgument input = QapArgument::text("name", text, length);
  const i32 code = parse_printable(QapPTrimQuotes(input.as_text()), record);
  if (code == QAP_OK) return code;
  return capture_error(session, code, caller, "QapPImportPrName() parsing error", input);
}

i32 QapPAclKeyToRec(std::span<const u8> key, QapNameRec* record) {
  if (key.size() < kQapNamePrefix) return QAPERR_INVALID_NAME;
  if (get16(key.data()) != static_cast<u16>(qap.adapter->info.id)) return QAPERR_UNKNOWN_MECH;
  return store_key(key.subspan(kQapNamePrefix), record);
}

i32 QapPSetName(u32 type, const void* bytes, std::size_t length, QapNameRec* record) {
  if (type == QAP_NT_EXPORTED) return store_key({static_cast<const u8*>(bytes), length}, record);
  const auto* const row = std::ranges::find(kPrintableTypes, type, &PrintableType::type);
  if (row == std::end(kPrintableTypes)) return QAPERR_INVALID_NAMETYPE;
  if (kQapNamePrefix + length >= kQapNameSize) return QAPERR_NAME_TOO_LONG;
  // The text would end there, and be another's name.
  if (length != 0 && std::memchr(bytes, 0, length) != nullptr) return QAPERR_INVALID_NAME;
  record->type = type;
  record->text[0] = row->letter;
  record->text[1] = ':';
  *std::copy_n(static_cast<const char*>(bytes), length, record->text + kQapNamePrefix) = 0;
  return QAP_OK;
}

i32 QapPSetNewName(QAP_HDL* session, QapNameRec* record, const void* input, u32 length,
                   bool is_acl_key) {
  const auto* const text = static_cast<const char*>(input);
  if (length == 0 && !is_acl_key && text != nullptr) length = static_cast<u32>(std::strlen(text));
  if (length == 0) {
    *record = {};
    return QAP_OK;
  }
  if (input == nullptr) return QAPERR_FUNC_ARGS;
  // Callers rely on: a text that begins like an exported name is taken for a key, though keys begin
  // with their adapter's id.
  is_acl_key = is_acl_key || (length >= 3 && text[0] == 4 && text[1] == 1);

  QapNameRec fresh;
  GssName name;
  i32 code = is_acl_key ? QapPAclKeyToRec({static_cast<const u8*>(input), length}, &fresh)
                        : QapPImportPrName(session, __func__, text, length, &fresh);
  if (code == QAP_OK) code = QapPGSSImportName(session, fresh, &name);
  if (code == QAP_OK) code = QapPExportGSSName(session, &name, &fresh, false, true);
  if (code == QAP_OK) *record = fresh;
  return code;
}

i32 QapPGSSImportName(QAP_HDL* session, const QapNameRec& record, GssName* name) {
  name->reset();
  if (record.empty()) return QAP_OK;
  // Here, because anybody may have made the key.
  if (record.has_key() && !is_exported_name(record.key().subspan(kQapNamePrefix))) {
    return QAPERR_INVALID_NAME;
  }
  const QapArgument input = record.has_key()
                                ? QapArgument::bytes("name", record.key().subspan(kQapNamePrefix))
                                : QapArgument::text("name", record.text + kQapNamePrefix);
  const gss_buffer_desc bytes = {record.has_key() ? input.length : input.as_text().size(),
                                 input.value};
  const gss_OID type = qap.adapter->name_types[record.has_key() ? QAP_NT_EXPORTED : record.type];

  const char* gss_call = "gss_import_name";
  GssStatus status = gss().import_name(&bytes, type, name->out());
  if (status.complete() && !record.has_key()) {  // an exported name is canonical already
    gss_call = "gss_canonicalize_name";
    status = canonicalize(name);
  }
  if (status.complete()) return QAP_OK;
  capture_gss_error(session, QAPERR_GSSAPI, __func__, gss_call, status, "Import of a name failed",
                    input);
  name->reset();
  return QAPERR_GSSAPI;
}

i32 QapPExportGSSName(QAP_HDL* session, GssName* name, QapNameRec* record, bool canonicalise,
                      bool display) {
  record->key_length = 0;
  GssBuffer exported;
  const char* gss_call = "gss_canonicalize_name";
  GssStatus status = canonicalise ? canonicalize(name) : GssStatus{};
  if (status.complete()) {
    gss_call = "gss_export_name";
    status = gss().export_name(name->get(), exported.out());
  }
  if (!status.complete()) {
    return capture_gss_error(session, QAPERR_GSSAPI, __func__, gss_call, status, nullptr,
                             QapArgument::text("name", record->text));
  }
  const i32 code = store_key(bytes_of(exported.get()), record);
  return code == QAP_OK && display ? QapPDisplayGSSName(session, name->get(), record) : code;
}

i32 QapPDisplayGSSName(QAP_HDL* session, gss_name_t name, QapNameRec* record) {
  if (name == nullptr) {
    QAP_TRACE_ERROR("%s(): Huh? Got a NULL name!\n", __func__);
    return QAPERR_INTERNAL;
  }
  GssBuffer displayed;
  gss_OID oid = nullptr;
  if (const GssStatus status = gss().display_name(name, displayed.out(), &oid);
      !status.complete()) {
    return capture_gss_error(session, QAPERR_GSSAPI, __func__, "gss_display_name", status,
                             "Conversion to printable name failed");
  }
  const auto* const text = static_cast<const char*>(displayed.get().value);
  const std::size_t length = displayed.get().length;
  const auto traced_length = static_cast<i32>(std::min<std::size_t>(length, 260));
  if (length == 0) {
    QAP_TRACE_ERROR("%s(): Huh? no printable name!\n", __func__);
  } else if (oid == nullptr) {
    QAP_TRACE_ERROR("%s(): Huh? no nametype OID for '%.*s'!\n", __func__, traced_length, text);
  } else if (const u32 type = offered_type([&](char, auto& offered) { return offered == *oid; })) {
    return QapPSetName(type, text, length, record);
  } else {
    QAP_TRACE_ERROR("%s(): Huh? Unregcognized nametype OID for '%.*s'!\n", __func__, traced_length,
                    text);
  }
  return QAPERR_STRANGE_GSSAPI;
}

i32 QapPCompareXPName(const QapNameRec& a, const QapNameRec& b, bool* match) {
  *match = false;
  if (!a.has_key() || !b.has_key()) {
    QAP_TRACE_ERROR("%s(): Bug?! defect xp_name\n", __func__);
    return QAPERR_INTERNAL;
  }
  *match = std::ranges::equal(a.key(), b.key());
  return QAP_OK;
}
