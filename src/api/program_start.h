// program_start.h
// ZOP_START_PROGRAM: starts a program for a partner, if ZopAllowStartProgramU has allowed it. That
// is asked first of any program, and last of the very command that is started. Any thread may call.
#pragma once

#include <string>

#include "platform/types.h"
#include "zop/security.h"

inline constexpr VEM_UC kProgramNotAllowed[] =
    u"ZOP partner does not allow to start the required program";

ZOP_RC zop_start_program_handler(ZOP_HANDLE handle);

// ---- Its steps, which may throw std::bad_alloc --------------------------------------------------

// Replaces "$NAME/" at the start by that variable's value and a slash; "$SHELL/" stays. 0, or 1
// with the reason when there is no such variable.
i32 zop_expand_shell_path(std::u16string* path, std::u16string* error);

// Puts the connection's host in place of the one behind " -g".
void update_gwhost(ZOP_HANDLE handle, std::u16string* command);

// 0 when the command begins with an entry of the list and its program's path has no "..", or when
// all programs are allowed; else 1.
i32 zop_program_allowed(const VEM_UC* command);
