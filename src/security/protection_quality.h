// protection_quality.h
// How well a protected conversation guards its data: the quality of protection (QOP).
#pragma once

#include "platform/types.h"

enum QapQop : i32 {
  QAP_QOP_NONE = 0,
  QAP_QOP_OPEN = 1,       // the partner is authenticated, the data travels as it is
  QAP_QOP_INTEGRITY = 2,  // signed
  QAP_QOP_PRIVACY = 3,    // encrypted
  // Only as requests:
  QAP_QOP_MIN_DEFAULT = 7,
  QAP_QOP_DEFAULT = 8,
  QAP_QOP_MAX_DEFAULT = 9,
};

inline bool is_level(i32 qop) { return qop >= QAP_QOP_OPEN && qop <= QAP_QOP_PRIVACY; }

// What is meant where nobody asks for one: QAP_QOP in the environment, or else QAP_QOP_DEFAULT.
i32 usual_qop();
i32 qop_or_usual(i32 request);
// The stronger of two requests, by a client or by a server, in this environment. A number that is
// none wins, so that it is refused later.
i32 stronger_qop(i32 a, i32 b, bool serves = false);
