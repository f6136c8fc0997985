#include "xml/xml_reader.h"

XMLReader* XMLReadCreate(void* context, bool buffer_wanted, XMLReadFunction read, u32 mode) {
  XMLReader* reader = read != nullptr ? xml::create<XMLReader>("xrd01", mode) : nullptr;
  if (reader == nullptr) return nullptr;
  reader->read = read;
  reader->context = context;
  if (!buffer_wanted) return reader;
  reader->buffer = XMLBufferCreate(kXmlReaderBufferSize, kXmlReaderBufferSize, mode);
  if (reader->buffer == nullptr) xml::destroy(&reader, "xrd02");
  return reader;
}

void XMLReadFree(XMLReader** reader) {
  if (reader == nullptr || *reader == nullptr) return;
  XMLBufferFree(&(*reader)->buffer);
  XMLBufferFree(&(*reader)->staging);
  xml::destroy(reader, "xrd03");
}

i64 XMLRead(XMLReader* reader, const u8*** cursor, const u8** end) {
  if (reader == nullptr || reader->last_result < 0) return 0;
  const i64 result = reader->last_result = reader->read(reader, cursor, end);
  if (result < 0) {
    XMLBufferReset(reader->buffer);
    return result;
  }
  xml::tell(cursor, XMLReadGetCursor(reader, end));
  reader->total += result;
  ++reader->reads;
  return result;
}

bool XMLReadSetData(XMLReader* reader, const u8* start, const u8* end) {
  if (reader == nullptr) return false;
  reader->window_position += reader->data_end - reader->last_start;
  reader->last_start = reader->cursor = start;
  reader->data_end = end;
  return true;
}

bool XMLReadReset(XMLReader* reader) {
  if (!XMLReadSetCtx(reader, nullptr)) return false;
  reader->last_start = reader->cursor = reader->data_end = nullptr;
  reader->window_position = reader->total = 0;
  reader->at_end = false;
  return true;
}

bool XMLReadSetCtx(XMLReader* reader, void* context) {
  if (reader == nullptr) return false;
  reader->context = context;
  reader->last_result = 0;
  XMLBufferReset(reader->buffer);
  return true;
}

bool XMLReadSetReadFunction(XMLReader* reader, XMLReadFunction read) {
  if (reader == nullptr || read == nullptr) return false;
  reader->read = read;
  return XMLReadSetCtx(reader, reader->context);
}

bool XMLReadSetSaveRestore(XMLReader* reader, XMLSaveFunction save, XMLRestoreFunction restore) {
  if (reader == nullptr || save == nullptr || restore == nullptr) return false;
  reader->save = save;
  reader->restore = restore;
  return true;
}

bool XMLReadSave(XMLReader* reader, XMLParserSnapshot* snapshot) {
  return reader != nullptr && reader->save != nullptr && reader->save(reader, snapshot);
}

bool XMLReadRestore(XMLReader* reader) {
  return reader != nullptr && reader->restore != nullptr && reader->restore(reader);
}

const u8* XMLReadGetAddress(const XMLReader* reader, u64 position) {
  if (reader == nullptr || position < reader->window_position) return nullptr;
  const u64 offset = position - reader->window_position;
  const u64 length = reader->data_end - reader->last_start;
  return offset <= length ? reader->last_start + offset : nullptr;
}

const u8** XMLReadGetCursor(XMLReader* reader, const u8** end) {
  xml::tell(end, XMLReadGetEnd(reader));
  return reader != nullptr ? &reader->cursor : nullptr;
}
