// A thread needs no more stack than zop.h says.

#include <pthread.h>
#include <sys/mman.h>

#include <future>

#include "remote_calls.h"

namespace small_stack_test {

using remote::Partner;

// The bytes that the work has used of a thread's stack, with what the thread itself keeps there.
std::size_t stack_used_by(std::function<void()> work) {
  constexpr std::size_t kSize = 8 << 20;
  constexpr char kUntouched = 0x5A;
  char* const stack = static_cast<char*>(
      mmap(nullptr, kSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
  std::memset(stack, kUntouched, kSize);
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstack(&attributes, stack, kSize);
  pthread_t thread;
  const auto run = [](void* argument) -> void* {
    (*static_cast<std::function<void()>*>(argument))();
    return nullptr;
  };
  EXPECT_EQ(pthread_create(&thread, &attributes, run, &work), 0);
  pthread_join(thread, nullptr);
  pthread_attr_destroy(&attributes);
  const auto lowest = std::find_if(stack, stack + kSize, [](char c) { return c != kUntouched; });
  const std::size_t used = stack + kSize - lowest;
  munmap(stack, kSize);
  return used;
}

// Each side calls the other one back until the number is used up.
ZOP_RC serve_nested(ZOP_HANDLE connection) {
  int32_t a = 0, b = 0;
  const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"A", ZOPTYPE_INT, a),
                                     ZOP_PARAM(u"B", ZOPTYPE_INT, b), ZOP_PARAM_END};
  if (const ZOP_RC rc = ZopGetDataU(connection, importing, nullptr)) return rc;
  remote::Sum sum = {ZOP_OK, 0};
  if (a > 0) sum = remote::add(connection, a - 1, b, u"Z_NESTED");
  ++sum.value;
  const ZOP_PARAMETER exporting[] = {ZOP_PARAM(u"SUM", ZOPTYPE_INT, sum.value), ZOP_PARAM_END};
  return sum.rc != ZOP_OK ? sum.rc : ZopSendDataU(connection, exporting, nullptr);
}

using SmallStack = remote::Test;

TEST_F(SmallStack, IsEnough) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "a sanitizer's frames are larger";
#endif
  remote::Site site;
  ZopInstallFunctionU(u"Z_NESTED", serve_nested, nullptr);
  const auto call = [&](Partner partner, const VEM_UC* function, int32_t a) {
    return stack_used_by([&, partner, function, a] {
      const ZOP_HANDLE connection = site.open(partner, "PCS=2");
      EXPECT_EQ(remote::add(connection, a, 1, function), (remote::Sum{ZOP_OK, a + 1}));
      ZopCloseU(connection);
    });
  };
  EXPECT_LT(call(Partner::kApplicationServer, u"Z_ADD", 1), 128u << 10);

  const struct {
    const VEM_UC* function;
    int32_t a;
    std::size_t enough;
  } cases[] = {{u"Z_ADD", 1, 128 << 10}, {u"Z_NESTED", 126, 512 << 10}};
  for (const auto& [function, a, enough] : cases) {
    std::promise<void> registered;
    auto server = std::async(std::launch::async, [&] {
      return stack_used_by([&] {
        const ZOP_HANDLE connection = remote::accept(site.registration());
        registered.set_value();
        remote::serve(connection, 1);
      });
    });
    registered.get_future().wait();
    EXPECT_LT(call(Partner::kRegistered, function, a), enough);
    EXPECT_LT(server.get(), enough);
  }
}

}  // namespace small_stack_test
