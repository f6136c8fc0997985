#include "xml/xml_writer.h"

#include "core/container_writer.h"
#include "trace/trace.h"
#include "xml/xml_compression.h"
#include "xml/xml_reports.h"

namespace {

constexpr u64 kUsualAreaSize = 16000;
constexpr u8 kCompressOption = 0x2;  // of ZopCntl::xml_options
constexpr u64 kExpectedRatio = 5;
constexpr char kSender[] = "xmlwrite_to_cpic";

ZOP_HANDLE handle_of(const XMLWrite& writer) { return *static_cast<ZOP_HANDLE*>(writer.context); }

void empty_area(XMLWrite& writer) {
  if (writer.buffer != nullptr) writer.start = XMLBufferGetBounds(writer.buffer, &writer.end);
  writer.position = writer.start;
}

bool send(const XMLWrite& writer, u16 id, const u8* bytes, u64 length, const VEM_UC* what) {
  const IoCode code = length <= UINT32_MAX
                          ? ox_zopput(handle_of(writer), id, bytes, static_cast<u32>(length))
                          : ZOPIO_ERROR_NOMEM;
  if (code == ZOPIO_OK) return true;
  xzop_report(kSender, u"XML WRITE ERROR: sending %s failed (RC=%d)\n", what, code);
  return false;
}

// Without memory for the whole compressed stream the area goes plain: a part would be of no use.
bool send_compressed(XMLWrite& writer, u64 length) {
  if (writer.compressed == nullptr) {
    const u64 size = length / kExpectedRatio;
    writer.compressed = XMLBufferCreate(size, size, writer.mode);
  }
  XMLBuffer* const output = writer.compressed;
  XMLBuffer area = {
      .base = writer.start, .write = writer.position, .read = writer.start, .end = writer.end};
  XMLBufferReset(output);
  switch (xzop_compress(output, &area, false)) {
    case XML_CODEC_DONE:
      return send(writer, kIdXmlCompressed, output->base, XMLBufferGetUsed(output),
                  u"compressed data");
    case XML_CODEC_OUTPUT_FULL:
      return send(writer, kIdXmlBytes, writer.start, length, u"(1) XML stream");
    default:
      xzop_report(kSender, u"XML WRITE ERROR: compressing failed\n");
      return false;
  }
}

}  // namespace

XMLWrite* XMLWriteCreate(void* context, i32 area_size, XMLWriteFunction write, u32 mode) {
  if (write == nullptr) return nullptr;
  XMLWrite* writer = xml::create<XMLWrite>("xwd01", mode);
  if (writer == nullptr) {
    xzop_report(__func__, u"can't create XMLWrite object\n");
    return nullptr;
  }
  writer->write = write;
  writer->context = context;
  if (area_size < 0) return writer;
  const u64 size = area_size == kXmlUsualArea ? kUsualAreaSize : area_size;
  writer->buffer = XMLBufferCreate(size, size, mode);
  empty_area(*writer);
  if (writer->buffer == nullptr) xml::destroy(&writer, "xwd02");
  return writer;
}

void XMLWriteFree(XMLWrite** writer) {
  if (writer == nullptr || *writer == nullptr) return;
  XMLBufferFree(&(*writer)->buffer);
  XMLBufferFree(&(*writer)->compressed);
  xml::destroy(writer, "xwd03");
}

bool XMLWriteAppend(XMLWrite* writer, const u8* bytes, u64 length) {
  if (!xzop_is_given(__func__, writer)) return false;
  while (length != 0) {
    const u64 count = std::min(length, XMLWriteGetWriteable(writer));
    writer->position = std::copy_n(bytes, count, writer->position);
    bytes += count;
    length -= count;
    if (writer->position != writer->end) break;
    if (!XMLWriteFlush(writer) || writer->position == writer->end) return false;
  }
  return true;
}

bool XMLWriteBuffer(XMLWrite* writer, const u8* bytes, u64 length) {
  if (!xzop_is_given(__func__, writer)) return false;
  if (length == 0) return true;
  if (XMLWriteAppend(writer, bytes, length) &&
      (writer->position == writer->start || XMLWriteFlush(writer))) {
    return true;
  }
  xzop_report(__func__, u"can't write buffer\n");
  return false;
}

bool XMLWriteFlush(XMLWrite* writer) {
  return xzop_is_given(__func__, writer) && writer->write(writer) >= 0;
}

bool XMLWriteReset(XMLWrite* writer) {
  if (!xzop_is_given(__func__, writer)) return false;
  writer->position = writer->start;
  return true;
}

u8** XMLWriteGetWritePointer(XMLWrite* writer, u8** area_end) {
  if (!xzop_is_given(__func__, writer)) return nullptr;
  xml::tell(area_end, writer->end);
  return &writer->position;
}

u64 XMLWriteGetWriteable(const XMLWrite* writer) {
  return xzop_is_given(__func__, writer) ? writer->end - writer->position : 0;
}

u8* XMLWriteGetAddrUsed(const XMLWrite* writer, u64* used) {
  if (!xzop_is_given(__func__, writer)) return nullptr;
  xml::tell(used, writer->position - writer->start);
  return writer->start;
}

bool XMLWriteSetBuffer(XMLWrite* writer, u8* block, u64 used, u64 size) {
  if (writer == nullptr || block == nullptr || size == 0) {
    xzop_report(__func__, u"object not initialized or zero buffer or size\n");
    return false;
  }
  if (used > size) return false;
  XMLBufferFree(&writer->buffer);
  writer->start = block;
  writer->position = block + used;
  writer->end = block + size;
  return true;
}

bool XMLWriteSetCtx(XMLWrite* writer, void* context) {
  if (!xzop_is_given(__func__, writer) || context == nullptr) return false;
  writer->flags = 0;
  writer->start = writer->position = writer->end = nullptr;
  writer->context = context;
  return true;
}

bool XMLWriteSetWriteFlag(XMLWrite* writer, u32 flags) {
  if (!xzop_is_given(__func__, writer)) return false;
  writer->flags = flags;
  return true;
}

bool XMLWriteSetWriteFunction(XMLWrite* writer, XMLWriteFunction write) {
  if (!xzop_is_given(__func__, writer) || write == nullptr) return false;
  writer->write = write;
  return true;
}

bool XMLWriteSetZopHandle(XMLWrite* writer, ZOP_HANDLE* handle) {
  if (!xzop_is_given(__func__, writer) || handle == nullptr) return false;
  const ZopCntl* const connection = zop_get_cntl(*handle);
  writer->context = handle;
  writer->flags =
      connection && (connection->xml_options & kCompressOption) ? kXmlWriteCompressed : 0;
  return true;
}

bool XMLWriteSendZopID(XMLWrite* writer, u16 id) {
  if (writer == nullptr || writer->context == nullptr) {
    xzop_report(__func__, u"object not initialized or yero context\n");
    return false;
  }
  const IoCode code = ox_zopput(handle_of(*writer), id, nullptr, 0);
  if (code != ZOPIO_OK) xzop_report(__func__, u"ox_zopput failed with rc=%d\n", code);
  return code == ZOPIO_OK;
}

i64 xmlwrite_to_cpic(XMLWrite* writer) {
  if (!xzop_is_given(__func__, writer) || !xzop_is_given(__func__, writer->context)) return -1;
  const i64 length = writer->position - writer->start;
  if (length != 0) {
    const bool sent = writer->flags & kXmlWriteCompressed
                          ? send_compressed(*writer, length)
                          : send(*writer, kIdXmlBytes, writer->start, length, u"(2) XML stream");
    if (!sent) return -1;
  }
  if (xzop_is_traced(2)) xzop_trace_line(u"XML WRITE (0x%I64x)\n", length);
  if (trace::is_on(3)) xzop_hex_lines(writer->start, length);
  empty_area(*writer);
  return length;
}
