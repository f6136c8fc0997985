#include "call/type_codes.h"

#include "core/shown_texts.h"
#include "tables/elementary_types.h"
#include "zop/structures.h"

namespace {

constexpr u32 kSharedNumbers = 14;  // below it, code and runtime type are the same number

}  // namespace

u32 zop_type_to_runtime(u32 code) { return value_type(code).runtime_type; }

u32 zop_type_alignment(u32 code) {
  // Their runtime type stands for anything, and has none.
  if (is_wide_text_type(code)) return sizeof(VEM_UC);
  return kBasicTypeTable[zop_type_to_runtime(code)].alignment;
}

u32 zop_type_from_runtime(u32 runtime_type) {
  switch (runtime_type) {
    case kRuntimeFlatStructure:
      return ZOPTYPE_STRUCTURE;
    case kRuntimeDeepStructure:
      return ZOPTYPE_XMLDATA;
    case kRuntimeString:
      return ZOPTYPE_STRING;
    case kRuntimeByteString:
      return ZOPTYPE_XSTRING;
    default:
      return runtime_type < kSharedNumbers ? runtime_type : u32{ZOPTYPE_NULL};
  }
}

// The first descriptors stand in the order of the runtime types.
RuntimeDataId zop_type_make_rudi(u32 code) {
  return make_runtime_data_id(kElementaryTypeId, 0, zop_type_to_runtime(code));
}

u32 zop_type_name(u32 code, const VEM_UC** text) {
  *text = value_type(code).name;
  return 0;
}

u32 zop_exid_to_type(VEM_UC letter, bool* not_found) {
  u32 type = 0;
  while (type < kBasicTypes && kBasicTypeTable[type].letter != letter) ++type;
  *not_found = type == kBasicTypes;
  return *not_found ? kRuntimeUnknown : type;
}

ZOP_RC ZopExidToZopTypeU(VEM_UC letter, uint32_t* type) {
  if (type == nullptr) return ZOP_INVALID_PARAMETER;
  if (letter == u'L') {
    *type = ZOPTYPE_ITAB;
    return ZOP_OK;
  }
  bool not_found;
  const u32 runtime_type = zop_exid_to_type(letter, &not_found);
  *type = runtime_type == kRuntimeWide ? u32{ZOPTYPE_WIDE_2} : zop_type_from_runtime(runtime_type);
  if (not_found) return ZOP_FAILURE;
  return *type == ZOPTYPE_NULL ? ZOP_CALL_NOT_SUPPORTED : ZOP_OK;
}
