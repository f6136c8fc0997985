#include "core/dialogue.h"

#include "base/big_endian.h"
#include "core/connection_table.h"
#include "core/container_ids.h"
#include "core/last_error.h"
#include "core/thread_block.h"

namespace {

constexpr const VEM_UC* kAllowed = nullptr;
constexpr VEM_UC kOutstanding[] = u"The reply to an earlier call must be received first";
constexpr VEM_UC kNoReply[] = u"No call awaits a reply";
constexpr VEM_UC kNoCaller[] = u"No call is being served";
constexpr VEM_UC kUnread[] = u"The values of the call that is being served must be received first";
constexpr VEM_UC kUnanswered[] = u"The call that is being served must be answered first";
constexpr VEM_UC kSilent[] = u"The caller awaits no answer, and would not hear a call";
constexpr VEM_UC kReading[] = u"A message is being received, and must end first";
constexpr VEM_UC kWriting[] = u"A message is half written: send it, or close the connection";

// clang-format off
constexpr const VEM_UC* kReasons[][kUses] = {
    //                 kAny      kCall         kReceiveReply  kTakeCall    kAnswer
    /* kIdle */         {kAllowed, kAllowed,     kNoReply,      kNoReply,    kNoCaller},
    /* kAwaitsReply */  {kAllowed, kOutstanding, kAllowed,      kAllowed,    kNoCaller},
    /* kAwaitsCall */   {kAllowed, kNoCaller,    kNoReply,      kAllowed,    kNoCaller},
    /* kHasNewCall */   {kAllowed, kUnread,      kUnanswered,   kUnanswered, kAllowed},
    /* kServes */       {kAllowed, kAllowed,     kUnanswered,   kUnanswered, kAllowed},
    /* kServesSilent */ {kAllowed, kSilent,      kUnanswered,   kUnanswered, kAllowed},
    /* kReceives */     {kAllowed, kReading,     kReading,      kReading,    kReading},
    /* kComposes */     {kAllowed, kWriting,     kWriting,      kWriting,    kWriting},
    /* kEnded */        {},
};
// clang-format on

bool is_partners_innermost(const ZopCntl& connection) {
  const OpenCalls& calls = connection.calls;
  return connection.role == kRoleServer ? calls.owed > calls.awaited
                                        : calls.owed != 0 && calls.owed == calls.awaited;
}

// Whether values or tables are left of a call whose name has been read. They are, as far as can be
// told, when the message goes on behind the piece that has arrived.
bool brings_values(const IoBuffer& io) {
  for (std::span<const u8> rest(io.cursor, io.unread); rest.size() >= kShortHeadSize;) {
    const u16 id = get16(rest.data());
    if (id == kIdEnd) return false;
    const bool is_value = (id >= kIdParameterKind && id <= kIdTableReference) ||
                          (id >= kIdXmlMark && id <= kIdXmlCompressed);
    const u32 length = get16(&rest[2]);
    const std::size_t size = kShortHeadSize + length + kTrailerSize;
    if (is_value || length == kLongLengthMark || size > rest.size()) return true;
    rest = rest.subspan(size);
  }
  return true;
}

}  // namespace

Dialogue zop_dialogue(const ZopCntl& connection) {
  const OpenCalls& calls = connection.calls;
  if (zop_has_ended(connection)) return Dialogue::kEnded;
  if (calls.receiving) return Dialogue::kReceives;
  if (calls.composing) return Dialogue::kComposes;
  if (is_partners_innermost(connection)) {
    if (connection.incoming.unread) return Dialogue::kHasNewCall;
    return connection.incoming.silent ? Dialogue::kServesSilent : Dialogue::kServes;
  }
  if (calls.awaited != 0) return Dialogue::kAwaitsReply;
  return connection.role == kRoleServer ? Dialogue::kAwaitsCall : Dialogue::kIdle;
}

const VEM_UC* zop_why_not(const ZopCntl& connection, Use use) {
  Dialogue now = zop_dialogue(connection);
  if (now == Dialogue::kHasNewCall) {
    if (use == Use::kTakeCall && connection.incoming.put_back) return nullptr;
    if (use == Use::kCall && !brings_values(connection.io)) now = Dialogue::kServes;
  }
  const VEM_UC* const reason = kReasons[static_cast<u8>(now)][static_cast<u8>(use)];
  return reason == kUnanswered && use == Use::kTakeCall && zop_owes_answer(connection) ? nullptr
                                                                                       : reason;
}

ZOP_RC zop_allow(const ZopCntl& connection, Use use) {
  const VEM_UC* const reason = zop_why_not(connection, use);
  if (reason == nullptr) [[likely]]
    return ZOP_OK;
  zop_clear_last_failure();
  zop_set_message_quiet(u"%s", reason);
  return ZOP_FAILURE;
}

bool zop_awaits_input(const ZopCntl& connection) {
  switch (zop_dialogue(connection)) {
    case Dialogue::kAwaitsReply:
    case Dialogue::kAwaitsCall:
      return true;
    case Dialogue::kEnded:  // which a server hears, and a client in a call
      return connection.role == kRoleServer || connection.calls.awaited != 0;
    default:
      return false;
  }
}

bool zop_owes_answer(const ZopCntl& connection) {
  return connection.role == kRoleServer && connection.calls.functions == 0 &&
         !connection.incoming.put_back && is_partners_innermost(connection);
}

void zop_note_reply(ZOP_HANDLE handle) {
  ZopCntl* const connection = zop_get_cntl(handle);
  if (connection != nullptr && connection->calls.awaited != 0) --connection->calls.awaited;
}

void zop_note_answer(ZOP_HANDLE handle) {
  ZopCntl* const connection = zop_get_cntl(handle);
  if (connection != nullptr && connection->calls.owed != 0) --connection->calls.owed;
}

void zop_await_confirmation(ZOP_HANDLE handle, bool awaited) {
  ZopCntl* const connection = zop_get_cntl(handle);
  if (connection != nullptr && connection->role != kRoleClient) {
    connection->calls.awaits_confirmation = awaited;
  }
}
