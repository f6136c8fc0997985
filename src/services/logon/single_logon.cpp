#include "services/logon/single_logon.h"

#include "call/logon_ticket_check.h"
#include "call/small_containers.h"
#include "core/connection_memory.h"
#include "core/trace_files.h"
#include "services/logon/domain_accounts.h"
#include "tables/date_conversions.h"

namespace {

using Ticket = u8[kTicketCheckSize];

bool make_ticket(const LogonData& logon, const ProcessUser& user, TextView time, Ticket& ticket) {
  const auto key = own_domain_fingerprint();
  const TextView logon_user = logon.user[0] > u' ' ? text_of(logon.user) : u"";
  return key && zop_make_ticket({user.sid, user.name, text_of(logon.client), logon_user,
                                 user.domain, u"", time, u""},
                                key->data(), std::tuple_size_v<DomainFingerprint>, ticket);
}

IoCode put_identity(ZOP_HANDLE handle, const ProcessUser& user, const VEM_UC* time,
                    const Ticket& ticket) {
  const struct {
    u16 id;
    const VEM_UC* text;
    const VEM_UC* traced_as;
  } containers[] = {
      {kIdTrustedKind, u"E", u"ZOPID_SingleLogin = "},
      {kIdCallerUser, user.name.c_str(), u"ZOPID_WhoAmI = "},
      {kIdCallerProgram, user.sid.c_str(), u"UserSid = "},
      {kIdCallerSystem, user.domain.c_str(), u"ZOPID_SystemId = "},
      {kIdCallerClient, u"", u"ZOPID_Y5CClient ="},
      {kIdTrustedTime, time, u"ZOPID_TicketStamp = "},
      {kIdCallerTransaction, u"", u"ZOPID_TransactionId = "},
      {kIdTrustedName, u"", u"ZOPID_Information = "},
  };
  for (const auto& [id, text, traced_as] : containers) {
    if (const IoCode failure = put_text(handle, id, text)) return failure;
    ZOP_TRACE(handle, u"ZOP SignOn> %s%s\n", traced_as, text);
  }
  return ox_zopscrput(handle, kIdScrambledLogonKey, ticket, sizeof ticket);
}

}  // namespace

i32 zop_trust_single_login(ZOP_HANDLE handle) try {
  const ZopCntl* const connection = zop_get_cntl(handle);
  if (connection == nullptr) return ZOPIO_ERROR_NOHANDLE;
  VEM_UC time[15] = {};
  ox_DateTimeDigits(time, ox_Now(), 1);
  const auto user = read_process_user();
  Wiped<Ticket> ticket;
  if (!user || !make_ticket(connection->logon, *user, time, *ticket)) {
    ZOP_TRACE(handle, u"ZOP SignOn> ZOP Single Login not available. \n");
    return ZOPIO_OK;
  }
  const IoCode code = put_identity(handle, *user, time, *ticket);
  if (code != ZOPIO_OK) report_logon_error(u"ntsl_IO_ERROR", u"ZOP SignOn> error while sending.");
  return code;
} catch (const std::bad_alloc&) {
  return ZOPIO_ERROR_NOMEM;
}
