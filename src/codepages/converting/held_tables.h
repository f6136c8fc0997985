// held_tables.h
// Keeps the tables of a converter object in place while they are read without the lock.
#pragma once

#include <optional>

#include "codepages/cache/cache_image.h"
#include "codepages/cache/image_guard.h"
#include "codepages/converting/converter_object.h"

class HeldTables {
 public:
  // Besides what the object's method reads, an operation may need one side's tables.
  enum Need { kOfMethod, kInput, kOutput };

  // Holds an image that the object's table numbers belong to. When there is none, because the cache
  // was laid out anew or the side was never needed, the object is first looked up again. Answers 0
  // or activation's code; the object is then as it was.
  u32 hold(rscpCObj_t& obj, Need need) {
    const ImageGuard& image = guard_.emplace();
    if (image && image->serves(obj.timestamp) && has_side(obj, need)) [[likely]]
      return 0;
    return look_up_again(obj, need);
  }

  const CacheImage* image() const { return guard_->get(); }

 private:
  static bool has_side(const rscpCObj_t& obj, Need need) {
    return need == kOfMethod || (need == kInput ? obj.in_set : obj.out_set);
  }
  u32 look_up_again(rscpCObj_t& obj, Need need);

  std::optional<ImageGuard> guard_;
};
