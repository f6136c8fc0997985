#include "call/sign_on_reader.h"

#include "call/value_reader.h"
#include "core/call_statistics.h"

namespace {

// A client has signed on itself. A unit has been brought by a caller who is known, whatever the
// head of a recorded call says.
bool takes_sign_on(const ZopCntl& connection) {
  return connection.role != kRoleClient && connection.type != kTypePlayback;
}

}  // namespace

u32 zop_field_of_caller(u32 id) {
  // clang-format off
  switch (id) {
    case kIdUser:              return kLogonUser;
    case kIdClient:            return kLogonClient;
    case kIdLanguage:          return kLogonLanguage;
    case kIdCallerTransaction: return kLogonTransaction;
    case kIdCallingUser:
    case kIdCallerUser:        return kLogonCallerUser;
    case kIdCallingClient:
    case kIdCallerClient:      return kLogonCallerClient;
    case kIdLogonTicket:       return kLogonTicket;
    case kIdCertificate:
    case kIdExternalIdentity:  return kLogonCredentials;
    default:                   return 0;
  }
  // clang-format on
}

void zop_forget_untold(ZopCntl& connection) {
  const u32 told = connection.incoming.told;
  const auto forget_unless = [told](LogonField field, VEM_UC* text) {
    if ((told & field) == 0) *text = 0;
  };
  const bool signs_on = told & (kLogonUser | kLogonClient | kLogonCredentials | kLogonTicket);
  if (signs_on) {
    LogonData& logon = connection.logon;
    forget_unless(kLogonUser, logon.user);
    forget_unless(kLogonClient, logon.client);
    forget_unless(kLogonLanguage, logon.language);
    forget_unless(kLogonTransaction, logon.transaction);
    if ((told & kLogonTicket) == 0) zop_release(logon.ticket);
  }
  if (signs_on || (told & (kLogonCallerUser | kLogonCallerClient))) {
    forget_unless(kLogonCallerUser, connection.statistics.caller);
    forget_unless(kLogonCallerClient, connection.statistics.caller_client);
  }
}

GetCode zop_read_connect_part(ZOP_HANDLE handle, u32 id, u32 length, bool* skip) {
  ZopCntl* found = zop_get_cntl(handle);
  if (!found) return not_referenced(handle, u"zop_read_connect_part");
  ZopCntl& connection = *found;
  if (!takes_sign_on(connection)) {
    *skip = true;
    return ZOPGET_OK;
  }
  connection.incoming.told |= zop_field_of_caller(id);
  LogonData& logon = connection.logon;
  switch (id) {
    case kIdUser:
      return read_string<12>(connection, logon.user, length);
    case kIdClient:
      return read_string<3>(connection, logon.client, length);
    case kIdLanguage:
      return read_string<1>(connection, logon.language, length);
    case kIdTrustedKind:
      return read_string<1>(connection, logon.trusted_kind, length);
    case kIdTrustedTime:
      return read_string<14>(connection, logon.trusted_time, length);
    case kIdTrustedName:
      return read_string<64>(connection, logon.trusted_name, length);
    case kIdCallerSystem:
      return read_string<8>(connection, connection.partner.system_id, length);
    case kIdCallerTransaction:
      return read_string<20>(connection, logon.transaction, length);
    case kIdCallerClient:
      return read_string<3>(connection, connection.statistics.caller_client, length);
    case kIdCallerUser:
      return pass_text<12>(connection, length, zop_stx_set_caller);
    case kIdLogonTicket:
      if (connection.logon_handler) return read_owned(connection, logon.ticket, length);
      zop_release(logon.ticket);  // an older one must not pass for it
      break;
    case kIdCallerProgram:
      // Callers rely on: a call without a calling program forgets the trusted name.
      if (length == 0) set_text(logon.trusted_name, u"");
      break;
    default:
      break;
  }
  *skip = true;
  return ZOPGET_OK;
}
