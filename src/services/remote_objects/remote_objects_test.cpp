#include <gmock/gmock.h>

#include "api/test_serving.h"
#include "call/call_hooks.h"
#include "call/call_message_writer.h"
#include "call/parameter_writer.h"
#include "call/small_containers.h"
#include "core/trace_files.h"
#include "services/remote_objects/driver_reports.h"
#include "services/remote_objects/object_drivers.h"
#include "services/remote_objects/object_id_lists.h"
#include "services/remote_objects/object_references.h"
#include "services/remote_objects/remote_instances.h"
#include "services/remote_objects/served_methods.h"
#include "services/remote_objects/test_counters.h"
#include "tables/raised_error.h"
#include "tables/scarce_memory.h"

namespace remote_objects_test {

using namespace counters;
using testing::HasSubstr;

constexpr u32 kType = ZOPTYPE_IUNKNOWN;

Uuid id(u32 number) {
  Uuid made = {};
  std::memcpy(made.data(), &number, sizeof number);
  return made;
}

class RemoteObjects : public ServingTest {
 protected:
  RemoteObjects() { RemObjInstallDriverU(kType, &kDriver); }
  void SetUp() override { connect(); }
  void TearDown() override {
    hang_up();
    EXPECT_EQ(records, 0);
  }

  RemObjRecord* stub(u32 number, RemObjRecord* owner = nullptr) {
    const Uuid given = id(number);
    RemObjRecord* record;
    EXPECT_EQ(remObjCreateStub(ox_zoprot(client), nullptr, kType, &given, owner, &record), 0u);
    return record;
  }
  std::vector<u32> known_of(u32 count) {
    std::vector<u32> known;
    void* object;
    for (u32 number = 1; number <= count; ++number) {
      if (RemObjGetObjectU(client, id(number).data(), kType, &object) == 0) known.push_back(number);
    }
    return known;
  }

  // The answer to a call of SYSTEM_INVOKE with any containers.
  Answer invoke_with(const std::function<void()>& write, TextView function = u"SYSTEM_INVOKE") {
    ZopCallCtx context;
    ZopCallNew(&context, &kNoCallOps, client, kCallOrdinary, kDetailPlain, 0, function.data(),
               units_in(function));
    write();
    ZopCallEnd(&context);
    Answer answer;
    const ZOP_PARAMETER total[] = {ZOP_PARAM(u"TOTAL", ZOPTYPE_INT, answer.total), {}};
    VEM_UC* key;
    answer.rc = ZopReceiveU(client, total, nullptr, &key);
    if (answer.rc != ZOP_OK) answer.exception = ToldError::ask().message;
    return answer;
  }
  void put_id(u16 container, u32 number) { ox_zopput(client, container, id(number).data(), 16); }
  void put_number(u16 container, u32 number) { ox_zopput(client, container, &number, 4); }

  Counter own, other;
};

// ---- The table ----------------------------------------------------------------------------------

TEST_F(RemoteObjects, AProgramRegistersFindsAndReleases) {
  ASSERT_EQ(RemObjRegisterObjectU(client, &own, kType, id(1).data(), 0), ZOP_OK);
  void* object = this;
  EXPECT_EQ(RemObjGetObjectU(client, id(1).data(), ZOPTYPE_CORBA_OBJECT, &object), ZOP_FAILURE);
  EXPECT_EQ(RemObjGetObjectU(0, id(1).data(), kType, &object), ZOP_FAILURE);
  EXPECT_EQ(object, this);
  EXPECT_EQ(RemObjGetObjectU(client, id(1).data(), kType, &object), ZOP_OK);
  EXPECT_EQ(object, &own);
  EXPECT_EQ(RemObjGetObjectU(client, id(0).data(), kType, &object), ZOP_OK);
  EXPECT_EQ(object, nullptr);

  EXPECT_EQ(RemObjRegisterObjectU(client, &other, kType, nullptr, 1), ZOP_CALL_NOT_SUPPORTED);
  EXPECT_EQ(RemObjRegisterObjectU(client, &other, kType, nullptr, 2), ZOP_FAILURE);
  EXPECT_EQ(RemObjRegisterObjectU(client, &other, 31, nullptr, 0), ZOP_FAILURE);
  EXPECT_EQ(RemObjRegisterObjectU(0, &other, kType, nullptr, 0), ZOP_FAILURE);
  EXPECT_EQ(RemObjReleaseObjectU(0, id(1).data()), 0);
  EXPECT_EQ(RemObjReleaseObjectU(client, id(1).data()), 0);
  EXPECT_EQ(RemObjReleaseObjectU(client, id(1).data()), 2);
  EXPECT_EQ(std::tuple(+records, +connects, +disconnects), std::tuple(0, 1, 1));
}

TEST_F(RemoteObjects, ASecondRecordLeavesTheFirstAsItIs) {
  ASSERT_EQ(RemObjRegisterObjectU(client, &own, kType, id(1).data(), 0), ZOP_OK);
  EXPECT_EQ(RemObjRegisterObjectU(client, &other, kType, id(1).data(), 0), ZOP_FAILURE);
  EXPECT_EQ(records, 1);
  EXPECT_EQ(RemObjRegisterObjectU(client, &own, kType, id(2).data(), 0), ZOP_FAILURE);
  EXPECT_EQ(records, 1);
  EXPECT_EQ(std::pair(+connects, +disconnects), std::pair(1, 0));
  EXPECT_EQ(known_of(2), std::vector<u32>{1});
  EXPECT_THAT(error_file(), HasSubstr("id already known [ZOP_CANNOT_REGISTER]"));
  EXPECT_THAT(error_file(), HasSubstr("already registered. [ZOP_OBJECT_ALREADY_THERE]"));

  Uuid sent;
  EXPECT_EQ(zop_oput(client, &own, kType, 0, &sent), 0u);
  EXPECT_EQ(sent, id(1));
}

TEST_F(RemoteObjects, ARecordGoesWithItsListAndItsFollowers) {
  // 1 heads the list 4, 3, 2; and 3 the list 5.
  RemObjRecord* const head = stub(1);
  stub(2, head);
  stub(5, stub(3, head));
  stub(4, head);
  stub(6);
  RemObjReleaseObjectU(client, id(3).data());
  EXPECT_EQ(known_of(6), (std::vector<u32>{1, 4, 6}));
  stub(7, head);
  RemObjReleaseObjectU(client, id(7).data());
  stub(8, head);
  EXPECT_EQ(known_of(8), (std::vector<u32>{1, 6, 8}));
  RemObjReleaseObjectU(client, id(1).data());
  EXPECT_EQ(known_of(8), std::vector<u32>{6});
  stub(9, stub(10));
  hang_up();
  EXPECT_EQ(disconnects, 10);
}

TEST_F(RemoteObjects, ADriverMayCloseTheConnectionWhileItDisconnects) {
  static ZOP_HANDLE closing;
  RemObjDriver driver = kDriver;
  driver.disconnect = [](RemObjRecord*) {
    if (++disconnects == 1) ZopCloseU(closing);
    return 0;
  };
  RemObjInstallDriverU(kType, &driver);
  stub(2, stub(1));
  stub(3);
  closing = std::exchange(client, 0);
  RemObjReleaseObjectU(closing, id(1).data());
  EXPECT_EQ(disconnects, 3);
}

TEST_F(RemoteObjects, ACloseSparesTheConnectionThatADriverHasOpenedInItsPlace) {
  static std::function<void()> at_disconnect;
  RemObjDriver driver = kDriver;
  driver.disconnect = [](RemObjRecord*) { return std::exchange(at_disconnect, [] {})(), 0; };
  RemObjInstallDriverU(kType, &driver);
  stub(1);
  at_disconnect = [this] {
    const ZOP_HANDLE old = client;
    ZopCloseU(old);
    while ((client = pair.open()) != old) ZopCloseU(client);
    stub(2);
    ZopSetClientIdExU(client, "id", 2);
  };
  ox_zopclose(client, u"test", __LINE__);
  EXPECT_EQ(known_of(2), std::vector<u32>{2});
  EXPECT_EQ(block_of(client).client_id.own.length, 2u);
}

TEST_F(RemoteObjects, ADriverMayWaitForAThreadThatUsesTheConnection) {
  static thread_local ZOP_HANDLE used;
  static const auto use = [] {
    std::jthread([handle = used] { RemObjReleaseObjectU(handle, id(9).data()); });
  };
  RemObjDriver driver = kDriver;
  driver.disconnect = [](RemObjRecord* record) { return use(), kDriver.disconnect(record); };
  driver.method_init = [](ZOP_HANDLE connection, auto... rest) {
    used = connection;
    return use(), kDriver.method_init(connection, rest...);
  };
  driver.method_call = [](auto... all) { return use(), kDriver.method_call(all...); };
  driver.parameter_done = [](auto... all) { return use(), kDriver.parameter_done(all...); };
  RemObjInstallDriverU(kType, &driver);
  used = client;
  EXPECT_EQ(add(client, create(client), 5).total, 5);
  stub(1), stub(2);
  EXPECT_EQ(RemObjReleaseObjectU(client, id(1).data()), 0);
  hang_up();
  EXPECT_EQ(records, 0);
}

TEST_F(RemoteObjects, TheOwnerCheckKeepsOtherThreadsFromTheRecords) {
  connection_table::owner_check = true;
  stub(1);
  std::jthread([&] {
    void* object;
    EXPECT_EQ(RemObjRegisterObjectU(client, &own, kType, id(2).data(), 0), ZOP_FAILURE);
    EXPECT_EQ(RemObjGetObjectU(client, id(1).data(), kType, &object), ZOP_FAILURE);
    EXPECT_EQ(RemObjReleaseObjectU(client, id(1).data()), kRotFailed);
  });
  EXPECT_EQ(known_of(2), std::vector<u32>{1});
}

TEST_F(RemoteObjects, NamesFindRecords) {
  for (const bool with_names : {true, false}) {
    ZopRot* table;
    ASSERT_EQ(zop_rot_create(with_names, &table), kRotDone);
    RemObjRecord *record = remObjDrvNewRecord(table, &own, kType, nullptr), *found;
    record->name = u"first";
    EXPECT_TRUE(zop_rot_is_record(record));
    EXPECT_FALSE(zop_rot_is_record(table));
    ASSERT_EQ(zop_rot_register(table, record), kRotDone);
    zop_rot_find_name(table, std::u16string(u"first").c_str(), &found);
    EXPECT_EQ(found, with_names ? record : nullptr);
    EXPECT_EQ(zop_rot_find_name(table, u"firsT", &found), kRotNotFound);
    zop_rot_cleanup(table);
    EXPECT_EQ(zop_rot_find_name(table, u"first", &found), kRotNotFound);
    zop_rot_delete(table);
  }
}

// ---- Drivers and references ---------------------------------------------------------------------

TEST_F(RemoteObjects, OnlyFittingDriversAndCallbacksPass) {
  for (const auto& [type, version, size] : {std::array{5u, 2u, 96u}, {5, 1, 95}, {31, 1, 96}}) {
    const RemObjDriver driver = {version, size};
    RemObjInstallDriverU(type, &driver);
    EXPECT_EQ(remObjGetDriver(type), nullptr);
  }
  for (const auto& [kind, size] : {std::array{1u, 72u}, {2, 64}}) {
    const RemObjCallbacks* callbacks = &library();
    ZopGetDriverCallBackU(kind, size, &callbacks);
    EXPECT_EQ(callbacks, nullptr);
  }
}

TEST_F(RemoteObjects, AnObjectKeepsItsIdAndAnIdItsProxy) {
  Uuid first, second;
  ASSERT_EQ(zop_oput(client, &own, kType, 1, &first), 0u);
  ASSERT_EQ(zop_oput(client, &own, kType, 1, &second), 0u);
  EXPECT_EQ(first, second);
  EXPECT_EQ(connects, 2);

  void *proxy, *again;
  u32 type;
  ASSERT_EQ(zop_oget(client, id(1), kType, &proxy, &type), 0u);
  ASSERT_EQ(zop_oget(client, id(1), ZOPTYPE_CORBA_OBJECT, &again, &type), 0u);
  EXPECT_TRUE(static_cast<Counter*>(proxy)->is_proxy);
  EXPECT_EQ(std::pair(again, type), std::pair(proxy, kType));
  EXPECT_EQ(zop_oget(client, id(2), ZOPTYPE_STUB, &again, &type), kRotNotFound);
  EXPECT_EQ(records, 2);
  EXPECT_NE(remObjDrvConvert(kType, &again, 4, proxy), 0u);
}

TEST_F(RemoteObjects, TheLibraryFreesItsOwnRecordsWhicheverDriverComesLater) {
  ASSERT_EQ(call(u"ZOP_PING"), ZOP_OK);  // the server has accepted, for which it needs memory
  ox_zoprot(client);
  {
    const ScarceMemory none(0);
    EXPECT_EQ(RemObjRegisterObjectU(client, &own, 7, id(1).data(), 0), ZOP_FAILURE);
  }
  EXPECT_THAT(error_file(), HasSubstr("cannot create stub [ZOP_NO_MEMORY]"));
  ASSERT_EQ(RemObjRegisterObjectU(client, &own, 7, id(1).data(), 0), ZOP_OK);
  RemObjInstallDriverU(7, &kDriver);
  EXPECT_EQ(RemObjReleaseObjectU(client, id(1).data()), 0);
  EXPECT_EQ(disconnects, 1);
}

TEST_F(RemoteObjects, ReportsNameTheirSourceAndHidePasswords) {
  library().error(u"KEY", u"$Id: //depot/dir/driver_one.c#12 a/b $", 7, u"%d of %s", 3, u"four");
  EXPECT_THAT(error_file(), HasSubstr("**** driver_o:7    3 of four [KEY]\n"));
  library().trace(u"a.c", 1, u"unseen");
  library().set_trace(1);
  library().trace(u"c:\\x/y\\b.c", 9, u"a Passwd=one b %s c pASSWD=three", u"PASSWD=\"t w o\"");
  library().set_trace(0);
  EXPECT_THAT(trace_file(),
              HasSubstr(">>>> b.c:9    a  PASSWD=****  b  PASSWD=****  c  PASSWD=**** \n"));
  EXPECT_THAT(trace_file(), testing::Not(HasSubstr("unseen")));
}

TEST_F(RemoteObjects, ListsOfIdsAreCopied) {
  OwnedBytes one = {}, two = {}, copy = {};
  zop_oarray_copy_nonempty(&one, {});
  zop_oarray_copy_prefixed(&two, one);
  zop_oarray_copy(&copy, two);
  ASSERT_EQ(zop_oarray_count(copy), 2u);
  EXPECT_EQ(zop_oarray_at(copy, 1), zop_oarray_at(one, 0));
  EXPECT_NE(zop_oarray_at(copy, 0), zop_oarray_at(one, 0));
  EXPECT_EQ(zop_oarray_alloc(&copy, ~0u), -1);
  for (OwnedBytes* list : {&one, &two, &copy}) zop_oarray_clear(list);
}

// ---- Creating -----------------------------------------------------------------------------------

TEST_F(RemoteObjects, TheClassChoosesDriverHostAndPath) {
  const std::u16string longest(2047, u'x');
  const struct {
    TextView name;
    std::u16string created;
    TextView refusal;
  } cases[] = {{u"app.obj.1", u"- app.obj.1 I"},
               {u"y5com://host.domain/a/b", u"host.domain a/b I"},
               {u"y5com://host", u"host  I"},
               {u"y5com:/{GUID}", u"- {GUID} I"},
               {u":/path", u"- path I"},
               {u"y5com:path", u"- y5com:path I"},
               {u"other://h/x", u"- other://h/x I"},
               {longest, u"- " + longest.substr(0, 1023) + u" I"},
               {u"none", u"- none I", u"no such class"},
               {u"y5oxil://h/x", u"", u"namespace not supported"},
               {u"y5corba:/{GUID}", u"", u"the partner's drivers cannot create it"}};
  for (const auto& [name, created, refusal] : cases) {
    last_creation.clear();
    const int before = records;
    void* proxy = nullptr;
    VEM_UC message[REMOBJ_MESSAGE_UNITS];
    const bool succeeds = !created.empty() && refusal.empty();
    EXPECT_EQ(library().create_instance(client, name.data(), u"I", nullptr, sizeof proxy, kType,
                                        message, &proxy),
              succeeds ? ZOP_OK : ZOP_FAILURE);
    EXPECT_EQ(last_creation, created);
    EXPECT_EQ(TextView(message), refusal);
    EXPECT_EQ(proxy != nullptr, succeeds);
    EXPECT_EQ(records - before, succeeds ? 2 : 0);
  }
}

TEST_F(RemoteObjects, APartnersExceptionBecomesTheMessage) {
  hang_up();
  zop_call_hooks.dispatch_internal = nullptr;  // or the library would serve the call itself
  functions[u"SYSTEM_CREATE_INSTANCE"] = [](ZOP_HANDLE server) {
    const ZOP_RC rc = ZopGetDataU(server, nullptr, nullptr);
    return rc != ZOP_OK ? rc : ZopRaiseU(server, u"DENIED");
  };
  serve = [this](ZOP_HANDLE server) { return serve_by_name(server); };
  connect();
  VEM_UC message[REMOBJ_MESSAGE_UNITS];
  EXPECT_EQ(library().create_instance(client, u"a", nullptr, nullptr, 0, kType, message, nullptr),
            ZOP_EXCEPTION);
  EXPECT_EQ(TextView(message), u"DENIED raised.");
}

TEST_F(RemoteObjects, AProxyThatCannotBeMadeFailsTheCall) {
  RemObjDriver driver = kDriver;
  driver.create_proxy = [](u32, ZOP_HANDLE, RemObjRecord**) { return 1; };
  RemObjInstallDriverU(kType, &driver);
  void* proxy = nullptr;
  EXPECT_NE(library().create_instance(client, u"counter", nullptr, nullptr, sizeof proxy, kType,
                                      nullptr, &proxy),
            ZOP_OK);
}

TEST_F(RemoteObjects, APartnerCannotChooseIdsThatCollide) {
  constexpr u32 kCount = 2000;
  for (u32 number = 1; number <= kCount; ++number) {
    const auto chosen = std::bit_cast<Uuid>(std::array<u32, 4>{0, -number, 0, number});
    ASSERT_EQ(RemObjRegisterObjectU(client, nullptr, kType, chosen.data(), 0), ZOP_OK);
  }
  EXPECT_LT(ox_zoprot(client)->ids->probes, 100 * kCount);
}

TEST_F(RemoteObjects, WhatAPartnerAsksFailsWithoutMemoryForTheTable) {
  hang_up();  // its server would meet the same want of memory
  const ZOP_HANDLE handle = pair.open();
  const ScarceMemory none(0);
  void* object;
  u32 type;
  VEM_UC message[REMOBJ_MESSAGE_UNITS];
  EXPECT_EQ(zop_oget(handle, id(1), kType, &object, &type), kRotNoMemory);
  EXPECT_EQ(remObjCreateInstance(handle, u"counter", nullptr, nullptr, message, &object, &type),
            ZOP_MEMORY_INSUFFICIENT);
  EXPECT_EQ(remObjInvoke(handle), ZOP_FAILURE);
  EXPECT_EQ(zop_get_cntl(handle), nullptr);
}

TEST_F(RemoteObjects, AnIdIsGivenOnce) {
  EXPECT_NE(create(client, id(1).data()), nullptr);
  EXPECT_EQ(create(client, id(1).data()), nullptr);
  EXPECT_EQ(known_of(1), std::vector<u32>{1});
  EXPECT_EQ(records, 2);
}

TEST_F(RemoteObjects, ThePartnersChainOfAnyLengthGoesWithItsLastId) {
  constexpr u32 kLength = 100'000;
  std::vector<Uuid> ids;
  for (u32 number = 1; number <= kLength; ++number) ids.push_back(id(number * 2654435761u));
  const auto create_with = [&](u32 count) {
    ox_zopput(client, kIdObjectList, ids.data(), count * sizeof(Uuid));
    return create(client);
  };
  ASSERT_NE(create_with(kLength), nullptr);
  EXPECT_EQ(records, kLength + 2);
  ox_zopput_object_id(client, ids.back(), true);
  ASSERT_EQ(call(u"ZOP_PING"), ZOP_OK);
  EXPECT_EQ(records, 1);

  ids[0] = ids[2];  // refused, and nothing of it stays
  ASSERT_NE(create_with(3), nullptr);
  EXPECT_EQ(records, 3);
}

// ---- Calling ------------------------------------------------------------------------------------

TEST_F(RemoteObjects, APartnerCreatesCallsAndReleases) {
  void *first = create(client, id(1).data()), *second = create(client);
  EXPECT_EQ(add(client, first, 5).total, 5);
  EXPECT_EQ(add(client, second, 1, REMOBJ_SET_PROPERTY).total, 1);
  EXPECT_EQ(add(client, first, 2, REMOBJ_GET_PROPERTY).total, 7);
  EXPECT_EQ(stored, 3);

  ox_zopput_object_id(client, id(1), true);
  EXPECT_EQ(add(client, second, 1).total, 2);
  EXPECT_EQ(disconnects, 1);
  const Answer late = add(client, first, 1);
  EXPECT_EQ(late.rc, ZOP_FAILURE);
  EXPECT_EQ(late.told(), u"SYSTEM_FAILURE ZOP_EXTERNAL_ABORT: Invoke failed: 'this' not found");
}

TEST_F(RemoteObjects, MethodsTakeTablesRaiseAndCallBack) {
  void* const counter = create(client);
  const OwnedTable lines(ItCreateU(u"LINES", 4, 0, 0));
  for (const i32 number : {1, 2}) std::memcpy(ItAppLineU(lines.get()), &number, 4);
  EXPECT_EQ(invoke(client, counter, u"Mirror", kNumbers, lines.get()).rc, ZOP_OK);
  ASSERT_EQ(ItFillU(lines.get()), 4u);
  EXPECT_EQ(*static_cast<i32*>(ItGetLineU(lines.get(), 3)), 2);

  const i32 step = 3;
  const Answer raised = invoke(client, counter, u"Raise", kNumber, &step);
  EXPECT_EQ(raised.rc, ZOP_EXCEPTION);
  EXPECT_EQ(raised.told(), u"FULL ");

  own.total = 41;
  const void* const mine = &own;
  EXPECT_EQ(invoke(client, counter, u"Ask", kObject, &mine).total, 42);
  EXPECT_EQ(add(client, counter, 1).total, 4);
}

TEST_F(RemoteObjects, AnotherThreadMayCloseWhileAMethodsTableArrives) {
  static std::jthread closer;
  RemObjDriver driver = kDriver;
  driver.method_init = [](ZOP_HANDLE connection, auto... rest) {
    closer = std::jthread([connection] { ZopCloseU(connection); });
    return kDriver.method_init(connection, rest...);
  };
  driver.method_call = [](auto... all) { return closer.join(), kDriver.method_call(all...); };
  RemObjInstallDriverU(kType, &driver);
  const OwnedTable lines(ItCreateU(u"LINES", 4, 0, 0));
  for (i32 number = 0; number < 50'000; ++number) std::memcpy(ItAppLineU(lines.get()), &number, 4);
  EXPECT_NE(invoke(client, create(client), u"Mirror", kNumbers, lines.get()).rc, ZOP_OK);
  hang_up();
  closer = {};
}

TEST_F(RemoteObjects, ACallFailsAsClosedWhenAnotherThreadClosesWhileADriverRuns) {
  static thread_local ZOP_HANDLE closing;
  static const auto close = [] {
    if (closing != 0) std::jthread([handle = std::exchange(closing, 0)] { ZopCloseU(handle); });
  };
  const auto with = [](auto change) {
    RemObjDriver driver = kDriver;
    change(driver);
    return driver;
  };
  const RemObjDriver drivers[] = {
      with([](auto& driver) { driver.allocate_record = [] { return close(), allocate(); }; }),
      with([](auto& driver) {
        driver.connect = [](auto* record) { return close(), kDriver.connect(record); };
      }),
      with([](auto& driver) {
        driver.create_proxy = [](auto... all) { return close(), kDriver.create_proxy(all...); };
      }),
      with([](auto& driver) { driver.convert = [](auto...) { return close(), 1; }; })};
  ZopInstallFunctionU(
      u"Z_OBJECT",
      [](ZOP_HANDLE server) {
        static Counter answer;
        void* object = &answer;
        const ZOP_PARAMETER exporting[] = {ZOP_PARAM(u"OBJECT", kType, object), {}};
        const ZOP_RC rc = ZopGetDataU(server, nullptr, nullptr);
        return rc != ZOP_OK ? rc : ZopSendDataU(server, exporting, nullptr);
      },
      nullptr);
  for (const RemObjDriver& driver : drivers) {
    SCOPED_TRACE(&driver - drivers);
    RemObjInstallDriverU(kType, &driver);
    void *sent = &own, *received = nullptr;
    const ZOP_PARAMETER importing[] = {ZOP_PARAM(u"SENT", kType, sent), {}};
    const ZOP_PARAMETER exporting[] = {ZOP_PARAM(u"OBJECT", kType, received), {}};
    VEM_UC* key;
    closing = client;
    EXPECT_EQ(ZopCallReceiveExU(client, u"Z_OBJECT", importing, exporting, nullptr, nullptr, &key),
              ZOP_CLOSED);
    EXPECT_EQ(ToldError::ask().message, u"Invalid ZOP handle or connection already closed");
    hang_up();
    connect();
  }
}

TEST_F(RemoteObjects, ACallIsGoneWithItsConnection) {
  void* const counter = create(client);
  const i32 step = 1;
  RemObjCall* call;
  ASSERT_EQ(
      library().call_init(client, kType, &counter, sizeof counter, REMOBJ_METHOD, u"Add", 0, &call),
      ZOP_OK);
  std::jthread([this] { ZopCloseU(client); });
  EXPECT_EQ(library().export_param(call, REMOBJ_IN, nullptr, 1, &kNumber, &step), ZOP_FAILURE);
  EXPECT_EQ(library().call_send(call, nullptr, nullptr, nullptr, 0), ZOP_FAILURE);
  EXPECT_EQ(library().receive(call, nullptr, nullptr, nullptr), ZOP_FAILURE);
}

TEST_F(RemoteObjects, TheDriverLearnsTheKindOfCallAndStoresObjectsItself) {
  static std::vector<u32> kinds;
  RemObjDriver driver = kDriver;
  driver.method_init = [](ZOP_HANDLE connection, RemObjRecord* self, u32 kind, auto... rest) {
    kinds.push_back(kind);
    return kDriver.method_init(connection, self, kind, rest...);
  };
  driver.convert = [](void* target, u32 size, void* object) -> i32 {
    static_cast<Counter*>(object)->total += 100;
    return std::memcpy(target, &object, size), 0;
  };
  RemObjInstallDriverU(kType, &driver);
  void* const counter = create(client);
  EXPECT_EQ(static_cast<Counter*>(counter)->total, 100);
  const std::vector<u32> sent = {REMOBJ_SET_PROPERTY | REMOBJ_NO_REPLY, REMOBJ_GET_PROPERTY,
                                 REMOBJ_METHOD};
  for (const u32 kind : sent) add(client, counter, 1, kind);
  EXPECT_EQ(kinds, sent);
}

TEST_F(RemoteObjects, AReplyCanBeReceivedLater) {
  void* const counter = create(client);
  const i32 step = 4;
  RemObjCall* call;
  ASSERT_EQ(
      library().call_init(client, kType, &counter, sizeof counter, REMOBJ_METHOD, u"Add", 0, &call),
      ZOP_OK);
  ASSERT_EQ(library().export_param(call, REMOBJ_IN, nullptr, 1, &kNumber, &step), ZOP_OK);
  Answer answer;
  ASSERT_EQ(library().call_send(call, &answer, describe_answer, nullptr, /*no_receive=*/1), ZOP_OK);
  EXPECT_EQ(answer.total, 0);
  const RemObjDone negate = [](void* data, const RemObjValue*) {
    static_cast<Answer*>(data)->total *= -1;
  };
  EXPECT_EQ(library().receive(call, &answer, describe_answer, negate), ZOP_OK);
  EXPECT_EQ(answer.total, -4);
}

TEST_F(RemoteObjects, CallsWithoutReplyLeaveWithTheNext) {
  void* const counter = create(client);
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(add(client, counter, 10, REMOBJ_METHOD | REMOBJ_NO_REPLY).rc, ZOP_OK);
  }
  EXPECT_EQ(stored, 0);
  EXPECT_EQ(add(client, counter, 1).total, 21);
}

TEST_F(RemoteObjects, AWrongCallIsRefusedBeforeItIsWritten) {
  void* const counter = create(client);
  for (const u32 kind : {0, 3, 8}) EXPECT_EQ(add(client, counter, 1, kind).rc, 14);
  EXPECT_EQ(add(0, counter, 1).rc, ZOP_FAILURE);
  RemObjCall* call;
  const auto begin = [&](u32 self_bytes) {
    return library().call_init(client, kType, &counter, self_bytes, REMOBJ_METHOD, u"Add", 0,
                               &call);
  };
  EXPECT_EQ(begin(4), ZOP_INVALID_PARAMETER);
  ASSERT_EQ(begin(8), ZOP_OK);
  constexpr RemObjValue kHalf = REMOBJ_VALUE(kType, 4);
  EXPECT_EQ(library().export_param(call, REMOBJ_IN, u"Other", 1, &kHalf, &counter),
            ZOP_INVALID_PARAMETER);
  Answer answer;
  EXPECT_EQ(library().call_send(call, &answer, describe_answer, nullptr, 0), ZOP_OK);
  EXPECT_EQ(add(client, counter, 1).total, 1);
  u32 foreign[16] = {};
  EXPECT_EQ(error_of([&] { remObjInvokeReturn(foreign, 0, u"X", -1, &kNumber, foreign); }).id,
            u"REMOBJ_ILLEGAL_CONTEXT");
}

TEST_F(RemoteObjects, ABrokenCallEndsItsConnectionAlone) {
  const auto self = [&] { put_id(kIdObject, 1); };
  const auto method = [&](TextView name) { put_text(client, kIdMethodName, name); };
  const auto index = [&] { put_number(kIdParameterIndex, 1); };
  const auto value = [&] { put_number(kIdValue, 1); };
  const std::pair<std::function<void()>, TextView> cases[] = {
      {[] {}, u"'this' not found"},
      {self, u"'this' not found"},
      {[&] { put_id(kIdObject, 2), method(u"Add"); }, u"'this' not found"},
      {[&] { put_id(kIdObject, 0), method(u"Add"); }, u"'this' not found"},
      {[&] { index(), value(); }, u"'this' not found"},
      {[&] { method(u"Add"), self(); }, u"REMOBJ_METHOD_WITHOUT_DRIVER"},
      {[&] { self(), method(u"Unknown"), index(), value(); }, u"REMOBJ_DRIVER_METHODINIT"},
      {[&] { self(), index(), value(), method(u"Add"); }, u"REMOBJ_PARAMETER_STATE"},
      {[&] { self(), method(u"Add"), method(u"Add"); }, u"REMOBJ_PARAMETER_STATE"},
      {[&] { self(), method(u"Add"), index(), self(), value(); }, u"REMOBJ_PARAMETER_STATE"},
      {[&] { self(), method(u"Fail"); }, u"'pDriver->MethodCall()' Failed"},
      {[&] { self(), method(u"Forget"); }, u"'pDriver->MethodCall()' Failed"}};
  for (const auto& [write, reason] : cases) {
    ASSERT_NE(create(client, id(1).data()), nullptr);
    EXPECT_EQ(invoke_with(write).exception, u"Invoke failed: " + std::u16string(reason));
    client = 0;  // asking for the error has freed it
    hang_up();
    EXPECT_EQ(server_result, ZOP_FAILURE);
    EXPECT_EQ(std::pair(+records, +stored), std::pair(0, 0));
    connect();
  }
}

TEST_F(RemoteObjects, AnObjectOutlastsItsReleaseWithinItsCall) {
  RemObjDriver driver = kDriver;
  driver.method_call = [](void* data, void* context, RemObjReturn send, void* work, i32* result) {
    return disconnects != 0 ? 1 : run_method(data, context, send, work, result);
  };
  RemObjInstallDriverU(kType, &driver);
  create(client, id(1).data());
  const Answer answer = invoke_with([&] {
    put_id(kIdObject, 1), put_text(client, kIdMethodName, u"Add"), put_id(kIdReleaseObject, 1);
    put_number(kIdParameterIndex, 1), put_number(kIdValue, 6);
  });
  EXPECT_EQ(answer.total, 6);
  ASSERT_EQ(call(u"ZOP_PING"), ZOP_OK);
  EXPECT_EQ(disconnects, 1);
}

TEST_F(RemoteObjects, ACallCanBeServedWithoutItsParameters) {
  ZopInstallFunctionU(
      u"Z_PLAIN",
      [](ZOP_HANDLE server) {
        const auto served = remObjReceiveThis(server);
        return served ? remObjInvokeWith(served.get()) : ZOP_FAILURE;
      },
      nullptr);
  add(client, create(client, id(1).data()), 4);
  const Answer answer = invoke_with(
      [&] {
        put_id(kIdObject, 1), put_text(client, kIdMethodName, u"Add");
        put_number(kIdParameterIndex, 1), put_number(kIdValue, 6);
      },
      u"Z_PLAIN");
  EXPECT_EQ(answer.total, 4);
}

}  // namespace remote_objects_test
