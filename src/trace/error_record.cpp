#include "trace/error_record.h"

#include <algorithm>
#include <cerrno>
#include <new>
#include <utility>

#include "base/release.h"
#include "base/threads.h"
#include "platform/platform.h"
#include "text/error_number_texts.h"
#include "text/formatted_text.h"
#include "text/record_texts.h"
#include "trace/error_record_block.h"
#include "trace/error_record_exchange.h"

using std::u16string;
using std::u16string_view;
using namespace std::literals;

namespace {

constexpr VEM_UC kTraceModule[] = u"errinfo";
constexpr std::size_t kMaxErrnoText = 127;

// ---- Texts -----------------------------------------------------------------------------------

// Leaves the arguments where they are, so that they can be formatted again. A text over the room
// here is cut: it is far too long for a record, which then is refused.
u16string format_text(const VEM_UC* format, va_list arguments) {
  constexpr std::size_t kRoom = 4 * ERR_MAX_LENGTH;
  VEM_UC text[kRoom + 1] = {};
  va_list copy;
  va_copy(copy, arguments);
  const int outer_error = std::exchange(errno, 0);
  const int length = vswprintfU16(text, kRoom, format, copy);
  va_end(copy);
  if (std::exchange(errno, outer_error) == ENOMEM && length < 0) throw std::bad_alloc();
  return text;
}

u16string decimal(i64 value) {
  VEM_UC text[24];
  sprintfU16(text, u"%I64d", value);
  return text;
}
u16string decimal_or_empty(i32 value) { return value != 0 ? decimal(value) : u16string(); }

u16string_view errno_text(i32 error_number) {
  return u16string_view(NTErrorText(static_cast<u32>(error_number))).substr(0, kMaxErrnoText);
}

u16string local_time_text() {
  const std::time_t now = platform::wall_clock_seconds();
  std::tm local;
  VEM_UC text[26];
  if (ThrLocaltime(&now, &local) == nullptr) return u"error in ThrLocaltime";
  if (ThrAsctime(&local, text) == nullptr) return u"error in ThrAsctime";
  u16string result = text;
  if (result.ends_with(u'\n')) result.pop_back();
  return result;
}

u16string_view base_name(u16string_view path) { return path.substr(path.find_last_of(u"/\\") + 1); }

// ---- Formats with a message number -----------------------------------------------------------

// u"(12345)no file %s" has the message number 12345; most formats have none.
struct Message {
  u16string number;
  u16string text;
  u16string vargs;  // the arguments by themselves; only beside a number
};

// Answers the number in front of a format, which moves behind it.
u16string take_message_number(const VEM_UC** format, i32 number_length) {
  const auto length = static_cast<std::size_t>(number_length);
  const u16string_view view = *format;
  if (view.size() < length + 2 || view.front() != u'(' || view[length + 1] != u')') return {};
  *format += length + 2;
  return u16string(view.substr(1, length));
}

// Formats messages that share one argument list, each with the arguments that the last one left.
class MessageFormatter {
 public:
  MessageFormatter(const ErrThrBlk& block, va_list arguments)
      : number_length_(block.message_number_length) {
    va_copy(arguments_, arguments);
  }
  ~MessageFormatter() { va_end(arguments_); }
  MessageFormatter(const MessageFormatter&) = delete;
  MessageFormatter& operator=(const MessageFormatter&) = delete;

  Message next(const VEM_UC* format) {
    format = or_empty(format);
    u16string number = take_message_number(&format, number_length_);
    if (!in_step_) return {number, format, {}};
    Message message = {number, format_text(format, arguments_), {}};
    if (!number.empty()) {
      u16string specifications;
      if (ErrGetVargFmt(&specifications, format) != ERR_OK) throw std::bad_alloc();
      message.vargs = format_text(specifications.c_str(), arguments_);
    }
    in_step_ = formatter::for_each_printed(format, [this](formatter::Kind kind) { skip(kind); });
    return message;
  }

 private:
  void skip(formatter::Kind kind) {
    if (kind == formatter::Kind::kInt32) {
      va_arg(arguments_, i32);
    } else if (kind == formatter::Kind::kInt64) {
      va_arg(arguments_, i64);
    } else if (kind == formatter::Kind::kDouble) {
      va_arg(arguments_, double);
    } else {
      va_arg(arguments_, const void*);
    }
  }

  const i32 number_length_;
  va_list arguments_;
  bool in_step_ =
      true;  // false behind a format that cannot be followed: later ones stay as they are
};

// ---- Building a record -----------------------------------------------------------------------

void trace_refused_record(const u16string (&fields)[ERR_FIELDS]) {
  TRACE_ERROR(u"ErrISetSys: error info too large");
  if (!trace::is_on(1)) return;
  trace::LineBracket bracket(1);
  DpTrcNoThr(DpTrcHandle, u"%s\n", fields[ERR_FLD_TIME].c_str());
  for (const i32 position : kPrintOrder) {
    DpTrcNoThr(DpTrcHandle, u"%-12.12s%s\n", kFieldLabels[position], fields[position].c_str());
  }
}

void log_system_error(const u16string (&fields)[ERR_FIELDS], i32 line, i32 error_number) {
  static constexpr VEM_UC kLogId[] = u"Q0I";
  const VEM_UC* detail = fields[ERR_FLD_DETAIL].c_str();
  const VEM_UC* system_call = fields[ERR_FLD_SYSTEM_CALL].c_str();
  const VEM_UC* module = fields[ERR_FLD_MODULE].c_str();

  if (error_number != 0) {
    TRACE(1, u"***LOG %s=> %s: %s (%d: %s) [%s %d]\n", kLogId, detail, system_call, error_number,
          fields[ERR_FLD_ERRNO_TEXT].c_str(), module, line);
  } else {
    TRACE(1, u"***LOG %s=> %s: %s [%s %d]\n", kLogId, detail, system_call, module, line);
  }

  trace::LocationBracket bracket(base_name(module).data(), line);
  DpSysLog(kLogId, detail, system_call, u"%14.14s%3d", system_call, error_number);
}

// Makes the texts the thread's record. They may lie in the record that they replace.
int store_record(ErrThrBlk* block, const u16string (&fields)[ERR_FIELDS]) {
  u16string record;
  for (const u16string& field : fields) record.append(field.c_str(), field.size() + 1);
  if (record.size() > ERR_MAX_LENGTH) {
    trace_refused_record(fields);
    block->length = 0;
    return ERR_TOO_LARGE;
  }
  std::copy(record.begin(), record.end(), block->record);
  block->length = static_cast<u32>(record.size());
  return ERR_OK;
}

struct SystemCall {
  const VEM_UC* name = nullptr;
  i32 error_number = 0;
  u8 log = 0;
};

int set_formatted(const VEM_UC* component, i32 version, const VEM_UC* module, i32 line,
                  const VEM_UC* error, i32 rc, const VEM_UC* detail, const SystemCall& call,
                  va_list arguments) try {
  const ErrThrBlk* block = ErrIGetThrBlk();
  if (block == nullptr) return ERR_NO_MEMORY;
  MessageFormatter messages(*block, arguments);
  const Message what = messages.next(error);
  const Message more = messages.next(detail);
  return ErrISetSys(component, version, module, line, call.log, what.text.c_str(), rc,
                    more.text.c_str(), call.name, call.error_number, what.number.c_str(),
                    what.vargs.c_str(), more.number.c_str(), more.vargs.c_str());
} catch (const std::bad_alloc&) {
  return ERR_NO_MEMORY;
}

// ---- Replacing a field -----------------------------------------------------------------------

// Needs no memory, so that fields which belong together change together. The value may lie in the
// record.
int replace_field(ErrThrBlk* block, i32 position, u16string_view value) {
  const RecordFields fields = split_record(block->content());
  if (fields.count < ERR_FIELDS) return ERR_INCOMPLETE;

  const u16string_view old = fields.text[position];
  if (block->length - old.size() + value.size() > ERR_MAX_LENGTH) {
    TRACE_ERROR(u"ErrReplace: error info too large");
    return ERR_TOO_LARGE;
  }
  const auto start = static_cast<std::size_t>(old.data() - block->record);
  VEM_UC tail[ERR_MAX_LENGTH];
  std::size_t length = value.copy(tail, value.size());
  length += block->content().copy(tail + length, block->length, start + old.size());
  std::copy_n(tail, length, block->record + start);
  block->length = static_cast<u32>(start + length);
  return ERR_OK;
}

// ERROR and DETAIL bring their message number and its arguments along.
int replace_message(ErrThrBlk* block, i32 position, const VEM_UC* format, va_list arguments) {
  const Message message = MessageFormatter(*block, arguments).next(format);
  const i32 number_position =
      position == ERR_FLD_ERROR ? ERR_FLD_ERROR_MSG_NO : ERR_FLD_DETAIL_MSG_NO;
  int rc = replace_field(block, position, message.text);
  if (rc == ERR_OK) rc = replace_field(block, number_position, message.number);
  if (rc == ERR_OK) rc = replace_field(block, number_position + 1, message.vargs);
  return rc;
}

int replace(i32 position, va_list arguments) try {
  ErrThrBlk* block = ErrIGetThrBlk();
  if (block == nullptr) return ERR_NO_MEMORY;
  if (block->length == 0) {
    TRACE(2, u"ErrReplace: no error info available\n");
    return ERR_NO_INFO;
  }

  switch (position) {
    case ERR_FLD_ERROR:
    case ERR_FLD_DETAIL:
      return replace_message(block, position, va_arg(arguments, const VEM_UC*), arguments);

    case ERR_FLD_RC:
    case ERR_FLD_COUNTER:
      return replace_field(block, position, decimal_or_empty(va_arg(arguments, i32)));

    case ERR_FLD_ERRNO: {
      const i32 error_number = va_arg(arguments, i32);
      const int rc = replace_field(block, position, decimal(error_number));
      if (rc != ERR_OK) return rc;
      return replace_field(block, ERR_FLD_ERRNO_TEXT, errno_text(error_number));
    }

    case ERR_FLD_LOCATION:
    case ERR_FLD_ERROR_MSG_NO:
    case ERR_FLD_DETAIL_MSG_NO: {
      const VEM_UC* format = va_arg(arguments, const VEM_UC*);
      return replace_field(block, position, format_text(or_empty(format), arguments));
    }

    case ERR_FLD_COMPONENT:
    case ERR_FLD_RELEASE:
    case ERR_FLD_VERSION:
    case ERR_FLD_MODULE:
    case ERR_FLD_LINE:
    case ERR_FLD_SYSTEM_CALL:
    case ERR_FLD_ERRNO_TEXT:
    case ERR_FLD_ERROR_VARGS:
    case ERR_FLD_DETAIL_VARGS:
      return replace_field(block, position, or_empty(va_arg(arguments, const VEM_UC*)));

    default:
      return ERR_BAD_POSITION;
  }
} catch (const std::bad_alloc&) {
  return ERR_NO_MEMORY;
}

int set_location(const VEM_UC* format, va_list arguments) try {
  ErrThrBlk* block = ErrIGetThrBlk();
  if (block == nullptr) return ERR_NO_MEMORY;
  block->location = format_text(or_empty(format), arguments);
  return ERR_OK;
} catch (const std::bad_alloc&) {
  return ERR_NO_MEMORY;
}

}  // namespace

// ---- Setting ---------------------------------------------------------------------------------

int unchecked::ErrSet(const VEM_UC* component, i32 version, const VEM_UC* module, i32 line,
                      const VEM_UC* error, i32 rc, const VEM_UC* detail, ...) {
  va_list arguments;
  va_start(arguments, detail);
  const int result =
      set_formatted(component, version, module, line, error, rc, detail, {}, arguments);
  va_end(arguments);
  return result;
}

int unchecked::ErrSetSys(const VEM_UC* component, i32 version, const VEM_UC* module, i32 line,
                         u8 log, const VEM_UC* error, i32 rc, const VEM_UC* detail,
                         const VEM_UC* system_call, i32 error_number, ...) {
  va_list arguments;
  va_start(arguments, error_number);
  const int result = set_formatted(component, version, module, line, error, rc, detail,
                                   {system_call, error_number, log}, arguments);
  va_end(arguments);
  return result;
}

int ErrISetSys(const VEM_UC* component, i32 version, const VEM_UC* module, i32 line, u8 log,
               const VEM_UC* error, i32 rc, const VEM_UC* detail, const VEM_UC* system_call,
               i32 error_number, const VEM_UC* error_msg_no, const VEM_UC* error_vargs,
               const VEM_UC* detail_msg_no, const VEM_UC* detail_vargs) try {
  ErrThrBlk* block = ErrIGetThrBlk();
  if (block == nullptr) return ERR_NO_MEMORY;
  block->counter++;

  const u16string fields[ERR_FIELDS] = {
      u"*ERR*",
      u"1",
      or_empty(error),
      decimal_or_empty(rc),
      or_empty(component),
      kLibraryRelease,
      decimal_or_empty(version),
      or_empty(module),
      decimal_or_empty(line),
      or_empty(detail),
      local_time_text(),
      or_empty(system_call),
      decimal_or_empty(error_number),
      u16string(errno_text(error_number)),
      decimal(block->counter),
      block->location,
      or_empty(error_msg_no),
      or_empty(error_vargs),
      or_empty(detail_msg_no),
      or_empty(detail_vargs),
      u"*ERR*",
  };
  const int result = store_record(block, fields);
  if (result == ERR_OK && log != 0 && DpLogSwitch > 0) log_system_error(fields, line, error_number);
  return result;
} catch (const std::bad_alloc&) {
  return ERR_NO_MEMORY;
}

int unchecked::ErrReplace(i32 position, ...) {
  va_list arguments;
  va_start(arguments, position);
  const int rc = replace(position, arguments);
  va_end(arguments);
  return rc;
}

int unchecked::ErrSetLocation(const VEM_UC* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int rc = set_location(format, arguments);
  va_end(arguments);
  return rc;
}

const VEM_UC* ErrGetLocation() {
  const ErrThrBlk* block = ErrIGetThrBlk();
  return block != nullptr ? block->location.c_str() : u"";
}

int ErrClear() {
  ErrThrBlk* block = ErrIGetThrBlk();
  if (block == nullptr) return ERR_NO_MEMORY;
  if (block->length != 0) std::fill_n(block->record, ERR_MAX_LENGTH, u'\0');
  block->length = 0;
  return ERR_OK;
}

bool ErrHasInfo() {
  const ErrThrBlk* block = ErrIGetThrBlk();
  return block != nullptr && block->length > 0;
}
