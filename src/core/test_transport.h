// test_transport.h
// For tests of everything that stands on connections: the transports of test_drivers.h, and a
// fixture in which the library counts as started and writes its files into a folder of the test's
// own. Names and settings are read once a process, so each test needs a process of its own.
#pragma once

#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "core/settings.h"
#include "core/test_drivers.h"
#include "platform/test_folder.h"

class ConnectionTest : public testing::Test {
 protected:
  ConnectionTest() {
    platform::set_environment("ZOP_TRACE_DIR", folder.path.c_str());
    zop_settings.initialized = true;
  }
  ~ConnectionTest() override { ox_zopfree(0, u"test", __LINE__); }

  // What has been written so far, by all threads.
  std::string error_file() const { return files_named("dev_zop"); }
  std::string trace_file() const { return files_named("zop", "zopstx"); }
  std::string statistics_file() const { return files_named("zopstx"); }

  static bool contains(std::string_view text, std::string_view part) {
    return text.find(part) != text.npos;
  }
  static ZopCntl& block_of(ZOP_HANDLE handle) { return *zop_get_cntl_any(handle); }
  static LastError& last_error() { return zop_get_globals()->last; }

  TestFolder folder;

 private:
  std::string files_named(std::string_view start, std::string_view but_not = "/") const {
    std::ostringstream text;
    for (const auto& entry : std::filesystem::directory_iterator(folder.path)) {
      const std::string name = entry.path().filename();
      if (name.starts_with(start) && !name.starts_with(but_not) && entry.file_size() != 0) {
        text << std::ifstream(entry.path()).rdbuf();
      }
    }
    return text.str();
  }
};
