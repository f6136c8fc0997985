#include "host/directory_streams.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <filesystem>
#include <fstream>
#include <set>
#include <string>

#include "platform/test_folder.h"

namespace directory_streams_test {

TEST(DirectoryStreams, GiveEveryName) {
  const TestFolder folder;
  std::filesystem::create_directory(folder.path / u"f\u00e4cher");
  std::ofstream(folder.path / "file") << "x";

  DirectoryStream* const stream = NTOpenDir(folder.path.u16string().c_str());
  ASSERT_NE(stream, nullptr);
  std::set<std::u16string> names;
  while (const DirectoryEntry* entry = NTReadDir(stream)) {
    names.emplace(entry->name, entry->name_length);
  }
  EXPECT_EQ(errno, 0);
  EXPECT_EQ(names, (std::set<std::u16string>{u".", u"..", u"file", u"f\u00e4cher"}));
  EXPECT_EQ(NTCloseDir(stream), 0);

  EXPECT_EQ(NTOpenDir((folder.path / "file").u16string().c_str()), nullptr);
  EXPECT_EQ(errno, ENOTDIR);
  EXPECT_EQ(NTOpenDir((folder.path / "none").u16string().c_str()), nullptr);
  EXPECT_EQ(errno, ENOTDIR);
  EXPECT_EQ(NTOpenDir(nullptr), nullptr);
  EXPECT_EQ(errno, EFAULT);
}

}  // namespace directory_streams_test
