#include "xml/xml_scanner.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace {

using namespace std::string_view_literals;

// ---- The vocabulary -----------------------------------------------------------------------------

constexpr std::pair<std::string_view, XMLTagId> kElements[] = {
    {"VEM-ZOP", XML_ID_ROOT},       {"Envelope", XML_ID_SOAP_ENVELOPE}, {"call", XML_ID_CALL},
    {"Body", XML_ID_SOAP_BODY},     {"return", XML_ID_RETURN},          {"header", XML_ID_HEADER},
    {"Header", XML_ID_SOAP_HEADER}, {"response", XML_ID_MESSAGE},       {"request", XML_ID_MESSAGE},
    {"exception", XML_ID_MESSAGE},  {"keys", XML_ID_MESSAGE},
};

enum class AttributeId { kOther, kXmlns, kSendbits, kReturns, kActor, kMustUnderstand };

constexpr std::pair<std::string_view, AttributeId> kAttributes[] = {
    {"xmlns", AttributeId::kXmlns},
    {"sendbits", AttributeId::kSendbits},
    {"returns", AttributeId::kReturns},
    {"actor", AttributeId::kActor},
    {"mustUnderstand", AttributeId::kMustUnderstand},
};

constexpr std::pair<std::string_view, u8> kEntities[] = {
    {"amp", '&'}, {"lt", '<'}, {"gt", '>'}, {"apos", '\''}, {"quot", '"'}};
constexpr std::size_t kLongestEntity = 4;

template <class Value, std::size_t kCount>
Value look_up(const std::pair<std::string_view, Value> (&table)[kCount], std::string_view name,
              Value otherwise = {}) {
  for (const auto& [known, value] : table) {
    if (known == name) return value;
  }
  return otherwise;
}

XMLTagId XMLScanTagId(XMLTag& tag) {
  tag.id = look_up(kElements, XMLTagText(tag, tag.local_name), XML_ID_UNKNOWN);
  return tag.id;
}

AttributeId XMLScanAttrId(const XMLTag& tag, const XMLAttribute& entry) {
  return look_up(kAttributes, XMLTagText(tag, entry.name), AttributeId::kOther);
}

// ---- Bytes --------------------------------------------------------------------------------------

constexpr u64 kBeyondCharacters = u64{1} << 31;
constexpr i32 kLongestSequence = 6;

constexpr bool is_space(u8 byte) {
  return byte == ' ' || byte == '\t' || byte == '\n' || byte == '\r';
}
constexpr bool is_continuation(u8 byte) { return (byte & 0xC0) == 0x80; }

// Of the UTF-8 sequence that begins so; 0 when none does.
constexpr i32 sequence_length(u8 lead) {
  const i32 ones = std::countl_one(lead);
  return ones == 0 ? 1 : ones == 1 || ones > kLongestSequence ? 0 : ones;
}

constexpr u32 value_of_digit(u8 byte) {
  if (byte >= '0' && byte <= '9') return byte - '0';
  const u8 small = byte | 0x20;
  return small >= 'a' && small <= 'f' ? small - 'a' + 10 : UINT32_MAX;
}

bool reads_xml(std::string_view text) {
  return std::ranges::equal(text, "xml"sv, {}, [](char c) { return c | 0x20; });
}

// Whether eight bytes are all ASCII, and none of them '<' or '&'.
bool are_plain(const u8* bytes) {
  constexpr u64 kEach = 0x0101010101010101;
  u64 word;
  std::memcpy(&word, bytes, sizeof word);
  // Among ASCII only a zero, which is a match, gets its top bit by the subtraction.
  return ((word | ((word ^ kEach * '<') - kEach) | ((word ^ kEach * '&') - kEach)) &
          kEach * 0x80) == 0;
}

// The end of the text that can be copied as it stands: whole, valid sequences up to markup.
const u8* end_of_plain_text(const u8* at, const u8* end) {
  constexpr i32 kWord = 8;
  for (;;) {
    while (end - at >= kWord && are_plain(at)) at += kWord;
    for (; at != end && *at < 0x80; ++at) {
      if (*at == '<' || *at == '&') return at;
    }
    const i32 length = at != end ? sequence_length(*at) : 0;
    if (length == 0 || length > end - at || !std::all_of(at + 1, at + length, is_continuation)) {
      return at;
    }
    at += length;
  }
}

// ---- One operation ------------------------------------------------------------------------------

// Each step answers whether the next may follow; if not, result_ tells why.
class Scan {
 public:
  Scan(XMLScanner& scanner, XMLReader& reader, XMLTag& tag)
      : scanner_(scanner), reader_(reader), tag_(tag) {}

  XMLScanResult run(bool (Scan::*step)()) { return (this->*step)() ? XML_SCAN_DONE : result_; }

  bool document_start() {
    if (!more()) return fail(XML_READ_ERROR, u"can not read XML data stream");
    if (window().size() < 3) return fail(XML_READ_ERROR, u"too few charachters in XML data stream");
    if (byte() == 0xFE) {
      skip_mark("\xFE\xFF");
      return fail(XML_UNSUPPORTED_ENCODING, u"big endian UTF-16 not supported jet");
    }
    if (byte() == 0xFF) {
      skip_mark("\xFF\xFE");
      return fail(XML_UNSUPPORTED_ENCODING, u"little endian UTF-16 not supported jet");
    }
    if (skip_mark("\xEF\xBB\xBF") && window().size() < 4) return true;
    if (byte() != '<' || XMLScanDeclaration()) return true;
    return result_ == XML_SCAN_ENDED && fail(XML_READ_ERROR);
  }

  bool XMLScanNext() {
    tag_.kind = XML_TAG_NO_TOKEN;
    if (!more()) return false;
    if (byte() != '<') return XMLScanPCData();
    tag_.start_position = XMLReadGetPosition(&reader_);
    if (!next()) return false;
    switch (byte()) {
      case '!':
        return next() && (byte() == '-' ? next() && XMLScanComment() : fail(XML_UNALLOWED_TAG));
      case '/':
        return next() && XMLScanCloseTag();
      case '?':
        return next() && XMLScanPI();
      case '-':
      case '>':
      case '[':
      case ']':
        return fail(XML_UNALLOWED_TAG);
      default:
        return XMLScanOpenTag();
    }
  }

  bool XMLScanPCData() {
    tag_.data_kind |= XML_SPACES;
    if (tag_.kind == XML_TAG_INIT) tag_.kind = XML_TAG_NO_TOKEN;
    for (;;) {
      if (!more()) return false;
      if (byte() == '<') break;
      if (!piece_of_text()) return false;
    }
    if (tag_.kind == XML_TAG_NO_TOKEN) tag_.kind = XML_TAG_PCDATA;
    return true;
  }

 private:
  bool fail(XMLStatus status, const VEM_UC* message = nullptr) {
    result_ = XML_SCAN_FAILED;
    scanner_.status = status;
    scanner_.message = message;
    return false;
  }

  // ---- Input: byte() may be looked at after more() or next() ----
  bool more() {
    if (reader_.cursor != reader_.data_end) return true;
    const u8 **cursor, *end;
    return XMLRead(&reader_, &cursor, &end) > 0 && *cursor != end;
  }
  u8 byte() const { return *reader_.cursor; }
  bool skip() {
    ++reader_.cursor;
    return true;
  }
  bool next() { return skip() && more(); }
  bool expect(u8 wanted) { return byte() == wanted || fail(XML_UNEXPECTED_CHARACTER); }

  std::string_view window() const {
    return {reinterpret_cast<const char*>(reader_.cursor),
            reinterpret_cast<const char*>(reader_.data_end)};
  }
  bool skip_mark(std::string_view mark) {
    if (!window().starts_with(mark)) return false;
    reader_.cursor += mark.size();
    return true;
  }
  bool skip_spaces() {
    while (more()) {
      if (!is_space(byte())) return true;
      skip();
    }
    return false;
  }

  // ---- Output ----
  bool put(XMLBuffer* buffer, u8 value) {
    if (buffer->write == buffer->end && !XMLBufferReserve(buffer, 1)) return fail(XML_NO_MEMORY);
    *buffer->write++ = value;
    return true;
  }

  bool copy_character(XMLBuffer* buffer) {
    const i32 length = sequence_length(byte());
    if (length == 0) return fail(XML_ILLEGAL_CHARACTER);
    for (i32 i = 0; i < length; ++i) {
      if (!more()) return false;
      if (i != 0 && !is_continuation(byte())) return fail(XML_ILLEGAL_CHARACTER);
      if (!put(buffer, byte())) return false;
      skip();
    }
    return true;
  }

  // These two copy into the name buffer, and stop at a byte that may be looked at.
  bool copy_one() { return copy_character(tag_.name) && more(); }
  template <class Test>
  bool copy_while(Test belongs, XMLSpan* span = nullptr) {
    const u64 start = XMLBufferGetUsed(tag_.name);
    while (belongs(byte())) {
      if (!copy_one()) return false;
    }
    xml::tell(span, XMLSpan{start, XMLBufferGetUsed(tag_.name) - start});
    return true;
  }

  // ---- Markup ----
  bool XMLScanDeclaration() {
    constexpr std::string_view kStart = "<?xml";
    constexpr std::size_t kShortest = 9;
    tag_.kind = XML_TAG_NO_TOKEN;
    if (window().size() < kShortest || !window().starts_with(kStart) ||
        !is_space(window()[kStart.size()])) {
      scanner_.status = XML_NO_DECLARATION;
      scanner_.message = u"no XML declaration";
      return true;
    }
    skip_mark(kStart);
    tag_.kind = XML_TAG_DECLARATION;
    while (skip_spaces()) {
      const bool may_end = byte() == '?';
      if (!(may_end ? next() : XMLScanAttribute())) return false;
      if (may_end && byte() == '>') return skip();
    }
    return false;
  }

  bool tag_name() {
    tag_.attributes.count = tag_.declarations.count = 0;
    if (!XMLIsNameStart(byte())) return fail(XML_UNEXPECTED_CHARACTER);
    XMLSpan name;
    return copy_while(XMLIsNameByte, &name) &&
           (XMLTagSplitName(&tag_, name.offset) || fail(XML_UNEXPECTED_CHARACTER));
  }

  bool end_tag(XMLTagKind kind) {
    if (!expect('>') || !put(tag_.name, 0)) return false;
    --tag_.name->write;  // the terminator does not count
    skip();
    tag_.end_position = XMLReadGetPosition(&reader_);
    tag_.kind = kind;
    return true;
  }

  bool XMLScanOpenTag() {
    if (!tag_name()) return false;
    while (copy_while(is_space)) {
      if (byte() == '>') return end_tag(XML_TAG_OPEN);
      if (byte() == '/') return next() && end_tag(XML_TAG_SINGLE);
      if (!XMLScanAttribute()) break;
    }
    return false;
  }

  bool XMLScanCloseTag() { return tag_name() && skip_spaces() && end_tag(XML_TAG_CLOSE); }

  bool attribute_name(XMLSpan* name) {
    return copy_while([](u8 b) { return b != ':' && XMLIsNameByte(b); }, name) &&
           (name->length != 0 || fail(XML_UNEXPECTED_CHARACTER));
  }

  // Callers rely on: a value holds no reference.
  bool XMLScanAttribute() {
    XMLAttribute entry = {};
    if (!attribute_name(&entry.name)) return false;
    if (byte() == ':') {
      entry.prefix = entry.name;
      if (!copy_one() || !attribute_name(&entry.name)) return false;
    }
    if (!(copy_while(is_space) && expect('=') && copy_one() && copy_while(is_space))) return false;
    const u8 quote = byte();
    if (quote != '"' && quote != '\'') return fail(XML_UNEXPECTED_CHARACTER);
    const auto in_value = [quote](u8 b) {
      return (b >= ' ' || is_space(b)) && b != '<' && b != '&' && b != quote;
    };
    return copy_one() && copy_while(in_value, &entry.value) && expect(quote) && copy_one() &&
           file(entry);
  }

  bool file(XMLAttribute entry) {
    const std::string_view prefix = XMLTagText(tag_, entry.prefix);
    if (prefix == "xmlns") return add_declaration(entry, false);
    if (reads_xml(prefix)) return true;
    switch (XMLScanAttrId(tag_, entry)) {
      case AttributeId::kXmlns:
        return prefix.empty() ? add_declaration(entry, true) : fail(XML_WRONG_ATTRIBUTE);
      case AttributeId::kSendbits:
        if (!take_sendbits_flag(&entry.value) || !add_attribute(entry)) return false;
        tag_.sendbits_position = tag_.attributes.count;
        return true;
      case AttributeId::kReturns:
        tag_.returns = entry;
        tag_.returns_present = true;
        return true;
      default:
        return add_attribute(entry);
    }
  }

  bool add_attribute(const XMLAttribute& entry) {
    return XMLTagAddAttribute(&tag_, &entry) != 0 || fail(XML_NO_MEMORY);
  }
  bool add_declaration(const XMLAttribute& entry, bool is_default) {
    return XMLTagAddNsDecl(&tag_, &entry, is_default) || fail(XML_NO_MEMORY);
  }

  bool take_sendbits_flag(XMLSpan* span) {
    const std::string_view value = XMLTagText(tag_, *span);
    const std::size_t colon = value.find(':');
    const std::string_view flag = colon != value.npos ? value.substr(colon + 1, 1) : "1";
    span->length = std::min(colon, value.size());
    tag_.sendbits_flag = flag == "1";
    return flag == "0" || flag == "1" || fail(XML_UNEXPECTED_CHARACTER);
  }

  bool XMLScanComment() {
    if (!expect('-')) return false;
    for (i32 dashes = 0; dashes < 2; dashes = byte() == '-' ? dashes + 1 : 0) {
      if (!next()) return false;
    }
    if (!next() || !expect('>')) return false;
    tag_.kind = XML_TAG_COMMENT;
    return skip();
  }

  bool XMLScanPI() {
    char target[3];
    u8 before = 0;
    for (u64 count = 0; before != '?' || byte() != '>'; ++count) {
      if (count < sizeof target) target[count] = static_cast<char>(byte());
      if (count == sizeof target && is_space(byte()) && reads_xml({target, sizeof target})) {
        return fail(XML_UNALLOWED_TAG, u"XML prefix not allowed for PI tags");
      }
      before = byte();
      if (!next()) return false;
    }
    tag_.kind = XML_TAG_PI;
    return skip();
  }

  // ---- Text ----
  bool piece_of_text() {
    const u8* const start = reader_.cursor;
    const u8* const end = end_of_plain_text(start, reader_.data_end);
    if (start == end || !std::all_of(start, end, is_space)) tag_.data_kind |= XML_NORMAL_PCDATA;
    if (start != end) {
      reader_.cursor = end;
      return XMLBufferAppend(tag_.data, start, end - start) || fail(XML_NO_MEMORY);
    }
    if (byte() != '&') return copy_character(tag_.data);  // a broken one, or one of two windows
    return XMLScanCharRef() || fail(XML_BAD_REFERENCE, scanner_.message);
  }

  bool XMLScanCharRef() {
    if (!next()) return false;
    return byte() == '#' ? next() && numbered_reference() : named_reference();
  }

  // Callers rely on: one without digits is the character 0.
  bool numbered_reference() {
    const u32 base = byte() == 'x' ? 16 : 10;
    if (base == 16 && !next()) return false;
    u64 value = 0;
    while (byte() != ';') {
      const u32 digit = value_of_digit(byte());
      if (digit >= base) {
        return fail(XML_ILLEGAL_CHARACTER, base == 16
                                               ? u"not a digit for base 16 character reference"
                                               : u"not a digit for base 10 character reference");
      }
      value = std::min(value * base + digit, kBeyondCharacters);
      if (!next()) return false;
    }
    skip();
    if (value == kBeyondCharacters) {
      return fail(XML_ILLEGAL_CHARACTER, u"unicode char out of range");
    }
    return XMLScanPutUtf8(static_cast<u32>(value));
  }

  bool XMLScanPutUtf8(u32 value) {
    if (value < 0x80) return put(tag_.data, static_cast<u8>(value));
    // A sequence of n bytes holds 5n + 1 bits.
    const i32 length = (static_cast<i32>(std::bit_width(value)) + 3) / 5;
    for (i32 left = length - 1; left >= 0; --left) {
      const u32 marker = left == length - 1 ? 0xFF00 >> length : 0x80;
      if (!put(tag_.data, static_cast<u8>(marker | (value >> 6 * left & 0x3F)))) return false;
    }
    return true;
  }

  bool named_reference() {
    char name[kLongestEntity];
    std::size_t length = 0;
    while (byte() != ';' && length < kLongestEntity) {
      if (!XMLIsNameStart(byte())) {
        return fail(XML_ILLEGAL_CHARACTER, u"not a name character for character entities");
      }
      name[length++] = static_cast<char>(byte());
      if (!next()) return false;
    }
    const u8 character = look_up(kEntities, {name, length});
    if (byte() != ';' || character == 0) {
      return fail(XML_ILLEGAL_CHARACTER, u"not a supported character entity");
    }
    return skip() && put(tag_.data, character);
  }

  XMLScanner& scanner_;
  XMLReader& reader_;
  XMLTag& tag_;
  XMLScanResult result_ = XML_SCAN_ENDED;
};

XMLScanResult scan(XMLScanner* scanner, XMLReader* reader, XMLTag* tag, bool (Scan::*step)()) {
  if (scanner == nullptr) return XML_SCAN_FAILED;
  scanner->message = nullptr;
  if (reader != nullptr && tag != nullptr) return Scan(*scanner, *reader, *tag).run(step);
  scanner->status = tag == nullptr ? XML_NO_TAG : XML_READ_ERROR;
  return XML_SCAN_FAILED;
}

}  // namespace

XMLScanner* XMLScannerCreate(u32 mode) { return xml::create<XMLScanner>("xsc01", mode); }

void XMLScannerFree(XMLScanner** scanner) {
  if (scanner != nullptr && *scanner != nullptr) xml::destroy(scanner, "xsc02");
}

XMLScanResult XMLScannerInit(XMLScanner* scanner, XMLReader* reader, XMLTag* tag) {
  return scan(scanner, reader, tag, &Scan::document_start);
}

XMLScanResult XMLScannerNextToken(XMLScanner* scanner, XMLReader* reader, XMLTag* tag) {
  return scan(scanner, reader, tag, &Scan::XMLScanNext);
}

XMLScanResult XMLScannerReadPCData(XMLScanner* scanner, XMLReader* reader, XMLTag* tag) {
  return scan(scanner, reader, tag, &Scan::XMLScanPCData);
}

XMLTagId XMLScannerSetTagId(XMLScanner* scanner, XMLTag* tag) {
  if (scanner == nullptr || tag == nullptr) return XML_ID_UNKNOWN;
  scanner->message = nullptr;
  return XMLScanTagId(*tag);
}
