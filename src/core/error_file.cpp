#include "core/error_file.h"

#include <cstdarg>

#include "core/cut_text.h"
#include "core/environment_cache.h"
#include "core/log_files.h"
#include "core/trace_files.h"
#include "platform/clocks.h"
#include "platform/lock.h"
#include "platform/process.h"
#include "platform/threads.h"
#include "text/c_runtime_text16.h"
#include "text/formatted_text.h"
#include "text/utf8_streams.h"
#include "trace/call_stack_dump.h"
#include "trace/trace_components.h"
#include "trace/trace_files.h"

namespace {

constexpr VEM_UC kFileName[] = u"dev_zop.trc";
constexpr std::size_t kLongestDirectory = 242;

struct ErrorFile {
  log_files::Path name;  // empty until it is settled
  std::FILE* stream;     // null while closed
  i32 size_limit;
  i64 last_second;
};

constinit platform::Lock lock = {};
constinit ErrorFile file GUARDED_BY(lock) = {};
// Of the calling thread's texts.
thread_local constinit bool must_not_be_lost = false;
thread_local constinit bool on_standard_error = false;

void open_with_header() REQUIRES(lock) {
  file.stream = fopenU(file.name, u"a");
  if (file.stream != nullptr) log_files::write_header(file.stream, u"ERROR", &file.last_second);
}

bool is_too_large() REQUIRES(lock) {
  return file.size_limit != log_files::kNoSizeLimit && std::ftell(file.stream) > file.size_limit;
}

void write(const VEM_UC* text) {
  const auto thread = log_files::thread_number();
  const platform::LockGuard guard(lock);
  zop_open_error_file();
  bool is_written = false;
  if (file.stream != nullptr) {
    log_files::write_time_line(file.stream, &file.last_second);
    fprintfU16(file.stream, u"T:%s %s", thread.data(), text);
    is_written = std::fflush(file.stream) == 0;
  }
  if (is_written || !must_not_be_lost) return;
  on_standard_error = true;
  fputsU16(text, stderr);
  std::fflush(stderr);
}

// The developer trace keeps its stream for good, and so cannot share one that is closed at times.
std::FILE* second_stream() REQUIRES(lock) {
  zop_open_error_file();
  if (file.stream == nullptr) return stderr;
  std::fflush(file.stream);
  std::FILE* stream = fopenU(file.name, u"a");
  return stream != nullptr ? stream : stderr;
}

}  // namespace

void zop_trace_init_dir() {
  const platform::LockGuard guard(lock);
  if (file.name[0] != 0) return;
  if (text_or_empty(zop_getenv(u"ZOP_TRACE_DIR")).size() <= kLongestDirectory) {
    log_files::path_in_trace_directory(file.name, kFileName);
  } else {
    set_text(file.name, kFileName);
  }
  file.size_limit = log_files::size_limit();
}

const VEM_UC* zop_get_error_file_name() {
  zop_trace_init_dir();
  return file.name;
}

void zop_open_error_file() {
  const platform::LockGuard guard(lock);
  zop_trace_init_dir();
  // All processes with this folder share the file, and any of them may start it anew.
  if (file.stream != nullptr && log_files::is_set_aside(file.stream, file.name)) {
    zop_close_error_file();
  }
  if (file.stream == nullptr) open_with_header();
  if (file.stream == nullptr || !is_too_large()) return;
  zop_close_error_file();
  log_files::set_aside(file.name);
  open_with_header();
}

bool zop_error_file_is_open() {
  const platform::LockGuard guard(lock);
  return file.stream != nullptr;
}

void zop_close_error_file() {
  const platform::LockGuard guard(lock);
  if (file.stream != nullptr) std::fclose(std::exchange(file.stream, nullptr));
}

void zop_save_error_texts(bool save) {
  must_not_be_lost = save;
  on_standard_error = false;
}

bool zop_saved_error_texts() { return on_standard_error; }

void zop_error_file_exit() {
  const platform::LockGuard guard(lock);
  zop_close_error_file();
  file.name[0] = 0;
}

void zop_error_file_printf(ZOP_HANDLE handle, const VEM_UC* text) {
  write(text);
  if (zop_thread_trace_is_open() || zop_is_trace_on(handle)) zop_trace_puts(text);
}

void unchecked::zop_error_printf(ZOP_HANDLE handle, const VEM_UC* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const CutText<1023> text(format, arguments);
  va_end(arguments);
  zop_error_file_printf(handle, text.c_str());
}

void zopStackTrace(const VEM_UC* text) {
  const platform::LockGuard guard(lock);
  const std::FILE* present = CTrcGetFile(DpTrcHandle);
  if (present != nullptr && present != stderr) return;

  const i32 level = DpTrcGetLevel();
  CTrcThrInitFp(second_stream(), std::max(level, 1));
  DpHandle component;
  CTrcAddComp(u'M', &component, nullptr);
  DpTrcSetFile(component);

  const std::time_t now = platform::wall_clock_seconds();
  VEM_UC date[26] = u"\n";
  ThrCtime(&now, date);
  TRACE(1, u"zopStackTrace %s %s", text, date);
  StkDbgSetProcess(platform::process_number(), nullptr);
  StkDbgAddThread(platform::thread_number(), nullptr);
  StkDbgSetOptions(1, 0, 0, 0);  // else only a thread that has met an exception is shown
  DpTrcCStack(component);
  DpTrcSetLevel(level);
}
