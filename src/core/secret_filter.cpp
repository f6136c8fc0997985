#include "core/secret_filter.h"

#include "core/container_ids.h"

namespace {

bool holds_values(u16 id) {
  switch (id) {
    case kIdValue:
    case kIdLine:
    case kIdCutLine:
    case kIdCompressedPiece:
    case kIdCompressedEnd:
    case kIdDeltaData:
      return true;
    default:
      return id >= kIdXmlDocument && id < kIdXmlOptions;
  }
}

}  // namespace

void SecretFilter::begin_with_prefix(u32 length) {
  begin_message();
  if (length != 0) go_to(Place::kPrefix, length);
}

void SecretFilter::hide(std::span<u8> bytes, bool all_values) {
  for (u8& byte : bytes) {
    if (place_ == Place::kUnknown) {
      byte = kMask;
      continue;
    }
    number_ = number_ << 8 | byte;
    const bool secret = is_secret_container(id_) || (all_values && holds_values(id_));
    if (place_ == Place::kPrefix || (place_ == Place::kData && secret)) byte = kMask;
    if (--left_ == 0) end_field();
  }
}

void SecretFilter::go_to(Place place, u32 length) {
  place_ = place;
  left_ = length;
  number_ = 0;
}

void SecretFilter::end_field() {
  switch (place_) {
    case Place::kId:
      id_ = static_cast<u16>(number_);
      return go_to(Place::kLength, 2);
    case Place::kLength:
      if (number_ == kLongLengthMark) return go_to(Place::kLongLength, 4);
      [[fallthrough]];
    case Place::kLongLength:
      if (number_ != 0) return go_to(Place::kData, number_);
      [[fallthrough]];
    case Place::kData:
      return go_to(Place::kTrailer, 2);
    case Place::kTrailer:
      if (number_ != id_) return lose_track();
      [[fallthrough]];
    case Place::kPrefix:
      return go_to(Place::kId, 2);
    case Place::kUnknown:
      return;
  }
}
