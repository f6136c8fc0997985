// failing_allocations.h
// For tests: memory that runs out at any chosen allocation of the calling thread, in operator new
// or in the C heap (malloc, calloc, realloc), the C library's own calls included.
//
//   EXPECT_TRUE(survives_failing_allocations([] {
//     Thing* thing;
//     const int code = ThingOpen(u"name", &thing);
//     if (code == THING_OK) ThingClose(thing);
//     return code;
//   }, THING_OK, {THING_NO_MEMORY}));
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <initializer_list>

#include "platform/types.h"

// As long as it lives, the n-th allocation of this thread fails, counted from 1.
class FailingAllocation {
 public:
  enum Extent { kAlone, kAndAllLater };
  explicit FailingAllocation(u64 n, Extent extent = kAlone);
  ~FailingAllocation();
  FailingAllocation(const FailingAllocation&) = delete;
  FailingAllocation& operator=(const FailingAllocation&) = delete;

  bool happened() const;
};

// Rises with each block of the heap that any thread takes, and falls with each that is freed.
i64 heap_blocks_in_use();

// Lets each allocation on the road fail in turn, alone and with all later ones. Each time the road
// must answer success or one of the failure codes and throw nothing, the next walk with enough
// memory must succeed, and repeating both must not use up the heap. Its EXPECTs count too.
//
// Every attempt runs in a child process, so each meets the first use of whatever the road needs.
// The road starts its own threads, gives back what it gets, and allocates nothing for itself.
testing::AssertionResult survives_failing_allocations(const std::function<i64()>& road, i64 success,
                                                      std::initializer_list<i64> failure_codes);
