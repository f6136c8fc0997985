// end_process.h
// The one way in which the library ends the program that loaded it. It is for failures that no code
// can report; what a partner sends never leads here.
#pragma once

namespace platform {

enum class Ending {
  kExit,   // status 255; the program's exit handlers run and its streams are written
  kAbort,  // at once, by SIGABRT: for damaged state, on which nothing more should run
};

// Writes "zop: the process ends: <why>" to standard error and ends the process, never with status
// 0. The stack is not unwound. Needs no memory, and may be called while the process is ending.
[[noreturn]] void end_process(const char* why, Ending ending = Ending::kExit);

}  // namespace platform
