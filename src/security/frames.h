// frames.h
// What one session sends to the other. Numbers are big-endian.
//
//    0  "QAPFRAME"           12  u32 length of the token     24  extensions: a u32 mask of the
//    8  u8 type              16  u32 length of the data          fields that are there, then each
//    9  u8 version           20  u16 adapter id                  as a u16 length and its bytes
//   10  u16 length of all    22  u16 flags                   then the token, then the data
//       before the token
#pragma once

#include <algorithm>
#include <array>
#include <span>
#include <string_view>

#include "security/security_records.h"
#include "security/security_trace.h"

enum QAP_FRAME_T : u32 {
  FR_REVERSE_REQ = 0,  // not supported
  FR_INIT_REQ = 1,     // the acceptor asks the initiator to begin
  FR_INIT = 2,         // a token of the initiator
  FR_INIT_ACK = 3,
  FR_ACCEPT = 4,  // a token of the acceptor
  FR_ACCEPT_ACK = 5,
  FR_ACCEPT_FAILED = 6,
  FR_DATA_OPEN = 7,  // data as it is
  FR_DATA_MIC = 8,   // data, and its signature as token
  FR_DATA_WRAP = 9,  // encrypted data as token
  FR_SHUTDOWN = 10,
  FR_SHUTDOWN_MSG = 11,
  FR_REJECTED = 12,  // no to a refresh, or to a frame
  FR_ERROR = 13,
};

constexpr u32 kQapHeaderLength = 24;
constexpr u8 kQapFrameVersion = 5;
constexpr u16 kQapRefreshFlag = 1;  // the frame belongs to the renewal of a context

using QapBytes = std::span<const u8>;

enum QapField : u32 {
  QAP_FIELD_KEY = 0,          // INIT: the ACL key of the target; ERROR: of the sender
  QAP_FIELD_NAME = 2,         // ERROR: the sender's name
  QAP_FIELD_CODE = 3,         // ERROR: u16, the code without its sign
  QAP_FIELD_DESCRIPTION = 4,  // ERROR
};
constexpr u32 kQapFieldCount = 8;
using QapFields = std::array<QapBytes, kQapFieldCount>;  // a field is there when its pointer is set

// The fields as they have come, with their lengths checked. They are picked out on demand, so that
// frames of data, which have none, pay nothing for them.
struct QapReceivedFields {
  const u8* area = nullptr;  // begins with the mask

  QapBytes operator[](u32 field) const;
};

// Its bytes lie in the input.
struct QapParsedFrame {
  u32 type = 0;  // a QAP_FRAME_T, or one that is unknown here
  u8 version = 0;
  u16 adapter_id = 0;
  u16 flags = 0;
  QapQopLimits qop;  // the sender's; zeros when it names none that make sense
  QapBytes whole;
  QapReceivedFields fields;
  QapBytes token;
  QapBytes data;

  bool is_refresh() const { return (flags & kQapRefreshFlag) != 0; }
  bool names_qop() const { return qop.use != QAP_QOP_NONE; }
};

// Replaces the buffer's content with one frame; a failure leaves it. The session adds its own flags
// and, where they belong, its limits of protection. Fields may be null.
i32 MakeFrame(QAP_HDL* session, QapBytes token, QapBytes data, u32 type, u16 flags,
              const QapFields* fields, QapBuf* buffer) REQUIRES(qap_lock);

// Reads the first frame of the input: 0 or QAPERR_INVALID_FRAME.
i32 UnFrame(QAP_HDL* session, QapBytes input, QapParsedFrame* frame);

// Whether the bytes begin as a frame does. Needs no start of the layer.
bool QapDetectFrame(const void* bytes, u32 length);

// How many of the first bytes a trace may show: never what a program has sent.
std::size_t traceable_length(QapBytes frames);
// Those bytes, from trace level 3 on.
inline void dump_frames(const char* title, QapBytes frames) {
  if (trace::is_on(3)) [[unlikely]] {
    const std::size_t limit = trace::is_on(4) ? frames.size() : 256;
    QapPHexDump(title, frames.data(), frames.size(), std::min(limit, traceable_length(frames)));
  }
}

// Whether a frame of the type may have such a token and such data.
bool QapPCheckFrame(u32 type, std::size_t token_length, std::size_t data_length);
const char* QapPFrameTypeName(u32 type);  // "INIT"

// Makes room for so many bytes and what a frame adds to them. Without `keep` the content may go.
i32 QapPBufReserve(QapBuf* buffer, u64 size, bool keep) REQUIRES(qap_lock);
inline QapBytes bytes_of(const QapBuf& buffer) { return {buffer.bytes.get(), buffer.used}; }

// ---- Texts in frames: printable ASCII ----------------------------------------------------------
// Both cut to size - 1 characters, fill up with zeros, and answer the number of characters. What
// has no place in the other set becomes '?', but a control character from the network ends the
// text.
u32 QapPStringToNet(char* out, std::string_view text, u32 size);
u32 QapPNetToString(char* out, std::string_view text, u32 size);
// At most so many characters, in memory of their own; null when there is none.
std::unique_ptr<char[]> QapPStringToNetDup(std::string_view text, u32 count);
std::unique_ptr<char[]> QapPNetToStringDup(std::string_view text, u32 count);

inline std::string_view as_text(QapBytes bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}
inline QapBytes as_bytes(std::string_view text) {
  return {reinterpret_cast<const u8*>(text.data()), text.size()};
}
