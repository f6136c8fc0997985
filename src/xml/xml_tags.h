// xml_tags.h
// One token as the scanner has read it: a tag with its attributes, its declarations of namespaces
// and the text behind it. Every operation takes a null tag or an index that is none, and then
// answers 0, false or null. Out values are optional.
#pragma once

#include "xml/xml_buffer.h"

enum XMLTagKind : u32 {
  XML_TAG_INIT = 0,
  XML_TAG_OPEN = 1,
  XML_TAG_SINGLE = 2,
  XML_TAG_COMMENT = 4,
  XML_TAG_CLOSE = 8,
  XML_TAG_PI = 2048,
  XML_TAG_DECLARATION = 4096,
  XML_TAG_PCDATA = 8192,
  XML_TAG_NO_TOKEN = 16384,
};

enum XMLVarKind : u32 {
  XML_VAR_SIMPLE = 0,  // an element with text, or with nothing
  XML_VAR_BEGIN = 1,   // a structure: an element of elements
  XML_VAR_END = 2,     // its close tag
  XML_VAR_UNKNOWN = 3,
};

enum XMLTagId : u32 {
  XML_ID_ROOT = 1,
  XML_ID_CALL = 2,
  XML_ID_RETURN = 4,
  XML_ID_HEADER = 64,
  XML_ID_FUNCTION = 128,
  XML_ID_PARAMETER = 256,
  XML_ID_VALUE = 512,
  XML_ID_MESSAGE = 1024,
  XML_ID_SOAP_ENVELOPE = 4096,
  XML_ID_SOAP_HEADER = 8192,
  XML_ID_SOAP_BODY = 16384,
  XML_ID_MIXED = 32767,
  XML_ID_UNKNOWN = 32768,
};

// Flags of XMLTag::data_kind.
constexpr u32 XML_PCDATA_INIT = 0;
constexpr u32 XML_SPACES = 1;         // text has been looked for
constexpr u32 XML_NORMAL_PCDATA = 2;  // and it was not all white space

// Bytes of a tag's name buffer.
struct XMLSpan {
  u64 offset;
  u64 length;
};

// Also a declaration: xmlns:p='u' has the name p and the value u.
struct XMLAttribute {
  u32 id;  // of the prefix's namespace, or of the one that is declared
  XMLSpan prefix;
  XMLSpan name;
  XMLSpan value;
};

struct XMLAttributes {
  static constexpr i32 kMost = 32767;

  XMLAttribute* entries;
  i32 capacity;
  i32 count;
};

struct XMLTag {
  u32 mode;
  XMLTagKind kind;
  XMLVarKind var_kind = XML_VAR_UNKNOWN;
  XMLTagId id = XML_ID_UNKNOWN;
  u32 element_id;
  u32 namespace_id;
  u32 stack_index;

  XMLBuffer* name;  // all between the brackets; of a close tag only the name
  XMLSpan prefix;
  XMLSpan local_name;
  bool prefixed;

  // In the input (XMLReadGetPosition): of the '<', and behind the '>'.
  u64 start_position;
  u64 end_position;

  XMLAttributes attributes;
  XMLAttributes declarations;
  i32 default_declaration;  // both count from 1; 0: there is none
  i32 sendbits_position;
  bool sendbits_flag;
  bool returns_present;
  XMLAttribute returns;

  XMLBuffer* data;  // UTF-8, with references decoded
  u32 data_kind;
};

XMLTag* XMLTagCreate(u64 name_size, u64 name_step, u64 data_size, u64 data_step, u32 mode);
// Keeps id, stack index and all storage.
bool XMLTagReset(XMLTag* tag);
void XMLTagFree(XMLTag** tag);

// ---- Names -------------------------------------------------------------------------------------
inline std::string_view XMLTagText(const XMLTag& tag, XMLSpan span) {
  return {reinterpret_cast<const char*>(tag.name->base) + span.offset, span.length};
}

// Callers rely on: every byte from 'A' on is one, also '[' and '~'.
constexpr bool XMLIsNameStart(u8 byte) { return byte >= 'A' || byte == ':'; }
constexpr bool XMLIsNameByte(u8 byte) {
  return XMLIsNameStart(byte) || (byte >= '0' && byte <= '9') || byte == '.' || byte == '-';
}

// Finds prefix and local name in the name buffer's text from that offset on. False for two colons.
bool XMLTagSplitName(XMLTag* tag, u64 offset);

const u8* XMLTagGetPrefix(const XMLTag* tag, u64* length);
const u8* XMLTagGetLocalName(const XMLTag* tag, u64* length);
const u8* XMLTagGetQName(const XMLTag* tag, u64* length);
bool XMLTagNameIs(const XMLTag* tag, const u8* local_name, u64 length);
// 0 for two tags of the same prefix and local name, else -1.
i32 XMLTagMatch(const XMLTag* open, const XMLTag* close);

// ---- Attributes --------------------------------------------------------------------------------
// The new count; 0 when memory is short or the tag has XMLAttributes::kMost.
i32 XMLTagAddAttribute(XMLTag* tag, const XMLAttribute* entry);
inline i32 XMLTagGetAttributeCount(const XMLTag* t) { return t ? t->attributes.count : 0; }
const XMLAttribute* XMLTagGetAttribute(const XMLTag* tag, i32 index);
bool XMLTagSetAttributeNsID(XMLTag* tag, i32 index, u32 id);
u32 XMLTagGetAttributeNsID(const XMLTag* tag, i32 index);
const u8* XMLTagGetAttributePrefix(const XMLTag* tag, i32 index, u64* length);
const u8* XMLTagGetAttributeName(const XMLTag* tag, i32 index, u64* length);
const u8* XMLTagGetAttributeValue(const XMLTag* tag, i32 index, u64* length);

// ---- Declarations of namespaces ----------------------------------------------------------------
bool XMLTagAddNsDecl(XMLTag* tag, const XMLAttribute* entry, bool is_default);
// Gives them the ids from first on, and answers the next.
u32 XMLTagNumberNsDecls(XMLTag* tag, u32 first);
inline i32 XMLTagGetNsDeclCount(const XMLTag* t) { return t ? t->declarations.count : 0; }
const XMLAttribute* XMLTagGetNsDecl(const XMLTag* tag, i32 index);
u32 XMLTagGetNsDeclID(const XMLTag* tag, i32 index);
const u8* XMLTagGetNsDeclPrefix(const XMLTag* tag, i32 index, u64* length);
const u8* XMLTagGetNsDeclURI(const XMLTag* tag, i32 index, u64* length);
// The empty prefix finds the default declaration.
const u8* XMLTagFindNsURI(const XMLTag* tag, const u8* prefix, u64 length, u64* uri_length);
u32 XMLTagFindNsDeclID(const XMLTag* tag, const u8* prefix, u64 length);

// ---- Codes -------------------------------------------------------------------------------------
bool XMLTagSetNsID(XMLTag* tag, u32 id);
bool XMLTagSetElementID(XMLTag* tag, u32 id);
bool XMLTagSetStackIndex(XMLTag* tag, u32 index);
inline u32 XMLTagGetNsID(const XMLTag* t) { return t && t->prefixed ? t->namespace_id : 0; }
inline u32 XMLTagGetElementID(const XMLTag* t) { return t ? t->element_id : 0; }
inline u32 XMLTagGetStackIndex(const XMLTag* t) { return t ? t->stack_index : 0; }
inline XMLVarKind XMLTagGetVarKind(const XMLTag* t) { return t ? t->var_kind : XML_VAR_UNKNOWN; }

bool XMLTagGetInfo(const XMLTag* tag, u32* element_id, u32* namespace_id, i32* declarations,
                   i32* attributes, XMLVarKind* var_kind, const u8** prefix, u64* prefix_length,
                   const u8** local_name, u64* name_length, const u8** data, u64* data_length);
