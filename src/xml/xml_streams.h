// xml_streams.h
// A document on the wire. Its bytes travel unchanged, and without the name of their parameter:
//
//   kIdXmlDocument (empty), any mix of kIdXmlBytes and kIdXmlCompressed, kIdXmlDocument (empty)
#pragma once

#include "call/call_context.h"
#include "call/receive_descriptor.h"
#include "xml/xml_reader.h"

// Follow every received document, and count towards its block.
constexpr u64 kXmlZerosBehind = 8;
// A parameter's length has 32 bits.
constexpr u64 kXmlLongestDocument = UINT32_MAX - kXmlZerosBehind;

// Sends a ZOPTYPE_XMLDATA, in plain pieces; nothing at all for one without bytes. 0, or 1 after a
// failure.
u32 xzop_send_xml(ZopCallCtx* context, const ZOP_PARAMETER* parameter, u32 /*unused*/,
                  u32 /*unused*/);

struct xzop_read_ctx {
  ZOP_HANDLE handle;
  u16 end_marker;
  u32 argument;             // the receive loop's; nobody reads it
  bool new_stream;          // the trailer of the opening marker is still to be read
  ZopRecvDesc* descriptor;  // whose allowance covers what pieces swell to (line_allowance.h)
  // Once the buffer holds so many bytes, all further pieces are skipped.
  u64 enough = UINT64_MAX;
  bool is_cut = false;
  bool lacks_memory = false;  // which is why a read has failed
};

// The read function for a reader with a buffer and such a context. Its one window is the whole
// document. The trailer of the closing marker is left to the receive loop.
i64 xmlread_onebuf(XMLReader* reader, const u8*** cursor, const u8** end);
