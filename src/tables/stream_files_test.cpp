#include "tables/stream_files.h"

#include <gtest/gtest.h>

#include <string>

#include "platform/failing_allocations.h"
#include "tables/scarce_memory.h"

namespace stream_files_test {

std::string pattern(u32 length) {
  std::string bytes(length, 0);
  for (u32 i = 0; i < length; ++i) bytes[i] = static_cast<char>(i % 251);
  return bytes;
}

class StreamFiles : public testing::Test {
 protected:
  using Read = std::pair<i32, std::string>;

  StreamFiles() { EXPECT_EQ(VEMIsCreateU(0, 0, &file), VEMIS_OK); }
  ~StreamFiles() override { VEMIsCloseU(file); }

  i32 write(const std::string& bytes) { return VEMIsWriteU(file, bytes.data(), bytes.size()); }
  Read read(u32 count) {
    std::string bytes(count, 0);
    const i32 code = VEMIsReadU(file, bytes.data(), count, &count);
    return {code, bytes.substr(0, count)};
  }
  i32 seek(i32 origin, i32 offset) { return VEMIsSeekU(file, origin, offset, &position); }
  u32 tell() {
    EXPECT_EQ(VEMIsTellU(file, &position), VEMIS_OK);
    return position;
  }

  VEMIsHandle* file;
  u32 position = 99;
};

TEST_F(StreamFiles, TheEndComesWithTheLastBytesAndStaysUntilASeek) {
  EXPECT_EQ(read(5), Read(VEMIS_END, ""));
  EXPECT_EQ(seek(VEMIS_FROM_START, 1), VEMIS_END);
  EXPECT_EQ(seek(VEMIS_FROM_START, 0), VEMIS_OK);
  write("0123456789");
  seek(VEMIS_FROM_START, 0);
  EXPECT_EQ(read(100), Read(VEMIS_END, "0123456789"));
  EXPECT_EQ(tell(), 10u);
  seek(VEMIS_FROM_CURSOR, -4);
  EXPECT_EQ(position, 6u);
  EXPECT_EQ(read(4), Read(VEMIS_OK, "6789"));
}

TEST_F(StreamFiles, EndsExactlyWithAFullLine) {
  write(pattern(2048));
  EXPECT_EQ(tell(), 2048u);
  EXPECT_EQ(seek(VEMIS_FROM_END, -1024), VEMIS_OK);
  EXPECT_EQ(read(1024), Read(VEMIS_OK, pattern(2048).substr(1024)));
  EXPECT_EQ(read(1), Read(VEMIS_END, ""));
}

TEST_F(StreamFiles, OverwritesAcrossLines) {
  write(pattern(1500));
  seek(VEMIS_FROM_START, 1000);
  write(std::string(100, 'x'));
  EXPECT_EQ(tell(), 1100u);
  seek(VEMIS_FROM_START, 0);
  EXPECT_EQ(read(2000), Read(VEMIS_END, pattern(1500).replace(1000, 100, 100, 'x')));
}

TEST_F(StreamFiles, WrongArgumentsChangeNothing) {
  write("abc");
  EXPECT_EQ(seek(VEMIS_FROM_END, 1), VEMIS_BAD_ARGUMENT);
  EXPECT_EQ(seek(3, 0), VEMIS_BAD_ARGUMENT);
  EXPECT_EQ(seek(-1, 0), VEMIS_BAD_ARGUMENT);
  EXPECT_EQ(seek(VEMIS_FROM_START, 4), VEMIS_END);
  EXPECT_EQ(seek(VEMIS_FROM_CURSOR, -4), VEMIS_END);
  EXPECT_EQ(VEMIsWriteU(file, nullptr, 0), VEMIS_OK);
  EXPECT_EQ(VEMIsWriteU(file, nullptr, 1), VEMIS_BAD_ARGUMENT);
  EXPECT_EQ(VEMIsReadU(file, nullptr, 0, &position), VEMIS_OK);
  EXPECT_EQ(VEMIsReadU(file, &position, 1, nullptr), VEMIS_BAD_ARGUMENT);
  EXPECT_EQ(position, 99u);
  EXPECT_EQ(tell(), 3u);

  EXPECT_EQ(VEMIsWriteU(nullptr, "a", 1), VEMIS_NO_HANDLE);
  EXPECT_EQ(VEMIsReadU(nullptr, &position, 1, &position), VEMIS_NO_HANDLE);
  EXPECT_EQ(VEMIsSeekU(nullptr, 0, 0, &position), VEMIS_NO_HANDLE);
  EXPECT_EQ(VEMIsTellU(nullptr, &position), VEMIS_BAD_ARGUMENT);
  EXPECT_EQ(VEMIsSeek(nullptr, 0, 0, &position), VEMIS_BAD_ARGUMENT);
}

TEST_F(StreamFiles, CanBeClearedAndOpenedAgain) {
  write("abc");
  EXPECT_EQ(VEMIsReopen(file), VEMIS_OK);
  EXPECT_EQ(tell(), 3u);
  VEMIsClear(file);
  EXPECT_FALSE(VEMIsIsOpen(file));
  EXPECT_EQ(write("a"), VEMIS_WRITE_ERROR);
  EXPECT_EQ(read(1), Read(VEMIS_READ_ERROR, ""));
  EXPECT_EQ(VEMIsReopen(file), VEMIS_OK);
  EXPECT_TRUE(VEMIsIsOpen(file));
  EXPECT_EQ(read(1), Read(VEMIS_END, ""));
}

TEST_F(StreamFiles, AStreamThatCannotGrowKeepsWhatItHas) {
  const std::string bytes = pattern(3'000'000);
  write(bytes.substr(0, 5000));
  {
    const ScarceMemory memory(0);
    EXPECT_EQ(write(bytes.substr(5000)), VEMIS_WRITE_ERROR);
  }
  const u32 length = tell() + 9000;
  EXPECT_GE(length, 14'000u);
  EXPECT_EQ(write(bytes.substr(tell(), 9000)), VEMIS_OK);
  seek(VEMIS_FROM_START, 0);
  EXPECT_TRUE(read(length + 1) == Read(VEMIS_END, bytes.substr(0, length)));
}

TEST(StreamFilesWithoutMemory, AnswerWithACode) {
  EXPECT_TRUE(survives_failing_allocations(
      [] {
        VEMIsHandle* file;
        i32 code = VEMIsCreateU(0, 0, &file);
        if (code == VEMIS_OK) code = VEMIsWriteU(file, "abc", 3);
        VEMIsCloseU(file);
        return code;
      },
      VEMIS_OK, {VEMIS_NO_MEMORY, VEMIS_WRITE_ERROR}));
}

}  // namespace stream_files_test
