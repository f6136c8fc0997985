#include "gateway/cpic_start_and_versions.h"

#include <gtest/gtest.h>

#include <string>

#include "gateway/conversation_table.h"
#include "gateway/cpic_setup.h"
#include "gateway/driver_services.h"
#include "platform/failing_allocations.h"

namespace cpic_start_and_versions_test {

i32 attach_as(std::u16string program) {
  VEM_UC* argv[] = {program.data(), nullptr};
  return CpicDllProcessAttach(argv);
}

TEST(CpicStart, OnlyTheFirstAttachCounts) {
  EXPECT_EQ(attach_as(u"/opt/first"), 1);
  EXPECT_EQ(attach_as(u"/opt/second"), 1);
  EXPECT_EQ(std::u16string(cpic::own_name().text), u"first");
}

TEST(CpicStart, ADetachGivesAllBackAndAllowsAnotherAttach) {
  i64 blocks = 0;
  for (int round = 0; round < 3; ++round) {
    blocks = heap_blocks_in_use();
    ASSERT_EQ(CpicDllProcessAttach(nullptr), 1);
    EXPECT_GT(cpic::conversation_count(), 0);
    CpicDllProcessDetach();
    EXPECT_EQ(cpic::conversation_count(), -1);
  }
  EXPECT_EQ(heap_blocks_in_use(), blocks);
}

TEST(CpicStart, TheOwnHostNameIsCutWithoutATerminator) {
  VEM_UC whole[256], cut[] = u"..";
  zop_cpix_own_host_name(whole, std::size(whole));
  zop_cpix_own_host_name(cut, 1);
  EXPECT_EQ(cut, (std::u16string{whole[0], u'.'}));
}

TEST(Versions, AreToldWithoutAStart) {
  EXPECT_EQ(ZopCheckVersionsOfUsedLibsU(), ZOP_OK);
  EXPECT_EQ(ZopGetVersionU(), 3u);
  u32 release = 0;
  ZopGetPatchLevelU(&release, nullptr, nullptr);
  EXPECT_EQ(release, 6400u);

  std::u16string text(400, u'.');
  ASSERT_EQ(ZopGetAllLibVersionsU(text.data(), 20), ZOP_OK);
  EXPECT_EQ(text.substr(0, 21), u"\nThis ZOP library be.");
  ASSERT_EQ(ZopGetAllLibVersionsU(text.data(), 400), ZOP_OK);
  EXPECT_EQ(std::u16string(text.c_str()),
            u"\nThis ZOP library belongs to the VEM Y/5 Release *** 640,0,46 UNICODE  *** MT-SL\n\n"
            u"Versions of VEM internal libraries:\n"
            u"  dptr:    2\n  ni  :   37\n  cpic:    3\n  zop :    3\n\n");
}

}  // namespace cpic_start_and_versions_test
