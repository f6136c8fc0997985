#include "api/installed_functions.h"

#include <latch>
#include <thread>

#include "api/test_library.h"
#include "platform/failing_allocations.h"
#include "zop/zop.h"

namespace installed_functions_test {

template <int n>
ZOP_RC handler(ZOP_HANDLE) {
  return n;
}

constexpr std::size_t kLibraryRows = 15;

class InstalledFunctions : public LibraryTest {
 protected:
  static std::size_t own_rows() { return zop_installed_functions().size() - kLibraryRows; }

  ScriptedTransport transport;
  const ZOP_HANDLE first = transport.accept();
  const ZOP_HANDLE second = transport.accept();
};

TEST_F(InstalledFunctions, TheLibrarysComeFirstAndKeepTheirPlacesWhenReplaced) {
  EXPECT_EQ(ZopUninstallFunctionU(u"Z_UNKNOWN"), ZOP_OK);
  EXPECT_EQ(ZopInstallFunctionU(u"ZOP_PING", handler<1>, u"mine"), ZOP_OK);
  const auto rows = zop_installed_functions();
  ASSERT_EQ(rows.size(), kLibraryRows);
  EXPECT_EQ(text_of(rows.front().name), u"ZOP_SYSTEM_INFO");
  EXPECT_EQ(text_of(rows.back().name), u"ZOP_TRUSTED_SYSTEM_SECURITY");
  EXPECT_EQ(rows[1].handler, handler<1>);
  EXPECT_EQ(TextView(rows[1].documentation), u"mine");
}

TEST_F(InstalledFunctions, OneForAConnectionReplacesThatForAll) {
  ZopInstallFunctionU(u"Z_A", handler<1>, nullptr);
  ZopInstallFunctionExtU(first, u"Z_A", handler<2>, nullptr);
  EXPECT_EQ(own_rows(), 1u);
  EXPECT_EQ(zop_find_handler(u"Z_A", first), handler<2>);
  EXPECT_EQ(zop_find_handler(u"Z_A", second), nullptr);
}

TEST_F(InstalledFunctions, TheFirstRowDecidesAndIsRemovedFirst) {
  ZopInstallFunctionExtU(first, u"Z_A", handler<1>, nullptr);
  ZopInstallFunctionExtU(second, u"Z_A", handler<2>, nullptr);
  ZopInstallFunctionU(u"Z_A", handler<3>, nullptr);
  EXPECT_EQ(own_rows(), 3u);
  EXPECT_EQ(zop_find_handler(u"Z_A", first), handler<1>);
  for (const VEM_UC* other : {u"z_a", u"Z_", u"Z_AB", u""}) {
    EXPECT_EQ(zop_find_handler(other, first), nullptr);
  }
  ZopUninstallFunctionU(u"Z_A");
  EXPECT_EQ(zop_find_handler(u"Z_A", first), handler<3>);
  EXPECT_EQ(zop_find_handler(u"Z_A", second), handler<2>);
}

TEST_F(InstalledFunctions, ALaterConnectionWithTheSameHandleInheritsNothing) {
  ZopInstallFunctionExtU(first, u"Z_PRIVATE", handler<1>, nullptr);
  ZopCloseU(first);
  EXPECT_EQ(ZopInstallFunctionExtU(first, u"Z_B", handler<1>, nullptr), ZOP_INVALID_HANDLE);
  for (int tries = 0; transport.accept() != first; ++tries) ASSERT_LT(tries, 100);
  EXPECT_EQ(zop_find_handler(u"Z_PRIVATE", first), nullptr);
  EXPECT_EQ(own_rows(), 0u);
}

TEST_F(InstalledFunctions, ANameThatNoCallCanHaveIsRefused) {
  const std::u16string longest(30, u'Z');
  EXPECT_EQ(ZopInstallFunctionU(longest.c_str(), handler<1>, nullptr), ZOP_OK);
  EXPECT_EQ(zop_find_handler(longest.c_str(), first), handler<1>);
  const std::u16string longer = longest + u"Z";
  for (const VEM_UC* name : {longer.c_str(), u"", static_cast<const VEM_UC*>(nullptr)}) {
    EXPECT_EQ(ZopInstallFunctionU(name, handler<1>, nullptr), ZOP_INVALID_PARAMETER);
    EXPECT_EQ(ZopUninstallFunctionU(name), ZOP_OK);
  }
  EXPECT_EQ(own_rows(), 1u);
}

TEST_F(InstalledFunctions, NoThreadFindsTheTableHalfFilled) {
  std::latch together(4);
  std::vector<std::jthread> threads;
  for (VEM_UC t = u'0'; t < u'4'; ++t) {
    threads.emplace_back([&together, t] {
      const VEM_UC name[] = {u'Z', t, 0};
      together.arrive_and_wait();
      for (int round = 0; round < 50; ++round) {
        ASSERT_EQ(zop_function_list_init(), ZOP_OK);
        EXPECT_NE(zop_find_handler(u"ZOP_TRUSTED_SYSTEM_SECURITY", 0), nullptr);
        ZopInstallFunctionU(name, handler<1>, nullptr);
        EXPECT_EQ(zop_find_handler(name, 0), handler<1>);
        ZopUninstallFunctionU(name);
      }
    });
  }
  threads.clear();
  EXPECT_EQ(own_rows(), 0u);
}

TEST_F(InstalledFunctions, AnInstallWithoutMemoryLosesNoRow) {
  ASSERT_EQ(zop_function_list_init(), ZOP_OK);
  std::size_t installed = 0;
  for (VEM_UC name[] = u"ZA"; name[1] < u'A' + 300; ++name[1]) {
    const FailingAllocation no_memory(1, FailingAllocation::kAndAllLater);
    if (ZopInstallFunctionU(name, handler<1>, nullptr) == ZOP_OK) ++installed;
  }
  EXPECT_LT(installed, 300u);
  EXPECT_EQ(own_rows(), installed);
  EXPECT_NE(zop_find_handler(u"ZOP_PING", 0), nullptr);
}

TEST_F(InstalledFunctions, TheFirstInstallSurvivesEachFailingAllocation) {
  EXPECT_TRUE(survives_failing_allocations(
      [] {
        const ZOP_RC rc = ZopInstallFunctionU(u"Z_A", handler<1>, nullptr);
        EXPECT_TRUE(rc != ZOP_OK || zop_function_list_count() == kLibraryRows + 1);
        return rc;
      },
      ZOP_OK, {ZOP_FAILURE}));
}

}  // namespace installed_functions_test
