#include "codepages/cache/image_guard.h"

#include <algorithm>
#include <cstdlib>

namespace {

// Slots are static, since a reader may touch one long after it has ceased to be current.
constinit ImageSlot no_image{};
constinit ImageSlot slots[kMostImages]{};
constinit platform::Lock slots_lock{};  // never held while waiting for anything else

bool has_readers(const ImageSlot& slot) {
  return std::ranges::any_of(slot.counters,
                             [](const ImageSlot::Counter& one) { return one.readers != 0; });
}

}  // namespace

constinit std::atomic<ImageSlot*> current_image_slot = &no_image;

void free_unread_images() {
  const platform::LockGuard lock(slots_lock);
  for (ImageSlot& slot : slots) {
    if (slot.image == nullptr || &slot == current_image_slot || has_readers(slot)) continue;
    std::free(slot.image);
    slot.image = nullptr;
  }
}

bool publish_image(CacheImage* image) {
  const platform::LockGuard lock(slots_lock);
  ImageSlot* slot = &no_image;
  if (image != nullptr) {
    slot = std::ranges::find(slots, nullptr, &ImageSlot::image);
    if (slot == std::end(slots)) return false;
    slot->image = image;
  }
  current_image_slot = slot;
  free_unread_images();
  return true;
}
