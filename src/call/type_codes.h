// type_codes.h
// The three names of an elementary type: its code in the protocol (ZOPTYPE_), its number in the
// runtime (tables/elementary_types.h), and its letter. ZopExidToZopTypeU (zop/structures.h) is here
// too.
#pragma once

#include "core/value_types.h"
#include "tables/runtime_data_ids.h"

constexpr u32 kRuntimeDeepStructure = 15;

// A code without a counterpart gives kRuntimeUnknown, such a runtime type ZOPTYPE_NULL.
u32 zop_type_to_runtime(u32 code);
u32 zop_type_from_runtime(u32 runtime_type);

// As a C compiler aligns the type here.
u32 zop_type_alignment(u32 code);

// The descriptor of an elementary code's runtime type.
RuntimeDataId zop_type_make_rudi(u32 code);

// "ZOPTYPE_CHAR" and so on, "*****" for an installed structure. Answers 0.
u32 zop_type_name(u32 code, const VEM_UC** text);

// The runtime type of a letter; kRuntimeUnknown when there is none.
u32 zop_exid_to_type(VEM_UC letter, bool* not_found);

// The next multiple of the alignment, unless the offset is one or the alignment 0.
constexpr u64 zop_type_align_up(u64 offset, u32 alignment) {
  return alignment == 0 ? offset : (offset + alignment - 1) / alignment * alignment;
}
