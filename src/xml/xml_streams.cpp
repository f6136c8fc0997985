#include "xml/xml_streams.h"

#include "call/line_allowance.h"
#include "core/container_reader.h"
#include "xml/xml_compression.h"
#include "xml/xml_reports.h"
#include "xml/xml_writer.h"

namespace {

constexpr u32 kPieceSize = 30000;
// A length is only the partner's word, so memory is taken in such steps, as the bytes arrive.
constexpr u32 kReadSlice = 1 << 16;
constexpr char kReader[] = "xmlread_onebuf";

// Each piece in turn is the writer's area, which is only read: the document is not copied.
bool send_pieces(XMLWrite* writer, u8* bytes, u32 length) {
  while (length != 0) {
    const u32 count = std::min(length, kPieceSize);
    if (!XMLWriteSetBuffer(writer, bytes, count, count) || !XMLWriteFlush(writer)) {
      xzop_report("xzop_send_xml", u"can't write buffer\n");
      return false;
    }
    bytes += count;
    length -= count;
  }
  return true;
}

// Whether it has room for so many more bytes.
bool reserve(XMLBuffer* buffer, xzop_read_ctx& stream, u64 bytes) {
  stream.lacks_memory = !XMLBufferReserve(buffer, bytes);
  return !stream.lacks_memory;
}

bool read_into(XMLBuffer* buffer, xzop_read_ctx& stream, u32 length) {
  if (XMLBufferGetUsed(buffer) + length > kXmlLongestDocument) return false;
  while (length != 0) {
    const u32 count = std::min(length, kReadSlice);
    if (!reserve(buffer, stream, count) ||
        ox_zopread(stream.handle, buffer->write, count) != ZOPIO_OK) {
      return false;
    }
    buffer->write += count;
    length -= count;
  }
  return true;
}

bool read_plain_piece(XMLReader& reader, xzop_read_ctx& stream, u32 length) {
  if (!read_into(reader.buffer, stream, length)) return false;
  if (xzop_is_traced(2)) xzop_trace_line(u"XML READ (0x%x)\n", length);
  return EndCheck(stream.handle, kIdXmlBytes) == ZOPGET_OK;
}

// Callers rely on: the first must not be empty.
bool read_compressed_piece(XMLReader& reader, xzop_read_ctx& stream, u32 length) {
  if (reader.staging == nullptr) {
    const u32 size = std::min(length, kReadSlice);
    reader.staging = XMLBufferCreate(size, size, reader.mode);
  }
  if (reader.staging == nullptr) {
    stream.lacks_memory = length != 0;
    xzop_report(kReader, u"XML READ ERROR: can't create temporary buffer\n");
    return false;
  }
  XMLBufferReset(reader.staging);
  if (!read_into(reader.staging, stream, length)) return false;
  if (xzop_is_traced(2)) xzop_trace_line(u"XML READ COMPRESSD (0x%x)\n", length);
  if (EndCheck(stream.handle, kIdXmlCompressed) != ZOPGET_OK) return false;
  const u64 before = XMLBufferGetUsed(reader.buffer);
  if (const XMLCodecResult failure = xzop_decompress(reader.buffer, reader.staging, false)) {
    xzop_report(kReader, u"XML READ ERROR: decompressing failed (%d)\n", failure);
    return false;
  }
  const ZopCntl* const connection = zop_get_cntl(stream.handle);
  const u64 swollen = XMLBufferGetUsed(reader.buffer) - before;
  stream.lacks_memory = !connection || !allow_bytes(*connection, *stream.descriptor, swollen);
  return !stream.lacks_memory && XMLBufferGetUsed(reader.buffer) <= kXmlLongestDocument;
}

bool read_container(XMLReader& reader, xzop_read_ctx& stream, const ContainerHead& head) {
  const ZOP_HANDLE handle = stream.handle;
  const bool is_piece = head.id() == kIdXmlBytes || head.id() == kIdXmlCompressed;
  if (is_piece && XMLBufferGetUsed(reader.buffer) >= stream.enough) {
    stream.is_cut = true;
    return Skip(handle, &head) == ZOPGET_OK;
  }
  if (head.id() == kIdXmlBytes) return read_plain_piece(reader, stream, head.length());
  if (head.id() == kIdXmlCompressed) {
    return read_compressed_piece(reader, stream, head.length());
  }
  if (head.id() < kIdXmlMark || head.id() > kIdXmlLastPart) return false;
  if (EndCheck(handle, head.id()) == ZOPGET_OK) return true;
  xzop_report(kReader, u"XML READ ERROR: end check\n");
  return false;
}

bool read_stream(XMLReader& reader, xzop_read_ctx& stream) {
  if (std::exchange(stream.new_stream, false)) {
    if (xzop_is_traced(2)) xzop_trace_line(u"NEW XML DATA STREAM (%x)\n", stream.end_marker);
    if (EndCheck(stream.handle, stream.end_marker) != ZOPGET_OK) return false;
  }
  for (ContainerHead head; GetHead(stream.handle, &head) == ZOPGET_OK;) {
    if (xzop_is_traced(2)) xzop_trace_line(u"XML DATA STREAM (%x)\n", head.id());
    if (head.id() == stream.end_marker) return true;
    if (!read_container(reader, stream, head)) break;
  }
  return false;
}

}  // namespace

u32 xzop_send_xml(ZopCallCtx* context, const ZOP_PARAMETER* parameter, u32, u32) {
  u8* document = nullptr;
  if (parameter->leng != 0 && parameter->addr != nullptr) {
    std::memcpy(&document, parameter->addr, sizeof document);
  }
  if (document == nullptr) return 0;
  const xml::Owner<XMLWrite, XMLWriteFree> writer(
      XMLWriteCreate(&context->handle, kXmlNoArea, xmlwrite_to_cpic, kXmlHeap));
  const bool sent = writer && XMLWriteSendZopID(writer.get(), kIdXmlDocument) &&
                    send_pieces(writer.get(), document, parameter->leng) &&
                    XMLWriteSendZopID(writer.get(), kIdXmlDocument);
  return sent ? 0 : 1;
}

i64 xmlread_onebuf(XMLReader* reader, const u8*** /*cursor*/, const u8** /*end*/) {
  if (XMLReadIsEnd(reader)) return 0;
  XMLBuffer* const buffer = reader->buffer;
  auto* const stream = static_cast<xzop_read_ctx*>(reader->context);
  if (buffer == nullptr || stream == nullptr || !read_stream(*reader, *stream) ||
      !reserve(buffer, *stream, kXmlZerosBehind)) {
    return -1;
  }
  XMLReadSetEnd(reader);
  const u64 length = XMLBufferCountUnread(buffer);
  if (trace::is_on(3)) xzop_hex_lines(buffer->read, length);
  std::fill_n(buffer->write, kXmlZerosBehind, 0);
  XMLReadSetData(reader, buffer->read, buffer->write);
  return static_cast<i64>(length);
}
