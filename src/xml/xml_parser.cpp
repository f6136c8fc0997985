#include "xml/xml_parser.h"

#include "trace/trace.h"
#include "xml/xml_tag_dump.h"

namespace {

constexpr u64 kTagBufferSize = 100;

// ---- Failures: each answers null ----------------------------------------------------------------

XMLTag* stop(XMLParser& parser, XMLStatus status, const VEM_UC* message = nullptr) {
  parser.status = status;
  parser.message = message != nullptr ? message : xzop_error_text(status);
  return nullptr;
}

XMLTag* stop_as_scanner(XMLParser& parser) {
  return stop(parser, parser.scanner->status, parser.scanner->message);
}

// Without a reason, the parser's message is one.
XMLTag* report(const XMLParser& parser, const VEM_UC* reason = nullptr,
               std::source_location here = std::source_location::current()) {
  if (parser.quiet) return nullptr;
  xzop_report({"XMLParserGetNextElement", here}, u"%s\n", reason ? reason : parser.message);
  return nullptr;
}

XMLTag* refuse_text(XMLParser& parser, const VEM_UC* message) {
  stop(parser, XML_SYNTAX_ERROR, message);
  return report(parser);
}

XMLTag* unclosed(XMLParser& parser) {
  stop(parser, XML_UNCLOSED_ROOT);
  return report(parser, u"unclosed document");
}

// ---- Tokens -------------------------------------------------------------------------------------

XMLScanResult read_text(XMLParser& parser, XMLTag* tag) {
  return XMLScannerReadPCData(parser.scanner, parser.reader, tag);
}

bool start_document(XMLParser& parser, XMLTag* tag) {
  XMLTagReset(tag);
  if (XMLScannerInit(parser.scanner, parser.reader, tag) != XML_SCAN_DONE) {
    stop_as_scanner(parser);
    return false;
  }
  read_text(parser, tag);
  parser.started = true;
  return true;
}

// Text behind a comment or a processing instruction goes on with the enclosing element's.
bool read_text_behind_remark(XMLParser& parser, const XMLTag& remark) {
  if (read_text(parser, parser.stack[std::max(parser.position - 1, 0)]) != XML_SCAN_FAILED) {
    return true;
  }
  stop_as_scanner(parser);
  parser.status = XML_INVALID_DOCUMENT;
  report(parser, remark.kind == XML_TAG_COMMENT ? u"char data read error for comment"
                                                : u"char data read error for PI tag");
  return false;
}

// The next open, single or close tag, in the slot at the position.
XMLTag* next_tag(XMLParser& parser) {
  if (parser.position >= parser.depth) {
    stop(parser, XML_STACK_OVERFLOW);
    return report(parser, u"stack overrun");
  }
  XMLTag* const tag = XMLParserUseSlot(&parser, parser.position);
  if (tag == nullptr) return stop(parser, XML_NO_MEMORY);
  if (!parser.started && !start_document(parser, tag)) return nullptr;
  if (std::exchange(parser.pending, false)) return tag;

  for (;;) {
    XMLTagReset(tag);
    const XMLScanResult result = XMLScannerNextToken(parser.scanner, parser.reader, tag);
    if (result == XML_SCAN_FAILED) {
      stop_as_scanner(parser);
      return report(parser);
    }
    if (result == XML_SCAN_ENDED) {
      return parser.position == 0 ? stop(parser, XML_DOCUMENT_PARSED, parser.message)
                                  : unclosed(parser);
    }
    if (tag->kind == XML_TAG_PCDATA) {
      return stop(parser, XML_SYNTAX_ERROR, u"unexpected character data");
    }
    if (tag->kind != XML_TAG_COMMENT && tag->kind != XML_TAG_PI) return tag;
    if (!read_text_behind_remark(parser, *tag)) return nullptr;
  }
}

// ---- Elements: each answers its tag, or null ----------------------------------------------------

XMLTag* take_close_tag(XMLParser& parser, XMLTag* tag) {
  if (parser.position == 0) {
    stop(parser, XML_UNBALANCED_CLOSE);
    return report(parser, u"unbalanced close tag");
  }
  XMLTag* const open = parser.stack[parser.position - 1];
  if (XMLTagMatch(open, tag) != 0) {
    stop(parser, XML_CLOSE_MISMATCH);
    return report(parser, u"open/close tag missmatch");
  }
  if (open->default_declaration != 0) --parser.default_scope;
  tag->var_kind = XML_VAR_END;
  if (read_text(parser, tag) == XML_SCAN_FAILED) return stop_as_scanner(parser);
  if (tag->data_kind != XML_SPACES) {
    return refuse_text(parser, u"no charater data allowed after close tag");
  }
  open->end_position = tag->end_position;
  --parser.position;
  return tag;
}

XMLTag* take_single_tag(XMLParser& parser, XMLTag* tag) {
  if (read_text(parser, tag) == XML_SCAN_FAILED) {
    stop(parser, XML_INVALID_DOCUMENT, u"char data behind close tag\n");
    return report(parser, u"char data behind close tag");
  }
  if (tag->data_kind != XML_SPACES) {
    return refuse_text(parser, u"no charater data allowed after single tag");
  }
  XMLBufferReset(tag->data);
  tag->var_kind = XML_VAR_SIMPLE;
  return tag;
}

XMLTag* take_open_tag(XMLParser& parser, XMLTag* tag) {
  const XMLScanResult text = read_text(parser, tag);
  if (text == XML_SCAN_ENDED) return unclosed(parser);
  if (text == XML_SCAN_FAILED) {
    stop_as_scanner(parser);
    if (!parser.quiet) xzop_report("XMLParserGetNextElement", u"rc=%d\n", parser.status);
    return nullptr;
  }
  if (tag->default_declaration != 0) ++parser.default_scope;

  ++parser.position;
  XMLTag* const ahead = next_tag(parser);
  if (ahead == nullptr) return nullptr;
  if (ahead->kind == XML_TAG_CLOSE) {
    if (take_close_tag(parser, ahead) == nullptr) return nullptr;
    tag->var_kind = XML_VAR_SIMPLE;
    return tag;
  }
  parser.pending = true;
  ahead->var_kind = ahead->kind == XML_TAG_OPEN ? XML_VAR_BEGIN : XML_VAR_SIMPLE;
  // Callers rely on: text before a single tag passes.
  if (ahead->kind == XML_TAG_OPEN && (tag->data_kind & XML_NORMAL_PCDATA) != 0) {
    return refuse_text(parser, u"no charater data allowed after open tag");
  }
  tag->var_kind = XML_VAR_BEGIN;
  return tag;
}

XMLTag* next_element(XMLParser& parser) {
  XMLTag* const tag = next_tag(parser);
  if (tag == nullptr) return nullptr;
  switch (tag->kind) {
    case XML_TAG_OPEN:
      return take_open_tag(parser, tag);
    case XML_TAG_SINGLE:
      return take_single_tag(parser, tag);
    case XML_TAG_CLOSE:
      return take_close_tag(parser, tag);
    default:
      return refuse_text(parser, u"unexpected XML tag");
  }
}

XMLTag* classify(XMLParser& parser, XMLTag* tag) {
  const bool ends = tag->var_kind == XML_VAR_END;
  switch (parser.state) {
    case XML_STATE_VOCABULARY:
      XMLScannerSetTagId(parser.scanner, tag);
      return tag;
    case XML_STATE_PARAMETERS:
      tag->id = ends ? XML_ID_UNKNOWN : XML_ID_PARAMETER;
      if (ends) parser.state = XML_STATE_BEHIND_PARAMETERS;
      if (tag->var_kind == XML_VAR_BEGIN) parser.state = XML_STATE_IN_STRUCTURE;
      return tag;
    case XML_STATE_IN_STRUCTURE:
      tag->id = XML_ID_VALUE;
      if (ends && parser.stack[parser.position]->id == XML_ID_PARAMETER) {
        parser.state = XML_STATE_PARAMETERS;
      }
      return tag;
    case XML_STATE_BEHIND_PARAMETERS:
      tag->id = XML_ID_UNKNOWN;
      return tag;
    default:
      return nullptr;
  }
}

}  // namespace

XMLParser* XMLParserCreate(i32 depth, bool buffer_wanted, XMLReadFunction read, void* context,
                           u32 mode) {
  xml::Owner<XMLParser, XMLParserFree> parser(xml::create<XMLParser>("xpr01", mode));
  if (!parser) {
    xzop_report(__func__, u"can't create object\n");
    return nullptr;
  }
  parser->reader = XMLReadCreate(context, buffer_wanted, read, mode);
  parser->scanner = XMLScannerCreate(mode);
  if (parser->reader == nullptr || parser->scanner == nullptr) return nullptr;

  if (depth > 0) {
    parser->stack =
        static_cast<XMLTag**>(xzop_alloc(nullptr, depth * sizeof(XMLTag*), "xpr02", mode));
  }
  if (parser->stack == nullptr) {
    xzop_report(__func__, u"can't create stack\n");
    return nullptr;
  }
  parser->depth = depth;
  std::fill_n(parser->stack, depth, nullptr);
  XMLParserReset(parser.get(), context);
  return parser.release();
}

void XMLParserFree(XMLParser** parser) {
  if (parser == nullptr || *parser == nullptr) return;
  XMLParser& p = **parser;
  XMLReadFree(&p.reader);
  XMLScannerFree(&p.scanner);
  for (i32 slot = 0; slot < p.depth; ++slot) XMLTagFree(&p.stack[slot]);
  xzop_alloc(p.stack, 0, "xpr03", p.mode);
  xml::destroy(parser, "xpr04");
}

bool XMLParserReset(XMLParser* parser, void* context) {
  if (!xzop_is_given(__func__, parser)) return false;
  parser->position = 0;
  parser->state = XML_STATE_VOCABULARY;
  parser->status = XML_PARSER_OK;
  parser->message = u"no extended error message";
  parser->started = parser->pending = parser->just_closed = false;
  parser->default_scope = 0;
  return XMLReadReset(parser->reader) && XMLReadSetCtx(parser->reader, context);
}

bool XMLParserSetState(XMLParser* parser, XMLParserState state) {
  if (parser != nullptr) parser->state = state;
  return parser != nullptr;
}

XMLTag* XMLParserGetNextElement(XMLParser* parser) {
  if (!xzop_is_given(__func__, parser)) return nullptr;
  XMLTag* const tag = next_element(*parser);
  parser->just_closed = XMLTagGetVarKind(tag) == XML_VAR_END;
  if (tag == nullptr) return nullptr;
  if (trace::is_on(3)) XMLTagDump(tag, false, static_cast<i32>(tag->stack_index));
  return classify(*parser, tag);
}

XMLStatus XMLParserCheck(const XMLParser* parser, const VEM_UC** message) {
  xml::tell(message, parser != nullptr ? parser->message : u"Parser not initilized");
  return parser != nullptr ? parser->status : XML_UNKNOWN_ERROR;
}

XMLTag* XMLParserUseSlot(XMLParser* parser, i32 slot) {
  if (parser == nullptr || slot < 0 || slot >= parser->depth) return nullptr;
  XMLTag*& tag = parser->stack[slot];
  if (tag != nullptr) return tag;
  tag = XMLTagCreate(kTagBufferSize, kTagBufferSize, kTagBufferSize, kTagBufferSize, parser->mode);
  if (tag == nullptr) xzop_report(__func__, u"can't create stack\n");
  XMLTagSetStackIndex(tag, slot);
  return tag;
}

void XMLParserDump(XMLParser* parser) {
  if (trace::is_on(1)) {
    const trace::LineBracket lock(1);
    DpTrcTime(DpTrcHandle);
  }
  if (parser == nullptr || parser->stack == nullptr) {
    const VEM_UC* const text = parser ? u"Parser stack not initialized" : u"Parser not initialized";
    if (xzop_is_traced(2)) xzop_trace_line(u"%s\n", text);
    return;
  }
  xzop_trace_line(u"%-20s\n", u"XML Parser Dump");
  xzop_trace_line(u"%13s%2d\n", u"state: ", parser->state);
  xzop_trace_line(u"%13s%s(%d)\n", u"error code: ", xzop_error_text(parser->status),
                  parser->status);
  xzop_trace_line(u"%13s%s\n", u"error msg: ", parser->message);
  xzop_trace_line(u"%13s\n", u"stack dump: ");
  const i32 top = std::min(parser->position, parser->depth - 1);
  for (i32 slot = top; slot >= 0; --slot) {
    if (!XMLTagDump(XMLParserUseSlot(parser, slot), slot == top, slot)) break;
  }
  xzop_trace_line(u"\n");
}
