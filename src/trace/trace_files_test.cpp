#include "trace/trace_files.h"

#include <filesystem>
#include <fstream>
#include <iterator>
#include <thread>

#include "platform/test_folder.h"
#include "trace/trace_test_fixture.h"

namespace trace_files_test {

std::string content(const std::filesystem::path& path) {
  std::ifstream file(path);
  return {std::istreambuf_iterator<char>(file), {}};
}

class TraceFilesTest : public testing::Test {
 protected:
  std::u16string name(const char* file) const { return (folder / file).u16string(); }

  const TestFolder test_folder;
  const std::filesystem::path& folder = test_folder.path;
};

TEST_F(TraceFilesTest, first_file_sets_the_level_and_begins_with_a_header) {
  std::FILE* main = CTrcThrInit(name("main").c_str(), 1, 1);
  EXPECT_EQ(DpTrcGetLevel(), 1);
  std::FILE* second = CTrcThrInit(name("second").c_str(), 1, 3);
  EXPECT_EQ(DpTrcGetLevel(), 1);
  CTrcThrInitFp(second, 2);  // a stream of the caller's always does
  EXPECT_EQ(DpTrcGetLevel(), 2);
  const std::string rule(51, '-');
  EXPECT_EQ(content(folder / "main"), "\n" + rule + "\ntrc file: \"" + (folder / "main").string() +
                                          "\", trc level: 1, release: \"640\"\n" + rule + "\n");
  // Appending keeps what is there.
  CTrcClose(second);
  const auto length = content(folder / "second").size();
  CTrcClose(CTrcThrInit(name("second").c_str(), 0, 3));
  EXPECT_EQ(content(folder / "second").size(), 2 * length);
  CTrcClose(main);
}

TEST_F(TraceFilesTest, standard_error_stands_in_for_a_file_that_cannot_be_opened) {
  testing::internal::CaptureStderr();
  EXPECT_EQ(CTrcOpen(name("missing/file").c_str(), u"w"), stderr);
  EXPECT_EQ(CTrcOpen(nullptr, u"w"), stderr);
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              testing::StartsWith("*** ERROR => CTrcOpen: fopen " + folder.string()));
}

TEST_F(TraceTest, closing_a_stream_sends_everybody_to_the_main_file) {
  const DpHandle m = component(u'M');
  auto* other = new TestFile;
  std::thread worker([&] {
    CTrcThrInitFp(other->stream, 2);
    DpTrcHandle = other->stream;
    DpTrcBare(m, u"from the worker\n");
    EXPECT_EQ(other->written(), "M  from the worker\n");
    EXPECT_EQ(file.written(), "");
    // The stream goes away while this thread still uses it.
    std::thread([&] { CTrcClose(other->stream); }).join();
    DpTrcBare(m, u"again\n");
    DpTrcBare(DpTrcHandle, u"through the default handle\n");
    EXPECT_EQ(file.written(), "M  again\nthrough the default handle\n");
  });
  worker.join();
  delete other;
}

TEST_F(TraceTest, component_of_an_ended_thread_stays_usable) {
  DpHandle a = nullptr;
  std::thread([&] { a = component(u'A'); }).join();
  EXPECT_EQ(CTrcThrClose(a), -1);
  EXPECT_THAT(file.written(), testing::HasSubstr("CTrcThrClose: illegal handle\n"));
  DpTrcBare(a, u"text\n");
  DpLineLevel = 1;
  DpTrcBare(a, u"text\n");
  DpLineLevel = 2;
  EXPECT_EQ(file.written(), "A  text\n");
}

TEST_F(TraceTest, thread_closes_its_own_file_but_not_the_main_one) {
  const DpHandle m = component(u'M');
  EXPECT_EQ(CTrcThrClose(m), 0);
  DpTrcBare(m, u"still there\n");
  EXPECT_EQ(file.written(), "M  still there\n");
  TestFile own;
  CTrcThrInitFp(own.stream, 2);
  EXPECT_EQ(CTrcGetFile(m), own.stream);
  EXPECT_EQ(CTrcThrClose(m), 0);
  EXPECT_EQ(CTrcGetFile(m), file.stream);
  EXPECT_EQ(CTrcThrClose(file.stream), -1);
}

TEST(TraceFiles, closing_the_main_file_drops_all_components) {
  TestFile first, second;
  DpHandle a = nullptr, b = nullptr;
  CTrcThrInitFp(first.stream, 2);
  CTrcAddComp(u'A', &a, nullptr);
  CTrcClose(first.stream);
  testing::internal::CaptureStderr();
  DpTrcBare(a, u"late line\n");
  const std::string text = testing::internal::GetCapturedStderr();
  EXPECT_THAT(text, testing::StartsWith("ERROR => CTRC_IS_HANDLE2 != CTRC_IS_HANDLE\n"));
  EXPECT_THAT(text, testing::EndsWith("late line\n"));

  CTrcThrInitFp(second.stream, 2);
  CTrcClose(a);  // closes nothing: its file is gone already
  EXPECT_EQ(CTrcAddComp(u'B', &b, nullptr), 0);
  EXPECT_EQ(a, b);
  CTrcClose(second.stream);
}

TEST_F(TraceTest, handles_tell_what_stands_behind_them) {
  const struct {
    DpHandle hdl;
    std::FILE* stream;
    VEM_UC letter;
    i32 own_level, level;
  } cases[] = {
      {component(u'a'), file.stream, u'A', 1, 1},
      {file.stream, file.stream, 0, 0, 3},
      {nullptr, stderr, 0, 0, 3},
  };
  for (const auto& c : cases) {
    std::FILE* stream = nullptr;
    VEM_UC letter = u'?';
    i32 level = -1;
    CTrcGetHdlInfoShort(c.hdl, &stream, &letter, &level);
    EXPECT_EQ(std::tie(stream, letter, level), std::tie(c.stream, c.letter, c.own_level));
    EXPECT_EQ(CTrcGetLevel(c.hdl), c.level);
  }
}

}  // namespace trace_files_test
