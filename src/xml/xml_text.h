// xml_text.h
// 16-bit text as the UTF-8 of a document and back, for whoever builds or takes one apart. The
// operations reach each other through a descriptor. Positions that are given by address are moved
// to where the work has stopped; a staging buffer is read only where it is named.
#pragma once

#include "xml/xml_names.h"
#include "xml/xml_writer.h"

struct XMLCcv;

enum XMLCcvResult : i32 {
  XML_CCV_FAILED = 0,
  XML_CCV_DONE = 1,
  XML_CCV_FULL = 2,  // call again with new room: nothing is lost
};

enum XMLTagPart : u32 {
  XML_PART_OPEN = 0,        // <name>
  XML_PART_SINGLE = 1,      // <name/>
  XML_PART_START = 2,       // <name
  XML_PART_OPEN_END = 3,    // >
  XML_PART_SINGLE_END = 4,  // />
};

// ---- Conversions -------------------------------------------------------------------------------
// The Ascii forms copy what is ASCII at the start themselves.
XMLCcvResult XMLCcvUtf8ToU16(const XMLCcv* ccv, XMLBuffer*, VEM_UC** target, VEM_UC* target_end,
                             const u8** source, const u8* source_end);
// Callers rely on: every failure counts as XML_CCV_FULL.
XMLCcvResult XMLCcvUtf8ToU16Ascii(const XMLCcv* ccv, XMLBuffer*, VEM_UC** target,
                                  VEM_UC* target_end, const u8** source, const u8* source_end);
// Answers a ConverterResult.
i32 XMLCcvU16ToUtf8Ascii(void*, u8** target, u8* target_end, const VEM_UC** source,
                         const VEM_UC* source_end);

// With references such as "&#60;" for the five special characters, each whole and never at the very
// end of the area. The staging buffer keeps what is converted but not yet copied.
XMLCcvResult XMLCcvEscapeToArea(const XMLCcv* ccv, XMLBuffer* staging, u8** area, u8* area_end,
                                const VEM_UC** source, const VEM_UC* source_end);

// Names of up to 660 units in their escaped form. The end of the bytes, and the name's length; null
// and 0 after a failure.
u8* XMLCcvNameToUtf8(const XMLCcv* ccv, XMLBuffer*, u8* area, u8* area_end, const VEM_UC* name,
                     u64 length);
u64 XMLCcvNameFromUtf8(const XMLCcv* ccv, XMLBuffer*, VEM_UC* name, u64 capacity, const u8* bytes,
                       const u8* bytes_end);

// ---- Through a writer, which is flushed whenever it is full ------------------------------------
// The first two escape the text. The first fails in an area of fewer than six bytes.
bool XMLCcvWriteUtf8(const XMLCcv* ccv, XMLBuffer* staging, XMLWrite* writer, const VEM_UC* text,
                     u64 length);
bool XMLCcvWriteEscaped(const XMLCcv* ccv, XMLBuffer* staging, XMLWrite* writer, const VEM_UC* text,
                        u64 length);
bool XMLCcvWriteText(const XMLCcv* ccv, XMLBuffer*, XMLWrite* writer, const VEM_UC* text,
                     u64 length);
bool XMLCcvWriteTag(const XMLCcv*, XMLBuffer*, XMLWrite* writer, const u8* name, const u8* name_end,
                    XMLTagPart part);
bool XMLCcvWriteCloseTag(const XMLCcv*, XMLBuffer*, XMLWrite* writer, const u8* name,
                         const u8* name_end);

// ---- Descriptors -------------------------------------------------------------------------------
struct XMLCcv {
  u64 kind = 5;  // nobody reads it
  XMLNameFunction unescape_name = XMLCcvUnescapeName;
  XMLNameFunction escape_name = XMLCcvEscapeName;
  decltype(&XMLCcvU16ToUtf8Ascii) to_utf8;
  i32 (*from_utf8)(void*, VEM_UC** target, VEM_UC* target_end, const u8** source, const u8* end);
  decltype(&XMLCcvEscapeToArea) escape_to_area = XMLCcvEscapeToArea;
  decltype(&XMLCcvUtf8ToU16) read_text = XMLCcvUtf8ToU16;
  decltype(&XMLCcvWriteUtf8) write_escaped = XMLCcvWriteUtf8;
  decltype(&XMLCcvWriteText) write_text = XMLCcvWriteText;
  decltype(&XMLCcvWriteTag) write_tag = XMLCcvWriteTag;
  decltype(&XMLCcvWriteCloseTag) write_close_tag = XMLCcvWriteCloseTag;
  decltype(&XMLCcvNameToUtf8) name_to_utf8 = XMLCcvNameToUtf8;
  decltype(&XMLCcvNameFromUtf8) name_from_utf8 = XMLCcvNameFromUtf8;
};

extern XMLCcv xml_general_ccv;
extern XMLCcv xml_ascii_ccv;  // with the Ascii forms, and XMLCcvWriteEscaped

enum XMLNameMode : u32 { XML_NAMES_EXACT = 1, XML_NAMES_LOWER = 2, XML_NAMES_CAMEL = 3 };

// For every user of the descriptor, and while no other thread is one.
void XMLCcvSetNameMode(XMLCcv* ccv, XMLNameMode mode);
