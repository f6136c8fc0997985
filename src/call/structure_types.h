// structure_types.h
// The directory of installed structures, and what a type handle means. Handles belong to the whole
// process and last until the library is unloaded. Any thread may install and resolve.
#pragma once

#include "call/structure_descriptors.h"
#include "call/type_codes.h"

// The handle of an equal structure, or a new one. Takes the candidate's memory in every case.
// ZOP_OK or ZOP_MEMORY_INSUFFICIENT; a directory that cannot grow is a runtime error.
ZOP_RC zopInstallType(ZopTypeCandidate* candidate, bool* is_new, ZOP_TYPEHANDLE* handle);

// The descriptor of an installed structure. An unknown handle is a runtime error, here and below.
RuntimeDataId TypeHandleToRudi(ZOP_TYPEHANDLE handle);

// True and ZOPTYPE_STRUCTURE for an installed structure, else false and the code itself.
inline bool zop_type_resolve(ZOP_TYPEHANDLE handle, u32* type, RuntimeDataId* descriptor) {
  const bool installed = zop_type_is_installed(handle);
  *type = installed ? u32{ZOPTYPE_STRUCTURE} : handle;
  *descriptor = installed ? TypeHandleToRudi(handle) : zop_type_make_rudi(handle);
  return installed;
}

// The way back: the ZOPTYPE_ of a descriptor.
u32 zop_type_of_rudi(RuntimeDataId descriptor);

enum TypeLengthsResult : i32 {
  kLengthsMissingArgument = -1,
  kLengthsKnown = 0,
  kLengthsNoId = 1,
  kLengthsUnknownId = 2,
  kLengthsNoStructure = 3,
  kLengthsUnknownFields = 4,
  kLengthsOneField = 5,
  kLengthsNoFields = 6,
  kLengthsSwitchedOff = 99,  // by ZOP_NO_ADD_FIELD
};

// A structure's length, and where its last field ends; both 0 unless they are known.
// Callers rely on: they are those of the own layout, whichever is asked for.
TypeLengthsResult zop_type_lengths(Layout layout, RuntimeDataId descriptor, u32* length,
                                   u32* used_length);

inline void zop_types_lock_init() {}  // for the library's start; the lock needs no set-up
// When the library is unloaded and no other thread is inside: all handles become unknown.
void zop_types_free_all();

// ---- The index of the descriptors alone ---------------------------------------------------------

// The first two answer as FastIndexInsert and FastIndexFind do (tables/fast_index.h).
int zop_type_index_insert(const StructureDescriptor* descriptor);
int zop_type_index_find(const StructureDescriptor* like, const StructureDescriptor** found);
void zop_type_index_free();
const void* zop_type_index_key(void* context, const void* descriptor);
void zop_type_index_stats(u32* installed, double* lookups, double* hits, double* collisions,
                          double* probes, double* grows, double* rehashes);
