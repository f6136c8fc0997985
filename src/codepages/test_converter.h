// test_converter.h
// Converter objects for tests, with texts written as hexadecimal bytes: "41 88 9F".
#pragma once

#include <gtest/gtest.h>

#include <cstdio>
#include <initializer_list>
#include <sstream>
#include <string>
#include <vector>

#include "codepages/converting/conversion.h"
#include "codepages/converting/converter_activation.h"

inline std::vector<u8> bytes_of_hex(const std::string& hex) {
  std::vector<u8> bytes;
  std::istringstream stream(hex);
  for (unsigned byte; stream >> std::hex >> byte;) bytes.push_back(static_cast<u8>(byte));
  bytes.shrink_to_fit();  // so that the sanitizer sees a read behind it
  return bytes;
}

inline std::string hex_of_bytes(const u8* begin, const u8* end) {
  std::string hex;
  for (const u8* at = begin; at != end; at++) {
    char digits[4];
    std::snprintf(digits, sizeof digits, at == begin ? "%02X" : " %02X", *at);
    hex += digits;
  }
  return hex;
}

// The defaults are the protocol core's.
struct Policies {
  u32 miss = MISS_STOP;
  u32 broken = BROKEN_STOP;
  u32 fill = FILL_NEVER;
  u32 controls = CONTROLS_TRY;
  u32 own = OWN_CHARACTERS_IGNORE;
  u32 filter = FILTER_NOT;
  VEM_UC language = 0;
  u32 method = 0;  // in place of the chosen one, for methods that no page of the catalogue gets
};
constexpr Policies kSubstituting = {MISS_SUBSTITUTE, BROKEN_LIKE_MISS};

inline rscpCObj_t new_converter(const VEM_UC* from, const VEM_UC* to, Policies policies = {}) {
  rscpCObj_t obj;
  EXPECT_EQ(rscpCInit(&obj, from, to, policies.miss, policies.broken, policies.fill), 0u);
  rscpCSetCtrlCode(&obj, policies.controls);
  rscpCSetVEMOwnChCv(&obj, policies.own);
  rscpCSetUseF1(&obj, policies.filter);
  if (policies.language != 0) rscpCSetLangu(&obj, policies.language);
  return obj;
}

inline rscpCObj_t active_converter(const VEM_UC* from, const VEM_UC* to, Policies policies = {}) {
  rscpCObj_t obj = new_converter(from, to, policies);
  EXPECT_EQ(rscpCActivate(&obj), 0u);
  if (policies.method != 0) obj.method = policies.method;
  return obj;
}

// The output, and behind it, unless all went well, the result and the input position: "41 |32 at
// 1".
inline std::string converted(rscpCObj_t& obj, const std::string& hex, std::size_t room = 64,
                             decltype(rscpCConvert)* convert = rscpCConvert) {
  const std::vector<u8> input = bytes_of_hex(hex);
  std::vector<u8> output(room);
  const u8* in = input.data();
  u8* out = output.data();
  const u32 result = convert(&obj, &out, out + room, &in, in + input.size());
  std::string text = hex_of_bytes(output.data(), out);
  if (result == 0 && in == input.data() + input.size()) return text;
  if (!text.empty()) text += ' ';
  return text + "|" + std::to_string(result) + " at " + std::to_string(in - input.data());
}

struct ConversionCase {
  const VEM_UC* from;
  const VEM_UC* to;
  const char* input;
  const char* expected;
  Policies policies = {};
  u32 substitutions = 0;
  std::size_t room = 64;
};

inline void expect_conversions(std::initializer_list<ConversionCase> cases) {
  for (const ConversionCase& one : cases) {
    SCOPED_TRACE(std::string(one.from, one.from + 4) + " to " + std::string(one.to, one.to + 4) +
                 ": " + one.input);
    rscpCObj_t obj = active_converter(one.from, one.to, one.policies);
    EXPECT_EQ(converted(obj, one.input, one.room), one.expected);
    EXPECT_EQ(rscpCGetNoofSubst(&obj), one.substitutions);
  }
}
