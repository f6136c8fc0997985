#include "trace/call_stack_dump.h"

#include "platform/failing_allocations.h"
#include "platform/registry.h"
#include "trace/trace_test_fixture.h"

namespace call_stack_dump_test {

class CallStackDumpTest : public TraceTest {
 protected:
  CallStackDumpTest() {
    StkDbgSetProcess(platform::process_number(), nullptr);
    StkDbgAddThread(platform::thread_number(), nullptr);
    StkDbgAddThread(platform::thread_number(), nullptr);  // stays one thread
  }
};

using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

TEST_F(CallStackDumpTest, shows_the_calling_thread_and_names_others) {
  platform::create_registry_key(platform::kProcessorKey);
  platform::set_registry_value(platform::kProcessorKey, u"Identifier",
                               platform::registry_text(u"Abacus"));
  StkDbgAddThread(77, nullptr);
  StkDbgSetOptions(1, 0, 0, 0);
  DpTrcCStack(file.stream);
  const std::string text = file.written();
  EXPECT_THAT(text, testing::StartsWith(tag + "------------------ C-STACK -------"));
  EXPECT_THAT(text, HasSubstr("Callstack without Exception:\nApp       : trace_tests (pid="));
  EXPECT_THAT(text, HasSubstr("When      : 2/29/2024 12:0:0.0\nThreads   : 2\n"));
  // This very function, which no other file may call.
  EXPECT_THAT(text, ContainsRegex("\n[0-9a-f]{16} [0-9a-f]{16} 0{16} trace_tests!"
                                  "call_stack_dump_test::CallStackDumpTest.*TestBody\\(\\) \n"));
  EXPECT_THAT(text,
              HasSubstr("\nProcessor Type: Abacus\nWindows Version     : 5.2 Current Build: "));
  EXPECT_THAT(text, HasSubstr(">>>>> GetThreadContext failed: err(50), hthread(0x0)\n"
                              "State Dump for Thread Id 4d\n\n*----> Stack Back Trace <----*\n"));
}

TEST_F(CallStackDumpTest, shows_an_exception_where_it_was_met) {
  DpTrcCStack(file.stream);
  EXPECT_THAT(file.written(), Not(HasSubstr("State Dump")));  // neither fault nor all threads

  static bool ran = false;
  const StkDbgException exception{0xC0000094};
  platform::set_environment("VEM_DEBUG_IGNORE", "yes");
  StkDbgRunFilter([] { ran = true; }, &exception);
  EXPECT_FALSE(ran);
  platform::set_environment("VEM_DEBUG_IGNORE", nullptr);
  StkDbgRunFilter([] { ran = true; }, &exception);
  EXPECT_TRUE(ran);
  DpTrcCStackBare(file.stream);
  const std::string text = file.written();
  EXPECT_THAT(text, testing::StartsWith("Application exception occurred:\n"
                                        "Exception : c0000094 (Devide by zero)\n"));
  EXPECT_THAT(text, HasSubstr("*----> (FAULT) Stack Back Trace <----*\n"));
}

TEST_F(CallStackDumpTest, a_routine_that_fails_itself_is_given_up) {
  StkDbgSetOutput(file.stream);
  EXPECT_EQ(StkDbgRunFilter([] { throw std::bad_alloc(); }, nullptr), 0);
  EXPECT_EQ(file.written(), "Error: Exception has been raised in a Exception handling\n");
}

TEST_F(CallStackDumpTest, symbol_tables_are_kept_or_released_as_asked) {
  StkDbgSetOutput(file.stream);
  StkDbgSetOptions(1, 0, 0, 0);
  const auto blocks_after_dump = [](u32 unload_mode) {
    StkDbgSetUnloadMode(unload_mode);
    StkDbgDump();
    return heap_blocks_in_use();
  };
  const i64 with_tables = blocks_after_dump(0);
  EXPECT_LT(blocks_after_dump(1), with_tables);
  platform::set_environment("VEM_DEBUG_UNLOAD_MODULES", "no");
  EXPECT_GE(blocks_after_dump(2), with_tables);
}

TEST_F(CallStackDumpTest, tells_where_code_and_symbols_lie) {
  const u64 base = StkDbgModuleBase(reinterpret_cast<u64>(&StkDbgDump));
  ASSERT_NE(base, 0u);
  EXPECT_EQ(std::string(reinterpret_cast<const char*>(base), 4), "\177ELF");
  EXPECT_EQ(StkDbgModuleBase(reinterpret_cast<u64>(&base)), 0u);

  platform::set_environment("_NT_SYMBOL_PATH", nullptr);
  EXPECT_EQ(StkDbgSymbolPath(), StkDbgProgramDir() + u";%_NT_SYMBOL_PATH%");
  platform::set_environment("_NT_SYMBOL_PATH", "symbols");
  EXPECT_EQ(StkDbgSymbolPath(), StkDbgProgramDir() + u";symbols");
}

}  // namespace call_stack_dump_test
