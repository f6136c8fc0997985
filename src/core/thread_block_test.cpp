#include "core/thread_block.h"

#include <thread>

#include "core/test_transport.h"
#include "core/text_conversion.h"
#include "core/trace_files.h"
#include "platform/failing_allocations.h"
#include "tables/raised_error.h"

namespace thread_block_test {

using ThreadBlock = ConnectionTest;

TextView message() { return zop_get_message(); }

TEST_F(ThreadBlock, EachThreadKeepsItsOwn) {
  zop_set_message_quiet(u"mine");
  ZopThreadGlobals* const own = zop_get_globals();
  std::thread([own] {
    EXPECT_NE(zop_get_globals(), own);
    EXPECT_EQ(zop_get_globals()->thread, ThrGetCurrentId());
    EXPECT_EQ(message(), u"");
    zop_set_message_quiet(u"another's");
  }).join();
  EXPECT_EQ(zop_get_globals(), own);
  EXPECT_EQ(message(), u"mine");
}

TEST_F(ThreadBlock, AThreadsEndFreesAllAndCompletesItsFiles) {
  ox_cnvrscp_init();
  const auto work = [] {
    zop_resize_buffer4uc(10);
    zop_resize_buffer4uc(20000);
    zop_import_buffer(1);
    zop_import_buffer2(1);
    zop_get_scratch();
    zop_get_scratch2();
    zop_stx_printf(u"<line/>\n");
    Bytes text(5000, 'a');
    i32 length = 5000, room = 5000;
    EXPECT_EQ(ox_cnvstrFull(text.data(), &length, u"1100", text.data(), &room, u"0100", 0, 0,
                            kDumpAllowed, nullptr),
              CNVSTR_OK);
  };
  std::thread(work).join();
  EXPECT_TRUE(statistics_file().ends_with("<line/>\n</trc:TRACEFILE>\n"));
  const i64 before = heap_blocks_in_use();
  std::thread(work).join();
  EXPECT_EQ(heap_blocks_in_use(), before);
}

TEST_F(ThreadBlock, IsMadeAnewAfterItsEndAndAfterTheKeys) {
  for (int start = 0; start < 200; ++start) {  // more often than there are keys
    EXPECT_EQ(message(), u"");
    zop_set_message_quiet(u"old");
    zop_globals_destroy(nullptr);
    zop_globals_key_free();
  }
  EXPECT_NE(zop_get_globals(), nullptr);
}

TEST_F(ThreadBlock, ALongMessageIsCutButTracedWhole) {
  zop_set_message(u"%s", std::u16string(600, u'x').c_str());
  EXPECT_EQ(message(), std::u16string(511, u'x'));
  EXPECT_NE(error_file().find("======> " + std::string(600, 'x') + "\n"), std::string::npos);
  zop_set_message_quiet(u"%s", std::u16string(9000, u'y').c_str());
  EXPECT_EQ(message(), std::u16string(511, u'y'));
  EXPECT_EQ(error_file().find("yyy"), std::string::npos);
}

TEST_F(ThreadBlock, AMessageIsReplacedAppendedToAndCleared) {
  zop_set_message_quiet(u"first %d", 1);
  zop_set_message_quiet(u"[%s]", zop_get_message());
  zop_append_message(u" and %s", u"more");
  EXPECT_EQ(message(), u"[first 1] and more");
  for (int i = 0; i < 2; ++i) zop_append_message(u"%600d", 7);
  EXPECT_EQ(message().size(), 511u);
  zop_clear_message();
  EXPECT_EQ(message(), u"");
}

TEST_F(ThreadBlock, WithoutMemoryForABlockTheMessageStillArrives) {
  zop_set_message_quiet(u"loads the formatter");
  std::thread([] {
    {
      const FailingAllocation failing(1, FailingAllocation::kAndAllLater);
      zop_set_message_quiet(u"no %s", u"memory");
      zop_set_field_info(u"F", 1, 2);
      EXPECT_TRUE(message() == u"no memory");
      EXPECT_TRUE(!zop_get_globals() && !zop_get_field_name() && zop_get_field_index() == 0);
      EXPECT_TRUE(!LentBuffer(1) && !zop_import_buffer(1) && !zop_get_scratch());
    }
    EXPECT_NE(zop_get_globals(), nullptr);
  }).join();
}

TEST_F(ThreadBlock, AFieldsNameIsCutWithItsLength) {
  zop_set_field_info(std::u16string(200, u'N').c_str(), 200, 7);
  EXPECT_EQ(TextView(zop_get_field_name(), zop_get_field_name_len()), std::u16string(132, u'N'));
  EXPECT_EQ(zop_get_field_index(), 7);
}

TEST_F(ThreadBlock, TheFirstConversionBufferGrowsAhead) {
  const KeptBuffer& first = zop_get_globals()->conv_buffer[0];
  for (const auto& [asked, size] : {std::pair{0u, 64u},
                                    {1, 64},
                                    {64, 128},
                                    {5000, 8192},
                                    {10239, 16384},
                                    {10240, 10240},
                                    {20000, 20000}}) {
    zop_free_buffers4uc();
    EXPECT_TRUE(LentBuffer(asked));
    EXPECT_EQ(first.size, size) << asked;
    const u8* const data = first.data;
    EXPECT_EQ(LentBuffer(size).data(), data);
  }
}

TEST_F(ThreadBlock, TheRoomOfAHugeTextIsGivenBack) {
  const KeptBuffer& first = zop_get_globals()->conv_buffer[0];
  for (const auto& [asked, kept] : {std::pair{1u << 20, 1u << 20}, {(1u << 20) + 1, 0}}) {
    EXPECT_TRUE(LentBuffer(asked));
    EXPECT_EQ(first.size, kept) << asked;
  }
}

TEST_F(ThreadBlock, AThirdBufferIsARuntimeErrorThatGivesTheOthersBack) {
  const RaisedError error = error_of([] {
    const LentBuffer first(1), second(100);
    EXPECT_EQ(zop_get_globals()->conv_buffer[1].size, 100u);
    zop_release_buffer4uc(first.data() + 1);
    zop_release_buffer4uc(nullptr);
    const LentBuffer third(1);
  });
  EXPECT_EQ(error.id, u"SYSTEM_ZOP_TLSALLBUFFERSINUSE");
  EXPECT_EQ(error.function, u"zop_resize_buffer4uc");
  const LentBuffer first(1), second(1);
  EXPECT_TRUE(first && second);
}

TEST_F(ThreadBlock, AResetKeepsOnlySmallBuffers) {
  const u8* const small = zop_resize_buffer4uc(1000);
  zop_resize_buffer4uc(1025);
  zop_reset_buffers4uc();
  EXPECT_EQ(LentBuffer(1024).data(), small);
  EXPECT_EQ(zop_get_globals()->conv_buffer[1].data, nullptr);
}

TEST_F(ThreadBlock, AnImportBufferGrowsWithItsContent) {
  u8* const buffer = zop_import_buffer(3);
  buffer[383] = 42;
  EXPECT_EQ(zop_import_buffer(2), buffer);
  EXPECT_NE(zop_import_buffer2(2), buffer);
  EXPECT_EQ(zop_import_buffer(10000)[383], 42);
  EXPECT_EQ(zop_import_buffer(1u << 25), nullptr);  // whose size would wrap to 0
}

TEST_F(ThreadBlock, SurvivesFailingAllocations) {
  EXPECT_TRUE(survives_failing_allocations(
      [] {
        const bool all = LentBuffer(1) && LentBuffer(500) && zop_import_buffer(1) &&
                         zop_import_buffer(9) && zop_get_scratch();
        zop_globals_destroy(nullptr);
        return all;
      },
      true, {false}));
}

}  // namespace thread_block_test
