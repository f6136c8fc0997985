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

INSTANTIATE_TEST_SUITE_P(Of, ObjectsThroughGateway,
                         testing::Values(Partner::kExclusive, Partner::kStarted));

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
