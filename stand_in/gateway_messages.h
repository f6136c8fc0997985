// gateway_messages.h
// What programs and the gateway say to each other.
#pragma once

#include "stand_in/wire.h"

namespace stand_in {

// A connection begins with 64 bytes, whose second says what it is for.
constexpr std::size_t kConnectLength = 64;
enum Purpose : std::uint8_t {
  kProbe = 0x01,
  kConversation = 0x03,
  kInformation = 0x08,
  kRegistration = 0x0B,
  kNotice = 0x0D,
  kCountRegistrations = 0x0E,
  kProcessQuery = 0x0F,
  kCancelRegistrations = 0x10,
};

// The requests that follow, each with a header.
enum Code : std::uint8_t {
  kInitialize = 0x01,
  kAllocate = 0x05,
  kSend = 0x07,
  kSendUnanswered = 0x08,
  kReceive = 0x09,
  kDeallocate = 0x0B,
  kExtractProgram = 0x19,
  kOpenAndSend = 0xCA,
  kSendAndReceive = 0xCB,
  kSendAndNoteRoom = 0xCC,
  kSynchronise = 0xCD,
  kPing = 0xCE,
  kPassConversation = 0xCF,
  kUnregister = 0xD0,
  kWait = 0xD1,
  kStopWaiting = 0xD2,
  kEndRegistration = 0xD3,
  kCancel = 0xD5,
  kCancelled = 0xD6,
};

enum ReturnCode : std::uint32_t {
  kOk = 0,
  kAbended = 17,
  kDeallocated = 18,
  kRefused = 20,
  kCancelRequest = 10002,
};

// The gateway's own codes.
constexpr std::uint32_t kNotRegistered = 679;
constexpr std::uint32_t kDuplicateId = 736;

// Places in a header.
constexpr std::size_t kAtCode = 1, kAtErrorLength = 8, kAtProtection = 10, kAtFlags = 30,
                      kAtFunctions = 31;
constexpr std::size_t kAtReturnCode = 32, kAtGatewayCode = 36, kAtId = 40, kAtLength = 48;
constexpr std::size_t kAtDataReceived = 52, kAtReceivedLength = 56, kAtStatus = 60;
constexpr std::size_t kAtPartnerLetter = 72, kAtIndexes = 76;
constexpr std::size_t kIdLength = 8;
constexpr std::uint8_t kWithErrorInformation = 0x10;  // of the flags
constexpr std::uint8_t kHandshake = 0x20;             // of the protection: the conversation has it
constexpr std::uint8_t kWithReceive = 0x08;           // of the functions

// Behind the data of kSendAndReceive, and of kInitialize and kOpenAndSend.
constexpr std::size_t kTrailerLength = 8, kTrailerRoom = 4;
constexpr std::size_t kRecordLength = 268, kRecordRoom = 192, kRecordProgram = 204;

inline std::size_t header_length(std::uint8_t version) {
  return version == 1 ? 76 : version <= 3 ? 100 : version == 4 ? 140 : 80;
}

inline Bytes make_header(std::uint8_t version, Code code, std::uint32_t return_code,
                         std::string_view id) {
  Bytes header(std::max<std::size_t>(header_length(version), 80));
  header[0] = version;
  header[kAtCode] = code;
  set_number(header, kAtReturnCode, 4, return_code);
  std::fill_n(&header[kAtId], kIdLength, ' ');
  std::ranges::copy(id.substr(0, kIdLength), &header[kAtId]);
  set_number(header, kAtIndexes, 4, 0xFFFF0005);
  header.resize(header_length(version));
  return header;
}

inline Bytes error_information(const std::string& text, std::uint32_t code) {
  const std::string fields[21] = {"*ERR*",
                                  "1",
                                  text,
                                  std::to_string(code),
                                  "VEM-Gateway",
                                  "640",
                                  "2",
                                  "testgw",
                                  "1",
                                  "",
                                  "Thu Jan  1 00:00:00 1970",
                                  "",
                                  "",
                                  "",
                                  "1",
                                  "VEM-Gateway on host testgw / 3300",
                                  "",
                                  "",
                                  "",
                                  "",
                                  "*ERR*"};
  Bytes bytes;
  for (const std::string& field : fields)
    append(bytes, bytes_of({field.c_str(), field.size() + 1}));
  return bytes;
}

}  // namespace stand_in
