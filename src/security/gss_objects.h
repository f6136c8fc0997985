// gss_objects.h
// Owners of what the GSS-API library hands out. Like all of the layer they are used under its lock.
//
//   GssBuffer token;
//   const GssStatus status = gss().get_mic(context.get(), GSS_C_QOP_DEFAULT, &data, token.out());
#pragma once

#include <source_location>
#include <span>
#include <utility>

#include "platform/thread_safety.h"
#include "security/gss_interface.h"

// Changes whenever the layer stops. An object with an earlier number belongs to a library that has
// been unloaded: its owner forgets it.
extern u32 qap_start_number;

// Release the object, when there is one, and leave none. A failure is only traced, with the line.
// They need the layer's lock, but are called by destructors, where the compiler cannot see it.
void QapPReleaseBuffer(u32 line, gss_buffer_desc* buffer) UNCHECKED_LOCKING;
void QapPReleaseSecret(u32 line, gss_buffer_desc* buffer) UNCHECKED_LOCKING;  // and wipe it
void QapPDeleteContext(u32 line, gss_ctx_id_t* context) UNCHECKED_LOCKING;
void QapPReleaseName(u32 line, gss_name_t* name) UNCHECKED_LOCKING;
void QapPReleaseCred(u32 line, gss_cred_id_t* credentials) UNCHECKED_LOCKING;

inline bool is_none(const void* handle) { return handle == nullptr; }
inline bool is_none(const gss_buffer_desc& buffer) {
  return buffer.value == nullptr && buffer.length == 0;
}

template <class Object, void (*release)(u32, Object*)>
class GssOwner {
 public:
  GssOwner() = default;
  GssOwner(GssOwner&& other) noexcept
      : object_(std::exchange(other.object_, {})), start_number_(other.start_number_) {}
  GssOwner& operator=(GssOwner other) noexcept {
    std::swap(object_, other.object_);
    std::swap(start_number_, other.start_number_);
    return *this;
  }
  ~GssOwner() { reset(); }

  const Object& get() const { return object_; }

  // For a call that hands out a new object; the old one is released first.
  Object* out() {
    reset();
    return in_out();
  }
  // For a call that goes on with the object, or takes it away.
  Object* in_out() {
    start_number_ = qap_start_number;
    return &object_;
  }

  void reset(std::source_location where = std::source_location::current()) {
    if (is_none(object_)) return;
    if (start_number_ == qap_start_number) release(where.line(), &object_);
    object_ = {};
  }

 private:
  Object object_ = {};
  u32 start_number_ = 0;
};

using GssBuffer = GssOwner<gss_buffer_desc, QapPReleaseBuffer>;
using GssSecret = GssOwner<gss_buffer_desc, QapPReleaseSecret>;
using GssContext = GssOwner<gss_ctx_id_t, QapPDeleteContext>;
using GssName = GssOwner<gss_name_t, QapPReleaseName>;
using GssCredentials = GssOwner<gss_cred_id_t, QapPReleaseCred>;

inline std::span<const u8> bytes_of(const gss_buffer_desc& buffer) {
  return {static_cast<const u8*>(buffer.value), buffer.length};
}
inline gss_buffer_desc gss_buffer_of(std::span<const u8> bytes) {
  return {bytes.size(), bytes.data()};
}
