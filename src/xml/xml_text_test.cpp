// Names, text and tags on their way into a writer.
#include "xml/xml_text.h"

#include "core/test_transport.h"

namespace xml_text_test {

// Empty after a failure.
std::u16string translate(XMLNameFunction function, TextView name, std::size_t capacity = 100) {
  std::u16string result(capacity, 0);
  result.resize(function(name.data(), name.size(), result.data(), capacity));
  return result;
}

TEST(XmlNames, GoThereAndBack) {
  const struct {
    XMLNameMode mode;
    TextView name, xml_name;
  } kCases[] = {
      {XML_NAMES_EXACT, u"1/XYZ/A B", u"_--31_-XYZ_-A_--20B"},
      {XML_NAMES_EXACT, u".ä.b_2*", u"_--2Eä.b_2_--2A"},
      {XML_NAMES_EXACT, u"A_/B", u"A__-B"},
      {XML_NAMES_EXACT, u"_$", u"__--24"},
      {XML_NAMES_LOWER, u"ORDER_ITEM.Ä1", u"order_item_--2Eä1"},
      {XML_NAMES_CAMEL, u"ORDER_ITEM", u"OrderItem"},
      {XML_NAMES_CAMEL, u"/XYZ/NAME", u"XYZName"},
      {XML_NAMES_CAMEL, u"ABC_1X", u"Abc_1x"},
      {XML_NAMES_CAMEL, u"A_B", u"AB"},
      {XML_NAMES_CAMEL, u"A__B", u"A_b"},
      {XML_NAMES_CAMEL, u"_ITEM", u"item"},
      {XML_NAMES_CAMEL, u"1A/", u"_--31a_-"},
  };
  for (const auto& [mode, name, xml_name] : kCases) {
    XMLCcv ccv = xml_general_ccv;
    XMLCcvSetNameMode(&ccv, mode);
    EXPECT_EQ(translate(ccv.escape_name, name, xml_name.size()), xml_name);
    EXPECT_EQ(translate(ccv.unescape_name, xml_name, name.size()), name);
    EXPECT_EQ(translate(ccv.escape_name, name, xml_name.size() - 1), u"");
    EXPECT_EQ(translate(ccv.unescape_name, xml_name, name.size() - 1), u"");
  }
}

TEST(XmlNames, SomeHaveNoOtherForm) {
  for (const TextView name : {u"", u"a\"", u"a-b", u"a:b", u"€"}) {
    EXPECT_EQ(translate(XMLCcvEscapeName, name), u"");
  }
  for (const TextView name : {u"a_", u"a_-", u"a_--2", u"_--2G", u"_--41"}) {
    EXPECT_EQ(translate(XMLCcvUnescapeName, name), u"");
  }
  for (const TextView name : {u"A_", u"/XYZ/", u"/XYZ", u"_"}) {
    EXPECT_EQ(translate(XMLCcvEscapeNameCamel, name), u"");
  }
  EXPECT_EQ(translate(XMLCcvUnescapeName, u"_--22_--2a"), u"\"*");
}

TEST(XmlNames, TravelAsUtf8) {
  u8 bytes[6];
  const u8* const end = XMLCcvNameToUtf8(&xml_ascii_ccv, nullptr, bytes, bytes + 6, u"/aä", 3);
  ASSERT_NE(end, nullptr);
  EXPECT_EQ(std::string(static_cast<const u8*>(bytes), end), "_-aä");
  VEM_UC name[3];
  EXPECT_EQ(TextView(name, XMLCcvNameFromUtf8(&xml_ascii_ccv, nullptr, name, 3, bytes, end)),
            u"/aä");
  EXPECT_EQ(XMLCcvNameToUtf8(&xml_ascii_ccv, nullptr, bytes, bytes + 4, u"/aä", 3), nullptr);
}

TEST(XmlText, ReadingTellsAFullTargetFromACutSource) {
  const auto read = [](const XMLCcv& ccv, std::string_view text) {
    VEM_UC units[2], *target = units;
    auto* source = reinterpret_cast<const u8*>(text.data());
    return ccv.read_text(&ccv, nullptr, &target, units + 2, &source, source + text.size());
  };
  for (const XMLCcv& ccv : {xml_general_ccv, xml_ascii_ccv}) {
    EXPECT_EQ(read(ccv, "aä"), XML_CCV_DONE);
    EXPECT_EQ(read(ccv, "abc"), XML_CCV_FULL);
  }
  EXPECT_EQ(read(xml_general_ccv, "a\xC3"), XML_CCV_FAILED);
}

class XmlWriter : public ConnectionTest {
 protected:
  XMLWrite* with_area(i32 size) {
    const XMLWriteFunction keep = [](XMLWrite* full) -> i64 {
      auto& test = *static_cast<XmlWriter*>(full->context);
      test.areas.emplace_back(full->start, full->position);
      XMLWriteReset(full);
      return test.fails ? -1 : std::ssize(test.areas.back());
    };
    areas.clear();
    writer.reset(XMLWriteCreate(this, size, keep, kXmlHeap));
    return writer.get();
  }
  std::string all() {
    XMLWriteFlush(writer.get());
    std::string text;
    for (const std::string& area : areas) text += area;
    return text;
  }

  xml::Owner<XMLWrite, XMLWriteFree> writer;
  xml::Owner<XMLBuffer, XMLBufferFree> staging{XMLBufferCreate(5, 5, kXmlHeap)};
  std::vector<std::string> areas;
  bool fails = false;
  static constexpr u8 kLetters[] = "abcdefg";
};

TEST_F(XmlWriter, BytesLeaveAreaByArea) {
  EXPECT_EQ(XMLWriteGetWriteable(with_area(kXmlUsualArea)), 16000u);
  EXPECT_TRUE(XMLWriteBuffer(with_area(3), kLetters, 7));
  EXPECT_TRUE(XMLWriteBuffer(writer.get(), kLetters, 3));
  EXPECT_EQ(areas, (std::vector<std::string>{"abc", "def", "g", "abc"}));
  fails = true;
  EXPECT_FALSE(XMLWriteBuffer(writer.get(), kLetters, 1));
  EXPECT_TRUE(contains(trace_file(), "XZOP> can't write buffer\n"));
}

TEST_F(XmlWriter, ItsAreaContextAndFunctionCanBeChanged) {
  XMLWrite* const out = with_area(100);
  u8 block[4] = {'x'};
  EXPECT_FALSE(XMLWriteSetBuffer(out, block, 5, 4));
  ASSERT_TRUE(XMLWriteSetBuffer(out, block, 1, 4));
  u8* end;
  *(*XMLWriteGetWritePointer(out, &end))++ = 'y';
  u64 used;
  EXPECT_EQ(XMLWriteGetAddrUsed(out, &used), block);
  EXPECT_TRUE(used == 2 && end == block + 4);
  EXPECT_TRUE(XMLWriteBuffer(out, kLetters, 7));
  EXPECT_EQ(areas, (std::vector<std::string>{"xyab", "cdef", "g"}));

  EXPECT_FALSE(XMLWriteSetWriteFunction(out, nullptr) || XMLWriteSetCtx(out, nullptr));
  XMLWriteSetWriteFunction(out, [](XMLWrite* w) -> i64 { return w->flags != 0 ? -1 : 0; });
  XMLWriteSetWriteFlag(out, kXmlWriteCompressed);
  EXPECT_FALSE(XMLWriteFlush(out));
  XMLWriteSetCtx(out, block);
  EXPECT_TRUE(XMLWriteFlush(out));
  EXPECT_TRUE(out->context == block && XMLWriteGetWriteable(out) == 0);
}

TEST_F(XmlWriter, AnAreaThatTakesNothingIsAFailure) {
  EXPECT_FALSE(XMLWriteBuffer(with_area(kXmlNoArea), kLetters, 1));
  EXPECT_FALSE(XMLCcvWriteUtf8(&xml_general_ccv, staging.get(), with_area(5), u"xy<", 3));
  EXPECT_EQ(all(), "xy");
  EXPECT_FALSE(XMLCcvWriteText(&xml_general_ccv, nullptr, with_area(2), u"€", 1));
}

TEST_F(XmlWriter, AnElementIsTheSameThroughAreasOfAnySize) {
  constexpr TextView kText = u"a<&>\"'b ä<€😀&z";
  for (const XMLCcv* ccv : {&xml_general_ccv, &xml_ascii_ccv}) {
    for (i32 size = 6; size < 20; ++size) {
      XMLWrite* const out = with_area(size);
      const auto tag = [&](XMLTagPart part) {
        return ccv->write_tag(ccv, nullptr, out, kLetters, kLetters + 2, part);
      };
      EXPECT_TRUE(tag(XML_PART_OPEN) && tag(XML_PART_SINGLE) && tag(XML_PART_START) &&
                  ccv->write_text(ccv, nullptr, out, u" k='€'", 6) && tag(XML_PART_SINGLE_END) &&
                  tag(XML_PART_START) && tag(XML_PART_OPEN_END) &&
                  ccv->write_escaped(ccv, staging.get(), out, kText.data(), kText.size()) &&
                  ccv->write_close_tag(ccv, nullptr, out, kLetters, kLetters + 2));
      EXPECT_EQ(all(), "<ab><ab/><ab k='€'/><ab>a&#60;&#38;&#62;&#34;&#39;b ä&#60;€😀&#38;z</ab>");
    }
    EXPECT_FALSE(ccv->write_escaped(ccv, staging.get(), writer.get(), u"\xDC00z", 2));
  }
}

}  // namespace xml_text_test
