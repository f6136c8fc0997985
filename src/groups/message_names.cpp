#include "groups/message_names.h"

#include <algorithm>
#include <string_view>

#include "groups/attachment.h"
#include "network/network_calls.h"
#include "text/formatted_text.h"

namespace {

using std::u16string_view;

struct Row {
  i32 value;
  const VEM_UC* name;
};
#define NAMED(value) \
  { value, u"" #value }

constexpr const VEM_UC* kTypes[] = {u"DIA ", u"UPD ", u"ENQ ", u"BTC ",
                                    u"SPO ", u"UP2 ", u"ATP ", u"HQT "};
constexpr Row kFlags[] = {NAMED(MS_ONE_WAY), NAMED(MS_REQUEST), NAMED(MS_REPLY), NAMED(MS_ADMIN)};
constexpr Row kIFlags[] = {NAMED(MS_SEND_NAME),
                           NAMED(MS_SEND_TYPE),
                           NAMED(MS_LOGIN),
                           NAMED(MS_LOGOUT),
                           NAMED(MS_ADM_OPCODES),
                           NAMED(MS_MOD_MSGTYPES),
                           NAMED(MS_SEND_TYPE_ONCE),
                           NAMED(MS_LOGIN_2),
                           NAMED(MS_MOD_STATE),
                           NAMED(MS_J2EE_LOGIN),
                           NAMED(MS_J2EE_SEND_TO_CLUSTERID),
                           NAMED(MS_J2EE_SEND_BROADCAST),
                           NAMED(MS_SEND_TYPE_ACK),
                           NAMED(MS_J2EE_LOGIN_2)};
constexpr Row kParams[] = {NAMED(MSP_TIMEOUT_SHORT), NAMED(MSP_TIMEOUT_LONG), NAMED(MSP_BUFFER_LN),
                           NAMED(MSP_TIMEOUT_RETRY)};
constexpr Row kDumps[] = {
    {1, u"MS_DUMP_MSADM"},       {2, u"MS_DUMP_CON"},         {3, u"MS_DUMP_PARAMS"},
    {4, u"MS_DUMP_ALL_CLIENTS"}, {5, u"MS_DUMP_ALL_SERVER"},  {6, u"MS_DUMP_ALL_DOMAIN"},
    {7, u"MS_DUMP_DOMAIN_CONN"}, {8, u"MS_DUMP_RELEASE"},     {9, u"MS_DUMP_SIZEOF"},
    {10, u"MS_DUMP_FIADM"},      {11, u"MS_DUMP_FICON"},      {12, u"MS_DUMP_COUNTER"},
    {13, u"MS_DUMP_STATISTIC"},  {14, u"MS_DUMP_NIBUF"},      {15, u"MS_DUMP_URLMAP"},
    {16, u"MS_DUMP_URLPREFIX"},  {17, u"MS_DUMP_URLHANDLER"}, {18, u"MS_DUMP_NOSERVER"}};
constexpr Row kReloads[] = {{1, u"MS_RELOAD_CLIENT_TAB"},
                            {2, u"MS_RELOAD_SERVER_TAB"},
                            {3, u"MS_RELOAD_DOMAIN_TAB"},
                            {4, u"MS_RELOAD_URLMAP"},
                            {5, u"MS_RELOAD_URLPREFIX"}};
constexpr Row kTextKinds[] = {{1, u"TEXT"}, {2, u"VHOST"}, {3, u"IPADR"}, {4, u"PARAM"}};
constexpr Row kNodeKinds[] = {{0, u"UNKNOWN"}, {1, u"DISPATCHER"}, {2, u"SERVER"}};
constexpr Row kStates[] = {{0, u"UNKNOWN"}, {1, u"ACTIVE"},   {2, u"INACTIVE"}, {3, u"SHUTDOWN"},
                           {4, u"STOP"},    {5, u"STARTING"}, {6, u"INIT"}};

constexpr Row kLogonTypes[] = {
    NAMED(MS_LOGON_DIAG_LB), NAMED(MS_LOGON_DIAG_LBS), NAMED(MS_LOGON_DIAG),
    NAMED(MS_LOGON_DIAGS),   NAMED(MS_LOGON_ZOP),      NAMED(MS_LOGON_ZOPS),
    NAMED(MS_LOGON_HTTP),    NAMED(MS_LOGON_HTTPS),    NAMED(MS_LOGON_FTP),
    NAMED(MS_LOGON_SMTP),    NAMED(MS_LOGON_NNTP),     NAMED(MS_LOGON_DIAG_E),
    NAMED(MS_LOGON_DIAGS_E), NAMED(MS_LOGON_ZOP_E),    NAMED(MS_LOGON_ZOPS_E),
    NAMED(MS_LOGON_HTTP_E),  NAMED(MS_LOGON_HTTPS_E),  NAMED(MS_LOGON_FTP_E),
    NAMED(MS_LOGON_SMTP_E),  NAMED(MS_LOGON_NNTP_E),   NAMED(MS_LOGON_J2EE),
    NAMED(MS_LOGON_J2EES),   NAMED(MS_LOGON_J2EE_E),   NAMED(MS_LOGON_J2EES_E),
    NAMED(MS_LOGON_K6)};
constexpr std::size_t kLogonPrefix = u16string_view(u"MS_LOGON_").size();  // short names lack it

constexpr Row kOpcodes[] = {{1, u"MS_SERVER_CHG"},
                            {2, u"MS_SERVER_ADD"},
                            {3, u"MS_SERVER_SUB"},
                            {4, u"MS_SERVER_MOD"},
                            {5, u"MS_SERVER_LST"},
                            {6, u"MS_CHANGE_IP"},
                            {7, u"MS_SET_SECURITY_KEY"},
                            {8, u"MS_GET_SECURITY_KEY"},
                            {9, u"MS_GET_SECURITY_KEY2"},
                            {11, u"MS_INCRE_TRACE"},
                            {12, u"MS_DECRE_TRACE"},
                            {13, u"MS_RESET_TRACE"},
                            {14, u"MS_ACT_STATISTIC"},
                            {15, u"MS_DEACT_STATISTIC"},
                            {16, u"MS_RESET_STATISTIC"},
                            {17, u"MS_GET_STATISTIC"},
                            {18, u"MS_DUMP_NIBUFFER"},
                            {19, u"MS_RESET_NIBUFFER"},
                            {20, u"MS_OPEN_REQ_LST"},
                            {21, u"MS_SERVER_INFO"},
                            {22, u"MS_SERVER_LIST"},
                            {23, u"MS_SERVER_ENTRY"},
                            {24, u"MS_DOMAIN_INFO"},
                            {25, u"MS_DOMAIN_LIST"},
                            {26, u"MS_DOMAIN_ENTRY"},
                            {27, u"MS_MAP_URL_TO_ADDR"},
                            {28, u"MS_GET_CODEPAGE"},
                            {29, u"MS_SOFT_SHUTDOWN"},
                            {30, u"MS_DUMP_INFO"},
                            {31, u"MS_FILE_RELOAD"},
                            {32, u"MS_RESET_DOMAIN_CONN"},
                            {33, u"MS_NOOP"},
                            {34, u"MS_SET_TXT"},
                            {35, u"MS_GET_TXT"},
                            {36, u"MS_COUNTER_CREATE"},
                            {37, u"MS_COUNTER_DELETE"},
                            {38, u"MS_COUNTER_INCREMENT"},
                            {39, u"MS_COUNTER_DECREMENT"},
                            {40, u"MS_COUNTER_REGISTER"},
                            {41, u"MS_COUNTER_GET"},
                            {42, u"MS_COUNTER_LST"},
                            {43, u"MS_SET_LOGON"},
                            {44, u"MS_GET_LOGON"},
                            {45, u"MS_DEL_LOGON"},
                            {46, u"MS_SERVER_DISC"},
                            {47, u"MS_SERVER_SHUTDOWN"},
                            {48, u"MS_SERVER_SOFT_SHUTDOWN"},
                            {49, u"MS_J2EE_CLUSTERNODE_CHG"},
                            {50, u"MS_J2EE_CLUSTERNODE_ADD"},
                            {51, u"MS_J2EE_CLUSTERNODE_SUB"},
                            {52, u"MS_J2EE_CLUSTERNODE_MOD"},
                            {53, u"MS_J2EE_CLUSTERNODE_LST"},
                            {54, u"MS_J2EE_SERVICE_REG"},
                            {55, u"MS_J2EE_SERVICE_UNREG"},
                            {56, u"MS_J2EE_SERVICE_LST"},
                            {57, u"MS_J2EE_SERVICE_ADD"},
                            {58, u"MS_J2EE_SERVICE_SUB"},
                            {59, u"MS_J2EE_SERVICE_MOD"},
                            {60, u"MS_J2EE_MOD_STATE"},
                            {61, u"MS_J2EE_SERVICE_GET"},
                            {62, u"MS_J2EE_SERVICE_REG2"},
                            {63, u"MS_NITRACE_SETGET"},
                            {64, u"MS_SERVER_LONG_LIST"},
                            {65, u"MS_J2EE_DEBUG_ENABLE"},
                            {66, u"MS_J2EE_DEBUG_DISABLE"},
                            {67, u"MS_SET_PROPERTY"},
                            {68, u"MS_GET_PROPERTY"},
                            {69, u"MS_DEL_PROPERTY"},
                            {70, u"MS_IP_PORT_TO_NAME"}};

constexpr Row kReplyCodes[] = {NAMED(MSOP_OK),
                               NAMED(MSOP_UNKNOWN_OPCODE),
                               NAMED(MSOP_NOMEM),
                               NAMED(MSOP_SECURITY_KEY_NOTSET),
                               NAMED(MSOP_UNKNOWN_CLIENT),
                               NAMED(MSOP_ACCESS_DENIED),
                               NAMED(MSOP_REQUEST_REQUIRED),
                               NAMED(MSOP_NAME_REQUIRED),
                               NAMED(MSOP_SEND_FAILED),
                               NAMED(MSOP_UNKNOWN_DOMAIN),
                               NAMED(MSOP_UNKNOWN_SERVER),
                               NAMED(MSOP_NO_DOMAIN_SERVER),
                               NAMED(MSOP_INVALID_URL),
                               NAMED(MSOP_UNKNOWN_DUMP_REQ),
                               NAMED(MSOP_FILENOTFOUND),
                               NAMED(MSOP_UNKNOWN_RELOAD_REQ),
                               NAMED(MSOP_FILENOTDEFINED),
                               NAMED(MSOP_CONVERT_FAILED),
                               NAMED(MSOP_NOTSET),
                               NAMED(MSOP_COUNTER_EXCEEDED),
                               NAMED(MSOP_COUNTER_NOTFOUND),
                               NAMED(MSOP_COUNTER_DELETED),
                               NAMED(MSOP_COUNTER_EXISTS),
                               NAMED(MSOP_EINVAL),
                               NAMED(MSOP_NO_J2EE_CLUSTERNODE),
                               NAMED(MSOP_UNKNOWN_PROPERTY)};

struct CodeRow {
  Row row;
  const VEM_UC* text;
};
constexpr VEM_UC kInternalError[] = u"internal error";
constexpr VEM_UC kForTheCaller[] =
    u"internal error (this retcode should be handled by caller of MS-layer)";
constexpr CodeRow kCodes[] = {
    {NAMED(MSEINTERN), u"internal error "},
    {NAMED(MSENOMSG), kForTheCaller},
    {NAMED(MSEINVAL), kForTheCaller},
    {NAMED(MSENOTFOUND), kForTheCaller},
    {NAMED(MSEWAKEUP), kForTheCaller},
    {NAMED(MSEWRONGNAME), kForTheCaller},
    {NAMED(MSEWRONGTYPE), kForTheCaller},
    {NAMED(MSEPARTNERDIED), kForTheCaller},
    {NAMED(MSEPARTNERUNKNOWN), kForTheCaller},
    {NAMED(MSENOTUNIQUE), kForTheCaller},
    {NAMED(MSEMSGDESTROYED),
     u"The message is destroyed, received %d bytes.\n"
     u"Are you really connected to the message server?\n"
     u"Please check your connection parameters.\n"
     u"(%s / %s)"},
    {NAMED(MSEWRONGVERSION), u"invalid client version"},
    {NAMED(MSEREPLYTOOLARGE), kInternalError},
    {NAMED(MSESHUTDOWN), u"message server shutdown"},
    {NAMED(MSENOSLOTFREE), kForTheCaller},
    {NAMED(MSESOCKTOOLARGE), kForTheCaller},
    {NAMED(MSEADMIN), kForTheCaller},
    {NAMED(MSEREADINCOMPLETE),
     u"timeout (%d msecs) while waiting for complete message (%d bytes read)"},
    {NAMED(MSEWRITEINCOMPLETE), u"timeout (%d msecs), incomplete write (%d of %d bytes)"},
    {NAMED(MSEACCESSDENIED), u"access denied (this retcode must be handled by caller of MS-layer)"},
    {NAMED(MSETYPESNOTALLOWED), kInternalError},
    {NAMED(MSEHEADERINCOMPLETE), u"MSEHEADERINCOMPLETE: received buffer too small (%d bytes)"},
    {NAMED(MSENOMEM), u"MSENOMEM: can't allocate %d bytes"},
    {NAMED(MSESOFTSHUTDOWN), u"message server soft shutdown"},
    {NAMED(MSEDUPKEY), kInternalError},
    {NAMED(MSESNDTYPEFAILED), kInternalError},
    {NAMED(MSEMOREDATA), kInternalError},
    {NAMED(MSEWRONGSERVER),
     u"The message received isn't from a message server.\n"
     u"Are you really connected to the message server?\n"
     u"Please check your connection parameters.\n"
     u"(%s / %s)"},
    {{kMsLoginRefused, nullptr}, u"%s"},
    {{kMsNetworkFailed, nullptr}, u"error in NI-layer"},
};
#undef NAMED

const VEM_UC* find_name(std::span<const Row> rows, i32 value) {
  const auto row = std::ranges::find(rows, value, &Row::value);
  return row == rows.end() ? nullptr : row->name;
}

const CodeRow* find_code(i32 code) {
  const auto found = std::ranges::find(kCodes, code, [](const CodeRow& c) { return c.row.value; });
  return found == std::end(kCodes) ? nullptr : found;
}

const VEM_UC* decimal(i32 value, VEM_UC* buffer) {
  sprintfU16(buffer, u"%d", value);
  return buffer;
}

const VEM_UC* name_in(std::span<const Row> rows, i32 value, VEM_UC* buffer) {
  const VEM_UC* const name = find_name(rows, value);
  return name != nullptr ? name : decimal(value, buffer);
}

constexpr i32 kBytesInLine = 16;

}  // namespace

const VEM_UC* MsITypesText(u8 types, VEM_UC* buffer) {
  if (types == 0) return u"-";
  VEM_UC* end = buffer;
  for (u32 bit = 0; bit < std::size(kTypes); ++bit) {
    if (types >> bit & 1) end = std::ranges::copy(u16string_view(kTypes[bit]), end).out;
  }
  *end = 0;
  return buffer;
}

const VEM_UC* MsIFlagText(i32 iflag, VEM_UC*) {
  const VEM_UC* const name = find_name(kIFlags, iflag);
  return name != nullptr ? name : u"-        ";
}

const VEM_UC* MsFlagText(i32 flag, VEM_UC* buffer) { return name_in(kFlags, flag, buffer); }
const VEM_UC* MsParamText(i32 parameter, VEM_UC* buffer) {
  return name_in(kParams, parameter, buffer);
}
const VEM_UC* MsDumpText(i32 kind, VEM_UC* buffer) { return name_in(kDumps, kind, buffer); }
const VEM_UC* MsReloadText(i32 kind, VEM_UC* buffer) { return name_in(kReloads, kind, buffer); }
const VEM_UC* MsTextKindText(i32 kind, VEM_UC* buffer) { return name_in(kTextKinds, kind, buffer); }
const VEM_UC* MsNodeKindText(i32 kind, VEM_UC* buffer) { return name_in(kNodeKinds, kind, buffer); }
const VEM_UC* MsStateText(i32 state, VEM_UC* buffer) { return name_in(kStates, state, buffer); }
const VEM_UC* MsLogonText(i32 type, VEM_UC* buffer) { return name_in(kLogonTypes, type, buffer); }
const VEM_UC* MsIOpcodeText(i32 opcode, VEM_UC* buffer) {
  return name_in(kOpcodes, opcode, buffer);
}

const VEM_UC* MsILogonName(i32 type, VEM_UC* buffer) {
  const VEM_UC* const name = find_name(kLogonTypes, type);
  return name != nullptr ? name + kLogonPrefix : decimal(type, buffer);
}

i32 MsILogonFromName(const VEM_UC* name) {
  for (const Row& row : kLogonTypes) {
    if (name != nullptr && u16string_view(row.name + kLogonPrefix) == name) return row.value;
  }
  return -1;
}

const VEM_UC* MsRcText(i32 code, VEM_UC* buffer) {
  if (code >= 0) return name_in(kReplyCodes, code, buffer);
  if (code == kMsNetworkFailed || code == kMsQueued) return NiErrName(MsILastNiRc());
  const CodeRow* const found = find_code(code);
  return found != nullptr && found->row.name != nullptr ? found->row.name : decimal(code, buffer);
}

const VEM_UC* MsRcName(i32 code, VEM_UC* buffer) {
  return code == 0 ? u"0" : MsRcText(code, buffer);
}

const VEM_UC* MsKeyToHex(const MsKey& key) {
  if (key == MsKey{}) return u"-";
  static VEM_UC digits[2 * sizeof key + 1];
  VEM_UC* end = digits;
  for (const u8 byte : key) end += sprintfU16(end, u"%2.2X", byte);
  return digits;
}

void MsIHexDump(DpHandle hdl, const u8* data, i32 length) {
  if (trace::is_on(2)) message_server::dump_at_any_level(hdl, data, length);
}

void MsIHexLine(DpHandle hdl, const u8* data, i32 length, i32 offset) {
  VEM_UC digits[3 * kBytesInLine];
  VEM_UC characters[kBytesInLine + 1] = {};
  VEM_UC* end = digits;
  for (i32 i = 0; i < kBytesInLine; ++i) {
    const bool is_there = offset + i < length;
    const u8 byte = is_there ? data[offset + i] : ' ';
    end += is_there ? sprintfU16(end, u"%2.2x", byte) : sprintfU16(end, u"  ");
    if (i % 4 == 3) end += sprintfU16(end, u" ");
    characters[i] = byte >= ' ' && byte <= '~' ? byte : u'.';
  }
  const trace::LineBracket bracket(2);
  DpTrc(hdl, u"| %06d | %s| %s |\n", offset, digits, characters);
}

const VEM_UC* MsIStrRStr(const VEM_UC* text, const VEM_UC* pattern) {
  if (text == nullptr || pattern == nullptr) return nullptr;
  const std::size_t place = *pattern == 0 ? 0 : u16string_view(text).rfind(pattern);
  return place == u16string_view::npos ? nullptr : text + place;
}

void MsIStrCompress(VEM_UC* text) {
  if (text == nullptr) return;
  const auto is_space = [](VEM_UC unit) { return unit == u' ' || unit == u'\t'; };
  VEM_UC* end = text;
  for (const VEM_UC* next = text; *next != 0; ++next) {
    if (!is_space(*next) || (end != text && !is_space(end[-1]))) *end++ = *next;
  }
  if (end != text && is_space(end[-1])) --end;
  *end = 0;
}

namespace message_server {

const VEM_UC* long_text(i32 code) {
  const CodeRow* const found = find_code(code);
  return found != nullptr ? found->text : kInternalError;
}

void dump_at_any_level(DpHandle hdl, const u8* data, i32 length) {
  static constexpr VEM_UC kFrame[] =
      u"+--------+-------------------------------------+------------------+\n";
  const trace::LineBracket bracket(2);
  DpTrc(hdl, kFrame);
  DpTrc(hdl, u"| Offset | Data (%d bytes)\n", length);
  DpTrc(hdl, kFrame);
  for (i32 offset = 0; offset < length; offset += kBytesInLine) {
    MsIHexLine(hdl, data, length, offset);
  }
  DpTrc(hdl, kFrame);
}

}  // namespace message_server
