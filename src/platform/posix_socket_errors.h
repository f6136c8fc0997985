// posix_socket_errors.h
// For the files that define platform/sockets.h.
#pragma once

#include "platform/types.h"

namespace platform {

i32 socket_error(int system_error);  // an errno as error_numbers.h has it

}  // namespace platform
