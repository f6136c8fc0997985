// test_mechanisms.h
// For tests and fuzzers: the test mechanism (stand_in/test_mechanism.h) as the library that the
// layer's next start loads, and what the layer traces. Real Kerberos is stand_in/kerberos_realm.h.
//
//   const LoadedMechanism mechanism;
//   mechanism->legs = 3;
//   ASSERT_EQ(start_security(), QAP_OK);
#pragma once

#include <cstdio>
#include <stdexcept>
#include <string>

#include "platform/libraries.h"
#include "security/secure_layer_start.h"
#include "security/security_trace.h"
#include "stand_in/test_mechanism.h"

// Keeps the library loaded, so that its settings outlast the layer's starts and stops.
class LoadedMechanism {
 public:
  explicit LoadedMechanism(const char* name = stand_in::kPlainMechanism)
      : library_(platform::open_library(name)) {
    if (library_ == nullptr) throw std::runtime_error(platform::last_system_error_text());
    settings_ = static_cast<stand_in::TestMechanism*>(
        platform::library_function(library_, "test_mechanism"));
    QapSetParam(QAP_PARAM_LIBRARY, name, 0);
  }
  ~LoadedMechanism() {
    if (qap.initialised) QapDone();
    platform::close_library(library_);
  }
  LoadedMechanism(const LoadedMechanism&) = delete;
  LoadedMechanism& operator=(const LoadedMechanism&) = delete;

  stand_in::TestMechanism* operator->() const { return settings_; }

 private:
  void* const library_;
  stand_in::TestMechanism* settings_;
};

// QAPERR_NO_SEC for a start that leaves the layer inactive.
inline i32 start_security(i32 program_type = QAP_PROGRAM_CLIENT, const char* ini_file = nullptr) {
  u8 available = false;
  const i32 code = QapInit(program_type, ini_file, &available, nullptr);
  return code == QAP_OK && !available ? QAPERR_NO_SEC : code;
}

// Of a Kerberos name.
inline std::string acl_key(std::string_view name) {
  return std::string("\0\2", 2) + stand_in::exported_name(name);
}

// Turns the trace on and collects the layer's lines.
class SecurityTrace {
 public:
  explicit SecurityTrace(i32 level) {
    QapSetTraceFile(stream_);
    DpTraceLevel = level;
  }
  ~SecurityTrace() {
    DpTraceLevel = 0;
    QapSetTraceFile(nullptr);
    std::fclose(stream_);
  }
  SecurityTrace(const SecurityTrace&) = delete;
  SecurityTrace& operator=(const SecurityTrace&) = delete;

  // Since this was last asked, and without thread tags.
  std::string written() {
    std::string text;
    std::fseek(stream_, read_, SEEK_SET);
    for (int byte; (byte = std::fgetc(stream_)) != EOF;) text += static_cast<char>(byte);
    read_ = std::ftell(stream_);
    for (std::size_t tag = 0; (tag = text.find("[Thr ", tag)) != std::string::npos;) {
      text.erase(tag, text.find("] ", tag) + 2 - tag);
    }
    return text;
  }

 private:
  std::FILE* const stream_ = std::tmpfile();
  long read_ = 0;
};
