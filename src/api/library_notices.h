// library_notices.h
// The notices of the platform (platform/notices.h) reach every program that links any room. What
// only an attached library has to do at them is entered here, so that the others carry none of it.
#pragma once

#include <atomic>

struct AttachedNotices {
  void (*thread_end)();
  void (*before_unload)();
  void (*unload_alone)();
};
inline constinit std::atomic<const AttachedNotices*> attached_notices = nullptr;
