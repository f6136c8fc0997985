#include "codepages/error_box.h"

#include <algorithm>
#include <span>

#include "text/c_runtime_text16.h"
#include "text/fields.h"
#include "text/formatted_text.h"

namespace {

constexpr const VEM_UC* kSeparator =
    u"|----------------------------------------------------------------------|";

const VEM_UC* area_name(VEM_UC area) {
  static constexpr struct {
    VEM_UC letter;
    const VEM_UC* name;
  } kAreas[] = {
      {u'C', u"Codepage handling (RSCP)"},        {u'I', u"Internationalization (I18n, NLS)"},
      {u'E', u"Varbo management (RSTS)"},         {u'P', u"Spooler (RSPO)"},
      {u'T', u"Primary key table access (RTAB)"}, {u'N', u"DD name-table access (NTAB)"},
      {u'S', u"General table access (RSQL)"},     {u'Q', u"Database management (SQL)"},
      {u'F', u"Filesystem (FS or NFS) usage"},
  };
  for (const auto& known : kAreas)
    if (known.letter == area) return known.name;
  return u"stranger";
}

struct ShownParameter {
  ShownParameter(const VEM_UC* name, const VEM_UC* units, i32 count)
      : label(count > 0 ? name : u""), text(count > 0 ? units : u" "), length(std::max(count, 1)) {}
  const VEM_UC* label;
  const VEM_UC* text;
  i32 length;
};

void write_parameters(const rscpErrEntry_t& entry, TextWriter writer) {
  constexpr i32 kRoomForBoth = 47;
  constexpr i32 kRoomForOne = 53;
  const ShownParameter first(u"p3:", entry.parameter1, entry.parameter1_length);
  const ShownParameter second(u"p4:", entry.parameter2, entry.parameter2_length);
  if (first.length + second.length < kRoomForBoth) {
    write_line(writer, u"| TSL01: %-3.3s  %-3s %.*s  %-3s %.*s%*s|", entry.tsl01, first.label,
               first.length, first.text, second.label, second.length, second.text,
               kRoomForBoth - first.length - second.length, u"");
    return;
  }
  write_line(writer, u"| TSL01: %-3.3s  %-3s %-*.*s|", entry.tsl01, first.label, kRoomForOne,
             first.length, first.text);
  write_line(writer, u"|             %-3s %-*.*s|", second.label, kRoomForOne, second.length,
             second.text);
}

void write_own_error(const rscpErrEntry_t& entry, TextWriter writer) {
  write_line(writer, u"| code:%5d  %-51.51s      |", entry.code,
             entry.area == u'I' ? u"" : error_code_info(entry.code).text);
  write_line(writer, u"| %-68.68s |", entry.text);
  write_line(writer, u"| module: %-8.8s no:%5d line:%6d                    T100: %-2.2s%-3.3s |",
             entry.module, entry.location, entry.line, entry.t100_class, entry.t100_number);
  write_parameters(entry, writer);
}

void write_errno(i32 number, TextWriter writer) {
  if (number > 0) {
    write_line(writer, u"| errno%6d  %-55.55s |", number, strerrorU(number));
  } else {
    write_line(writer, u"| errno  %6d%56s|", number, u"");
  }
}

void write_entry(const rscpErrStack_t& stack, const rscpErrEntry_t& entry, TextWriter writer) {
  switch (entry.area) {
    case u'C':
    case u'E':
    case u'I':
    case u'P':
      return write_own_error(entry, writer);
    case u'F':
      write_line(writer, u"| %-68.68s |", stack.file_name);
      return write_errno(stack.error_number, writer);
    case u'N':
      return write_line(writer, u"| NTAB error  %6d%51s|", stack.ntab_code, u"");
    case u'Q':
      write_line(writer, u"| SQL error  %6d%52s|", stack.sql_code, u"");
      return write_line(writer, u"| %-68.68s |", stack.sql_text);
    case u'S':
      return write_line(writer, u"| RSQL error  %6d%51s|", stack.rsql_code, u"");
    case u'T':
      write_line(writer, u"| RTAB error  %6d%51s|", stack.rtab_code, u"");
      write_line(writer, u"| table       %-30.30s %25s|", stack.table_name, u"");
      return write_line(writer, u"| db key      %-30.30s%27s|", stack.database_key, u"");
  }
}

// What the stack knows although no entry of the chain has shown it.
void write_other_information(const rscpErrStack_t& stack, TextWriter writer) {
  const auto shown = [&](VEM_UC area) {
    return std::ranges::count(std::span(stack.entries, stack.kept()), area, &rscpErrEntry_t::area);
  };
  if (stack.sql_code != 0 && !shown(u'Q')) {
    write_line(writer, kSeparator);
    write_line(writer, u"| Some SQL information, which may or may not belong to this error:     |");
    write_line(writer, u"| SQL error code  %6d%47s|", stack.sql_code, u"");
    write_line(writer, u"| %-68.68s |", stack.sql_text);
  }
  if (stack.error_number != 0 && !shown(u'F')) {
    write_line(writer, kSeparator);
    write_line(writer, u"| Some OS information, which may or may not belong to this error:      |");
    write_errno(stack.error_number, writer);
  }
}

// A writer takes no argument that could carry it.
thread_local std::FILE* box_stream;

}  // namespace

void rscpebx_error_box(const rscpErrStack_t* stack, TextWriter writer) {
  write_line(writer, u".------------------------------============----------------------------.");
  write_line(writer, u"|                              RSCP - Error                            |");
  for (i32 i = stack->kept(); i-- > 0;) {
    const rscpErrEntry_t& entry = stack->entries[i];
    if (&entry == newest_error(stack)) {
      write_line(writer, u"| Error from: %12s%-35.35s          |", u"", area_name(entry.area));
    } else {
      write_line(writer, kSeparator);
      write_line(writer, u"| Error propagation from: %-35.35s          |", area_name(entry.area));
    }
    write_entry(*stack, entry, writer);
  }
  write_other_information(*stack, writer);
  write_line(writer, u"`----------------------------------------------------------------------'");
}

void rscpebs_error_box_stream(const rscpErrStack_t* stack, std::FILE* stream) {
  box_stream = stream;
  std::fputc('\n', stream);
  rscpebx_error_box(stack, [](const VEM_UC* text, i32 length) {
    fprintfU16(box_stream, u"%.*s\n", length, text);
  });
  std::fflush(stream);
}

void write_error_trace(const rscpErrStack_t* stack, TextWriter writer) {
  for (i32 i = stack->kept(); i-- > 0;) {
    const rscpErrEntry_t& entry = stack->entries[i];
    if (!entry.has_text()) continue;
    write_line(writer, u"%.*s (%.*s,%.*s)", fieldlenU16(entry.text, std::size(entry.text)),
               entry.text, entry.parameter1_length, entry.parameter1, entry.parameter2_length,
               entry.parameter2);
    write_line(writer, u"  at %.*s locat=%d line=%d",
               fieldlenU16(entry.module, std::size(entry.module)), entry.module, entry.location,
               entry.line);
  }
}
