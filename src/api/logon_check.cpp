#include "api/logon_check.h"

#include "api/listening.h"
#include "api/password_change.h"
#include "call/error_reports.h"
#include "core/connection_ending.h"
#include "core/connection_memory.h"
#include "core/last_error.h"
#include "core/trace_files.h"
#include "gateway/gateway_connection_driver.h"
#include "tables/platform_description.h"
#include "zop/client.h"
#include "zop/logon.h"
#include "zop/server.h"

namespace {

constexpr i32 kPasswordChanged = -2;

// "ERROR 00152" stands for a text in the partner's table of messages.
void explain_message_number(ZOP_ERROR_INFO_EX& error) {
  VEM_UC number[12];
  if (text_of(error.message).size() != 11 || !text_of(error.message).starts_with(u"ERROR ")) return;
  set_text(number, error.message + 6);
  sprintfU16(error.message, u"See VEM table T100, message class %.2s, entry %.3s for details",
             number, number + 2);
}

// Each step answers false with the error filled. A call that fails may free the connection, so no
// step touches it after that.
class LogonCheck {
 public:
  LogonCheck(ZopCntl& connection, const ZopConnectParams& params, ZOP_ERROR_INFO_EX& error)
      : connection_(connection), handle_(connection.handle), params_(params), error_(error) {}

  bool run() {
    const VEM_UC kind = connection_.partner.kind[0];
    const bool checks = params_.lcheck == u'1';
    if (kind == u'3' && has_new_password() && !change_to_new_password()) return false;
    if (checks && (kind == u'3' || kind == u'F') && !(prove_logon() && renew_password())) {
      return false;
    }
    LogonData& logon = connection_.logon;
    if (text_of(logon.client) == kNoClient) set_text(logon.client, u"   ");
    return !checks || kind != u'3' || connection_.partner.release[0] != 0 || learn_release();
  }

 private:
  bool has_new_password() const { return params_.newpass[0] != 0; }

  bool refuse_logon() {
    zop_take_logon_error(&error_);
    if (error_.group == ZOP_ERROR_LOGON_FAILURE) explain_message_number(error_);
    return false;
  }

  bool give_up_waiting(const VEM_UC* step) {
    ZOP_TRACE(handle_, u"\n >>> Timeout during %s check\n", step);
    zop_fill_error(error_, ZOP_ERROR_LOGON_FAILURE, u"Timeout");
    return false;
  }

  ZOP_RC call(const VEM_UC* function, const ZOP_PARAMETER* exporting, bool* timed_out) {
    VEM_UC* exception;
    return zop_logon_ping(handle_, function, nullptr, exporting, nullptr, &exception, timed_out);
  }

  bool change_password(const VEM_UC* password) {
    if (zop_changepass(&connection_, handle_, params_.user, params_.passwd, password) != ZOP_OK) {
      return false;
    }
    connection_.logon.password_state_known = true;
    connection_.logon.password_state = kPasswordChanged;
    return true;
  }

  bool change_to_new_password() {
    ZOP_TRACE(handle_,
              u"\n >>> Password change requested, change it now: calling zop_changepass\n");
    return change_password(params_.newpass) || refuse_logon();
  }

  bool prove_logon() {
    ZOP_TRACE(handle_, u"\n >>> Logon check: calling ZOPPING \n");
    bool timed_out;
    if (call(kLogonPing, nullptr, &timed_out) == ZOP_OK) return true;
    return timed_out ? give_up_waiting(u"logon") : refuse_logon();
  }

  // Asks the program for a new password, if the partner demands one.
  bool renew_password() {
    const i32 state = connection_.logon.password_state;
    const ZOP_ON_PASSWORD changer = zop_password_changer();
    if (has_new_password() || !changer || (state != 1 && state != 2)) return true;

    ZOP_TRACE(handle_, u"\n >>> Password must be changed: Calling ON_ZOP_PASSWORD_EXPIRED\n");
    Wiped<VEM_UC[9]> password;
    if (changer(nullptr, *password, sizeof *password) != 0) {
      zop_error_printf(handle_, u"\nON_ZOP_PASSWORD_EXPIRED failed\n    Close connection now\n");
      zop_set_message_quiet(u"ON_ZOP_PASSWORD_EXPIRED failed");
      return refuse_logon();
    }
    (*password)[8] = 0;
    if ((*password)[0] == 0) {
      ZOP_TRACE(handle_, u"\n  >>> ON_ZOP_PASSWORD_EXPIRED returns empty password \n\n");
      return true;
    }
    ZOP_TRACE(handle_,
              u"\n >>> Password change requested and valid password received, change it now: "
              u"calling zop_changepass\n");
    if (!change_password(*password)) {
      ZOP_TRACE(handle_, u"\n Error: zop_changepass failed. Close connection now.\n");
      return refuse_logon();
    }
    // Callers rely on: this spelling.
    ZOP_TRACE(handle_,
              u"\n >>> Password returned by ON_ZOP_PASSWORD_EXPIRED sucessfully changed\n");
    return true;
  }

  bool learn_release() {
    ZOP_TRACE(
        handle_,
        u" >>> Logon check is on, but Y5 release is still unknown: calling ZOP_SYSTEM_INFO\n");
    VEM_UC system[kSystemInfoLength] = {};
    const ZOP_PARAMETER exporting[] = {ZOP_PARAM(u"ZOPSI_EXPORT", ZOPTYPE_CHAR, system),
                                       ZOP_PARAM_END};
    bool timed_out;
    if (call(u"ZOP_SYSTEM_INFO", exporting, &timed_out) != ZOP_OK) {
      if (timed_out) return give_up_waiting(u"release");
      ZopLastErrorExU(&error_);
      return false;
    }
    const auto field = [&](SystemInfoField at) { return TextView(system + at.offset, at.length); };
    set_text(connection_.partner.release, field(kInfoRelease));
    set_text(connection_.partner.kernel_release, field(kInfoKernelRelease));
    return true;
  }

  ZopCntl& connection_;
  const ZOP_HANDLE handle_;
  const ZopConnectParams& params_;
  ZOP_ERROR_INFO_EX& error_;
};

// The program never learns the handle of a connection whose check fails.
struct CloseUnlessKept {
  ConnectionRef connection;
  bool kept = false;
  ~CloseUnlessKept() {
    if (!kept && connection.get()) zopClose(connection.handle, u"zopext", __LINE__);
  }
};

}  // namespace

void zop_take_logon_error(ZOP_ERROR_INFO_EX* error) {
  ZopLastErrorExU(error);
  if (error->group != ZOP_ERROR_SYSTEM_FAILURE) return;
  error->group = ZOP_ERROR_LOGON_FAILURE;
  set_text(error->key, zop_error_group_key(error->group));
}

ZOP_RC zop_logon_ping(ZOP_HANDLE handle, const VEM_UC* function, const ZOP_PARAMETER* importing,
                      const ZOP_PARAMETER* exporting, ZOP_TABLE* tables, VEM_UC** exception,
                      bool* timed_out) {
  *timed_out = false;
  if (const ZOP_RC rc = ZopCallU(handle, function, importing, tables)) return rc;
  const ZOP_RC rc = zop_wait_for_reply(handle, i64{zop_settings.logon_timeout_s} * 1000);
  if (rc == ZOP_OK) return ZopReceiveU(handle, exporting, tables, exception);
  *timed_out = rc == ZOP_TIMEOUT;
  return *timed_out ? ZOP_CANCELED : rc;
}

i32 zop_openex_logon_check(ZOP_HANDLE handle, const ZopConnectParams* params,
                           ZOP_ERROR_INFO_EX* error) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) {
    zop_error_printf(handle, u"ZopOpenEx: hdl OK, but ctl block lost\nthread problem?\n");
    return 1;
  }
  CloseUnlessKept guard = {ConnectionRef::of(*connection)};
  guard.kept = LogonCheck(*connection, *params, *error).run();
  return guard.kept ? 0 : 1;
}

int32_t ZopSetSystemTimeoutU(int32_t milliseconds) {
  if (zop_cpix_set_connect_timeout(milliseconds) != 0) {
    zop_error_printf(0, u"Could not change timeout");
    return 1;
  }
  if (milliseconds > 1000 && milliseconds < INT32_MAX) {
    zop_settings.logon_timeout_s = milliseconds / 1000;
  }
  return 0;
}
