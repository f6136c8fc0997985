#include "trace/trace_components.h"

#include <algorithm>
#include <string_view>

#include "text/character_classes.h"
#include "text/formatted_text.h"
#include "trace/trace_core.h"
#include "trace/trace_lines.h"

using trace::Component;
using trace::components;

namespace {

constexpr VEM_UC kTraceModule[] = u"dptrace_r";
constexpr i32 kActiveComponentsSize = 41;  // all letters, "All" and ", "
constexpr i32 kMostIndent = 4095;          // steps that a line holds

VEM_UC upper(VEM_UC letter) { return static_cast<VEM_UC>(toupperU16(letter)); }
VEM_UC lower(VEM_UC letter) { return static_cast<VEM_UC>(tolowerU16(letter)); }

i32 effective_level(const Component& component) {
  return std::min(component.level, DpTraceLevel.load());
}

void report_error(DpHandle hdl, int line, const VEM_UC* text) {
  if (!trace::is_on(1)) return;
  const trace::LocationBracket location(kTraceModule, line);
  DpTrcErr(hdl, u"%s", text);
}

void call_hook(const Component& component) {
  if (component.hook == nullptr) return;
  TRACE(2, u"Calling hook function for component '%c'\n", component.letter);
  component.hook(effective_level(component));
}

}  // namespace

// ---- Registration ----------------------------------------------------------------------------
int CTrcNewComp(VEM_UC letter, DpHandle* hdl, CTrcLevelHook hook, u8 last) {
  const trace::LockGuard lock;
  if (components.complete) {
    report_error(trace::main_file, __LINE__, u"CTrcNewComp called after CTrcLastComp");
    *hdl = nullptr;
    return -1;
  }
  components.complete = last != 0;  // Callers rely on: also when this one is refused
  if (trace::main_file == nullptr || components.full()) {
    fprintfU16(stderr, u"%sCTrcNewComp: %s\n", trace::kErrorPrefix,
               trace::main_file == nullptr ? u"not initialized" : u"too many comps");
    *hdl = stderr;
    return -1;
  }
  Component* row = components.end();
  *row = {.letter = upper(letter), .hook = hook, .owner = trace::CTrcIGetThrAdm()};
  row->level = row->letter == u'M' ? 3 : 1;
  *hdl = row;
  ++components.next_free;  // before the hook, which may write through the new handle
  call_hook(*row);
  return 0;
}

int CTrcAddComp(VEM_UC letter, DpHandle* hdl, CTrcLevelHook hook) {
  return CTrcNewComp(letter, hdl, hook, 0);
}

// ---- Parameters ------------------------------------------------------------------------------
int CTrcGetParam(DpHandle hdl, u32 parameter, void* value) {
  const trace::LockGuard lock;
  const Component* component = trace::resolve(hdl).component;
  switch (parameter) {
    case CTP_LEVEL:
      if (trace::main_file == nullptr) return -1;
      *static_cast<i32*>(value) =
          component != nullptr ? effective_level(*component) : DpTraceLevel.load();
      return 0;
    case CTP_FILEPOINTER:
      if (trace::main_file == nullptr) return -1;
      *static_cast<std::FILE**>(value) = trace::thread_stream();
      return 0;
    case CTP_HOOKFUNC:
      if (component == nullptr) {
        report_error(hdl, __LINE__, u"CTrcGetParam: Wrong handle for CTP_HOOKFUNC");
        return -1;
      }
      *static_cast<CTrcLevelHook*>(value) = component->hook;
      return 0;
    default:
      return -1;
  }
}

int CTrcSetParam(DpHandle hdl, u32 parameter, i64 value) {
  const trace::LockGuard lock;
  Component* component = trace::resolve(hdl).component;
  if (component == nullptr && (hdl == nullptr || hdl != trace::main_file)) return -1;
  switch (parameter) {
    case CTP_LEVEL: {
      const i32 level = static_cast<i32>(value);
      TRACE_TO(hdl, 1, u"*\n");
      TRACE_TO(hdl, 1, u"* SWITCH TRC-LEVEL to %d\n", level);
      TRACE_TO(hdl, 1, u"*\n");
      if (component != nullptr) {
        component->level = level;
      } else {
        DpTraceLevel = level;
      }
      CTrcCallHooks(component);
      return 0;
    }
    case CTP_FILEPOINTER:
      TRACE_TO(trace::main_file, 1, u"CTrcSetParam: cannot set the filepointer.\n");
      return -1;
    case CTP_HOOKFUNC:
      if (component == nullptr) {
        report_error(hdl, __LINE__, u"CTrcSetParam: Wrong handle");
        return -1;
      }
      component->hook = reinterpret_cast<CTrcLevelHook>(value);
      call_hook(*component);
      return 0;
    default:
      return -1;
  }
}

void CTrcCallHooks(DpHandle component) {
  const trace::LockGuard lock;
  if (component != nullptr) {
    call_hook(*static_cast<Component*>(component));
    return;
  }
  for (const Component& each : components) call_hook(each);
}

// ---- Components by their letters -------------------------------------------------------------
namespace {

bool holds(std::u16string_view letters, VEM_UC letter) {
  return letters.find(letter) != letters.npos;
}

// The level that a text of letters gives a component; its present one when it says nothing.
i32 level_from(std::u16string_view letters, u8 mode, const Component& component) {
  if (component.letter == 0) return component.level;
  if (holds(letters, lower(component.letter))) return mode == 2 ? 0 : 1;
  if (holds(letters, component.letter)) return mode == 2 ? 1 : 3;
  return mode == 3 ? 0 : component.level;
}

// false for a text that the mode does not allow; nothing is changed then.
bool set_levels(std::u16string_view letters, u8 mode) REQUIRES(trace::lock) {
  const bool all_high = letters.starts_with(u"All");
  if (all_high || letters.starts_with(u"all")) {
    letters.remove_prefix(3);
    if (mode != 3 || (all_high && letters.starts_with(u"all"))) return false;
    for (Component& component : components) component.level = all_high ? 3 : 1;
    mode = 1;
  }
  for (Component& component : components) {
    component.level = level_from(letters, mode, component);
  }
  return true;
}

// A text with room for a letter of every component behind "All, ".
struct Letters {
  VEM_UC text[50] = {};
  std::size_t length = 0;

  constexpr explicit Letters(std::u16string_view start = {})
      : length(start.copy(text, start.size())) {}
  void add(VEM_UC letter) { text[length++] = letter; }
};
static_assert(sizeof Letters::text / sizeof(VEM_UC) > 5 + std::size(components.rows));

Letters active_components() REQUIRES(trace::lock) {
  Letters all_but_low(u"All, "), all_but_high(u"all, "), in_order;
  int off = 0, low = 0, high = 0;
  for (const Component& component : components) {
    if (component.letter == 0) continue;
    if (component.level <= 0) {
      ++off;
      continue;
    }
    const bool is_low = component.level == 1;
    const VEM_UC sign = is_low ? lower(component.letter) : component.letter;
    ++(is_low ? low : high);
    (is_low ? all_but_low : all_but_high).add(sign);
    in_order.add(sign);
  }
  if (off != 0) return in_order;
  if (high == 0) return Letters(u"all");
  if (low == 0) return Letters(u"All");
  return low <= high ? all_but_low : all_but_high;
}

}  // namespace

int CTrcSetComps(const VEM_UC* names, u8 mode, i32 level, const VEM_UC** old_components,
                 i32* old_level) {
  const trace::LockGuard lock;
  if (trace::main_file == nullptr) return -1;
  const Letters before = active_components();
  const bool accepted = names == nullptr || set_levels(names, mode);
  if (old_components != nullptr) {  // only now: names may be the answer of an earlier call
    static constinit Letters answer;
    answer = before;
    *old_components = answer.text;
  }
  if (old_level != nullptr) *old_level = DpTraceLevel;

  if (!accepted) return -1;
  if (level >= 0) DpTraceLevel = level;
  if (names != nullptr || level >= 0) CTrcPrintActive();
  CTrcCallHooks(nullptr);
  return 0;
}

const VEM_UC* CTrcGetActiveComps(VEM_UC* buffer, i32 size) {
  if (size < kActiveComponentsSize) return u"illegal parameter";
  const trace::LockGuard lock;
  snprintfTruncU16(buffer, static_cast<std::size_t>(size), u"%s", active_components().text);
  return buffer;
}

int CTrcPrintActive() {
  const trace::LockGuard lock;
  if (trace::main_file == nullptr) return -1;
  fprintfU16(trace::main_file,
             u"*\n"
             u"*  ACTIVE TRACE LEVEL           %d\n"
             u"*  ACTIVE TRACE COMPONENTS      %s\n"
             u"*\n",
             DpTraceLevel.load(), active_components().text);
  std::fflush(trace::main_file);
  return 0;
}

// ---- Indents ---------------------------------------------------------------------------------
int CTrcSetIndent(DpHandle hdl, i32 indent) {
  const trace::LockGuard lock;
  Component* component = trace::resolve(hdl).component;
  if (component != nullptr) component->indent = std::clamp(indent, 0, kMostIndent);
  return 0;
}

int CTrcAddIndent(DpHandle hdl, i32 delta) {
  const trace::LockGuard lock;
  const i32 indent = trace::resolve(hdl).indent();
  return CTrcSetIndent(hdl, indent + std::min(delta, kMostIndent));
}

int CTrcSetIndentAll(i32 indent) {
  const trace::LockGuard lock;
  for (Component& component : components) CTrcSetIndent(&component, indent);
  return 0;
}

int CTrcAddIndentAll(i32 delta) {
  const trace::LockGuard lock;
  for (Component& component : components) CTrcAddIndent(&component, delta);
  return 0;
}
