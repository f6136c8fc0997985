// Scanner, parser and the walks, over input that arrives in windows of any size.
#include "xml/xml_parser.h"

#include "core/test_traces.h"
#include "platform/failing_allocations.h"
#include "xml/xml_attribute_rules.h"
#include "xml/xml_walks.h"

namespace xml_parser_test {

using namespace std::string_literals;

class XmlParser : public ProtocolTraceTest {
 protected:
  // All windows lie in the same memory. The first has three bytes at least.
  XMLParser* parse(std::string text, std::size_t window = 1 << 20, i32 depth = 30) {
    const XMLReadFunction read = [](XMLReader* reader, const u8***, const u8**) -> i64 {
      Input& in = *static_cast<Input*>(reader->context);
      const std::size_t size = in.at == 0 ? std::max<std::size_t>(in.window, 3) : in.window;
      const std::size_t count = in.text.copy(in.memory.data(), size, in.at);
      const auto* const start = reinterpret_cast<const u8*>(in.memory.data());
      if (count != 0) XMLReadSetData(reader, start, start + count);
      in.at += count;
      return static_cast<i64>(count);
    };
    input = {text, window, text};
    parser.reset(XMLParserCreate(depth, false, read, &input, kXmlHeap));
    return parser.get();
  }
  XMLTag* next() { return XMLParserGetNextElement(parser.get()); }

  static std::string name_of(const XMLTag* tag) {
    u64 length;
    const u8* const name = XMLTagGetQName(tag, &length);
    return {name, name + length};
  }
  // "r( a=1 ) 4": the rest of the elements, and the status at which they end.
  std::string elements() {
    std::string all;
    while (const XMLTag* tag = next()) {
      const std::string text(XMLBufferText(tag->data));
      all += tag->var_kind == XML_VAR_END
                 ? ") "
                 : name_of(tag) + (tag->var_kind ? "( " : "=" + text + " ");
    }
    return all + std::to_string(XMLParserCheck(parser.get(), nullptr));
  }
  std::string raw_text() {
    const u8 *start, *end;
    return XMLParserGetElementText(parser.get(), &start, &end) ? "none" : std::string(start, end);
  }
  static const u8* bytes(const char* text) { return reinterpret_cast<const u8*>(text); }

  struct Input {
    std::string text;
    std::size_t window;
    std::string memory;
    std::size_t at = 0;
  } input;
  xml::Owner<XMLParser, XMLParserFree> parser;
};

TEST_F(XmlParser, GivesTheSameElementsInWindowsOfAnySize) {
  const struct {
    std::string document, elements;
    TextView message = {};
  } kCases[] = {
      {"<r><a>1</a><b/></r>", "r( a=1 b= ) 4"},
      {"\xEF\xBB\xBF<p:r ><a[b/>\n</p:r\t>", "p:r( a[b= ) 4"},
      {"text<a/><:b/>", "a= :b= 4"},
      {"no element", "4"},
      {"<r>a<!---->b<!-- - -->c<?pi x?"
       "?>d<?xml-s?>e</r>",
       "r=abcde 4"},
      {"<r>text<a/></r>", "r( a= ) 4"},
      {"<r>some longer text, ä€😀 \x01 and more of it</r>",
       "r=some longer text, ä€😀 \x01 and more of it 4"},
      {"<r>&amp;&lt;&gt;&apos;&quot;&#65;&#x41;&#;</r>", "r=&<>'\"AA\0 4"s},
      {"<r>&#xe4;&#x7FF;&#x800;&#x1F600;&#2147483647;</r>",
       "r=ä\xDF\xBF\xE0\xA0\x80😀\xFD\xBF\xBF\xBF\xBF\xBF 4"},
      {"<a b='1'c = \"'\"/>", "a= 4"},

      {"", "18", u"can not read XML data stream"},
      {"<a", "18", u"too few charachters in XML data stream"},
      {"\xFE\xFF<a/>", "10", u"big endian UTF-16 not supported jet"},
      {"\xFF\xFE<a/>", "10", u"little endian UTF-16 not supported jet"},
      {"<r>x", "13", u"Unclosed root tag"},
      {"<r><a>1</a>", "r( a=1 13"},
      {"<r><a b='", "13"},
      {"</r>", "14"},
      {"<r><a>1</b></r>", "r( 15"},
      {"<a:x></b:x>", "15"},
      {"<r>text<a>1</a></r>", "16", u"no charater data allowed after open tag"},
      {"<r><a/>x</r>", "r( 16", u"no charater data allowed after single tag"},
      {"<r><s><a/></s>x</r>", "r( s( a= 16", u"no charater data allowed after close tag"},
      {"<r><!---->&x;</r>", "8", u"not a supported character entity"},
      {"<r/>\x80", "8"},
      {"<r>&#X41;</r>", "21", u"not a digit for base 10 character reference"},
      {"<r>&#xG;</r>", "21", u"not a digit for base 16 character reference"},
      {"<r>&#2147483648;</r>", "21", u"unicode char out of range"},
      {"<r>&#4294967361;</r>", "21", u"unicode char out of range"},
      {"<r>&quotx;</r>", "21", u"not a supported character entity"},
      {"<r>&a1;</r>", "21", u"not a name character for character entities"},
      {"<r>&am", "21"},
      {"<r>eight bytes\x80</r>", "22"},
      {"<r>\xC3(</r>", "22"},
      {"<r\x80/>", "22"},
      {"<a:b:c/>", "23"},
      {"< a>", "23"},
      {"<1a/>", "23"},
      {"<a/ >", "23"},
      {"<a b>", "23"},
      {"<a b='1&amp;2'/>", "23"},
      {"<a b='\x01'/>", "23"},
      {"<a sendbits='bits:2'/>", "23"},
      {"<!-- a -- b -->", "23"},
      {"<!DOCTYPE a>", "24"},
      {"<r><![CDATA[x]]></r>", "24"},
      {"<?XML version='1.0'?>", "24", u"XML prefix not allowed for PI tags"},
      {"<a p:xmlns='u'/>", "26"},
  };
  for (const auto& [document, expected, message] : kCases) {
    for (const std::size_t window : {1, 2, 5, 1000}) {
      SCOPED_TRACE(document + " in windows of " + std::to_string(window));
      parse(document, window)->quiet = true;
      EXPECT_EQ(elements(), expected);
      EXPECT_TRUE(message.empty() || message == parser->message);
    }
  }
}

TEST_F(XmlParser, ADeclarationMustBeginInTheFirstWindow) {
  const std::string document = "<?xml version='1.0' encoding=\"any\" ?>\n<r/>";
  for (const auto& [start, window, expected] :
       {std::tuple{"", 9, "r= 4"}, {"\xEF\xBB\xBF", 12, "r= 4"}, {"", 8, "24"}, {" ", 100, "24"}}) {
    parse(start + document, window);
    EXPECT_EQ(elements(), expected);
  }
  parse("<?xml version='1");
  EXPECT_EQ(elements(), "18");
}

TEST_F(XmlParser, FilesAttributesByTheirNames) {
  parse("<a xml:lang='en' p:k='v' xmlns:p='u1' xmlns='u2' sendbits='bits:0' returns='r'/>");
  XMLTag* const tag = next();
  ASSERT_EQ(XMLTagGetAttributeCount(tag), 2);
  for (const auto& [get, index, text] : {std::tuple{&XMLTagGetAttributePrefix, 0, "p"},
                                         {&XMLTagGetAttributeName, 0, "k"},
                                         {&XMLTagGetAttributeValue, 0, "v"},
                                         {&XMLTagGetAttributeValue, 1, "bits"},
                                         {&XMLTagGetNsDeclPrefix, 0, "p"},
                                         {&XMLTagGetNsDeclURI, 1, "u2"}}) {
    u64 length;
    const u8* const start = get(tag, index, &length);
    EXPECT_EQ(std::string(start, start + length), text);
    EXPECT_EQ(get(tag, 2, nullptr), nullptr);
  }
  EXPECT_EQ(XMLTagText(*tag, tag->returns.value), "r");
  EXPECT_TRUE(tag->sendbits_position == 2 && !tag->sendbits_flag && tag->returns_present);
  EXPECT_EQ(XMLTagGetAttributeName(tag, -1, nullptr), nullptr);
  EXPECT_EQ(XMLTagNumberNsDecls(tag, 7), 9u);
  EXPECT_EQ(XMLTagFindNsDeclID(tag, bytes("p"), 1), 7u);
  EXPECT_EQ(XMLTagFindNsDeclID(tag, nullptr, 0), 8u);
  EXPECT_EQ(XMLTagGetNsDeclCount(tag), 2);
  EXPECT_EQ(XMLTagGetNsDeclID(tag, 1), 8u);

  parse("<a actor='x' mustUnderstand='1' sendbits='bits' XML:space=''/>");
  const XMLTag* const other = next();
  EXPECT_EQ(XMLTagGetAttributeCount(other), 3);
  EXPECT_TRUE(other->sendbits_position == 3 && other->sendbits_flag && !other->returns_present);
}

TEST_F(XmlParser, ATagTellsAllAtOnce) {
  parse("<p:name xmlns:p='u' a='' b=''>text</p:name>");
  XMLTag* const tag = next();
  u32 next_id = 5, element_id, namespace_id;
  XMLParserSetTagIDs(parser.get(), tag, 9, &next_id);
  i32 declarations, attributes;
  XMLVarKind kind;
  const u8 *prefix, *name, *data;
  u64 prefix_length, name_length, data_length;
  ASSERT_TRUE(XMLTagGetInfo(tag, &element_id, &namespace_id, &declarations, &attributes, &kind,
                            &prefix, &prefix_length, &name, &name_length, &data, &data_length));
  EXPECT_EQ(std::tuple(element_id, namespace_id, declarations, attributes, kind),
            std::tuple(9u, 5u, 1, 2, XML_VAR_SIMPLE));
  EXPECT_EQ(std::string(prefix, prefix + prefix_length), "p");
  EXPECT_EQ(std::string(name, name + name_length), "name");
  EXPECT_EQ(std::string(data, data + data_length), "text");
  EXPECT_TRUE(XMLTagNameIs(tag, bytes("name"), 4));
  EXPECT_FALSE(XMLTagNameIs(tag, bytes("name"), 3));
  EXPECT_EQ(XMLTagMatch(tag, tag), -1);
}

TEST(XmlAttributeRules, JudgeVersionEncodingAndStandalone) {
  for (const auto& [name, value, status] : {std::tuple{"version", "12.3", XML_OK},
                                            {"version", "1", XML_WRONG_ATTRIBUTE},
                                            {"version", "1.2.3", XML_WRONG_ATTRIBUTE},
                                            {"version", ".1", XML_WRONG_ATTRIBUTE},
                                            {"encoding", "utf-8", XML_OK},
                                            {"encoding", "UTF-16", XML_UNSUPPORTED_ENCODING},
                                            {"standalone", "no", XML_OK},
                                            {"standalone", "YES", XML_WRONG_ATTRIBUTE}}) {
    XMLScanner scanner = {};
    EXPECT_EQ(XMLFindAttributeRule(xml_declaration_rules, name)->apply(scanner, value),
              status == XML_OK);
    EXPECT_EQ(scanner.status, status) << value;
  }
  XMLScanner scanner = {};
  XMLFindAttributeRule(xml_declaration_rules, "standalone")->apply(scanner, "yes");
  XMLFindAttributeRule(xml_element_rules, "version")->apply(scanner, "12.3");
  EXPECT_TRUE(scanner.standalone && scanner.declaration_version.major_number == 1);
  EXPECT_EQ(scanner.element_version.major_number, 12u);
  EXPECT_EQ(scanner.element_version.minor_number, 3u);
  EXPECT_EQ(XMLFindAttributeRule(xml_element_rules, "encoding"), nullptr);
}

TEST_F(XmlParser, ReportsWhyItStops) {
  for (const auto& [document, reason] : {std::pair{"<r><a>1</a>", "unclosed document"},
                                         {"</r>", "unbalanced close tag"},
                                         {"<r></s>", "open/close tag missmatch"},
                                         {"<r><!---->&x;", "char data read error for comment"},
                                         {"<r><?p?>&x;", "char data read error for PI tag"},
                                         {"<r/>&x;", "char data behind close tag"},
                                         {"<r>&x;", "rc=21"},
                                         {"<r/>x", "no charater data allowed after single tag"},
                                         {"<1/>", "Unexpexted XML Character"}}) {
    parse(document);
    const std::string text = traced_by([&] { elements(); });
    EXPECT_TRUE(text.starts_with("XZOP> Error in module XMLParserGetNextElement:")) << text;
    EXPECT_TRUE(text.ends_with("XZOP> "s + reason + "\n")) << text;
  }
  parse("<r/>");
  {
    const FailingAllocation failing(1);
    EXPECT_EQ(next(), nullptr);
  }
  EXPECT_EQ(parser->status, XML_NO_MEMORY);
  EXPECT_TRUE(trace_file().ends_with("XZOP> can't create stack\n"));
}

TEST_F(XmlParser, TheScannerNotesAMissingDeclarationAndNeedsATag) {
  XMLScanner* const scanner = parse("<r></r>   ")->scanner;
  XMLTag* const tag = XMLParserUseSlot(parser.get(), 0);
  EXPECT_EQ(XMLScannerInit(scanner, parser->reader, tag), XML_SCAN_DONE);
  EXPECT_EQ(scanner->status, XML_NO_DECLARATION);
  EXPECT_EQ(TextView(scanner->message), u"no XML declaration");
  EXPECT_EQ(XMLScannerNextToken(scanner, parser->reader, nullptr), XML_SCAN_FAILED);
  EXPECT_TRUE(scanner->status == XML_NO_TAG && scanner->message == nullptr);
}

TEST_F(XmlParser, ReadsAnotherDocumentAfterAReset) {
  parse("<r xmlns='u'><a/></s>");
  XMLParserSetParamState(parser.get());
  next();
  input = {"<?xml version='1.0'?><Body/>", 100, std::string(100, ' ')};
  XMLParserReset(parser.get(), &input);
  EXPECT_EQ(XMLParserGetLastElement(parser.get()), nullptr);
  XMLTag* const tag = next();
  ASSERT_NE(tag, nullptr);
  EXPECT_EQ(tag->id, XML_ID_SOAP_BODY);
  EXPECT_EQ(XMLParserFindNsID(parser.get(), tag, nullptr, 0), 0);
  EXPECT_EQ(elements(), "4");
}

TEST_F(XmlParser, HasLimitsOfDepthAndOfAttributes) {
  for (const std::string one : {" xmlns:a='b'", " a='b'"}) {
    std::string tag = "<r";
    for (i32 i = 0; i < XMLAttributes::kMost; ++i) tag += one;
    parse(tag + "/>");
    EXPECT_EQ(elements(), "r= 4");
    parse(tag + one + "/>");
    EXPECT_EQ(elements(), "2");
  }
  parse("<a><b/></a>", 100, 2);
  EXPECT_EQ(elements(), "a( b= ) 4");
  parse("<a><b></b></a>", 100, 2);
  EXPECT_EQ(elements(), "a( 7");
  const std::string dump = traced_by([&] { XMLParserDump(parser.get()); });
  EXPECT_TRUE(contains(dump, "XZOP>  error code: Stack overflow(7)\n")) << dump;
  EXPECT_EQ(count(dump, "OPEN(1)"), 2u);
  EXPECT_EQ(count(traced_by([&] { XMLParserDump(parse("<a/>")); }), "init(0)"), 1u);
  EXPECT_EQ(parse("<a/>", 100, 0), nullptr);
}

TEST_F(XmlParser, GivesIdsByNameOrByPlace) {
  const auto ids = [&] {
    std::vector<u32> all;
    while (const XMLTag* tag = next()) all.push_back(tag->id);
    return all;
  };
  parse("<s:Body/><body/><header/><Header/>");
  EXPECT_EQ(ids(), (std::vector<u32>{16384, 32768, 64, 8192}));

  parse("<call><p>1</p><s><t><f/></t></s><q/></call><x/>");
  next();
  XMLParserSetParamState(parser.get());
  EXPECT_EQ(ids(), (std::vector<u32>{256, 256, 512, 512, 512, 512, 256, 32768, 32768}));
  EXPECT_EQ(XMLParserGetState(parser.get()), XML_STATE_BEHIND_PARAMETERS);
}

TEST_F(XmlParser, SkipsOneStructureAndNeverItsSiblings) {
  parse("<r><s><t><a/></t><b/></s><u><c/></u><d/></r>");
  next(), next();
  EXPECT_EQ(XMLParserSkipElement(parser.get()), XML_OK);
  EXPECT_EQ(XMLParserSkipElement(parser.get()), XML_OK);
  EXPECT_EQ(raw_text(), "");
  EXPECT_EQ(elements(), "u( c= ) d= ) 4");

  parse("<e:Envelope><e:Header><h><i/></h></e:Header><e:Body><ORDER/></e:Body></e:Envelope>");
  EXPECT_EQ(name_of(XMLParserSkipEnvelope(parser.get())), "ORDER");
  EXPECT_TRUE(XMLParserEndCheck(parser.get()));
  EXPECT_EQ(XMLParserSkipEnvelope(parse("<call><return/><a/>")), nullptr);
  EXPECT_FALSE(XMLParserEndCheck(parser.get()));
}

TEST_F(XmlParser, GivesRawTextOnlyFromTheWindowInWhichItLies) {
  const std::string document = "<r><a>&lt;</a> <s><b/></s></r>";
  parse(document);
  EXPECT_EQ(raw_text(), document);
  parse(document);
  next(), next();
  EXPECT_EQ(raw_text(), "<a>&lt;</a>");
  next();
  EXPECT_EQ(raw_text(), "<s><b/></s>");

  parse("<a>0123456789</a>   ", 10);  // start and end have addresses in order, of two windows
  EXPECT_EQ(raw_text(), "none");
  parse("<r><a/><b/><c/></r>", 10);
  EXPECT_EQ(raw_text(), "none");
}

TEST_F(XmlParser, ResolvesPrefixesOutwards) {
  parse("<r xmlns:p='u1'><s xmlns='u2'><p:t k='' p:l=''/></s><v/><q:w/></r>");
  u32 next_id = 1;
  const auto resolved = [&](u32 element_id) {
    XMLTag* const tag = next();
    return XMLParserSetTagIDs(parser.get(), tag, element_id, &next_id) ? tag : nullptr;
  };
  EXPECT_EQ(resolved(10)->namespace_id, 0u);
  EXPECT_EQ(resolved(11)->namespace_id, 2u);
  const XMLTag* const t = resolved(12);
  EXPECT_EQ(XMLTagGetNsID(t), 1u);
  EXPECT_EQ(XMLTagGetAttributeNsID(t, 0), 2u);
  EXPECT_EQ(XMLTagGetAttributeNsID(t, 1), 1u);
  u64 length;
  const u8* const uri = XMLParserFindNsDef(parser.get(), bytes("p"), 1, &length);
  EXPECT_EQ(std::string(uri, uri + length), "u1");
  EXPECT_EQ(XMLParserGetParentID(parser.get(), t), 11u);
  EXPECT_EQ(*XMLParserGetStackPredecessor(parser.get(), XMLParserGetStackPointer(parser.get())),
            XMLParserGetParent(parser.get(), t));

  EXPECT_EQ(XMLParserGetParentID(parser.get(), next()), 10u);
  EXPECT_EQ(resolved(13)->namespace_id, 0u);
  EXPECT_EQ(resolved(14), nullptr);
  EXPECT_TRUE(contains(trace_file(), "unresolved name space id (ns=q)\n"));
}

TEST_F(XmlParser, AnotherParserGoesOnFromASnapshot) {
  const std::string document = "<p:r k='a:b'><s><a>1</a></s></p:r>";
  static u64 place;
  const auto allow_snapshots = [&] {
    XMLReadSetSaveRestore(
        parser->reader,
        [](XMLReader* reader, XMLParserSnapshot*) {
          return place = XMLReadGetPosition(reader), true;
        },
        [](XMLReader* reader) { return static_cast<Input*>(reader->context)->at = place, true; });
  };
  XMLParserSnapshot snapshot;
  parse(document);
  next(), next();
  EXPECT_FALSE(XMLParserSaveState(parser.get(), &snapshot));
  allow_snapshots();
  ASSERT_TRUE(XMLParserSaveState(parser.get(), &snapshot));

  parse(document);
  allow_snapshots();
  ASSERT_TRUE(XMLParserRestoreState(parser.get(), &snapshot, &input));
  EXPECT_EQ(elements(), "a=1 ) ) 4");

  for (const std::string& too_much :
       {"<a><a><a><a><a><a>"s, "<" + std::string(129, 'a') + "><b>"}) {
    parse(too_much);
    allow_snapshots();
    while (next() != nullptr) continue;
    EXPECT_FALSE(XMLParserSaveState(parser.get(), &snapshot));
  }
}

}  // namespace xml_parser_test
