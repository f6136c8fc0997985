// programs.h
// Two more ways to start a program than start_program (process.h), whose rules hold here too. Each
// operation answers 0, or an error in runtime numbers.
#pragma once

#include <span>
#include <string>

#include "platform/clocks.h"

namespace platform {

// Grows with each fork, on both sides of it: what was open before is another process's, too. The
// forks behind a program's start do not count.
u32 fork_count();
// Another in the child of such a fork.
u32 process_mark();
// The thread_mark of the one that has forked, as no other thread comes along into the child.
const void* forked_thread();

// A program whose standard output this process reads. When that has ended, its writes fail.
class PipedProgram {
 public:
  static constexpr i32 kTimeIsOver = -1;

  PipedProgram() = default;
  ~PipedProgram();
  PipedProgram(const PipedProgram&) = delete;
  PipedProgram& operator=(const PipedProgram&) = delete;

  i32 open_pipe();
  i32 start(std::span<const std::string> arguments, std::span<const std::string> variables);
  // Waits for some bytes; none are the end of the output. May also answer kTimeIsOver.
  i32 read(std::span<u8> buffer, const Deadline& deadline, u32* length);

 private:
  int ends_[2] = {-1, -1};
};

// A program whose process number is known before it runs. Unless it is resumed, it never does.
class HeldProgram {
 public:
  HeldProgram() = default;
  ~HeldProgram();
  HeldProgram(const HeldProgram&) = delete;
  HeldProgram& operator=(const HeldProgram&) = delete;

  i32 start(std::span<const std::string> arguments, std::span<const std::string> variables);
  u32 process_number() const { return process_number_; }
  i32 resume();  // only here a program turns out to be missing

 private:
  int link_ = -1;
  u32 process_number_ = 0;
};

}  // namespace platform
