// error_number_texts.h
// The fixed text of each error number that can reach a user or a partner.
#pragma once

#include "platform/types.h"

// Numbers of the C runtime, of operating-system calls and of sockets (platform/error_numbers.h).
// Empty for 0 and for a number without a text. The texts are constants.
const VEM_UC* NTErrorText(u32 number);
