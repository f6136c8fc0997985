#include "host/disk_utilities.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <string>

#include "platform/test_folder.h"

namespace disk_utilities_test {

TEST(DiskUtilities, FreeSpaceIsThatOfTheVolume) {
  const TestFolder folder;
  u32 kilobytes = 0;
  EXPECT_EQ(NTDiskFreeKB(folder.path.u16string().c_str(), &kilobytes), 1);
  EXPECT_GT(kilobytes, 0u);
  EXPECT_EQ(NTDiskFreeKB(u"\\missing\\file", &kilobytes), 1);          // of the root
  EXPECT_EQ(NTDiskFreeKB(u"\\\\proc\\self\\missing", &kilobytes), 1);  // of the share
  EXPECT_EQ(NTDiskFreeKB(u"\\\\proc\\missing\\file", &kilobytes), 0);
  EXPECT_EQ(NTDiskFreeKB(u"/missing/file", &kilobytes), 0);
}

TEST(DiskUtilities, NamesAreNewAndDirectoriesAreKnown) {
  const TestFolder folder;
  std::filesystem::current_path(folder.path);
  VEM_UC name[14];
  EXPECT_EQ(NTTempName(name), name);
  std::ofstream(std::filesystem::path(std::u16string(name))) << "x";
  EXPECT_NE(std::u16string(NTTempName(nullptr)), name);

  const std::u16string directory = folder.path.u16string();
  std::u16string copy(directory.size(), u'-');
  EXPECT_EQ(NTCheckDirectory(directory.c_str(), copy.data()), 0);
  EXPECT_EQ(std::ranges::count(copy, u'\\'), std::ranges::count(directory, u'/'));
  std::ranges::replace(copy, u'\\', u'/');
  EXPECT_EQ(copy, directory);
  EXPECT_EQ(NTCheckDirectory(name, copy.data()), 1);
  EXPECT_EQ(NTCheckDirectory(u"missing", copy.data()), 2);
}

}  // namespace disk_utilities_test
