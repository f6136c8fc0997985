#include "blocks/prefix_list.h"

#include <gtest/gtest.h>

#include <vector>

#include "text/test_output.h"

namespace prefix_list_test {

TEST(PrefixList, FindsTheNewestMatch) {
  std::vector<u64> memory(PtlCalcSize(3) / 8 + 1);
  const VEM_UC texts[] = u"XYX*QY";
  PtlList* list;
  ASSERT_EQ(PtlInit(memory.data(), texts, 3, 2, u'*', u'?', &list), BT_OK);
  u32 records[4];
  EXPECT_EQ(PtlDelete(list, 0), BT_EMPTY);
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(PtlInsert(list, texts + 2 * i, texts, &records[i]), BT_OK);
  }
  EXPECT_EQ(PtlInsert(list, texts, texts, &records[3]), BT_FULL);
  EXPECT_EQ(written_by([&](std::FILE* stream) { PtlDump(list, stream); }),
            "PTL: 3 keys.\n#  0  QY\n#  1  X*\n#  2  XY\n");
  u32 found;
  EXPECT_EQ(PtlFind(list, u"XY", &found), BT_OK);
  EXPECT_EQ(found, records[1]);
  EXPECT_EQ(PtlDelete(list, records[1]), BT_OK);
  EXPECT_EQ(PtlFind(list, u"XY", &found), BT_OK);
  EXPECT_EQ(found, records[0]);
  EXPECT_EQ(PtlFind(list, u"ZZ", &found), BT_NOT_FOUND);
  EXPECT_EQ(found, 0u);
}

}  // namespace prefix_list_test
