// xml_attribute_rules.h
// No program's call leads here yet.
// What the values of some attributes mean. The scanner applies no rule itself: a document travels
// unchanged, whatever it declares.
#pragma once

#include <span>

#include "xml/xml_scanner.h"

struct XMLAttributeRule {
  std::string_view name;
  // Notes the value in the scanner, or refuses it with a status there.
  bool (*apply)(XMLScanner& scanner, std::string_view value);
};

// version (major.minor), encoding (UTF-8 in any case) and standalone (yes or no).
extern const std::span<const XMLAttributeRule> xml_declaration_rules;
// version.
extern const std::span<const XMLAttributeRule> xml_element_rules;

// Null for an attribute without one.
const XMLAttributeRule* XMLFindAttributeRule(std::span<const XMLAttributeRule> rules,
                                             std::string_view name);
