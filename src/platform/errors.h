// errors.h
// Between the system's errno and the numbers of error_numbers.h.
#pragma once

#include <string>

#include "platform/types.h"

namespace platform {

i32 runtime_error(i32 system_errno);  // no two errors get the same number; 0 stays 0
i32 system_errno(i32 runtime_error);  // -1 for a number that is no error of this system
std::string runtime_error_text(i32 runtime_error);  // empty for a number without a text

}  // namespace platform
