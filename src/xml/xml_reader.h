// xml_reader.h
// The scanner's input: one window of bytes after another, from a read function. Every operation
// takes a null reader, and then answers 0, false or null.
#pragma once

#include "xml/xml_buffer.h"

struct XMLParserSnapshot;
struct XMLReader;

// Sets the next window with XMLReadSetData and answers its length; 0 at the end, negative after a
// failure. The out values are those of XMLRead, which fills them.
using XMLReadFunction = i64 (*)(XMLReader* reader, const u8*** cursor, const u8** end);
// They keep the place in the input together with a parser's, and go back to it.
using XMLSaveFunction = bool (*)(XMLReader* reader, XMLParserSnapshot* snapshot);
using XMLRestoreFunction = bool (*)(XMLReader* reader);

struct XMLReader {
  u32 mode;
  XMLReadFunction read;
  XMLSaveFunction save;
  XMLRestoreFunction restore;
  void* context;       // the read function's, as the next two
  XMLBuffer* buffer;   // if one was wanted
  XMLBuffer* staging;  // null until the read function makes it

  const u8* last_start;  // the window
  const u8* cursor;
  const u8* data_end;
  u64 window_position;  // bytes in all earlier windows

  i64 last_result;
  u64 total;
  u64 reads;
  bool at_end;
};

constexpr u64 kXmlReaderBufferSize = 8192;

// Null without a function, and when memory is short.
XMLReader* XMLReadCreate(void* context, bool buffer_wanted, XMLReadFunction read, u32 mode);
void XMLReadFree(XMLReader** reader);

// Answers as the read function, and tells where the cursor is kept and where the window ends. A
// reader that has failed answers 0 until it is reset, or gets a context or function.
i64 XMLRead(XMLReader* reader, const u8*** cursor, const u8** end);
bool XMLReadSetData(XMLReader* reader, const u8* start, const u8* end);

bool XMLReadReset(XMLReader* reader);
bool XMLReadSetCtx(XMLReader* reader, void* context);
bool XMLReadSetReadFunction(XMLReader* reader, XMLReadFunction read);

// No program's call leads here yet.
bool XMLReadSetSaveRestore(XMLReader* reader, XMLSaveFunction save, XMLRestoreFunction restore);
bool XMLReadSave(XMLReader* reader, XMLParserSnapshot* snapshot);
bool XMLReadRestore(XMLReader* reader);

// The cursor's distance from the start of the input. Unlike an address it stays good when a read
// function fills the same memory again.
inline u64 XMLReadGetPosition(const XMLReader* r) {
  return r ? r->window_position + (r->cursor - r->last_start) : 0;
}
// Null unless that position lies in the window.
const u8* XMLReadGetAddress(const XMLReader* reader, u64 position);

const u8** XMLReadGetCursor(XMLReader* reader, const u8** end);
inline i32 XMLReadGetCount(const XMLReader* r) { return r ? static_cast<i32>(r->reads) : 0; }
inline const u8* XMLReadGetEnd(const XMLReader* r) { return r ? r->data_end : nullptr; }
inline const u8* XMLReadGetLastStart(const XMLReader* r) { return r ? r->last_start : nullptr; }
inline XMLBuffer* XMLReadGetBuffer(const XMLReader* r) { return r ? r->buffer : nullptr; }
inline bool XMLReadIsEnd(const XMLReader* r) { return r == nullptr || r->at_end; }
inline void XMLReadSetEnd(XMLReader* r) {
  if (r != nullptr) r->at_end = true;
}
