#include "core/transaction_log.h"

#include <cstdlib>
#include <ctime>
#include <utility>

#include "base/threads.h"
#include "core/environment_cache.h"
#include "core/log_files.h"
#include "core/shown_texts.h"
#include "platform/clocks.h"
#include "platform/files.h"
#include "platform/lock.h"
#include "text/c_runtime_text16.h"
#include "text/formatted_text.h"
#include "text/record_texts.h"

namespace {

constexpr i32 kUsualDays = 7;
constexpr i64 kSecondsOfADay = 86'400;

struct KindColumn {
  const VEM_UC* text;
  bool has_code;
};
constexpr KindColumn kKinds[] = {
    {u"RECRDC", true},  {u"CALLRC", true},  {u"CONFM ", false}, {u"CONFMC", true},
    {u"CHECK ", true},  {u"PLAYBK", true},  {u"COMMIT", false}, {u"RBACK ", false},
    {u"RAISE ", false}, {u"ABORT ", false}, {u"ERROR ", true},
};
constexpr KindColumn kUnknownKind = {u"UNKNOW", false};

struct Date {
  u16 year;
  u8 month;
  u8 day;
};

struct Log {
  std::FILE* file;  // null while closed
  i64 day_start;    // the file's seconds: from this one
  i64 day_end;      // to the one before this
  bool banner_due;
  bool scanned;
  i32 days_to_keep;  // 0: all
  Date* dates;       // of the files that may be deleted, oldest first; room for days_to_keep + 1
  i32 date_count;
};

constinit platform::Lock lock = {};
constinit Log daily GUARDED_BY(lock) = {};

std::tm local_time(std::time_t second) {
  std::tm local = {};
  ThrLocaltime(&second, &local);
  return local;
}

// By the calendar, since not every day has 24 hours.
std::time_t hour_of_day(std::tm today, i32 days_later, i32 hour) {
  today.tm_mday += days_later;
  today.tm_hour = hour;
  today.tm_min = today.tm_sec = 0;
  today.tm_isdst = -1;
  return std::mktime(&today);
}

Date date_of(const std::tm& local) {
  return {static_cast<u16>(local.tm_year + 1900), static_cast<u8>(local.tm_mon + 1),
          static_cast<u8>(local.tm_mday)};
}

std::array<VEM_UC, 288> path_of(Date date) {
  constexpr std::size_t kLongestDirectory = 256;
  TextView directory = text_or_empty(zop_getenv(u"ZOP_TRACE_DIR"));
  if (directory.size() > kLongestDirectory) directory = u"";  // as for the other files
  std::array<VEM_UC, 288> path;
  snprintfTruncU16(path.data(), path.size(), u"%s%stzop%04d%02d%02d.log", directory.data(),
                   directory.empty() ? u"" : u"/", date.year, date.month, date.day);
  return path;
}

bool exists(Date date) {
  std::FILE* file = open_foundU(path_of(date).data(), platform::FoundFile::kTables);
  if (file != nullptr) std::fclose(file);
  return file != nullptr;
}

void close_file() REQUIRES(lock) {
  if (daily.file != nullptr) std::fclose(std::exchange(daily.file, nullptr));
}

void open_todays_file() REQUIRES(lock) {
  const std::tm today = local_time(platform::wall_clock_seconds());
  const Date date = date_of(today);
  const bool is_new = !exists(date);
  daily.file = open_foundU(path_of(date).data(), platform::FoundFile::kLog);
  if (daily.file == nullptr) return;
  daily.day_start = hour_of_day(today, 0, 0);
  daily.day_end = hour_of_day(today, 1, 0);
  daily.banner_due = true;
  zop_tlog_drop_oldest();
  if (is_new && daily.days_to_keep > 0) daily.dates[daily.date_count++] = date;
}

void write_time(const std::tm& now) REQUIRES(lock) {
  const Date date = date_of(now);
  fprintfU16(daily.file, u"%04d/%02d/%02d %02d:%02d:%02d", date.year, date.month, date.day,
             now.tm_hour, now.tm_min, now.tm_sec);
}

void write_banner(const std::tm& now) REQUIRES(lock) {
  write_time(now);
  fprintfU16(daily.file,
             u" >>>>>> LOGFILE OPENED >>>>>>\n"
             u"     Date/Time      |  Func  |  Thr-ID |           TID            | RC |"
             u"            TimeDiff        |\n");
}

void write_result(ZopTlogKind kind, bool has_code, i32 code, double time) REQUIRES(lock) {
  if (has_code) {
    fprintfU16(daily.file, u"%2d", code);
  } else {
    fprintfU16(daily.file, u"  ");
  }
  if (kind == kTlogError) {
    fprintfU16(daily.file, u" | line  %7.0f             ", time);
  } else {
    fprintfU16(daily.file, u" | after %7.0f milliseconds", time);
  }
}

}  // namespace

void zop_tlog_scan_days() {
  const platform::LockGuard guard(lock);
  const i64 now = platform::wall_clock_seconds();
  const i32 wanted = zop_getenv_number(u"TZOP_LOG_DAYS", kUsualDays);
  const i32 days = std::max<i64>(0, std::min<i64>(wanted, now / kSecondsOfADay));  // back to 1970

  std::free(daily.dates);
  daily.dates = static_cast<Date*>(std::calloc(days + 1, sizeof(Date)));
  daily.days_to_keep = daily.dates != nullptr ? days : 0;
  daily.date_count = 0;
  daily.scanned = true;
  if (daily.days_to_keep == 0) return;

  const std::tm today = local_time(now);
  for (i32 day = -days; day <= 0; ++day) {
    const Date date = date_of(local_time(hour_of_day(today, day, 12)));
    if (exists(date)) daily.dates[daily.date_count++] = date;
  }
}

void zop_tlog_drop_oldest() {
  const platform::LockGuard guard(lock);
  if (daily.date_count <= daily.days_to_keep) return;
  log_files::remove(path_of(daily.dates[0]).data());
  std::copy_n(daily.dates + 1, --daily.date_count, daily.dates);
}

bool zop_tlog_log_open() {
  const bool wanted = zop_getenv_number(u"TZOP_LOG", 0) != 0;
  const platform::LockGuard guard(lock);
  if (!wanted) {
    close_file();
    return false;
  }
  if (!daily.scanned) zop_tlog_scan_days();
  if (daily.file == nullptr) open_todays_file();
  return daily.file != nullptr;
}

void zop_tlog_log_write(ZopTlogKind kind, const VEM_UC* tid, u8 start_mark, i32 code, double time) {
  const auto thread = log_files::thread_number();
  const platform::LockGuard guard(lock);
  const i64 second = platform::wall_clock_seconds();
  const bool is_todays = second >= daily.day_start && second < daily.day_end;
  // The program may have closed the descriptor of a file that cannot be written.
  if (daily.file != nullptr && (!is_todays || std::ferror(daily.file))) zop_tlog_close();
  if (daily.file == nullptr && !zop_tlog_log_open()) return;

  const std::tm now = local_time(second);
  if (std::exchange(daily.banner_due, false)) write_banner(now);
  const KindColumn& column = kind < std::size(kKinds) ? kKinds[kind] : kUnknownKind;
  write_time(now);
  fprintfU16(daily.file, u" | %s | %7s | %24s | ", column.text, thread.data(),
             zop_shown_line(zop_shown(tid)).data());
  if (start_mark != 0) {
    fprintfU16(daily.file, u">>");
  } else {
    write_result(kind, column.has_code, code, time);
  }
  fprintfU16(daily.file, u" | \n");
  std::fflush(daily.file);
}

void zop_tlog_close() {
  const platform::LockGuard guard(lock);
  close_file();
  zop_tlog_drop_oldest();
}

void zop_tlog_log_exit() {
  const platform::LockGuard guard(lock);
  zop_tlog_close();
  std::free(daily.dates);
  daily = {};
}
