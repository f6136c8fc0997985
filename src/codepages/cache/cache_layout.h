// cache_layout.h
// How a new image comes into being, at the start and at every reorganisation, and the state that
// the files of the cache share. All of it under the cache's lock.
#pragma once

#include "codepages/cache/converter_cache.h"

// A zeroed buffer. While it lives, it is what rscpgcb_get_ccc_buffer answers; readers go on with
// the old image. Unless it is published, it is freed and the old image is back.
class [[nodiscard]] FreshImage {
 public:
  explicit FreshImage(u32 size);
  ~FreshImage();
  FreshImage(const FreshImage&) = delete;
  FreshImage& operator=(const FreshImage&) = delete;

  explicit operator bool() const { return image_ != nullptr; }  // false without memory
  CacheImage& operator*() const { return *image_; }
  CacheImage* operator->() const { return image_; }

  // Makes it the image of all threads; false when that has to wait. The old one is gone then.
  bool publish();

 private:
  CacheImage* image_;
};

u32 report_no_memory_for_image(u32 mask);
u32 report_cache_damaged(i32 location, u32 mask);

// Fills the header of a fresh image and enters the catalogue.
u32 rscpcla_cache_layout(u32 size, u32 cache07_size, u16 max_vem_code, u32 mask)
    REQUIRES(converter_cache_lock);

// Tells the system log of an image of that size, with a reason or without.
void log_image(const VEM_UC* id, u32 size, std::u16string_view reason = {});

extern constinit std::atomic<bool> cache_database_flag;
extern constinit std::atomic<bool> cache_protection_flag;  // only recorded; no page is protected
