// security_trace.h
// The layer's lines in the developer trace: 8-bit texts, on a stream of their own.
//
//   constexpr char kTraceModule[] = "qapxxall";  // once in a file that writes error lines
//   QAP_TRACE(3, "->> %s(qap_hdl=%p)\n", __func__, session);
//   QAP_TRACE_ERROR("%s(): peer_name not set?!?\n", __func__);
#pragma once

#include <span>
#include <string_view>

#include "trace/trace.h"

// Where the lines go; standard error until then. The stream stays open until another is set.
i32 QapSetTraceFile(DpHandle stream);

// The writers do not look at the trace level: the macros do.
namespace unchecked {
void QapTrace(i32 level, const char* format, ...);
void QapTraceErr(const char* module, u32 line, const char* format, ...);
}  // namespace unchecked
void QapTraceText(i32 level, const char* text);
template <class... A>
void QapTrace(i32 level, NarrowFormat<A...> format, A... arguments) {
  unchecked::QapTrace(level, format, arguments...);
}
template <class... A>
void QapTraceErr(const char* module, u32 line, NarrowFormat<A...> format, A... arguments) {
  unchecked::QapTraceErr(module, line, format, arguments...);
}

#define QAP_TRACE(level, ...)               \
  do {                                      \
    if (trace::is_on(level)) [[unlikely]] { \
      QapTrace(level, __VA_ARGS__);         \
    }                                       \
  } while (false)
#define QAP_TRACE_ERROR(...)                            \
  do {                                                  \
    if (trace::is_on(1)) [[unlikely]] {                 \
      QapTraceErr(kTraceModule, __LINE__, __VA_ARGS__); \
    }                                                   \
  } while (false)

// From level 1 on: a head line and at most limit bytes. What a program sends or receives is never
// shown: its limit is 0.
void QapPHexDump(const char* title, const void* bytes, std::size_t length, std::size_t limit);

// From the given level on the first 256 bytes, and all of them at a higher level.
inline void dump_from_level(i32 level, const char* title, const void* bytes, std::size_t length) {
  if (trace::is_on(level)) [[unlikely]] {
    QapPHexDump(title, bytes, length, trace::is_on(level + 1) ? length : 256);
  }
}

// ---- Values as traces name them; "????" for one that has no name -------------------------------
const char* qop_name(i32 qop);      // "Privacy"
const char* state_name(u32 state);  // "ESTABLISHED"
const char* role_name(u32 role);    // "INITIATE"
// "Indefinite", "Expired" or "01h 01m 01s". Good until the thread's next call.
const char* QapLifetimeText(u32 seconds);
inline const char* or_null(const char* name) { return name != nullptr ? name : "(Null)"; }

// ---- An argument as return lines and error records show it -------------------------------------
struct QapArgument {
  enum Kind : u8 { kNone, kText, kPointer, kNumber, kBytes, kUserData };
  enum Direction : u8 { kNeither, kIn, kOut };  // what a failed call hands out is not shown

  Kind kind = kNone;
  Direction direction = kNeither;
  const char* name = nullptr;
  const void* value = nullptr;  // of a number: its format
  std::size_t length = 0;       // of a text: 0 has it measured; of a number: the number

  static QapArgument text(const char* name, const char* text, std::size_t length = 0) {
    return {kText, kNeither, name, text, length};
  }
  static QapArgument pointer(const char* name, const void* pointer) {
    return {kPointer, kNeither, name, pointer};
  }
  static QapArgument number(const char* name, u32 number, const char* format = nullptr) {
    return {kNumber, kNeither, name, format, number};
  }
  static QapArgument bytes(const char* name, std::span<const u8> bytes) {
    return {kBytes, kNeither, name, bytes.data(), bytes.size()};
  }
  // Shown by its address and length alone.
  static QapArgument user_data(const char* name, std::span<const u8> bytes) {
    return {kUserData, kNeither, name, bytes.data(), bytes.size()};
  }
  QapArgument in() const { return {kind, kIn, name, value, length}; }
  QapArgument out() const { return {kind, kOut, name, value, length}; }

  std::string_view as_text() const {
    const auto* const characters = static_cast<const char*>(value);
    return length != 0 ? std::string_view(characters, length) : std::string_view(characters);
  }
  const char* number_format() const {
    return value != nullptr ? static_cast<const char*>(value) : "%lu";
  }
};
