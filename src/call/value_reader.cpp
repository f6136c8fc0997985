#include "call/value_reader.h"

#include <optional>
#include <utility>

#include "call/partner_fault.h"
#include "core/thread_block.h"
#include "core/trace_files.h"
#include "tables/checksums_and_digest.h"

namespace {

GetCode read_data(ZopCntl& connection, ZopReadSource& source, u8* target, u32 capacity,
                  u32 length) {
  const u32 count = target ? std::min(capacity, length) : 0;
  if (source.memory) {
    std::copy_n(source.memory, count, target);
    source.memory += length;
    return ZOPGET_OK;
  }
  IoCode code = zop_read(connection, target, count);
  if (code == ZOPIO_OK && count < length) code = zop_read(connection, nullptr, length - count);
  if (code == ZOPIO_OK) return ZOPGET_OK;
  ZOP_TRACE(source.handle, u"ZOP: ERROR %s > ox_zopread failed with rc = %u\n\n", u"zop_readData",
            code);
  return container_reader::data_failure();
}

// Where the partner's bytes wait for their conversion: the target itself, if they may.
class Staging {
 public:
  Staging(const ZopCntl& connection, const ValueAdapter& adapter, u8* target, u32 size)
      : data_(target) {
    if (adapter.in_place(size)) return;
    data_ = buffer_.emplace(std::max(size, 1u)).data();
    if (reads_secret(connection)) secret_size_ = size;
  }
  ~Staging() {
    if (secret_size_ != 0) wipe_bytes(data_, secret_size_);
  }
  u8* data() const { return data_; }

 private:
  std::optional<LentBuffer> buffer_;
  u8* data_;
  u32 secret_size_ = 0;
};

// Memory as a connection owns it, which is freed unless it is handed on.
template <class Owned>
struct Held : Owned {
  Held() : Owned{} {}
  Held(const Held&) = delete;
  ~Held() { zop_release(*this); }
  void replace(Owned& other) { std::swap<Owned>(*this, other); }
};

}  // namespace

GetCode not_referenced(ZOP_HANDLE handle, const VEM_UC* handler) {
  ZOP_TRACE(handle, u"ZOP %s> handle %u not referenced", handler, handle);
  return ZOPGET_NO_HANDLE;
}

GetCode zop_readData(ZopReadSource* source, void* target, u32 capacity, u32 length) {
  ZopCntl* connection = zop_get_cntl(source->handle);
  if (!connection) return container_reader::data_failure();
  return read_data(*connection, *source, static_cast<u8*>(target), capacity, length);
}

GetCode read_name_text(ZopCntl& connection, std::span<VEM_UC> field, u32 length, u32* units) {
  if (const GetCode failure = read_text(connection, field, length, units)) return failure;
  if (*units == 0 || *units < field.size()) return ZOPGET_OK;
  return partner_fault(connection.handle, u"CALL_FUNCTION_NAME_TOO_LONG", {length});
}

GetCode read_seed(ZopReadSource* source, u32* length, u32* seed) {
  ZopValueInfo value;
  zop_valinfo_init(&value, seed, sizeof *seed, ZOPTYPE_INT);
  const u32 size = std::min(*length, value.capacity);  // less is a length mismatch
  *length -= size;
  return zop_getdata(source, &value, size, kReadPlain);
}

GetCode read_adapted(ZopCntl& connection, ZopReadSource* source, const ValueAdapter& adapter,
                     u8* target, u32 length, ReadMode mode, u32* received) {
  u32 seed = 0;
  if (mode == kReadScrambled) {
    if (const GetCode failure = read_seed(source, &length, &seed)) return failure;
  }
  const u32 whole_length = mode == kReadCut ? source->expected : length;
  if (const GetCode failure = adapter.check(whole_length)) return failure;
  const u32 count = std::min(whole_length, adapter.needed());

  if (mode != kReadScrambled && length >= count) {
    const u8* bytes = source->memory ? std::exchange(source->memory, source->memory + length)
                                     : zop_take_input(connection, length);
    if (bytes) return adapter.store(bytes, whole_length, target, received);
  }

  const Staging staging(connection, adapter, target, count);
  u8* const bytes = staging.data();
  if (!bytes) return ZOPGET_NO_MEMORY;
  if (const GetCode failure = read_data(connection, *source, bytes, count, length)) return failure;
  if (mode == kReadScrambled) ox_scramble(bytes, count, seed);
  if (length < count) std::fill(bytes + length, bytes + count, length ? bytes[length - 1] : u8{0});
  return adapter.store(bytes, whole_length, target, received);
}

GetCode zop_getdata(ZopReadSource* source, ZopValueInfo* value, u32 length, ReadMode mode) {
  ZopCntl* connection = zop_get_cntl(source->handle);
  if (!connection) {
    ZOP_TRACE(source->handle, u"ZOP Error %s> handle [%u] not referenced", u"zop_getdata",
              source->handle);
    return ZOPGET_NO_HANDLE;
  }
  auto* target = static_cast<u8*>(value->address);
  const bool is_copy =
      mode == kReadPlain && length == value->capacity && arrives_in_own_form(*connection);
  if (is_copy || !target) {
    value->received = std::min(length, value->capacity);
    return read_data(*connection, *source, target, value->capacity, length);
  }
  return read_adapted(*connection, source, ValueAdapter(*connection, *value), target, length, mode,
                      &value->received);
}

GetCode zop_getdata_buffer(ZOP_HANDLE handle, void* target, u32 capacity, u32 type, u32 length,
                           u32* received) {
  ZopReadSource source = {handle};
  ZopValueInfo value;
  zop_valinfo_init(&value, target, capacity, type);
  const GetCode result = zop_getdata(&source, &value, length, kReadPlain);
  if (received) *received = value.received;
  return result;
}

GetCode read_owned(ZopCntl& connection, OwnedBytes& bytes, u32 length) {
  Held<OwnedBytes> held;
  const GetCode result = read_growing(connection, length, [&](u32 size) {
    auto* grown = static_cast<u8*>(zop_resize(held.data, size));
    if (grown) static_cast<OwnedBytes&>(held) = {grown, size};
    return grown;
  });
  if (result == ZOPGET_OK) held.replace(bytes);
  return result;
}

GetCode read_owned(ZopCntl& connection, OwnedText& text, u32 length) {
  Held<OwnedBytes> raw;
  if (const GetCode failure = read_owned(connection, raw, length)) return failure;

  const u64 size = converted_size(connection, length);
  Held<OwnedText> held;
  held.data = static_cast<VEM_UC*>(zop_resize(nullptr, size + sizeof(VEM_UC)));
  if (!held.data) return ZOPGET_NO_MEMORY;
  held.length = static_cast<u32>(size / sizeof(VEM_UC));

  ZopReadSource source = {connection.handle, raw.data};
  ZopValueInfo value;
  zop_valinfo_init(&value, held.data, held.length * sizeof(VEM_UC), ZOPTYPE_CHAR);
  if (const GetCode failure = zop_getdata(&source, &value, length, kReadPlain)) return failure;
  held.length = value.received / sizeof(VEM_UC);
  held.data[held.length] = 0;
  held.replace(text);
  return ZOPGET_OK;
}
