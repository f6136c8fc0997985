#include "api/service_hooks.h"
#include "api/test_library.h"
#include "call/table_deltas.h"
#include "compression/compressor_lock.h"
#include "zop/zop.h"

namespace library_settings_test {

using LibrarySettings = LibraryTest;

TEST_F(LibrarySettings, AShortSystemCodePageKeepsTheRestOfTheOld) {
  static std::u16string told;
  zop_service_hooks.code_page_changed = [](const VEM_UC* page) { told += page; };
  EXPECT_EQ(ZopSetSystemCodePageU(u"41"), ZOP_OK);
  for (const VEM_UC* bad : {u"", u"41030", static_cast<const VEM_UC*>(nullptr)}) {
    EXPECT_EQ(ZopSetSystemCodePageU(bad), ZOP_INVALID_PARAMETER);
  }
  EXPECT_EQ(zop_settings.system_code_page.get(), code_page_of(u"4100"));
  EXPECT_EQ(told, u"41");
}

TEST_F(LibrarySettings, TheReplacementIsDecimalAndHoldsForLaterConnections) {
  ZopSetParameterU(u"zop_repl_char", u"42");
  ZopSetParameterU(u"zop_repl_char", u"*");
  ZopSetParameterU(u"zop_repl_char", nullptr);
  ZopSetParameterU(u"ZOP_REPL_CHAR", u"43");
  ZopSetParameterU(nullptr, u"44");
  ScriptedTransport transport;
  EXPECT_EQ(block_of(transport.open()).conversion.replacement, u32{'*'});
}

TEST_F(LibrarySettings, TablesTakeTheProgramsMemory) {
  static int blocks;
  const ZOP_ENV environment = {.allocate = [](void* block, u32 bytes) -> void* {
    blocks += (block == nullptr) - (bytes == 0);
    if (bytes != 0) return std::realloc(block, bytes);
    std::free(block);
    return nullptr;
  }};
  ZopEnvironmentU(&environment);
  ZopEnvironmentU(nullptr);
  u32 before[4], after[4];
  EXPECT_EQ(ZopIoCtlU(0, ZOP_IOCTL_MEMORY_IN_USE, 0, nullptr, 16, before), ZOP_OK);
  const ITAB_H table = ItCreateU(u"T", 4, 0, 0);
  EXPECT_EQ(ZopIoCtlU(0, ZOP_IOCTL_MEMORY_IN_USE, 0, nullptr, 16, after), ZOP_OK);
  EXPECT_EQ(blocks, 1);
  EXPECT_EQ(after[0], before[0] + 1);
  EXPECT_GT(after[2], before[2] + 1);
  ItDeleteU(table);
  EXPECT_EQ(blocks, 0);
}

TEST_F(LibrarySettings, AControlWritesNothingBeyondItsOutput) {
  const struct {
    u32 code;
    i32 length;
    ZOP_RC rc;
  } cases[] = {
      {0, 4, ZOP_CALL_NOT_SUPPORTED},
      {1, 4, ZOP_CALL_NOT_SUPPORTED},
      {3, 0, ZOP_FAILURE},
      {3, -1, ZOP_FAILURE},
      {4, 3, ZOP_FAILURE},
      {5, 3, ZOP_FAILURE},
      {6, 3, ZOP_CALL_NOT_SUPPORTED},
      {7, 15, ZOP_FAILURE},
      {8, 4, ZOP_CALL_NOT_SUPPORTED},
      {9, 4, ZOP_FAILURE},
  };
  for (const auto& [code, length, rc] : cases) {
    Bytes bytes(20, 0xEE), expected = bytes;
    std::fill_n(expected.begin(), length, 0);
    EXPECT_EQ(ZopIoCtlU(0, code, length, bytes.data(), length, bytes.data()), rc) << code;
    EXPECT_EQ(bytes, expected) << code;
  }
}

TEST_F(LibrarySettings, ControlsReachWhatTheySet) {
  ScriptedTransport transport;
  const ZOP_HANDLE handle = transport.open();
  for (const char mark : {'X', ' '}) {
    char traced;
    ZopSetTraceU(handle, mark == 'X');
    EXPECT_EQ(ZopIoCtlU(handle, ZOP_IOCTL_IS_TRACED, 0, nullptr, 1, &traced), ZOP_OK);
    EXPECT_EQ(traced, mark);
  }

  u32 value = 5;
  EXPECT_EQ(ZopIoCtlU(0, ZOP_IOCTL_DELTA_COMPACTION, 4, &value, 0, nullptr), ZOP_OK);
  EXPECT_EQ(delta_compaction, 5u);

  zop_set_ioctl_hook([](ZOP_HANDLE, u32 code, i32, void*, i32, void*) -> ZOP_RC { return code; });
  EXPECT_EQ(ZopIoCtlU(0, ZOP_IOCTL_FRONT_END_2, 0, nullptr, 0, nullptr), 2);

  static std::string locking;
  void (*const lock)(i32) = [](i32 on) { locking += on ? '(' : ')'; };
  EXPECT_EQ(ZopIoCtlU(0, ZOP_IOCTL_COMPRESSOR_LOCK, 8, reinterpret_cast<void*>(lock), 0, nullptr),
            0);
  { const CompressionHandle taken; }
  EXPECT_EQ(locking, "()()");
}

}  // namespace library_settings_test
