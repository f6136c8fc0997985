#include "api/logon_check.h"

#include "api/library_calls.h"
#include "api/listening.h"
#include "api/password_change.h"
#include "call/api_entry.h"
#include "core/connection_ending.h"
#include "core/connection_memory.h"
#include "core/connection_options.h"
#include "core/freed_handles.h"
#include "core/last_error.h"
#include "core/trace_files.h"
#include "gateway/gateway_connection_driver.h"
#include "tables/platform_description.h"
#include "zop/logon.h"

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

// What a system tells of itself.
struct SystemInfo {
  ZOP_RC ask(ZOP_HANDLE handle) {
    const ZOP_PARAMETER exporting[] = {ZOP_PARAM(u"ZOPSI_EXPORT", ZOPTYPE_CHAR, text),
                                       ZOP_PARAM_END};
    return zop_logon_ping(handle, u"ZOP_SYSTEM_INFO", nullptr, exporting);
  }
  TextView operator[](SystemInfoField at) const { return {text + at.offset, at.length}; }

  VEM_UC text[kSystemInfoLength] = {};
};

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
    if (kind == u'3' || kind == u'F') {
      if (checks && !prove_logon()) return false;
      if (!renew_password()) return false;  // a front end's set-up may have proved the logon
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

  // To what the next logon will send, or it would lock the user out.
  bool change_password(const VEM_UC* wanted) {
    if (wanted[0] == u' ') {
      zop_set_message_quiet(u"A new password must not begin with a blank");
      return false;
    }
    Wiped<VEM_UC[9]> password;
    zop_copy_trimmed_field(*password, wanted, 8, params_.toupper == u'0');
    const LogonData& logon = connection_.logon;
    if (zop_changepass(&connection_, handle_, logon.user, logon.password, *password) != ZOP_OK) {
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
    return zop_logon_ping(handle_, kLogonPing) == ZOP_OK || refuse_logon();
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
    SystemInfo system;
    if (const ZOP_RC rc = system.ask(handle_)) {
      if (rc == ZOP_CANCELED) return refuse_logon();
      ZopLastErrorExU(&error_);
      return false;
    }
    set_text(connection_.partner.release, system[kInfoRelease]);
    set_text(connection_.partner.kernel_release, system[kInfoKernelRelease]);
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
    if (kept) return;
    if (connection.get()) zopClose(connection.handle, u"zopext", __LINE__);
    zop_end_rest(connection);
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
                      const ZOP_PARAMETER* exporting, VEM_UC** exception) {
  VEM_UC* unasked;
  if (!exception) exception = &unasked;
  if (const ZOP_RC rc = ZopCallU(handle, function, importing, nullptr)) return rc;
  const ZOP_RC rc = zop_wait_for_reply(handle, i64{zop_settings.logon_timeout_s} * 1000);
  if (rc == ZOP_OK) return ZopReceiveU(handle, exporting, nullptr, exception);
  if (rc != ZOP_TIMEOUT) return rc;
  ZOP_TRACE(handle, u"\n >>> Timeout during %s check\n", exporting ? u"release" : u"logon");
  // Or the next call would take the late answer for its own.
  zop_close_after_failure(zop_connection_ref(handle));
  zop_set_message_quiet(u"Timeout");
  return ZOP_CANCELED;
}

bool zop_ask_earlier_system(ZOP_HANDLE handle) {
  ZopCntl* const connection = zop_get_cntl(handle);
  if (!connection || connection->type != kTypeGateway || connection->partner.kind[0] != u'2') {
    return true;
  }
  SystemInfo system;
  if (system.ask(handle) != ZOP_OK) return false;
  set_text(connection->partner.system_id, system[kInfoProgramKind]);
  set_text(connection->partner.release, system[kInfoRelease]);
  return true;
}

i32 zop_openex_logon_check(ZOP_HANDLE handle, const ZopConnectParams* params,
                           ZOP_ERROR_INFO_EX* error) {
  const HeldTurn turn(handle);  // or another thread could close all, and this one among them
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
