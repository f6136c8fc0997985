// Documents on the wire: what is sent, replies that only other systems send, and whole calls.
#include "xml/xml_documents.h"

#include <malloc.h>

#include "api/test_serving.h"
#include "call/line_allowance.h"
#include "call/receive_reply.h"
#include "call/received_parameter_lookup.h"
#include "call/test_conversation.h"
#include "call/test_written_messages.h"
#include "core/container_writer.h"
#include "platform/failing_allocations.h"
#include "tests/remote_calls.h"
#include "xml/xml_calls.h"
#include "xml/xml_compression.h"

namespace xml_documents_test {

using Buffer = xml::Owner<XMLBuffer, XMLBufferFree>;

// Of exactly that size.
std::string document_of(std::size_t size, const std::string& root = "r") {
  std::string text = "<" + root + ">";
  for (i32 i = 0; text.size() + 30 < size; ++i) text += "<n>" + std::to_string(i * 7919) + "</n>";
  text.resize(size - root.size() - 3, ' ');
  return text + "</" + root + ">";
}

Buffer buffer_with(std::string_view text) {
  Buffer buffer(XMLBufferCreate(1, 1, kXmlHeap));
  XMLBufferAppend(buffer.get(), reinterpret_cast<const u8*>(text.data()), text.size());
  return buffer;
}

std::string compressed(std::string_view text) {
  const Buffer output = buffer_with("");
  EXPECT_EQ(xzop_compress(output.get(), buffer_with(text).get(), false), XML_CODEC_DONE);
  return std::string(XMLBufferText(output.get()));
}

Bytes plain(std::string_view text) { return container(kIdXmlBytes, bytes_of(text)); }
Bytes packed(std::string_view stream) { return container(kIdXmlCompressed, bytes_of(stream)); }
Bytes stream(const Bytes& pieces) {
  return container(kIdXmlDocument) + pieces + container(kIdXmlDocument);
}
Bytes document(std::string_view text) { return stream(plain(text)); }

std::size_t heap_in_use() { return mallinfo2().uordblks + mallinfo2().hblkhd; }

// A parameter of one entry, and its block.
struct Place {
  explicit Place(TextView name, u32 size = 0, std::string_view text = {})
      : block(size != 0 ? static_cast<char*>(std::calloc(size, 1)) : nullptr),
        entries{{name.data(), static_cast<u32>(name.size()), ZOPTYPE_XMLDATA, size, &block}} {
    text.copy(block, size);
  }
  ~Place() { ZopFreeStringU(block); }
  std::string text() const { return block != nullptr ? block : "nothing"; }

  char* block;
  ZOP_PARAMETER entries[2];
};

TEST(XmlCompression, AFixedOutputThatIsFullEndsTheWork) {
  const std::string text = document_of(30000);
  for (const auto& [codec, input] :
       {std::pair{&xzop_compress, text}, {&xzop_decompress, compressed(text)}}) {
    for (const u64 size : {128, 1000}) {
      const Buffer output(XMLBufferCreate(size, size, kXmlHeap));
      EXPECT_EQ(codec(output.get(), buffer_with(input).get(), true), XML_CODEC_OUTPUT_FULL);
    }
  }
  const Buffer exact(XMLBufferCreate(text.size(), 0, kXmlHeap));
  EXPECT_EQ(xzop_decompress(exact.get(), buffer_with(compressed(text)).get(), true),
            XML_CODEC_DONE);
  EXPECT_EQ(XMLBufferText(exact.get()), text);
}

class XmlOnTheWire : public WriterTest {
 protected:
  XmlOnTheWire() {
    zop_install_calls();
    zop_install_xml();
  }

  void serve(const Bytes& containers) {
    transport.serve(container(kIdReply) + containers + container(kIdEnd));
  }
  // On a connection of its own, since a failure closes that.
  static ZOP_RC receive(const Bytes& containers, const Place& first,
                        const Place& second = Place(u"-")) {
    ScriptedTransport partner;
    partner.serve(container(kIdReply) + containers + container(kIdEnd), 1000);
    return ZopCallReceiveExU(partner.open(), u"F", nullptr, first.entries, second.entries, nullptr,
                             nullptr);
  }

  i64 flush_compressed(std::string text, u64 failing_allocation = UINT64_MAX) {
    connection().xml_options = 2;
    ZOP_HANDLE own = handle;
    const xml::Owner<XMLWrite, XMLWriteFree> writer(
        XMLWriteCreate(nullptr, kXmlNoArea, xmlwrite_to_cpic, kXmlHeap));
    XMLWriteSetZopHandle(writer.get(), &own);
    XMLWriteSendZopID(writer.get(), kIdXmlMark);
    XMLWriteSetBuffer(writer.get(), reinterpret_cast<u8*>(text.data()), text.size(), text.size());
    const FailingAllocation failing(failing_allocation);
    return xmlwrite_to_cpic(writer.get());
  }
};

TEST_F(XmlOnTheWire, ADocumentLeavesInPiecesBetweenTwoMarkers) {
  std::string text = document_of(65000);
  char *bytes = text.data(), *none = nullptr;
  const ZOP_PARAMETER parameters[] = {{u"A", 1, ZOPTYPE_XMLDATA, 0, &bytes},
                                      {u"B", 1, ZOPTYPE_XMLDATA, 5, &none},
                                      {u"C", 1, ZOPTYPE_XMLDATA, 65000, &bytes},
                                      {}};
  ASSERT_EQ(ZopCallU(handle, u"F", parameters, nullptr), ZOP_OK);
  const Containers all = sent();
  EXPECT_TRUE(Containers(all.begin() + 3, all.end()) ==
              (Containers{{kIdXmlDocument},
                          {kIdXmlBytes, bytes_of(text.substr(0, 30000))},
                          {kIdXmlBytes, bytes_of(text.substr(30000, 30000))},
                          {kIdXmlBytes, bytes_of(text.substr(60000))},
                          {kIdXmlDocument},
                          {kIdEnd}}));
}

TEST_F(XmlOnTheWire, APieceThatCannotLeaveFailsTheCall) {
  transport.failures["write"] = ZOPIO_ERROR_DEALLOCATED;
  EXPECT_NE(ZopCallU(handle, u"F", Place(u"r", 65000, "<r/>").entries, nullptr), ZOP_OK);
  EXPECT_TRUE(contains(trace_file(), "XZOP> XML WRITE ERROR: sending (2) XML stream failed (RC="));
  EXPECT_TRUE(contains(trace_file(), "XZOP> can't write buffer\n"));
}

TEST_F(XmlOnTheWire, AnAreaIsCompressedWholeOrNotAtAll) {
  const std::string text = document_of(9000);
  // So the output has to grow, which is the third allocation.
  ASSERT_GT(compressed(text).size(), text.size() / 5);
  EXPECT_EQ(flush_compressed(text), 9000);
  EXPECT_EQ(flush_compressed(text, 3), 9000);
  EXPECT_EQ(flush_compressed("<a/>"), 4);
  ox_zopput_end(handle);
  Containers all = sent();
  std::erase(all, Written{kIdXmlMark});
  ASSERT_EQ(ids_of(all), (Ids{kIdXmlCompressed, kIdXmlBytes, kIdXmlBytes, kIdEnd}));
  const Place place(u"");
  Bytes documents;
  for (const Written& piece : std::span(all).first(3)) {
    documents = documents + stream(container(piece.id, piece.data));
  }
  EXPECT_EQ(receive(documents, place), ZOP_OK);
  EXPECT_TRUE(place.text() == text + text + "<a/>");
}

TEST_F(XmlOnTheWire, PiecesOfEveryKindMakeOneDocument) {
  const std::string text = document_of(200'000);
  const Bytes document = stream(packed(compressed(text.substr(0, 30000))) + container(kIdXmlMark) +
                                plain(text.substr(30000, 70000)) + container(kIdXmlLastPart) +
                                packed("") + plain("") + packed(compressed(text.substr(100'000))));
  const Place place(u"r");
  ASSERT_EQ(receive(document, place), ZOP_OK);
  EXPECT_TRUE(place.text() == text);
  EXPECT_EQ(place.entries[0].leng, text.size() + 8);

  ScriptedTransport partner;  // whose call nobody reads
  partner.serve(document + container(kIdEnd), 1000);
  EXPECT_EQ(zop_extended_receive(partner.open(), nullptr, nullptr, nullptr, nullptr, nullptr),
            RCV_OK);
}

TEST_F(XmlOnTheWire, TheRootElementTellsTheParameter) {
  const std::string longest(132, 'r');
  const std::u16string longest_name(132, u'r');
  const struct {
    std::string text;
    bool by_name;
    TextView name = u"r";
  } kCases[] = {
      {"<?xml version='1.0'?><!-- c --><r>1</r>", true},
      {"<p:ä/>", true, u"p:ä"},
      {"<" + longest + "/>", true, longest_name},
      {"<r>Hello <b>you</b></r>", true},
      {"<r><![CDATA[<]]></r>", true},
      {"<r>&nbsp;</r>", true},
      {"<r>\xE4</r>", true},
      {"<r><!-- c -->\xE4</r>", true},
      {"<r><a href='x&amp;y'/></r>", true},
      {"<r><a p:xmlns='u'/></r>", true},
      {"<other/>", false},
      {"<r a='1'/>", false},
      {"<r >1</r>", false},
      {"<r" + longest + "/>", false, longest_name},
  };
  for (const auto& [text, by_name, name] : kCases) {
    const Place named(name), nameless(u"");
    EXPECT_EQ(receive(document(text), nameless, named), ZOP_OK) << text;
    EXPECT_EQ(named.text(), by_name ? text : "nothing");
    EXPECT_EQ(nameless.text(), by_name ? "nothing" : text);
  }
  EXPECT_EQ(receive(document("<dropped/>"), Place(u"r")), ZOP_OK);
  EXPECT_EQ(trace_file(), "");
}

TEST_F(XmlOnTheWire, ATableOfTheRootsNameIsNotItsParameter) {
  const Place nameless(u"");
  const OwnedTable lines(ItCreateU(u"r", 4, 0, 0));
  ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"r", ZOPTYPE_INT, 4, lines.get()), ZOP_TABLE_END};
  serve(document("<r/>"));
  EXPECT_EQ(ZopCallReceiveU(handle, u"F", nullptr, nameless.entries, tables, nullptr), ZOP_OK);
  EXPECT_EQ(nameless.text(), "<r/>");
}

TEST_F(XmlOnTheWire, ABrokenStreamOrRootFailsTheReceive) {
  const std::string whole = compressed(document_of(5000));
  const std::pair<Bytes, TextView> kCases[] = {
      {stream({}), u"can not read XML data stream"},
      {document("no element"), u"Invalid XML document"},
      {document("<r>x"), u"Unclosed root tag"},
      {document("<r>x</s>"), u"Close tag doesn't match last open tag"},
      {document("<!DOCTYPE r><r/>"), u"Unallowed ZOP-XML Tag"},
      {document("<r a=1/>"), u"Unexpexted XML Character"},
      {stream(plain("<r/>") + container(kIdXmlPart)), u"can not read"},
      {stream(plain("<r/>") + container(kIdValue)), u"can not read"},
      {stream(plain("<r/>") + container(kIdXmlMark, {1, 2})), u"can not read"},
      {stream(packed("") + plain("<r/>")), u"can not read"},
      {stream(packed(whole.substr(0, whole.size() / 2))), u"can not read"},
      {stream(packed("<r>not compressed</r>")), u"can not read"},
      {stream(packed(compressed("<r/>" + std::string(5'000'000, ' ')))), u"can not read"},
  };
  for (const auto& [containers, reason] : kCases) {
    const Place place(u"r");
    EXPECT_EQ(receive(containers, place), ZOP_INVALID_PARAMETER);
    EXPECT_EQ(place.block, nullptr);
    const std::u16string message = ToldError::ask().message;
    EXPECT_NE(message.find(reason), message.npos) << testing::PrintToString(message);
  }
  for (const char* line :
       {"end check\n", "can't create temporary buffer\n", "decompressing failed (2)\n"}) {
    EXPECT_TRUE(contains(trace_file(), std::string("XZOP> XML READ ERROR: ") + line)) << line;
  }
  Place number(u"r", 4);
  number.entries[0].type = ZOPTYPE_INT;
  EXPECT_EQ(receive(document("<r/>"), number), ZOP_INVALID_PARAMETER);
}

// What is compressed in a document is compressed again with the unit that brings its call.
TEST_F(XmlOnTheWire, DocumentsOfAUnitCannotSwellOutOfAllProportion) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "400 MB take minutes here, and there is one thread";
#endif
  const Bytes megabyte = stream(packed(compressed("<r>" + std::string(1 << 20, ' ') + "</r>")));
  for (const int documents : {100, 300}) {
    ReplayAccount account = {};
    Bytes all;
    for (int i = 0; i < documents; ++i) all = all + megabyte;
    ScriptedTransport partner;
    partner.serve(container(kIdReply) + all + container(kIdEnd));
    const ZOP_HANDLE unit = partner.open();
    block_of(unit).driver.play.account = &account;
    const ZOP_RC rc = ZopCallReceiveU(unit, u"F", nullptr, nullptr, nullptr, nullptr);
    EXPECT_EQ(rc == ZOP_OK, documents == 100);
    EXPECT_LE(account.line_memory, kFreeUnitMemory);
  }
}

TEST_F(XmlOnTheWire, AnAnnouncedLengthCostsNoMemory) {
  for (const u16 id : {kIdXmlBytes, kIdXmlCompressed}) {
    for (const u8 top : {0x7F, 0xFF}) {
      ScriptedTransport partner;
      std::size_t most = 0;
      partner.during["read"] = [&] { most = std::max(most, heap_in_use()); };
      partner.serve(container(kIdReply) + container(kIdXmlDocument) + big_endian_16(id) +
                    Bytes{0xFF, 0xFF, top, 0xFF, 0xFF, 0xFC} + Bytes(20000, 'x'));
      const std::size_t before = heap_in_use();
      EXPECT_NE(
          ZopCallReceiveU(partner.open(), u"F", nullptr, Place(u"").entries, nullptr, nullptr),
          ZOP_OK);
      EXPECT_LT(most, before + 20'000'000);
    }
  }
}

TEST_F(XmlOnTheWire, ADocumentDoesNotSwellInAReceiveThatTakesNone) {
  const Bytes megabyte = packed(compressed(std::string(1 << 20, 'x')));
  Bytes text;
  for (i32 i = 0; i < 40; ++i) text = std::move(text) + megabyte;
  i32 number;
  const ZOP_PARAMETER places[] = {ZOP_PARAM(u"n", ZOPTYPE_INT, number), {}};
  for (const auto& [root, rc] :
       {std::pair{"r", ZOP_OK}, {"n", ZOP_INVALID_PARAMETER}, {"r a=1", ZOP_INVALID_PARAMETER}}) {
    ScriptedTransport partner;
    partner.serve(container(kIdReply) +
                      stream(plain(std::string("<") + root + ">") + text + plain("</r>")) +
                      container(kIdEnd),
                  1000);
    const std::size_t before = heap_in_use();
    std::size_t most = 0;
    partner.during["read"] = [&] { most = std::max(most, heap_in_use()); };
    EXPECT_EQ(ZopCallReceiveU(partner.open(), u"F", nullptr, places, nullptr, nullptr), rc) << root;
    EXPECT_LT(most, before + 20'000'000);
  }
  const Place place(u"r");
  EXPECT_EQ(receive(stream(plain("<r>") + megabyte + megabyte + plain("</r>")), Place(u"-"), place),
            ZOP_OK);
  EXPECT_EQ(place.text().size(), (2u << 20) + 7);
}

TEST_F(XmlOnTheWire, ATableThatADocumentHasCutShortDoesNotPassForWhole) {
  const auto begin = [](TextView name, u32 lines) {
    return container(kIdTableName, bytes_of(name)) + container(kIdTableInfo, numbers({4, lines}));
  };
  ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"A", ZOPTYPE_INT, 4, table_with(4)), ZOP_TABLE_END};
  serve(begin(u"A", 3) + container(kIdLine, Bytes(4)) + document("<r/>") + begin(u"B", 0));
  EXPECT_NE(ZopCallReceiveU(handle, u"F", nullptr, nullptr, tables, nullptr), ZOP_OK);
  EXPECT_NE(ToldError::ask().message.find(u"CALL_FUNCTION_TABINFO"), TextView::npos);
}

TEST_F(XmlOnTheWire, TheLibrarysBlockEndsInZeros) {
  const Place place(u"r");
  ASSERT_EQ(
      receive(document("<dirt>" + std::string(8000, 'x') + "</dirt>") + document("<r/>"), place),
      ZOP_OK);
  EXPECT_EQ(std::string(place.block, place.entries[0].leng), "<r/>" + std::string(8188, 0));
}

TEST_F(XmlOnTheWire, ANamedBlockTakesWhatFitsWithEightZeros) {
  for (const auto& [size, rc, stored] : {std::tuple{12, ZOP_OK, "<r/>"},
                                         {11, ZOP_INVALID_PARAMETER, "<r/"},
                                         {7, ZOP_INVALID_PARAMETER, "old"}}) {
    const Place place(u"r", size, "old");
    EXPECT_EQ(receive(document("<r/>"), place), rc);
    EXPECT_EQ(place.text(), stored);
  }
  Place without_block(u"r");
  without_block.entries[0].leng = 100;
  EXPECT_EQ(receive(document("<r/>"), without_block), ZOP_INVALID_PARAMETER);
}

TEST_F(XmlOnTheWire, NamelessDocumentsAreAppended) {
  for (const auto& [size, size_after] : {std::pair{3u, 23u}, {4, 23}, {100, 100}}) {
    const Place place(u"", size, "old");  // the first has no terminator
    EXPECT_EQ(receive(document("<a/>") + document("<b/>") + document("<c/>"), place), ZOP_OK);
    EXPECT_EQ(place.text(), "old<a/><b/><c/>");
    EXPECT_EQ(place.entries[0].leng, size_after);
  }
  Place without_block(u"");
  without_block.entries[0].leng = 100;
  EXPECT_EQ(receive(document("<a/>") + document("<b/>"), without_block), ZOP_OK);
  EXPECT_EQ(without_block.text(), "<a/><b/>");
}

TEST_F(XmlOnTheWire, AnImportSurvivesWithoutMemory) {
  const std::string text = document_of(20000);
  const Bytes rest = big_endian_16(kIdXmlDocument) + packed(compressed("<q xmlns='u' a='b'>")) +
                     plain(text) + container(kIdXmlDocument);
  ZOP_RC rc;
  for (u64 n = 1;; ++n) {
    ScriptedTransport partner(30000);
    partner.serve(rest);
    partner.calls.reserve(100);
    const Place place(u"", 4, "old");
    ZopFindCtx places = {.first = place.entries};
    ZopRecvDesc descriptor = {.find = zop_find_param, .context = &places};
    const ZOP_HANDLE own = partner.open();
    descriptor.serial = block_of(own).serial;
    ox_zopread(own, nullptr, 0);
    bool failed;
    {
      const FailingAllocation failing(n);
      rc = xzop_import(own, &descriptor, kIdXmlDocument, 0);
      failed = failing.happened();
    }
    EXPECT_TRUE(place.text() == (rc == ZOP_OK ? "old<q xmlns='u' a='b'>" + text : "old")) << n;
    EXPECT_EQ(rc, failed ? ZOP_MEMORY_INSUFFICIENT : ZOP_OK) << n;
    if (!failed) break;
  }
}

TEST_F(XmlOnTheWire, TheTraceFollowsTheStream) {
  connection().traced = true;
  serve(stream(plain("<r>") + packed(compressed("</r>"))));
  ASSERT_EQ(ZopCallReceiveU(handle, u"F", nullptr, Place(u"r").entries, nullptr, nullptr), ZOP_OK);
  for (const char* line : {"XZOP> NEW XML DATA STREAM (3c02)\n", "XZOP> XML DATA STREAM (3c05)\n",
                           "XZOP> XML READ (0x3)\n", "XZOP> XML READ COMPRESSD (0x"}) {
    EXPECT_TRUE(contains(trace_file(), line)) << line;
  }
}

TEST_F(XmlOnTheWire, TheDetailedTraceShowsDocumentsUnlessTheCallIsSecret) {
  const auto traced = [&](bool secret) {
    const Place place(u"r");
    const std::size_t before = trace_file().size();
    serve(document("<r>in</r>"));
    DpTraceLevel = 3;
    connection().secret_call = secret;
    EXPECT_EQ(ZopCallU(handle, u"F", Place(u"s", 10, "<s>out</s>").entries, nullptr), ZOP_OK);
    EXPECT_EQ(ZopReceiveU(handle, place.entries, nullptr, nullptr), ZOP_OK);
    DpTraceLevel = 0;
    return trace_file().substr(before);
  };
  const std::string open = traced(false), secret = traced(true);
  EXPECT_TRUE(contains(secret, "XZOP> XML WRITE (0xa)\n"));
  for (const char* line :
       {"XZOP> | 00000 | <s>out</s> ", "XZOP> | 00000 | <r>in</r> ", "XZOP> | 00000 | in "}) {
    EXPECT_TRUE(contains(open, line)) << line;
    EXPECT_FALSE(contains(secret, line)) << line;
  }
}

TEST_F(XmlOnTheWire, AnXmlCallIsOneDocumentBetweenTwoMarks) {
  serve(document("<answer/>"));
  Place answer(u"");
  ASSERT_EQ(XMLZopCallReceive(handle, "<question/>", &answer.block, nullptr), ZOP_OK);
  EXPECT_EQ(answer.text(), "<answer/>");
  EXPECT_EQ(sent(), (Containers{{kIdCall},
                                {kIdXmlOptions, {1}},
                                {kIdDeltaOff},
                                {kIdXmlLastPart},
                                {kIdXmlDocument},
                                {kIdXmlBytes, bytes_of("<question/>")},
                                {kIdXmlDocument},
                                {kIdXmlLastPart},
                                {kIdEnd}}));
  EXPECT_EQ(connection().calls.awaited, 0u);
}

// ---- Between this library's client and server ---------------------------------------------------

// Answers with the ORDER inside a RECEIPT.
ZOP_RC serve_order(ZOP_HANDLE connection) {
  const Place order(u"ORDER");
  if (const ZOP_RC rc = ZopGetDataU(connection, order.entries, nullptr)) return rc;
  const std::string text = "<RECEIPT>" + order.text() + "</RECEIPT>";
  return ZopSendDataU(connection, Place(u"RECEIPT", text.size(), text).entries, nullptr);
}

void expect_receipts(ZOP_HANDLE connection) {
  for (const u32 size : {20, 30000, 1'000'000}) {
    const std::string text = document_of(size, "ORDER");
    const Place receipt(u"RECEIPT");
    EXPECT_EQ(ZopCallReceiveU(connection, u"Z_ORDER", Place(u"ORDER", size, text).entries,
                              receipt.entries, nullptr, nullptr),
              ZOP_OK);
    EXPECT_TRUE(receipt.text() == "<RECEIPT>" + text + "</RECEIPT>") << size;
  }
}

struct XmlInMemory : ConversationTest {
  XmlInMemory() {
    zop_install_xml();
    functions[u"Z_ORDER"] = serve_order;
  }
};

TEST_F(XmlInMemory, DocumentsGoBothWays) {
  connect();
  expect_receipts(client);

  char order[] = "<ORDER>1</ORDER>", *request = order;
  Place answer(u"");
  EXPECT_EQ(
      zop_call_function_with_xml(client, u"Z_ORDER", {u"", &request}, {{}, &answer.block}, nullptr),
      ZOP_OK);
  EXPECT_EQ(answer.text(), "<RECEIPT><ORDER>1</ORDER></RECEIPT>");
}

// The server's tables may have changed in the call, so its values are read all the same.
TEST_F(XmlInMemory, AFunctionThatReadsNothingMayRefuseWhatIsNoDocument) {
  OwnedTable kept;
  functions[u"Z_KEEP"] = [&](ZOP_HANDLE server) {
    ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"T", ZOPTYPE_BYTE, 4, nullptr), ZOP_TABLE_END};
    tables[0].itmode = ZOP_ITMODE_KEEPALIVE;
    EXPECT_EQ(ZopGetDataU(server, nullptr, tables), ZOP_OK);
    kept.reset(tables[0].ithandle);
    return ZopSendDataU(server, nullptr, nullptr);
  };
  functions[u"Z_NO"] = [](ZOP_HANDLE server) { return ZopRaiseU(server, u"NO"); };
  connect();
  const OwnedTable own(ItCreateU(u"T", 4, 0, 0));
  ZOP_TABLE tables[] = {ZOP_TABLE_PARAM(u"T", ZOPTYPE_BYTE, 4, own.get()), ZOP_TABLE_END};
  EXPECT_EQ(call(u"Z_KEEP", nullptr, nullptr, tables), ZOP_OK);
  for (const std::string& text : {std::string("no document"), document_of(300'000, "ORDER")}) {
    EXPECT_EQ(call(u"Z_NO", Place(u"ORDER", static_cast<u32>(text.size()), text).entries),
              ZOP_EXCEPTION);
  }
  hang_up();
}

TEST_F(XmlInMemory, AParameterSpaceCopiesOnlyThePointer) {
  connect();
  const std::string text = document_of(1000, "ORDER");
  const char* const order = text.data();
  Place receipt(u"");
  char* fetched[2] = {nullptr, nullptr};
  ZOP_PARAM_SPACE* const space = ZopAllocParamSpaceU(1, 1, 0);
  ZopAddExportParamU(space, 0, u"ORDER", 5, ZOPTYPE_XMLDATA, 1000, &order);
  ZopAddImportParamU(space, 0, u"RECEIPT", 7, ZOPTYPE_XMLDATA, 0, &receipt.block);
  EXPECT_EQ(call(u"Z_ORDER", space->export_params, space->import_params), ZOP_OK);
  EXPECT_EQ(ZopGetImportParamU(space, 0, fetched), ZOP_OK);
  EXPECT_TRUE(fetched[0] == "<RECEIPT>" + text + "</RECEIPT>" && fetched[1] == nullptr);
  ZopFreeParamSpaceU(space);
}

TEST_F(XmlInMemory, APlaceOfAParameterSpaceGetsABlockOfTheLibrarys) {
  connect();
  ZOP_PARAM_SPACE* const space = ZopAllocParamSpaceU(0, 1, 0);
  ZopDefineImportParamU(space, 0, u"RECEIPT", 7, ZOPTYPE_XMLDATA, sizeof(char*));
  EXPECT_EQ(call(u"Z_ORDER", nullptr, space->import_params), ZOP_OK);
  Place receipt(u"");
  EXPECT_EQ(ZopGetImportParamU(space, 0, &receipt.block), ZOP_OK);
  EXPECT_EQ(receipt.text(), "<RECEIPT>nothing</RECEIPT>");
  ZopFreeParamSpaceU(space);
}

TEST_F(XmlInMemory, AProgramThatHasEndedTheConnectionIsNotAskedAgain) {
  static void (*end)(ZOP_HANDLE);
  static i32 asked;
  functions[u"Z_ASK"] = [](ZOP_HANDLE server) {
    const ZOP_ON_PARAMETER ask = [](void* handle, const VEM_UC*, u32, ZOP_PARAMETER**,
                                    ZOP_TABLE**) -> i32 {
      ++asked;
      end(*static_cast<ZOP_HANDLE*>(handle));
      return ZOP_TAKE_NOTHING;
    };
    return ZopDynamicGetDataU(server, ask, &server);
  };
  for (const auto way : {+[](ZOP_HANDLE server) { ZopCloseU(server); },
                         +[](ZOP_HANDLE server) { ZopAbortU(server, u"no"); }}) {
    end = way;
    asked = 0;
    connect();
    EXPECT_NE(call(u"Z_ASK", Place(u"X", 4, "<r/>").entries), ZOP_OK);
    hang_up();
    EXPECT_NE(server_result, ZOP_OK);
    EXPECT_EQ(asked, 1);
  }
}

TEST_F(XmlInMemory, AProgramThatIsAskedForEachNameIsAskedTwice) {
  std::vector<std::u16string> asked;
  Place place(u"");
  const auto answer = [&](TextView name) {
    return asked.emplace_back(name).empty() ? place.entries : nullptr;
  };
  functions[u"Z_ASK"] = [&](ZOP_HANDLE server) {
    const ZOP_ON_PARAMETER ask = [](void* user, const VEM_UC* name, u32 units,
                                    ZOP_PARAMETER** entry, ZOP_TABLE**) -> i32 {
      *entry = (*static_cast<decltype(&answer)>(user))({name, units});
      return *entry != nullptr ? ZOP_TAKE_PARAMETER : ZOP_TAKE_NOTHING;
    };
    const ZOP_RC rc =
        ZopDynamicGetDataU(server, ask, const_cast<void*>(static_cast<const void*>(&answer)));
    return rc != ZOP_OK ? rc : ZopSendDataU(server, nullptr, nullptr);
  };
  connect();
  EXPECT_EQ(call(u"Z_ASK", Place(u"X", 4, "<r/>").entries), ZOP_OK);
  EXPECT_EQ(asked, (std::vector<std::u16string>{u"r", u""}));
  EXPECT_EQ(place.text(), "<r/>");
}

TEST_F(XmlInMemory, AServerOfThisLibraryFailsAnXmlCall) {
  connect();
  Place answer(u"");
  EXPECT_NE(XMLZopCallReceive(client, "<ORDER/>", &answer.block, nullptr), ZOP_OK);
  hang_up();
  EXPECT_NE(server_result, ZOP_OK);
}

using XmlInAUnit = ServingTest;

TEST_F(XmlInAUnit, ADocumentIsReplayedWholeOrTheUnitFails) {
  static std::string booked;
  ZopInstallFunctionU(
      u"Z_BOOK",
      [](ZOP_HANDLE server) {
        const Place order(u"ORDER");
        if (const ZOP_RC rc = ZopGetDataU(server, order.entries, nullptr)) return rc;
        booked = order.text();
        return ZopSendDataU(server, nullptr, nullptr);
      },
      nullptr);
  ZopInstallTransactionControl2U([](const VEM_UC*, ZOP_HANDLE) { return 0; },
                                 [](const VEM_UC*, ZOP_HANDLE) { return 0; },
                                 [](const VEM_UC*, ZOP_HANDLE, i32) { booked = "rolled back"; },
                                 [](const VEM_UC*, ZOP_HANDLE) {});
  const auto ship = [&](const std::string& text) {
    return ZopIndirectCallExU(client, u"Z_BOOK", Place(u"ORDER", text.size(), text).entries,
                              nullptr, u"0A0000010001000000010001");
  };
  connect();
  const std::string text = document_of(65000, "ORDER");
  EXPECT_EQ(ship(text), ZOP_OK);
  EXPECT_TRUE(booked == text);
  EXPECT_NE(ship("<ORDER>cut"), ZOP_OK);
  hang_up();
  EXPECT_EQ(booked, "rolled back");
}

using XmlThroughAGateway = remote::Test;

TEST_F(XmlThroughAGateway, DocumentsGoBothWays) {
  ZopInstallFunctionU(u"Z_ORDER", serve_order, nullptr);
  remote::Site site;
  const ZOP_HANDLE connection = site.connect(remote::Partner::kExclusive);
  expect_receipts(connection);
  EXPECT_EQ(remote::add(connection, 20, 22), (remote::Sum{ZOP_OK, 42}));
  ZopCloseU(connection);
}

}  // namespace xml_documents_test
