// diagnostics.h
// What reports and traces say of the system and of the calling thread.
#pragma once

#include <string>
#include <vector>

#include "platform/types.h"

namespace platform {

// The release of Windows that the library reports as its system.
constexpr i32 kWindowsMajor = 5;
constexpr i32 kWindowsMinor = 2;

struct StackFrame {
  u64 address = 0;         // of the frame
  u64 return_address = 0;  // 0 in the outermost one
  std::string module;      // the file that holds the function
  std::string function;    // empty when the file does not name it
};
std::vector<StackFrame> call_stack();  // the calling thread's, innermost first, at most 100 frames
void release_symbol_tables();          // which call_stack has read from files and keeps
u64 module_base(u64 address);          // where the file that holds it is loaded; 0: it lies in none

std::string user_name();  // this and the next two are empty when they cannot be had
std::string processor_type();
std::string system_build();
u32 processor_count();
struct ProcessorVersion {
  i32 family = 0;
  i32 model = 0;
  i32 stepping = 0;
};
ProcessorVersion processor_version();  // zeros when it cannot be had

}  // namespace platform
