// administration_requests.h
// One request to the message server's administration (an MsOpRecord and its fields) and the reply:
// what the operations on logons, clients, counters and the server have in common.
//
// Those operations answer 0, an MsCode, or the server's MsOpCode; a reply that lacks what it should
// hold is MSEMSGDESTROYED. Results that are not wanted may be null. Most have three forms:
//   Name     with a buffer (kMsMostRequest) and buffer_length it only writes the request there
//   NameSnd  sends it. Without wait the reply is left to MsOpReceive; kMsOneWay asks for none
//   NameBuf  writes the request; without a buffer it sends it and does not wait
// Names of clients are strings or, except for MsGetLogon and MsDump, fields of 40 units.
#pragma once

#include <cstdio>

#include "groups/send_and_receive.h"

constexpr i32 kMsMostRequest = 1182;  // bytes
constexpr i32 kMsOneWay = -2;         // as the time-out of a request that does not wait

// Sends a record. With wait it answers the code in the server's reply of the same opcode, which is
// good until the next send, receive or detach; no reply in time is MSENOMSG and ends the
// attachment. opcode is for the trace.
i32 MsOpSendReceive(u8 opcode, const u8* record, u32 length, const u8** reply, i32* reply_length,
                    bool wait, i32 timeout, u8 flag);
// MsReceive, but wake-ups do not end the wait.
i32 MsOpReceive(const u8** reply, i32* reply_length, MsKey* key, u8* flag, VEM_UC* sender,
                i32 timeout);

// A record for people; MSOP_EINVAL when it is too short.
i32 MsOpDumpInfo(std::FILE* stream, const u8* record, i32 length);

namespace message_server {

// Whether a message is the server's reply to a request of that opcode, whole or not.
bool is_reply_to(u8 opcode, const Message& message);

// Where the fields of most requests and replies begin.
constexpr i32 kNameOffset = kMsOpHeadLength;
constexpr i32 kAfterName = kNameOffset + kMsNameLength;
constexpr i32 kCounterRecordLength = kAfterName + 8;  // an id in place of the name, two numbers

// A client's properties: its name, the kind, the value.
enum PropertyKind : u32 { kTextProperty = 1, kVirtualHost = 2, kOtherAddress = 3, kParameter = 4 };
constexpr i32 kPropertyValue = kAfterName + 4;

// What the caller of an operation wants done with the request.
struct Delivery {
  bool wait;
  i32 timeout;
  u8* buffer = nullptr;
  i32* buffer_length = nullptr;
  u8 flag = !wait && timeout == kMsOneWay ? MS_ONE_WAY : MS_REQUEST;

  bool is_to_buffer() const { return buffer != nullptr && buffer_length != nullptr; }
};

// One run of an operation: a record of zeros to fill, then its reply to read.
class Operation : public FieldWriter {
 public:
  Operation(const VEM_UC* operation_name, MsOpRecord head, i32 length);
  // On a property of a client, whose name may be null.
  Operation(const VEM_UC* operation_name, u8 opcode, const VEM_UC* client, PropertyKind kind,
            i32 value_length);
  Operation(const Operation&) = delete;

  void put_client(const VEM_UC* client, i32 offset = kNameOffset);
  const VEM_UC* client() const { return client_; }  // as a string
  u8* at(i32 offset) { return record_ + offset; }
  void set_length(i32 length) { length_ = length; }

  // True when there is a reply to read, of at least that length; else result() is all there is.
  bool is_answered(const Delivery& delivery, i32 least_length = kMsOpHeadLength);
  const FieldReader& reply() const { return reply_; }
  i32 result() const { return result_; }
  bool has_failed() const { return has_waited_ && result_ != 0; }
  i32 fail(i32 code);  // after all; answers the code
  i32 fail_as_destroyed();

  const VEM_UC* const name;
  void (*trace_failure)(const VEM_UC* name, u8 opcode, i32 code);

 private:
  u8 record_[kMsMostRequest] = {};
  i32 length_;
  VEM_UC client_[kMsNameLength + 1] = {};
  FieldReader reply_;
  i32 result_ = 0;
  bool has_waited_ = false;
};

// Stores a result unless it is not wanted.
template <class Value>
void deliver(Value* out, std::type_identity_t<Value> value) {
  if (out != nullptr) *out = value;
}

}  // namespace message_server
