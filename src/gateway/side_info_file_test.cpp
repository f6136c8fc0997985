#include "gateway/side_info_file.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <fstream>
#include <thread>
#include <vector>

#include "platform/test_folder.h"
#include "text/utf8.h"
#include "trace/error_record.h"
#include "trace/trace_test_fixture.h"

namespace side_info_file_test {

using namespace std::string_literals;

struct Wanted {
  u32 read(const VEM_UC* destination, const VEM_UC* file = nullptr, u8 keep_open = 0) {
    return ReadSideInfo(file, destination, table, keep_open, &error);
  }
  VEM_UC lu[5] = {}, gwserv[31] = {}, password[11] = {};
  u8 protocol = 0, qop = 0;
  u32 trace = 0, error = 0;
  GW_SI_PARAM table[7] = {
      {u"LU", 2, lu, 4, GW_SI_TEXT},
      {u"GWSERV", 6, gwserv, 30, GW_SI_TEXT},
      {u"SEC_PASSWORD", 12, password, 10, GW_SI_TEXT},
      {u"PROTOCOL", 8, &protocol, 7, GW_SI_CHARACTER},
      {u"QAP_QOP", 7, &qop, 7, GW_SI_DIGIT},
      {u"CPIC_TRACE", 10, &trace, 7, GW_SI_U32},
  };
};

class SideInfoFile : public TraceTest {
 protected:
  SideInfoFile() {
    std::ofstream(path) << "\xEF\xBB\xBF"
                        << "DEST=ONE\r\n  LU = hostname ; a comment\nLU=late\nPROTOCOL=I\n"
                           "SEC_PASSWORD=top-secret-word\nSec_Password=secret\nGWSERV=own\n"
                           "*DEST=HIDDEN\nQAP_QOP=9\n"
                           "DEST=COMMON_PART\nGWSERV=123456789012345678901234567890\n"
                           "CPIC_TRACE=3\nSEC_PASSWORD=secret\n"
                           "DEST=SRV_[5-9]\nLU=\"srv\"";
    platform::set_environment("SIDE_INFO", path.c_str());
  }
  ~SideInfoFile() override { gateway::forget_side_info(); }

  TestFolder folder;
  const std::filesystem::path path = folder.path / "sideinfo";
};

TEST_F(SideInfoFile, AnEntryWinsOverTheCommonPart) {
  Wanted one;
  ASSERT_EQ(one.read(u"ONE     "), 0u);
  EXPECT_EQ(one.lu, u"host"s);
  EXPECT_EQ(one.table[0].value_length, 8u);
  EXPECT_EQ(one.gwserv, u"own"s);
  EXPECT_EQ(one.table[1].from_common_part, 0);
  EXPECT_EQ(one.protocol, 'I');
  EXPECT_EQ(one.qop, 9);
  EXPECT_EQ(one.trace, 3u);
  EXPECT_EQ(one.table[5].from_common_part, 1);

  Wanted server;
  server.table[5].assigned = 1;
  ASSERT_EQ(server.read(u"SRV_07"), 0u);
  EXPECT_EQ(server.lu, u"srv"s);
  EXPECT_EQ(server.gwserv, u"12345678901234567890"s);
  EXPECT_EQ(server.trace, 0u);
  EXPECT_EQ(server.table[3].assigned, 0);
}

TEST_F(SideInfoFile, SaysWhatIsMissing) {
  Wanted wanted;
  EXPECT_EQ(wanted.read(u""), 24u);
  EXPECT_EQ(wanted.error, 775u);
  EXPECT_EQ(wanted.read(u"HIDDEN"), 20u);
  EXPECT_EQ(wanted.error, 472u);
  EXPECT_EQ(ErrGetFld(ERR_FLD_ERROR), u"no sideinfo entry HIDDEN   found"s);
  std::ofstream(path) << "DEST=PRODUCTI\nLU=test\nQAP_QOP=\n";
  EXPECT_EQ(wanted.read(u"PRODUCTION"), 0u);
  EXPECT_EQ(wanted.table[4].assigned, 0);
  EXPECT_EQ(wanted.read(u"PRODUCED"), 20u);
  EXPECT_EQ(wanted.read(u"ONE", std::u16string(400, u'n').c_str()), 20u);
  EXPECT_EQ(wanted.error, 451u);
  EXPECT_EQ(ErrGetFld(ERR_FLD_RC), u"451"s);
}

TEST_F(SideInfoFile, TellsHowToNameAFileThatItRefuses) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can make files of another user";
  platform::set_environment("SIDE_INFO", nullptr);
  std::filesystem::current_path(folder.path);
  constexpr uid_t kStranger = 65534;
  ASSERT_EQ(chown("sideinfo", kStranger, kStranger), 0);
  ASSERT_EQ(chmod(".", 0777), 0);
  EXPECT_EQ(Wanted().read(u"ONE"), 20u);
  EXPECT_EQ(ErrGetFld(ERR_FLD_ERROR),
            u"failed to open file sideinfo, which belongs to another user; SIDE_INFO may name it"s);
}

TEST_F(SideInfoFile, AFileThatIsKeptOpenIsReadFromItsStart) {
  EXPECT_EQ(Wanted().read(u"SRV_5", nullptr, 1), 0u);
  std::filesystem::remove(path);
  EXPECT_EQ(Wanted().read(u"ONE"), 0u);
  EXPECT_EQ(Wanted().read(u"ONE"), 20u);
}

TEST_F(SideInfoFile, TheCommonPartIsReadWhenTheFileCanBeOpenedAtLast) {
  EXPECT_EQ(Wanted().read(u"ONE", u"not there"), 20u);
  Wanted wanted;
  ASSERT_EQ(wanted.read(u"ONE"), 0u);
  EXPECT_EQ(wanted.trace, 3u);
}

TEST_F(SideInfoFile, ALineThatIsNoUtf8HidesNoOther) {
  std::ofstream(path) << "\xFF\nDEST=ONE\n# f\xFCr LU=no\nGWSERV=own ; caf\xE9\nQAP_QOP=9\n"
                         "DEST=ONE\xE4\nLU=else\n\xE4";
  Wanted wanted;
  ASSERT_EQ(wanted.read(u"ONE"), 0u);
  EXPECT_EQ(wanted.gwserv, u"own"s);
  EXPECT_EQ(wanted.qop, 9);
  EXPECT_EQ(wanted.lu, u""s);
}

TEST_F(SideInfoFile, NoPasswordReachesTheTrace) {
  DpTrcSetFile(file.stream);
  DpTrcSetLevel(3);
  EXPECT_EQ(Wanted().read(u"ONE"), 0u);
  EXPECT_EQ(Wanted().read(u"SRV_9"), 0u);
  const std::string trace = file.written();
  EXPECT_THAT(trace, testing::HasSubstr("assign SEC_PASSWORD=*** (from COMMON_PART)"));
  EXPECT_THAT(trace, testing::Not(testing::HasSubstr("secret")));
}

TEST_F(SideInfoFile, ThreadsReadAtOnce) {
  DpTrcSetLevel(0);
  std::vector<std::jthread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([] {
      for (int round = 0; round < 50; ++round) {
        Wanted wanted;
        ASSERT_EQ(wanted.read(u"SRV_6"), 0u);
        ASSERT_EQ(wanted.trace, 3u);
      }
    });
  }
}

TEST(SideInfoLines, ARangeServesTheNumbersWithinIt) {
  EXPECT_TRUE(GwIDestFound(u"SRV_07", u"SRV_[5-7]x"));
  EXPECT_TRUE(GwIDestFound(u"SRV_", u"SRV_[0-3]"));
  for (const VEM_UC* value : {u"SRV_[8-9]", u"SRV_[1-6]", u"SRX_[5-9]", u"SRV_[5-9", u"SRV_5-9]"}) {
    EXPECT_FALSE(GwIDestFound(u"SRV_07", value)) << *utf8_from_text(value);
  }
  EXPECT_FALSE(GwIDestFound(u"SRV_7x", u"SRV_[5-9]"));
  EXPECT_FALSE(GwIDestFound(u"7", u"[5-9]"));
}

TEST(SideInfoLines, SplitIntoKeyAndValue) {
  const std::pair<const VEM_UC*, const VEM_UC*> cases[] = {{u"\tA B = c=d \t e\n", u"A B|c=d"},
                                                           {u" # x=y", u"# x|y"},
                                                           {u"K=\"a b\" c", u"K|a b"},
                                                           {u"K=\n", u"K|"},
                                                           {u"#K=v", u""},
                                                           {u"no value", u""},
                                                           {u"", u""}};
  for (const auto& [line, halves] : cases) {
    VEM_UC key[32], value[32];
    EXPECT_EQ(GwISideInfoSplit(key, value, line) != 0 ? key + u"|"s + value : u"", halves);
  }
}

}  // namespace side_info_file_test
