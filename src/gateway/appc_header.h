// appc_header.h
// The header in front of every message between the library and a gateway, and the records that may
// follow the data. All are bytes at fixed offsets; numbers are big-endian, texts UTF-8.
//
// The library thinks in version 6 alone. Other versions differ in length (header_versions.h) and
// exist only on the wire: gateway_messages.h translates in both directions.
#pragma once

#include "base/big_endian.h"

namespace appc {

constexpr u8 kOwnVersion = 6;
constexpr u32 kHeaderLength = 80;
constexpr u32 kLongestHeader = 140;
constexpr u32 kHeaderRoom = 80;  // in front of a header that is sent, where a longer version grows
constexpr u32 kIdLength = 8;     // of a conversation id: blank-padded, not terminated
constexpr u16 kNoIndex = 0xFFFF;

constexpr u32 kMaxData = 32000;   // that one call sends or receives
constexpr u32 kMaxBlock = 34048;  // data of one message, which protection makes longer

// ---- Offsets in every header -----------------------------------------------------------------
constexpr u32 kVersion = 0;
constexpr u32 kRequest = 1;
constexpr u32 kProtocol = 2;
constexpr u32 kMode = 3;
constexpr u32 kUid = 4;              // 16 bits
constexpr u32 kErrorInfoLength = 8;  // 16 bits
constexpr u32 kInfo2 = 10;
constexpr u32 kTraceLevel = 11;  // that the partner is asked for
constexpr u32 kInfo3 = 16;
constexpr u32 kInfo = 30;
constexpr u32 kVector = 31;
constexpr u32 kAppcRc = 32;  // 32 bits: a CpicReturnCode
constexpr u32 kVemRc = 36;   // 32 bits: a CpicError
constexpr u32 kConvId = 40;
constexpr u32 kCommIdx = 76;  // 16 bits: the sender's index of the conversation
constexpr u32 kConnIdx = 78;  // 16 bits: the gateway's index of the partner

// ---- Offsets that depend on the request; numbers have 32 bits --------------------------------
constexpr u32 kValue = 48;       // a length to send or to receive, a type, or the text of a setter
constexpr u32 kNameLength = 56;  // of the TP name, LU name or password at kValue
constexpr u32 kUserIdLength = 60;  // of the user id at kValue

// Opening a conversation.
constexpr u32 kShortName = 8;  // the width of the first three
constexpr u32 kDestination = 48;
constexpr u32 kLu = 56;
constexpr u32 kTp = 64;
constexpr u32 kProtocolLetter = 72;
constexpr u32 kClientInfo = 73;

// Answers.
constexpr u32 kSendRequestToSend = 52;  // of a send
constexpr u32 kDataReceived = 52;
constexpr u32 kReceivedLength = 56;
constexpr u32 kStatusReceived = 60;
constexpr u32 kRequestToSend = 64;
constexpr u32 kAcceptedClientInfo = 68;  // one byte
constexpr u32 kCodePage = 69;            // four characters, with GW_WITH_CODE_PAGE

// ---- Behind the data of VEM_SEND and AVEM_SEND -----------------------------------------------
namespace trailer {
constexpr u32 kLength = 8;
constexpr u32 kSendLength = 0;
constexpr u32 kReceiveMaximum = 4;
}  // namespace trailer

// ---- Behind the data of INITIALIZE_CONVERSATION and VEM_INIT ---------------------------------
namespace extension {
constexpr u32 kLength = 268;
constexpr u32 kLongLu = 0, kLongLuWidth = 128;
constexpr u32 kUserName = 144, kUserWidth = 12;
constexpr u32 kPassword = 156, kPasswordWidth = 8;
constexpr u32 kPasswordLength = 164;
constexpr u32 kUserId = 168;  // kUserWidth
constexpr u32 kUserIdLength = 180;
constexpr u32 kSecurityType = 184;
constexpr u32 kSendLength = 188;
constexpr u32 kReceiveMaximum = 192;
constexpr u32 kHostAddress = 196;
constexpr u32 kLongTp = 204, kLongTpWidth = 64;
}  // namespace extension

// ---- Values ----------------------------------------------------------------------------------
enum Request : u8 {
  NO_REQUEST = 0,
  INITIALIZE_CONVERSATION = 1,
  ACCEPT_CONVERSATION = 3,
  ALLOCATE = 5,
  SEND_DATA = 7,
  ASEND_DATA = 8,
  RECEIVE = 9,
  ARECEIVE = 10,
  DEALLOCATE = 11,
  SET_TP_NAME = 13,
  SET_PARTNER_LU_NAME = 15,
  SET_SECURITY_PASSWORD = 17,
  SET_SECURITY_USER_ID = 19,
  SET_SECURITY_TYPE = 21,
  SET_CONVERSATION_TYPE = 23,
  EXTRACT_TP_NAME = 25,
  FLUSH = 27,
  VEM_ALLOCATE = 201,
  VEM_INIT = 202,
  VEM_SEND = 203,
  AVEM_SEND = 204,
  VEM_SYNC = 205,
  VEM_PING = 206,
  VEM_REGTP = 207,
  VEM_UNREGTP = 208,
  VEM_ACCPTP = 209,
  VEM_UNACCPTP = 210,
  VEM_CANCTP = 211,
  VEM_SET_UID = 212,
  VEM_CANCEL = 213,
  VEM_CANCELED = 214,
};

enum Protocol : u8 { Y4PR = 1, INT = 2, EXT = 3, CPIC = 4, NE = 6, REG = 7, JAVA = 8 };

enum ClientInfo : u8 { NO_CLIENT_INFO = 0, EXTERNAL_CLIENT = 1, Y5_CLIENT = 2 };

enum Info : u8 {
  SYNC_CPIC_FUNCTION = 1,  // an answer is awaited
  WITH_HOSTADDR = 2,
  WITH_GW_VEM_PARAMS_HDR = 4,  // a trailer or an extension follows
  CPIC_SYNC_REQ = 8,           // the gateway asks for a synchronisation
  WITH_ERR_INFO = 16,          // an error record follows in place of data
  DATA_WITH_TERM_OUTPUT = 32,
  DATA_WITH_TERM_INPUT = 64,
  Y5_CPIC_LOGIN_WITH_TERM = 128,
};

enum Info2 : u8 {
  WITH_LONG_LU_NAME = 1,
  WITH_LONG_HOSTADDR = 2,
  GW_IMMEDIATE = 4,
  GW_QAP_ACTIVE = 8,
  GW_WAIT_LOOK_UP = 16,
  QAP_INIT_PHASE = 32,
  GW_STATELESS = 64,
  GW_NO_STATE_CHECK = 128,
};

enum Info3 : u8 {
  GW_WITH_CODE_PAGE = 1,
  GW_ASYNC_ZOP = 2,
  GW_CANCEL_HARD = 4,
  GW_CANCEL_SOFT = 8,
  GW_WITH_GUI_TIMEOUT = 16,
  GW_TERMIO_ERROR = 32,
};

// What a combined request holds.
enum Vector : u8 {
  F_V_INITIALIZE_CONVERSATION = 1,
  F_V_ALLOCATE = 2,
  F_V_SEND_DATA = 4,
  F_V_RECEIVE = 8,
  F_V_FLUSH = 16,
};

}  // namespace appc
