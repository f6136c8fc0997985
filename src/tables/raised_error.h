// raised_error.h
// For tests: what a runtime error tells its handler.
#pragma once

#include <string>
#include <vector>

#include "tables/runtime_error.h"

struct RaisedError {
  std::u16string function;
  std::u16string id;                       // empty: nothing was raised
  std::vector<std::u16string> parameters;  // as far as they are set
};

// Runs the work up to its end or its runtime error.
template <class Work>
RaisedError error_of(Work work) {
  const OxErrorHandler before =
      ox_zenukSetHandler([](const VEM_UC* function, const VEM_UC* error_id, u32, const VEM_UC*,
                            const VEM_UC* const* parameters, u32 count) {
        RaisedError error = {function, error_id, {parameters, parameters + count}};
        while (!error.parameters.empty() && error.parameters.back().empty()) {
          error.parameters.pop_back();
        }
        throw error;
      });
  RaisedError raised;
  try {
    work();
  } catch (const RaisedError& error) {
    raised = error;
  }
  ox_zenukSetHandler(before);
  return raised;
}
