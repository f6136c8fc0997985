// command_lines.h
// Starts a program from a command line (ZopExecProgramU), which may be a partner's text: it never
// meets a shell.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "platform/types.h"
#include "zop/server.h"

// The program and its arguments. Blanks and tabs separate them, except between double quotes; \" is
// a double quote, and every other character stands for itself. May throw std::bad_alloc.
std::vector<std::u16string> zop_split_command(std::u16string_view command);

// Those words as the system takes them; none when one holds half a surrogate pair. May throw too.
std::vector<std::string> zop_system_arguments(std::span<const std::u16string> words);

// ZopExecProgramU with further variables, "NAME=value", for that program alone. In its path a
// backslash counts as a slash.
i32 zop_exec_program(const VEM_UC* command, std::span<const std::string> variables, VEM_UC* error,
                     u32 error_units);
