// failure_message.h
// For steps that answer whether they have succeeded, and else leave the thread a message:
//
//   if (!file) return fail_with(u"Open file '%s' failed", name);
#pragma once

#include "core/connection_lifecycle.h"
#include "core/thread_block.h"

template <class... A>
bool fail_with(Format<A...> format, A... arguments) {
  zop_set_message(format, arguments...);
  return false;
}

// Before an open or accept, or an older failure would be told in place of its own.
inline void zop_forget_last_failure() {
  zop_free_failed_open();
  if (ZopThreadGlobals* thread = zop_get_globals()) thread->last = {};
  zop_clear_message();
}
