#include "xml/xml_tag_dump.h"

#include <span>

#include "xml/xml_reports.h"

namespace {

struct CodeName {
  u32 code;
  const VEM_UC* name;
};

// Numbers stand for kinds that the scanner refuses.
constexpr CodeName kKinds[] = {
    {XML_TAG_INIT, u"init"},     {XML_TAG_OPEN, u"OPEN"},
    {XML_TAG_SINGLE, u"SINGLE"}, {XML_TAG_COMMENT, u"COMMENT"},
    {XML_TAG_CLOSE, u"CLOSE"},   {16, u"CDATA"},
    {32, u"CONDITION"},          {64, u"ENTITY"},
    {128, u"ELEMENT"},           {256, u"ATTRIBUTE LIST"},
    {512, u"NOTATION"},          {1024, u"DOCTYPE"},
    {XML_TAG_PI, u"PI"},         {XML_TAG_DECLARATION, u"DECLARATION"},
    {XML_TAG_PCDATA, u"PCDATA"}, {16383, u"MIXED TAG !!"},
};
constexpr CodeName kVarKinds[] = {
    {XML_VAR_SIMPLE, u"SIMPLE VAR"}, {XML_VAR_BEGIN, u"BEGIN STRUCT"}, {XML_VAR_END, u"BEGIN END"}};
constexpr CodeName kIds[] = {
    {XML_ID_ROOT, u"VEM ZOP"},
    {XML_ID_CALL, u"ZOP Call"},
    {XML_ID_HEADER, u"ZOP Header"},
    {XML_ID_FUNCTION, u"ZOP Function"},
    {XML_ID_PARAMETER, u"ZOP Parameter"},
    {XML_ID_VALUE, u"ZOP Value"},
    {XML_ID_SOAP_ENVELOPE, u"SOAP:Envelope"},
    {XML_ID_SOAP_HEADER, u"SOAP:Header"},
    {XML_ID_SOAP_BODY, u"SOAP:Body"},
    {XML_ID_MIXED, u"Mixed!!!"},
};
constexpr CodeName kDataKinds[] = {{XML_PCDATA_INIT, u"XML_PCDATA_INIT"},
                                   {XML_SPACES, u"XML_SPACES"},
                                   {XML_NORMAL_PCDATA, u"XML_NORMAL_PCDATA"}};
constexpr VEM_UC kNoTag[] = u"Tag not initialized";

const VEM_UC* name_of(u32 code, std::span<const CodeName> names, const VEM_UC* otherwise) {
  const auto found = std::ranges::find(names, code, &CodeName::code);
  return found != names.end() ? found->name : otherwise;
}

constexpr i32 kIndexWidth = 7;
constexpr i32 kColumnWidth = 19;

void write_header_row(const VEM_UC* index, const VEM_UC* a, const VEM_UC* b, const VEM_UC* c) {
  VEM_UC first[kIndexWidth + 1];
  xzop_format_field(first, u'C', kIndexWidth, u"%s", index);
  xzop_trace_line(u"|%s|%-*s|%-*s|%-*s|\n", first, kColumnWidth, a, kColumnWidth, b, kColumnWidth,
                  c);
}

void write_row(const XMLTag& tag, i32 stack_index) {
  VEM_UC index[kIndexWidth + 1], var_kind[kColumnWidth + 1], id[kColumnWidth + 1],
      kind[kColumnWidth + 1];
  if (stack_index < 0) {
    xzop_format_field(index, u'R', kIndexWidth, u"TOP ");
  } else {
    xzop_format_field(index, u'R', kIndexWidth, u"%d ", stack_index);
  }
  xzop_format_field(var_kind, u'L', kColumnWidth, u" %s(%d)", XMLTagVarTypeText(&tag),
                    tag.var_kind);
  xzop_format_field(id, u'L', kColumnWidth, u" %s(%d)", XMLTagIdText(&tag), tag.id);
  xzop_format_field(kind, u'L', kColumnWidth, u" %s(%d)", XMLTagTypeText(&tag), tag.kind);
  xzop_trace_line(u"|%s|%s|%s|%s|\n", index, var_kind, id, kind);
}

}  // namespace

const VEM_UC* XMLTagTypeText(const XMLTag* tag) {
  return tag != nullptr ? name_of(tag->kind, kKinds, u"UNKNOWN") : kNoTag;
}

const VEM_UC* XMLTagVarTypeText(const XMLTag* tag) {
  return tag != nullptr ? name_of(tag->var_kind, kVarKinds, u"UNKNOWN TYPE") : kNoTag;
}

const VEM_UC* XMLTagIdText(const XMLTag* tag) {
  return tag != nullptr ? name_of(tag->id, kIds, u"Unknown tag!!!") : kNoTag;
}

const VEM_UC* XMLPCDataTypeText(u32 data_kind) {
  return name_of(data_kind, kDataKinds, u"PCData type unknown");
}

bool XMLTagDump(const XMLTag* tag, bool with_header, i32 stack_index) {
  if (tag == nullptr) return false;
  if (with_header) {
    xzop_trace_rule(u'=');
    write_header_row(u"Stack", u" ZOP Var", u" ZOP Type", u" XML Type");
    write_header_row(u"", u" OXIL Type (t)", u" Length (l)", u" Other");
  }
  xzop_trace_rule(with_header ? u'=' : u'-');
  write_row(*tag, stack_index);
  xzop_trace_rule(u'-');
  for (const XMLBuffer* buffer : {tag->name, tag->data}) {
    xzop_hex_lines(buffer->base, XMLBufferGetUsed(buffer));
  }
  return true;
}
