#include "core/last_error.h"

#include "core/connection_errors.h"
#include "core/connection_lifecycle.h"
#include "core/dialogue.h"
#include "core/freed_handles.h"
#include "core/settings.h"
#include "core/thread_block.h"
#include "core/transport_drivers.h"
#include "text/formatted_text.h"

namespace {

constexpr i32 kNothingToReport = 1;

template <std::size_t N, class... A>
void print(VEM_UC (&field)[N], Format<A...> format, A... arguments) {
  snprintfTruncU16(field, N, format, arguments...);
}

// The thread's last error and message as they were when the question came.
class Failure : public LastError {
 public:
  Failure(ZopThreadGlobals& thread, LastErrorMode mode)
      : LastError(thread.last), mode_(mode), turn_(failed.handle, TurnFor::kIfIdle) {
    set_text(message_, text_of(thread.message));
    if (mode != kClearLastError) return;
    thread.last = {};
    zop_clear_message();
  }

  TextView message() const { return text_of(message_); }
  TextView trimmed_message() const {
    return without_leading_blanks(without_trailing_blanks(message()));
  }
  // Null also when another thread has used it since, or is at work on it now.
  ZopCntl* connection() const {
    ZopCntl* found = turn_.is_refused() ? nullptr : failed.get();
    return found && found->owner == ThrGetCurrentId() ? found : nullptr;
  }
  const VEM_UC* driver_name() const {
    const ZopCntl* found = connection();
    return found ? zop_type_name(found->type) : u"???";
  }
  const VEM_UC* direction() const {
    const ZopCntl* found = connection();
    return !found ? u"???" : found->state.writing ? u"OUTPUT" : u"INPUT";
  }

  // Where it happened, for those who read the source.
  void describe(VEM_UC (&text)[128]) const {
    VEM_UC reader[64] = {};
    VEM_UC writer[64] = {};
    if (get_error_id != 0) {
      print(reader, u": GET ID=%04x LINE=%d CODE=%d ", get_error_id, get_error_line, get_error);
    }
    if (put_error_id != 0) print(writer, u": PUT ID=%04x LINE=%d ", put_error_id, put_error_line);
    print(text, u"IO HANDLE=%d DRV=%s LINE=%d CODE=%d %s%s", failed.handle, driver_name(),
          io_error_line, io_error, reader, writer);
  }

  // When all has been asked of the connection.
  void settle(bool free_anyway = false) const {
    const ZopCntl* found = connection();
    if (!found) return;
    const bool is_over =
        has_code() ? free_anyway || mode_ == kClearLastError : zop_has_ended(*found);
    if (is_over) ox_zopfree(found->handle, u"oxzopio", __LINE__);
  }

 private:
  LastErrorMode mode_;
  const HeldTurn turn_;
  VEM_UC message_[512];
};

void ask_driver(ZopCntl& connection, ZOP_ERROR_INFO& info) {
  if (const auto ask = zop_driver(connection).error_info) ask(&connection.driver, &info);
}

// ---- The newer record ------------------------------------------------------------------------
u32 group_of(IoCode code) {
  // clang-format off
  switch (code) {
    case ZOPIO_ERROR_NOMEM:          return ZOP_ERROR_RESOURCE;
    case ZOPIO_ERROR_SYSERROR:
    case ZOPIO_ERROR_LOAD_BALANCING: return ZOP_ERROR_COMMUNICATION;
    case ZOPIO_ERROR_NO_DATA:        return ZOP_ERROR_PROTOCOL;
    case ZOPIO_ERROR_CANCELLED:      return ZOP_ERROR_CANCELLED;
    case ZOPIO_ERROR_BUSY:           return ZOP_ERROR_BUSY;
    default:                         return ZOP_ERROR_SYSTEM_FAILURE;
  }
  // clang-format on
}

i32 report(ZOP_ERROR_INFO_EX& info, u32 group, TextView message) {
  info.group = group;
  set_text(info.key, zop_error_group_key(group));
  set_text(info.message, message);
  return 0;
}

i32 report_io_error(ZOP_ERROR_INFO_EX& info, const Failure& failure) {
  const IoCode code = failure.io_error;
  const u32 group = group_of(code);
  if (code == ZOPIO_ERROR_NO_DATA) return report(info, group, u"No data received");
  if (code == ZOPIO_ERROR_LOAD_BALANCING || !failure.trimmed_message().empty()) {
    return report(info, group, failure.trimmed_message());
  }
  if (code == ZOPIO_ERROR_NOMEM) return report(info, group, kNoMemory);
  ZopCntl* connection = failure.connection();
  if (!connection) {
    return report(info, ZOP_ERROR_PROGRAM, u"Invalid ZOP handle or connection already closed");
  }
  if (code == ZOPIO_ERROR_SYSERROR) {
    ZOP_ERROR_INFO details = {};
    ask_driver(*connection, details);
    return report(info, group, text_of(details.message));
  }
  VEM_UC place[128];
  failure.describe(place);
  print(info.message, u"%s\nZOP DRV=%s %s", place, failure.driver_name(), failure.direction());
  return report(info, group, text_of(info.message));
}

i32 report_failure(ZOP_ERROR_INFO_EX& info, const Failure& failure) {
  if (failure.group != 0) return report(info, failure.group, failure.message());
  if (failure.io_error != ZOPIO_OK) return report_io_error(info, failure);
  if (failure.get_error == ZOPGET_NO_MEMORY) {
    return report(info, ZOP_ERROR_RESOURCE,
                  failure.message().empty() ? kNoMemory : failure.message());
  }
  if (failure.get_error == ZOPGET_OK) {
    const TextView message = failure.trimmed_message();
    return message.empty() ? kNothingToReport : report(info, ZOP_ERROR_SYSTEM_FAILURE, message);
  }
  if (!failure.message().empty()) return report(info, ZOP_ERROR_SYSTEM_FAILURE, failure.message());
  print(info.message, u"ZOP_GET%d, GET ID=%04x LINE=%d", failure.get_error, failure.get_error_id,
        failure.get_error_line);
  return report(info, ZOP_ERROR_PROTOCOL, text_of(info.message));
}

// ---- The older record ------------------------------------------------------------------------
i32 report(ZOP_ERROR_INFO& info, TextView key, TextView message) {
  set_text(info.key, key);
  set_text(info.message, message);
  return 0;
}

void report_io_error(ZOP_ERROR_INFO& info, const Failure& failure) {
  print(info.key, u"ZOP_IO%d", failure.io_error);
  print(info.status, u"ZOP DRV=%s %s", failure.driver_name(), failure.direction());
  failure.describe(info.intstat);
  ZopCntl* connection = failure.connection();
  if (failure.io_error == ZOPIO_ERROR_NOMEM) {
    set_text(info.message, kNoMemory);
  } else if (!connection) {
    set_text(info.message, u">>> invalid ZOP handle <<<");
  } else if (failure.io_error != ZOPIO_ERROR_LOAD_BALANCING) {
    ask_driver(*connection, info);
    failure.describe(info.intstat);
    const TextView message = text_of(info.message);
    store_text(info.message, message.size(), without_leading_blanks(message), u' ');
  }
}

i32 report_failure(ZOP_ERROR_INFO& info, const Failure& failure) {
  if (failure.io_error != ZOPIO_OK) {
    report_io_error(info, failure);
  } else if (failure.get_error != ZOPGET_OK) {
    print(info.key, u"ZOP_GET%d", failure.get_error);
    print(info.intstat, u"GET ID=%04x LINE=%d", failure.get_error_id, failure.get_error_line);
  }
  if (failure.message().empty()) return failure.has_code() ? 0 : kNothingToReport;
  set_text(info.message, failure.message());
  return 0;
}

// The end of a connection may have freed it, and a failed open has answered 0. But of a handle that
// the program itself has closed, no older failure tells why it is refused.
bool concerns(ConnectionRef failed, ZOP_HANDLE handle, const ZopThreadGlobals& thread) {
  if (const ZopCntl* found = zop_get_cntl(handle)) return failed == ConnectionRef::of(*found);
  if (handle == 0) return failed.handle == 0 || failed == thread.failed_open;
  return failed.handle == handle && zop_rests(handle);
}

// As opposed to a refusal.
bool has_failure(const ZopThreadGlobals& thread) {
  return thread.last.has_code() || (thread.last.group == 0 && thread.message[0] != 0);
}

}  // namespace

const VEM_UC* zop_error_group_key(u32 group) {
  // clang-format off
  switch (group) {
    case ZOP_ERROR_PROGRAM:               return u"ZOP_ERROR_PROGRAM";
    case ZOP_ERROR_COMMUNICATION:         return u"ZOP_ERROR_COMMUNICATION";
    case ZOP_ERROR_LOGON_FAILURE:         return u"ZOP_ERROR_LOGON_FAILURE";
    case ZOP_ERROR_APPLICATION_EXCEPTION: return u"ZOP_ERROR_APPLICATION_EXCEPTION";
    case ZOP_ERROR_RESOURCE:              return u"ZOP_ERROR_RESOURCE";
    case ZOP_ERROR_PROTOCOL:              return u"ZOP_ERROR_PROTOCOL";
    case ZOP_ERROR_CANCELLED:             return u"ZOP_ERROR_CANCELLED";
    case ZOP_ERROR_BUSY:                  return u"ZOP_ERROR_BUSY";
    default:                              return u"ZOP_ERROR_SYSTEM_FAILURE";
  }
  // clang-format on
}

i32 zop_get_error_info_ex(ZOP_ERROR_INFO_EX* info, LastErrorMode mode) {
  *info = {};
  if (!zop_is_initialized()) {
    return report(*info, ZOP_ERROR_PROGRAM, u"ZOP subsystem not yet initialized");
  }
  ZopThreadGlobals* thread = zop_get_globals();
  if (!thread) return report(*info, ZOP_ERROR_RESOURCE, kNoMemory);
  const Failure failure(*thread, mode);
  const i32 result = report_failure(*info, failure);
  failure.settle(failure.io_error == ZOPIO_ERROR_NO_DATA ||
                 failure.io_error == ZOPIO_ERROR_LOAD_BALANCING);
  return result;
}

i32 zop_get_error_info(ZOP_ERROR_INFO* info, LastErrorMode mode) {
  *info = {};
  if (!zop_is_initialized()) {
    return report(*info, u"ZOP_NOT_INIT", u"ZOP subsystem not yet initialized.");
  }
  ZopThreadGlobals* thread = zop_get_globals();
  if (!thread) {
    return report(*info, u"ZOP_MEMORY_INSUFFICIENT", u"unable to allocate needed memory.");
  }
  const Failure failure(*thread, mode);
  const i32 result = report_failure(*info, failure);
  failure.settle();
  return result;
}

void zop_clear_last_error() {
  if (ZopThreadGlobals* thread = zop_get_globals()) thread->last = {};
  if (zop_get_message()[0] != 0) zop_clear_message();
}

void zop_clear_last_failure() {
  zop_clear_last_error();
  if (ZopThreadGlobals* thread = zop_get_globals()) thread->exception_info = {};
}

void zop_set_error_group(u32 group) {
  if (ZopThreadGlobals* thread = zop_get_globals()) thread->last.group = group;
}

bool zop_has_reason() {
  const ZopThreadGlobals* const thread = zop_get_globals();
  if (!thread) return true;
  const ExceptionInfo& exception = thread->exception_info;
  return thread->has_reason && (thread->last.has_code() || thread->message[0] != 0 ||
                                exception.name_length != 0 || exception.message_length != 0);
}

void zop_tell_again(const ZopCntl& connection) {
  ZopThreadGlobals* const thread = zop_get_globals();
  if (!thread) return;
  if (has_failure(*thread) && thread->last.failed == ConnectionRef::of(connection)) return;
  zop_set_current(*thread, connection);
  zop_set_io_error(connection.error_state, __LINE__);
  if (connection.reason.length != 0) zop_set_message_quiet(u"%s", connection.reason.data);
}

ZOP_RC zop_refuse(ZOP_HANDLE handle, ZOP_RC code) {
  ZopThreadGlobals* const thread = zop_get_globals();
  if (!thread) return code;
  if (has_failure(*thread) && concerns(thread->last.failed, handle, *thread)) return code;

  zop_clear_last_failure();
  const ZopCntl* const connection = zop_get_cntl(handle);
  if (!connection) {
    zop_note_bad_handle(handle, __LINE__);
  } else if (code == ZOP_CLOSED && connection->error_state != ZOPIO_OK) {
    zop_tell_again(*connection);
  } else if (code == ZOP_CLOSED) {
    zop_set_io_error(ZOPIO_ERROR_SYSERROR, __LINE__);
    zop_set_message_quiet(u"The connection has ended");
  } else {
    zop_set_message_quiet(u"The connection belongs to another thread");
  }
  return code;
}

ZOP_RC zop_with_reason(const VEM_UC* function, ZOP_RC code) {
  if (zop_has_reason()) return code;
  if (code == ZOP_INVALID_HANDLE || code == ZOP_NOT_OWNER) {
    return zop_refuse(zop_get_globals()->current.handle, code);
  }
  if (code == ZOP_INVALID_PARAMETER) {
    zop_note_refusal(u"%s: an argument is missing or cannot be", function);
  } else if (code == ZOP_CALL_NOT_SUPPORTED) {
    zop_note_refusal(u"%s: this is not supported", function);
  } else if (code == ZOP_MEMORY_INSUFFICIENT) {
    zop_note_refusal(kNoMemory);
    zop_set_error_group(ZOP_ERROR_RESOURCE);
  }
  return code;
}

KeptFailure::KeptFailure() {
  const ZopThreadGlobals* thread = thread_block::current;
  if (!thread) return;
  last_ = thread->last;
  exception_ = thread->exception_info;
  set_text(key_, text_of(thread->error_key));
  set_text(message_, text_of(thread->message));
}

KeptFailure::~KeptFailure() {
  ZopThreadGlobals* thread = thread_block::current;
  if (!thread) return;
  thread->last = last_;
  thread->exception_info = exception_;
  set_text(thread->error_key, text_of(key_));
  set_text(thread->message, text_of(message_));
}

const VEM_UC* zop_last_error_key() {
  ZopThreadGlobals* thread = zop_get_globals();
  if (!thread) return u"ZOP_MEMORY_INSUFFICIENT";
  ZOP_ERROR_INFO info;
  if (zop_get_error_info(&info, kReadLastError) == kNothingToReport) {
    set_text(thread->error_key, u">> unknown ZOP error, no error log found <<");
  } else {
    set_text(thread->error_key, info.key[0] != 0 ? text_of(info.key) : u"COMMUNICATION_FAILURE");
  }
  return thread->error_key;
}
