// image_guard.h
// Keeps one image of the converter cache alive for a reader that takes no lock. An image that has
// been replaced is freed when its last reader leaves; nobody waits for anybody.
//
//   ImageGuard image;
//   if (!image || !image->serves(object.timestamp)) {
//     CacheLock lock;
//     ... look the tables up again ...
//     image.renew();  // still under the lock, so it is the image that was just looked at
//   }
#pragma once

#include <atomic>

#include "platform/lock.h"

struct CacheImage;

// An image and the count of its readers, spread over cache lines so that threads do not share one.
struct ImageSlot {
  static constexpr u32 kCounterBits = 5;
  struct alignas(64) Counter {
    std::atomic<u32> readers;
  };
  CacheImage* image;
  Counter counters[1 << kCounterBits];
};

constexpr int kMostImages = 64;  // the current one and those that are still being read

extern constinit std::atomic<ImageSlot*> current_image_slot;

// Makes a buffer from calloc, or none, the current image and takes it over. False when too many
// earlier images are still being read; the buffer then stays the caller's.
bool publish_image(CacheImage* image);
void free_unread_images();

class [[nodiscard]] ImageGuard {
 public:
  ImageGuard() { enter(); }
  ~ImageGuard() { leave(); }
  ImageGuard(const ImageGuard&) = delete;
  ImageGuard& operator=(const ImageGuard&) = delete;

  // Lets go of the image and takes the current one.
  void renew() {
    leave();
    enter();
  }

  // False before the cache is started and after its end.
  explicit operator bool() const { return image_ != nullptr; }
  CacheImage* get() const { return image_; }
  CacheImage& operator*() const { return *image_; }
  CacheImage* operator->() const { return image_; }

 private:
  static std::size_t counter_of_thread() {
    constexpr u64 kGoldenRatio = 0x9E3779B97F4A7C15;
    return reinterpret_cast<u64>(platform::thread_mark()) * kGoldenRatio >>
           (64 - ImageSlot::kCounterBits);
  }

  // A slot that is still current after the count was raised cannot be freed unnoticed.
  void enter() {
    for (;;) {
      slot_ = current_image_slot;
      readers_ = &slot_->counters[counter_of_thread()].readers;
      ++*readers_;
      if (slot_ == current_image_slot) [[likely]]
        break;
      leave();
    }
    image_ = slot_->image;
  }

  void leave() {
    --*readers_;
    if (slot_ != current_image_slot) [[unlikely]]
      free_unread_images();
  }

  ImageSlot* slot_;
  std::atomic<u32>* readers_;
  CacheImage* image_;
};
