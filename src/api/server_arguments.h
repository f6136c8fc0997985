// server_arguments.h
// What a server's command line says. Nothing here writes into an argument.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "api/protection_wish.h"
#include "core/open_records.h"
#include "text/record_texts.h"

using Arguments = std::span<const VEM_UC* const>;
Arguments arguments_of(const VEM_UC* const* argv);  // up to its null; the vector may be missing

enum AcceptKind : i32 {
  kStartedByGateway = 0,  // there are arguments, but none for a registration
  kToRegister = 1,
  kWrongOption = 2,  // one is missing or too long; the thread's message says which
};
// Fills the zeroed record from -a, -g, -x, -t, -S, -Q and -L.
AcceptKind zop_accept_check_argv(const VEM_UC* const* argv, ZopRegistration* registration);

// What -S, -Q and -L ask for, and arguments like "QAP_MODE=1". Points into them. False, with the
// thread's message, for an option without its value, and a mode that is none. Beside a destination
// only options count that clearly ask for it: others, such as -Sales, belong to the program.
bool take_wish(Arguments arguments, ProtectionWish* wish, bool beside_destination = true);

// The value of the option at *index: the rest of that argument, or else the next one, to which
// *index then moves. Null when there is none.
const VEM_UC* take_option_value(Arguments arguments, std::size_t* index);

// Arguments of the library's own, and the vector over them. All three may throw std::bad_alloc.
class OwnArguments {
 public:
  // The program's name, and all that are no options: their services as ports, and the keywords of
  // protection in upper case.
  static OwnArguments for_gateway(Arguments arguments);
  // "Dummy", and the pieces between blanks and tabs. A pair of double quotes keeps blanks.
  static OwnArguments of_command_line(TextView line);

  VEM_UC** argv();  // good as long as this object

 private:
  std::vector<std::u16string> texts_;
  std::vector<VEM_UC*> vector_;
};
