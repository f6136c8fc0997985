// raise.h
// How code raises a runtime error (runtime_error.h): its id, then up to nine parameters, each an
// integer (reported in decimal) or a 16-bit text. Function, line and file are filled in.
//
//   OX_RAISE(u"ITAB_DELETE_LIST_BAD_INDEX", position, line);
//
// A helper that raises in the name of the operation which the application knows says so:
//
//   OX_RAISE_AS(u"ox_tdellist", u"ITAB_DELETE_LIST_BAD_INDEX", position, line);
//
// Neither needs memory to get there. A parameter in another format is set with ox_zenukPar before;
// an empty text in its position leaves it as it is.
#pragma once

#include <concepts>
#include <initializer_list>

#include "tables/runtime_error.h"

#define OX_RAISE(error_id, ...) OX_RAISE_AS(__func__, error_id, __VA_ARGS__)
#define OX_RAISE_AS(function, error_id, ...) \
  tables::raise(function, error_id, __FILE__, __LINE__, {__VA_ARGS__})

// The kind of memory that errors about exhausted storage name.
inline constexpr VEM_UC kSessionMemory[] = u"Session memory";

namespace tables {

struct ErrorParameter {
  ErrorParameter(const VEM_UC* value) : text(value) {}
  ErrorParameter(std::signed_integral auto value) : number(value), is_signed(true) {}
  ErrorParameter(std::unsigned_integral auto value) : number(value) {}

  const VEM_UC* text = nullptr;
  u64 number = 0;
  bool is_signed = false;
};

[[noreturn]] void raise(const VEM_UC* function, const VEM_UC* error_id, const char* file, u32 line,
                        std::initializer_list<ErrorParameter> parameters);
[[noreturn]] void raise(const char* function, const VEM_UC* error_id, const char* file, u32 line,
                        std::initializer_list<ErrorParameter> parameters);

}  // namespace tables
