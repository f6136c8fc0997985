// xml_reports.h
// The status codes of the XML objects, and how those write to the thread's trace.
#pragma once

#include <source_location>

#include "core/trace_files.h"

// The codes that this room gives. The others up to 58 have only their texts.
enum XMLStatus : u32 {
  XML_OK = 0,
  XML_UNKNOWN_ERROR = 1,
  XML_NO_MEMORY = 2,
  XML_DOCUMENT_PARSED = 4,
  XML_STACK_OVERFLOW = 7,
  XML_INVALID_DOCUMENT = 8,
  XML_PARSER_OK = 9,
  XML_UNSUPPORTED_ENCODING = 10,
  XML_UNCLOSED_ROOT = 13,
  XML_UNBALANCED_CLOSE = 14,
  XML_CLOSE_MISMATCH = 15,
  XML_SYNTAX_ERROR = 16,
  XML_READ_ERROR = 18,
  XML_NO_TAG = 20,
  XML_BAD_REFERENCE = 21,
  XML_ILLEGAL_CHARACTER = 22,
  XML_UNEXPECTED_CHARACTER = 23,
  XML_UNALLOWED_TAG = 24,
  XML_WRONG_ATTRIBUTE = 26,
  XML_NO_DECLARATION = 27,
};

const VEM_UC* xzop_error_text(u32 code);

// ---- Lines and fields --------------------------------------------------------------------------
constexpr i32 kXmlRuleWidth = 69;
constexpr i32 kXmlLineUnits = 80;  // holds a rule, or a hex line of any offset

// Shows the next 16 bytes at most, and answers how many.
i32 xzop_hex_line(VEM_UC line[kXmlLineUnits], u32 offset, const u8* from, const u8* to);

// n copies and a terminator.
i32 xzop_fill(VEM_UC* line, VEM_UC character, i32 n);

namespace unchecked {
i32 xzop_format_field(VEM_UC* field, VEM_UC mode, i32 width, const VEM_UC* format, ...);
void xzop_trace(const VEM_UC* format, ...);
void xzop_trace_line(const VEM_UC* format, ...);
}  // namespace unchecked

// Exactly width units and a terminator: centred for mode 'C', right for 'R', else left.
template <class... A>
i32 xzop_format_field(VEM_UC* field, VEM_UC mode, i32 width, Format<A...> format, A... arguments) {
  return unchecked::xzop_format_field(field, mode, width, format, arguments...);
}

// Writes "XZOP " and answers its end.
VEM_UC* xzop_trace_prefix(VEM_UC* line);
void xzop_put_u32_be(u8 bytes[4], u32 value);

// ---- The trace ---------------------------------------------------------------------------------
// The developer trace has that level, or the connection that the thread works on is traced. The
// writers below do not ask.
bool xzop_is_traced(i32 level);

// Behind "XZOP ", and behind "XZOP> ".
template <class... A>
void xzop_trace(Format<A...> format, A... arguments) {
  unchecked::xzop_trace(format, arguments...);
}
template <class... A>
void xzop_trace_line(Format<A...> format, A... arguments) {
  unchecked::xzop_trace_line(format, arguments...);
}

void xzop_trace_rule(VEM_UC character);
// Nothing during a call whose values are secret.
void xzop_hex_lines(const u8* from, u64 length);
// Each between two rules.
void xzop_hex_dump(const u8* from, u64 length);
void xzop_text_dump(const VEM_UC* text, u64 characters);

// A function's name, and the line from which it is given.
struct XMLPlace {
  XMLPlace(const char* name, std::source_location here = std::source_location::current())
      : function(name), source(here) {}
  const char* function;
  std::source_location source;
};
void xzop_report_place(const XMLPlace& place);

// An error report: two lines on the place, then the message.
//
//   xzop_report(__func__, u"can't write buffer\n");
template <class... A>
void xzop_report(const XMLPlace& place, Format<A...> format, A... arguments) {
  xzop_report_place(place);
  unchecked::xzop_trace_line(format, arguments...);
}

// False, and reported, for null.
bool xzop_is_given(const XMLPlace& place, const void* object);
