// xml_walks.h
// No program's call leads here yet, except to XMLParserFindNsID.
// For whoever goes through a whole document with a parser: the elements around the current one,
// namespaces, skipping, and coming back to a place. Receiving a parameter needs none of it.
#pragma once

#include "xml/xml_parser.h"

// ---- The stack ---------------------------------------------------------------------------------
// The current element: the one handed out last, or the start tag of one that has just ended.
XMLTag* XMLParserGetLastElement(const XMLParser* parser);
// Its slot, and the slot below a given one.
XMLTag** XMLParserGetStackPointer(const XMLParser* parser);
XMLTag** XMLParserGetStackPredecessor(const XMLParser* parser, XMLTag** slot);

// The element in the slot below: for a close tag, that is its start tag.
XMLTag* XMLParserGetParent(const XMLParser* parser, const XMLTag* tag);
// The element id of the structure that encloses the tag's element, or 0.
u32 XMLParserGetParentID(const XMLParser* parser, const XMLTag* tag);

// ---- Going on ----------------------------------------------------------------------------------
// After the start of a structure, reads up to its end. XML_OK, or the parser's status.
XMLStatus XMLParserSkipElement(XMLParser* parser);

// The current element, or the first, as it stands in the input; a structure is skipped for that.
// Nulls after a close tag. XML_UNKNOWN_ERROR when it does not lie in the reader's window.
XMLStatus XMLParserGetElementText(XMLParser* parser, const u8** start, const u8** end);

// Enters envelopes and bodies and skips headers, up to the first element of no known name.
XMLTag* XMLParserSkipEnvelope(XMLParser* parser);

// Reads the rest; true when it ends properly.
bool XMLParserEndCheck(XMLParser* parser);

// ---- Namespaces --------------------------------------------------------------------------------
// The name that the prefix has at the current element, or null.
const u8* XMLParserFindNsDef(const XMLParser* parser, const u8* prefix, u64 length,
                             u64* uri_length);

// The id that the prefix has at that tag; 0 for no namespace, -1 for an unknown prefix.
i32 XMLParserFindNsID(const XMLParser* parser, const XMLTag* tag, const u8* prefix, u64 length);

// Numbers the tag's declarations from *next_id on, which must start at 1, and gives the tag and its
// attributes the ids of their prefixes. False when one is unknown.
bool XMLParserSetTagIDs(XMLParser* parser, XMLTag* tag, u32 element_id, u32* next_id);

// ---- Coming back -------------------------------------------------------------------------------
// Names and kinds of the open elements; not their attributes, namespaces and texts.
struct XMLParserSnapshot {
  struct Level {
    XMLVarKind var_kind;
    u64 name_length;
    u32 stack_index;
    XMLTagKind kind;
    XMLTagId id;
    u32 data_kind;
  };

  Level levels[5];
  u32 level_count;
  XMLParserState state;
  bool started;
  bool pending;
  bool just_closed;
  u8 names[128];  // one after the other
};

// Both need the reader's callbacks, and fail when the levels or their names do not fit.
bool XMLParserSaveState(XMLParser* parser, XMLParserSnapshot* snapshot);
bool XMLParserRestoreState(XMLParser* parser, const XMLParserSnapshot* snapshot, void* context);
