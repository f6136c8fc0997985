// thread_block.h
// Hands out the calling thread's block (thread_globals.h), which is made at its first use and freed
// at the thread's end, and looks after the message text and the buffers in it. Without memory for a
// block, every operation here does nothing or answers null or 0, unless it says otherwise.
#pragma once

#include <atomic>

#include "core/thread_globals.h"
#include "text/checked_format.h"
#include "text/record_texts.h"

namespace thread_block {
inline thread_local constinit ZopThreadGlobals* current = nullptr;  // null before the first use
ZopThreadGlobals* create();

// Frees what the conversion of text keeps in a block; ox_cnvrscp_init sets it.
inline constinit std::atomic<void (*)(ZopThreadGlobals*)> clean_up = nullptr;
}  // namespace thread_block

// Null without memory; the next call tries again.
inline ZopThreadGlobals* zop_get_globals() {
  ZopThreadGlobals* const block = thread_block::current;
  if (block != nullptr) [[likely]]
    return block;
  return thread_block::create();
}

// Where a failure is recorded. That of another connection makes way, and so does a mere refusal:
// the record and the message tell of one.
inline LastError& zop_failure_record(ZopThreadGlobals& thread) {
  LastError& last = thread.last;
  thread.has_reason = true;
  if (last.failed != thread.current || last.group != 0) {
    last.failed = thread.current;
    last.group = 0;
    last.io_error = ZOPIO_OK;
    last.get_error = ZOPGET_OK;
    thread.message[0] = 0;
  }
  return last;
}

// Closes the calling thread's trace files and frees its block (pass that, or null) with all that it
// owns. Runs by itself at the thread's end. A later use makes a new block.
void zop_globals_destroy(void* block);
// When the library is unloaded: the end of a thread no longer calls into it.
void zop_globals_key_free();

// ---- The message: the text that the program gets with its last error ---------------------------
// At most 511 units are kept. Threads without a block share one text.
namespace unchecked {
void zop_set_message(const VEM_UC* format, ...);
void zop_set_message_quiet(const VEM_UC* format, ...);
void zop_append_message(const VEM_UC* format, ...);
}  // namespace unchecked

// Replaces the message, which may be one of the arguments, and writes it to the error file.
template <class... A>
void zop_set_message(Format<A...> format, A... arguments) {
  unchecked::zop_set_message(format, arguments...);
}
// The same with a partner's text, which is one line in the error file.
void zop_set_partners_message(TextView text);
// The same without the error file.
template <class... A>
void zop_set_message_quiet(Format<A...> format, A... arguments) {
  unchecked::zop_set_message_quiet(format, arguments...);
}
template <class... A>
void zop_append_message(Format<A...> format, A... arguments) {
  unchecked::zop_append_message(format, arguments...);
}
void zop_clear_message();
VEM_UC* zop_get_message();  // never null

// ---- The field being converted, for the texts of errors ----------------------------------------
// The name needs no terminator and gets none; it is cut to 132 units, and so is its length.
void zop_set_field_info(const VEM_UC* name, u32 length, u32 index);
void zop_set_field_name(const VEM_UC* name, u32 length);
void zop_set_field_index(u32 index);
const VEM_UC* zop_get_field_name();
i32 zop_get_field_name_len();
i32 zop_get_field_index();

// ---- Buffers that the thread keeps from call to call -------------------------------------------
// All belong to the block, hold anything at first, and are null when memory is short.

// Lends one of two conversion buffers, of at least size bytes. Asking for a third is a runtime
// error, so borrow through LentBuffer.
u8* zop_resize_buffer4uc(u32 size);
// Anything but a lent buffer is ignored. One of more than a megabyte is freed.
void zop_release_buffer4uc(const void* buffer);
// Between two calls: takes both back, and frees one that has grown beyond 1024 bytes.
void zop_reset_buffers4uc();

class [[nodiscard]] LentBuffer {
 public:
  explicit LentBuffer(u32 size) : data_(zop_resize_buffer4uc(size)) {}
  ~LentBuffer() { zop_release_buffer4uc(data_); }
  LentBuffer(const LentBuffer&) = delete;
  LentBuffer& operator=(const LentBuffer&) = delete;

  u8* data() const { return data_; }
  explicit operator bool() const { return data_ != nullptr; }

 private:
  u8* const data_;
};

// Two buffers for at least so many elements. Growing keeps the content, but may move it.
constexpr u32 kImportElementSize = 128;
u8* zop_import_buffer(u32 elements);
u8* zop_import_buffer2(u32 elements);

constexpr u32 kScratchSize = 512 * 1024;
u8* zop_get_scratch();
u8* zop_get_scratch2();

// Give the memory back before the thread ends.
void zop_free_buffers4uc();
void zop_free_import_buffers();  // and the scratch buffers
