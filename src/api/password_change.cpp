#include "api/password_change.h"

#include "api/library_calls.h"
#include "api/logon_check.h"
#include "core/trace_files.h"
#include "zop/attributes.h"
#include "zop/logon.h"

namespace {

constinit SharedValue<ZOP_ON_PASSWORD> registered_changer;

// A failure is traced also when it has freed the connection.
ZOP_RC call(ZOP_HANDLE handle, const VEM_UC* function, const ZOP_PARAMETER* importing) {
  const bool traced = zop_is_trace_on(handle);
  VEM_UC* exception = nullptr;
  const ZOP_RC rc = zop_logon_ping(handle, function, importing, nullptr, &exception);
  if (rc == ZOP_OK || !traced) return rc;
  if (rc == ZOP_EXCEPTION && exception != nullptr) {
    zop_trace_printf(u"\nException '%s' by %s occured in %s [%u]\n\n", exception, function,
                     u"zop_changepass", handle);
  } else {
    zop_trace_printf(u"\nError %s [%u]: %s failed (%u)\n\n", u"zop_changepass", handle, function,
                     rc);
  }
  return rc;
}

ZOP_RC tell_changer(ZOP_RC rc, ZOP_HANDLE handle, const VEM_UC* trace_without_one) {
  const ZOP_ON_PASSWORD changer = registered_changer;
  if (changer == nullptr) {
    ZOP_TRACE(handle, u"%s", trace_without_one);
    return rc;
  }
  ZOP_TRACE(handle, u" >>> Callin user registered password changer ... \n");
  const i32 result = changer(reinterpret_cast<void*>(1), nullptr, 0);
  ZOP_TRACE(handle, u" <<<< User registered password changer returns %d \n", result);
  return rc;
}

bool reads_scrambled_values(ZOP_HANDLE handle) {
  ZOP_ATTRIBUTES attributes;
  return ZopGetAttributesU(handle, &attributes) == ZOP_OK &&
         text_of(attributes.partner_release) >= u"46C";
}

ZOP_RC call_in_secret(ZopCntl& connection, const ZOP_PARAMETER* importing) {
  const ConnectionRef ref = ConnectionRef::of(connection);
  const SecretCall secret(ref.handle);
  const bool scrambled_before = connection.scramble_values;
  if (reads_scrambled_values(ref.handle)) connection.scramble_values = true;
  const ZOP_RC rc = call(ref.handle, u"SUSR_USER_CHANGE_PASSWORD_ZOP", importing);
  if (ref.get() != nullptr) connection.scramble_values = scrambled_before;
  return rc;
}

}  // namespace

ZOP_RC ZopRegisterPasswordChangerU(ZOP_ON_PASSWORD changer) {
  const bool traced = zop_traces_all();
  if (traced) zop_trace_puts(u">>>ZopRegisterPasswordChanger\n");
  if (changer == nullptr) {
    if (traced) zop_trace_puts(u"<* ZopRegisterPasswordChanger failed *>\n");
    return ZOP_INVALID_PARAMETER;
  }
  registered_changer = changer;
  if (traced) zop_trace_puts(u"<* ZopRegisterPasswordChanger successful*>\n");
  return ZOP_OK;
}

ZOP_ON_PASSWORD zop_password_changer() { return registered_changer; }

ZOP_RC zop_changepass(ZopCntl* connection, ZOP_HANDLE handle, const VEM_UC* user,
                      const VEM_UC* password, const VEM_UC* new_password) {
  // Its answer tells the partner's release.
  if (const ZOP_RC rc = call(handle, u"ZOP_PING", nullptr)) {
    return tell_changer(rc, handle, u" Password changer not registered! Ignore ! \n");
  }
  const ZOP_PARAMETER importing[] = {
      text_parameter(u"BNAME", text_or_empty(user).substr(0, 12)),
      text_parameter(u"NEW_PASSWORD", text_or_empty(new_password).substr(0, 8)),
      text_parameter(u"PASSWORD", text_or_empty(password).substr(0, 8)),
      {}};
  if (const ZOP_RC rc = call_in_secret(*connection, importing)) {
    return tell_changer(rc, handle, u" Pasword changer not registered! Ignore !\n");
  }
  return ZOP_OK;
}
