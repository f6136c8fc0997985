// method_choice.h
// Which method converts a pair of code pages, and which page an ambiguous one is in a language.
#pragma once

#include <optional>

#include "codepages/converting/converter_object.h"

struct MethodChoice {
  enum Side { kNeither, kInput, kOutput };
  u32 method;                    // unknownMeth: activation succeeds, but conversions fail
  Side ask_language = kNeither;  // the side whose page the language may replace
};
// By the kinds and policies of an object whose sides are looked up. None for an unsupported pair.
std::optional<MethodChoice> choose_method(const rscpCObj_t& obj);

// For an input page with shift states; none when the method cannot follow them.
std::optional<u32> method_with_shift_states(u32 method);

// The method of a host that asks for rscp/shortcut_many_converters, if it has one for the pair.
std::optional<u32> crude_method(const VEM_UC* incode, const VEM_UC* outcode);

// The page itself when the language has no other for it.
const VEM_UC* rscpaic__alt_in_codepage(const VEM_UC* code_page, VEM_UC language);
const VEM_UC* rscpaoc__alt_out_codepage(const VEM_UC* code_page, VEM_UC language);
