#include "codepages/engine_names.h"

#include <span>

#include "text/formatted_text.h"

namespace {

struct Named {
  i32 number;
  const VEM_UC* name;
};

constexpr const VEM_UC* kMethods[] = {
    u"unknownMeth",
    u"deactivated",
    u"direct",
    u"static",
    u"tab",
    u"l_tab",
    u"tab_mbput",
    u"l_tab_mbput",
    u"mbcopy_tab",
    u"mbconv_tab",
    u"l_mbconv_tab",
    u"mbget_tab",
    u"l_mbget_tab",
    u"tab_mbtunnel",
    u"tab_mbcopy",
    u"1B_to_1B",
    u"U2_to_U8",
    u"U2sw_to_U8",
    u"U8_to_U2",
    u"U8_to_U2sw",
    u"U4_to_U8",
    u"U4sw_to_U8",
    u"U8_to_U4",
    u"U8_to_U4sw",
    u"U6_to_U8",
    u"U6sw_to_U8",
    u"U8_to_U6",
    u"U8_to_U6sw",
    u"U2_swap",
    u"U4_swap",
    u"mbs16_tab",
    u"l_mbs16_tab",
    u"BRUTE_A_U2B",
    u"BRUTE_A_U2L",
    u"BRUTE_U2B_A",
    u"BRUTE_U2L_A",
    u"nu16be_get_tab",
    u"l_nu16be_get_tab",
    u"nu16le_get_tab",
    u"l_nu16le_get_tab",
    u"ncu16get_tab",
    u"l_ncu16get_tab",
    u"su16get_tab",
    u"l_su16get_tab",
    u"2022_tab",
    u"mbconv_2022tab",
};

constexpr Named kNlsKinds[] = {
    {0, u"NLS_not"},
    {1, u"NLS_EUC"},
    {2, u"NLS_JIS"},
    {3, u"NLS_shiftJIS"},
    {4, u"NLS_tradiCh"},
    {5, u"NLS_simplCh"},
    {6, u"NLS_corea"},
    {7, u"NLS_HK_PUA_Ch"},
    {8, u"NLS_HK_U31_Ch"},
    {10, u"NLS_UCS_2h"},
    {11, u"NLS_UCS_4h"},
    {12, u"NLS_UTF_8"},
    {13, u"NLS_UTF_16h"},
    {14, u"NLS_UCS_2l"},
    {15, u"NLS_UCS_4l"},
    {16, u"NLS_UTF_16l"},
    {19, u"NLS_VEM16"},
    {20, u"NLS_KWE_A"},
    {21, u"NLS_KWE_E"},
    {29, u"NLS_18030_Ch"},
    {30, u"NLS_shiftJIS_L1"},
    {34, u"NLS_tradiCh+sJIS_L1"},
    {35, u"NLS_simplCh+sJIS_L1"},
    {36, u"NLS_corea+sJIS_L1"},
    {39, u"NLS_AsianUni"},
};

constexpr struct {
  u16 number;
  const VEM_UC* input;
  const VEM_UC* output;
} kRules[] = {
    {10, u"in_rule_U2h", u"out_rule_U2h"},       {11, u"in_rule_U4h", u"out_rule_U4h"},
    {12, u"in_rule_U8_1", u"out_rule_U8_1"},     {13, u"in_rule_U22h", u"out_rule_U22h"},
    {14, u"in_rule_U2l", u"out_rule_U2l"},       {15, u"in_rule_U4l", u"out_rule_U4l"},
    {16, u"in_rule_U22l", u"out_rule_U22l"},     {40, u"in_rule_IconA", u"out_rule_IconA"},
    {41, u"in_rule_IconE", u"out_rule_IconE"},   {42, u"in_rule_Icon2h", u"out_rule_Icon2h"},
    {43, u"in_rule_Icon2l", u"out_rule_Icon2l"}, {44, u"in_rule_IconC", u"out_rule_IconC"},
    {50, u"in_rule_U8_2", u"out_rule_U8_2"},     {51, u"in_rule_U8_3", u"out_rule_U8_3"},
    {52, u"in_rule_U8_4", u"out_rule_U8_4"},     {53, u"in_rule_UIconh", u"out_rule_UIconh"},
    {54, u"in_rule_UIconl", u"out_rule_UIconl"}, {55, u"in_rule_UIcon8", u"out_rule_UIcon8"},
    {56, u"in_rule_UIconH", u"out_rule_UIconH"}, {57, u"in_rule_UIconL", u"out_rule_UIconL"},
    {68, u"in_rule_URange", u"out_rule_URange"}, {71, u"in_rule_2022_SW", nullptr},
    {72, u"in_rule_ZRange", u"out_rule_ZRange"},
};

constexpr const VEM_UC* kLanguageSources[] = {
    u"lang_unknown",  u"lang_via_defCp",    u"lang_by_langFld", u"lang_via_inconsCp",
    u"lang_by_guess", u"lang_by_commonFld", u"lang_by_plugin",
};

constexpr const VEM_UC* kMissPolicies[] = {u".=stop", u"s=substitute", u"t=try", u"c=copy"};
constexpr const VEM_UC* kFillPolicies[] = {u".=never", u"0=nulls", u"s=spaces",
                                           u"t=and_trunc_spaces"};
constexpr const VEM_UC* kBrokenPolicies[] = {u".=stop_finally", u"m=like_miss",
                                             u"r=stop_restartable"};
constexpr const VEM_UC* kControlCodePolicies[] = {u"i=illegal", u"t=try"};
constexpr const VEM_UC* kOwnCharacterPolicies[] = {u"i=ignore", u"t=try"};
constexpr const VEM_UC* kFilterPolicies[] = {nullptr,      u"n=not", u"o=only",
                                             u"e=enforce", u"t=try", u"c=customizable"};
constexpr const VEM_UC* kDropPolicies[] = {u".=stop", u"m=like_miss", u"r=remove", u"s=space"};
constexpr const VEM_UC* kTableKinds[] = {u"normal_tab", u"clustered_tab", u"pelvarsource_tab",
                                         u"oxilsource_tab"};

const VEM_UC* name_in(std::span<const VEM_UC* const> names, u32 number,
                      const VEM_UC* otherwise = nullptr) {
  return number < names.size() && names[number] ? names[number] : otherwise;
}

using Unknown = VEM_UC[32];

const VEM_UC* formatted(Unknown& text, const VEM_UC* format, i32 number) {
  snprintfTruncU16(text, std::size(text), format, number);
  return text;
}

}  // namespace

const VEM_UC* rscpmn__method_name(i32 method) {
  thread_local Unknown unknown;
  const VEM_UC* const name = name_in(kMethods, method);
  return name ? name : formatted(unknown, u"unknown(%d)", method);
}

const VEM_UC* rscpnkn__nls_kind_name(i32 kind) {
  thread_local Unknown unknown;
  for (const Named& known : kNlsKinds)
    if (known.number == kind) return known.name;
  return formatted(unknown, u"unknown(%d)", kind);
}

const VEM_UC* rscpirn__in_rule_name(u16 rule) {
  thread_local Unknown unknown;
  for (const auto& known : kRules)
    if (known.number == rule) return known.input;
  return formatted(unknown, u"unknown_in_rule(%d)", rule);
}

const VEM_UC* rscporn__out_rule_name(u16 rule) {
  thread_local Unknown unknown;
  for (const auto& known : kRules)
    if (known.number == rule && known.output) return known.output;
  return formatted(unknown, u"unknown_out_rule(%d)", rule);
}

const VEM_UC* rscplbn__lang_by_name(i32 source) {
  thread_local Unknown unknown;
  const VEM_UC* const name = name_in(kLanguageSources, source);
  return name ? name : formatted(unknown, u"unknown_lang_by(%d)", source);
}

// Callers rely on: the spelling "illigal", which readers of traces search for.
const VEM_UC* rscpmpn__miss_policy_name(i32 policy) {
  return name_in(kMissPolicies, policy, u"?illigal_rscpmiss");
}

const VEM_UC* rscpfpn__fill_policy_name(i32 policy) {
  return name_in(kFillPolicies, policy, u"?illigal_rscpfill");
}

const VEM_UC* rscpbpn__broken_policy_name(i32 policy) {
  return name_in(kBrokenPolicies, policy, u"?illigal_rscpbroken");
}

const VEM_UC* rscpccn__ctrl_code_policy_name(i32 policy) {
  return name_in(kControlCodePolicies, policy, u"?illegal_rscpCtrlCodeCv");
}

const VEM_UC* rscpocn__own_char_policy_name(i32 policy) {
  return name_in(kOwnCharacterPolicies, policy, u"?illegal_rscpVEMOwnChCv");
}

const VEM_UC* rscpufn__use_f1_policy_name(i32 policy) {
  return name_in(kFilterPolicies, policy, u"?illegal_useF1");
}

const VEM_UC* rscpdpn__drop_policy_name(i32 policy) {
  return name_in(kDropPolicies, policy, u"?illegal_drop");
}

const VEM_UC* rscptkn__tab_kind_name(i32 kind) { return name_in(kTableKinds, kind, u"?tab_kind"); }
