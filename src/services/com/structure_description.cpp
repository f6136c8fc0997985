#include "services/com/structure_description.h"

#include <bit>
#include <cstring>
#include <optional>
#include <vector>

#include "call/structure_types.h"
#include "core/uuids.h"
#include "platform/lock.h"
#include "services/com/com_objects.h"
#include "services/com/com_trace.h"
#include "tables/attempt.h"
#include "text/record_texts.h"
#include "zop/structures.h"

namespace zop_com {
namespace {

constexpr VEM_UC kInvalidType[] = u"E_VEMZOP_INVALID_TYPE";
constexpr u64 kLongestLine = INT32_MAX;

// ---- Fields -------------------------------------------------------------------------------------

bool is_accepted(u32 type) { return type == kNestedStructure || alignment_of(type) != 0; }

// Null when the field will do.
const VEM_UC* fault_of(const FieldDescription& field) {
  if (!is_accepted(field.type)) return u"unsupported type";
  if (field.type == kNestedStructure && field.nested == nullptr) return u"undefined structure";
  if (field.type != kNestedStructure && field.nested != nullptr) return u"unrequired structure";
  return field.length == 0 ? u"length == 0" : nullptr;
}

HRESULT refuse(HRESULT result, const VEM_UC* reason, Here here = Here()) {
  error_line(result == E_OUTOFMEMORY ? u"E_OUTOFMEMORY" : kInvalidType, here, u"%s", reason);
  return result;
}

struct FieldShape {
  u32 alignment;
  u32 flat;
};

HRESULT find_shape(const FieldDescription& field, FieldShape* shape) {
  *shape = {alignment_of(field.type),
            is_character_type(field.type) || field.type == ZOPTYPE_PADDING};
  if (field.nested == nullptr) return S_OK;
  if (const HRESULT result = field.nested->Lock(); failed(result)) {
    return refuse(result, u"cannot lock structure");
  }
  field.nested->IsFlat(&shape->flat);
  const HRESULT result = field.nested->GetAlignment(&shape->alignment);
  return failed(result) ? refuse(result, u"cannot get structure alignment") : S_OK;
}

// Lines lie at any address, so characters are stored as bytes.
void fill_characters(std::span<u8> field, VEM_UC character, bool up_to_terminator = false) {
  for (; field.size() >= sizeof character; field = field.subspan(sizeof character)) {
    if (up_to_terminator && field[0] == 0 && field[1] == 0) return;
    std::memcpy(field.data(), &character, sizeof character);
  }
}

void initialize_field(u32 type, std::span<u8> field) {
  constexpr u8 kPackedZero = 0x0C;
  if (is_character_type(type)) {
    fill_characters(field, type == ZOPTYPE_CHAR ? u' ' : u'0');
  } else if (is_wide_text_type(type)) {
    fill_characters(field, u' ', true);
  } else {
    std::ranges::fill(field, 0);
    if (type == ZOPTYPE_BCD) field.back() = kPackedZero;
  }
}

// ---- Installing ---------------------------------------------------------------------------------

std::optional<ZOP_TYPEHANDLE> type_of(const FieldRecord& field) {
  if (field.nested == nullptr) return field.type;
  Reference<IVEMzopStructDescHandle> nested;
  ZOP_TYPEHANDLE type;
  if (failed(query(*field.nested, IID_IVEMzopStructDescHandle, &nested)) ||
      failed(nested->GetTypeHandle(&type))) {
    return {};
  }
  return type;
}

// The installation places fields by rules of its own. Padding brings each to where the description
// has it.
class ElementList {
 public:
  // False when the element in front reaches beyond the offset.
  bool add(const ZOP_TYPE_ELEMENT& element, u32 offset) {
    const TypeDescriptor* const structure =
        zop_type_is_installed(element.type)
            ? &zop_structure_of(TypeHandleToRudi(element.type))->heads[kOwnLayout]
            : nullptr;
    const u32 alignment = structure ? structure->alignment : zop_type_alignment(element.type);
    if (!pad_to(offset, alignment)) return false;
    elements.push_back(element);
    end_ = u64{offset} + (structure ? structure->length : element.length);
    alignment_ = std::max(alignment_, alignment);
    return true;
  }
  bool end_at(u32 length) { return pad_to(length, alignment_); }

  std::vector<ZOP_TYPE_ELEMENT> elements;

 private:
  bool pad_to(u32 offset, u32 alignment) {
    const u64 unpadded = zop_type_align_up(end_, alignment);
    if (unpadded < offset) {
      elements.push_back({u"", ZOPTYPE_PADDING, static_cast<u32>(offset - end_), 0});
    }
    return unpadded <= offset;
  }

  u64 end_ = 0;
  u32 alignment_ = 1;
};

// ---- The class ----------------------------------------------------------------------------------

class CVEMzopStructDescImpl final : public Counted<IVEMzopStructDesc, IVEMzopStructDescHandle> {
 public:
  HRESULT QueryInterface(const GUID& id, void** object) override {
    if (object == nullptr) return E_POINTER;
    *object = nullptr;
    if (id == IID_IUnknown || id == IID_IVEMzopStructDesc) {
      return hand_out<IVEMzopStructDesc>(this, object);
    }
    if (id == IID_IVEMzopStructDescHandle) return hand_out<IVEMzopStructDescHandle>(this, object);
    if (id != IID_IVEMzopStructDescInternal) return E_NOINTERFACE;
    return hand_out<IVEMzopStructDescInternal>(new (std::nothrow) Internal(*this), object);
  }

  HRESULT AddFields(u32 count, const FieldDescription* fields) override {
    const platform::LockGuard guard(lock_);
    if (locked_) return E_VEMZOP_LOCKED;
    if (count != 0 && fields == nullptr) return E_POINTER;
    for (const FieldDescription& field : std::span(fields, count)) {
      if (const HRESULT result = add(field); failed(result)) return result;
    }
    return S_OK;
  }

  HRESULT AddField(const VEM_UC* name, u32 type, u32 length, u32 decimals,
                   IVEMzopStructDesc* nested) override {
    const platform::LockGuard guard(lock_);
    if (locked_) return E_VEMZOP_LOCKED;
    if (is_accepted(type)) return add({name, type, length, decimals, nested});
    error_line(kInvalidType, Here(), u"Type %d", type);
    return E_VEMZOP_INVALID_TYPE;
  }

  HRESULT GetField(u32 index, VEM_UC* name, u32 name_units, u32* type, u32* length, u32* decimals,
                   u32* offset, IVEMzopStructDesc** nested) override {
    const platform::LockGuard guard(lock_);
    if (index >= fields_.size()) return E_VEMZOP_NO_SUCH_FIELD;
    if (!name || !type || !length || !decimals) return E_POINTER;
    const FieldRecord& field = fields_[index];
    if (name_units != 0) copy_cut({name, name_units}, name_of(field));
    *type = field.type;
    *length = field.length;
    *decimals = field.decimals;
    if (offset != nullptr) *offset = field.offset;
    if (nested != nullptr) *nested = share(field.nested).release();
    return S_OK;
  }

  HRESULT GetFields(u32* count, FieldRecord** fields, VEM_UC** names, u32* name_units) override {
    const platform::LockGuard guard(lock_);
    if (fields_.empty()) return E_VEMZOP_INVALID_TYPE;
    if (!count || !fields || !names || !name_units) return E_POINTER;
    *count = *name_units = 0;
    *fields = copy_for_caller<FieldRecord>(fields_);
    *names = copy_for_caller<VEM_UC>(names_);
    if (*fields == nullptr || *names == nullptr) {
      std::free(std::exchange(*fields, nullptr));
      std::free(std::exchange(*names, nullptr));
      return E_OUTOFMEMORY;
    }
    for (const FieldRecord& field : fields_) {
      if (field.nested != nullptr) field.nested->AddRef();
    }
    *count = static_cast<u32>(fields_.size());
    *name_units = static_cast<u32>(names_.size());
    return S_OK;
  }

  HRESULT InitLine(void* line, u32 length) override {
    if (line == nullptr || length == 0) return E_INVALIDARG;
    const platform::LockGuard guard(lock_);
    for (const FieldRecord& field : fields_) {
      if (field.offset >= length) break;
      initialize_field(field.type, {static_cast<u8*>(line) + field.offset,
                                    std::min(field.length, length - field.offset)});
    }
    return S_OK;
  }

  HRESULT Lock() override {
    const platform::LockGuard guard(lock_);
    if (fields_.empty()) return E_VEMZOP_INVALID_TYPE;
    length_ = static_cast<u32>(zop_type_align_up(length_, alignment_));
    locked_ = true;
    trace_line(Here(), u"CVEMzopStructDescImpl(#%ld, %s) Locked", instance_.number, name_.c_str());
    if (fields_.size() == 1 && !has_structures_) type_handle_ = fields_[0].type;
    return S_OK;
  }

  HRESULT SetName(const VEM_UC* name) override {
    const platform::LockGuard guard(lock_);
    return name != nullptr ? name_.set_copy(name) : E_POINTER;
  }
  HRESULT GetName(VEM_UC** name) override {
    const platform::LockGuard guard(lock_);
    return name != nullptr ? hand_out_text(name_.c_str(), name) : E_POINTER;
  }

  HRESULT GetFieldCount(u32* count) override {
    const platform::LockGuard guard(lock_);
    return tell(fields_.size(), count);
  }
  HRESULT GetLength(u32* length) override {
    const platform::LockGuard guard(lock_);
    return tell(length_, length);
  }
  HRESULT GetAlignment(u32* alignment) override {
    const platform::LockGuard guard(lock_);
    return tell(alignment_, alignment);
  }
  HRESULT IsFlat(u32* flat) override {
    const platform::LockGuard guard(lock_);
    return tell(flat_, flat);
  }
  HRESULT IsLocked(u32* locked) override {
    const platform::LockGuard guard(lock_);
    return tell(locked_, locked);
  }
  HRESULT HasStructures(u32* has) override {
    const platform::LockGuard guard(lock_);
    return tell(has_structures_, has);
  }

  HRESULT SetTypeId(const GUID* id) override {
    if (id == nullptr) return E_POINTER;
    if (*id == GUID{}) return E_INVALIDARG;
    const platform::LockGuard guard(lock_);
    if (type_id_ != GUID{}) return E_VEMZOP_LOCKED;
    type_id_ = *id;
    return S_OK;
  }

  HRESULT GetTypeId(GUID* id) override {
    if (id == nullptr) return E_POINTER;
    const platform::LockGuard guard(lock_);
    if (type_id_ == GUID{}) {
      Uuid made;
      zop_uuid_create(&made);
      type_id_ = std::bit_cast<GUID>(made);
    }
    *id = type_id_;
    return S_OK;
  }

  HRESULT GetTypeHandle(ZOP_TYPEHANDLE* type) override {
    if (type == nullptr) return E_POINTER;
    const platform::LockGuard guard(lock_);
    if (!locked_) return OLE_E_NOTRUNNING;
    const auto install_now = [&]() UNCHECKED_LOCKING { type_handle_ = install(); };
    if (!type_handle_ && !tables::attempt(install_now)) return E_FAIL;
    return type_handle_ ? tell(*type_handle_, type) : E_FAIL;
  }
  HRESULT Reserved() override { return E_NOTIMPL; }

 private:
  struct Internal final : TearOff<IVEMzopStructDescInternal, CVEMzopStructDescImpl> {
    using TearOff::TearOff;
    HRESULT GetTypeHandle(ZOP_TYPEHANDLE* type) override { return owner_.GetTypeHandle(type); }
  };

  ~CVEMzopStructDescImpl() override {
    trace_line(Here(), u"~CVEMzopStructDescImpl(#%ld) %s", instance_.number, name_.c_str());
    for (const FieldRecord& field : fields_) {
      if (field.nested != nullptr) field.nested->Release();
    }
    platform::lock_delete(&lock_);
  }

  const VEM_UC* name_of(const FieldRecord& field) const REQUIRES(lock_) {
    return &names_[field.name_position];
  }

  template <class Value>
  static HRESULT tell(const Value& value, u32* place) {
    if (place == nullptr) return E_POINTER;
    *place = static_cast<u32>(value);
    return S_OK;
  }

  // Nothing is changed before all is known to succeed.
  HRESULT add(const FieldDescription& field) REQUIRES(lock_) {
    if (const VEM_UC* const fault = fault_of(field)) return refuse(E_VEMZOP_INVALID_TYPE, fault);
    if (field.name == nullptr) return E_POINTER;
    if (field.nested == this) return refuse(E_VEMZOP_INVALID_TYPE, u"cannot lock structure");
    FieldShape shape;
    if (const HRESULT result = find_shape(field, &shape); failed(result)) return result;
    const u64 offset = zop_type_align_up(length_, shape.alignment);
    if (offset + field.length > kLongestLine) return E_INVALIDARG;
    if (!store(field, static_cast<u32>(offset))) return refuse(E_OUTOFMEMORY, u"nomem");

    length_ = static_cast<u32>(offset + field.length);
    alignment_ = std::max(alignment_, shape.alignment);
    flat_ = flat_ && shape.flat != 0;
    if (field.nested != nullptr) {
      field.nested->AddRef();
      has_structures_ = true;
    }
    return S_OK;
  }

  bool store(const FieldDescription& field, u32 offset) REQUIRES(lock_) {
    const auto position = static_cast<u32>(names_.size());
    try {
      names_.append(field.name).push_back(0);
      fields_.push_back({position, field.type, field.length, field.decimals, field.nested, offset});
      return true;
    } catch (const std::bad_alloc&) {
      names_.resize(position);
      return false;
    }
  }

  std::optional<ZOP_TYPEHANDLE> install() const REQUIRES(lock_) {
    try {
      ElementList list;
      for (const FieldRecord& field : fields_) {
        const std::optional<ZOP_TYPEHANDLE> type = type_of(field);
        if (!type ||
            !list.add({name_of(field), *type, field.length, field.decimals}, field.offset)) {
          return {};
        }
      }
      ZOP_TYPEHANDLE type;
      if (!list.end_at(length_) ||
          ZopInstallStructureU(name_.c_str(), list.elements.data(),
                               static_cast<u32>(list.elements.size()), &type) != ZOP_OK) {
        return {};
      }
      return type;
    } catch (const std::bad_alloc&) {
      return {};
    }
  }

  const Instance instance_{description_instances};
  platform::Lock lock_ = {};
  ObjectName name_ GUARDED_BY(lock_){u"unnamed"};
  // Each holds a reference to its nested description.
  std::vector<FieldRecord> fields_ GUARDED_BY(lock_);
  std::u16string names_ GUARDED_BY(lock_);  // of the fields, each with its terminator
  u32 length_ GUARDED_BY(lock_) = 0;
  u32 alignment_ GUARDED_BY(lock_) = 0;
  bool flat_ GUARDED_BY(lock_) = true;
  bool locked_ GUARDED_BY(lock_) = false;
  bool has_structures_ GUARDED_BY(lock_) = false;
  GUID type_id_ GUARDED_BY(lock_) = {};
  std::optional<ZOP_TYPEHANDLE> type_handle_ GUARDED_BY(lock_);
};

}  // namespace

u32 alignment_of(u32 type) {
  switch (form_of(type)) {
    case kFormText:
    case kFormDigits:
    case kFormWideText:
    case kFormWideString:
      return sizeof(VEM_UC);
    case kFormBytes:
    case kFormDecimal:
      return 1;
    case kFormInteger:
    case kFormFloat:
      return fixed_length(type);
    default:
      return 0;
  }
}

HRESULT create_description(const GUID& interface_id, void** object) {
  return create<CVEMzopStructDescImpl>(interface_id, object);
}

}  // namespace zop_com
