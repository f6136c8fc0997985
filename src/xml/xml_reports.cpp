#include "xml/xml_reports.h"

#include <cstdarg>

#include "core/cut_text.h"
#include "core/thread_block.h"
#include "core/value_dump.h"
#include "text/character_classes.h"
#include "trace/trace.h"

namespace {

constexpr VEM_UC kUnknownCode[] = u"Unknown error code!!!";

// Callers rely on: the spelling.
constexpr const VEM_UC* kStatusTexts[] = {
    u"OK",  // 0
    u"unknown error",
    u"out of memory",
    u"Document parsed",
    u"Document parsed",
    u"Prolog parse error",
    u"Tag expected",
    u"Stack overflow",
    u"Invalid XML document",
    u"Parser ok",
    u"unsuppored character encoding",  // 10
    kUnknownCode,
    kUnknownCode,
    u"Unclosed root tag",
    u"More close than open tags found",
    u"Close tag doesn't match last open tag",
    u"XMLZop Syntax error",
    u"paramter parsed",
    u"XML Read error",
    u"XML Scanner not initiated",
    u"XMLTag not initiated",  // 20
    u"Illegal character encoding",
    u"Illegal character for this encoding",
    u"Unexpexted XML Character",
    u"Unallowed ZOP-XML Tag",
    u"End of XML Document",
    u"wrong attribute",
    u"wrong xml declaration",
    u"can't add oxtype to cache",
    u"function name found",
    u"Can't find xtyp name",  // 30
    u"unsupported parser state",
    u"can't find parameter",
    u"can't map parameter",
    u"no table",
    u"can't insert table line",
    u"invalid ZOP Call systax",
    u"invalid ZOP table",
    u"unsupported type",
    u"can't decrement type cache level",
    u"import error",  // 40
    u"import TYPX error",
    u"import TYPXSTRING error",
    u"import TYPP error",
    u"import string too small",
    u"string convertion error",
    u"impoting  BCD failed",
    u"unsupported import type",
    u"can't flush output buffer",
    u"converting to network encoding failed",
    u"converting X to network encoding failed",  // 50
    u"unsupported export type",
    u"converting C to network encoding failed",
    u"converting CSTR to network encoding failed",
    u"converting XSTR to network encoding failed",
    u"converting a number to network encoding failed",
    u"converting an integer to network encoding failed",
    u"escaping of OXIL variable name failed",
    u"can't send tag name",
};

constexpr i32 kBytesInLine = 16;
constexpr i32 kBytesInGroup = 4;
constexpr i32 kHexWidth = 2 * kBytesInLine + kBytesInLine / kBytesInGroup;

using TraceText = CutText<1023>;

const ZopCntl* current_connection() {
  const ZopThreadGlobals* const thread = zop_get_globals();
  return thread != nullptr ? thread->current.get() : nullptr;
}

VEM_UC* put(VEM_UC* line, TextView text) {
  line = std::ranges::copy(text, line).out;
  *line = 0;
  return line;
}

}  // namespace

const VEM_UC* xzop_error_text(u32 code) {
  return code < std::size(kStatusTexts) ? kStatusTexts[code] : kUnknownCode;
}

i32 xzop_hex_line(VEM_UC line[kXmlLineUnits], u32 offset, const u8* from, const u8* to) {
  const auto count = static_cast<i32>(std::min<std::ptrdiff_t>(to - from, kBytesInLine));
  line += sprintfU16(line, u"| %05x | ", offset);
  for (i32 i = 0; i < kBytesInLine; ++i) {
    *line++ = i >= count ? u' ' : isprintU16(from[i]) ? from[i] : u'.';
  }
  line = put(line, u"  | ");
  VEM_UC* const hex_end = line + kHexWidth;
  for (i32 i = 0; i < count; ++i) {
    line += sprintfU16(line, u"%02X", from[i]);
    if ((i + 1) % kBytesInGroup == 0) *line++ = u' ';
  }
  std::fill(line, hex_end, u' ');
  put(hex_end, u"  |");
  return count;
}

i32 xzop_fill(VEM_UC* line, VEM_UC character, i32 n) {
  *std::fill_n(line, n, character) = 0;
  return n;
}

i32 unchecked::xzop_format_field(VEM_UC* field, VEM_UC mode, i32 width, const VEM_UC* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const TraceText whole(format, arguments);
  va_end(arguments);

  const std::size_t room = std::max(width, 0);
  const TextView text = whole.view().substr(0, room);
  const std::size_t blanks = room - text.size();
  const bool centred = mode == u'C' || mode == u'c';
  const bool right = mode == u'R' || mode == u'r';
  xzop_fill(field, u' ', width);
  std::ranges::copy(text, field + (centred ? blanks / 2 : right ? blanks : 0));
  return width;
}

VEM_UC* xzop_trace_prefix(VEM_UC* line) { return put(line, u"XZOP "); }

void xzop_put_u32_be(u8 bytes[4], u32 value) {
  for (i32 i = 0; i < 4; ++i) bytes[i] = static_cast<u8>(value >> (24 - 8 * i));
}

bool xzop_is_traced(i32 level) {
  if (trace::is_on(level) || zop_traces_all()) return true;
  const ZopCntl* const connection = current_connection();
  return connection != nullptr && zop_is_trace_on(*connection);
}

void unchecked::xzop_trace(const VEM_UC* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  zop_trace_printf_l3(u"XZOP %s", TraceText(format, arguments).c_str());
  va_end(arguments);
}

void unchecked::xzop_trace_line(const VEM_UC* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  zop_trace_printf(u"XZOP> %s", TraceText(format, arguments).c_str());
  va_end(arguments);
}

void xzop_trace_rule(VEM_UC character) {
  VEM_UC line[kXmlLineUnits];
  xzop_fill(line, character, kXmlRuleWidth);
  xzop_trace_line(u"%s\n", line);
}

void xzop_hex_lines(const u8* from, u64 length) {
  if (zop_hides_values(current_connection())) return;
  for (u64 done = 0; done < length;) {
    VEM_UC line[kXmlLineUnits];
    done += xzop_hex_line(line, static_cast<u32>(done), from + done, from + length);
    xzop_trace_line(u"%s\n", line);
  }
}

void xzop_hex_dump(const u8* from, u64 length) {
  xzop_trace_rule(u'-');
  xzop_hex_lines(from, length);
  xzop_trace_rule(u'-');
}

void xzop_text_dump(const VEM_UC* text, u64 characters) {
  xzop_trace_rule(u'-');
  for (u64 done = 0; done < characters; done += kXmlRuleWidth) {
    const auto count = static_cast<i32>(std::min<u64>(characters - done, kXmlRuleWidth));
    xzop_trace_line(u"%.*s\n", count, text + done);
  }
  xzop_trace_rule(u'-');
}

void xzop_report_place(const XMLPlace& place) {
  const std::string_view path = place.source.file_name();
  xzop_trace_line(u"Error in module %S:%d\n", place.function, place.source.line());
  xzop_trace_line(u"   Id src/xml/%S\n", path.substr(path.rfind('/') + 1).data());
}

bool xzop_is_given(const XMLPlace& place, const void* object) {
  if (object == nullptr) xzop_report(place, u"object not initialized\n");
  return object != nullptr;
}
