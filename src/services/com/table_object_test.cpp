// Tables and structures as objects, and their trace.
#include <sys/stat.h>
#include <unistd.h>

#include <thread>

#include "api/test_library.h"
#include "call/structure_types.h"
#include "platform/failing_allocations.h"
#include "platform/registry.h"
#include "services/com/com_objects.h"
#include "services/com/com_trace.h"
#include "text/system_names.h"
#include "zop/zop.h"

namespace table_object_test {

using namespace zop_com;

template <class Interface>
Reference<Interface> as(IUnknown& object, const GUID& id) {
  Reference<Interface> found;
  EXPECT_EQ(query(object, id, &found), S_OK);
  return found;
}

Reference<IVEMzop> new_table() {
  void* made;
  EXPECT_EQ(ZopCreateItabObjU(CLSID_CVEMzopITab, nullptr, 0, IID_IVEMzop, &made), S_OK);
  return Reference<IVEMzop>(static_cast<IVEMzop*>(made));
}

Reference<IVEMzopStructDesc> describe(const std::vector<FieldDescription>& fields) {
  void* made;
  EXPECT_EQ(ZopCreateItabObjU(CLSID_CVEMzopStructDescImpl, nullptr, 0, IID_IUnknown, &made), S_OK);
  Reference<IVEMzopStructDesc> description(static_cast<IVEMzopStructDesc*>(made));
  EXPECT_EQ(description->AddFields(static_cast<u32>(fields.size()), fields.data()), S_OK);
  return description;
}

template <class Object, class Interface>
u32 ask(const Reference<Object>& object, HRESULT (Interface::*question)(u32*)) {
  u32 answer = 12345;
  EXPECT_EQ((object.get()->*question)(&answer), S_OK);
  return answer;
}

ZOP_TYPEHANDLE handle_of(const Reference<IVEMzopStructDesc>& description) {
  description->Lock();
  return ask(as<IVEMzopStructDescInternal>(*description, IID_IVEMzopStructDescInternal),
             &IVEMzopStructDescInternal::GetTypeHandle);
}

Bytes line_of(const Reference<IVEMzop>& table, u32 number) {
  Bytes line(ask(table, &IVEMzop::Leng));
  EXPECT_EQ(table->GetLine(number, 1000, line.data()), S_OK);
  return line;
}

class ComObjectTest : public LibraryTest {
 protected:
  void TearDown() override {
    EXPECT_EQ(table_instances.active, 0u);
    EXPECT_EQ(description_instances.active, 0u);
  }
};

// ---- Descriptions -------------------------------------------------------------------------------

TEST_F(ComObjectTest, LaysFieldsOutAndHandsThemBack) {
  const auto line = describe({{u"LETTER", ZOPTYPE_CHAR, 10},
                              {u"I", ZOPTYPE_INT, 4},
                              {u"P", ZOPTYPE_BCD, 3, 2},
                              {u"F", ZOPTYPE_FLOAT, 8},
                              {u"B", ZOPTYPE_INT1, 1}});
  EXPECT_EQ(ask(line, &IVEMzopStructDesc::GetLength), 33u);
  EXPECT_EQ(line->Lock(), S_OK);
  EXPECT_EQ(ask(line, &IVEMzopStructDesc::GetLength), 40u);
  EXPECT_EQ(ask(line, &IVEMzopStructDesc::GetAlignment), 8u);
  EXPECT_EQ(line->AddField(u"X", ZOPTYPE_INT, 4, 0, nullptr), E_VEMZOP_LOCKED);

  u32 count, units;
  FieldRecord* fields;
  VEM_UC* names;
  ASSERT_EQ(line->GetFields(&count, &fields, &names, &units), S_OK);
  std::vector<u32> offsets;
  for (const FieldRecord& field : std::span(fields, count)) offsets.push_back(field.offset);
  EXPECT_EQ(offsets, (std::vector<u32>{0, 12, 16, 24, 32}));
  EXPECT_EQ(units, 15u);
  EXPECT_EQ(TextView(names + fields[2].name_position), u"P");
  EXPECT_EQ(fields[2].decimals, 2u);
  std::free(fields);
  std::free(names);

  VEM_UC name[4];
  u32 type, length, decimals;
  EXPECT_EQ(line->GetField(0, name, 4, &type, &length, &decimals, nullptr, nullptr), S_OK);
  EXPECT_EQ(TextView(name), u"LET");
  EXPECT_EQ(line->GetField(5, name, 4, &type, &length, &decimals, nullptr, nullptr),
            E_VEMZOP_NO_SUCH_FIELD);
}

TEST_F(ComObjectTest, ARefusedFieldChangesNothing) {
  const auto line = describe({{u"C", ZOPTYPE_CHAR, 2}});
  const auto empty = describe({});
  const auto number = describe({{u"F", ZOPTYPE_FLOAT, 8}});
  const struct {
    FieldDescription field;
    const char* reason;  // null: none is written
    HRESULT result = E_VEMZOP_INVALID_TYPE;
  } cases[] = {
      {{u"X", 5, 4}, "Type 5 [E_VEMZOP_INVALID_TYPE]"},
      {{u"X", kNestedStructure, 4}, "undefined structure"},
      {{u"X", ZOPTYPE_INT, 4, 0, number.get()}, "unrequired structure"},
      {{u"X", ZOPTYPE_INT, 0}, "length == 0"},
      {{u"X", kNestedStructure, 4, 0, empty.get()}, "cannot lock structure"},
      {{u"X", kNestedStructure, 4, 0, line.get()}, "**** structur:"},
      {{u"X", kNestedStructure, UINT32_MAX, 0, number.get()}, nullptr, E_INVALIDARG},
      {{nullptr, ZOPTYPE_INT, 4}, nullptr, E_POINTER},
  };
  for (const auto& [field, reason, result] : cases) {
    const std::size_t before = error_file().size();
    EXPECT_EQ(line->AddField(field.name, field.type, field.length, 0, field.nested), result);
    const std::string written = error_file().substr(before);
    EXPECT_TRUE(reason ? contains(written, reason) : written.empty()) << written;
    EXPECT_EQ(ask(line, &IVEMzopStructDesc::GetFieldCount), 1u);
    EXPECT_EQ(ask(line, &IVEMzopStructDesc::GetAlignment), 2u);
    EXPECT_EQ(ask(line, &IVEMzopStructDesc::IsFlat), 1u);
    EXPECT_EQ(ask(line, &IVEMzopStructDesc::HasStructures), 0u);
    EXPECT_EQ(ask(line, &IVEMzopStructDesc::IsLocked), 0u);
  }
}

TEST_F(ComObjectTest, KeepsTheFieldsBeforeARefusedOneAndHandsNestedOnesOut) {
  const auto inner = describe({{u"I", ZOPTYPE_INT, 4}});
  const auto line = describe({});
  const FieldDescription fields[] = {
      {u"N", kNestedStructure, 4, 0, inner.get()}, {u"X", 5, 4}, {u"C", ZOPTYPE_CHAR, 2}};
  EXPECT_EQ(line->AddFields(1, nullptr), E_POINTER);
  EXPECT_EQ(line->AddFields(3, fields), E_VEMZOP_INVALID_TYPE);
  EXPECT_TRUE(contains(error_file(), "unsupported type [E_VEMZOP_INVALID_TYPE]"));
  EXPECT_EQ(ask(line, &IVEMzopStructDesc::GetFieldCount), 1u);
  EXPECT_EQ(ask(line, &IVEMzopStructDesc::HasStructures), 1u);
  EXPECT_EQ(ask(line, &IVEMzopStructDesc::IsFlat), 0u);
  EXPECT_EQ(ask(inner, &IVEMzopStructDesc::IsLocked), 1u);

  VEM_UC name[2];
  u32 type, unused;
  IVEMzopStructDesc* nested;
  ASSERT_EQ(line->GetField(0, name, 2, &type, &unused, &unused, nullptr, &nested), S_OK);
  EXPECT_EQ(std::pair(type, nested), std::pair(u32{kNestedStructure}, inner.get()));
  EXPECT_EQ(nested->Release(), 2u);  // the test's and the line's

  FieldRecord* records;
  VEM_UC* names;
  ASSERT_EQ(line->GetFields(&unused, &records, &names, &unused), S_OK);
  EXPECT_EQ(records[0].nested->Release(), 2u);
  std::free(records);
  std::free(names);
}

TEST_F(ComObjectTest, ADescriptionCanBeNamedEvenWhenLocked) {
  ZopSetTraceU(0, 1);
  auto line = describe({{u"I", ZOPTYPE_INT, 4}});
  line->Lock();
  EXPECT_EQ(line->SetName(nullptr), E_POINTER);
  EXPECT_EQ(line->SetName(u"LINE"), S_OK);
  VEM_UC* name;
  ASSERT_EQ(line->GetName(&name), S_OK);
  EXPECT_EQ(TextView(name), u"LINE");
  std::free(name);
  line.reset();
  EXPECT_TRUE(contains(trace_file(), " CVEMzopStructDescImpl(#1, unnamed) Locked\n"));
  EXPECT_TRUE(contains(trace_file(), " ~CVEMzopStructDescImpl(#1) LINE\n"));
}

TEST_F(ComObjectTest, InitializesALineAndNothingBeyond) {
  const auto line = describe({{u"C", ZOPTYPE_CHAR, 2},
                              {u"N", ZOPTYPE_NUM, 4},
                              {u"P", ZOPTYPE_BCD, 2},
                              {u"W", ZOPTYPE_WIDE_2, 4},
                              {u"B", ZOPTYPE_INT1, 1}});
  Bytes bytes = {9, 9, 9, 9, 9, 9, 9, 9, 9, 9, 0, 0, 9};
  EXPECT_EQ(line->InitLine(bytes.data(), 6), S_OK);  // ends where the packed number begins
  EXPECT_EQ(bytes, (Bytes{' ', 0, '0', 0, '0', 0, 9, 9, 9, 9, 0, 0, 9}));
  EXPECT_EQ(line->InitLine(bytes.data(), 13), S_OK);
  EXPECT_EQ(bytes, (Bytes{' ', 0, '0', 0, '0', 0, 0, 0x0C, ' ', 0, 0, 0, 0}));
  EXPECT_EQ(line->InitLine(bytes.data(), 0), E_INVALIDARG);
}

TEST_F(ComObjectTest, InstallsWhatItDescribes) {
  const auto inner = describe({{u"B", ZOPTYPE_INT1, 1}, {u"I", ZOPTYPE_INT, 4}});
  ZOP_TYPEHANDLE type;
  EXPECT_EQ(as<IVEMzopStructDescHandle>(*inner, IID_IVEMzopStructDescHandle)->GetTypeHandle(&type),
            OLE_E_NOTRUNNING);
  const ZOP_TYPE_ELEMENT same[] = {{u"B", ZOPTYPE_INT1, 1}, {u"I", ZOPTYPE_INT, 4}};
  ASSERT_EQ(ZopInstallStructureU(u"SAME", same, 2, &type), ZOP_OK);
  EXPECT_EQ(handle_of(inner), type);
  EXPECT_EQ(handle_of(describe({{u"S", ZOPTYPE_INT2, 2}})), u32{ZOPTYPE_INT2});

  const FieldDescription byte = {u"B", ZOPTYPE_INT1, 1};
  const std::vector<FieldDescription> cases[] = {
      {{u"N", kNestedStructure, 8, 0, inner.get()}},
      {byte, {u"N", kNestedStructure, 16, 0, inner.get()}, byte},
      {byte, {u"W", ZOPTYPE_WIDE_2, 4}, byte},
      {byte, {u"W", ZOPTYPE_WSTRING, 4}, byte},
  };
  for (const auto& fields : cases) {
    const auto line = describe(fields);
    const StructureDescriptor& installed = *zop_structure_of(TypeHandleToRudi(handle_of(line)));
    EXPECT_EQ(u32{installed.heads[kOwnLayout].length}, ask(line, &IVEMzopStructDesc::GetLength));
    for (u32 index = 0; index < fields.size(); ++index) {
      VEM_UC name;
      u32 unused, offset;
      line->GetField(index, &name, 1, &unused, &unused, &unused, &offset, nullptr);
      EXPECT_EQ(
          std::ranges::count(installed.components(kOwnLayout), offset, &StructureComponent::offset),
          1);
    }
  }

  const auto cramped = describe({{u"N", kNestedStructure, 4, 0, inner.get()}, byte});
  cramped->Lock();
  EXPECT_EQ(
      as<IVEMzopStructDescHandle>(*cramped, IID_IVEMzopStructDescHandle)->GetTypeHandle(&type),
      E_FAIL);
}

TEST_F(ComObjectTest, HasOneTypeId) {
  const auto line = describe({});
  GUID first = {}, second;
  EXPECT_EQ(line->SetTypeId(&first), E_INVALIDARG);
  EXPECT_EQ(line->GetTypeId(&first), S_OK);
  EXPECT_EQ(line->SetTypeId(&IID_IVEMzop), E_VEMZOP_LOCKED);
  EXPECT_EQ(line->GetTypeId(&second), S_OK);
  EXPECT_TRUE(first == second && first != GUID{});

  const auto given = describe({});
  EXPECT_EQ(given->SetTypeId(&first), S_OK);
  EXPECT_EQ(given->GetTypeId(&second), S_OK);
  EXPECT_TRUE(first == second);
}

// ---- Tables -------------------------------------------------------------------------------------

TEST_F(ComObjectTest, MakesOnlyWhatItKnows) {
  void* made = this;
  EXPECT_EQ(ZopCreateItabObjU(IID_IVEMzop, nullptr, 0, IID_IVEMzop, &made), REGDB_E_CLASSNOTREG);
  EXPECT_EQ(ZopCreateItabObjU(CLSID_CVEMzopITab, nullptr, 0, IID_IVEMzopChannel, &made),
            E_NOINTERFACE);
  EXPECT_EQ(made, nullptr);
  const struct {
    u32 type, count;
    HRESULT result;
    u32 width;
  } cases[] = {
      {ZOPTYPE_CHAR, 10, S_OK, 20},       {ZOPTYPE_DATE, 1, S_OK, 16},
      {5, 1, E_VEMZOP_INVALID_TYPE, 0},   {11, 1, E_VEMZOP_INVALID_TYPE, 0},
      {ZOPTYPE_CHAR, 0, E_INVALIDARG, 0}, {ZOPTYPE_DATE, 0x10000001, E_INVALIDARG, 0},
  };
  for (const auto& with : cases) {
    const auto table = new_table();
    EXPECT_EQ(table->Create(nullptr, with.type, with.count), with.result);
    u32 width = 1;
    EXPECT_EQ(table->Leng(&width), with.result == S_OK ? S_OK : OLE_E_NOTRUNNING);
    EXPECT_EQ(width, with.width);
  }
  EXPECT_EQ(new_table()->CreateStructuredEx(u"T", describe({}).get(), 1), DB_E_NOTSUPPORTED);
  EXPECT_EQ(new_table()->CreateStructuredEx(u"T", describe({}).get(), 0), E_VEMZOP_INVALID_TYPE);
}

TEST_F(ComObjectTest, CopiesLinesInAndOut) {
  const auto table = new_table();
  ASSERT_EQ(table->Create(u"T", ZOPTYPE_CHAR, 2), S_OK);
  EXPECT_EQ(table->Create(u"T", ZOPTYPE_CHAR, 2), E_UNEXPECTED);
  EXPECT_EQ(table->AppLine(2, u"a"), S_OK);
  EXPECT_EQ(table->InsLine(1, 100, nullptr), S_OK);
  EXPECT_EQ(line_of(table, 1), (Bytes{' ', 0, ' ', 0}));
  EXPECT_EQ(line_of(table, 2), (Bytes{'a', 0, ' ', 0}));
  EXPECT_EQ(table->PutLine(1, 3, "xyz"), S_OK);
  EXPECT_EQ(table->PutLine(2, 1, "q"), S_OK);
  EXPECT_EQ(line_of(table, 2), (Bytes{'q', 0, 0, 0}));
  char part[] = "....";
  EXPECT_EQ(table->GetLine(1, 2, part), S_OK);
  EXPECT_STREQ(part, "xy..");

  for (const u32 missing : {0u, 4u}) {
    EXPECT_EQ(table->GetLine(missing, 4, part), E_FAIL);
    EXPECT_EQ(table->PutLine(missing, 4, part), E_FAIL);
    EXPECT_EQ(table->PutLine(missing, 1, part), E_FAIL);
    EXPECT_EQ(table->InsLine(missing, 4, part), E_FAIL);
    EXPECT_EQ(table->DelLine(missing), E_FAIL);
  }

  const auto raw = as<IVEMzopITabRaw>(*table, IID_IVEMzopITabRaw);
  void* address;
  ASSERT_EQ(raw->AppLine(&address), S_OK);
  static_cast<u8*>(address)[0] = '!';
  EXPECT_EQ(raw->DelLine(1), S_OK);
  EXPECT_EQ(line_of(table, 2), (Bytes{'!', 0, ' ', 0}));
  EXPECT_EQ(table->Free(), S_OK);
  {
    const auto append = [&] {
      for (u32 i = 0; i < 500; ++i) table->AppLine(sizeof i, &i);
    };
    const std::jthread one(append), other(append);
  }
  EXPECT_EQ(ask(table, &IVEMzop::Fill), 1000u);
}

TEST_F(ComObjectTest, ReachesLinesByAddress) {
  const auto table = new_table();
  const auto raw = as<IVEMzopITabRaw>(*table, IID_IVEMzopITabRaw);
  void* address = this;
  VEM_UC text[3] = {};
  EXPECT_EQ(raw->AppLine(&address), OLE_E_NOTRUNNING);
  EXPECT_EQ(address, nullptr);
  EXPECT_EQ(raw->AppLine(nullptr), E_POINTER);
  EXPECT_EQ(raw->CpyLine(1, nullptr), OLE_E_NOTRUNNING);
  EXPECT_EQ(raw->Free(), OLE_E_NOTRUNNING);

  ASSERT_EQ(table->Create(u"T", ZOPTYPE_NUM, 2), S_OK);
  EXPECT_EQ(raw->CpyLine(1, nullptr), E_POINTER);
  EXPECT_EQ(raw->CpyLine(1, text), E_FAIL);
  ASSERT_EQ(raw->AppLine(&address), S_OK);
  EXPECT_EQ(raw->PutLine(1, u"12"), S_OK);
  ASSERT_EQ(raw->InsLine(1, &address), S_OK);
  EXPECT_EQ(TextView(static_cast<VEM_UC*>(address), 2), u"00");
  ASSERT_EQ(raw->GupLine(2, &address), S_OK);
  static_cast<VEM_UC*>(address)[0] = u'9';
  EXPECT_EQ(raw->CpyLine(2, text), S_OK);
  EXPECT_EQ(TextView(text), u"92");

  ITAB_H behind;
  ASSERT_EQ(as<IVEMzopITabInternal>(*raw, IID_IVEMzopITabInternal)->GetTable(&behind), S_OK);
  ASSERT_EQ(raw->GetLine(2, &address), S_OK);
  EXPECT_EQ(address, ItGetLineU(behind, 2));
}

TEST_F(ComObjectTest, ATableOfOneTypeDescribesItsWholeLine) {
  const auto table = new_table();
  ASSERT_EQ(table->Create(u"T", ZOPTYPE_TIME, 2), S_OK);
  IVEMzopStructDesc* given;
  ASSERT_EQ(table->GetStructDesc(&given), S_OK);
  const Reference<IVEMzopStructDesc> line(given);
  EXPECT_EQ(ask(line, &IVEMzopStructDesc::GetLength), 24u);
  EXPECT_EQ(ask(line, &IVEMzopStructDesc::IsLocked), 1u);
  u32 first = 1, third = 1;
  uint64_t fourth = 1;
  EXPECT_EQ(table->GetTableInfo(&first, nullptr, &third, &fourth), S_OK);
  EXPECT_EQ(first + third + fourth, 0u);
}

TEST_F(ComObjectTest, TakesTablesOverAndGivesThemBack) {
  const auto table = new_table();
  const auto attach = as<IVEMzopITabAttach>(*table, IID_IVEMzopITabAttach);
  ASSERT_EQ(table->Create(u"T", ZOPTYPE_BYTE, 4), S_OK);
  table->AppLine(0, nullptr);
  table->PutLine(1, 1, "a");
  ITAB_H narrow;
  ASSERT_EQ(attach->Detach(&narrow), S_OK);
  EXPECT_EQ(attach->Attach(narrow, describe({{u"X", ZOPTYPE_BYTE, 5}}).get()), E_INVALIDARG);
  EXPECT_TRUE(contains(error_file(), "Attach a 4 bytes wide ITAB to a 5 bytes wide"));

  ASSERT_EQ(table->Create(u"WIDE", ZOPTYPE_BYTE, 400), S_OK);
  EXPECT_EQ(attach->Attach(narrow, nullptr), E_UNEXPECTED);
  table->AppLine(0, nullptr);
  EXPECT_EQ(table->PutLine(1, 399, Bytes(399, 7).data()), S_OK);

  const auto internal = as<IVEMzopITabInternal>(*new_table(), IID_IVEMzopITabInternal);
  EXPECT_EQ(internal->Attach(narrow, nullptr), E_POINTER);
  ASSERT_EQ(internal->Attach(narrow, describe({{u"X", ZOPTYPE_BYTE, 4}}).get()), S_OK);
  VEM_UC* name;
  ASSERT_EQ(as<IVEMzop>(*internal, IID_IVEMzop)->GetName(&name), S_OK);
  EXPECT_EQ(TextView(name), u"Anonymous");
  std::free(name);
  EXPECT_EQ(internal->Attach(nullptr, nullptr), S_OK);
  EXPECT_EQ(ItFillU(narrow), 1u);
  ItDeleteU(narrow);
}

TEST_F(ComObjectTest, LaysAViewOverCharactersOnly) {
  const auto numbers = new_table(), text = new_table();
  const auto view = describe({{u"A", ZOPTYPE_CHAR, 4}});
  ASSERT_EQ(numbers->Create(nullptr, ZOPTYPE_INT, 1), S_OK);
  ASSERT_EQ(text->CreateStructured(nullptr, describe({{u"N", ZOPTYPE_NUM, 4}}).get()), S_OK);
  EXPECT_EQ(numbers->SetViewDesc(view.get()), E_VEMZOP_NOT_FLAT);
  EXPECT_EQ(text->SetViewDesc(view.get()), S_OK);
  EXPECT_EQ(text->SetViewDesc(numbers.get()), E_NOINTERFACE);
  EXPECT_EQ(text->SetViewDesc(describe({{u"A", ZOPTYPE_CHAR, 6}}).get()), E_VEMZOP_VIEW_TOO_LONG);
  IVEMzopStructDesc* kept;
  ASSERT_EQ(text->GetViewDesc(&kept), S_OK);
  EXPECT_EQ(Reference<IVEMzopStructDesc>(kept), view);
}

TEST_F(ComObjectTest, SurvivesAShortageOfMemory) {
  new_table();  // the first object reads the registry
  EXPECT_TRUE(survives_failing_allocations(
      [] {
        void* made;
        HRESULT result = ZopCreateItabObjU(CLSID_CVEMzopITab, nullptr, 0, IID_IVEMzop, &made);
        if (failed(result)) return result;
        const Reference<IVEMzop> table(static_cast<IVEMzop*>(made));
        result = table->Create(u"A NAME THAT NEEDS MEMORY", ZOPTYPE_CHAR, 4);
        return failed(result) ? result : table->AppLine(0, nullptr);
      },
      S_OK, {E_OUTOFMEMORY, E_FAIL}));
}

// ---- Trace --------------------------------------------------------------------------------------

TEST_F(ComObjectTest, ReportsLeaksWhenAskedTo) {
  new_table();
  const auto second = new_table();
  dump_statistics(true, false);
  on_module_event(ModuleEvent::kDetach);
  EXPECT_EQ(error_file() + trace_file(), "");
  ZopSetLeakTraceU(1);
  on_module_event(ModuleEvent::kDetach);
  EXPECT_TRUE(contains(error_file(), " 2 CVEMzopITab instances created so far [INTERFACE_LEAK]"));
  EXPECT_TRUE(contains(error_file(), " 1 CVEMzopITab instances currently active [INTERFACE_LEAK]"));

  as<IVEMzopITabInternal>(*second, IID_IVEMzopITabInternal)->SetTrace(1);
  second->Create(u"T", ZOPTYPE_INT, 1);
  dump_statistics(false, false);
  EXPECT_TRUE(contains(trace_file(), ">>>> table_ob:"));
  EXPECT_TRUE(contains(trace_file(), " IVEMzopITab(#2, T) Created\n"));
  EXPECT_TRUE(contains(trace_file(), " 1 CVEMzopITab instances currently active\n"));
}

constexpr TextView kTraceKey =
    u"HKEY_LOCAL_MACHINE\\Software\\VEM\\MTS\\Options\\ZOP_TRACE_ADO_OPERATION";

TEST_F(ComObjectTest, OpensTheOperationTraceOnlyForAWholeName) {
  const auto path = folder.path / "operations";
  const struct {
    u32 type;
    int more_bytes;
    bool opens;
  } cases[] = {{platform::REG_SZ, 0, true},       {platform::REG_SZ, 1, false},
               {platform::REG_SZ, -2, false},     {platform::REG_MULTI_SZ, 0, false},
               {platform::REG_MULTI_SZ, 2, true}, {platform::REG_BINARY, 0, false}};
  platform::create_registry_key(kTraceKey);
  for (const auto& with : cases) {
    platform::RegistryValue value = platform::registry_text(text_from_system(path.string()));
    value.type = with.type;
    value.data.resize(value.data.size() + with.more_bytes);
    platform::set_registry_value(kTraceKey, u"", value);
    new_table();
    zop_ado_trace_close();
    EXPECT_EQ(std::filesystem::remove(path), with.opens) << with.type << " " << with.more_bytes;
  }
}

// As in the child of a fork, the thread never comes back: its trace is a pipe without a reader.
TEST_F(ComObjectTest, LetsTheProcessEndWhileAThreadMakesItsFirstObject) {
  const auto path = folder.path / "operations";
  ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
  platform::create_registry_key(kTraceKey);
  platform::set_registry_value(kTraceKey, u"",
                               platform::registry_text(text_from_system(path.string())));
  const auto run = [] {
    static constinit std::atomic<bool> started = false;
    alarm(20);
    std::thread([] {
      started = true;
      new_table();
    }).detach();
    while (!started) std::this_thread::yield();
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    std::exit(0);
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

}  // namespace table_object_test
