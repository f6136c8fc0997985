// failure_message.h
// For steps that answer whether they have succeeded, and else leave the thread a message:
//
//   if (!file) return fail_with(u"Open file '%s' failed", name);
#pragma once

#include "core/thread_block.h"

template <class... A>
bool fail_with(Format<A...> format, A... arguments) {
  zop_set_message(format, arguments...);
  return false;
}
