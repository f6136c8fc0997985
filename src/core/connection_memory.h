// connection_memory.h
// The memory that connections own. It comes from the tagged storage.
#pragma once

#include <cstddef>

#include "base/secret_bytes.h"
#include "core/control_block.h"

// Allocates (memory is null), resizes, or frees (size is 0). New bytes are zero. Null after a free
// and when memory is short; the old memory then stays as it is.
void* zop_resize(void* memory, u64 size);
inline void* zop_resize_ext(void* memory, u64 size) { return zop_resize(memory, size); }

// A local array or record that holds a secret.
template <class Secret>
class Wiped {
 public:
  ~Wiped() { wipe_bytes(&secret_, sizeof secret_); }
  Secret& operator*() { return secret_; }

 private:
  Secret secret_ = {};
};

// A copy of the value in place of what is there. False, and the text is empty, without memory.
bool zop_assign(OwnedText& text, TextView value);

// Wipes and frees what is there, and leaves the record empty.
void zop_release(OwnedBytes& bytes);
void zop_release(OwnedText& text);
void zop_release_credentials(LogonData& logon);  // the password too
void zop_release_io_buffer(ZopCntl& connection);

// Gives the connection a cleared area for its type information; false when memory is short.
bool zop_make_type_information(ZopCntl& connection);
