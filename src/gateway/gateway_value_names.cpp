#include "gateway/gateway_value_names.h"

#include <algorithm>
#include <span>
#include <string_view>

#include "gateway/appc_header.h"
#include "gateway/cpic_codes.h"
#include "gateway/network_text_fields.h"
#include "text/formatted_text.h"

namespace {

struct Named {
  i32 value;
  const VEM_UC* name;
};
#define NAMED(constant) \
  { constant, u"" #constant }

using namespace appc;
using gateway::copy_text;

// clang-format off
constexpr Named kClientInfos[] = {NAMED(NO_CLIENT_INFO), NAMED(EXTERNAL_CLIENT), NAMED(Y5_CLIENT)};
// Callers rely on: a request from a remote gateway (17) has the name of one to it (4).
constexpr Named kRequestTypes[] = {
    {0, u"UNDEF_TYPE"}, {1, u"CHECK_GATEWAY"}, {2, u"CONNECT_GWWP"}, {3, u"NORMAL_CLIENT"},
    {4, u"REMOTE_GATEWAY"}, {5, u"STOP_GATEWAY"}, {6, u"LOCAL_Y5"}, {7, u"SEND_INTERNAL_ERROR"},
    {8, u"SEND_INFO"}, {9, u"SEND_CMD"}, {10, u"WORKPROCESS_DIED"}, {11, u"REGISTER_TP"},
    {12, u"UNREGISTER_TP"}, {13, u"CONNECT_DISP"}, {14, u"GET_NO_REGISTER_TP"},
    {15, u"VEM_WP_CLIENT"}, {16, u"CANCEL_REGISTER_TP"}, {17, u"REMOTE_GATEWAY"},
    {18, u"CONTAINER_RECEIVED"},
};
constexpr Named kY5States[] = {
    {0, u"RESET"}, {1, u"INIT"}, {2, u"WAIT_FOR_ACCEPT"}, {3, u"SEND"}, {4, u"RECEIVE"},
    {5, u"RECEIVE_WAIT_FOR_DATA"}, {6, u"WAIT_FOR_SYNC"}, {7, u"DO_ACCEPT"}, {8, u"SEND_DO_ACCEPT"},
    {9, u"RECEIVE_DO_ACCEPT"}, {10, u"WAIT_FOR_CANCEL"}, {11, u"WAIT_FOR_ERROR"},
};
constexpr Named kRegistrationStates[] = {
    {0, u"NOT_USED"}, {1, u"INIT"}, {2, u"WAITING"}, {3, u"RUNNING"}, {4, u"SECU_ERROR"},
    {5, u"NOREG_ERROR"},
};
constexpr Named kFunctions[] = {
    NAMED(NO_REQUEST), NAMED(INITIALIZE_CONVERSATION), NAMED(ACCEPT_CONVERSATION), NAMED(ALLOCATE),
    NAMED(SEND_DATA), NAMED(ASEND_DATA), NAMED(RECEIVE), NAMED(ARECEIVE), NAMED(DEALLOCATE),
    NAMED(SET_TP_NAME), NAMED(SET_PARTNER_LU_NAME), NAMED(SET_SECURITY_PASSWORD),
    NAMED(SET_SECURITY_USER_ID), NAMED(SET_SECURITY_TYPE), NAMED(SET_CONVERSATION_TYPE),
    NAMED(EXTRACT_TP_NAME), NAMED(FLUSH), NAMED(VEM_ALLOCATE), NAMED(VEM_INIT), NAMED(VEM_SEND),
    NAMED(AVEM_SEND), NAMED(VEM_SYNC), NAMED(VEM_PING), NAMED(VEM_REGTP), NAMED(VEM_UNREGTP),
    NAMED(VEM_ACCPTP), NAMED(VEM_UNACCPTP), NAMED(VEM_CANCTP), NAMED(VEM_SET_UID),
    NAMED(VEM_CANCEL), NAMED(VEM_CANCELED),
};
constexpr Named kConnectionStates[] = {
    {0, u"FREE"}, {1, u"INIT"}, {2, u"INITIALIZED"}, {3, u"CONNECT"}, {4, u"CONNECTED"},
    {5, u"DISCONNECT"}, {6, u"DISCONNECTED"},
};
constexpr Named kWorkProcessStates[] = {
    {0, u"FREE"}, {1, u"READY"}, {2, u"BUSY"}, {3, u"PENDING"}, {4, u"DEAD"},
};
constexpr Named kRemoteGatewayStates[] = {{1, u"FREE"}, {2, u"CONNECTED"}, {3, u"CONN_PENDING"}};
constexpr Named kMonitorCommands[] = {
    {1, u"NOOP"}, {2, u"DELETE_CONN"}, {3, u"CANCEL_CONN"}, {4, u"RST_SINGLE_ERR_CNT"},
    {5, u"RST_ALL_ERR_CNT"}, {6, u"INCREASE_TRACE"}, {7, u"DECREASE_TRACE"}, {8, u"READ_SEC_INFO"},
    {9, u"REFRESH_SEC_INFO"}, {10, u"READ_GWSYS_TBL"}, {11, u"READ_CONN_TBL"},
    {12, u"READ_PROC_TBL"}, {13, u"READ_CONN_ATTR"}, {14, u"READ_MEMORY"}, {15, u"READ_REQ_BLK"},
    {16, u"ACT_STATISTIC"}, {17, u"DEACT_STATISTIC"}, {18, u"READ_STATISTIC"},
    {19, u"RESET_STATISTIC"}, {20, u"READ_PARAMETER"}, {25, u"DUMP_NIBUFFER"},
    {26, u"RESET_NIBUFFER"}, {27, u"ACT_EXTPGM_TRACE"}, {28, u"DEACT_EXTPGM_TRACE"},
    {29, u"ACT_CONN_TRACE"}, {30, u"DEACT_CONN_TRACE"}, {31, u"RESET_TRACE"}, {32, u"SUICIDE"},
    {33, u"READ_SEC_INFO2"}, {34, u"CANCEL_REG_TP"}, {35, u"DUMP"}, {36, u"READ_GWSYS_TBL2"},
    {37, u"CHANGE_PARAMETER"}, {38, u"GET_CONN_PARTNER"}, {39, u"DELETE_CLIENT"},
    {40, u"DELETE_REMGW"}, {41, u"DISCONNECT"}, {42, u"ENABLE_RESTART"}, {43, u"DISABLE_RESTART"},
    {44, u"NI_TRACE"}, {45, u"CLI_INFO"}, {46, u"GW_INFO"}, {47, u"CONVID_INFO"},
    {48, u"GET_NO_REG_TP"}, {49, u"CV_INFO"}, {50, u"SO_KEEPALIVE"},
};
constexpr Named kSystemStates[] = {{0, u"FREE"}, {1, u"CONN_PENDING"}, {2, u"CONNECTED"}};
constexpr Named kRequestKinds[] = {{1, u"APPC_REQ"}, {2, u"APPC_RESPONSE"}};
constexpr Named kReturnCodes[] = {
    NAMED(CM_OK), NAMED(CM_ALLOCATE_FAILURE_NO_RETRY), NAMED(CM_ALLOCATE_FAILURE_RETRY),
    NAMED(CM_CONVERSATION_TYPE_MISMATCH), NAMED(CM_SECURITY_NOT_VALID),
    NAMED(CM_SYNC_LVL_NOT_SUPPORTED_PGM), NAMED(CM_TPN_NOT_RECOGNIZED),
    NAMED(CM_TP_NOT_AVAILABLE_NO_RETRY), NAMED(CM_TP_NOT_AVAILABLE_RETRY),
    NAMED(CM_DEALLOCATED_ABEND), NAMED(CM_DEALLOCATED_NORMAL), NAMED(CM_PARAMETER_ERROR),
    NAMED(CM_PRODUCT_SPECIFIC_ERROR), NAMED(CM_PROGRAM_ERROR_NO_TRUNC),
    NAMED(CM_PROGRAM_ERROR_PURGING), NAMED(CM_PROGRAM_ERROR_TRUNC),
    NAMED(CM_PROGRAM_PARAMETER_CHECK), NAMED(CM_PROGRAM_STATE_CHECK),
    NAMED(CM_RESOURCE_FAILURE_NO_RETRY), NAMED(CM_RESOURCE_FAILURE_RETRY), NAMED(CM_UNSUCCESSFUL),
    NAMED(CM_OPERATION_INCOMPLETE), NAMED(CM_SYSTEM_EVENT), NAMED(CM_VEM_TIMEOUT_RETRY),
    NAMED(CM_CANCEL_REQUEST),
};
constexpr Named kGatewayCodes[] = {
    NAMED(VEM_O_K), NAMED(CPIC_ERROR), NAMED(CANT_GET_MEMORY), NAMED(NI_READ_FAILED),
    NAMED(NI_WRITE_FAILED), NAMED(INVALID_REQUEST), NAMED(NOT_YET_CONNECTED), NAMED(GW_WP_DIED),
    NAMED(SHM_READ_FAILED), NAMED(SHM_WRITE_FAILED), NAMED(CONN_EXCEEDED), NAMED(NO_MORE_WP),
    NAMED(CANT_START_WORKPROCESS), NAMED(WRONG_COMM_TYPE), NAMED(CONNECT_FAILED),
    NAMED(GW_TABLE_ERROR), NAMED(GW_CONNECT_FAILED), NAMED(GW_DISCONNECTED),
    NAMED(WRITE_TO_GW_FAILED), NAMED(READ_FROM_GW_FAILED), NAMED(INVALID_LEN),
    NAMED(INVALID_ENVIRONMENT), NAMED(GW_TIMEOUT), NAMED(GW_CONNECT_TO_Y5),
    NAMED(SYSTEM_DISCONNECTED), NAMED(MEM_OVERFLOW), NAMED(WRONG_APPCHDR_VERSION),
    NAMED(GW_APPC_SERVER_DOWN), NAMED(TXCOM_TABLE_FAILED), NAMED(GW_TABLE_OVERFLOW),
    NAMED(C_NIADDRTOHOST), NAMED(INVALID_MODE), NAMED(MAX_NO_OF_GATEWAYS), NAMED(MISSING_LU_SPEC),
    NAMED(MAX_CPIC_CLIENTS), NAMED(BAD_TPNAME), NAMED(FORK_FAILED), NAMED(BAD_NI_HANDLE),
    NAMED(REXEC_FAILED), NAMED(TP_START_FAILED), NAMED(NI_DG_SEND_FAILED), NAMED(INTERNAL_ERROR),
    NAMED(GW_HOST_UNKNOWN), NAMED(GW_SERVICE_UNKNOWN), NAMED(GW_NI_ERROR), NAMED(GW_EXEC_FAILED),
    NAMED(Y4_RESTARTED), NAMED(SYM_DEST_TOO_LONG), NAMED(NO_MORE_SIDE_INFO_ENTRY),
    NAMED(Y5_LOGIN_FAILED), NAMED(IMS_ERROR_PURGING), NAMED(PENDING_TERM_OUTPUT),
    NAMED(GW_SECURITY_ERROR), NAMED(GW_TIMEOUT_REG_PRGM), NAMED(TP_REGISTERED),
    NAMED(TP_NOTREGISTERED), NAMED(TP_REG_SECU_ERROR), NAMED(GW_QAP_DISABLED),
    NAMED(GW_QAP_REQUIRED), NAMED(GW_QAP_NAME_NOT_SET), NAMED(GW_QAP_NAME_NO_DEFAULT),
    NAMED(GW_QAP_PROT_NOT_SUPP), NAMED(GW_Y5_NOT_CONNECTED), NAMED(GW_QAP_REQUIRED_FOR_LU_TP),
    NAMED(CONV_ID_NOT_FOUND), NAMED(GW_QAP_SECURE_PORT), NAMED(GW_QAP_START_EXT_DIS),
    NAMED(GW_SHUTDOWN), NAMED(GW_REM_PRGM_DISABLED), NAMED(GW_STOLEN_CONVID),
    NAMED(GW_NET_CONV_ERROR), NAMED(GW_MONITOR_DISABLED), NAMED(GW_DUPLICATE_CVID),
    NAMED(GW_CONNECT_TIMEOUT), NAMED(GW_REQ_TO_DP_FAILED), NAMED(GW_CLIENT_ALREADY_DISC),
    NAMED(GW_NO_HOST_IN_ROUTE), NAMED(GW_ROUTE_CONNECT_DIS), NAMED(GW_CONN_IS_FREE),
    NAMED(GW_CONN_IS_DISC), NAMED(GW_REQBLK_ADM_ERROR), NAMED(GW_BUFINFO_ERROR),
    NAMED(GW_HDLINFO_ERROR),
};
constexpr Named kConnectionTypes[] = {
    {0, u"NO_CONN_TYPE"}, {1, u"DATAGRAM"}, {2, u"NORMAL_CONNECT"}, {3, u"QAP_CONNECT"},
    {4, u"Y5_WORKPROCESS"}, {5, u"DISPATCHER"}, {6, u"SNA_WORKPROCESS"}, {7, u"CLIENT"},
    {8, u"REM_GW"}, {9, u"CONTAINER"},
};
constexpr Named kNetStates[] = {
    {0, u"NET_NORMAL"}, {1, u"CONNECT_PENDING_READ"}, {2, u"CONNECT_PENDING_WRITE"},
    {3, u"REG_CONNECT_PENDING_READ"}, {4, u"DATAGRAM_PENDING"}, {5, u"SEND_CONN_TO_REM_GW_PENDING"},
    {6, u"RECV_CONN_FROM_REM_GW_PENDING"}, {7, u"ECHO_CONN_TO_REM_GW_PENDING"},
    {8, u"INFO_PENDING"}, {9, u"RC_PENDING"}, {10, u"MONITOR_ANSW_PENDING"},
    {11, u"ERR_INFO_PENDING"}, {12, u"REGISTRATION_INFO_PENDING"}, {13, u"READ_VEM_WP_RQ_PENDING"},
    {14, u"WRITE_VEM_WP_RQ_PENDING"}, {15, u"WAKEUP_TO_DISP_PENDING"}, {16, u"MONITOR_NEXT_CMD"},
    {17, u"CONNECT_TO_REM_GW_PENDING"}, {18, u"RC_PENDING_AND_DELETE"},
};
constexpr Named kWorkProcessConnections[] = {
    {0, u"SWP_NOT_CONNECTED"}, {1, u"SWP_CONN_PENDING"}, {2, u"SWP_CONNECTED"}, {3, u"SWP_WAITING"},
};
constexpr Named kClientTypes[] = {
    NAMED(Y4PR), NAMED(INT), {'I', u"INT"}, NAMED(EXT), {'E', u"EXT"}, NAMED(CPIC), {'C', u"CPIC"},
    NAMED(NE), {'F', u"NE"}, NAMED(REG), {'R', u"REG"}, NAMED(JAVA), {'J', u"JAVA"},
};

// By bit, the lowest first.
constexpr const VEM_UC* kAcceptFlags[] = {
    u"EINFO ", u"PING ", u"QAP ", u"CONN_EINFO ", u"CODE_PAGE ", u"NIPING ",
};
constexpr const VEM_UC* kInfoFlags[] = {
    u"SYNC_CPIC_FUNCTION ", u"WITH_HOSTADDR ", u"WITH_GW_VEM_PARAMS_HDR ", u"CPIC_SYNC_REQ ",
    u"WITH_ERR_INFO ", u"DATA_WITH_TERM_OUTPUT ", u"DATA_WITH_TERM_INPUT ",
    u"Y5_CPIC_LOGIN_WITH_TERM",
};
constexpr const VEM_UC* kInfo2Flags[] = {
    u"WITH_LONG_LU_NAME ", u"WITH_LONG_HOSTADDR ", u"GW_IMMEDIATE ", u"GW_QAP_ACTIVE ",
    u"GW_WAIT_LOOK_UP ", u"QAP_INIT_PHASE ", u"GW_STATELESS ", u"GW_NO_STATE_CHECK ",
};
constexpr const VEM_UC* kInfo3Flags[] = {
    u"GW_WITH_CODE_PAGE ", u"GW_ASYNC_ZOP ", u"GW_CANCEL_HARD ", u"GW_CANCEL_SOFT ",
    u"GW_WITH_GUI_TIMEOUT ", u"GW_TERMIO_ERROR ",
};
constexpr const VEM_UC* kVectorFlags[] = {
    u"F_V_INITIALIZE_CONVERSATION ", u"F_V_ALLOCATE ", u"F_V_SEND_DATA ", u"F_V_RECEIVE ",
    u"F_V_FLUSH ", u"0x20 ", u"0x40 ", u"0x80 ",
};
// clang-format on

const VEM_UC* name_of(std::span<const Named> table, i32 value, VEM_UC* buffer) {
  if (buffer == nullptr) return u"";
  const auto row = std::ranges::find(table, value, &Named::value);
  if (row == table.end()) {
    sprintfU16(buffer, u"%d", value);
    return buffer;
  }
  copy_text(buffer, row->name);
  return row->name;
}

const VEM_UC* names_of(std::span<const VEM_UC* const> bits, u8 flags, VEM_UC* buffer) {
  if (buffer == nullptr) return u"";
  VEM_UC* end = copy_text(buffer, u"");
  for (std::size_t bit = 0; bit < bits.size(); ++bit) {
    if ((flags >> bit & 1) != 0) end = copy_text(end, bits[bit]);
  }
  return buffer;
}

}  // namespace

const VEM_UC* GwClientInfoText(u8 value, VEM_UC* buffer) {
  return name_of(kClientInfos, value, buffer);
}
const VEM_UC* GwReqTypeText(u8 value, VEM_UC* buffer) {
  return name_of(kRequestTypes, value, buffer);
}
const VEM_UC* GwY5StateText(i32 value, VEM_UC* buffer) { return name_of(kY5States, value, buffer); }
const VEM_UC* GwRegStateText(i32 value, VEM_UC* buffer) {
  return name_of(kRegistrationStates, value, buffer);
}
const VEM_UC* GwFunctionText(u8 value, VEM_UC* buffer) {
  return name_of(kFunctions, value, buffer);
}
const VEM_UC* GwConnStateText(i32 value, VEM_UC* buffer) {
  return name_of(kConnectionStates, value, buffer);
}
const VEM_UC* GwWpStateText(u32 value, VEM_UC* buffer) {
  return name_of(kWorkProcessStates, static_cast<i32>(value), buffer);
}
const VEM_UC* GwAsGwStateText(u8 value, VEM_UC* buffer) {
  return name_of(kRemoteGatewayStates, value, buffer);
}
const VEM_UC* GwMonCmdText(u8 value, VEM_UC* buffer) {
  return name_of(kMonitorCommands, value, buffer);
}
const VEM_UC* GwSysStateText(i32 value, VEM_UC* buffer) {
  return name_of(kSystemStates, value, buffer);
}
const VEM_UC* GwAppcReqText(u8 value, VEM_UC* buffer) {
  return name_of(kRequestKinds, value, buffer);
}
const VEM_UC* GwCmRcText(i32 value, VEM_UC* buffer) { return name_of(kReturnCodes, value, buffer); }
const VEM_UC* GwRcText(i32 value, VEM_UC* buffer) { return name_of(kGatewayCodes, value, buffer); }
const VEM_UC* GwConnTypeText(u8 value, VEM_UC* buffer) {
  return name_of(kConnectionTypes, value, buffer);
}
const VEM_UC* GwNetStateText(i32 value, VEM_UC* buffer) {
  return name_of(kNetStates, value, buffer);
}
const VEM_UC* GwSwpStateText(i32 value, VEM_UC* buffer) {
  return name_of(kWorkProcessConnections, value, buffer);
}

const VEM_UC* GwClientTypeText(u8 value, VEM_UC* buffer) {
  if (buffer == nullptr) return u"";
  const Named* const row = std::ranges::find(kClientTypes, value, &Named::value);
  copy_text(buffer, row != std::end(kClientTypes) ? row->name : u"?");
  return buffer;
}

const VEM_UC* GwAcceptInfoText(u8 flags, VEM_UC* buffer) {
  return names_of(kAcceptFlags, flags, buffer);
}
const VEM_UC* GwAppcInfoText(u8 flags, VEM_UC* buffer) {
  return names_of(kInfoFlags, flags, buffer);
}
const VEM_UC* GwAppcInfo2Text(u8 flags, VEM_UC* buffer) {
  return names_of(kInfo2Flags, flags, buffer);
}
const VEM_UC* GwAppcInfo3Text(u8 flags, VEM_UC* buffer) {
  return names_of(kInfo3Flags, flags, buffer);
}
const VEM_UC* GwVectorText(u8 flags, VEM_UC* buffer) {
  return names_of(kVectorFlags, flags, buffer);
}
