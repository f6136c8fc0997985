// A document of 10 MB as the parameter of a call in memory, sent and received, beside Expat, which
// only parses it. The library reads no further than the root element, unless that is all text.

#include <expat.h>

#include "call/call_start.h"
#include "compare.h"
#include "core/settings.h"
#include "core/test_drivers.h"
#include "core/text_conversion.h"
#include "xml/xml_documents.h"
#include "zop/zop.h"

namespace {

constexpr std::size_t kSize = 10'000'000;

void require(bool condition) {
  if (!condition) std::abort();
}

// Holds one message at a time.
struct Wire {
  void write(const u8* source, u32 length) { end = std::copy_n(source, length, end); }
  u32 read(u8* target, u32 room) {
    const auto length = static_cast<u32>(std::min<std::ptrdiff_t>(room, end - start));
    std::memcpy(target, std::exchange(start, start + length), length);
    if (start == end) start = end = bytes.data();
    return length;
  }

  Bytes bytes = Bytes(2 * kSize);
  u8 *start = bytes.data(), *end = start;
} wire;

struct Connection {
  ZOP_HANDLE client, server;
};

Connection connect() {
  zop_settings.initialized = true;
  ox_cnvrscp_init();
  zop_install_calls();
  zop_install_xml();
  const ZopDriver driver = {
      .open = [](ZopCntl*, ZopOpenInfo*, ZopDriverBlock*, ZopOpenOptions*) { return 0; },
      .accept = [](ZopDriverBlock*, void*, u32) { return 0; },
      .write = [](ZopDriverBlock*, const u8* bytes, u32 length,
                  u32) { return wire.write(bytes, length), 0; },
      .read = [](ZopDriverBlock*, u8* buffer, u32 room,
                 u32* received) { return *received = wire.read(buffer, room), 0; },
      .flush_write = [](ZopDriverBlock*) { return 0; },
      .flush_read = [](ZopDriverBlock*) { return 0; },
      .info = [](ZopDriverBlock*, char*) {},
      .buffer_size = 16000,
  };
  zopio_register_driver(kTypeGateway, driver);
  return {open_test_connection(kTypeGateway), ox_zopaccept(kTypeGateway, nullptr, 0)};
}

void call(Connection connection, const std::string& document) {
  const char* sent = document.data();
  char* received = nullptr;
  const auto length = static_cast<u32>(document.size());
  const ZOP_PARAMETER out[] = {{u"ORDERS", 6, ZOPTYPE_XMLDATA, length, &sent}, ZOP_PARAM_END};
  ZOP_PARAMETER in[] = {{u"ORDERS", 6, ZOPTYPE_XMLDATA, 0, &received}, ZOP_PARAM_END};
  VEM_UC name[ZOP_NAME_UNITS];
  require(ZopCallU(connection.client, u"IMPORT", out, nullptr) == ZOP_OK &&
          ZopGetNameU(connection.server, name) == ZOP_OK &&
          ZopGetDataU(connection.server, in, nullptr) == ZOP_OK &&
          ZopSendDataU(connection.server, nullptr, nullptr) == ZOP_OK &&
          ZopReceiveU(connection.client, nullptr, nullptr, nullptr) == ZOP_OK);
  require(in[0].leng > length && document.ends_with(received + length - 20));
  ZopFreeStringU(received);
}

void parse(const std::string& document) {
  const XML_Parser parser = XML_ParserCreate(nullptr);
  require(XML_Parse(parser, document.data(), static_cast<int>(document.size()), true) ==
          XML_STATUS_OK);
  XML_ParserFree(parser);
}

std::string orders(std::string_view each) {
  std::string document = "<?xml version=\"1.0\"?>\n<ORDERS>";
  while (document.size() < kSize) document += each;
  return document + "</ORDERS>";
}

}  // namespace

int main() {
  const Connection connection = connect();
  for (const auto& [what, each] :
       {std::pair{"XML, 10 MB of elements sent and received",
                  "<ORDER id=\"4711\"><ITEM>BOLT-M8X40</ITEM><QUANTITY>1200</QUANTITY></ORDER>\n"},
        {"XML, 10 MB of one text sent and received",
         "1200 bolts M8 x 40, zinc plated, for plant 0104, to be delivered by the end of "
         "May.\n"}}) {
    const std::string document = orders(each);
    bench::compare(
        what, [&] { call(connection, document); }, "Expat, parsing alone",
        [&] { parse(document); });
  }
}
