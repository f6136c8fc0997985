// front_end_answer.h
// How a front end says whether it has started: "ZOP_OK", "ZOP_OK." with a connect string, or
// "ZOP_ERROR=" with a message, in 16-bit or 8-bit text. It says so on its standard output, or in
// shared memory that is named for its process number or for an id.
//
// A message has room for ZOP_GUI_MESSAGE_UNITS, a connect string for ZOP_GUI_CONNECT_UNITS; what is
// longer is cut. All of this may throw std::bad_alloc.
#pragma once

#include <memory>
#include <span>
#include <string>

#include "text/formatted_text.h"
#include "text/record_texts.h"
#include "zop/front_end.h"

constexpr u32 kPipedAnswerBytes = 272;
constexpr u32 kSharedAnswerBytes = 2048;

enum FrontEndResult : i32 { kFrontEndRefused = -1, kFrontEndStarted = 0, kFrontEndFailed = 1 };

// Up to a terminator or the end of the bytes.
std::u16string zop_gui_answer_text(std::span<const u8> answer);

// An answer of no known form is a failure that leaves the message alone.
FrontEndResult zop_gui_read_result(VEM_UC* message, VEM_UC* connect_string,
                                   std::span<const u8> answer);

// A message that ends with the number of the system's error.
template <class... A>
void zop_gui_error(VEM_UC* message, i32 error, Format<A...> format, A... arguments) {
  VEM_UC text[ZOP_GUI_MESSAGE_UNITS];
  snprintfTruncU16(text, std::size(text), format, arguments...);
  snprintfTruncU16(message, ZOP_GUI_MESSAGE_UNITS, u"%s / WIN32 error code %lu.", text, error);
}

// ---- Shared memory ------------------------------------------------------------------------------

// "/OWNER_WORD". Whoever comes first makes it, and it goes with the last who has it open.
class SharedBlock {
 public:
  SharedBlock(TextView owner, TextView word, u32 size);
  ~SharedBlock();
  SharedBlock(const SharedBlock&) = delete;
  SharedBlock& operator=(const SharedBlock&) = delete;

  i32 error() const { return error_; }  // of the opening: 0, or a SystemError
  std::span<u8> bytes();                // empty when it cannot be mapped

 private:
  const std::string name_;
  const u32 size_;
  i32 memory_ = 0;
  i32 error_ = 0;
  void* address_ = nullptr;
};

// The place of an answer, and a semaphore of at most 1 that tells when it is there.
class AnswerPlace {
 public:
  explicit AnswerPlace(TextView owner);

  bool give(TextView answer);
  bool try_take();  // never waits

  SharedBlock semaphore;
  SharedBlock mapping;
};

std::u16string zop_gui_process_owner(u32 process_number);

// ---- The front end's side. Those that answer an i32 answer 0, or 1 when nothing was said --------

// The bytes, if any, become the connect string as hexadecimal digits.
i32 zop_gui_signal_ok(const u8* bytes, u32 count);
i32 zop_gui_signal_ok_id(const u8* bytes, u32 count, const VEM_UC* id);

// Writes kPipedAnswerBytes. The message may be null.
i32 zop_gui_answer_stdout(VEM_UC* message, const VEM_UC* answer);
template <class... A>
i32 zop_gui_answer_stdout_fmt(VEM_UC* message, Format<A...> format, A... arguments) {
  VEM_UC answer[kPipedAnswerBytes / sizeof(VEM_UC)];
  snprintfTruncU16(answer, std::size(answer), format, arguments...);
  return zop_gui_answer_stdout(message, answer);
}

std::u16string zop_gui_hex(const u8* bytes, u32 count);
