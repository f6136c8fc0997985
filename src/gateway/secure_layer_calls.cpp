#include "gateway/secure_layer_calls.h"

#include <utility>

#include "gateway/cpic_failures.h"
#include "security/secure_layer_start.h"
#include "security/text16_calls.h"

namespace cpic {
namespace {

constinit bool is_started GUARDED_BY(cpic::qap_cs) = false;

}  // namespace

SecureLayerGuard::SecureLayerGuard() {
  if (trace::is_on(1)) QapSetTraceFile(DpTrcHandle);
}

u32 check_secure_call(const VEM_UC* call, const VEM_UC* step, i32 code) {
  if (code == QAP_OK) return CM_OK;
  TRACE(1, u"%s: %s (%s)\n", call, step, QapErrNameU(code));
  QapErrSet(code);
  ErrTrace(DpTrcHandle);
  return CM_PRODUCT_SPECIFIC_ERROR;
}

u32 start_secure_layer(const VEM_UC* call, const VEM_UC* library, bool as_initiator) {
  const SecureLayerGuard guard;
  if (is_started) return CM_OK;
  // Always, so that the library of a start that has failed is not tried again unasked.
  {
    const platform::LockGuard layer(qap_lock);
    if (!qap.initialised) QapSetParamU(QAP_PARAM_LIBRARY, library != nullptr ? library : u"", 0);
  }
  u8 is_available = 0;
  const i32 code = QapInit(as_initiator ? QAP_PROGRAM_CLIENT : QAP_PROGRAM_PLAIN, nullptr,
                           &is_available, nullptr);
  if (code != QAP_OK) return check_secure_call(call, u"QapInit", code);
  is_started = true;
  return is_available != 0 ? CM_OK : fail<C_QAP_NOT_AVAILABLE>(CM_PRODUCT_SPECIFIC_ERROR, call);
}

void stop_secure_layer() {
  const SecureLayerGuard guard;
  if (std::exchange(is_started, false)) QapDone();
}

}  // namespace cpic
