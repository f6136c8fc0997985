// last_error.h
// What a program learns after a failure: the thread's last error and message, and what the driver
// adds. A connection that has failed stays in use until then, so that its driver can be asked. No
// other is freed by the question.
#pragma once

#include "core/thread_block.h"
#include "zop/errors.h"

enum LastErrorMode : u32 {
  // Callers rely on: even this frees a connection that is closed or broken without an error, and in
  // the newer record one that has failed with ZOPIO_ERROR_NO_DATA or ZOPIO_ERROR_LOAD_BALANCING.
  kReadLastError = 0,
  // Forgets the error and frees its connection.
  kClearLastError = 1,
};

// Both fill the whole record. 0, or 1 when there is nothing to report.
i32 zop_get_error_info_ex(ZOP_ERROR_INFO_EX* info, LastErrorMode mode);
i32 zop_get_error_info(ZOP_ERROR_INFO* info, LastErrorMode mode);

// What a program or a partner reads when that was the reason.
inline constexpr VEM_UC kNoMemory[] = u"Unable to allocate needed memory";

// Before a call or receive, or an older failure would be told in place of its own.
void zop_clear_last_error();
// The same for an exception that a partner has raised, too.
void zop_clear_last_failure();

// In place of what the codes mean, or of ZOP_ERROR_SYSTEM_FAILURE for a mere message.
void zop_set_error_group(u32 group);

// The program has asked for what cannot be, and nothing has happened to the connection.
template <class... A>
void zop_note_refusal(Format<A...> format, A... arguments) {
  zop_clear_last_failure();
  zop_set_message_quiet(format, arguments...);
  zop_set_error_group(ZOP_ERROR_PROGRAM);
}

// Whether the running function of the interface has recorded why it fails, or cannot. What has
// been forgotten since, as a callback of the program has asked for it or called on, does not count.
bool zop_has_reason();

// An operation on a connection that has failed before: the reason for its error state is the
// thread's last error again, whatever the thread has done since.
void zop_tell_again(const ZopCntl& connection);

// Makes ZOP_NOT_OWNER, ZOP_INVALID_HANDLE or ZOP_CLOSED the thread's last error, or an older
// failure would be told as its reason; but what has ended that connection stays. Answers the code.
ZOP_RC zop_refuse(ZOP_HANDLE handle, ZOP_RC code);

// At the end of a function that has begun with a CurrentConnection. When it has recorded no reason,
// what the code says becomes one, or the program would hear that of an older failure. But
// ZOP_FAILURE may be an ordinary answer, such as that none is attached: it leaves the older one to
// be asked for, and who means a failure by it records the reason. Answers the code.
ZOP_RC zop_with_reason(const VEM_UC* function, ZOP_RC code);

// Keeps it over what comes between, which may fail too: a handler of the program, or an ending.
class KeptFailure {
 public:
  KeptFailure();
  ~KeptFailure();
  KeptFailure(const KeptFailure&) = delete;
  KeptFailure& operator=(const KeptFailure&) = delete;

  const VEM_UC* message() const { return message_; }

 private:
  LastError last_ = {};
  ExceptionInfo exception_ = {};
  decltype(ZopThreadGlobals::error_key) key_ = {};  // which the program may have been handed
  decltype(ZopThreadGlobals::message) message_ = {};
};

// The key of the older record, or a text that says why there is none. It lies in the thread's
// error_key.
const VEM_UC* zop_last_error_key();

// The name of a group of errors, which is also their key.
const VEM_UC* zop_error_group_key(u32 group);
