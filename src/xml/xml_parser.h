// xml_parser.h
// Hands out the elements of a document one by one. It looks one tag ahead, so that it can tell a
// simple element, which comes whole with its text, from a structure, whose start, content and close
// tag each come alone. Text between elements is refused.
//
//   <r><a>1</a><b/></r>   gives   r (begins), a (simple, "1"), b (simple), r (ends), null
//
// xml_walks.h has all that goes beyond the next element.
#pragma once

#include "xml/xml_scanner.h"

// Where the elements get their ids from.
enum XMLParserState : u32 {
  XML_STATE_VOCABULARY = 6,     // from their names
  XML_STATE_PARAMETERS = 13,    // the next is a parameter
  XML_STATE_IN_STRUCTURE = 15,  // values, until that parameter ends
  XML_STATE_BEHIND_PARAMETERS = 19,
  XML_STATE_NO_PARSER = 20,
};

struct XMLParser {
  u32 mode;
  XMLReader* reader;
  XMLScanner* scanner;
  bool quiet;  // a fault of the document is not reported in the trace

  // The open element of level k lies in slot k. A tag is made when its slot is first used.
  XMLTag** stack;
  i32 depth;
  i32 position;  // the slot that is read into next

  XMLParserState state;
  XMLStatus status;
  const VEM_UC* message;
  bool started;
  bool pending;       // the element at the position has been read ahead
  bool just_closed;   // the last element was a close tag; its start tag lies at the position
  u32 default_scope;  // open elements that declare a default namespace
};

// Null without a depth or a read function, and when memory is short.
XMLParser* XMLParserCreate(i32 depth, bool buffer_wanted, XMLReadFunction read, void* context,
                           u32 mode);
void XMLParserFree(XMLParser** parser);

// Before each further document.
bool XMLParserReset(XMLParser* parser, void* context);

bool XMLParserSetState(XMLParser* parser, XMLParserState state);
inline bool XMLParserSetParamState(XMLParser* p) {
  return XMLParserSetState(p, XML_STATE_PARAMETERS);
}
inline XMLParserState XMLParserGetState(const XMLParser* p) {
  return p ? p->state : XML_STATE_NO_PARSER;
}

// The start of a structure is good until it has ended, all else until the next call. Null at the
// end (XML_DOCUMENT_PARSED), and after a failure, from which there is no way on.
// Callers rely on: text before the root and further roots are accepted.
XMLTag* XMLParserGetNextElement(XMLParser* parser);
XMLStatus XMLParserCheck(const XMLParser* parser, const VEM_UC** message);

// The tag of a slot, made if need be. Null beyond the stack, and when memory is short.
XMLTag* XMLParserUseSlot(XMLParser* parser, i32 slot);

// Writes state, status and stack to the trace.
void XMLParserDump(XMLParser* parser);
