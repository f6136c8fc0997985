#include "core/value_dump.h"

#include <cstring>

#include "core/shown_texts.h"
#include "core/trace_files.h"
#include "core/value_types.h"
#include "zop/tables.h"

namespace {

constexpr u32 kLongestName = 64;
constexpr u32 kIndent = 4;
constexpr u32 kContentIndent = 8;  // of what a value points to

struct DumpOptions {
  bool wide;
  bool secret;
};

void write_mask() { zop_trace_printf(u"%*s%s\n", kIndent, u"", kSecretMask); }

void dump_text(TextView text) {
  zop_trace_dump(kIndent, text.data(), static_cast<u32>(text.size() * sizeof(VEM_UC)));
}

// A ZOP_BLOB or a ZOP_XSTRING, and the bytes that it points to.
template <class Record>
void dump_record(const ZOP_PARAMETER& parameter, const VEM_UC* label, const VEM_UC* record_name) {
  if (parameter.leng != sizeof(Record)) {
    zop_trace_printf(u">PD>%s: zop_parameter->leng != sizeof(%s)!!!\n", label, record_name);
  }
  zop_trace_dump(kIndent, parameter.addr, std::min<u32>(parameter.leng, sizeof(Record)));
  if (parameter.leng < sizeof(Record)) return;
  Record record;
  std::memcpy(&record, parameter.addr, sizeof record);
  zop_trace_printf(u">PD>%s: contents\n", label);
  zop_trace_dump(kContentIndent, record.data, record.length);
}

// The length of an XML parameter is that of its document, which needs no terminator.
void dump_pointed_text(const ZOP_PARAMETER& parameter) {
  const char* text;
  std::memcpy(&text, parameter.addr, sizeof text);
  zop_trace_dump(kIndent, parameter.addr, sizeof text);
  zop_trace_puts(u">PD>content:\n");
  if (text == nullptr) return;
  const std::size_t length = parameter.type == ZOPTYPE_XMLDATA
                                 ? std::find(text, text + parameter.leng, '\0') - text
                                 : std::strlen(text);
  zop_trace_dump(kContentIndent, text, static_cast<u32>(length));
}

void dump_value(const ZOP_PARAMETER& parameter, u32 length) {
  switch (parameter.type) {
    case ZOPTYPE_ITAB:
    case ZOPTYPE_DATE_1:
    case ZOPTYPE_DATE_2:
    case ZOPTYPE_WIDE_2:
    case ZOPTYPE_WIDE_4:
    case ZOPTYPE_STRUCTURE:
    case ZOPTYPE_OXIL4OBJECT:
    case ZOPTYPE_IUNKNOWN:
    case ZOPTYPE_VEMAUTOMATION:
    case ZOPTYPE_STUB:
    case ZOPTYPE_WIRE_OBJECT:
    case ZOPTYPE_CORBA_OBJECT:
      return zop_trace_printf(u">PD>no dump method defined for this type %d\n", parameter.type);
    case ZOPTYPE_WSTRING:
      return dump_text(text_within(static_cast<const VEM_UC*>(parameter.addr), length / 2));
    case ZOPTYPE_BLOB:
      return dump_record<ZOP_BLOB>(parameter, u"ZOPTYPE_BLOB", u"ZOP_BLOB");
    case ZOPTYPE_XSTRING:
      return dump_record<ZOP_XSTRING>(parameter, u"ZOP_XSTRING", u"ZOP_XSTRING");
    case ZOPTYPE_XMLDATA:
    case ZOPTYPE_STRING:
      return dump_pointed_text(parameter);
    default:
      return zop_trace_dump(kIndent, parameter.addr, length);
  }
}

void write_head(const VEM_UC* name, u32 name_length, u32 type, u32 length) {
  zop_trace_printf(u">PD>parameter = %.*s, (%s,%u):\n", std::min(name_length, kLongestName), name,
                   zop_shown_type(type).data(), length);
}

void dump_parameter(const ZOP_PARAMETER& parameter, DumpOptions options) {
  write_head(parameter.name, parameter.nlen, parameter.type, parameter.leng);
  if (options.secret) return write_mask();
  u32 length = parameter.leng;
  const u32 fixed = fixed_length(parameter.type);
  const u32 expected = fixed * (options.wide ? 2 : 1);
  if (fixed > 1 && expected != length) {
    zop_trace_printf(u">PD>expected len (%u) differ from zop_parameter[i].leng (%u)\n", expected,
                     length);
    length = std::min(length, expected);
  }
  dump_value(parameter, length);
}

void dump_lines(ITAB_H table) {
  const u32 count = ItFillU(table);
  for (u32 number = 1; const void* line = ItGetLineU(table, number); ++number) {
    zop_trace_printf(u"line %u from %u\n", number, count);
    zop_trace_dump(kIndent, line, ItLengU(table));
  }
}

void dump_table(const ZOP_TABLE& table, DumpOptions options) {
  const u32 name_length = std::min(table.nlen, kLongestName);
  const u32 width = ItLengU(table.ithandle);
  zop_trace_printf(u">TD>table = %.*s, (%s,%u), fill: %u width: %u\n", name_length, table.name,
                   zop_shown_type(table.type).data(), table.leng, ItFillU(table.ithandle), width);
  if (table.leng != width) {
    zop_trace_printf(u"!!zop_tables.leng %u !=  ItLeng(zop_tables.ithandle) %u\n", table.leng,
                     width);
  }
  if (options.secret) {
    write_mask();
  } else {
    dump_lines(table.ithandle);
  }
  zop_trace_printf(u"<TD<table = %.*s\n", name_length, table.name);
}

void dump_call(const ZOP_PARAMETER* parameters, const ZOP_PARAMETER* changing,
               const ZOP_TABLE* tables, const VEM_UC* const* exception, DumpOptions options) {
  bool any = false;
  for (const ZOP_PARAMETER* parameter : {parameters, changing}) {
    for (; parameter && parameter->name && parameter->addr; ++parameter) {
      dump_parameter(*parameter, options);
      any = true;
    }
  }
  for (const ZOP_TABLE* table = tables; table && table->name; ++table) {
    if (table->ithandle == nullptr) continue;
    dump_table(*table, options);
    any = true;
  }
  if (exception != nullptr && *exception != nullptr) {
    const TextView key = *exception;
    write_head(u"%%EXCEPTION%%", kLongestName, ZOPTYPE_CHAR, key.size() * sizeof(VEM_UC));
    dump_text(key);
    any = true;
  }
  zop_trace_puts(any ? u"\n" : u"...Nothing\n\n");
}

}  // namespace

void zop_trc_function(ZOP_HANDLE handle, const VEM_UC* api_name, const VEM_UC* direction,
                      const ZOP_PARAMETER* parameters, const ZOP_PARAMETER* changing,
                      const ZOP_TABLE* tables, const VEM_UC* const* exception) {
  if (zop_settings.trace_dump_level == 0 || !zop_thread_trace_is_open()) return;
  const ZopCntl* connection = zop_get_cntl(handle);
  zop_trace_printf(u"\nFunction %s %s\n", zop_shown(api_name), zop_shown(direction));
  const bool is_gone = handle != 0 && connection == nullptr;  // maybe in a secret call
  dump_call(parameters, changing, tables, exception,
            {.secret = is_gone || zop_hides_values(connection)});
}

void zop_trc_dump_call(u32 /*level*/, std::FILE* /*file*/, u32 wide,
                       const ZOP_PARAMETER* parameters, const ZOP_PARAMETER* changing,
                       const ZOP_TABLE* tables, const VEM_UC* const* exception) {
  dump_call(parameters, changing, tables, exception, {.wide = wide != 0});
}
