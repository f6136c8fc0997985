#include "core/error_file.h"

#include <cstdarg>
#include <filesystem>
#include <new>

#include "core/cut_text.h"
#include "core/environment_cache.h"
#include "core/log_files.h"
#include "core/trace_files.h"
#include "platform/clocks.h"
#include "platform/files.h"
#include "platform/lasting.h"
#include "platform/lock.h"
#include "platform/process.h"
#include "platform/threads.h"
#include "text/c_runtime_text16.h"
#include "text/formatted_text.h"
#include "text/system_names.h"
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
  platform::FileId id;   // of the stream's file
  i32 size_limit;
  i64 last_second;
};

constinit platform::Lock lock = {};
constinit ErrorFile file GUARDED_BY(lock) = {};
// The whole path of the open file, since the program may change its working directory.
platform::Lasting<std::string> place GUARDED_BY(lock);
// Of the calling thread's texts.
thread_local constinit bool must_not_be_lost = false;
thread_local constinit bool on_standard_error = false;

std::FILE* open_stream() REQUIRES(lock) {
  return platform::open_found_file(place->c_str(), platform::FoundFile::kLog);
}

// An old file stays in use where no new one can be had.
void open_anew() REQUIRES(lock) {
  std::FILE* const stream = open_stream();
  if (stream == nullptr) return;
  zop_close_error_file();
  file.stream = stream;
  file.id = platform::file_id(place->c_str());
  log_files::write_header(stream, u"ERROR", &file.last_second);
}

// Whoever has put a link in its place sees to the size himself.
bool is_too_large() REQUIRES(lock) {
  std::error_code ignored;
  return file.size_limit != log_files::kNoSizeLimit &&
         platform::file_size(file.stream) > file.size_limit &&
         !std::filesystem::is_symlink(*place, ignored);
}

bool write_to_file(const VEM_UC* thread, const VEM_UC* text) REQUIRES(lock) {
  zop_open_error_file();
  if (file.stream == nullptr) return false;
  log_files::write_time_line(file.stream, &file.last_second);
  fprintfU16(file.stream, u"T:%s %s", thread, text);
  return std::fflush(file.stream) == 0;
}

void write(const VEM_UC* text) {
  const auto thread = log_files::thread_number();
  const platform::LockGuard guard(lock);
  if (write_to_file(thread.data(), text)) return;
  zop_close_error_file();  // the program may have closed its descriptor
  if (write_to_file(thread.data(), text) || !must_not_be_lost) return;
  on_standard_error = true;
  fputsU16(text, stderr);
  std::fflush(stderr);
}

// The developer trace keeps its stream for good, and so cannot share one that is closed at times.
std::FILE* second_stream() REQUIRES(lock) {
  zop_open_error_file();
  if (file.stream == nullptr) return stderr;
  std::fflush(file.stream);
  std::FILE* const stream = open_stream();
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

void zop_open_error_file() try {
  const platform::LockGuard guard(lock);
  zop_trace_init_dir();
  if (file.stream == nullptr) {
    std::error_code ignored;
    *place = std::filesystem::absolute(system_path(file.name), ignored).string();
    open_anew();
  } else if (platform::file_id(place->c_str()) != file.id) {
    open_anew();  // another process, or a program that rotates logs, has renamed it
  }
  if (file.stream == nullptr || !is_too_large()) return;
  log_files::set_aside(*place);
  open_anew();
} catch (const std::bad_alloc&) {  // the text is lost, or goes into the file as it is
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
  std::string().swap(*place);
  file.name[0] = 0;
}

void zop_tell_ignored_variables() try {
  const std::string names = platform::newly_ignored_variables();
  if (names.empty()) return;
  const std::u16string text = u"Whoever starts this program has fewer rights. So it ignores" +
                              text_from_system(names) + u'\n';
  write(text.c_str());
} catch (const std::bad_alloc&) {  // only a hint is lost
}

void zop_error_file_printf(ZOP_HANDLE handle, const VEM_UC* text) {
  zop_tell_ignored_variables();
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
