// registry_access.h
// No program's call leads here yet.
// Values and subkeys of the registry (platform/registry.h) in the caller's buffers. A key is given
// as the path of one that is known and a subkey below it; without a subkey it is that one itself.
// Without memory each call answers as for a missing key.
#pragma once

#include "platform/types.h"

// Reads a value of at most size bytes and ends it with a 0 unit. 1, or 0 when it is missing or too
// long.
i32 NTRegReadValue(const VEM_UC* key, const VEM_UC* subkey, const VEM_UC* name, VEM_UC* buffer,
                   u32 size);
// 1, or 0 when there is no such key.
i32 NTRegWriteValue(const VEM_UC* key, const VEM_UC* subkey, const VEM_UC* name, const void* data,
                    u32 type, u32 size);

// The names of all subkeys, in an array that ends with null; null when there is no such key.
VEM_UC** NTRegEnumSubKeys(const VEM_UC* key, const VEM_UC* subkey);
void NTRegFreeSubKeys(VEM_UC** names);
