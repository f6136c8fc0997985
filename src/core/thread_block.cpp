#include "core/thread_block.h"

#include <algorithm>
#include <bit>
#include <cstdarg>
#include <cstdlib>
#include <new>

#include "core/connection_lifecycle.h"
#include "core/cut_text.h"
#include "core/shown_texts.h"
#include "core/trace_files.h"
#include "platform/lock.h"
#include "tables/raise.h"

namespace {

// Only there so that a thread's end frees its block: lookups go by thread_block::current.
constinit ThrKey zop_thread_key = kNoKey;

using Message = decltype(ZopThreadGlobals::message);
constinit platform::Lock fallback_lock = {};
// Changed under the lock and read without it: its last unit stays 0.
constinit Message zop_message_fallback = {};

// ---- The message -------------------------------------------------------------------------------

template <class Change>
void change_message(Change change) {
  if (ZopThreadGlobals* block = zop_get_globals()) return change(block->message);
  const platform::LockGuard guard(fallback_lock);
  change(zop_message_fallback);
}

using FormattedText = CutText<8192>;

void store_message(TextView text) {
  if (ZopThreadGlobals* block = zop_get_globals()) zop_failure_record(*block);
  change_message([text](Message& message) { set_text(message, text); });
}

// ---- Buffers -----------------------------------------------------------------------------------

// Of one huge text, a thread would else keep the room until it ends.
constexpr u32 kLargestConversionKept = 1024 * 1024;

void free_buffers(KeptBuffer (&buffers)[2]) {
  for (KeptBuffer& buffer : buffers) buffer.release();
}

// The first conversion buffer serves value after value, so it grows ahead of small requests.
u32 generous_size(u32 size) {
  constexpr u32 kSmallest = 64;
  constexpr u32 kExactFrom = 10240;
  return size < kExactFrom ? std::max(kSmallest, std::bit_ceil(size + 1)) : size;
}

u8* import_buffer(u32 which, u32 elements) {
  ZopThreadGlobals* const block = zop_get_globals();
  if (block == nullptr) return nullptr;
  KeptBuffer& buffer = block->import_buffer[which];
  const u64 size = u64{std::max(elements, 1u)} * kImportElementSize;
  if (buffer.size >= size) return buffer.data;
  void* const grown = size <= UINT32_MAX ? std::realloc(buffer.data, size) : nullptr;
  if (grown == nullptr) {
    buffer.release();
  } else {
    buffer = {static_cast<u8*>(grown), static_cast<u32>(size)};
  }
  return buffer.data;
}

u8* scratch_buffer(u32 which) {
  ZopThreadGlobals* const block = zop_get_globals();
  return block != nullptr ? block->scratch[which].with_room(kScratchSize) : nullptr;
}

}  // namespace

// ---- The block ---------------------------------------------------------------------------------

ZopThreadGlobals* thread_block::create() {
  if (ThrKeyGet(&zop_thread_key, zop_globals_destroy) == THR_ERR_NO_RESOURCES) return nullptr;
  auto* const block = new (std::nothrow) ZopThreadGlobals{};
  if (block == nullptr) return nullptr;
  if (ThrKeyVarSet(&zop_thread_key, block) != THR_ERR_OK) {
    delete block;
    return nullptr;
  }
  block->thread = ThrGetCurrentId();
  return current = block;
}

void zop_globals_destroy(void* /*block*/) {
  ZopThreadGlobals* const block = thread_block::current;
  if (block == nullptr) return;
  zop_free_failed_open();
  zop_close_thread_traces(block);
  zop_free_buffers4uc();
  zop_free_import_buffers();
  if (const auto clean_up = thread_block::clean_up.load()) clean_up(block);
  thread_block::current = nullptr;
  delete block;
  // Setting a key that has been deleted would make a new one.
  if (std::atomic_ref(zop_thread_key) != kNoKey) ThrKeyVarSet(&zop_thread_key, nullptr);
  ThrUnregisterSelf();
}

void zop_globals_key_free() { ThrKeyDel(&zop_thread_key); }

// ---- The message -------------------------------------------------------------------------------

void unchecked::zop_set_message(const VEM_UC* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const FormattedText text(format, arguments);
  va_end(arguments);
  ::zop_error_printf(0, u"======> %s\n", text.c_str());
  store_message(text.view());
}

void zop_set_partners_message(TextView text) {
  ::zop_error_printf(0, u"======> %s\n", zop_shown_line(text).data());
  store_message(text);
}

void unchecked::zop_set_message_quiet(const VEM_UC* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const FormattedText text(format, arguments);
  va_end(arguments);
  store_message(text.view());
}

void unchecked::zop_append_message(const VEM_UC* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const FormattedText text(format, arguments);
  va_end(arguments);
  change_message([&text](Message& message) {
    const std::size_t used = text_of(message).size();
    store_text(message + used, std::size(message) - 1 - used, text.view(), 0);
  });
}

void zop_clear_message() {
  change_message([](Message& message) { message[0] = 0; });
}

VEM_UC* zop_get_message() {
  ZopThreadGlobals* const block = zop_get_globals();
  return block != nullptr ? block->message : zop_message_fallback;
}

// ---- The field being converted -----------------------------------------------------------------

void zop_set_field_info(const VEM_UC* name, u32 length, u32 index) {
  zop_set_field_name(name, length);
  zop_set_field_index(index);
}

void zop_set_field_name(const VEM_UC* name, u32 length) {
  if (ZopThreadGlobals* block = zop_get_globals()) {
    block->field_name_len = static_cast<i32>(set_padded(block->field_name, {name, length}));
  }
}

void zop_set_field_index(u32 index) {
  if (ZopThreadGlobals* block = zop_get_globals()) block->field_index = static_cast<i32>(index);
}

const VEM_UC* zop_get_field_name() {
  const ZopThreadGlobals* const block = zop_get_globals();
  return block != nullptr ? block->field_name : nullptr;
}

i32 zop_get_field_name_len() {
  const ZopThreadGlobals* const block = zop_get_globals();
  return block != nullptr ? block->field_name_len : 0;
}

i32 zop_get_field_index() {
  const ZopThreadGlobals* const block = zop_get_globals();
  return block != nullptr ? block->field_index : 0;
}

// ---- Buffers -----------------------------------------------------------------------------------

u8* KeptBuffer::with_room(u32 bytes) {
  if (data != nullptr && size >= bytes) return data;
  release();
  data = static_cast<u8*>(std::malloc(std::max(bytes, 1u)));
  if (data != nullptr) size = bytes;
  return data;
}

void KeptBuffer::release() {
  std::free(data);
  *this = {};
}

u8* zop_resize_buffer4uc(u32 size) {
  ZopThreadGlobals* const block = zop_get_globals();
  if (block == nullptr) return nullptr;
  const bool first = !block->conv_buffer[0].lent;
  KeptBuffer& buffer = block->conv_buffer[first ? 0 : 1];
  if (buffer.lent) OX_RAISE(u"SYSTEM_ZOP_TLSALLBUFFERSINUSE");
  const bool must_grow = buffer.data == nullptr || buffer.size < size;
  buffer.lent = buffer.with_room(first && must_grow ? generous_size(size) : size) != nullptr;
  return buffer.data;
}

void zop_release_buffer4uc(const void* data) {
  ZopThreadGlobals* const block = thread_block::current;
  if (block == nullptr) return;
  for (KeptBuffer& buffer : block->conv_buffer) {
    if (buffer.data != data) continue;
    buffer.lent = false;
    if (buffer.size > kLargestConversionKept) buffer.release();
  }
}

void zop_reset_buffers4uc() {
  constexpr u32 kLargestKept = 1024;
  ZopThreadGlobals* const block = thread_block::current;
  if (block == nullptr) return;
  for (KeptBuffer& buffer : block->conv_buffer) {
    buffer.lent = false;
    if (buffer.size > kLargestKept) buffer.release();
  }
}

u8* zop_import_buffer(u32 elements) { return import_buffer(0, elements); }
u8* zop_import_buffer2(u32 elements) { return import_buffer(1, elements); }
u8* zop_get_scratch() { return scratch_buffer(0); }
u8* zop_get_scratch2() { return scratch_buffer(1); }

void zop_free_buffers4uc() {
  if (ZopThreadGlobals* block = thread_block::current) free_buffers(block->conv_buffer);
}

void zop_free_import_buffers() {
  if (ZopThreadGlobals* block = thread_block::current) {
    free_buffers(block->import_buffer);
    free_buffers(block->scratch);
  }
}
