// engine_names.h
// The names under which traces, dumps and error texts show the converter's small numbers.
#pragma once

#include "platform/types.h"

// A number without a name gives a text such as "unknown(46)", which is valid until the calling
// thread asks the same function for another such number.
const VEM_UC* rscpmn__method_name(i32 method);
const VEM_UC* rscpnkn__nls_kind_name(i32 kind);
const VEM_UC* rscpirn__in_rule_name(u16 rule);
const VEM_UC* rscporn__out_rule_name(u16 rule);
const VEM_UC* rscplbn__lang_by_name(i32 source);

// Policies, as "s=substitute": the first unit is the policy's letter in the dump of a converter
// object. A number without a name gives a text that begins with '?'.
const VEM_UC* rscpmpn__miss_policy_name(i32 policy);
const VEM_UC* rscpfpn__fill_policy_name(i32 policy);
const VEM_UC* rscpbpn__broken_policy_name(i32 policy);
const VEM_UC* rscpccn__ctrl_code_policy_name(i32 policy);
const VEM_UC* rscpocn__own_char_policy_name(i32 policy);
const VEM_UC* rscpufn__use_f1_policy_name(i32 policy);
const VEM_UC* rscpdpn__drop_policy_name(i32 policy);

const VEM_UC* rscptkn__tab_kind_name(i32 kind);
