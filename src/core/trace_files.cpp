#include "core/trace_files.h"

#include <atomic>
#include <cstdarg>
#include <filesystem>
#include <utility>

#include "core/cut_text.h"
#include "core/environment_cache.h"
#include "core/io_trace.h"
#include "core/log_files.h"
#include "core/thread_block.h"
#include "platform/clocks.h"
#include "platform/files.h"
#include "platform/lock.h"
#include "platform/process.h"
#include "text/c_runtime_text16.h"
#include "text/formatted_text.h"
#include "text/system_names.h"
#include "text/utf8_streams.h"
#include "trace/trace.h"

namespace {

constexpr u32 kLinesBetweenSizeChecks = 100;

// What may lie in a folder, so that partners can have more written: processes come and go with
// them.
constexpr i64 kMostForWishes = 8 * i64{log_files::kUsualSizeLimit};
constinit std::atomic<i64> bytes_for_wishes = 0;
constinit std::atomic<i64> time_of_next_count = 0;

constinit platform::Lock last_names_lock = {};
constinit log_files::Path last_trace_name GUARDED_BY(last_names_lock) = u"dev_zop";
constinit log_files::Path last_statistics_name GUARDED_BY(last_names_lock) = u"zopstx";

// How a thread's two files differ.
struct FileKind {
  ThreadTraceFile ZopThreadGlobals::*file;
  const VEM_UC* prefix;  // of its name
  log_files::Path& last_name GUARDED_BY(last_names_lock);
  void (*write_header)(std::FILE* file, i64* last_second);
  const VEM_UC* last_line;
  bool (*is_for_all)();  // the process wants it of each connection
};

constexpr FileKind kTrace = {
    .file = &ZopThreadGlobals::trace,
    .prefix = u"zop",
    .last_name = last_trace_name,
    .write_header = [](std::FILE* file,
                       i64* second) { log_files::write_header(file, u"Trace", second); },
    .last_line = u"",
    .is_for_all = zop_traces_all,
};

constexpr FileKind kStatistics = {
    .file = &ZopThreadGlobals::stx,
    .prefix = u"zopstx",
    .last_name = last_statistics_name,
    .write_header =
        [](std::FILE* file, i64* second) {
          *second = platform::wall_clock_seconds();
          fputsU16(u"<?xml version=\"1.0\" encoding=\"utf-8\" ?>\n", file);
          fputsU16(u"<trc:TRACEFILE xmlns:trc=\"urn:zop:statistics\">\n", file);
        },
    .last_line = u"</trc:TRACEFILE>\n",
    .is_for_all = [] { return zop_settings.statistics_level > 1; },
};

bool is_full(ZopThreadGlobals& thread, const ThreadTraceFile& own) {
  if (thread.max_trace_size == 0) thread.max_trace_size = log_files::size_limit();
  return thread.max_trace_size != log_files::kNoSizeLimit && own.name[0] != 0 &&
         platform::file_size(own.file) >= thread.max_trace_size;
}

bool is_for_partner(const ZopThreadGlobals& thread, const FileKind& kind) {
  const ZopCntl* const connection = thread.current.get();
  return connection != nullptr && connection->follows_wish && !kind.is_for_all();
}

i64 bytes_of_traces() {
  log_files::Path any_file;
  const bool in_directory = log_files::path_in_trace_directory(any_file, u"zop");
  const std::filesystem::path folder =
      in_directory ? std::filesystem::path(system_path(any_file)).parent_path() : ".";
  i64 bytes = 0;
  std::error_code error;
  for (std::filesystem::directory_iterator file(folder, error), end; !error && file != end;
       file.increment(error)) {
    const std::string name = file->path().filename();
    if (!name.starts_with("zop") || name.find(".trc") == name.npos) continue;
    const std::uintmax_t size = file->file_size(error);
    if (!error) bytes += static_cast<i64>(size);
  }
  return bytes;
}

void count_traces_once_a_second() try {
  const i64 now = platform::monotonic_ns();
  if (now < time_of_next_count) return;
  time_of_next_count = now + 1'000'000'000;
  bytes_for_wishes = bytes_of_traces();
} catch (const std::bad_alloc&) {  // until the next count
}

bool is_beyond_budget(const ZopThreadGlobals& thread, const FileKind& kind) {
  if (!is_for_partner(thread, kind)) return false;
  count_traces_once_a_second();
  return bytes_for_wishes > kMostForWishes;
}

// Between two lines: counts the last one, if it was for a partner.
void expect_line(ThreadTraceFile& own, bool by_wish) {
  if (!own.by_wish && !by_wish) return;
  const i64 size = platform::file_size(own.file);
  if (own.by_wish) bytes_for_wishes += size - own.size_before;
  own.by_wish = by_wish;
  own.size_before = size;
}

void close_file(ZopThreadGlobals& thread, const FileKind& kind) {
  ThreadTraceFile& own = thread.*kind.file;
  if (own.file == nullptr) return;
  fputsU16(kind.last_line, own.file);
  std::fflush(own.file);
  expect_line(own, false);
  std::fclose(std::exchange(own.file, nullptr));
}

std::FILE* open_stream(const ZopThreadGlobals& thread, const FileKind& kind) {
  return open_foundU((thread.*kind.file).name, is_for_partner(thread, kind)
                                                   ? platform::FoundFile::kPartnersLog
                                                   : platform::FoundFile::kOwnLog);
}

void open_file(ZopThreadGlobals& thread, const FileKind& kind) {
  ThreadTraceFile& own = thread.*kind.file;
  // The program may have closed the descriptor of a file that cannot be written.
  if (own.file != nullptr && own.name[0] != 0 && std::ferror(own.file)) close_file(thread, kind);
  if (own.file != nullptr) return;
  VEM_UC name[40];
  sprintfU16(name, u"%s%.5d_%05d.trc", kind.prefix, platform::process_number(),
             static_cast<i32>(ThrGetCurrentId()));
  const bool in_directory = log_files::path_in_trace_directory(own.name, name);
  own.file = open_stream(thread, kind);
  if (own.file == nullptr && in_directory && errno != ENOMEM) {
    set_text(own.name, name);
    own.file = open_stream(thread, kind);
  }
  own.lines = 0;
  if (own.file == nullptr) return;
  // Each close of a connection closes the file, so that this may be the only look.
  if (is_full(thread, own)) {
    std::fclose(own.file);
    log_files::set_aside(own.name);
    own.file = open_stream(thread, kind);
    if (own.file == nullptr) return;
  }
  kind.write_header(own.file, &thread.last_trace_time);
}

// Counts a line.
bool is_due_to_start_anew(ZopThreadGlobals& thread, ThreadTraceFile& own) {
  if (++own.lines <= kLinesBetweenSizeChecks) return false;
  own.lines = 0;
  return is_full(thread, own);
}

std::FILE* file_for_a_line(const FileKind& kind) {
  ZopThreadGlobals* thread = zop_get_globals();
  if (thread == nullptr) return nullptr;
  ThreadTraceFile& own = thread->*kind.file;
  if (is_beyond_budget(*thread, kind)) return nullptr;
  open_file(*thread, kind);
  if (own.file == nullptr) return nullptr;
  if (is_due_to_start_anew(*thread, own)) {
    close_file(*thread, kind);
    log_files::set_aside(own.name);
    return file_for_a_line(kind);
  }
  expect_line(own, is_for_partner(*thread, kind));
  const platform::LockGuard guard(last_names_lock);
  set_text(kind.last_name, own.name);
  return own.file;
}

IoCode replace_file(const FileKind& kind, std::FILE* file) {
  ZopThreadGlobals* thread = zop_get_globals();
  if (thread == nullptr) return ZOPIO_ERROR_NOMEM;
  if ((thread->*kind.file).file == file) return ZOPIO_OK;
  close_file(*thread, kind);
  thread->*kind.file = {.file = file};  // without a name it is never set aside
  return ZOPIO_OK;
}

std::FILE* begin_trace_line() {
  std::FILE* file = zop_check_thread_trace();
  if (file != nullptr) log_files::write_time_line(file, &thread_block::current->last_trace_time);
  return file;
}

void switch_trace(ZopCntl& connection, bool on) {
  connection.traced = on;
  if (on) connection.follows_wish = false;
}

void echo(const VEM_UC* text) { TRACE_TO(nullptr, 2, u"ZOP %s", text); }

// Each line reaches the file at once: the process may be about to end.
void write_line(std::FILE* file, const VEM_UC* format, va_list arguments) {
  vfprintfU16(file, format, arguments);
  std::fflush(file);
}

TextView without_last_separator(TextView directory) {
  if (directory.ends_with(u'/') || directory.ends_with(u'\\')) directory.remove_suffix(1);
  return directory;
}

void tell_old_directory(const VEM_UC* directory) try {
  std::error_code ignored;
  const std::u16string name =
      text_or_empty(directory).empty()
          ? text_from_system(std::filesystem::current_path(ignored).native())
          : directory;
  zop_error_printf(0, u"Old traces/error files might be found in directory\n\t>%.128s<\n",
                   name.c_str());
} catch (const std::bad_alloc&) {  // only a hint is lost
}

}  // namespace

// ---- Who is traced -----------------------------------------------------------------------------
void zop_set_trace(ZOP_HANDLE handle, i32 on) {
  const bool traced = (on & 1) != 0;
  if (handle != 0) {
    if (ZopCntl* connection = zop_get_cntl(handle)) switch_trace(*connection, traced);
    return;
  }
  VEM_UC level[12];
  sprintfU16(level, u"%01d", on);
  zop_setenv_cached(u"ZOP_TRACE", level);
  zop_settings.trace_level = on != 0;
  zop_traces_without_bytes = on != 0 && !traced;
  if (on > 2) zop_settings.trace_dump_level = 1;
  if (on == 0) {
    zop_setenv_cached(u"CPIC_TRACE", level);  // Callers rely on: cpic_trace_level stays in force
    zop_settings.trace_dump_level = 0;
  }
  zop_for_each_connection(
      [&](ZOP_HANDLE, ZopCntl& connection) { switch_trace(connection, traced); });
}

void zop_trace_env_reread() {
  zop_getenv(u"ZOP_TRACE");
  zop_getenv(u"CPIC_TRACE");
}

void zop_trace_env_init() { zop_handle_table_init(); }

// ---- Writers -----------------------------------------------------------------------------------
void zop_trace_puts(const VEM_UC* text) {
  std::FILE* file = begin_trace_line();
  if (file == nullptr) return;
  fputsU16(text, file);
  std::fflush(file);
  echo(text);
}

void unchecked::zop_trace_printf(const VEM_UC* format, ...) {
  std::FILE* file = begin_trace_line();
  if (file == nullptr) return;
  va_list arguments;
  va_start(arguments, format);
  write_line(file, format, arguments);
  va_end(arguments);
  if (!trace::is_on(2)) return;
  va_start(arguments, format);
  const CutText<4095> text(format, arguments);
  va_end(arguments);
  echo(text.c_str());
}

void unchecked::zop_stx_printf(const VEM_UC* format, ...) {
  std::FILE* file = zop_check_stat_trace();
  if (file == nullptr) return;
  va_list arguments;
  va_start(arguments, format);
  write_line(file, format, arguments);
  va_end(arguments);
}

void zop_trace_dump(u32 indent, const void* data, u32 length) {
  zop_open_thread_trace();
  if (!zop_thread_trace_is_open() || is_beyond_budget(*thread_block::current, kTrace)) return;
  std::FILE* file = thread_block::current->trace.file;
  zop_hex_dump(file, indent, data, length);
  std::fflush(file);
}

// ---- The files of a thread ---------------------------------------------------------------------
std::FILE* zop_check_thread_trace() { return file_for_a_line(kTrace); }
std::FILE* zop_check_stat_trace() { return file_for_a_line(kStatistics); }

void zop_open_thread_trace() {
  if (ZopThreadGlobals* thread = zop_get_globals()) open_file(*thread, kTrace);
}

void zop_open_stat_trace() {
  if (ZopThreadGlobals* thread = zop_get_globals()) open_file(*thread, kStatistics);
}

bool zop_thread_trace_is_open() {
  return thread_block::current != nullptr && thread_block::current->trace.file != nullptr;
}

IoCode zop_set_thread_trace_file(std::FILE* file) { return replace_file(kTrace, file); }
IoCode zop_set_stat_trace_file(std::FILE* file) { return replace_file(kStatistics, file); }

void zop_close_thread_traces(ZopThreadGlobals* block) {
  if (block == nullptr) return;
  close_file(*block, kTrace);
  close_file(*block, kStatistics);
}

void zop_set_trace_dir(const VEM_UC* directory) {
  const VEM_UC* old = zop_getenv(u"ZOP_TRACE_DIR");
  if (text_or_empty(directory).empty()) return;
  if (old != nullptr && without_last_separator(old) == without_last_separator(directory)) return;

  ZopThreadGlobals* thread = thread_block::current;
  const bool has_trace = zop_thread_trace_is_open();
  const bool has_statistics = thread != nullptr && thread->stx.file != nullptr;
  const bool has_errors = zop_error_file_is_open();
  if (has_trace) {
    zop_trace_printf(u"Closing trace file.\nNew trace written in directory\n\t>%.128s<\n",
                     directory);
  }
  if (has_statistics) {
    zop_stx_printf(
        u"<![CDATA[Closing trace file.\nNew stat_trace written in directory\n\t>%.128s<\n]]>\n",
        directory);
  }
  if (has_errors) {
    zop_error_printf(0, u"Closing error file.\nNew error written in directory\n\t>%.128s<\n",
                     directory);
  }
  zop_setenv_cached(u"ZOP_TRACE_DIR", directory);
  zop_error_file_exit();
  zop_close_thread_traces(thread);
  if (has_trace || has_statistics || has_errors) tell_old_directory(old);
}

u32 zop_remove_trace_files() {
  zop_handle_table_init();
  const platform::LockGuard guard(last_names_lock);
  log_files::remove(last_trace_name);
  log_files::remove(last_statistics_name);
  return sizeof(ZopHandleTableState);
}
