#include "call/sign_on_reader.h"

#include "call/value_reader.h"
#include "core/call_statistics.h"
#include "core/trace_files.h"

namespace {

constexpr VEM_UC kName[] = u"zop_read_logon_data";

// One container on its way into the record.
class LogonContainer {
 public:
  LogonContainer(ZopCntl& connection, ZopLogonData& logon, u32 length)
      : connection_(connection), logon_(logon), length_(length) {}

  GetCode read(u32 id);

 private:
  GetCode noted(GetCode result, u32 fields) {
    if (result == ZOPGET_OK) logon_.received |= fields;
    return result;
  }

  template <class Field>
  GetCode value(Field& field, u32 type, u32 fields, ReadMode mode = kReadPlain) {
    ZopReadSource source = {connection_.handle};
    ZopValueInfo target;
    zop_valinfo_init(&target, &field, sizeof field, type);
    return noted(zop_getdata(&source, &target, length_, mode), fields);
  }

  // It is converted from more than its raw field holds, or a user's name in a wide code page would
  // be cut to that of another.
  template <u32 kUnits>
  GetCode text(VEM_UC (&field)[kUnits], RawLogonText<kUnits>& raw, u32 fields) {
    ZopReadSource source = {connection_.handle};
    u8 bytes[4 * sizeof field];
    if (const GetCode failure = zop_readData(&source, bytes, sizeof bytes, length_)) return failure;
    raw.length = std::min<u32>(length_, sizeof raw.bytes);
    std::copy_n(bytes, raw.length, raw.bytes);

    source.memory = bytes;
    ZopValueInfo target;
    zop_valinfo_init(&target, field, sizeof field, ZOPTYPE_CHAR);
    const u32 count = std::min<u32>(length_, sizeof bytes);
    return noted(zop_getdata(&source, &target, count, kReadPlain), fields);
  }

  GetCode credential(OwnedText& text, const VEM_UC* what, u32 fields) {
    const ZOP_HANDLE handle = connection_.handle;
    const GetCode result = read_owned(connection_, text, length_);
    if (result == ZOPGET_NO_MEMORY) {
      ZOP_TRACE(handle, u"Error %s> could not alloc %u bytes for %s\n\n", kName, length_, what);
    }
    return noted(result, fields);
  }

  ZopCntl& connection_;
  ZopLogonData& logon_;
  const u32 length_;
};

GetCode LogonContainer::read(u32 id) {
  ZopLogonData& l = logon_;
  LogonData& kept = connection_.logon;
  constexpr u32 kPassword = kLogonPassword | kLogonCredentials;
  constexpr u32 kKey = kLogonKey | kLogonCredentials;
  // clang-format off
  switch (id) {
    case kIdUser:              return text(l.user, l.raw_user, kLogonUser);
    case kIdClient:            return text(l.client, l.raw_client, kLogonClient);
    case kIdCallerSystem:      return text(l.caller_system, l.raw_caller_system, kLogonCallerSystem);
    case kIdCallerTransaction: return text(l.transaction, l.raw_transaction, kLogonTransaction);
    case kIdCallerClient:      return text(l.caller_client, l.raw_caller_client, kLogonCallerClient);
    case kIdCallerUser:        return text(l.caller_user, l.raw_caller_user, kLogonCallerUser);
    case kIdTrustedTime:       return text(l.trusted_time, l.raw_trusted_time, kLogonTrustedTime);
    case kIdTrustedName:       return text(l.trusted_name, l.raw_trusted_name, kLogonTrustedName);
    case kIdCallerProgram:
      return text(l.caller_program, l.raw_caller_program, kLogonCallerProgram);

    case kIdLanguage:          return value(l.language, ZOPTYPE_CHAR, kLogonLanguage);
    case kIdTrustedKind:       return value(l.trusted_kind, ZOPTYPE_CHAR, kLogonTrustedKind);
    case kIdPassword:          return value(l.password, ZOPTYPE_CHAR, kPassword);
    case kIdScrambledPassword: return value(l.password, ZOPTYPE_CHAR, kPassword, kReadScrambled);
    case kIdLogonNumber1:      return value(l.number1, ZOPTYPE_INT, kLogonNumber1);
    case kIdLogonNumber2:      return value(l.number2, ZOPTYPE_INT, kLogonNumber2);
    case kIdLogonKey:          return value(l.key, ZOPTYPE_BYTE, kKey);
    case kIdScrambledLogonKey: return value(l.key, ZOPTYPE_BYTE, kKey, kReadScrambled);

    case kIdLogonTicket:       return credential(kept.ticket, u"sso2", kLogonTicket);
    case kIdCertificate:       return credential(kept.certificate, u"X509", kLogonCertificate);
    case kIdExternalIdentity:
      return credential(kept.external_identity, u"ExtId", kLogonExternalIdentity);
    case kIdExternalIdentityKind:
      return noted(read_string<2>(connection_, kept.external_identity_kind, length_),
                   kLogonExternalIdentityKind);
    default:                   return zopget_read(connection_, nullptr, length_);
  }
  // clang-format on
}

template <std::size_t N, std::size_t kUnits>
void keep(VEM_UC (&string)[N], const VEM_UC (&field)[kUnits]) {
  set_text(string, TextView(field, kUnits));
}

// What follows from a container that has been read.
void pass_on(ZopCntl& connection, ZopLogonData& logon, u32 id) {
  constexpr u32 kBothNumbers = kLogonNumber1 | kLogonNumber2;
  if ((logon.received & kBothNumbers) == kBothNumbers) logon.received |= kLogonCredentials;
  switch (id) {
    case kIdClient:
      std::ranges::copy(logon.client, logon.client_copy);
      return keep(connection.logon.client, logon.client);
    case kIdUser:
      logon.marker = 0;
      return keep(connection.logon.user, logon.user);
    case kIdLanguage:
      return keep(connection.logon.language, logon.language);
    case kIdCallerSystem:
      return keep(connection.partner.system_id, logon.caller_system);
    case kIdCallerTransaction:
      return keep(connection.logon.transaction, logon.transaction);
    case kIdCallerClient:
      return keep(connection.statistics.caller_client, logon.caller_client);
    case kIdTrustedKind:
      return keep(connection.logon.trusted_kind, logon.trusted_kind);
    case kIdCallerUser:
      return zop_stx_set_caller(connection.handle, logon.caller_user, std::size(logon.caller_user));
    default:
      return;
  }
}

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
    case kIdLogonTicket:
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
  const bool signs_on = told & (kLogonUser | kLogonClient | kLogonCredentials);
  if (signs_on) {
    LogonData& logon = connection.logon;
    forget_unless(kLogonUser, logon.user);
    forget_unless(kLogonClient, logon.client);
    forget_unless(kLogonLanguage, logon.language);
    forget_unless(kLogonTransaction, logon.transaction);
  }
  if (signs_on || (told & (kLogonCallerUser | kLogonCallerClient))) {
    forget_unless(kLogonCallerUser, connection.statistics.caller);
    forget_unless(kLogonCallerClient, connection.statistics.caller_client);
  }
}

GetCode zop_read_connect_part(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 id, u32 length,
                              bool* skip) {
  ZopCntl* found = zop_get_cntl(handle);
  if (!found) return not_referenced(handle, u"zop_read_connect_part");
  ZopCntl& connection = *found;
  if (!takes_sign_on(connection)) {
    *skip = true;
    return ZOPGET_OK;
  }
  connection.incoming.told |= zop_field_of_caller(id);
  if (descriptor->logon_callback) {
    return descriptor->logon_callback(handle, descriptor->logon, id, length);
  }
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
      return read_string<12>(connection, connection.statistics.caller, length);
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

GetCode zop_read_logon_data(ZOP_HANDLE handle, ZopLogonData* logon, u32 id, u32 length) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) {
    zop_error_printf(handle, u"Error %s> handle not refernced. Thread problem ?", kName);
    return ZOPGET_NO_HANDLE;
  }
  if (const GetCode failure = LogonContainer(*connection, *logon, length).read(id)) {
    zop_error_printf(handle, u"ZOP %s> Could not read logon data RC = %u\n", kName, failure);
    zop_error_printf(handle, u"ZOP %s> container id %u\n", kName, id);
    return failure;
  }
  pass_on(*connection, *logon, id);
  return ZOPGET_OK;
}
