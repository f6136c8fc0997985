#include "codepages/engine_names.h"

#include <gtest/gtest.h>

#include <thread>

#include "text/system_names.h"

namespace engine_names_test {

TEST(EngineNames, AtTheEdgesOfTheirTables) {
  const std::pair<std::string, const char*> cases[] = {
      {system_name(rscpmn__method_name(15)), "1B_to_1B"},
      {system_name(rscpmn__method_name(38)), "nu16le_get_tab"},
      {system_name(rscpmn__method_name(45)), "mbconv_2022tab"},
      {system_name(rscpmn__method_name(46)), "unknown(46)"},
      {system_name(rscpmn__method_name(-1)), "unknown(-1)"},
      {system_name(rscpnkn__nls_kind_name(9)), "unknown(9)"},
      {system_name(rscpnkn__nls_kind_name(39)), "NLS_AsianUni"},
      {system_name(rscpirn__in_rule_name(71)), "in_rule_2022_SW"},
      {system_name(rscpirn__in_rule_name(0)), "unknown_in_rule(0)"},
      {system_name(rscporn__out_rule_name(71)), "unknown_out_rule(71)"},
      {system_name(rscporn__out_rule_name(72)), "out_rule_ZRange"},
      {system_name(rscplbn__lang_by_name(6)), "lang_by_plugin"},
      {system_name(rscplbn__lang_by_name(INT32_MIN)), "unknown_lang_by(-2147483648)"},
      {system_name(rscpufn__use_f1_policy_name(0)), "?illegal_useF1"},
      {system_name(rscpufn__use_f1_policy_name(5)), "c=customizable"},
      {system_name(rscpbpn__broken_policy_name(3)), "?illigal_rscpbroken"},
      {system_name(rscpmpn__miss_policy_name(-1)), "?illigal_rscpmiss"},
      {system_name(rscptkn__tab_kind_name(4)), "?tab_kind"},
  };
  for (const auto& [name, expected] : cases) EXPECT_EQ(name, expected);
}

TEST(EngineNames, AnotherThreadDoesNotOverwriteAnUnknownName) {
  const VEM_UC* const name = rscpmn__method_name(46);
  std::thread([] { rscpmn__method_name(99); }).join();
  EXPECT_EQ(system_name(name), "unknown(46)");
}

}  // namespace engine_names_test
