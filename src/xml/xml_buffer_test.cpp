// Buffers, readers, and the forms of the trace.
#include "xml/xml_buffer.h"

#include "core/test_traces.h"
#include "platform/failing_allocations.h"
#include "trace/trace.h"
#include "xml/xml_parser.h"
#include "xml/xml_tag_dump.h"

namespace xml_buffer_test {

using Buffer = xml::Owner<XMLBuffer, XMLBufferFree>;

bool append(const Buffer& buffer, std::string_view text) {
  return XMLBufferAppend(buffer.get(), reinterpret_cast<const u8*>(text.data()), text.size());
}

TEST(XmlBuffer, GrowsByADoublingStepAndKeepsItsPositions) {
  for (const u32 mode : {kXmlHeap, 3u}) {
    EXPECT_EQ(XMLBufferCreate(0, 8192, mode), nullptr);
    const Buffer buffer(XMLBufferCreate(100, 100, mode));
    append(buffer, "abcde");
    *XMLBufferGetReadPosAddr(buffer.get()) += 2;
    for (const u64 size : {200, 400, 800, 1600, 3200, 6400, 12800, 25600, 51200, 76800}) {
      EXPECT_EQ(XMLBufferGrow(buffer.get()), size);
    }
    EXPECT_EQ(XMLBufferExtend(buffer.get(), 1), 76801u);
    u64 unread;
    EXPECT_EQ(**XMLBufferGetUnread(buffer.get(), &unread), 'c');
    EXPECT_EQ(unread, 3u);

    EXPECT_EQ(XMLBufferResize(buffer.get(), 10), 10u);
    EXPECT_EQ(XMLBufferGetUsed(buffer.get()), 0u);
    EXPECT_EQ(buffer->base[4], 'e');
    EXPECT_EQ(XMLBufferResize(buffer.get(), 0), 0u);
    EXPECT_EQ(buffer->base, nullptr);
  }
}

TEST(XmlBuffer, StaysAsItWasWhenItCannotGrow) {
  const Buffer buffer(XMLBufferCreate(4, 0, kXmlHeap));
  append(buffer, "abcd");
  EXPECT_EQ(XMLBufferGrow(buffer.get()), 0u);
  EXPECT_EQ(XMLBufferExtend(buffer.get(), UINT64_MAX - 1), 0u);
  {
    const FailingAllocation failing(1, FailingAllocation::kAndAllLater);
    EXPECT_FALSE(append(buffer, "e"));
    EXPECT_EQ(XMLBufferResize(buffer.get(), 50), 4u);
  }
  EXPECT_EQ(XMLBufferText(buffer.get()), "abcd");
}

TEST(XmlBuffer, ItsStorageChangesHands) {
  const Buffer first(XMLBufferCreate(20, 0, kXmlHeap)), second(XMLBufferCreate(5, 0, kXmlHeap));
  append(first, "abc");
  u64 size;
  u8* const block = XMLBufferDetach(first.get(), &size);
  EXPECT_NE(first->base, block);
  EXPECT_EQ(XMLBufferGetFree(first.get()), 20u);
  XMLBufferAttach(second.get(), block, size);
  *XMLBufferGetWritePos(second.get(), nullptr) += 3;
  EXPECT_FALSE(XMLBufferEqual(first.get(), second.get()));
  append(first, "abc");
  EXPECT_TRUE(XMLBufferEqual(first.get(), second.get()));
}

TEST(XmlBuffer, EachAccessorTellsItsPositionOrCount) {
  const Buffer owner(XMLBufferCreate(20, 0, kXmlHeap));
  append(owner, "abcdefg");
  XMLBuffer* const b = owner.get();
  b->read += 2;
  const auto told = []<class Result, class Record, class Out>(Result (*get)(Record*, Out*),
                                                              XMLBuffer* buffer) {
    Out out;
    EXPECT_EQ(get(nullptr, nullptr), nullptr);
    const Result result = get(buffer, &out);
    return std::pair{result, out};
  };
  EXPECT_EQ(told(XMLBufferGetData, b), std::pair(b->base, b->base + 7));
  EXPECT_EQ(told(XMLBufferGetBounds, b), std::pair(b->base, b->base + 20));
  EXPECT_EQ(told(XMLBufferGetDataUnread, b), std::pair(b->base, u64{5}));
  EXPECT_EQ(told(XMLBufferGetWritePos, b), std::pair(&b->write, b->base + 20));
  EXPECT_EQ(told(XMLBufferGetFreeSpace, b), std::pair(&b->write, u64{13}));
  EXPECT_EQ(told(XMLBufferGetReadPos, b), std::pair(&b->read, b->base + 7));

  b->read = b->write + 1;
  EXPECT_EQ(told(XMLBufferGetUnread, b), std::pair(&b->read, u64{0}));
  XMLBufferRewind(b);
  EXPECT_EQ(told(XMLBufferGetUnread, b), std::pair(&b->read, u64{7}));
  EXPECT_EQ(told(XMLBufferRestart, b), std::pair(&b->write, b->base + 20));
  EXPECT_EQ(XMLBufferGetUsed(b), 0u);
}

TEST(XmlReader, DeliversNothingAfterAFailureUntilItIsReset) {
  i64 result = -1;
  const XMLReadFunction read = [](XMLReader* reader, const u8***, const u8**) {
    static constexpr u8 kData[3] = {};
    XMLReadSetData(reader, kData, kData + 3);
    return *static_cast<i64*>(reader->context);
  };
  const xml::Owner<XMLReader, XMLReadFree> reader(XMLReadCreate(&result, true, read, kXmlHeap));
  const u8 **cursor, *end;
  EXPECT_EQ(XMLRead(reader.get(), &cursor, &end), -1);
  result = 3;
  EXPECT_EQ(XMLRead(reader.get(), &cursor, &end), 0);
  XMLReadSetCtx(reader.get(), &result);
  EXPECT_EQ(XMLRead(reader.get(), &cursor, &end), 3);
  EXPECT_EQ(end - *cursor, 3);
  ++*cursor;
  EXPECT_EQ(XMLReadGetLastStart(reader.get()), end - 3);

  XMLBufferAppend(XMLReadGetBuffer(reader.get()), end - 3, 3);
  EXPECT_FALSE(XMLReadSetReadFunction(reader.get(), nullptr));
  EXPECT_TRUE(XMLReadSetReadFunction(reader.get(),
                                     [](XMLReader*, const u8***, const u8**) { return i64{-7}; }));
  EXPECT_EQ(XMLBufferGetUsed(reader->buffer), 0u);
  EXPECT_EQ(XMLRead(reader.get(), &cursor, &end), -7);

  XMLReadSetEnd(reader.get());
  XMLReadReset(reader.get());
  EXPECT_FALSE(XMLReadIsEnd(reader.get()));
  EXPECT_TRUE(reader->context == nullptr && reader->cursor == nullptr && reader->total == 0);
  EXPECT_EQ(XMLReadGetCount(reader.get()), 1);
  EXPECT_EQ(XMLRead(reader.get(), &cursor, &end), -7);
}

using XmlReports = ProtocolTraceTest;

TEST_F(XmlReports, TextsLinesAndFields) {
  for (const u32 code : {11, 12, 59}) {
    EXPECT_EQ(TextView(xzop_error_text(code)), u"Unknown error code!!!");
  }
  EXPECT_EQ(TextView(xzop_error_text(XML_UNCLOSED_ROOT)), u"Unclosed root tag");
  EXPECT_EQ(TextView(xzop_error_text(58)), u"can't send tag name");

  VEM_UC line[kXmlLineUnits];
  const u8 bytes[20] = "ab\ncd";
  EXPECT_EQ(xzop_hex_line(line, 32, bytes, bytes + 5), 5);
  EXPECT_EQ(line, u"| 00020 | ab.cd" + std::u16string(11, u' ') + u"  | 61620A63 64" +
                      std::u16string(25, u' ') + u"  |");
  EXPECT_EQ(xzop_hex_line(line, UINT32_MAX, bytes, bytes + 20), 16);

  for (const auto& [mode, width, field] : {std::tuple{u'c', 6, u" ab7  "},
                                           {u'R', 5, u"  ab7"},
                                           {u'x', 4, u"ab7 "},
                                           {u'C', 2, u"ab"}}) {
    xzop_format_field(line, mode, width, u"ab%d", 7);
    EXPECT_EQ(TextView(line), field);
  }
  const VEM_UC* const end = xzop_trace_prefix(line);
  EXPECT_EQ(TextView(line, end), u"XZOP ");
  u8 number[4];
  xzop_put_u32_be(number, 0x01020304);
  EXPECT_EQ(Bytes(number, number + 4), (Bytes{1, 2, 3, 4}));
}

TEST_F(XmlReports, DumpsStandBetweenDashes) {
  const std::string dashes = "XZOP> " + std::string(69, '-') + "\n";
  const std::u16string text = std::u16string(69, u'a') + u"bc";
  EXPECT_EQ(traced_by([&] { xzop_text_dump(text.data(), 70); }),
            dashes + "XZOP> " + std::string(69, 'a') + "\nXZOP> b\n" + dashes);
  const u8 bytes[] = "0123456789abcdefg";
  EXPECT_EQ(traced_by([&] { xzop_hex_dump(bytes, 17); }),
            dashes +
                "XZOP> | 00000 | 0123456789abcdef  | 30313233 34353637 38396162 63646566   |\n" +
                "XZOP> | 00010 | g" + std::string(17, ' ') + "| 67" + std::string(36, ' ') + "|\n" +
                dashes);
  EXPECT_EQ(traced_by([] { xzop_trace(u"%d\n", 7); }), "XZOP 7\n");
}

TEST_F(XmlReports, OnlyTheHeapTracesItsAllocations) {
  const auto traced = [&](u32 mode, i32 level) {
    DpTraceLevel = level;
    const std::string text =
        traced_by([&] { xzop_alloc(xzop_alloc(nullptr, 77, "test", mode), 0, "test", mode); });
    DpTraceLevel = 0;
    return text;
  };
  const std::string text = traced(kXmlHeap, 3);
  EXPECT_TRUE(text.starts_with("XZOP> allocated ")) << text;
  EXPECT_TRUE(contains(text, " 77 (system alloc)\nXZOP> free ")) << text;
  EXPECT_EQ(traced(kXmlHeap, 2), "");
  EXPECT_FALSE(contains(traced(3, 3), "XZOP>"));
}

TEST(XmlMemory, TheSystemStubsOnlySaySo) {
  testing::internal::CaptureStdout();
  const i32 results = xml_buffer_system_alloc() | xml_buffer_system_free();
  const std::string line = "xml_buffer_system_alloc: not implemented\n";
  EXPECT_EQ(testing::internal::GetCapturedStdout(), line + line);
  EXPECT_EQ(results, 0);
}

TEST_F(XmlReports, AnErrorNamesItsPlace) {
  const std::string text = traced_by([] { XMLParserReset(nullptr, nullptr); });
  EXPECT_TRUE(text.starts_with("XZOP> Error in module XMLParserReset:")) << text;
  EXPECT_TRUE(text.ends_with("XZOP>    Id src/xml/xml_parser.cpp\nXZOP> object not initialized\n"));
}

TEST_F(XmlReports, ATagIsARowOfATable) {
  const xml::Owner<XMLTag, XMLTagFree> tag(XMLTagCreate(10, 10, 10, 10, kXmlHeap));
  const std::string dashes = "XZOP> " + std::string(69, '-') + "\n";
  const std::string rule = "XZOP> " + std::string(69, '=') + "\n";
  EXPECT_EQ(
      traced_by([&] { XMLTagDump(tag.get(), true, -1); }),
      rule + "XZOP> | Stack | ZOP Var           | ZOP Type          | XML Type          |\n" +
          "XZOP> |       | OXIL Type (t)     | Length (l)        | Other             |\n" + rule +
          "XZOP> |   TOP | UNKNOWN TYPE(3)   | Unknown tag!!!(327| init(0)           |\n" + dashes);

  tag->var_kind = XML_VAR_BEGIN;
  tag->id = XML_ID_PARAMETER;
  tag->kind = XML_TAG_OPEN;
  EXPECT_EQ(traced_by([&] { XMLTagDump(tag.get(), false, 12); }),
            dashes +
                "XZOP> |    12 | BEGIN STRUCT(1)   | ZOP Parameter(256)| OPEN(1)           |\n" +
                dashes);
  EXPECT_EQ(TextView(XMLTagTypeText(nullptr)), u"Tag not initialized");
  EXPECT_EQ(TextView(XMLPCDataTypeText(XML_NORMAL_PCDATA)), u"XML_NORMAL_PCDATA");
  EXPECT_EQ(TextView(XMLPCDataTypeText(XML_SPACES | XML_NORMAL_PCDATA)), u"PCData type unknown");
}

}  // namespace xml_buffer_test
