// secret_filter.h
// Keeps secrets out of the dumps of a connection's bytes. It follows the frames of the containers
// (container_ids.h) from piece to piece, in either direction, and hides the data of the secret
// ones. Where it cannot tell what a byte is, it hides that too.
#pragma once

#include <span>

#include "platform/types.h"

class SecretFilter {
 public:
  static constexpr u8 kMask = '*';

  // The next byte is the first of a message.
  void begin_message() { *this = {}; }
  // The same, but in front of its containers stand so many bytes of a driver's, which are hidden:
  // the gateway's logon record holds a password.
  void begin_with_prefix(u32 length);
  // Bytes have passed unseen: all is hidden up to the next begin_message.
  void lose_track() { place_ = Place::kUnknown; }

  // Takes the next bytes and overwrites those that must not be seen: with all_values, also the
  // contents of all parameters and tables.
  void hide(std::span<u8> bytes, bool all_values);

 private:
  enum class Place : u8 { kId, kLength, kLongLength, kData, kTrailer, kPrefix, kUnknown };

  void go_to(Place place, u32 length);
  void end_field();

  Place place_ = Place::kId;
  u16 id_ = 0;
  u32 left_ = 2;    // bytes of this field, never 0
  u32 number_ = 0;  // what they have said so far
};
