// What leaves the built library is what its headers declare, no more and no less.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <regex>
#include <set>
#include <string>

namespace exports_test {

const std::filesystem::path kHeaders = ZOP_SOURCE_DIR "/include/zop";

std::string text_of(const std::filesystem::path& path) {
  std::ifstream file(path);
  return {std::istreambuf_iterator<char>(file), {}};
}

std::set<std::string> declared_functions() {
  std::string header;
  for (const auto& entry : std::filesystem::directory_iterator(kHeaders)) header += text_of(entry);
  header = std::regex_replace(header, std::regex(R"(/\*[^*]*\*+([^/*][^*]*\*+)*/|//[^\n]*)"), "");
  header = std::regex_replace(header, std::regex(R"((^|\n)#[^\n]*)"), "");

  // A type, a name and an opening bracket at the beginning of a declaration.
  const std::regex function(R"((^|[;{}])\s*(?!typedef|virtual)[A-Za-z_][\w\s*:]*[\s*](\w+)\s*\()");
  std::set<std::string> names;
  for (std::sregex_iterator match(header.begin(), header.end(), function), end; match != end;
       ++match) {
    names.insert((*match)[2]);
  }
  return names;
}

std::set<std::string> exported_symbols() {
  const auto library =
      std::filesystem::read_symlink("/proc/self/exe").replace_filename("libzop.so");
  const std::string command = "nm -D --defined-only --format=posix '" + library.string() + "'";
  std::set<std::string> names;
  std::FILE* output = popen(command.c_str(), "r");
  char name[1000];
  while (std::fscanf(output, "%999s%*[^\n]", name) == 1) names.insert(name);
  EXPECT_EQ(pclose(output), 0) << command;
  return names;
}

TEST(Exports, AreTheDeclaredFunctions) {
  const std::set<std::string> declared = declared_functions();
  EXPECT_THAT(declared, testing::Contains("ItCreateU"));
  EXPECT_EQ(exported_symbols(), declared);
}

TEST(Exports, AllComeWithTheOneHeader) {
  const std::string main_header = text_of(kHeaders / "zop.h");
  for (const auto& entry : std::filesystem::directory_iterator(kHeaders)) {
    const std::string name = entry.path().filename();
    if (name == "zop.h") continue;
    EXPECT_THAT(main_header, testing::HasSubstr("#include \"zop/" + name + "\""));
  }
}

}  // namespace exports_test
