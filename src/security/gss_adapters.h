// gss_adapters.h
// The adapters that are built in, for GSS-API libraries that bring none of their own.
#pragma once

#include "security/security_records.h"

struct BuiltInAdapter {
  gss_OID_desc mechanism;
  const QapAdapterInfo& info;
};

// The most wanted one whose mechanism is in the set; null when none is.
const BuiltInAdapter* built_in_adapter(const gss_OID_set_desc& mechanisms);
