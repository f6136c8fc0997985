#include "host/quality_of_service.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>
#include <string>

namespace {

// The policy-information object with its one element, whose attributes follow.
struct PolicyInformation {
  u32 type;
  u32 length;
  u32 element_count;
  u16 element_length;
  u16 element_type;
};
static_assert(sizeof(QosPolicy) == 40 && sizeof(PolicyInformation) == 16);

enum ObjectType : u32 { kReserveInformation = 1001, kPolicyInformation = 1003 };
constexpr u32 kFixedFilter = 2;
constexpr u16 kApplicationIdentity = 3;
enum AttributeType : char { kPolicyLocator = 1, kCredential = 2 };

// An attribute: its length in network byte order, type and sub-type, then the text with its
// terminator, padded to a multiple of 4 bytes.
std::string attribute(AttributeType type, const char* text) {
  constexpr std::size_t kLongest = 127;
  constexpr char kAscii = 1;
  const std::size_t text_length = std::min(std::strlen(text), kLongest);
  const auto length = static_cast<char>(4 + text_length + 1);
  std::string result = {0, length, type, kAscii};
  result.append(text, text_length);
  result.resize(result.size() / 4 * 4 + 4);
  return result;
}

}  // namespace

QosPolicy* NTQosPolicyBuild(const char* application_name, const char* policy_locator) try {
  if (application_name == nullptr || policy_locator == nullptr) return nullptr;
  const std::string attributes =
      attribute(kPolicyLocator, policy_locator) + attribute(kCredential, application_name);
  const auto size = static_cast<u32>(attributes.size());
  const auto whole = static_cast<u32>(sizeof(QosPolicy) + sizeof(PolicyInformation) + size);

  auto* const policy = static_cast<QosPolicy*>(std::malloc(whole));
  if (policy == nullptr) return nullptr;
  auto* const information = reinterpret_cast<PolicyInformation*>(policy + 1);
  *policy = {
      .type = kReserveInformation, .length = whole, .style = kFixedFilter, .policies = information};
  *information = {.type = kPolicyInformation,
                  .length = size + 16,
                  .element_count = 1,
                  .element_length = static_cast<u16>(size + 4),
                  .element_type = kApplicationIdentity};
  std::memcpy(information + 1, attributes.data(), size);
  return policy;
} catch (const std::bad_alloc&) {
  return nullptr;
}
