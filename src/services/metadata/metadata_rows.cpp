#include "services/metadata/metadata_rows.h"

#include "api/structure_installation.h"

namespace {

// clang-format off
constexpr ZOP_UNICODE_TYPE_ELEMENT kFunint[] = {
    {u"Paramclass", ZOPTYPE_CHAR, 0,  1,   0,   2,   0,   4,   0},
    {u"Parameter",  ZOPTYPE_CHAR, 0, 30,   1,  60,   2, 120,   4},
    {u"Tabname",    ZOPTYPE_CHAR, 0, 30,  31,  60,  62, 120, 124},
    {u"Fieldname",  ZOPTYPE_CHAR, 0, 30,  61,  60, 122, 120, 244},
    {u"Exid",       ZOPTYPE_CHAR, 0,  1,  91,   2, 182,   4, 364},
    {u"Position",   ZOPTYPE_INT,  0,  4,  92,   4, 184,   4, 368},
    {u"Offset",     ZOPTYPE_INT,  0,  4,  96,   4, 188,   4, 372},
    {u"Intlength",  ZOPTYPE_INT,  0,  4, 100,   4, 192,   4, 376},
    {u"Decimals",   ZOPTYPE_INT,  0,  4, 104,   4, 196,   4, 380},
    {u"Default",    ZOPTYPE_CHAR, 0, 21, 108,  42, 200,  84, 384},
    {u"Paramtext",  ZOPTYPE_CHAR, 0, 79, 129, 158, 242, 316, 468},
    {u"Optional",   ZOPTYPE_CHAR, 0,  1, 208,   2, 400,   4, 784},
};

constexpr ZOP_UNICODE_TYPE_ELEMENT kFunint3x[] = {
    {u"Paramclass", ZOPTYPE_CHAR, 0,  1,  0,   2,   0,   4,   0},
    {u"Parameter",  ZOPTYPE_CHAR, 0, 30,  1,  60,   2, 120,   4},
    {u"Tabname",    ZOPTYPE_CHAR, 0, 10, 31,  20,  62,  40, 124},
    {u"Fieldname",  ZOPTYPE_CHAR, 0, 10, 41,  20,  82,  40, 164},
    {u"Exid",       ZOPTYPE_CHAR, 0,  1, 51,   2, 102,   4, 204},
    {u"Position",   ZOPTYPE_INT,  0,  4, 52,   4, 104,   4, 208},
    {u"Offset",     ZOPTYPE_INT,  0,  4, 56,   4, 108,   4, 212},
    {u"Intlength",  ZOPTYPE_INT,  0,  4, 60,   4, 112,   4, 216},
    {u"Decimals",   ZOPTYPE_INT,  0,  4, 64,   4, 116,   4, 220},
    {u"Default",    ZOPTYPE_CHAR, 0, 21, 68,  42, 120,  84, 224},
    {u"Paramtext",  ZOPTYPE_CHAR, 0, 79, 89, 158, 162, 316, 308},
};

constexpr ZOP_UNICODE_TYPE_ELEMENT kFld3x[] = {
    {u"Tabname",   ZOPTYPE_CHAR, 0, 10,  0, 20,  0, 40,  0},
    {u"Fieldname", ZOPTYPE_CHAR, 0, 10, 10, 20, 20, 40, 40},
    {u"Position",  ZOPTYPE_INT,  0,  4, 20,  4, 40,  4, 80},
    {u"Offset",    ZOPTYPE_INT,  0,  4, 24,  4, 44,  4, 84},
    {u"Intlength", ZOPTYPE_INT,  0,  4, 28,  4, 48,  4, 88},
    {u"Decimals",  ZOPTYPE_INT,  0,  4, 32,  4, 52,  4, 92},
    {u"Exid",      ZOPTYPE_CHAR, 0,  1, 36,  2, 56,  4, 96},
};

constexpr ZOP_UNICODE_TYPE_ELEMENT kFldsU[] = {
    {u"Tabname",   ZOPTYPE_CHAR, 0, 30,  0, 60,   0, 120,   0},
    {u"Fieldname", ZOPTYPE_CHAR, 0, 30, 30, 60,  60, 120, 120},
    {u"Position",  ZOPTYPE_INT,  0,  4, 60,  4, 120,   4, 240},
    {u"Exid",      ZOPTYPE_CHAR, 0,  1, 64,  2, 124,   4, 244},
    {u"Decimals",  ZOPTYPE_INT,  0,  4, 68,  4, 128,   4, 248},
    {u"Offset_b1", ZOPTYPE_INT,  0,  4, 72,  4, 132,   4, 252},
    {u"Length_b1", ZOPTYPE_INT,  0,  4, 76,  4, 136,   4, 256},
    {u"Offset_b2", ZOPTYPE_INT,  0,  4, 80,  4, 140,   4, 260},
    {u"Length_b2", ZOPTYPE_INT,  0,  4, 84,  4, 144,   4, 264},
    {u"Offset_b4", ZOPTYPE_INT,  0,  4, 88,  4, 148,   4, 268},
    {u"Length_b4", ZOPTYPE_INT,  0,  4, 92,  4, 152,   4, 272},
};
// clang-format on

}  // namespace

ZOP_RC zop_meta_row_type(RowKind kind, ZOP_TYPEHANDLE* type) {
  const auto install = [type](SharedValue<ZOP_TYPEHANDLE>& place, const VEM_UC* name,
                              std::span<const ZOP_UNICODE_TYPE_ELEMENT> fields) {
    const ZOP_RC rc = zop_install_once(place, name, fields);
    *type = place;
    return rc;
  };
  switch (kind) {
    case RowKind::kFunint:
      return install(zop_system_types.parameters, u"ZOP_FUNINT", kFunint);
    case RowKind::kFunint3x:
      return install(zop_system_types.parameters_3x, u"ZOP_FUNINT_3X", kFunint3x);
    case RowKind::kFld3x:
      return install(zop_system_types.fields_3x, u"ZOP_FLD3X", kFld3x);
    case RowKind::kFldsU:
      return install(zop_system_types.unicode_fields, u"ZOP_FLDS_U", kFldsU);
    case RowKind::kFields:
      break;
  }
  const ZOP_RC rc = zop_install_fields_structure();
  *type = zop_system_types.fields;
  return rc;
}
