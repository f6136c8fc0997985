#include "xml/xml_walks.h"

#include <span>

namespace {

constexpr i32 kUnresolved = -1;

i32 current_slot(const XMLParser& parser) { return parser.position - (parser.pending ? 1 : 0); }

XMLTag* tag_in(const XMLParser& parser, i64 slot) {
  return slot >= 0 && slot < parser.depth ? parser.stack[slot] : nullptr;
}

bool is_in_stack(const XMLParser& parser, const XMLTag& tag) {
  return tag.stack_index < static_cast<u32>(parser.depth);
}

bool are_given(const XMLPlace& place, const XMLParser* parser, const XMLTag* tag,
               const VEM_UC* reason = u"object not initialized or zero tag") {
  if (parser != nullptr && tag != nullptr) return true;
  xzop_report(place, u"%s\n", reason);
  xzop_trace_line(u"tag=%d\n", tag != nullptr);
  return false;
}

// Of a prefix that stands in the tag.
i32 resolve(const XMLParser& parser, const XMLTag& tag, XMLSpan prefix) {
  const u8* const bytes = tag.name->base + prefix.offset;
  const i32 id = XMLParserFindNsID(&parser, &tag, bytes, prefix.length);
  if (id == kUnresolved) {
    const auto shown = static_cast<i32>(std::min<u64>(prefix.length, INT32_MAX));
    xzop_report("XMLParserSetTagIDs", u"unresolved name space id (ns=%.*S)\n", shown, bytes);
  }
  return id;
}

bool restore_level(XMLTag* tag, const XMLParserSnapshot::Level& level, const u8* name) {
  if (!XMLTagReset(tag) || level.name_length > XMLBufferGetSize(tag->name)) return false;
  tag->var_kind = level.var_kind;
  tag->kind = level.kind;
  tag->id = level.id;
  tag->data_kind = level.data_kind;
  return XMLBufferAppend(tag->name, name, level.name_length) && XMLTagSplitName(tag, 0);
}

}  // namespace

XMLTag* XMLParserGetLastElement(const XMLParser* parser) {
  if (!xzop_is_given(__func__, parser)) return nullptr;
  XMLTag* const tag = parser->started ? tag_in(*parser, current_slot(*parser)) : nullptr;
  if (tag != nullptr && tag->kind != XML_TAG_INIT) return tag;
  if (xzop_is_traced(2)) {
    xzop_trace_line(u"module %S in %s line %d\n", __func__, u"xml_walks.cpp", __LINE__);
    xzop_trace_line(u"no tag read\n");
  }
  return nullptr;
}

XMLTag** XMLParserGetStackPointer(const XMLParser* parser) {
  if (!xzop_is_given(__func__, parser)) return nullptr;
  if (current_slot(*parser) >= 0) return parser->stack + current_slot(*parser);
  xzop_report(__func__, u"stack underrun\n");
  return nullptr;
}

XMLTag** XMLParserGetStackPredecessor(const XMLParser* parser, XMLTag** slot) {
  if (!xzop_is_given(__func__, parser)) return nullptr;
  if (slot > parser->stack && slot <= parser->stack + current_slot(*parser)) return slot - 1;
  xzop_report(__func__, u"stack over or under run\n");
  return nullptr;
}

XMLTag* XMLParserGetParent(const XMLParser* parser, const XMLTag* tag) {
  return are_given(__func__, parser, tag) ? tag_in(*parser, i64{tag->stack_index} - 1) : nullptr;
}

u32 XMLParserGetParentID(const XMLParser* parser, const XMLTag* tag) {
  if (!are_given(__func__, parser, tag)) return 0;
  const i64 below = tag->var_kind == XML_VAR_END ? 2 : 1;
  return XMLTagGetElementID(tag_in(*parser, tag->stack_index - below));
}

XMLStatus XMLParserSkipElement(XMLParser* parser) {
  if (!xzop_is_given(__func__, parser)) return XML_UNKNOWN_ERROR;
  const XMLVarKind current = XMLTagGetVarKind(XMLParserGetLastElement(parser));
  if (parser->just_closed || current == XML_VAR_SIMPLE) return XML_OK;
  for (u32 open = 1; open != 0;) {
    const XMLTag* const tag = XMLParserGetNextElement(parser);
    if (tag == nullptr) return parser->status;
    if (tag->var_kind == XML_VAR_BEGIN) ++open;
    if (tag->var_kind == XML_VAR_END) --open;
  }
  return XML_OK;
}

XMLStatus XMLParserGetElementText(XMLParser* parser, const u8** start, const u8** end) {
  if (parser == nullptr || start == nullptr || end == nullptr) return XML_UNKNOWN_ERROR;
  *start = *end = nullptr;
  const XMLTag* tag = XMLParserGetLastElement(parser);
  if (tag == nullptr) tag = XMLParserGetNextElement(parser);
  if (parser->just_closed) return XML_OK;

  const auto is_in_window = [&] {
    return tag->start_position < tag->end_position &&
           XMLReadGetAddress(parser->reader, tag->start_position) != nullptr;
  };
  if (tag == nullptr || !is_in_window()) return XML_UNKNOWN_ERROR;
  if (const XMLStatus failure = XMLParserSkipElement(parser)) return failure;
  if (!is_in_window()) return XML_UNKNOWN_ERROR;
  *start = XMLReadGetAddress(parser->reader, tag->start_position);
  *end = XMLReadGetAddress(parser->reader, tag->end_position);
  return XML_OK;
}

XMLTag* XMLParserSkipEnvelope(XMLParser* parser) {
  while (XMLTag* const tag = XMLParserGetNextElement(parser)) {
    switch (tag->id) {
      case XML_ID_ROOT:
      case XML_ID_CALL:
      case XML_ID_MESSAGE:
      case XML_ID_SOAP_ENVELOPE:
      case XML_ID_SOAP_BODY:
        break;
      case XML_ID_HEADER:
      case XML_ID_SOAP_HEADER:
        if (XMLParserSkipElement(parser) != XML_OK) return nullptr;
        break;
      default:
        return tag->id == XML_ID_UNKNOWN ? tag : nullptr;
    }
  }
  return nullptr;
}

bool XMLParserEndCheck(XMLParser* parser) {
  while (XMLParserGetNextElement(parser) != nullptr) continue;
  if (XMLParserCheck(parser, nullptr) == XML_DOCUMENT_PARSED) return true;
  xzop_report(__func__, u"failed\n");
  return false;
}

const u8* XMLParserFindNsDef(const XMLParser* parser, const u8* prefix, u64 length,
                             u64* uri_length) {
  if (parser == nullptr || prefix == nullptr || uri_length == nullptr) {
    xzop_report(__func__, u"object not initialized or some zero values\n");
    xzop_trace_line(u"ns=%d nsdefLen=%d\n", prefix != nullptr, uri_length != nullptr);
    return nullptr;
  }
  for (i32 slot = current_slot(*parser); slot >= 0; --slot) {
    if (const u8* uri = XMLTagFindNsURI(tag_in(*parser, slot), prefix, length, uri_length)) {
      return uri;
    }
  }
  xzop_report(__func__, u"name space not found\n");
  return nullptr;
}

i32 XMLParserFindNsID(const XMLParser* parser, const XMLTag* tag, const u8* prefix, u64 length) {
  if (!are_given(__func__, parser, tag, u"object not initialized or some zero values")) {
    return kUnresolved;
  }
  if (!is_in_stack(*parser, *tag)) {
    xzop_report(__func__, u"stack over/under run\n");
    return kUnresolved;
  }
  const bool needs_none = (prefix == nullptr || length == 0) && parser->default_scope == 0;
  for (i64 slot = tag->stack_index; slot >= 0; --slot) {
    const u32 id = XMLTagFindNsDeclID(tag_in(*parser, slot), prefix, length);
    if (id != 0 || needs_none) return static_cast<i32>(id);
  }
  xzop_report(__func__, u"name space not found\n");
  return kUnresolved;
}

bool XMLParserSetTagIDs(XMLParser* parser, XMLTag* tag, u32 element_id, u32* next_id) {
  if (parser == nullptr || tag == nullptr || next_id == nullptr) {
    xzop_report(__func__, u"object not initialized or some values are zero\n");
    xzop_trace_line(u"tag=%d newNsID=%d\n", tag != nullptr, next_id != nullptr);
    return false;
  }
  if (!is_in_stack(*parser, *tag)) {
    xzop_report(__func__, u"stack overrun\n");
    return false;
  }
  XMLTagSetElementID(tag, element_id);
  *next_id = XMLTagNumberNsDecls(tag, *next_id);
  const i32 own_id = resolve(*parser, *tag, tag->prefix);
  if (own_id == kUnresolved) return false;
  XMLTagSetNsID(tag, own_id);
  for (i32 i = 0; const XMLAttribute* attribute = XMLTagGetAttribute(tag, i); ++i) {
    const i32 id = resolve(*parser, *tag, attribute->prefix);
    if (id == kUnresolved) return false;
    XMLTagSetAttributeNsID(tag, i, id);
  }
  return true;
}

bool XMLParserSaveState(XMLParser* parser, XMLParserSnapshot* snapshot) {
  if (parser == nullptr || snapshot == nullptr) return false;
  if (parser->position >= std::ssize(snapshot->levels)) return false;
  *snapshot = {.state = parser->state,
               .started = parser->started,
               .pending = parser->pending,
               .just_closed = parser->just_closed};
  std::span<u8> room = snapshot->names;
  for (i32 slot = 0; slot <= parser->position; ++slot) {
    const XMLTag* const tag = XMLParserUseSlot(parser, slot);
    if (tag == nullptr) return false;
    const std::string_view name = XMLBufferText(tag->name);
    if (name.size() > room.size()) return false;
    std::ranges::copy(name, room.begin());
    room = room.subspan(name.size());
    snapshot->levels[snapshot->level_count++] = {tag->var_kind, name.size(), tag->stack_index,
                                                 tag->kind,     tag->id,     tag->data_kind};
  }
  return XMLReadSave(parser->reader, snapshot);
}

bool XMLParserRestoreState(XMLParser* parser, const XMLParserSnapshot* snapshot, void* context) {
  if (parser == nullptr || snapshot == nullptr) return false;
  const i64 count = snapshot->level_count;
  if (count == 0 || count > parser->depth || count > std::ssize(snapshot->levels)) return false;
  if (!XMLParserReset(parser, context) || !XMLReadRestore(parser->reader)) return false;

  std::span<const u8> names = snapshot->names;
  for (i32 slot = 0; slot < count; ++slot) {
    const XMLParserSnapshot::Level& level = snapshot->levels[slot];
    if (level.name_length > names.size()) return false;
    if (!restore_level(XMLParserUseSlot(parser, slot), level, names.data())) return false;
    names = names.subspan(level.name_length);
  }
  parser->position = static_cast<i32>(count - 1);
  parser->state = snapshot->state;
  parser->started = snapshot->started;
  parser->pending = snapshot->pending;
  parser->just_closed = snapshot->just_closed;
  return true;
}
