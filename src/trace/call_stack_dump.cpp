#include "trace/call_stack_dump.h"

#include <algorithm>
#include <iterator>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/continuous_local_time.h"
#include "base/formatted_text.h"
#include "base/system_names.h"
#include "base/text_case.h"
#include "platform/error_numbers.h"
#include "platform/platform.h"
#include "trace/trace_core.h"

namespace {

// ---- What has been registered ----------------------------------------------------------------
struct RegisteredThread {
  u32 number;
  void* handle;
};

struct RegisteredException {
  u32 code;
  u32 thread_number;
  std::vector<platform::StackFrame> stack;
};

// All of it lives as long as the process and is guarded by the trace lock.
RegisteredThread threads[100];
u32 thread_count = 0;
u32 registered_process = 0;
bool dump_all_threads = false;
RegisteredException* exception = nullptr;
std::FILE* output = nullptr;

struct ExceptionName {
  u32 code;
  const VEM_UC* name;
};
constexpr ExceptionName kExceptionNames[] = {
    {0x40010005, u"Control/C"},
    {0x40000005, u"VDM event"},
    {0xC000001D, u"Illegal instruction"},
    {0xC0000094, u"Devide by zero"},
    {0xC0000096, u"Privileged instruction"},
    {0xC00000FD, u"Stack overflow"},
    {0xC0000194, u"Possible deadlock"},
    {0xC0000006, u"Page in I/O exception"},
    {0x40010008, u"Break Exception"},
    {0x80000002, u"Datatype misalignment"},
    {0x80000003, u"Breakpoint"},
    {0x80000004, u"Single step exception"},
    {0xC0000005, u"Access Violation"},
};

// ---- The dump --------------------------------------------------------------------------------
constexpr VEM_UC kRule[] = u"------------------------------------------------------------\n";

void StkDbgPrint(const VEM_UC* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  vfprintfU16(output != nullptr ? output : stdout, format, arguments);
  va_end(arguments);
}

void print_header() {
  if (exception != nullptr) {
    StkDbgPrint(u"Application exception occurred:\n");
    StkDbgPrint(u"Exception : %08lx (%s)\n", exception->code, StkDbgExceptionName(exception->code));
  } else {
    StkDbgPrint(u"Callstack without Exception:\n");
  }
  const std::vector<std::string> arguments = platform::process_arguments();
  std::string_view program;
  if (!arguments.empty()) program = arguments.front();
  program.remove_prefix(program.rfind('/') + 1);
  StkDbgPrint(u"App       : %s (pid=%d)\n", text_from_system(program).c_str(), registered_process);

  const i64 milliseconds = platform::wall_clock_ns() / 1'000'000;
  const std::time_t seconds = milliseconds / 1000;
  std::tm local = {};
  localtime_copy(&seconds, &local);
  StkDbgPrint(u"When      : %d/%d/%d %d:%d:%d.%d\n", local.tm_mon + 1, local.tm_mday,
              local.tm_year + 1900, local.tm_hour, local.tm_min, local.tm_sec,
              static_cast<i32>(milliseconds % 1000));
  StkDbgPrint(u"Threads   : %d\n", thread_count);
  StkDbgPrint(kRule);
}

void StkDbgPrintCpu() {
  const std::u16string processor = text_from_system(platform::processor_type());
  if (!processor.empty()) StkDbgPrint(u"Processor Type: %s\n", processor.c_str());
}

void StkDbgPrintBuild() {
  const std::u16string build = text_from_system(platform::system_build());
  if (!build.empty()) StkDbgPrint(u"Current Build: %s\n", build.c_str());
}

void StkDbgPrintSystem() {
  std::string computer;
  if (!platform::own_host_name(&computer)) computer = "Unknown machine";
  std::string user = platform::user_name();
  if (user.empty()) user = "Unknown user";
  StkDbgPrint(u"Computer Name       : %s\n", text_from_system(computer).c_str());
  StkDbgPrint(u"User Name           : %s\n", text_from_system(user).c_str());
  StkDbgPrint(kRule);
  StkDbgPrint(u"Number of Processors: %d\n", platform::processor_count());
  StkDbgPrintCpu();
  StkDbgPrint(u"Windows Version     : %d.%d ", platform::kWindowsMajor, platform::kWindowsMinor);
  StkDbgPrintBuild();
  StkDbgPrint(kRule);
}

void StkDbgWalk(const std::vector<platform::StackFrame>& stack, bool at_fault) {
  StkDbgPrint(at_fault ? u"*----> (FAULT) Stack Back Trace <----*\n"
                       : u"*----> Stack Back Trace <----*\n");
  StkDbgPrint(u"FramePtr         ReturnAd         Param#1          Function Name\n");
  for (const platform::StackFrame& frame : stack) {
    constexpr u64 kNoParameter = 0;  // the stack does not tell
    StkDbgPrint(u"%016I64x %016I64x %016I64x ", frame.address, frame.return_address, kNoParameter);
    if (!frame.module.empty()) StkDbgPrint(u"%s!", text_from_system(frame.module).c_str());
    StkDbgPrint(u"%s \n",
                frame.function.empty() ? u"<nosymbols>" : text_from_system(frame.function).c_str());
  }
  StkDbgPrint(u"\n");
}

void print_thread(const RegisteredThread& thread) {
  const bool at_fault = exception != nullptr && exception->thread_number == thread.number;
  if (!at_fault && !dump_all_threads) return;
  std::vector<platform::StackFrame> stack;
  if (at_fault) {
    stack = exception->stack;
  } else if (thread.number == platform::thread_number()) {
    stack = platform::call_stack();
  } else {
    StkDbgPrint(u">>>>> GetThreadContext failed: err(%d), hthread(0x%x)\n", SYS_NOT_SUPPORTED,
                static_cast<u32>(reinterpret_cast<std::uintptr_t>(thread.handle)));
  }
  StkDbgPrint(u"State Dump for Thread Id %x\n\n", thread.number);
  StkDbgWalk(stack, at_fault);
  StkDbgPrint(kRule);
}

void StkDbgPrintDump() {
  print_header();
  StkDbgPrintSystem();
  std::for_each(threads, threads + thread_count, print_thread);
}

}  // namespace

int DpTrcCStack(DpHandle hdl) {
  const trace::LineBracket bracket(2);
  DpTrcNoTime(hdl, u"------------------ C-STACK ----------------------\n");
  DpTrcCStackBare(hdl);
  DpTrcNoTime(hdl, u"-------------------------------------------------\n");
  return 0;
}

int DpTrcCStackBare(DpHandle hdl) {
  const trace::LockGuard lock;
  StkDbgSetOutput(trace::resolve(hdl).stream);
  return StkDbgDump();
}

int StkDbgSetProcess(u32 process_number, void*) {
  const trace::LockGuard lock;
  registered_process = process_number;
  return 1;
}

int StkDbgAddThread(u32 thread_number, void* thread) {
  const trace::LockGuard lock;
  RegisteredThread* end = threads + thread_count;
  if (std::any_of(threads, end, [=](auto& known) { return known.number == thread_number; })) {
    return 1;
  }
  if (end == std::end(threads)) {
    StkDbgPrint(u"Error: No more thread slots available\n");
    return 1;
  }
  *end = {thread_number, thread};
  ++thread_count;
  return 1;
}

int StkDbgSetOptions(u32 all_threads, u32, u32, u32) {
  const trace::LockGuard lock;
  dump_all_threads = all_threads != 0;
  return 1;
}

int StkDbgSetException(const StkDbgException* met) {
  if (met == nullptr) return 1;
  const trace::LockGuard lock;
  delete std::exchange(exception, new RegisteredException{met->code, platform::thread_number(),
                                                          platform::call_stack()});
  return 1;
}

const VEM_UC* StkDbgExceptionName(u32 code) {
  const auto* known = std::find_if(std::begin(kExceptionNames), std::end(kExceptionNames),
                                   [code](const auto& entry) { return entry.code == code; });
  return known != std::end(kExceptionNames) ? known->name : u"Unknown exception";
}

int StkDbgRunFilter(void (*routine)(), const StkDbgException* met) {
  const VEM_UC* ignore = environment_text(u"VEM_DEBUG_IGNORE");
  if (ignore != nullptr && strcasecmpU16(ignore, u"YES") == 0) return 0;
  StkDbgSetException(met);
  routine();
  return 0;
}

void StkDbgSetOutput(std::FILE* stream) {
  const trace::LockGuard lock;
  output = stream;
}

int StkDbgDump() {
  const trace::LockGuard lock;
  StkDbgPrintDump();
  std::fflush(output != nullptr ? output : stdout);
  return 0;
}
