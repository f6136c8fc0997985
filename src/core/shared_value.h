// shared_value.h
// A word that threads read without a lock while another may write it. Unlike std::atomic it can be
// copied, so the record around it stays a plain one that is reset by an assignment.
#pragma once

#include <atomic>

template <class T>
class SharedValue {
 public:
  constexpr SharedValue(T value = T{}) : value_(value) {}
  SharedValue(const SharedValue& other) : value_(other.get()) {}
  SharedValue& operator=(const SharedValue& other) { return *this = other.get(); }
  SharedValue& operator=(T value) {
    value_.store(value, std::memory_order_release);
    return *this;
  }
  // Whether it had the first value. It then has the second.
  bool replace(T before, T after) { return value_.compare_exchange_strong(before, after); }
  T get() const { return value_.load(std::memory_order_acquire); }
  operator T() const { return get(); }

 private:
  std::atomic<T> value_;
};
