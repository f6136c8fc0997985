// trace_test_fixture.h
// Tests of the developer trace read what it wrote to files of their own, at a time that stands
// still until they move it.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>
#include <string>

#include "platform/platform.h"
#include "trace/trace.h"
#include "trace/trace_components.h"
#include "trace/trace_files.h"

// A file to trace to; the trace closes it.
class TestFile {
 public:
  std::FILE* const stream = std::tmpfile();

  // What has been written since this was last asked.
  std::string written() {
    std::string text;
    std::fseek(stream, read_, SEEK_SET);
    for (int byte; (byte = std::fgetc(stream)) != EOF;) text += static_cast<char>(byte);
    read_ = std::ftell(stream);
    return text;
  }

 private:
  long read_ = 0;
};

class TraceTest : public testing::Test {
 protected:
  TraceTest() {
    platform::set_environment("TZ", "UTC");
    tzset();
    platform::services.wall_clock_ns = [] { return i64{now} * 1'000'000'000; };
    CTrcThrInitFp(file.stream, 2);
    DpTrcTime(file.stream);  // so that the tests' lines come without one
    file.written();
  }
  ~TraceTest() override {
    DpTraceLevel = 0;
    CTrcClose(file.stream);
  }

  static DpHandle component(VEM_UC letter) {
    DpHandle hdl = nullptr;
    EXPECT_EQ(CTrcAddComp(letter, &hdl, nullptr), 0);
    return hdl;
  }

  static inline std::time_t now = 1'709'208'000;  // Thu Feb 29 12:00:00 2024
  TestFile file;
  const std::string tag = "[Thr " + std::to_string(platform::thread_number()) + "] ";
};
