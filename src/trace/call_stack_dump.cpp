#include "trace/call_stack_dump.h"

#include <algorithm>
#include <exception>
#include <iterator>
#include <new>
#include <optional>
#include <utility>

#include "base/continuous_local_time.h"
#include "base/profile_parameters.h"
#include "platform/error_numbers.h"
#include "platform/registry.h"
#include "text/formatted_text.h"
#include "text/system_names.h"
#include "text/text_case.h"
#include "trace/trace_core.h"

namespace {

// ---- What has been registered ----------------------------------------------------------------
struct RegisteredThread {
  u32 number;
  void* handle;
  bool at_fault;
};

struct RegisteredException {
  u32 code;
  u32 thread_number;
  const std::vector<platform::StackFrame>* stack;  // null: there was no memory for it
};

// All of it lives as long as the process.
RegisteredThread threads[100] GUARDED_BY(trace::lock);
u32 thread_count GUARDED_BY(trace::lock) = 0;
u32 registered_process GUARDED_BY(trace::lock) = 0;
bool dump_all_threads GUARDED_BY(trace::lock) = false;
std::optional<RegisteredException> exception GUARDED_BY(trace::lock);
std::FILE* output GUARDED_BY(trace::lock) = nullptr;

enum UnloadMode : u32 {
  kKeepSymbols = 0,
  kReleaseSymbols = 1,
  kAskEnvironment = 2,
  kAskProfile = 3,
};
u32 unload_mode GUARDED_BY(trace::lock) = kAskEnvironment;

struct ExceptionName {
  u32 code;
  const VEM_UC* name;
};
constexpr ExceptionName kExceptionNames[] = {
    {0x40010005, u"Control/C"},
    {0x40000005, u"VDM event"},
    {0xC000001D, u"Illegal instruction"},
    {0xC0000094, u"Devide by zero"},  // Callers rely on: this spelling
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

// Whether a setting has a value, in whatever case.
bool is_set_to(const VEM_UC* setting, const VEM_UC* value) {
  return setting != nullptr && strcasecmpU16(setting, value) == 0;
}

void print_header() REQUIRES(trace::lock) {
  if (exception.has_value()) {
    StkDbgPrint(u"Application exception occurred:\n");
    StkDbgPrint(u"Exception : %08lx (%s)\n", exception->code, StkDbgExceptionName(exception->code));
  } else {
    StkDbgPrint(u"Callstack without Exception:\n");
  }
  std::string program = platform::program_path();
  program.erase(0, program.rfind('/') + 1);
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

// A line with a text of the registry, when its key is there.
void print_registry_line(const VEM_UC* format, const VEM_UC* key, const VEM_UC* name) {
  if (!platform::registry_key_exists(key)) return;
  std::u16string text;
  StkDbgRegValue(key, name, &text);
  StkDbgPrint(format, text.c_str());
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
  static bool is_first = true;
  if (std::exchange(is_first, false)) unload_mode = kAskProfile;
  std::FILE* const outer_output = std::exchange(output, trace::resolve(hdl).stream);
  StkDbgDump();
  output = outer_output;  // the trace may close its file
  return 0;
}

int StkDbgSetProcess(u32 process_number, void*) {
  const trace::LockGuard lock;
  registered_process = process_number;
  return 1;
}

int StkDbgAddThread(u32 thread_number, void* thread) {
  return StkDbgAddThreadRec(thread_number, thread);
}

int StkDbgAddThreadRec(u32 thread_number, void* thread) {
  const trace::LockGuard lock;
  RegisteredThread* end = threads + thread_count;
  if (std::any_of(threads, end, [=](auto& known) { return known.number == thread_number; })) {
    return 1;
  }
  if (end == std::end(threads)) {
    StkDbgPrint(u"Error: No more thread slots available\n");
    return 1;
  }
  *end = {thread_number, thread, false};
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
  if (exception.has_value()) delete exception->stack;
  exception = {met->code, platform::thread_number(), nullptr};
  try {
    exception->stack = new std::vector(platform::call_stack());
  } catch (const std::bad_alloc&) {  // the dump names the exception all the same
  }
  return 1;
}

const VEM_UC* StkDbgExceptionName(u32 code) {
  const auto* known = std::find_if(std::begin(kExceptionNames), std::end(kExceptionNames),
                                   [code](const auto& entry) { return entry.code == code; });
  return known != std::end(kExceptionNames) ? known->name : u"Unknown exception";
}

int StkDbgRunFilter(void (*routine)(), const StkDbgException* met) {
  if (is_set_to(environment_text(u"VEM_DEBUG_IGNORE"), u"YES")) return 0;
  StkDbgSetException(met);
  try {
    routine();
  } catch (const std::exception&) {
    StkDbgFilter();
  }
  return 0;
}

int StkDbgFilter() {
  StkDbgPrint(u"Error: Exception has been raised in a Exception handling\n");
  return 1;
}

// ---- The dump --------------------------------------------------------------------------------
void StkDbgSetOutput(std::FILE* stream) {
  const trace::LockGuard lock;
  output = stream;
}

void stack_dump_print_unchecked(const VEM_UC* format, ...) {
  const trace::LockGuard lock;
  va_list arguments;
  va_start(arguments, format);
  vfprintfU16(output != nullptr ? output : stdout, format, arguments);
  va_end(arguments);
}

int StkDbgDump() {
  const trace::LockGuard lock;
  try {
    StkDbgMarkFault();
    StkDbgPrintDump();
    StkDbgCleanup();
  } catch (const std::exception&) {  // the dump may be about a shortage of memory
    StkDbgFilter();
  }
  std::fflush(output != nullptr ? output : stdout);
  return 0;
}

void StkDbgSetUnloadMode(u32 mode) {
  const trace::LockGuard lock;
  unload_mode = mode;
}

int StkDbgCleanup() {
  const trace::LockGuard lock;
  if (unload_mode == kAskEnvironment) {
    const bool keep = is_set_to(environment_text(u"VEM_DEBUG_UNLOAD_MODULES"), u"NO");
    unload_mode = keep ? kKeepSymbols : kReleaseSymbols;
  } else if (unload_mode == kAskProfile) {
    const bool release = is_set_to(ParamGet(u"nt/unload_modules"), u"yes");
    unload_mode = release ? kReleaseSymbols : kKeepSymbols;
  }
  if (unload_mode == kReleaseSymbols) platform::release_symbol_tables();
  return 1;
}

void StkDbgMarkFault() {
  const trace::LockGuard lock;
  for (RegisteredThread& thread : threads) {
    thread.at_fault = exception.has_value() && exception->thread_number == thread.number;
  }
}

void StkDbgPrintDump() {
  const trace::LockGuard lock;
  print_header();
  StkDbgPrintSystem();
  for (u32 i = 0; i < thread_count; ++i) {
    if (!threads[i].at_fault && !dump_all_threads) continue;
    std::vector<platform::StackFrame> stack;
    StkDbgGetContext(i, &stack);
    StkDbgPrint(u"State Dump for Thread Id %x\n\n", threads[i].number);
    StkDbgWalk(i, stack);
    StkDbgPrint(kRule);
  }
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

void StkDbgPrintCpu() {
  print_registry_line(u"Processor Type: %s\n", platform::kProcessorKey, u"Identifier");
}

void StkDbgPrintBuild() {
  print_registry_line(u"Current Build: %s\n", platform::kSystemKey, u"CurrentBuildNumber");
}

bool StkDbgGetContext(u32 thread, std::vector<platform::StackFrame>* stack) {
  const trace::LockGuard lock;
  if (threads[thread].at_fault) {
    stack->clear();
    if (exception->stack != nullptr) *stack = *exception->stack;
  } else if (threads[thread].number == platform::thread_number()) {
    *stack = platform::call_stack();
  } else {
    stack->clear();
    StkDbgPrint(u">>>>> GetThreadContext failed: err(%d), hthread(0x%x)\n", SYS_NOT_SUPPORTED,
                static_cast<u32>(reinterpret_cast<std::uintptr_t>(threads[thread].handle)));
    return false;
  }
  return true;
}

void StkDbgWalk(u32 thread, const std::vector<platform::StackFrame>& stack) {
  const trace::LockGuard lock;
  StkDbgPrint(threads[thread].at_fault ? u"*----> (FAULT) Stack Back Trace <----*\n"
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

// ---- Small services --------------------------------------------------------------------------
std::u16string StkDbgProgramDir() {
  const std::string path = platform::program_path();
  return text_from_system(path.substr(0, path.rfind('/') + 1));
}

std::u16string StkDbgSymbolPath() {
  const VEM_UC* more = environment_text(u"_NT_SYMBOL_PATH");
  return StkDbgProgramDir() + u';' + (more != nullptr ? more : u"%_NT_SYMBOL_PATH%");
}

u64 StkDbgModuleBase(u64 address) { return platform::module_base(address); }

void StkDbgRegValue(const VEM_UC* key, const VEM_UC* name, std::u16string* text) {
  text->clear();
  if (const auto value = platform::registry_value(key, name)) *text = platform::text_of(*value);
}
