// structure_header.h
// Writes the C header for a partner's structure: ZopStructureToFileU and ZopStructureToFileByNameU
// (zop/metadata.h).
#pragma once

#include "zop/metadata.h"

// What both rest on. Every failure is reported, and what has been written before it stays.
ZOP_RC genh_structure(ZOP_HANDLE handle, const VEM_UC* name, FILE* header);
