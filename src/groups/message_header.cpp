#include "groups/message_header.h"

#include <algorithm>
#include <cstring>

#include "groups/attachment_state.h"
#include "network/network_calls.h"
#include "text/ascii_and_ebcdic.h"

using message_server::FieldReader, message_server::FieldWriter, message_server::speaks_ebcdic;

namespace {

constexpr u8 kEyecatcher[] = "**MESSAGE**";
constexpr u8 kEbcdicEyecatcher[] = "\x5C\x5C\xD4\xC5\xE2\xE2\xC1\xC7\xC5\x5C\x5C";

// The header of version 3. That of version 2 is written like it up to the port, and read like
// version 4; in place of the port it has the name of a service.
struct OldHead {
  u8 eyecatcher[12];
  u8 version;
  i8 mserrno;
  u8 receiver[kMsOldNameLength];
  u8 msgtype;
  u8 reserved[3];
  MsKey mskey;
  u8 msflag;
  u8 msiflag;
  u8 sender[kMsOldNameLength];
  u8 port[2];
};
static_assert(sizeof(OldHead) == 70);
constexpr i32 kServiceOffsetOfVersion2 = 88;

i32 head_length_of(u8 version) {
  return version > 3    ? kMsHeadLength
         : version == 3 ? i32{sizeof(OldHead)}
                        : kMsHeadLengthOfVersion2;
}

template <class Head>
Head head_at(const u8* message) {
  Head head;
  std::memcpy(&head, message, sizeof head);
  return head;
}

// The fields that both forms have. Of the names, 20 bytes.
template <class From, class To>
void copy_fields(const From& from, To& to) {
  std::ranges::copy(from.eyecatcher, to.eyecatcher);
  to.version = from.version;
  to.mserrno = from.mserrno;
  std::copy_n(from.receiver, kMsOldNameLength, to.receiver);
  to.msgtype = from.msgtype;
  to.mskey = from.mskey;
  to.msflag = from.msflag;
  to.msiflag = from.msiflag;
  std::copy_n(from.sender, kMsOldNameLength, to.sender);
  std::ranges::copy(from.port, to.port);
}

MsHead from_version_3(const u8* message) {
  MsHead head = {};
  std::ranges::fill(head.receiver, ' ');
  std::ranges::fill(head.sender, ' ');
  copy_fields(head_at<OldHead>(message), head);
  return head;
}

MsHead from_version_2(const u8* message) {
  VEM_UC service[kMsOldNameLength + 1];
  FieldReader(message, kMsHeadLengthOfVersion2)
      .string_at(kServiceOffsetOfVersion2, kMsOldNameLength, service);
  std::ranges::replace(service, u' ', u'\0');
  u16 port = 0;
  const bool has_service = service[0] != 0 && service[0] != kMsNoName[0];
  if (has_service && NiServToNo(service, &port) != 0) port = 0;
  MsHead head = head_at<MsHead>(message);
  FieldWriter(head.port).put_u16(0, port);
  return head;
}

template <class Head>
void convert_texts(Head& head, void (*convert)(void*, i32)) {
  convert(head.eyecatcher, sizeof head.eyecatcher);
  convert(head.receiver, sizeof head.receiver);
  convert(head.mskey.data(), sizeof head.mskey);
  convert(head.sender, sizeof head.sender);
}

void convert_header(u8* message, void (*convert)(void*, i32)) {
  if (!speaks_ebcdic) return;
  if (message[offsetof(MsHead, version)] >= kMsVersion) {
    convert_texts(*reinterpret_cast<MsHead*>(message), convert);
  } else {
    convert_texts(*reinterpret_cast<OldHead*>(message), convert);
  }
}

bool begins_with(const u8* message, const u8 (&eyecatcher)[12]) {
  return std::memcmp(message, eyecatcher, sizeof eyecatcher) == 0;
}

}  // namespace

void MsIInitHeader(MsHead* header) {
  *header = {.version = kMsVersion, .domain = message_server::attachment.domain};
  std::ranges::copy(speaks_ebcdic ? kEbcdicEyecatcher : kEyecatcher, header->eyecatcher);
  message_server::write_name(header->receiver, kMsNoName);
  message_server::write_name(header->sender, kMsNoName);
}

void MsIConvertHeaderIn(u8* message, i32 length, i32* new_length, u8 own_version,
                        u8 message_version) {
  *new_length = length;
  if (own_version <= message_version || message_version >= kMsVersion) return;
  const i32 body_length = length - head_length_of(message_version);
  if (body_length < 0) {
    *new_length = -1;
    return;
  }
  const MsHead head = message_version == 3 ? from_version_3(message) : from_version_2(message);
  std::memmove(message + kMsHeadLength, message + length - body_length, body_length);
  std::memcpy(message, &head, sizeof head);
  *new_length = kMsHeadLength + body_length;
}

void MsIConvertOldHeader(const u8* message, u8* out, i32 length, i32* new_length, u8,
                         u8 peer_version) {
  OldHead head = {};
  copy_fields(head_at<MsHead>(message), head);
  head.version = std::min<u8>(peer_version, 3);
  const i32 head_length = head_length_of(head.version);
  const i32 body_length = length - kMsHeadLength;
  std::memset(out, 0, head_length);
  std::memcpy(out, &head, head.version == 3 ? sizeof head : offsetof(OldHead, port));
  std::memcpy(out + head_length, message + kMsHeadLength, body_length);
  *new_length = head_length + body_length;
}

const u8* MsIConvertHeaderOut(const u8* message, i32 length, i32* new_length, u8 own_version,
                              u8 peer_version) {
  static u8 converted[kMsPacketBytes];
  return MsIConvertHeaderOut2(message, converted, length, new_length, own_version, peer_version);
}

const u8* MsIConvertHeaderOut2(const u8* message, u8* out, i32 length, i32* new_length,
                               u8 own_version, u8 peer_version) {
  *new_length = length;
  if (peer_version >= own_version) return message;
  MsIConvertOldHeader(message, out, length, new_length, own_version, peer_version);
  return out;
}

bool MsBufConvertFromNet(u8* message) {
  const bool is_ebcdic = begins_with(message, kEbcdicEyecatcher);
  convert_header(message, rscpc4_ebcdic_to_ascii);
  return is_ebcdic;
}

void MsBufConvertToNet(u8* message) { convert_header(message, rscpc4_ascii_to_ebcdic); }

namespace message_server {

bool has_eyecatcher(const u8* message) {
  return begins_with(message, kEyecatcher) || begins_with(message, kEbcdicEyecatcher);
}

void write_name(u8 (&field)[kMsNameLength], const VEM_UC* name) {
  FieldWriter(field).put_text(0, kMsNameLength, name);
}

void read_name(const u8 (&field)[kMsNameLength], VEM_UC* name) {
  FieldReader(field, kMsNameLength).padded_at(0, kMsNameLength, name, kMsNameLength);
}

bool is_server_name(const VEM_UC* name) {
  constexpr i32 kLength = std::size(kMsServerName) - 1;
  return length_within(name, kLength) == kLength && std::equal(name, name + kLength, kMsServerName);
}

}  // namespace message_server
