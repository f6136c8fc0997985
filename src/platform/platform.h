// platform.h
// All that the library asks of the operating system, except sockets (sockets.h). The files
// posix_*.cpp in this folder supply it; system headers for these matters are included nowhere else.
//
// Texts are UTF-8 here; text/system_names.h turns 16-bit names and paths into them. Operations
// answer errors in the numbers of platform/error_numbers.h, never in the system's own.
#pragma once

#include <cstdio>
#include <ctime>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "platform/end_process.h"
#include "platform/lock.h"
#include "platform/types.h"

namespace platform {

// ---- Notices ---------------------------------------------------------------------------------
// What the library does when it is loaded, when a thread that used it ends, and when it is
// unloaded or the process ends. The room at the top supplies this one record.
struct LibraryNotices {
  void (*load)();
  void (*thread_end)();
  void (*unload)();
};
extern const LibraryNotices library_notices;

// Makes sure that the calling thread's end is noticed. Cheap after the first call.
void watch_thread_end();

// ---- Threads (their lock is in lock.h) -----------------------------------------------------
// The system's number of the calling thread; fits 32 bits and is reused after its end.
u32 thread_number();

// A slot with one value a thread; the system calls no destructors for it. false: none left.
bool thread_slot_create(u32* slot);
bool thread_slot_delete(u32 slot);
bool thread_slot_set(u32 slot, void* value);
void* thread_slot_get(u32 slot);

// A thread that others can wait for. The record belongs to the thread itself and to all who hold
// it.
struct Thread;
using ThreadPointer = std::shared_ptr<Thread>;
using ThreadRoutine = u32 (*)(void* argument);
ThreadPointer thread_start(ThreadRoutine routine, void* argument, u64 stack_size);  // null: failed
u32 thread_number_of(const Thread& thread);
bool thread_ended(const Thread& thread, u32* exit_code);
void thread_wait_any(std::span<const ThreadPointer> threads);  // returns when one of them has ended
bool thread_cancel(Thread& thread);            // acts when the thread reaches a cancellation point
[[noreturn]] void thread_exit(u32 exit_code);  // ends the calling thread; unwinds the stack

// ---- Services that tests replace -------------------------------------------------------------
struct HostEntry {
  std::string name;
  std::vector<std::string> aliases;
  i32 family = 0;                      // SI_AF_INET or SI_AF_INET6 (sockets.h)
  std::vector<std::string> addresses;  // raw bytes in network order
};
struct ServiceEntry {
  std::string name;
  std::vector<std::string> aliases;
  u16 port = 0;  // in network byte order
  std::string protocol;
};

enum EventType : u16 { EVENT_ERROR = 1, EVENT_WARNING = 2, EVENT_INFORMATION = 4 };

struct HeapFigures {  // in bytes
  u64 taken;          // from the system
  u64 used;           // by the program
};

// The library calls the functions below this record; they go through it. A test stores its own
// function in a slot and puts the old one back.
struct Services {
  i64 (*wall_clock_ns)();                // since 1970
  i64 (*monotonic_ns)();                 // never set back
  void (*sleep_until_ns)(i64 deadline);  // on the monotonic clock, whole in spite of signals
  const char* (*environment)(const char* name);  // null when not set
  void* (*open_library)(const char* name);       // null: see last_system_error
  void* (*library_function)(void* library, const char* name);
  bool (*close_library)(void* library);
  i32 (*host_by_name)(const char* name, i32 family, HostEntry* entry);  // 0 or a WSA number
  i32 (*host_by_address)(const void* address, i32 length, i32 family, HostEntry* entry);
  i32 (*service_by_name)(const char* name, const char* protocol, ServiceEntry* entry);
  i32 (*service_by_port)(u16 port, const char* protocol, ServiceEntry* entry);
  bool (*own_host_name)(std::string* name);
  void (*log_event)(EventType type, const char* source, const char* text);  // to the system's log
  bool (*ask_process)(const char* name, std::span<const u8> request, std::span<u8> answer);
  HeapFigures (*heap_figures)();
};
extern Services services;

// ---- Time ------------------------------------------------------------------------------------
inline i64 wall_clock_ns() { return services.wall_clock_ns(); }
inline i64 wall_clock_seconds() { return wall_clock_ns() / 1'000'000'000; }
inline i64 monotonic_ns() { return services.monotonic_ns(); }
void sleep_ms(i64 milliseconds);
i32 utc_offset();  // seconds that local standard time is ahead of UTC

// One deadline for a call with a time limit, kept through every retry. Calls that take one can be
// given a time-out as well.
class Deadline {
 public:
  Deadline(i32 timeout_ms)  // below 0: none
      : timeout_ms_(timeout_ms),
        end_ns_(timeout_ms > 0 ? monotonic_ns() + i64{timeout_ms} * 1'000'000 : 0) {}
  i32 timeout_ms() const { return timeout_ms_; }
  bool unlimited() const { return timeout_ms_ < 0; }
  // What is left in whole milliseconds, rounded up; 0 when the time is over, -1 without limit.
  i32 remaining_ms() const { return timeout_ms_ > 0 ? until_end_ms() : timeout_ms_ == 0 ? 0 : -1; }

 private:
  i32 until_end_ms() const;
  i32 timeout_ms_;
  i64 end_ns_;
};

// ---- Environment and process -----------------------------------------------------------------
inline const char* environment(const char* name) { return services.environment(name); }
bool set_environment(const char* name, const char* value);  // null or "" removes it
u32 process_number();
std::vector<std::string> process_arguments();
std::string program_path();  // empty when it cannot be had
struct SystemInfo {
  u32 page_size;
  u32 allocation_granularity;  // memory is mapped at multiples of it
  u32 processors;
};
void system_info(SystemInfo* info);
bool kill_process(u32 number);                    // at once
void thread_times(i64* system_us, i64* user_us);  // processor times of the calling thread
inline HeapFigures heap_figures() { return services.heap_figures(); }
i64 process_time_us(u32 process);  // of all its threads; -1 when it cannot be had
// Lets a process run on the processors whose bits are set; 0, or an error in runtime numbers, ESRCH
// when there is no such process.
i32 set_process_affinity(u32 process, u64 processors);
i32 set_process_niceness(u32 process, i32 niceness);  // -20 to 19, which waits for all others
bool set_console_echo(bool on);                       // answers how it was; false without a console

// Asks another process of the same user, which listens under that name: sends the whole request and
// fills the whole answer. false at once when nobody listens, and when nothing comes for 5 seconds.
inline bool ask_process(const char* name, std::span<const u8> request, std::span<u8> answer) {
  return services.ask_process(name, request, answer);
}

// ---- Libraries loaded at run time ------------------------------------------------------------
inline void* open_library(const char* name) { return services.open_library(name); }
inline void* library_function(void* library, const char* name) {
  return services.library_function(library, name);
}
inline bool close_library(void* library) { return services.close_library(library); }
std::string library_path(void* library);  // empty when it cannot be had
i32 last_system_error();                  // the calling thread's last failure of this section
std::string last_system_error_text();

// ---- Files -----------------------------------------------------------------------------------
// Files are not inherited by child processes. On failure null or -1, and errno in runtime numbers.
// An old stream is closed and opened anew.
std::FILE* open_file(const char* path, const char* mode, std::FILE* old_stream = nullptr);

enum OpenFlag : int {
  OPEN_READ = 0,
  OPEN_WRITE = 1,
  OPEN_READ_WRITE = 2,
  OPEN_APPEND = 8,
  OPEN_CREATE = 0x100,
  OPEN_TRUNCATE = 0x200,
  OPEN_EXCLUSIVE = 0x400,
};
int open_descriptor(const char* path, int flags, int permissions);
i64 file_size(std::FILE* stream);  // -1 when it cannot be had
bool is_open(std::FILE* stream);   // false when its descriptor has been closed
// The bytes written or read, or -1 and errno in runtime numbers.
i64 write_descriptor(int descriptor, const void* buffer, std::size_t size);
i64 read_descriptor(int descriptor, void* buffer, std::size_t size);
enum class FileKind { kNone, kDirectory, kOther };
FileKind file_kind(const char* path);
bool free_disk_space(const char* path, u64* bytes);  // that users may take
// The names in a directory, "." and ".." included; 0, or an error in runtime numbers.
i32 read_directory(const char* path, std::vector<std::string>* names);

// ---- Names -----------------------------------------------------------------------------------
inline i32 host_by_name(const char* name, i32 family, HostEntry* entry) {
  return services.host_by_name(name, family, entry);
}
inline i32 host_by_address(const void* address, i32 length, i32 family, HostEntry* entry) {
  return services.host_by_address(address, length, family, entry);
}
inline i32 service_by_name(const char* name, const char* protocol, ServiceEntry* entry) {
  return services.service_by_name(name, protocol, entry);
}
inline i32 service_by_port(u16 port, const char* protocol, ServiceEntry* entry) {
  return services.service_by_port(port, protocol, entry);
}
inline bool own_host_name(std::string* name) { return services.own_host_name(name); }

// ---- The system's log ------------------------------------------------------------------------
inline void log_event(EventType type, const char* source, const char* text) {
  services.log_event(type, source, text);
}

// ---- Error numbers ---------------------------------------------------------------------------
i32 runtime_error(i32 system_errno);                // as platform/error_numbers.h has it
i32 system_errno(i32 runtime_error);                // and back
std::string runtime_error_text(i32 runtime_error);  // empty for a number without a text

// ---- Diagnostics -----------------------------------------------------------------------------
// The release of Windows that the library reports as its system.
constexpr i32 kWindowsMajor = 5;
constexpr i32 kWindowsMinor = 2;

struct StackFrame {
  u64 address = 0;         // of the frame
  u64 return_address = 0;  // 0 in the outermost one
  std::string module;      // the file that holds the function
  std::string function;    // empty when the file does not name it
};
std::vector<StackFrame> call_stack();  // the calling thread's, innermost first, at most 100 frames
void release_symbol_tables();          // which call_stack has read from files and keeps

std::string user_name();  // this and the next two are empty when they cannot be had
std::string processor_type();
std::string system_build();
u32 processor_count();
struct ProcessorVersion {
  i32 family = 0;
  i32 model = 0;
  i32 stepping = 0;
};
ProcessorVersion processor_version();  // zeros when it cannot be had

}  // namespace platform
