#include <cerrno>
#include <cstring>

#include "platform/error_numbers.h"
#include "platform/errors.h"

namespace platform {
namespace {

struct ErrorPair {
  i32 system;
  i32 runtime;
};

// Numbers that differ between this system and the library's own numbering. Up to ERANGE the
// two agree.
constexpr ErrorPair kErrorPairs[] = {
    {EDEADLK, RT_EDEADLOCK}, {ENAMETOOLONG, RT_ENAMETOOLONG}, {ENOLCK, RT_ENOLCK},
    {ENOSYS, RT_ENOSYS},     {ENOTEMPTY, RT_ENOTEMPTY},       {EILSEQ, RT_EILSEQ},
};

}  // namespace

i32 runtime_error(i32 system_errno) {
  for (const ErrorPair& pair : kErrorPairs) {
    if (pair.system == system_errno) return pair.runtime;
  }
  return system_errno <= ERANGE ? system_errno : RT_FOREIGN + system_errno;
}

i32 system_errno(i32 runtime_error) {
  for (const ErrorPair& pair : kErrorPairs) {
    if (pair.runtime == runtime_error) return pair.system;
  }
  if (runtime_error > RT_FOREIGN + ERANGE) return runtime_error - RT_FOREIGN;
  return runtime_error <= ERANGE ? runtime_error : -1;
}

std::string runtime_error_text(i32 runtime_error) {
  const char* text = strerrordesc_np(system_errno(runtime_error));
  return text != nullptr ? text : "";
}

}  // namespace platform
