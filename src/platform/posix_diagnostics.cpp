#include <cxxabi.h>
#include <dlfcn.h>
#include <pwd.h>
#include <sys/utsname.h>
#include <unistd.h>
#include <unwind.h>

#include <cstdlib>
#include <fstream>

#include "platform/platform.h"

namespace platform {
namespace {

constexpr std::size_t kMostFrames = 100;

struct RawFrame {
  u64 code;  // an address inside the call that the frame waits for
  u64 address;
};

_Unwind_Reason_Code add_frame(_Unwind_Context* context, void* argument) {
  auto* frames = static_cast<std::vector<RawFrame>*>(argument);
  if (_Unwind_GetIP(context) == 0 || frames->size() > kMostFrames) return _URC_END_OF_STACK;
  frames->push_back({_Unwind_GetIP(context), _Unwind_GetCFA(context)});
  return _URC_NO_REASON;
}

std::string demangled(const char* name) {
  char* plain = abi::__cxa_demangle(name, nullptr, nullptr, nullptr);
  const std::string result = plain != nullptr ? plain : name;
  std::free(plain);
  return result;
}

std::string file_name(const std::string& path) { return path.substr(path.rfind('/') + 1); }

// What the system tells of its first processor.
std::string processor_property(const std::string& name) {
  std::ifstream description("/proc/cpuinfo");
  for (std::string line; std::getline(description, line);) {
    if (line.starts_with(name + '\t')) return line.substr(line.find(':') + 2);
  }
  return "";
}

}  // namespace

std::vector<StackFrame> call_stack() {
  std::vector<RawFrame> raw;
  _Unwind_Backtrace(add_frame, &raw);
  std::vector<StackFrame> frames;
  for (std::size_t i = 1; i < raw.size(); ++i) {  // without this function
    StackFrame& frame = frames.emplace_back();
    frame.address = raw[i].address;
    if (i + 1 < raw.size()) frame.return_address = raw[i + 1].code;
    // The address is that behind the call, which may belong to the next function.
    Dl_info info;
    if (dladdr(reinterpret_cast<void*>(raw[i].code - 1), &info) == 0) continue;
    if (info.dli_fname != nullptr) frame.module = file_name(info.dli_fname);
    if (info.dli_sname != nullptr) frame.function = demangled(info.dli_sname);
  }
  return frames;
}

std::string user_name() {
  char buffer[4096];
  passwd entry;
  passwd* found = nullptr;
  getpwuid_r(geteuid(), &entry, buffer, sizeof buffer, &found);
  return found != nullptr ? found->pw_name : "";
}

std::string processor_type() { return processor_property("model name"); }

ProcessorVersion processor_version() {
  return {std::atoi(processor_property("cpu family").c_str()),
          std::atoi(processor_property("model").c_str()),
          std::atoi(processor_property("stepping").c_str())};
}

std::string system_build() {
  utsname system;
  return uname(&system) == 0 ? system.release : "";
}

u32 processor_count() { return static_cast<u32>(sysconf(_SC_NPROCESSORS_ONLN)); }

}  // namespace platform
