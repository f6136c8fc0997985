// The library's own functions, called with values and tables of any type and size.

#include "api/installed_functions.h"
#include "api/structure_installation.h"
#include "api/test_serving.h"
#include "api/unit_records.h"

namespace hostile_calls_test {

// The parameters and tables of all of them: each ignores those of the others.
constexpr TextView kParameters[] = {u"ONE_WAY",  u"COMMENT",    u"CLASS",      u"INTERFACE",
                                    u"ROTID",    u"CALLID",     u"TID",        u"SYSID",
                                    u"STGUICMD", u"SYSNR",      u"EXCLUSIV",   u"COMMAND",
                                    u"CHECK",    u"REG_SERVER", u"USE_GWHOST", u"ZOPSYSTEM_ID"};
constexpr TextView kTables[] = {u"PINGIN", u"PINGOUT",    u"DOCU", u"DATA",
                                u"STATE",  u"ZOP_FIELDS", u"TAB"};

class HostileCalls : public ServingTest {
 protected:
  // Each on a connection of its own, which it may end.
  void call_all(const ZOP_PARAMETER* importing, ZOP_TABLE* tables) {
    for (const InstalledFunction& function : zop_installed_functions()) {
      for (const bool as_unit : {false, true}) {
        reconnect(++calls_ % 3 == 0 ? narrow_open_info() : unicode_open_info());
        const ZOP_RC rc = as_unit
                              ? ZopIndirectCallExU(client, function.name, importing, tables, u"ID")
                              : call(function.name, importing, nullptr, tables);
        EXPECT_NE(rc, ZOP_INVALID_PARAMETER);  // it would not have been sent
        hang_up();
        zop_for_each_connection([](ZOP_HANDLE left, ZopCntl&) { FAIL() << left << " is left"; });
      }
    }
  }

  void SetUp() override { ASSERT_EQ(zop_function_list_init(), ZOP_OK); }

 private:
  u32 calls_ = 0;
};

TEST_F(HostileCalls, WithOddValuesEndTheirConnectionAtMost) {
  const std::pair<u32, u32> shapes[] = {
      {ZOPTYPE_CHAR, 0}, {ZOPTYPE_CHAR, 2},    {ZOPTYPE_CHAR, 1024}, {ZOPTYPE_CHAR, 70'000},
      {ZOPTYPE_BYTE, 1}, {ZOPTYPE_BYTE, 4097}, {ZOPTYPE_INT, 4}};
  for (const auto& [type, bytes] : shapes) {
    for (const VEM_UC unit : {u'$', u'\xD800'}) {
      std::u16string value(bytes / 2 + 1, unit);
      std::vector<ZOP_PARAMETER> importing;
      for (const TextView name : kParameters) {
        importing.push_back(
            {name.data(), static_cast<u32>(name.size()), type, bytes, value.data()});
      }
      importing.emplace_back();
      call_all(importing.data(), nullptr);
    }
  }
}

TEST_F(HostileCalls, WithOddTablesEndTheirConnectionAtMost) {
  for (const u32 width : {1, 33, 49, 1917, 20'000}) {
    for (const bool all_the_same : {false, true}) {
      std::vector<OwnedTable> owned;
      std::vector<ZOP_TABLE> tables;
      for (const TextView name : kTables) {
        if (owned.empty() || !all_the_same) owned.emplace_back(ItCreateU(u"ODD", width, 0, 0));
        std::memset(ItAppLineU(owned.back().get()), 0xFF, width);
        tables.push_back(entry(name, owned.back(), ZOPTYPE_BYTE));
      }
      tables.emplace_back();
      call_all(nullptr, tables.data());
    }
  }
}

}  // namespace hostile_calls_test
