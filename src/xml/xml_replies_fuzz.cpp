// Any bytes, to a client that waits for documents: it takes them or ends their connection, and
// never the process. The input is that of test_fuzzed_calls.h; the switch of a server's logon
// handler here lets the client bring a text to append to.

#include "call/test_fuzzed_calls.h"
#include "xml/xml_documents.h"

extern "C" int LLVMFuzzerTestOneInput(const u8* bytes, std::size_t size) {
  FuzzedPartner server(bytes, size);
  zop_install_xml();

  // Each block is exactly as large as its entry says, so that a sanitizer sees any byte beyond it.
  const auto block = [](u32 length) {
    return static_cast<char*>(std::memset(std::malloc(length), 'x', length));
  };
  const bool brings_text = size > 0 && (bytes[0] & kFuzzLogonHandler) != 0;
  char* documents[] = {nullptr, block(24), brings_text ? block(5) : nullptr};
  i32 number;
  ZOP_PARAMETER places[] = {{u"r", 1, ZOPTYPE_XMLDATA, 0, &documents[0]},
                            {u"s", 1, ZOPTYPE_XMLDATA, 24, &documents[1]},
                            {u"", 0, ZOPTYPE_XMLDATA, brings_text ? 5u : 0u, &documents[2]},
                            ZOP_PARAM(u"i", ZOPTYPE_INT, number),
                            ZOP_PARAM_END};
  const OwnedTable lines(ItCreateU(u"t", 4, 0, 0));
  ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"t", ZOPTYPE_INT, 4, lines.get()), ZOP_TABLE_END};
  VEM_UC* key;
  ZopCallReceiveU(server.open(), u"F", nullptr, places, tables, &key);

  for (u32 i = 0; char* document : documents) {
    const u32 length = places[i++].leng;
    require((document == nullptr) == (length == 0));
    // What has come is terminated within its block.
    if (document != nullptr && std::string_view(document, length).find_first_not_of('x') < length) {
      require(std::memchr(document, 0, length) != nullptr);
    }
    ZopFreeStringU(document);
  }
  return 0;
}
