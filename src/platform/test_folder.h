// test_folder.h
// An empty folder of the running test's own, which goes with everything in it at the test's end.
#pragma once

#include <filesystem>
#include <string>

#include "platform/platform.h"

class TestFolder {
 public:
  TestFolder() {
    std::filesystem::remove_all(path);  // of a crashed test that had this process number
    std::filesystem::create_directory(path);
  }
  ~TestFolder() { std::filesystem::remove_all(path); }
  TestFolder(const TestFolder&) = delete;
  TestFolder& operator=(const TestFolder&) = delete;

  const std::filesystem::path path = std::filesystem::temp_directory_path() /
                                     ("zop_test_" + std::to_string(platform::process_number()));
};
