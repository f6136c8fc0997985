// errors.h
// Between the system's errno and the numbers of error_numbers.h.
#pragma once

#include <string>

#include "platform/types.h"

namespace platform {

i32 runtime_error(i32 system_errno);                // as platform/error_numbers.h has it
i32 system_errno(i32 runtime_error);                // and back
std::string runtime_error_text(i32 runtime_error);  // empty for a number without a text

}  // namespace platform
