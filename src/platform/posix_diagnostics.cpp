#include <pwd.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>

#include "platform/diagnostics.h"

namespace platform {
namespace {

// What the system tells of its first processor.
std::string processor_property(const std::string& name) {
  std::ifstream description("/proc/cpuinfo");
  for (std::string line; std::getline(description, line);) {
    if (line.starts_with(name + '\t')) return line.substr(line.find(':') + 2);
  }
  return "";
}

}  // namespace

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
