#include <syslog.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>

#include "platform/platform.h"
#include "platform/posix_services.h"

namespace platform {

const char* posix_environment(const char* name) { return std::getenv(name); }

bool set_environment(const char* name, const char* value) {
  if (value == nullptr || *value == '\0') return unsetenv(name) == 0;
  return setenv(name, value, 1) == 0;
}

u32 process_number() { return static_cast<u32>(getpid()); }

std::vector<std::string> process_arguments() {
  std::vector<std::string> arguments;
  std::ifstream command_line("/proc/self/cmdline", std::ios::binary);
  for (std::string argument; std::getline(command_line, argument, '\0');) {
    arguments.push_back(argument);
  }
  return arguments;
}

void posix_log_error(const char* source, const char* text) {
  syslog(LOG_USER | LOG_ERR, "%s: %s", source, text);
}

void system_info(SystemInfo* info) {
  info->page_size = static_cast<u32>(sysconf(_SC_PAGESIZE));
  info->allocation_granularity = info->page_size;
  info->processors = static_cast<u32>(sysconf(_SC_NPROCESSORS_ONLN));
}

}  // namespace platform
