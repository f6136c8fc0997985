// lasting.h
// A static object that is there before the first call and is never destroyed: other threads may
// still use it while the process ends. Its owner empties it if an unloading shall leave nothing.
//
//   constinit platform::Lasting<std::vector<Entry>> entries;
#pragma once

namespace platform {

template <typename Object>
union Lasting {
  constexpr Lasting() : object() {}
  ~Lasting() {}

  Object& operator*() { return object; }
  Object* operator->() { return &object; }

 private:
  Object object;
};

}  // namespace platform
