#include "api/fast_local_driver.h"

#include <thread>

#include "api/test_opens.h"

namespace fast_local_driver_test {

class FastLocalDriver : public OpenTest {
 protected:
  // From now on the driver's name leads to that library beside the test program.
  static void provide(const char* name = "libstand_in_fast_driver.so") {
    static std::string path;
    static const auto open_library = platform::services.open_library;
    path = std::filesystem::read_symlink("/proc/self/exe").replace_filename(name);
    platform::services.open_library = [](const char* wanted) {
      return open_library(wanted == std::string("zidadoz.dll") ? path.c_str() : wanted);
    };
  }
  template <class T>
  static T* seen(const char* name) {
    static void* const library = platform::open_library("zidadoz.dll");
    return static_cast<T*>(platform::library_function(library, name));
  }
  static std::string load(const VEM_UC* profile) {
    return zop_load_fast_driver(profile) == 0 ? "ok" : narrow(zop_get_message());
  }
};

TEST_F(FastLocalDriver, IsMissingHere) {
  EXPECT_EQ(outcome("TYPE=F PROFILE_NAME=p" + kLogon), "cannot load zidadoz.dll, -2");
  provide("zizever16od71.so");
  EXPECT_EQ(load(u"p"), "cannot load function ZopRegisterSharedMemory, -2");
  EXPECT_EQ(load(u"p"), "cannot load function ZopRegisterSharedMemory, -2");
}

TEST_F(FastLocalDriver, IsRegisteredOnceAndServesItsOpens) {
  provide();
  const ZOP_HANDLE handle = open("TYPE=F LCHECK=0 PROFILE_NAME=prö" + kLogon);
  ASSERT_NE(handle, 0u) << shown(error.message);
  EXPECT_EQ(block_of(handle).type, kTypeSharedMemory);
  EXPECT_EQ(shown(block_of(handle).partner.kind), "F");
  EXPECT_TRUE(block_of(handle).traced);  // as the driver has told
  EXPECT_EQ(block_of(handle).io.size, 4000u);
  EXPECT_EQ(load(u"other"), "ok");
  EXPECT_STREQ(seen<char>("seen_profile"), "prö");

  const u64* words = seen<u64>("seen_words");
  EXPECT_EQ(words[0], 64u);
  EXPECT_EQ(words[4], reinterpret_cast<u64>(ox_drvstate));
  EXPECT_EQ(words[5], reinterpret_cast<u64>(zop_drv_buffer_put));
  EXPECT_EQ(words[6], reinterpret_cast<u64>(zop_drv_trace_on));
  EXPECT_EQ(words[7], reinterpret_cast<u64>(zop_drv_wait_timeout));

  ox_zopfree(handle, u"test", __LINE__);
  EXPECT_EQ(*seen<int>("unharmed_states"), 1);
  zop_unload_fast_driver();
  zop_unload_fast_driver();
  EXPECT_EQ(*seen<int>("unregistrations"), 1);
  EXPECT_EQ(open_test_connection(kTypeSharedMemory), 0u);
}

TEST_F(FastLocalDriver, AFailedRegistrationIsTriedAgain) {
  provide();
  EXPECT_EQ(load(u"old"), "The version of fast zop driver is invalid\n");
  EXPECT_EQ(load(u"broken"), "100%s käputt");
  EXPECT_EQ(load(u"silent"), "Could not register driver for shared memory layer\n");
  EXPECT_TRUE(load(std::u16string(300, u'ö').c_str()).starts_with("Could not convert öö"));
  EXPECT_EQ(load(u"good"), "ok");
  EXPECT_EQ(*seen<int>("registrations"), 4);
}

TEST_F(FastLocalDriver, ThreadsRegisterItOnce) {
  provide();
  {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) threads.emplace_back([] { EXPECT_EQ(load(u"p"), "ok"); });
  }
  EXPECT_EQ(*seen<int>("registrations"), 1);
}

}  // namespace fast_local_driver_test
