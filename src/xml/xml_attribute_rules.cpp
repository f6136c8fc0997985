#include "xml/xml_attribute_rules.h"

#include <algorithm>
#include <charconv>

namespace {

bool refuse(XMLScanner& scanner, XMLStatus status, const VEM_UC* message = nullptr) {
  scanner.status = status;
  scanner.message = message;
  return false;
}

bool read_number(std::string_view digits, u32& number) {
  const char* const end = digits.data() + digits.size();
  const auto [stop, error] = std::from_chars(digits.data(), end, number);
  return error == std::errc{} && stop == end;
}

template <XMLVersion XMLScanner::*kField>
bool apply_version(XMLScanner& scanner, std::string_view value) {
  const std::size_t point = value.find('.');
  XMLVersion version;
  if (point == value.npos || !read_number(value.substr(0, point), version.major_number) ||
      !read_number(value.substr(point + 1), version.minor_number)) {
    return refuse(scanner, XML_WRONG_ATTRIBUTE);
  }
  scanner.*kField = version;
  return true;
}

bool apply_encoding(XMLScanner& scanner, std::string_view value) {
  constexpr std::string_view kOnlyEncoding = "UTF-8";
  const auto upper = [](char c) { return c >= 'a' && c <= 'z' ? c - 'a' + 'A' : c; };
  return std::ranges::equal(value, kOnlyEncoding, {}, upper) ||
         refuse(scanner, XML_UNSUPPORTED_ENCODING, u"unsupported encoding");
}

bool apply_standalone(XMLScanner& scanner, std::string_view value) {
  if (value != "yes" && value != "no") return refuse(scanner, XML_WRONG_ATTRIBUTE);
  scanner.standalone = value == "yes";
  return true;
}

constexpr XMLAttributeRule kDeclarationRules[] = {
    {"version", apply_version<&XMLScanner::declaration_version>},
    {"encoding", apply_encoding},
    {"standalone", apply_standalone},
};
constexpr XMLAttributeRule kElementRules[] = {
    {"version", apply_version<&XMLScanner::element_version>},
};

}  // namespace

constinit const std::span<const XMLAttributeRule> xml_declaration_rules = kDeclarationRules;
constinit const std::span<const XMLAttributeRule> xml_element_rules = kElementRules;

const XMLAttributeRule* XMLFindAttributeRule(std::span<const XMLAttributeRule> rules,
                                             std::string_view name) {
  const auto found = std::ranges::find(rules, name, &XMLAttributeRule::name);
  return found != rules.end() ? &*found : nullptr;
}
