#include "trace/trace_files.h"

#include "base/release.h"
#include "platform/files.h"
#include "text/c_runtime_text16.h"
#include "text/formatted_text.h"
#include "trace/trace_core.h"
#include "trace/trace_lines.h"

namespace {

const VEM_UC* open_mode(u8 truncate) { return truncate == 1 ? u"w" : u"a"; }

std::FILE* use_in_this_thread(std::FILE* stream) REQUIRES(trace::lock) {
  if (trace::main_file == nullptr) trace::main_file = stream;
  if (trace::ThreadTrace* own = trace::CTrcIGetThrAdm()) own->stream = stream;
  return stream;
}

// There must be room.
DpHandle add_component(const trace::Component& component) REQUIRES(trace::lock) {
  trace::Component* row = trace::components.end();
  *row = component;
  ++trace::components.next_free;
  return row;
}

// Closes a stream. Whoever wrote to it goes on in the main trace file.
void close_stream(std::FILE* stream) REQUIRES(trace::lock) {
  if (stream == stderr) return;
  for (trace::ThreadTrace* thread = trace::thread_traces; thread != nullptr;
       thread = thread->next) {
    if (thread->stream == stream) thread->stream = trace::main_file;
  }
  if (DpTrcHandle == stream) DpTrcHandle = trace::main_file;
  ++trace::closed_streams;
  std::fclose(stream);
}

}  // namespace

std::FILE* CTrcOpen(const VEM_UC* name, const VEM_UC* mode) {
  const trace::LockGuard lock;
  trace::time_line_second = 0;
  if (name == nullptr) return stderr;
  const bool appends = *mode == u'a';
  std::FILE* stream =
      appends ? open_foundU(name, platform::FoundFile::kOwnLog) : fopenU(name, mode);
  if (stream == nullptr) {
    fprintfU16(stderr, u"%sCTrcOpen: fopen %s\n", trace::kErrorPrefix, name);
    stream = stderr;
  }
  constexpr VEM_UC rule[] = u"---------------------------------------------------";
  fprintfU16(stream, u"\n%s\ntrc file: \"%s\", trc level: %d, release: \"%s\"\n%s\n", rule, name,
             DpTraceLevel.load(), kLibraryRelease, rule);
  std::fflush(stream);
  return stream;
}

std::FILE* CTrcThrInit(const VEM_UC* name, u8 truncate, i32 level) {
  const trace::LockGuard lock;
  if (trace::main_file == nullptr) DpTraceLevel = level;
  return use_in_this_thread(CTrcOpen(name, open_mode(truncate)));
}

std::FILE* CTrcThrInitFp(std::FILE* stream, i32 level) {
  DpTraceLevel = level;
  const trace::LockGuard lock;
  return use_in_this_thread(stream);
}

bool CTrcThrOwnFp(std::FILE* stream) {
  const trace::LockGuard lock;
  trace::ThreadTrace* own = trace::CTrcIGetThrAdm();
  if (own == nullptr) return false;
  if (trace::resolve(DpTrcHandle).component == nullptr) {
    if (trace::components.full()) return false;
    DpTrcHandle = add_component({.level = 3});
  }
  own->stream = stream;
  return true;
}

void CTrcThrForgetFp() { trace::CTrcThrAdmFree(nullptr); }

DpHandle CTrcOpenHdl(const VEM_UC* name, u8 truncate, i32 level) {
  const trace::LockGuard lock;
  if (trace::components.full()) {
    fprintfU16(stderr, u"%sCTrcOpenHdl: too many comps\n", trace::kErrorPrefix);
    return stderr;
  }
  std::FILE* stream = CTrcOpen(name, open_mode(truncate));
  trace::ThreadTrace* own = trace::CTrcIGetThrAdm();
  if (own != nullptr) own->stream = stream;
  return add_component({.level = level, .owner = own});
}

int CTrcClose(DpHandle hdl) {
  const trace::LockGuard lock;
  const trace::Target target = trace::resolve(hdl);
  if (target.outdated) return 0;
  if (target.stream == trace::main_file) {
    trace::main_file = nullptr;
    trace::components.next_free = 1;
    trace::components.complete = false;
  }
  if (target.component != nullptr) trace::CTrcThrAdmFree(nullptr);
  close_stream(target.stream);
  return 0;
}

int CTrcThrClose(DpHandle hdl) {
  const trace::LockGuard lock;
  const trace::Component* component = trace::resolve(hdl).component;
  if (component == nullptr) {
    TRACE_TO(trace::main_file, 1, u"CTrcThrClose: wrong handle\n");
    return -1;
  }
  trace::ThreadTrace* owner = component->owner;
  if (owner == nullptr || owner->stream == nullptr) {
    TRACE_TO(trace::main_file, 1, u"CTrcThrClose: illegal handle\n");
    return -1;
  }
  // Other threads write to the main trace file as well: it stays open.
  if (owner->stream != trace::main_file) close_stream(owner->stream);
  owner->stream = trace::main_file;
  return 0;
}

std::FILE* CTrcGetFile(DpHandle hdl) {
  const trace::LockGuard lock;
  return trace::resolve(hdl).stream;
}

i32 CTrcGetLevel(DpHandle hdl) {
  const trace::LockGuard lock;
  const trace::Target target = trace::resolve(hdl);
  return target.letter() != 0 ? target.component->level : 3;
}

void CTrcGetHdlInfo(DpHandle hdl, std::FILE** stream, VEM_UC* letter, i32* level, i32* indent) {
  const trace::LockGuard lock;
  const trace::Target target = trace::resolve(hdl);
  *stream = target.stream;
  *letter = target.letter();
  *level = target.component != nullptr ? target.component->level : 0;
  if (indent != nullptr) *indent = target.indent();
}

void CTrcGetHdlInfoShort(DpHandle hdl, std::FILE** stream, VEM_UC* letter, i32* level) {
  CTrcGetHdlInfo(hdl, stream, letter, level, nullptr);
}
