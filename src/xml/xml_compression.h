// xml_compression.h
// Pieces of a document as compressed streams, each complete in itself.
#pragma once

#include "xml/xml_buffer.h"

enum XMLCodecResult : i32 {
  XML_CODEC_DONE = 0,  // also without input
  XML_CODEC_OUTPUT_FULL = 1,
  XML_CODEC_FAILED = 2,
};

// Both consume the input's unread bytes and append to the output, which grows unless it is fixed.
XMLCodecResult xzop_compress(XMLBuffer* output, XMLBuffer* input, bool fixed);
// Fails when the output has had to grow 250 times, which is by some 4 MB for a reader's buffer.
XMLCodecResult xzop_decompress(XMLBuffer* output, XMLBuffer* input, bool fixed);
