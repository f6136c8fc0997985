// message_records.h
// What all parts of the message-server client share: the layout of a message, the codes, and a
// reader and a writer of fields that never pass the end of their record.
//
// Numbers are big-endian on the wire. In calls, addresses are in network byte order and ports in
// host byte order. Time-outs are in milliseconds, -1 waits without limit. The client has one
// attachment for the whole process and no lock: it serves one thread at a time.
#pragma once

#include <array>
#include <span>

#include "platform/types.h"

// ---- Codes -----------------------------------------------------------------------------------
// Failures of the client, and the error numbers of the server's messages.
enum MsCode : i32 {
  MSEINTERN = -1,
  MSENOMSG = -2,  // none within the time
  MSEINVAL = -3,  // also: not attached
  MSENOTFOUND = -4,
  MSEWAKEUP = -5,
  MSEWRONGNAME = -6,
  MSEWRONGTYPE = -7,
  MSEPARTNERDIED = -8,
  MSEPARTNERUNKNOWN = -9,
  MSENOTUNIQUE = -10,
  MSEMSGDESTROYED = -11,  // also: an answer that is shorter than its content says
  MSEWRONGVERSION = -12,
  MSEREPLYTOOLARGE = -13,
  MSESHUTDOWN = -14,
  MSENOSLOTFREE = -15,
  MSESOCKTOOLARGE = -16,
  MSEADMIN = -17,
  MSEREADINCOMPLETE = -18,
  MSEWRITEINCOMPLETE = -19,
  MSEACCESSDENIED = -20,
  MSETYPESNOTALLOWED = -21,
  MSEHEADERINCOMPLETE = -22,
  MSENOMEM = -23,
  kMsLoginRefused = -24,  // in error information only
  MSESOFTSHUTDOWN = -25,
  MSEDUPKEY = -26,
  MSESNDTYPEFAILED = -27,
  MSEMOREDATA = -28,  // the answer goes on in the next message
  MSEWRONGSERVER = -29,
  kMsNetworkFailed = -100,  // MsILastNiRc tells how
  kMsQueued = -101,         // behind a full queue; counts as sent
};

// The server's answers to administration requests.
enum MsOpCode : i32 {
  MSOP_OK = 0,
  MSOP_UNKNOWN_OPCODE = 1,
  MSOP_NOMEM = 2,
  MSOP_SECURITY_KEY_NOTSET = 3,
  MSOP_UNKNOWN_CLIENT = 4,
  MSOP_ACCESS_DENIED = 5,
  MSOP_REQUEST_REQUIRED = 6,
  MSOP_NAME_REQUIRED = 7,
  MSOP_SEND_FAILED = 9,
  MSOP_UNKNOWN_DOMAIN = 10,
  MSOP_UNKNOWN_SERVER = 11,
  MSOP_NO_DOMAIN_SERVER = 12,
  MSOP_INVALID_URL = 13,
  MSOP_UNKNOWN_DUMP_REQ = 14,
  MSOP_FILENOTFOUND = 15,
  MSOP_UNKNOWN_RELOAD_REQ = 16,
  MSOP_FILENOTDEFINED = 17,
  MSOP_CONVERT_FAILED = 18,
  MSOP_NOTSET = 19,
  MSOP_COUNTER_EXCEEDED = 20,
  MSOP_COUNTER_NOTFOUND = 21,
  MSOP_COUNTER_DELETED = 22,
  MSOP_COUNTER_EXISTS = 23,
  MSOP_EINVAL = 24,
  MSOP_NO_J2EE_CLUSTERNODE = 25,
  MSOP_UNKNOWN_PROPERTY = 26,
};

// ---- Messages --------------------------------------------------------------------------------
constexpr u8 kMsVersion = 4;
constexpr i32 kMsNameLength = 40;  // of a client
constexpr i32 kMsMostBody = 32000;
constexpr VEM_UC kMsServerName[] = u"MSG_SERVER";
constexpr VEM_UC kMsNoName[] = u"-";  // an anonymous client, no service, a message sent by type

using MsKey = std::array<u8, 8>;  // ties a reply to its request

enum MsFlag : u8 { MS_ONE_WAY = 1, MS_REQUEST = 2, MS_REPLY = 3, MS_ADMIN = 4 };

// What the server is to do with a message.
enum MsIFlag : u8 {
  MS_SEND_NAME = 1,
  MS_SEND_TYPE = 2,
  MS_LOGIN = 3,
  MS_LOGOUT = 4,
  MS_ADM_OPCODES = 5,
  MS_MOD_MSGTYPES = 6,
  MS_SEND_TYPE_ONCE = 7,
  MS_LOGIN_2 = 8,
  MS_MOD_STATE = 9,
  MS_J2EE_LOGIN = 10,
  MS_J2EE_SEND_TO_CLUSTERID = 12,
  MS_J2EE_SEND_BROADCAST = 13,
  MS_SEND_TYPE_ACK = 14,
  MS_J2EE_LOGIN_2 = 15,
};

// The header of version 4, as it travels. The body follows it.
struct MsHead {
  u8 eyecatcher[12];
  u8 version;
  i8 mserrno;
  u8 receiver[kMsNameLength];
  u8 msgtype;  // a bit for each type of service
  u8 reserved1;
  u8 domain;
  u8 reserved2;
  MsKey mskey;
  u8 msflag;
  u8 msiflag;
  u8 sender[kMsNameLength];
  u8 port[2];  // of the sender's own service
};
constexpr i32 kMsHeadLength = 110;
static_assert(sizeof(MsHead) == kMsHeadLength);
constexpr i32 kMsMostMessage = kMsHeadLength + kMsMostBody;

// ---- Administration requests -----------------------------------------------------------------
// The head of a request or its reply; the opcode's fields follow it.
struct MsOpRecord {
  u8 opcode;
  u8 rc;  // MsOpCode
  u8 version;
  u8 charset;
};
constexpr i32 kMsOpHeadLength = sizeof(MsOpRecord);

// Those that the client has operations for. MsOpcodeText knows all.
enum MsOpOpcode : u8 {
  MS_SERVER_CHG = 1,
  MS_SERVER_ADD = 2,
  MS_SERVER_SUB = 3,
  MS_SERVER_MOD = 4,
  MS_SERVER_LST = 5,
  MS_CHANGE_IP = 6,
  MS_SET_SECURITY_KEY = 7,
  MS_GET_SECURITY_KEY = 8,
  MS_GET_SECURITY_KEY2 = 9,
  MS_GET_STATISTIC = 17,
  MS_OPEN_REQ_LST = 20,
  MS_DUMP_INFO = 30,
  MS_FILE_RELOAD = 31,
  MS_NOOP = 33,
  MS_SET_TXT = 34,
  MS_GET_TXT = 35,
  MS_COUNTER_CREATE = 36,
  MS_COUNTER_DELETE = 37,
  MS_COUNTER_INCREMENT = 38,
  MS_COUNTER_DECREMENT = 39,
  MS_COUNTER_REGISTER = 40,
  MS_COUNTER_GET = 41,
  MS_COUNTER_LST = 42,
  MS_SET_LOGON = 43,
  MS_GET_LOGON = 44,
  MS_DEL_LOGON = 45,
  MS_SERVER_DISC = 46,
  MS_SERVER_SHUTDOWN = 47,
  MS_SERVER_SOFT_SHUTDOWN = 48,
  MS_NITRACE_SETGET = 63,
  MS_SERVER_LONG_LIST = 64,
  MS_SET_PROPERTY = 67,
  MS_GET_PROPERTY = 68,
  MS_DEL_PROPERTY = 69,
  MS_IP_PORT_TO_NAME = 70,
};

// The protocols that a server offers logons for.
enum MsLogonType : i32 {
  MS_LOGON_DIAG_LB,
  MS_LOGON_DIAG_LBS,
  MS_LOGON_DIAG,
  MS_LOGON_DIAGS,
  MS_LOGON_ZOP,
  MS_LOGON_ZOPS,
  MS_LOGON_HTTP,
  MS_LOGON_HTTPS,
  MS_LOGON_FTP,
  MS_LOGON_SMTP,
  MS_LOGON_NNTP,
  MS_LOGON_DIAG_E,
  MS_LOGON_DIAGS_E,
  MS_LOGON_ZOP_E,
  MS_LOGON_ZOPS_E,
  MS_LOGON_HTTP_E,
  MS_LOGON_HTTPS_E,
  MS_LOGON_FTP_E,
  MS_LOGON_SMTP_E,
  MS_LOGON_NNTP_E,
  MS_LOGON_J2EE,
  MS_LOGON_J2EES,
  MS_LOGON_J2EE_E,
  MS_LOGON_J2EES_E,
  MS_LOGON_K6,
};

// ---- Fields ----------------------------------------------------------------------------------
// Text into a field: n units at most, up to a terminator or a unit above 127; zeros fill the rest
// of the n bytes. Out of a field: n bytes as they are, without a terminator. Neither writes more
// than size; both report n in *length, which may be null.
void MsStrToNet(u8* field, i32 size, i32* length, const VEM_UC* text, i32 n);
void MsStrFromNet(VEM_UC* text, i32 size, i32* length, const u8* field, i32 n);

namespace message_server {

// Has text fields travel in EBCDIC. The library never sets it.
inline constinit bool speaks_ebcdic = false;

i32 length_within(const VEM_UC* text, i32 most);  // up to the terminator; 0 for null

// Reads fields by their offsets. What lies beyond the end reads as zeros.
class FieldReader {
 public:
  FieldReader() = default;
  FieldReader(const u8* bytes, i32 length) : bytes_(bytes), length_(length) {}

  const u8* data() const { return bytes_; }
  i32 length() const { return length_; }
  bool has(i64 offset, i64 count) const {
    return offset >= 0 && count >= 0 && offset + count <= length_;
  }
  FieldReader from(i32 offset) const;  // the rest

  u8 u8_at(i32 offset) const { return has(offset, 1) ? bytes_[offset] : 0; }
  u16 u16_at(i32 offset) const { return static_cast<u16>(u8_at(offset) << 8 | u8_at(offset + 1)); }
  u32 u32_at(i32 offset) const { return u32{u16_at(offset)} << 16 | u16_at(offset + 2); }
  u32 address_at(i32 offset) const;

  void units_at(i32 offset, i32 count, VEM_UC* units) const;
  void string_at(i32 offset, i32 count, VEM_UC* string) const;  // and a terminator behind them
  // The text of count bytes, up to a zero, in a field of width units that blanks fill.
  void padded_at(i32 offset, i32 count, VEM_UC* field, i32 width) const;

 private:
  const u8* bytes_ = nullptr;
  i32 length_ = 0;
};

// Writes fields by their offsets. What would lie beyond the end is left out.
class FieldWriter {
 public:
  explicit FieldWriter(std::span<u8> bytes) : bytes_(bytes) {}

  void put_u8(i32 offset, u32 value) const;
  void put_u16(i32 offset, u32 value) const;
  void put_u32(i32 offset, u32 value) const;
  void put_address(i32 offset, u32 address) const;
  void put_text(i32 offset, i32 width, const VEM_UC* text) const;  // null: zeros

 private:
  std::span<u8> bytes_;
};

}  // namespace message_server
