// program_arguments.h
// The layer's copy of the program's arguments: a gateway tells a program that it starts through
// them where its conversation waits. Texts that are handed out stay good until the layer's end.
#pragma once

#include <string_view>

#include "platform/types.h"

// Keeps a copy of the arguments (ended by null) and sets the trace up, by "CPIC_TRACE=" among them
// or else by the environment. Always 0; without memory there are no arguments afterwards.
i32 VEM_CMACCP(const VEM_UC* const* argv);

// Takes the trace level from "CPIC_TRACE=", once in a process.
void CpicTrcFromArgs();

// What follows the prefix in the first argument that begins with it; else the argument at the
// index, unless that is 0; else null.
const VEM_UC* CpicArgValue(const VEM_UC* prefix, i32 index);

// The program's name within its path, without directory and endings. Changes the path.
VEM_UC* CpicProgBaseName(VEM_UC* path);

namespace cpic {

void keep_arguments(const VEM_UC* const* argv);  // null: there are none any more
void forget_arguments();                         // with their texts: at that end
i32 argument_count();                            // -1: none have been handed over
const VEM_UC* argument(i32 index);               // 0 is the program; null beyond the last

// While it lasts, these arguments (ended by null; the caller keeps them) count for the calling
// thread, whatever other threads hand over.
class [[nodiscard]] ThreadArguments {
 public:
  explicit ThreadArguments(const VEM_UC* const* argv);
  ~ThreadArguments();
  ThreadArguments(const ThreadArguments&) = delete;
  ThreadArguments& operator=(const ThreadArguments&) = delete;
};

std::u16string_view base_name(std::u16string_view path);  // as CpicProgBaseName finds it

}  // namespace cpic
