// container_ids.h
// A message is a run of containers that ends with kIdEnd. On the wire, all big-endian:
//
//   u16 id | u16 length                      | data | u16 id
//   u16 id | 0xFFFF | u32 length (from 65535) | data | u16 id
//
// A receiver skips every id that it doesn't know.
#pragma once

#include "platform/types.h"

enum ContainerId : u16 {
  kIdRawData = 0x0001,  // ends the receive loop before its data

  // Who the sender is.
  kIdCallerSystem = 0x0003,
  kIdDestination = 0x0006,
  kIdAddress = 0x0007,
  kIdHost = 0x0008,
  kIdCallingUser = 0x0009,
  kIdCallingClient = 0x000A,
  kIdCallRelease = 0x000B,
  kIdCallerTransaction = 0x000C,
  kIdCallerClient = 0x000E,
  kIdCallerProgram = 0x000F,
  kIdSystemKind = 0x0011,
  kIdRelease = 0x0012,
  kIdKernelRelease = 0x0013,
  kIdRecommendedCodePage = 0x0015,
  kIdFrontEndCodePage = 0x0016,
  kIdWideArea = 0x0017,

  // How it writes its data, and what it calls.
  kIdProtocolHeader = 0x0101,
  kIdFunctionName = 0x0102,
  kIdHandshake = 0x0103,
  kIdUnicodeHeader = 0x0106,

  // Sign-on.
  kIdUser = 0x0111,
  kIdPassword = 0x0112,
  kIdLogonNumber1 = 0x0113,
  kIdClient = 0x0114,
  kIdLanguage = 0x0115,
  kIdLogonNumber2 = 0x0116,
  kIdScrambledPassword = 0x0117,
  kIdLogonKey = 0x0118,
  kIdCallerUser = 0x0119,
  kIdScrambledLogonKey = 0x0120,
  kIdTrustedKind = 0x0121,
  kIdTrustedTime = 0x0122,
  kIdTrustedName = 0x0123,
  kIdEnqueueKey = 0x0125,
  kIdPasswordState = 0x0126,
  kIdClientId = 0x0128,
  kIdAliasUser = 0x0129,
  kIdProgramName = 0x0130,
  kIdExtendedClientId = 0x0131,
  kIdLogonOptions = 0x0132,
  kIdCodePageList = 0x0133,

  // Calls of remote objects.
  kIdMethodName = 0x0190,
  kIdGetPropertyName = 0x0191,
  kIdSetPropertyName = 0x0192,
  kIdMemberId = 0x0193,
  kIdCallFlags = 0x0194,

  // Parameters.
  kIdParameterKind = 0x0200,
  kIdParameterName = 0x0201,
  kIdValue = 0x0203,
  kIdScrambledValue = 0x0204,
  kIdRequestedParameter = 0x0205,
  kIdParameterIndex = 0x020E,
  kIdWideParameterName = 0x020F,
  kIdElementaryType = 0x0210,
  kIdDecimalType = 0x0211,
  kIdComplexType = 0x0212,
  kIdStructureDescription = 0x0213,

  // Tables.
  kIdTableObject = 0x0300,
  kIdTableName = 0x0301,
  kIdTableInfo = 0x0302,
  kIdLine = 0x0303,
  kIdCutLine = 0x0304,
  kIdCompressedPiece = 0x0305,
  kIdCompressedEnd = 0x0306,
  kIdTableIndex = 0x030E,
  kIdWideTableName = 0x030F,
  kIdUsedLength = 0x0310,
  kIdTableReference = 0x0311,

  // Changes of tables of which both sides keep a copy.
  kIdDeltaRequest = 0x0330,
  kIdDeltaConfirm = 0x0331,
  kIdDeltaLog = 0x0332,
  kIdDeltaLogMore = 0x0333,
  kIdDeltaData = 0x0334,
  kIdDeltaFull = 0x0335,
  kIdDeltaWithdraw = 0x0336,
  kIdDeltaOff = 0x0337,

  kIdReleaseObject = 0x0340,
  kIdObject = 0x0341,

  // Exceptions and error messages.
  kIdException = 0x0401,
  kIdMessageText = 0x0402,
  kIdErrorName = 0x0403,
  kIdErrorName2 = 0x0404,
  kIdMessageVariable1 = 0x0411,
  kIdMessageVariable2 = 0x0412,
  kIdMessageVariable3 = 0x0413,
  kIdMessageVariable4 = 0x0414,
  kIdMessageClass = 0x0415,
  kIdMessageType = 0x0416,
  kIdMessageNumber = 0x0417,

  // The course of a conversation.
  kIdReply = 0x0500,
  kIdPartnerFlag = 0x0501,
  kIdCall = 0x0502,
  kIdSignOnMode2 = 0x0504,
  kIdReceiveMark = 0x0505,
  kIdInterrupt = 0x0506,
  kIdQueuedCall = 0x0507,
  kIdObjectList = 0x050E,
  kIdAsynchronous = 0x050F,
  kIdConvertFlag = 0x0510,
  kIdParametersBegin = 0x0512,
  kIdConfirmationMode = 0x0513,
  kIdUuid = 0x0514,
  kIdStatisticsRequest = 0x0515,
  kIdIdleTimeout = 0x0518,
  kIdSignOnMode3 = 0x0519,
  kIdExecutionTimeInteger = 0x0666,
  kIdExecutionTime = 0x0667,

  // Credentials in place of a password.
  kIdLogonTicket = 0x0670,
  kIdIssuedTicket = 0x0671,  // empty: the request for one
  kIdCertificate = 0x0672,
  kIdExternalIdentity = 0x0673,
  kIdExternalIdentityKind = 0x0674,

  kIdXmlMark = 0x3C01,
  kIdXmlDocument = 0x3C02,
  kIdXmlLastPart = 0x3C03,
  kIdXmlPart = 0x3C04,
  kIdXmlBytes = 0x3C05,
  kIdXmlCompressed = 0x3C06,
  kIdXmlOptions = 0x3CFF,

  kIdClose = 0x7777,
  kIdAnswerEmpty = 0x7FF7,  // asks for an empty message
  kIdQueuedEnd = 0x7FFF,
  kIdEnd = 0xFFFF,
};

constexpr u32 kLongLengthMark = 0xFFFF;
constexpr u32 kShortHeadSize = 4;
constexpr u32 kLongHeadSize = 8;
constexpr u32 kTrailerSize = 2;

// Whoever reads the data of these can sign on as somebody else, or reads a hidden value.
constexpr bool is_secret_container(u32 id) {
  switch (id) {
    case kIdPassword:
    case kIdScrambledPassword:
    case kIdLogonKey:
    case kIdScrambledLogonKey:
    case kIdScrambledValue:
    case kIdLogonTicket:
    case kIdIssuedTicket:
    case kIdCertificate:
    case kIdExternalIdentity:
      return true;
    default:
      return false;
  }
}
