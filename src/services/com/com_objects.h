// com_objects.h
// What the library's objects (zop/com.h) are built of: counted references from both sides, and
// memory that the caller frees.
#pragma once

#include <atomic>
#include <cstdlib>
#include <memory>
#include <new>
#include <span>
#include <string>

#include "text/record_texts.h"
#include "zop/com.h"

namespace zop_com {

constexpr bool failed(HRESULT result) { return result < 0; }

// ---- Holding an object --------------------------------------------------------------------------

struct ReleaseReference {
  void operator()(IUnknown* object) const { object->Release(); }
};
template <class Interface>
using Reference = std::unique_ptr<Interface, ReleaseReference>;

// One more reference to an object, which may be null.
template <class Interface>
Reference<Interface> share(Interface* object) {
  if (object != nullptr) object->AddRef();
  return Reference<Interface>(object);
}

template <class Interface>
HRESULT query(IUnknown& object, const GUID& interface_id, Reference<Interface>* found) {
  void* answer = nullptr;
  const HRESULT result = object.QueryInterface(interface_id, &answer);
  if (failed(result)) return result;
  found->reset(static_cast<Interface*>(answer));
  return answer != nullptr ? S_OK : E_NOINTERFACE;
}

// ---- Being one ----------------------------------------------------------------------------------

// The count starts at 0.
template <class... Interfaces>
class Counted : public Interfaces... {
 public:
  u32 AddRef() final { return ++references_; }
  u32 Release() final {
    const u32 left = --references_;
    if (left == 0) delete this;
    return left;
  }

 protected:
  virtual ~Counted() = default;

 private:
  std::atomic<u32> references_ = 0;
};

// An interface that is a small object of its own, and keeps its owner alive.
template <class Interface, class Owner>
class TearOff : public Counted<Interface> {
 public:
  explicit TearOff(Owner& owner) : owner_(owner) { owner_.AddRef(); }
  HRESULT QueryInterface(const GUID& id, void** object) final {
    return owner_.QueryInterface(id, object);
  }

 protected:
  ~TearOff() override { owner_.Release(); }
  Owner& owner_;
};

// The end of a QueryInterface that has the interface. Null: it could not be made.
template <class Interface>
HRESULT hand_out(Interface* found, void** object) {
  *object = share(found).release();
  return found != nullptr ? S_OK : E_OUTOFMEMORY;
}

// Makes an object and asks it for an interface. It stays only if it has that.
template <class Class>
HRESULT create(const GUID& interface_id, void** object) {
  if (object == nullptr) return E_POINTER;
  *object = nullptr;
  Class* const made = new (std::nothrow) Class;
  if (made == nullptr) return E_OUTOFMEMORY;
  made->AddRef();
  const HRESULT result = made->QueryInterface(interface_id, object);
  made->Release();
  return result;
}

// ---- Memory for the caller ----------------------------------------------------------------------

// Null without memory.
template <class Item>
Item* copy_for_caller(std::span<const Item> items) {
  auto* const copy = static_cast<Item*>(std::malloc(items.size_bytes()));
  if (copy != nullptr) std::ranges::copy(items, copy);
  return copy;
}

inline HRESULT hand_out_text(const VEM_UC* text, VEM_UC** copy) {
  *copy = copy_for_caller<VEM_UC>({text, TextView(text).size() + 1});
  return *copy != nullptr ? S_OK : E_OUTOFMEMORY;
}

// An object's name: a constant, or its own copy of the caller's text.
class ObjectName {
 public:
  explicit ObjectName(const VEM_UC* constant) : constant_(constant) {}
  const VEM_UC* c_str() const { return constant_ != nullptr ? constant_ : copy_.c_str(); }

  void set_constant(const VEM_UC* constant) { constant_ = constant; }
  HRESULT set_copy(const VEM_UC* text) try {
    copy_ = text;
    constant_ = nullptr;
    return S_OK;
  } catch (const std::bad_alloc&) {
    return E_OUTOFMEMORY;
  }

 private:
  const VEM_UC* constant_;
  std::u16string copy_;
};

}  // namespace zop_com
