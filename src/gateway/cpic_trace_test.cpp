#include "gateway/cpic_trace.h"

#include <gtest/gtest.h>

#include <fstream>

#include "gateway/cpic_codes.h"
#include "gateway/program_arguments.h"
#include "platform/test_folder.h"

namespace cpic_trace_test {

class CpicTrace : public testing::Test {
 protected:
  CpicTrace() { platform::set_environment("CPIC_TRACE_DIR", folder.path.c_str()); }
  bool file_holds(const std::string& part) const {
    std::ifstream file(folder.path / name);
    return std::string(std::istreambuf_iterator<char>(file), {}).find(part) != std::string::npos;
  }
  TestFolder folder;
  std::string name = "CPICTRC" + std::to_string(platform::process_number());
};

TEST_F(CpicTrace, AZeroInTheEnvironmentDecidesAgainstLaterLevels) {
  platform::set_environment("CPIC_TRACE", "0");
  CpicTrcInit(true, true, 2, false, u"first");
  CpicTrcInit(false, true, 2, true, u"second");
  EXPECT_EQ(DpTrcGetLevel(), 0);
  EXPECT_TRUE(std::filesystem::is_empty(folder.path));
}

TEST_F(CpicTrace, StaysOpenToALevelUntilACallMarksItDone) {
  i32 level;
  CpicTrcInit(true, true, 0, false, u"first");
  EXPECT_EQ(CpicTrcGetLevel(&level), CM_PRODUCT_SPECIFIC_ERROR);
  CpicTrcInit(true, true, 1, true, u"second");
  CpicTrcInit(true, true, 3, true, u"third");
  EXPECT_EQ(CpicTrcGetLevel(&level), CM_OK);
  EXPECT_EQ(level, 1);
  EXPECT_TRUE(file_holds("opened by second"));
}

TEST_F(CpicTrace, AnArgumentWinsOverTheEnvironment) {
  platform::set_environment("CPIC_TRACE", "0");
  const VEM_UC* const argv[] = {u"server", u"CPIC_TRACE=2", nullptr};
  VEM_CMACCP(argv);
  EXPECT_EQ(CpicTrcOpen(u"another", u"test"), DpTrcGetFile());
  EXPECT_TRUE(file_holds("VEM_CMACCP(..)"));
  EXPECT_TRUE(file_holds("CpicTrcOpen: trace already initialized"));
}

TEST_F(CpicTrace, TheSideInfoFileCanSwitchItOn) {
  std::ofstream(folder.path / "sides") << "DEST=A\nCPIC_TRACE=2\nCPIC_TRACE=3\n";
  platform::set_environment("SIDE_INFO", (folder.path / "sides").c_str());
  CMSetCPICTrace();
  EXPECT_EQ(DpTrcGetLevel(), 2);
  EXPECT_TRUE(file_holds("opened by CMSetCPICTrace"));
}

TEST_F(CpicTrace, AProgramCanDecideAgainstTheEnvironment) {
  platform::set_environment("CPIC_TRACE", "3");
  EXPECT_EQ(CpicTrcSetDone(), CM_OK);
  cpic::set_trace_up(u"later");
  EXPECT_EQ(DpTrcGetLevel(), 0);
  EXPECT_TRUE(std::filesystem::is_empty(folder.path));
}

TEST_F(CpicTrace, AProgramCanNameTheFile) {
  name = "own";
  EXPECT_EQ(VEM_CMTRACE(1, u"own"), CM_OK);
  i32 level = 0;
  EXPECT_EQ(CpicTrcGetLevel(&level), CM_OK);
  EXPECT_EQ(level, 1);
  DpHandle file = nullptr;
  EXPECT_EQ(CpicTrcGetFile(nullptr), CM_PARAMETER_ERROR);
  ASSERT_EQ(CpicTrcGetFile(&file), CM_OK);
  DpTrc(file, u"a line of its own\n");
  EXPECT_TRUE(file_holds("opened by VEM_CMTRACE"));
  EXPECT_TRUE(file_holds("a line of its own"));
}

}  // namespace cpic_trace_test
