// A document of 10 MB as the parameter of a call in memory, sent and received, beside Expat, which
// only parses it. The library reads no further than the root element, unless that is all text.

#include <expat.h>

#include "calls_in_memory.h"
#include "compare.h"
#include "xml/xml_documents.h"
#include "zop/zop.h"

namespace {

constexpr std::size_t kSize = 10'000'000;

using bench::Connection, bench::require;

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
  zop_install_xml();
  const Connection connection = bench::connect(unicode_open_info());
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
