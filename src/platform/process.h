// process.h
// This process, its environment, and other processes.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "platform/services.h"
#include "platform/types.h"

namespace platform {

// Null when not set, or set to nothing. The text is good until the environment changes, which must
// not happen while another thread reads it. In a program that has more rights than whoever starts
// it, what he must not choose counts as not set.
inline const char* environment(const char* name) { return services.environment(name); }
// The names that somebody has asked for in vain since the last call, though they are set: " ZOP_INI
// SIDE_INFO". Not PATH and others that every process has. May throw std::bad_alloc.
std::string newly_ignored_variables();
// Whether the program was started with the rights of another user or group than its starter's
// (set-user-id): of the environment it then heeds only QAP_MODE.
bool is_started_with_anothers_rights();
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

// Starts arguments[0], which without a slash is searched in PATH, apart from this process: it is
// not its child, and gets none of its files. The variables, "NAME=value", are added to its
// environment. 0, or an error in runtime numbers. May throw std::bad_alloc.
i32 start_program(std::span<const std::string> arguments, std::span<const std::string> variables);

// Asks another process of the same user, which listens under that name: sends the whole request and
// fills the whole answer. false at once when nobody listens, and when nothing comes for 5 seconds.
inline bool ask_process(const char* name, std::span<const u8> request, std::span<u8> answer) {
  return services.ask_process(name, request, answer);
}

// Writes a line to the system's log. Nobody learns whether it arrived.
inline void log_event(EventType type, const char* source, const char* text) {
  services.log_event(type, source, text);
}

}  // namespace platform
