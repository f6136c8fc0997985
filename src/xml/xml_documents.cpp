#include "xml/xml_documents.h"

#include <cstring>

#include "call/api_entry.h"
#include "call/call_hooks.h"
#include "call/received_parameter_lookup.h"
#include "core/connection_errors.h"
#include "core/container_ids.h"
#include "core/container_reader.h"
#include "core/thread_block.h"
#include "xml/xml_streams.h"

namespace {

constexpr i32 kParserDepth = 30;
constexpr u64 kUsualWorkSize = 256;
// Pieces may swell a thousandfold. A receive that takes no document keeps only this much of one.
constexpr u64 kEnoughForTheRoot = 1 << 20;
constexpr u32 kLongestName = std::extent_v<decltype(ZopRecvDesc::name)>;

// What stops the parser in documents that may well be valid: text between elements, CDATA, other
// encodings and entities, references in attributes.
constexpr XMLStatus kBeyondTheParser[] = {
    XML_INVALID_DOCUMENT,     XML_SYNTAX_ERROR,  XML_BAD_REFERENCE,  XML_ILLEGAL_CHARACTER,
    XML_UNEXPECTED_CHARACTER, XML_UNALLOWED_TAG, XML_WRONG_ATTRIBUTE};

ZOP_RC refuse(const VEM_UC* reason, ZOP_RC code = ZOP_FAILURE) {
  zop_set_message(u"XML document refused: %s", reason);
  return code;
}

// The parser looks beyond the root's start tag, but what stands there is the program's affair.
const XMLTag* read_root(XMLParser& parser, const xzop_read_ctx& stream) {
  if (const XMLTag* const root = XMLParserGetNextElement(&parser)) {
    return root->id == XML_ID_PARAMETER ? root : nullptr;
  }
  const XMLTag* const first = parser.stack[0];
  const bool is_whole = first && (first->kind == XML_TAG_OPEN || first->kind == XML_TAG_SINGLE);
  const bool is_excused = std::ranges::count(kBeyondTheParser, parser.status) != 0 ||
                          (stream.is_cut && parser.status == XML_UNCLOSED_ROOT);
  return is_whole && is_excused ? first : nullptr;
}

ZOP_RC refuse_without_root(const XMLParser& parser, const xzop_read_ctx& stream,
                           const ZopCntl* connection) {
  // A connection that has failed has said why.
  if (!connection || zop_has_ended(*connection) || connection->error_state != ZOPIO_OK) {
    return ZOP_FAILURE;
  }
  if (stream.lacks_memory || parser.status == XML_NO_MEMORY) {
    return refuse(xzop_error_text(XML_NO_MEMORY), ZOP_MEMORY_INSUFFICIENT);
  }
  const VEM_UC* const reason =
      parser.status == XML_DOCUMENT_PARSED ? xzop_error_text(XML_INVALID_DOCUMENT) : parser.message;
  if (parser.quiet) xzop_report("xzop_import", u"%s\n", reason);
  return refuse(reason);
}

// ---- Finding the parameter ----------------------------------------------------------------------

bool has_document(const ZOP_PARAMETER* entry) {
  for (; entry != nullptr && entry->name != nullptr && entry->addr != nullptr; ++entry) {
    if (entry->type == ZOPTYPE_XMLDATA) return true;
  }
  return false;
}

// Only this lookup gives entries; those of remote objects have none.
bool may_take_documents(const ZopRecvDesc& descriptor) {
  if (descriptor.find != zop_find_param) return false;
  const auto& places = *static_cast<const ZopFindCtx*>(descriptor.context);
  return places.dynamic || has_document(places.first) || has_document(places.second);
}

bool look_up(ZopRecvDesc& descriptor, TextView name, ZopValueInfo* value) {
  descriptor.name_length = store_text(descriptor.name, kLongestName, name, 0);
  descriptor.current = {};
  descriptor.param_id = 0;
  descriptor.table_entry = nullptr;
  descriptor.parameter_entry = nullptr;  // and stays so for a table
  *value = {};
  return descriptor.find && descriptor.find(&descriptor, value, descriptor.param_kind) == 0 &&
         descriptor.parameter_entry != nullptr && descriptor.parameter_entry->addr != nullptr;
}

// ---- Storing the document -----------------------------------------------------------------------

// The program's variable, and the size of the block that it points to.
class Place {
 public:
  explicit Place(const ZOP_PARAMETER& entry) : entry_(const_cast<ZOP_PARAMETER&>(entry)) {}

  u32 size() const { return entry_.leng; }
  char* block() const {
    char* pointer;
    std::memcpy(&pointer, entry_.addr, sizeof pointer);
    return pointer;
  }
  void set(void* block, u64 size) {
    std::memcpy(entry_.addr, &block, sizeof block);
    entry_.leng = static_cast<u32>(size);
  }

 private:
  ZOP_PARAMETER& entry_;
};

void put_document(char* target, std::string_view document) {
  std::fill_n(std::ranges::copy(document, target).out, kXmlZerosBehind, 0);
}

// All the rest of the block is cleared, since a program may send it on with that length.
ZOP_RC hand_over(XMLBuffer* buffer, Place place) {
  const u64 length = XMLBufferGetUsed(buffer);
  const u64 size = std::max(length + kXmlZerosBehind, kXmlReaderBufferSize);
  XMLBufferResize(buffer, size);  // never more than it has, so a failure does no harm
  u8* const block = XMLBufferTake(buffer, nullptr);
  std::fill(block + length, block + size, 0);
  place.set(block, size);
  return ZOP_OK;
}

ZOP_RC copy(std::string_view document, Place place) {
  const bool is_usable = place.block() != nullptr && place.size() >= kXmlZerosBehind;
  if (is_usable) put_document(place.block(), document.substr(0, place.size() - kXmlZerosBehind));
  if (is_usable && document.size() + kXmlZerosBehind <= place.size()) return ZOP_OK;
  return refuse(u"the parameter's block is too small");
}

ZOP_RC append(std::string_view document, Place place, ZopRecvDesc& descriptor) {
  // Searching from the start each time would let many small documents cost their square. A program
  // that is asked for each name may bring another text, though.
  const u32 known = descriptor.dynamic ? 0 : std::min(descriptor.appended_xml, place.size());
  const u64 length = known + strnlen(place.block() + known, place.size() - known);
  if (!descriptor.dynamic) descriptor.appended_xml = static_cast<u32>(length);

  if (length + document.size() > kXmlLongestDocument) return refuse(u"it is too long");
  const u64 size = length + document.size() + kXmlZerosBehind;
  if (size > place.size()) {
    void* const block = xzop_alloc(place.block(), size, "xex06", kXmlHeap);
    if (block == nullptr) return refuse(xzop_error_text(XML_NO_MEMORY), ZOP_MEMORY_INSUFFICIENT);
    place.set(block, size);
  }
  put_document(place.block() + length, document);
  return ZOP_OK;
}

ZOP_RC store(XMLBuffer* document, ZopRecvDesc& descriptor, bool by_name) {
  if (descriptor.parameter_entry->type != ZOPTYPE_XMLDATA) {
    return refuse(u"its parameter has another type");
  }
  const Place place(*descriptor.parameter_entry);
  if (place.size() == 0 || (!by_name && place.block() == nullptr)) {
    return hand_over(document, place);
  }
  return by_name ? copy(XMLBufferText(document), place)
                 : append(XMLBufferText(document), place, descriptor);
}

// All up to the container that ends it, whatever they are.
GetCode skip_document(const ReceivedContainer& container) {
  GetCode code = Skip(*container.connection, container.id, container.length);
  for (ContainerHead head; code == ZOPGET_OK; code = Skip(container.handle, &head)) {
    code = GetHead(container.handle, &head);
    if (code != ZOPGET_OK || head.id() == container.id) break;
  }
  return code;
}

}  // namespace

void zop_install_xml() {
  zop_call_hooks.send_xml = [](ZopCallCtx* context, const ZOP_PARAMETER* parameter) {
    return xzop_send_xml(context, parameter, 0, 0);
  };
  zop_receive_handlers.xml = [](ReceivedContainer& container) {
    if (container.descriptor && container.descriptor->drops_values()) {
      return skip_document(container);
    }
    const ZOP_RC rc =
        xzop_import(container.handle, container.descriptor, container.id, container.length);
    return rc == ZOP_OK                    ? ZOPGET_OK
           : rc == ZOP_MEMORY_INSUFFICIENT ? ZOPGET_NO_MEMORY
           : rc == ZOP_CLOSED              ? ZOPGET_READ_ERROR
                                           : ZOPGET_BAD_PARAMETER;
  };
}

ZOP_RC xzop_import(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 id, u32 argument) {
  if (id != kIdXmlDocument || descriptor == nullptr) return ZOP_FAILURE;
  const xml::Owner<xzop_import_ctx, xzop_import_free> context(xzop_import_create(0, kXmlHeap));
  if (!context) return refuse(xzop_error_text(XML_NO_MEMORY), ZOP_MEMORY_INSUFFICIENT);
  context->descriptor = descriptor;

  XMLParser& parser = *context->parser;
  xzop_read_ctx stream = {handle, kIdXmlDocument, argument, true, descriptor};
  if (!may_take_documents(*descriptor)) stream.enough = kEnoughForTheRoot;
  XMLParserReset(&parser, &stream);
  XMLParserSetParamState(&parser);
  parser.quiet = !xzop_is_traced(2);  // or good documents would fill a trace that nobody asked for
  const XMLTag* const root = read_root(parser, stream);
  const ConnectionRef connection = {handle, descriptor->serial};
  if (root == nullptr) return refuse_without_root(parser, stream, connection.get());

  // The program's callback may end it.
  const auto is_gone = [=] { return zop_check_still_open(connection) != ZOPIO_OK; };
  ZopValueInfo value;
  const bool by_name = xzop_find_parameter(context.get(), root, descriptor, &value);
  if (is_gone()) return ZOP_CLOSED;
  if (!by_name && !look_up(*descriptor, u"", &value)) return ZOP_OK;
  if (is_gone()) return ZOP_CLOSED;
  return store(parser.reader->buffer, *descriptor, by_name);
}

xzop_import_ctx* xzop_import_create(u64 work_size, u32 mode) {
  xzop_import_ctx* context = xml::create<xzop_import_ctx>("xex01", mode);
  if (context == nullptr) return nullptr;
  if (work_size == 0) work_size = kUsualWorkSize;
  context->work = XMLBufferCreate(work_size, work_size, mode);
  context->writer = XMLWriteCreate(nullptr, kXmlUsualArea, xmlwrite_to_cpic, mode);
  context->parser = XMLParserCreate(kParserDepth, true, xmlread_onebuf, nullptr, mode);
  if (!context->work || !context->writer || !context->parser) xzop_import_free(&context);
  return context;
}

void xzop_import_free(xzop_import_ctx** context) {
  if (context == nullptr || *context == nullptr) return;
  XMLBufferFree(&(*context)->work);
  XMLWriteFree(&(*context)->writer);
  XMLParserFree(&(*context)->parser);
  xml::destroy(context, "xexd1");
}

u32 xzop_get_value_text(const xzop_import_ctx* context, VEM_UC* name, u32 capacity,
                        const XMLTag* element) {
  VEM_UC units[kLongestName];
  VEM_UC* end = units;
  const u8* bytes = element->name->read;
  const XMLCcvResult result = context->ccv->read_text(context->ccv, nullptr, &end, std::end(units),
                                                      &bytes, element->name->write);
  if (result != XML_CCV_DONE || end - units > capacity) return 0;
  return store_text(name, capacity, {units, end}, 0);
}

bool xzop_find_parameter(const xzop_import_ctx* context, const XMLTag* element,
                         ZopRecvDesc* descriptor, ZopValueInfo* value) {
  VEM_UC name[kLongestName];
  const u32 length = xzop_get_value_text(context, name, kLongestName, element);
  return length != 0 && look_up(*descriptor, {name, length}, value);
}
