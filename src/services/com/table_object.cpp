// The class CVEMzopITab: an internal table as an object. zop/com.h has its interfaces.

#include <cstring>

#include "call/owned_table.h"
#include "core/value_types.h"
#include "platform/lock.h"
#include "platform/notices.h"
#include "services/com/com_objects.h"
#include "services/com/com_trace.h"
#include "services/com/structure_description.h"
#include "tables/attempt.h"

namespace zop_com {
namespace {

constexpr VEM_UC kAnonymous[] = u"Anonymous";

// In bytes; 0 for a type that makes no table.
u32 unit_size_of(u32 type) {
  if (is_wide_text_type(type)) return 0;
  return fixed_length(type) != 0 ? fixed_length(type) : alignment_of(type);
}

// Null without memory.
Reference<IVEMzopStructDesc> describe_single_field(u32 type, u32 length) {
  void* made;
  if (failed(create_description(IID_IVEMzopStructDesc, &made))) return {};
  Reference<IVEMzopStructDesc> description(static_cast<IVEMzopStructDesc*>(made));
  if (failed(description->AddField(kAnonymous, type, length, 0, nullptr))) return {};
  description->Lock();
  return description;
}

HRESULT lock_and_measure(IVEMzopStructDesc& description, u32* length) {
  const HRESULT result = description.Lock();
  return failed(result) ? result : description.GetLength(length);
}

HRESULT refuse(const VEM_UC* operation, HRESULT result, Here here = Here()) {
  const VEM_UC* const key = result == E_OUTOFMEMORY           ? u"E_OUTOFMEMORY"
                            : result == E_VEMZOP_INVALID_TYPE ? u"E_VEMZOP_INVALID_TYPE"
                                                              : u"E_INVALIDARG";
  error_line(key, here, u"IVEMzop::%s", operation);
  return result;
}

// The operation answers whether it has succeeded. A runtime error is only a failure here.
template <class Operation>
HRESULT result_of(Operation operation) {
  bool done = false;
  return tables::attempt_keeping_lines([&] { done = operation(); }) && done ? S_OK : E_FAIL;
}

class CVEMzopITab final : public Counted<IVEMzop, IVEMzopITabRaw, IVEMzopITabAttach> {
 public:
  HRESULT QueryInterface(const GUID& id, void** object) override {
    if (object == nullptr) return E_POINTER;
    *object = nullptr;
    if (id == IID_IUnknown || id == IID_IVEMzop) return hand_out<IVEMzop>(this, object);
    if (id == IID_IVEMzopITabRaw) return hand_out<IVEMzopITabRaw>(this, object);
    if (id == IID_IVEMzopITabAttach) return hand_out<IVEMzopITabAttach>(this, object);
    if (id != IID_IVEMzopITabInternal) return E_NOINTERFACE;
    return hand_out<IVEMzopITabInternal>(new (std::nothrow) Internal(*this), object);
  }

  // ---- Making the table ----

  HRESULT Create(const VEM_UC* name, u32 type, u32 count) override {
    static constexpr VEM_UC kName[] = u"Create";
    if (table_) return refuse(kName, E_UNEXPECTED);
    if (failed(set_name(name))) return refuse(kName, E_OUTOFMEMORY);
    if (unit_size_of(type) == 0) return refuse(kName, E_VEMZOP_INVALID_TYPE);
    const u64 width = u64{unit_size_of(type)} * count;
    if (width == 0 || width > INT32_MAX) return refuse(kName, E_INVALIDARG);
    Reference<IVEMzopStructDesc> description = describe_single_field(type, static_cast<u32>(width));
    if (!description || !make_table(static_cast<u32>(width))) return refuse(kName, E_OUTOFMEMORY);
    description_ = std::move(description);
    trace_line(Here(), u"IVEMzopITab(#%ld, %s) Created", instance_.number, name_.c_str());
    return S_OK;
  }

  HRESULT CreateStructured(const VEM_UC* name, IUnknown* given) override {
    static constexpr VEM_UC kName[] = u"CreateStructured";
    if (table_) return refuse(kName, E_UNEXPECTED);
    if (given == nullptr) return refuse(kName, E_POINTER);
    if (failed(set_name(name))) return refuse(kName, E_OUTOFMEMORY);
    Reference<IVEMzopStructDesc> description;
    if (const HRESULT result = query(*given, IID_IVEMzopStructDesc, &description)) return result;
    u32 width = 0;
    if (failed(lock_and_measure(*description, &width)) || width == 0) {
      return refuse(kName, E_VEMZOP_INVALID_TYPE);
    }
    if (!make_table(width)) return refuse(kName, E_OUTOFMEMORY);
    description_ = std::move(description);
    trace_line(Here(), u"IVEMzopITab(#%ld, %s) Created with structure", instance_.number,
               name_.c_str());
    return S_OK;
  }

  HRESULT CreateStructuredEx(const VEM_UC* name, IUnknown* description, u32 kind) override {
    if (table_) return E_UNEXPECTED;
    if (kind == 0) return CreateStructured(name, description);
    error_line(u"DB_E_NOTSUPPORTED", Here(),
               u"CVEMzopITab::CreateStructuredEx only STANDARD tables are supported");
    return DB_E_NOTSUPPORTED;
  }

  HRESULT Attach(ITAB_H table, IVEMzopStructDesc* description) override {
    return table != nullptr ? attach(table, description) : E_INVALIDARG;
  }
  HRESULT GetTable(ITAB_H* table) override {
    if (const HRESULT refusal = clear(table)) return refusal;
    *table = table_.get();
    return S_OK;
  }
  HRESULT Detach(ITAB_H* table) override {
    if (const HRESULT refusal = clear(table)) return refusal;
    *table = table_.release();
    return S_OK;
  }

  // ---- Lines by copy ----

  HRESULT GetLine(u32 line, u32 length, void* buffer) override {
    if (const HRESULT refusal = check(buffer)) return refusal;
    const platform::LockGuard guard(lock_);
    void* address;
    if (const HRESULT failure = GetLine(line, &address)) return failure;
    std::memmove(buffer, address, std::min(length, width()));
    return S_OK;
  }

  HRESULT PutLine(u32 line, u32 length, const void* data) override {
    if (const HRESULT refusal = check(data)) return refusal;
    const platform::LockGuard guard(lock_);
    if (length >= width()) return PutLine(line, data);
    void* address;
    if (const HRESULT failure = GupLine(line, &address)) return failure;
    std::memmove(address, data, length);
    std::memset(static_cast<u8*>(address) + length, 0, width() - length);
    return S_OK;
  }

  HRESULT InsLine(u32 line, u32 length, const void* data) override {
    return add_copy(length, data, [&] { return ItInsLineU(table_.get(), line); });
  }
  HRESULT AppLine(u32 length, const void* data) override {
    return add_copy(length, data, [&] { return ItAppLineU(table_.get()); });
  }

  // ---- Lines by address ----

  HRESULT GetLine(u32 line, void** address) override {
    return reach(address, [&] { return ItGetLineU(table_.get(), line); });
  }
  HRESULT GupLine(u32 line, void** address) override {
    return reach(address, [&] { return ItGupLineU(table_.get(), line); });
  }
  HRESULT InsLine(u32 line, void** address) override {
    return reach(address, [&] { return initialized(ItInsLineU(table_.get(), line)); });
  }
  HRESULT AppLine(void** address) override {
    return reach(address, [&] { return initialized(ItAppLineU(table_.get())); });
  }
  HRESULT CpyLine(u32 line, void* buffer) override {
    if (const HRESULT refusal = check(buffer)) return refusal;
    return result_of([&] { return ItCpyLineU(table_.get(), line, buffer) == 0; });
  }
  HRESULT PutLine(u32 line, const void* data) override {
    if (const HRESULT refusal = check(data)) return refusal;
    return result_of([&] { return ItPutLineU(table_.get(), line, data) == 0; });
  }

  // ---- What both kinds have ----

  HRESULT DelLine(u32 line) override {
    if (!table_) return OLE_E_NOTRUNNING;
    const platform::LockGuard guard(lock_);
    return result_of([&] { return ItDelLineU(table_.get(), line) == 0; });
  }
  HRESULT Free() override {
    if (!table_) return OLE_E_NOTRUNNING;
    const platform::LockGuard guard(lock_);
    return result_of([&] { return ItFreeU(table_.get()) == 0; });
  }
  HRESULT Fill(u32* lines) override {
    if (const HRESULT refusal = clear(lines)) return refusal;
    const platform::LockGuard guard(lock_);
    *lines = ItFillU(table_.get());
    return S_OK;
  }
  HRESULT Leng(u32* line_bytes) override {
    if (const HRESULT refusal = clear(line_bytes)) return refusal;
    *line_bytes = width();
    return S_OK;
  }

  // ---- What is known about it ----

  HRESULT GetName(VEM_UC** name) override {
    if (const HRESULT refusal = clear(name)) return refusal;
    return hand_out_text(name_.c_str(), name);
  }
  HRESULT GetStructDesc(IVEMzopStructDesc** description) override {
    if (const HRESULT refusal = clear(description)) return refusal;
    *description = share(description_.get()).release();
    return S_OK;
  }
  HRESULT GetViewDesc(IVEMzopStructDesc** description) override {
    if (const HRESULT refusal = clear(description)) return refusal;
    *description = share(view_.get()).release();
    return S_OK;
  }

  HRESULT SetViewDesc(IUnknown* given) override {
    if (const HRESULT refusal = check(given)) return refusal;
    Reference<IVEMzopStructDesc> view;
    if (const HRESULT result = query(*given, IID_IVEMzopStructDesc, &view)) return result;
    u32 flat = 0;
    if (const HRESULT result = description_->IsFlat(&flat); failed(result)) return result;
    if (flat == 0) return E_VEMZOP_NOT_FLAT;
    u32 length = 0;
    if (const HRESULT result = lock_and_measure(*view, &length); failed(result)) return result;
    if (length > width()) return E_VEMZOP_VIEW_TOO_LONG;
    view_ = std::move(view);
    return S_OK;
  }

  HRESULT GetTableInfo(u32* first, u32* second, u32* third, uint64_t* fourth) override {
    for (u32* const place : {first, second, third}) {
      if (place != nullptr) *place = 0;
    }
    if (fourth != nullptr) *fourth = 0;
    return S_OK;
  }

 private:
  struct Internal final : TearOff<IVEMzopITabInternal, CVEMzopITab> {
    using TearOff::TearOff;
    HRESULT GetTable(ITAB_H* table) override { return owner_.GetTable(table); }
    HRESULT Attach(ITAB_H table, IVEMzopStructDesc* description) override {
      if (table != nullptr) return owner_.attach(table, description);
      return owner_.table_.release() != nullptr ? S_OK : E_POINTER;
    }
    HRESULT SetTrace(i32 level) override {
      zop_set_trace(0, level);
      return S_OK;
    }
  };

  ~CVEMzopITab() override {
    trace_line(Here(), u"~CVEMzopITab(#%ld) %s", instance_.number, name_.c_str());
    platform::lock_delete(&lock_);
  }

  u32 width() const { return ItLengU(table_.get()); }

  // The checks of an operation that is given something, and of one that hands something out.
  HRESULT check(const void* given) const {
    return !table_ ? OLE_E_NOTRUNNING : given == nullptr ? E_POINTER : S_OK;
  }
  template <class Value>
  HRESULT clear(Value* place) const {
    if (place == nullptr) return E_POINTER;
    *place = {};
    return table_ ? S_OK : OLE_E_NOTRUNNING;
  }

  HRESULT set_name(const VEM_UC* name) {
    if (name != nullptr) return name_.set_copy(name);
    name_.set_constant(kAnonymous);
    return S_OK;
  }

  bool make_table(u32 line_bytes) {
    return tables::attempt([&] { table_.reset(ItCreateU(name_.c_str(), line_bytes, 0, 0)); }) &&
           table_;
  }

  HRESULT attach(ITAB_H table, IVEMzopStructDesc* description) {
    if (table_) return E_UNEXPECTED;
    if (description == nullptr) description = description_.get();
    if (description == nullptr) return E_POINTER;
    try {  // the description may be the program's
      u32 length = 0;
      if (failed(description->GetLength(&length)) || ItLengU(table) < length) {
        error_line(u"E_FAIL", Here(),
                   u"Attemping to Attach a %u bytes wide ITAB to a %u bytes wide CVEMzopITab",
                   ItLengU(table), length);
        return E_INVALIDARG;
      }
      description_ = share(description);
    } catch (...) {
      return E_UNEXPECTED;
    }
    table_.reset(table);
    name_.set_constant(kAnonymous);
    return S_OK;
  }

  // The line may be null.
  void* initialized(void* line) const {
    if (line != nullptr) description_->InitLine(line, width());
    return line;
  }

  template <class FindLine>
  HRESULT reach(void** address, FindLine find_line) const {
    if (const HRESULT refusal = clear(address)) return refusal;
    return result_of([&] { return (*address = find_line()) != nullptr; });
  }

  template <class AddLine>
  HRESULT add_copy(u32 length, const void* data, AddLine add_line) {
    const platform::LockGuard guard(lock_);
    void* line;
    if (const HRESULT failure = reach(&line, add_line)) return failure;
    const u32 copied = data != nullptr ? std::min(length, width()) : 0;
    if (copied < width()) initialized(line);
    if (copied != 0) std::memcpy(line, data, copied);
    return S_OK;
  }

  const Instance instance_{table_instances};
  platform::Lock lock_ = {};  // guards the lines, except against who has their addresses
  OwnedTable table_;
  ObjectName name_{u""};
  Reference<IVEMzopStructDesc> description_;  // there is one whenever there is a table
  Reference<IVEMzopStructDesc> view_;
};

}  // namespace
}  // namespace zop_com

zop_com::HRESULT ZopCreateItabObjU(const zop_com::GUID& class_id, zop_com::IUnknown* /*outer*/,
                                   uint32_t /*context*/, const zop_com::GUID& interface_id,
                                   void** object) {
  using namespace zop_com;
  platform::announce_thread();
  zop_ado_trace_open();  // not at the loading, when the registry is still empty
  if (class_id == CLSID_CVEMzopITab) return create<CVEMzopITab>(interface_id, object);
  if (class_id == CLSID_CVEMzopStructDescImpl) return create_description(interface_id, object);
  if (object != nullptr) *object = nullptr;
  return REGDB_E_CLASSNOTREG;
}
