// Remote objects of a server, used through the stand-in gateway.
#include "core/container_writer.h"
#include "remote_calls.h"
#include "services/remote_objects/test_counters.h"

namespace objects_through_gateway_test {

using counters::add, counters::create;
using remote::Partner;

class ObjectsThroughGateway : public remote::Test, public testing::WithParamInterface<Partner> {
 protected:
  ObjectsThroughGateway() { RemObjInstallDriverU(ZOPTYPE_IUNKNOWN, &counters::kDriver); }
  remote::Site site;
};

TEST_P(ObjectsThroughGateway, AreCreatedCalledAndReleased) {
  const ZOP_HANDLE connection = site.connect(GetParam());
  const Uuid id = {1};
  void *first = create(connection, id.data()), *second = create(connection);
  EXPECT_EQ(add(connection, first, 5, REMOBJ_METHOD | REMOBJ_NO_REPLY).rc, ZOP_OK);
  EXPECT_EQ(add(connection, first, 2).total, 7);

  counters::Counter own = {41}, *other = &own;
  EXPECT_EQ(counters::invoke(connection, first, u"Ask", counters::kObject, &other).total, 42);

  ox_zopput_object_id(connection, id, true);
  EXPECT_EQ(add(connection, second, 1).total, 1);
  EXPECT_EQ(counters::disconnects, 1);
  ZopCloseU(connection);
  site.shut_down();
  site.last_server().await_end();
  EXPECT_EQ(counters::records, 0);
}

// Such a call leaves with what is sent next, and here that is a reply.
TEST_P(ObjectsThroughGateway, AreCalledWithoutReplyBeforeAnAnswer) {
  static void* counter;
  ZopInstallFunctionU(
      u"Z_ADD",
      [](ZOP_HANDLE client) {
        int32_t sum = 4;
        const ZOP_PARAMETER exporting[] = {ZOP_PARAM(u"SUM", ZOPTYPE_INT, sum), ZOP_PARAM_END};
        EXPECT_EQ(ZopGetDataU(client, nullptr, nullptr), ZOP_OK);
        EXPECT_EQ(add(client, counter, 2, REMOBJ_METHOD | REMOBJ_NO_REPLY).rc, ZOP_OK);
        EXPECT_EQ(add(client, counter, 3, REMOBJ_METHOD | REMOBJ_NO_REPLY).rc, ZOP_OK);
        return ZopSendDataU(client, exporting, nullptr);
      },
      nullptr);
  const ZOP_HANDLE connection = site.connect(GetParam());
  counter = create(connection);
  EXPECT_EQ(remote::add(connection, 1, 2, u"Z_ADD_TWICE"), (remote::Sum{ZOP_OK, 4}));
  EXPECT_EQ(add(connection, counter, 1).total, 11);
}

INSTANTIATE_TEST_SUITE_P(Of, ObjectsThroughGateway,
                         testing::Values(Partner::kExclusive, Partner::kStarted));

// They arrive in one message with the call behind them.
TEST_F(ObjectsThroughGateway, AreCalledByServersThatListenBeforeEachCall) {
  const ZOP_HANDLE server = remote::accept(site.registration());
  site.add_server([server] {
    remote::Ending ending;
    for (ending.rc = ZOP_OK; ending.rc == ZOP_OK;) {
      while ((ending.rc = ZopListenU(server)) == ZOP_RETRY) std::this_thread::yield();
      if (ending.rc == ZOP_OK) ending.rc = ZopDispatchU(server);
    }
    return ending;
  });
  const ZOP_HANDLE connection = site.open(Partner::kRegistered);
  ASSERT_EQ(remote::set_exclusive(connection), ZOP_OK);
  void* const counter = create(connection);
  for (int i = 0; i < 300; ++i) {
    ASSERT_EQ(add(connection, counter, 1, REMOBJ_METHOD | REMOBJ_NO_REPLY).rc, ZOP_OK);
  }
  EXPECT_EQ(add(connection, counter, 1).total, 301);
  ZopCloseU(connection);
  site.shut_down();
}

TEST_F(ObjectsThroughGateway, AreNotLeftToTheNextCaller) {
  const Uuid id = {1};
  const ZOP_HANDLE former = site.connect(Partner::kRegistered);
  ASSERT_NE(create(former, id.data()), nullptr);
  ZopCloseU(former);

  const ZOP_HANDLE next = site.open(Partner::kRegistered);
  counters::Counter guessed;
  ASSERT_EQ(RemObjRegisterObjectU(next, &guessed, ZOPTYPE_IUNKNOWN, id.data(), 0), ZOP_OK);
  EXPECT_EQ(add(next, &guessed, 1).told(),
            u"SYSTEM_FAILURE ZOP_EXTERNAL_ABORT: Invoke failed: 'this' not found");
  ZopCloseU(next);
}

}  // namespace objects_through_gateway_test
