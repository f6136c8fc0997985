// compression_handles.h
// The process's pool of compression handles. Each has a large work area, which the busiest handles
// keep between their uses. All calls are safe from any thread; a handle has one user at a time.
#pragma once

#include "platform/types.h"

struct CsWorkArea;

constexpr i32 CS_FIRST_HANDLE = 300;
constexpr i32 CS_HANDLE_COUNT = 500;

// 0, or CS_NO_HANDLE when all are in use or memory is short; *handle is then invalid.
i32 CsRGetHandle(i32* handle);
i32 CsRAllocHandle();  // the same: answers the handle or CS_NO_HANDLE

// Also in the middle of a stream, and after an error. What is no handle is ignored.
void CsRFreeHandle(i32 handle);
void CsRReleaseSlot(i32 slot);  // the same, counted from 0
void CsRFreeAll();              // the same for all, whoever holds them

bool CsRHandleValid(i32 handle);
CsWorkArea* CsRWorkArea(i32 handle);  // null unless the handle is in use

// Forgets how often each handle was used.
void CsRResetStatistics();

// Frees the work areas that no handle is using, when the library is unloaded.
void CsRFreeIdleWorkAreas();

// Null when memory is short. The caller frees it with std::free.
CsWorkArea* CsRNewWorkArea();
