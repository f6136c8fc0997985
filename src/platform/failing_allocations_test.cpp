#include "platform/failing_allocations.h"

#include <cstdlib>
#include <string>

namespace failing_allocations_test {

constexpr int kNoMemory = 7;

// So that the compiler leaves an allocation in.
void* used(void* block) {
  void* volatile seen = block;
  return seen;
}

TEST(FailingAllocation, StrikesTheChosenAllocation) {
  const FailingAllocation failure(3);
  std::free(used(std::malloc(1)));
  delete static_cast<int*>(used(new int));
  EXPECT_FALSE(failure.happened());
  EXPECT_THROW(used(new int), std::bad_alloc);
  EXPECT_TRUE(failure.happened());
  std::free(used(std::malloc(1)));
}

// Takes two blocks, and is careless in the chosen way when the second is refused.
enum Flaw { kNone, kLeaks, kThrows, kWrongCode, kStaysBroken, kEndsProcess };
int road_with(Flaw flaw) try {
  static bool broken = false;
  if (broken) return kNoMemory;
  const std::string text(100, 'x');
  void* first = used(std::calloc(1, 8));
  if (first == nullptr) return kNoMemory;
  void* larger = std::realloc(first, 4096);
  if (larger != nullptr) {
    std::free(used(larger));
    return 0;
  }
  if (flaw != kLeaks) std::free(first);
  if (flaw == kThrows) throw std::exception();
  if (flaw == kEndsProcess) std::_Exit(0);
  broken = flaw == kStaysBroken;
  return flaw == kWrongCode ? 1 : kNoMemory;
} catch (const std::bad_alloc&) {
  return kNoMemory;
}

TEST(FailingAllocation, FindsEachFlawOfARoad) {
  for (const Flaw flaw : {kNone, kLeaks, kThrows, kWrongCode, kStaysBroken, kEndsProcess}) {
    testing::internal::CaptureStdout();
    const bool survives =
        survives_failing_allocations([&] { return road_with(flaw); }, 0, {kNoMemory});
    const std::string findings = testing::internal::GetCapturedStdout();
    EXPECT_EQ(survives, flaw == kNone) << flaw << findings;
  }
}

}  // namespace failing_allocations_test
