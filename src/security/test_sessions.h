// test_sessions.h
// For tests and fuzzers: sessions whose frames are strings in the hands of the test.
#pragma once

#include <string>

#include "security/frames.h"
#include "security/names_and_keys.h"
#include "security/protocol_engine.h"
#include "security/security_errors.h"
#include "security/sessions.h"

namespace session_test {

// What a call of the engine has handed out.
struct Step {
  i32 code = QAP_OK;
  std::string frame;  // for the partner
  std::string data;   // for the program
  bool done = false;
};

inline u32 type_of(const std::string& frame) { return static_cast<u8>(frame.at(8)); }

// As anybody can make it.
inline std::string forged(u32 type, std::string_view token = "", std::string_view data = "",
                          u16 flags = 0, const QapFields* fields = nullptr) {
  QAP_HDL nobody;
  QapBuf buffer;
  MakeFrame(&nobody, as_bytes(token), as_bytes(data), type, flags, fields, &buffer);
  return std::string(as_text(bytes_of(buffer)));
}

class Session {
 public:
  Session() { QapSessionInit(&handle); }
  ~Session() {
    if (handle != nullptr) QapSessionDone(&handle);
  }
  Session(const Session&) = delete;
  Session& operator=(const Session&) = delete;

  QAP_HDL* operator->() const { return handle; }
  operator QAP_HDL*() const { return handle; }

  Step output(std::string_view data) const {
    u8 done = 0;
    const u8* frame = nullptr;
    u32 length = 0;
    const i32 code = QapProcessOutput(handle, data.data(), static_cast<i32>(data.size()), &done,
                                      &frame, &length);
    return {code, std::string(frame, frame + length), "", done != 0};
  }

  Step input(std::string_view frames) const {
    const u8 *data = nullptr, *frame = nullptr;
    u32 data_length = 0, length = 0;
    const i32 code = QapProcessInput(handle, frames.data(), static_cast<i32>(frames.size()), &data,
                                     &data_length, &frame, &length);
    return {code, std::string(frame, frame + length), std::string(data, data + data_length)};
  }

  QAP_HDL* handle = nullptr;
};

// Carries data from one to the other as a conversation does, and tells what has happened:
// "INIT ACCEPT DATA_WRAP=hello", or with the name of the first error at the end. A side that would
// wait for a frame that never comes is "stuck".
inline std::string carry(const Session& from, const Session& to, std::string_view data = "hello") {
  std::string story;
  for (int round = 0; round < 10; ++round) {
    const Step sent = from.output(data);
    Step step = sent;
    bool at_sender = true;
    for (; step.code == QAP_OK && !step.frame.empty(); at_sender = !at_sender) {
      story += QapPFrameTypeName(type_of(step.frame));
      step = (at_sender ? to : from).input(step.frame);
      story += step.data.empty() ? " " : "=" + step.data;
    }
    if (step.code != QAP_OK) return story + QapErrName(step.code);
    if (sent.done) return story;
    if (!at_sender) break;
  }
  return story + "stuck";
}

}  // namespace session_test
