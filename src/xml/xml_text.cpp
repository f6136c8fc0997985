#include "xml/xml_text.h"

#include <algorithm>

#include "text/utf8_strings_and_fields.h"

constinit XMLCcv xml_general_ccv = {.to_utf8 = rscpuc3_u2c, .from_utf8 = rscpuc3_c2u};
constinit XMLCcv xml_ascii_ccv = {.to_utf8 = XMLCcvU16ToUtf8Ascii,
                                  .from_utf8 = rscpuc3_c2u,
                                  .read_text = XMLCcvUtf8ToU16Ascii,
                                  .write_escaped = XMLCcvWriteEscaped};

namespace {

constexpr std::size_t kLongestName = 660;
constexpr u32 kBeyondAscii = 0x80;

// Empty for a byte that stands for itself.
constexpr std::string_view reference_for(u8 byte) {
  switch (byte) {
    case '"':
      return "&#34;";
    case '&':
      return "&#38;";
    case '\'':
      return "&#39;";
    case '<':
      return "&#60;";
    case '>':
      return "&#62;";
    default:
      return {};
  }
}

// True when all of the source is copied.
template <class To, class From>
bool copy_ascii(To*& target, To* target_end, const From*& source, const From* source_end) {
  while (source != source_end && target != target_end && *source < kBeyondAscii) {
    *target++ = static_cast<To>(*source++);
  }
  return source == source_end;
}

XMLCcvResult result_of(i32 flags) {
  return flags == CONV_OK            ? XML_CCV_DONE
         : flags == CONV_TARGET_FULL ? XML_CCV_FULL
                                     : XML_CCV_FAILED;
}

// Runs a step that fills the writer's area until it is done, or an empty area has not helped.
template <class Step>
bool fill_areas(XMLWrite* writer, Step step) {
  if (XMLWriteGetWritePointer(writer, nullptr) == nullptr) return false;
  for (bool flushed = false;; flushed = true) {
    const u8* const before = writer->position;
    const XMLCcvResult result = step(&writer->position, writer->end);
    if (result != XML_CCV_FULL) return result == XML_CCV_DONE;
    if ((flushed && writer->position == before) || !XMLWriteFlush(writer)) return false;
  }
}

bool append(XMLWrite* writer, std::string_view text) {
  return XMLWriteAppend(writer, reinterpret_cast<const u8*>(text.data()), text.size());
}

}  // namespace

XMLCcvResult XMLCcvUtf8ToU16(const XMLCcv* ccv, XMLBuffer*, VEM_UC** target, VEM_UC* target_end,
                             const u8** source, const u8* source_end) {
  return result_of(ccv->from_utf8(nullptr, target, target_end, source, source_end));
}

XMLCcvResult XMLCcvUtf8ToU16Ascii(const XMLCcv* ccv, XMLBuffer*, VEM_UC** target,
                                  VEM_UC* target_end, const u8** source, const u8* source_end) {
  const bool done = copy_ascii(*target, target_end, *source, source_end) ||
                    ccv->from_utf8(nullptr, target, target_end, source, source_end) == CONV_OK;
  return done ? XML_CCV_DONE : XML_CCV_FULL;
}

i32 XMLCcvU16ToUtf8Ascii(void*, u8** target, u8* target_end, const VEM_UC** source,
                         const VEM_UC* source_end) {
  if (copy_ascii(*target, target_end, *source, source_end)) return CONV_OK;
  return rscpuc3_u2c(nullptr, target, target_end, source, source_end);
}

XMLCcvResult XMLCcvEscapeToArea(const XMLCcv* ccv, XMLBuffer* staging, u8** area, u8* area_end,
                                const VEM_UC** source, const VEM_UC* source_end) {
  if (staging == nullptr) return XML_CCV_FAILED;
  for (; *area != area_end; ++staging->read) {
    if (staging->read == staging->write) {
      if (*source == source_end) return XML_CCV_DONE;
      XMLBufferReset(staging);
      const i32 flags = ccv->to_utf8(nullptr, &staging->write, staging->end, source, source_end);
      const bool is_stuck = staging->write == staging->base;
      if (result_of(flags) == XML_CCV_FAILED || is_stuck) return XML_CCV_FAILED;
    }
    const std::string_view reference = reference_for(*staging->read);
    if (reference.empty()) {
      *(*area)++ = *staging->read;
    } else if (area_end - *area > std::ssize(reference)) {
      *area = std::ranges::copy(reference, *area).out;
    } else {
      break;
    }
  }
  return XML_CCV_FULL;
}

u8* XMLCcvNameToUtf8(const XMLCcv* ccv, XMLBuffer*, u8* area, u8* area_end, const VEM_UC* name,
                     u64 length) {
  VEM_UC escaped[kLongestName];
  const u64 count = area != nullptr ? ccv->escape_name(name, length, escaped, kLongestName) : 0;
  const VEM_UC* source = escaped;
  if (count == 0) return nullptr;
  return ccv->to_utf8(nullptr, &area, area_end, &source, escaped + count) == CONV_OK ? area
                                                                                     : nullptr;
}

u64 XMLCcvNameFromUtf8(const XMLCcv* ccv, XMLBuffer*, VEM_UC* name, u64 capacity, const u8* bytes,
                       const u8* bytes_end) {
  if (ccv == nullptr || bytes == nullptr || bytes_end == nullptr) return 0;
  VEM_UC escaped[kLongestName];
  VEM_UC* end = escaped;
  if (ccv->from_utf8(nullptr, &end, std::end(escaped), &bytes, bytes_end) != CONV_OK) return 0;
  return ccv->unescape_name(escaped, end - escaped, name, capacity);
}

bool XMLCcvWriteUtf8(const XMLCcv* ccv, XMLBuffer* staging, XMLWrite* writer, const VEM_UC* text,
                     u64 length) {
  const VEM_UC* const end = text + length;
  XMLBufferReset(staging);
  return fill_areas(writer, [&](u8** area, u8* area_end) {
    return ccv->escape_to_area(ccv, staging, area, area_end, &text, end);
  });
}

bool XMLCcvWriteEscaped(const XMLCcv* ccv, XMLBuffer* staging, XMLWrite* writer, const VEM_UC* text,
                        u64 length) {
  for (; length != 0; ++text, --length) {
    if (*text >= kBeyondAscii) return XMLCcvWriteUtf8(ccv, staging, writer, text, length);
    const auto byte = static_cast<u8>(*text);
    const std::string_view reference = reference_for(byte);
    if (!(reference.empty() ? XMLWriteAppend(writer, &byte, 1) : append(writer, reference))) {
      return false;
    }
  }
  return true;
}

bool XMLCcvWriteText(const XMLCcv* ccv, XMLBuffer*, XMLWrite* writer, const VEM_UC* text,
                     u64 length) {
  const VEM_UC* const end = text + length;
  return fill_areas(writer, [&](u8** area, u8* area_end) {
    return result_of(ccv->to_utf8(nullptr, area, area_end, &text, end));
  });
}

bool XMLCcvWriteTag(const XMLCcv*, XMLBuffer*, XMLWrite* writer, const u8* name, const u8* name_end,
                    XMLTagPart part) {
  static constexpr std::string_view kEndings[] = {">", "/>", "", ">", "/>"};
  if (part >= std::size(kEndings)) return false;
  const bool has_name = part <= XML_PART_START;
  return (!has_name || (append(writer, "<") && XMLWriteAppend(writer, name, name_end - name))) &&
         append(writer, kEndings[part]);
}

bool XMLCcvWriteCloseTag(const XMLCcv*, XMLBuffer*, XMLWrite* writer, const u8* name,
                         const u8* name_end) {
  return append(writer, "</") && XMLWriteAppend(writer, name, name_end - name) &&
         append(writer, ">");
}

void XMLCcvSetNameMode(XMLCcv* ccv, XMLNameMode mode) {
  const auto set = [ccv](XMLNameFunction escape, XMLNameFunction unescape) {
    ccv->escape_name = escape;
    ccv->unescape_name = unescape;
  };
  if (mode == XML_NAMES_LOWER) return set(XMLCcvEscapeNameLower, XMLCcvUnescapeNameUpper);
  if (mode == XML_NAMES_CAMEL) return set(XMLCcvEscapeNameCamel, XMLCcvUnescapeNameCamel);
  set(XMLCcvEscapeName, XMLCcvUnescapeName);
}
