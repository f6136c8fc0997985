#include "api/structure_installation.h"

#include <type_traits>

#include "api/library_start_stop.h"
#include "call/structure_types.h"
#include "core/call_trace.h"
#include "core/last_error.h"
#include "core/shown_texts.h"

namespace {

// ---- Checking -----------------------------------------------------------------------------------

bool check_field(const VEM_UC* structure, const VEM_UC* name, u32 type, u32 length) {
  if ((type == ZOPTYPE_CHAR || type == ZOPTYPE_NUM) && length < sizeof(VEM_UC)) {
    const VEM_UC* const indent = type == ZOPTYPE_CHAR ? u"   " : u"      ";
    zop_error_printf(0, u"\n  >Invalid entry in structure %s detected:\n", structure);
    zop_error_printf(0, u"%sentry.name   = %s\n", indent, name);
    zop_error_printf(0, u"%ssize entry.length must be a least sizeofR(%s)\n", indent,
                     type == ZOPTYPE_CHAR ? u"ZOP_CHAR" : u"ZOP_NUM");
    return false;
  }
  const u32 expected = fitting_length(type, length);
  if (length == expected) return true;
  ZOP_TRACE(0, u"\n >Invalid entry in %s structure detected.\n", structure);
  ZOP_TRACE(0, u"    Parameter length mismatch.\n");
  zop_error_printf(0, u"    entry.name =%s\n", name);
  zop_error_printf(0, u"     entry.length = %d expected %d\n\n", length, expected);
  return false;
}

template <class Element>
ZOP_RC check_fields(const VEM_UC* name, const Element* fields, u32 count) {
  for (const Element& field : std::span(fields, fields != nullptr ? count : 0)) {
    if (!check_field(zop_shown(name), zop_shown(field.name), field.type, field.length)) {
      zop_note_refusal(u"The length %u does not fit the type of field %s of structure %s",
                       field.length, zop_shown(field.name), zop_shown(name));
      return ZOP_INVALID_PARAMETER;
    }
  }
  return ZOP_OK;
}

// ---- Installing ---------------------------------------------------------------------------------

ZOP_RC refuse(const VEM_UC* api_name, const VEM_UC* reason, ZOP_RC rc = ZOP_INVALID_PARAMETER) {
  zop_error_printf(0, u"*> %s : %s\n", api_name, reason);
  zop_note_refusal(u"%s: %s", api_name, reason);
  if (rc == ZOP_MEMORY_INSUFFICIENT) zop_set_error_group(ZOP_ERROR_RESOURCE);
  return rc;
}

// build(candidate) makes the descriptor.
template <class Build>
ZOP_RC install(const VEM_UC* api_name, const VEM_UC* name, const void* fields, ZOP_TYPEHANDLE* type,
               Build build) {
  ZopTypeCandidate candidate = {};
  const DescriptorResult built = fields && type ? build(&candidate) : kDescriptorRefused;
  if (built == kDescriptorNoMemory) return refuse(api_name, u"no memory", ZOP_MEMORY_INSUFFICIENT);
  if (built == kDescriptorNotSupported) {
    return refuse(api_name, u"a field would hold an address", ZOP_CALL_NOT_SUPPORTED);
  }
  if (built != kDescriptorBuilt) return refuse(api_name, u"Wrong parameters");
  bool is_new = false;
  const ZOP_RC rc = zopInstallType(&candidate, &is_new, type);
  if (rc == ZOP_OK && zop_traces_all()) zop_trc_install_structure_done(name, is_new, *type);
  return rc;
}

template <class Element>
ZOP_RC install_flat(const VEM_UC* name, const Element* fields, u32 count, ZOP_TYPEHANDLE* type) {
  constexpr bool kHasOffsets = std::is_same_v<Element, ZOP_TYPE_ELEMENT2>;
  const VEM_UC* const api_name = kHasOffsets ? u"ZopInstallStructure2" : u"ZopInstallStructure";
  ZopInitU();
  if (zop_traces_all()) zop_trc_install_structure(name, fields, count);
  if (count == 0) {
    return refuse(api_name, kHasOffsets ? u"wrong API call : entries == 0 is not allowed"
                                        : u"entries == 0 is not allowed");
  }
  if (const ZOP_RC rc = zop_check_type_elements(name, fields, count)) {
    zop_error_printf(0, u"*> Invalid ZOP_TYPE_ELEMENT parameter <\n");
    return rc;
  }
  return install(api_name, name, fields, type, [&](ZopTypeCandidate* candidate) {
    return zop_new_struct_desc(fields, count, candidate, kHasOffsets);
  });
}

// ---- The library's own --------------------------------------------------------------------------

// clang-format off
constexpr ZOP_UNICODE_TYPE_ELEMENT kUnitDataFields[] = {
    // The first four are a transaction's id.
    {u"azopipid",   ZOPTYPE_CHAR, 0,   8,    0,  16,    0,  32,    0},
    {u"azoppid",    ZOPTYPE_CHAR, 0,   4,    8,   8,   16,  16,   32},
    {u"azoptime",   ZOPTYPE_CHAR, 0,   8,   12,  16,   24,  32,   48},
    {u"azoptidcnt", ZOPTYPE_CHAR, 0,   4,   20,   8,   40,  16,   80},
    {u"azopdest",   ZOPTYPE_CHAR, 0,  32,   24,  64,   48, 128,   96},
    {u"azopluwcnt", ZOPTYPE_CHAR, 0,   8,   56,  16,  112,  32,  224},
    {u"azopblcnt",  ZOPTYPE_BYTE, 0,   4,   64,   4,  128,   4,  256},
    {u"azopdata01", ZOPTYPE_BYTE, 0, 255,   68, 255,  132, 255,  260},
    {u"azopdata02", ZOPTYPE_BYTE, 0, 255,  323, 255,  387, 255,  515},
    {u"azopdata03", ZOPTYPE_BYTE, 0, 255,  578, 255,  642, 255,  770},
    {u"azopdata04", ZOPTYPE_BYTE, 0, 255,  833, 255,  897, 255, 1025},
    {u"azopdata05", ZOPTYPE_BYTE, 0, 255, 1088, 255, 1152, 255, 1280},
    {u"azopdata06", ZOPTYPE_BYTE, 0, 255, 1343, 255, 1407, 255, 1535},
    {u"azopdata07", ZOPTYPE_BYTE, 0, 255, 1598, 255, 1662, 255, 1790},
};

constexpr ZOP_UNICODE_TYPE_ELEMENT kFieldListFields[] = {
    {u"Tabname",   ZOPTYPE_CHAR, 0, 30,  0, 60,   0, 120,   0},
    {u"Fieldname", ZOPTYPE_CHAR, 0, 30, 30, 60,  60, 120, 120},
    {u"Position",  ZOPTYPE_INT,  0,  4, 60,  4, 120,   4, 240},
    {u"Offset",    ZOPTYPE_INT,  0,  4, 64,  4, 124,   4, 244},
    {u"Intlength", ZOPTYPE_INT,  0,  4, 68,  4, 128,   4, 248},
    {u"Decimals",  ZOPTYPE_INT,  0,  4, 72,  4, 132,   4, 252},
    {u"Exid",      ZOPTYPE_CHAR, 0,  1, 76,  2, 136,   4, 256},
};
// clang-format on

}  // namespace

ZOP_RC zop_check_type_elements(const VEM_UC* name, const ZOP_TYPE_ELEMENT* elements, u32 count) {
  return check_fields(name, elements, count);
}

ZOP_RC zop_check_type_elements(const VEM_UC* name, const ZOP_TYPE_ELEMENT2* elements, u32 count) {
  return check_fields(name, elements, count);
}

// Needs no lock: threads that meet here install equal structures, and so get the same handle.
ZOP_RC zop_install_once(SharedValue<ZOP_TYPEHANDLE>& place, const VEM_UC* name,
                        std::span<const ZOP_UNICODE_TYPE_ELEMENT> fields) {
  ZopInitU();
  if (place != 0) return ZOP_OK;
  ZOP_TYPEHANDLE type = 0;
  const ZOP_RC rc = ZopInstallUnicodeStructureU(name, fields.data(),
                                                static_cast<u32>(fields.size()), 0, nullptr, &type);
  if (rc == ZOP_OK) place = type;
  return rc;
}

ZOP_RC zop_install_system_structures() {
  return zop_install_once(zop_system_types.unit_data, u"AZOPSDATA", kUnitDataFields);
}

ZOP_RC zop_install_fields_structure() {
  return zop_install_once(zop_system_types.fields, u"ZOP_FIELDS", kFieldListFields);
}

ZOP_RC ZopInstallStructureU(const VEM_UC* name, const ZOP_TYPE_ELEMENT* fields, uint32_t count,
                            ZOP_TYPEHANDLE* type) {
  return install_flat(name, fields, count, type);
}

ZOP_RC ZopInstallStructure2U(const VEM_UC* name, const ZOP_TYPE_ELEMENT2* fields, uint32_t count,
                             ZOP_TYPEHANDLE* type) {
  return install_flat(name, fields, count, type);
}

ZOP_RC ZopInstallUnicodeStructureU(const VEM_UC* name, const ZOP_UNICODE_TYPE_ELEMENT* fields,
                                   uint32_t count, uint32_t /*unused*/,
                                   const uint8_t* /*structure_id*/, ZOP_TYPEHANDLE* type) {
  ZopInitU();
  if (zop_traces_all()) zop_trc_install_unicode_structure(name, fields, count);
  if (count == 0) return refuse(u"ZopInstallStructure", u"entries == 0 is not allowed");
  return install(u"ZopInstallUnicodeStructure", name, fields, type,
                 [&](ZopTypeCandidate* candidate) {
                   return zop_new_unicode_struct_desc(fields, count, candidate);
                 });
}
