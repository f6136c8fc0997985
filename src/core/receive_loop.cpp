#include "core/receive_loop.h"

#include <algorithm>
#include <array>

#include "base/big_endian.h"
#include "core/connection_errors.h"
#include "core/connection_lifecycle.h"
#include "core/connection_options.h"
#include "core/container_reader.h"
#include "core/container_writer.h"
#include "core/thread_block.h"
#include "core/trace_files.h"

namespace {

// Where a receive failed, as the last error tells it; more steps stand in the rules.
enum Step : u32 {
  kStepNoContainers = 266,
  kStepRawLength = 293,
  kStepLeavesCallHead = 310,
  kStepXmlRejected = 454,
  kStepEmptyAnswer = 870,
  kStepConnectionLost = 971,
  kStepHandlerLength = 982,
};

// ---- The containers that the core understands itself --------------------------------------------

GetCode no_containers(ReceivedContainer&) {
  return zopget_set_error(ZOPGET_INVALID, kStepNoContainers);
}

GetCode no_data(ReceivedContainer&) { return ZOPGET_OK; }

GetCode skipped(ReceivedContainer& container) {
  container.skip = true;
  return ZOPGET_OK;
}

GetCode wide_area(ReceivedContainer& container) {
  container.connection->wide_area = true;
  return skipped(container);
}

GetCode statistics_request(ReceivedContainer& container) {
  ZopCntl& connection = *container.connection;
  const u32 level = connection.statistics.stat_level;
  if (level == 0 && !connection.traced) connection.follows_wish = true;
  if (level < kStatisticsInTrace) zop_request_statistics(connection);
  return skipped(container);
}

GetCode handshake(ReceivedContainer& container) { return zopget_protocol(container.handle); }

GetCode released_object(ReceivedContainer& container) {
  return zopget_rot_unregister(container.handle, container.length);
}

GetCode ticket_or_request(ReceivedContainer& container) {
  if (container.length == 0) return zopget_Sso2(container.handle, 0);
  const ContainerHandler handler = zop_receive_handlers.issued_ticket;
  return handler != nullptr ? handler(container) : skipped(container);
}

GetCode xml(ReceivedContainer& container) {
  if (zop_receive_handlers.xml == nullptr) return skipped(container);
  const GetCode result = zop_receive_handlers.xml(container);
  switch (container.id) {
    case kIdXmlDocument:
      return result;
    case kIdXmlLastPart:
      return result == ZOPGET_OK ? ZOPGET_OK : zopget_set_error(ZOPGET_INVALID, kStepXmlRejected);
    default:
      container.id = kIdXmlLastPart;  // whose trailer ends the run of parts
      return ZOPGET_OK;
  }
}

GetCode partner_closes(ReceivedContainer& container) {
  ox_zopclose(container.handle, u"oxzopget", __LINE__);
  return ZOPGET_CLOSED;
}

// The answer leaves before the next container is read, so a partner that asks without reading only
// makes this side wait.
GetCode answer_empty(ReceivedContainer& container) {
  if (const GetCode failure = Skip(*container.connection, container.id, container.length)) {
    return failure;
  }
  if (ox_zopput_end(container.handle) == ZOPIO_OK) return ZOPGET_OK;
  return zopget_set_error(ZOPGET_READ_ERROR, kStepEmptyAnswer);
}

GetCode end_marker(ReceivedContainer& container) {
  const GetCode result = Skip(*container.connection, container.id, container.length);
  if (result == ZOPGET_OK) zop_note_end_marker(*container.connection);
  return result;
}

// ---- The rules ----------------------------------------------------------------------------------

using PhaseSet = u16;
constexpr PhaseSet set_of(ReceivePhase phase) { return static_cast<PhaseSet>(1u << (phase & 15)); }
constexpr PhaseSet kEveryPhase = 0xFFFF;

struct Allowed {
  PhaseSet phases;
  u16 step;  // of the refusal
};
constexpr Allowed only(ReceivePhase phase, u16 step) { return {set_of(phase), step}; }
constexpr Allowed kAnyTime = {kEveryPhase, 0};
// Before the function's name nobody has signed on, and the descriptor knows no parameters.
constexpr Allowed kBehindHead = {kEveryPhase & ~set_of(kPhaseCallHead), kStepLeavesCallHead};

// What is left to do behind the handler, unless it asks for a skip.
enum class Rest : u8 {
  kLengthAndTrailer,
  kTrailer,  // it has read further containers
  kNothing,
};

constexpr auto kSamePhase = static_cast<ReceivePhase>(-1);
constexpr auto kHandlersPhase = static_cast<ReceivePhase>(-2);

struct Ending {
  PhaseSet phases;  // in which the container ends the receive
  GetCode result;
};
constexpr Ending ends(GetCode result) { return {kEveryPhase, result}; }

struct IdRange {
  constexpr IdRange(u16 id) : first(id), last(id) {}
  constexpr IdRange(u16 from, u16 to) : first(from), last(to) {}
  u16 first;
  u16 last;
};

struct Rule {
  IdRange ids;
  Allowed allowed;
  const ContainerHandler* handler;
  ReceivePhase next = kSamePhase;
  Ending ending = {};
  Rest rest = Rest::kLengthAndTrailer;
};

template <ContainerHandler handler>
constexpr ContainerHandler own = handler;
constexpr const ReceiveHandlers& calls = zop_receive_handlers;

constexpr Allowed kSignOn = only(kPhaseCallHead, 727);
// It stands in front of a call, which may come in place of a reply.
constexpr Allowed kSignOnMode = {set_of(kPhaseCallHead) | set_of(kPhaseParameters), 802};
constexpr Allowed kParameterName = only(kPhaseParameters, 385);
constexpr Allowed kTableName = only(kPhaseParameters, 527);
constexpr Allowed kMark = only(kPhaseParameters, 792);

// The first rule is for all ids that no other names. Numbers stand for ids that only other systems
// send.
constexpr Rule kRules[] = {
    {{0, 0xFFFF}, kAnyTime, &own<skipped>},

    // Zeros, blanks in ASCII and EBCDIC, and the start of an EBCDIC text.
    {0x0000, kAnyTime, &own<no_containers>},
    {0x2020, kAnyTime, &own<no_containers>},
    {0x4040, kAnyTime, &own<no_containers>},
    {0xC6D9, kAnyTime, &own<no_containers>},

    // Who the partner is, and how it writes.
    {0x0002, kAnyTime, &calls.connect_data},
    {{kIdDestination, kIdCallingClient}, kAnyTime, &calls.connect_data},
    {{kIdSystemKind, kIdKernelRelease}, kAnyTime, &calls.connect_data},
    {kIdRecommendedCodePage, kAnyTime, &calls.connect_data},
    {{kIdEnqueueKey, kIdPasswordState}, kAnyTime, &calls.connect_data},
    {kIdClientId, kAnyTime, &calls.connect_data},
    {{kIdProgramName, kIdLogonOptions}, kAnyTime, &calls.connect_data},
    {kIdDeltaOff, kAnyTime, &calls.connect_data},
    {kIdObjectList, kAnyTime, &calls.connect_data},
    {{kIdExecutionTimeInteger, kIdExecutionTime}, kAnyTime, &calls.connect_data},
    {kIdXmlOptions, kAnyTime, &calls.connect_data},
    {kIdFrontEndCodePage, kAnyTime, &calls.front_end_code_page},
    {kIdWideArea, kAnyTime, &own<wide_area>},
    {kIdProtocolHeader, kAnyTime, &calls.protocol_header},
    {kIdHandshake, kAnyTime, &own<handshake>},
    {kIdUnicodeHeader, kAnyTime, &calls.unicode_header},
    {kIdCodePageList, kAnyTime, &calls.code_page_list},
    {kIdPartnerFlag, kAnyTime, &calls.partner_flag},
    {kIdConvertFlag, kAnyTime, &calls.convert_flag},
    {kIdUuid, kAnyTime, &calls.uuid},
    {kIdStatisticsRequest, kAnyTime, &own<statistics_request>},
    {{0x0516, 0x0517}, kAnyTime, &own<no_data>},
    {kIdIdleTimeout, kAnyTime, &calls.idle_timeout},
    {kIdIssuedTicket, kAnyTime, &own<ticket_or_request>},

    // The head of a call.
    {kIdCallerSystem, kSignOn, &calls.sign_on},
    {kIdCallerTransaction, kSignOn, &calls.sign_on},
    {{kIdCallerClient, kIdCallerProgram}, kSignOn, &calls.sign_on},
    {{kIdUser, kIdCallerUser}, kSignOn, &calls.sign_on},
    {{kIdScrambledLogonKey, kIdTrustedName}, kSignOn, &calls.sign_on},
    {kIdAliasUser, kSignOn, &calls.sign_on},
    {kIdLogonTicket, kSignOn, &calls.sign_on},
    {{kIdCertificate, kIdExternalIdentityKind}, kSignOn, &calls.sign_on},
    {kIdSignOnMode2, kSignOnMode, &calls.sign_on_mode},
    {0x0513, kSignOnMode, &calls.sign_on_mode},
    {kIdSignOnMode3, kSignOnMode, &calls.sign_on_mode},
    {kIdFunctionName, only(kPhaseCallHead, 321), &calls.function_name, kSamePhase, ends(ZOPGET_OK)},

    // Remote objects.
    {{kIdMethodName, kIdSetPropertyName},
     kBehindHead,
     &calls.name,
     kSamePhase,
     {set_of(kPhaseObjectMember), ZOPGET_OK}},
    {{kIdMemberId, kIdCallFlags}, kBehindHead, &calls.name},
    {kIdObject, kBehindHead, &calls.name},
    {kIdReleaseObject, kAnyTime, &own<released_object>},

    // Parameters.
    {kIdParametersBegin, kBehindHead, &calls.mark, kPhaseParameters},
    {kIdParameterKind, only(kPhaseParameters, 503), &calls.parameter_type},
    {{kIdElementaryType, kIdStructureDescription},
     only(kPhaseParameters, 513),
     &calls.parameter_type},
    {kIdParameterName, kParameterName, &calls.name, kPhaseValue},
    {{kIdParameterIndex, kIdWideParameterName}, kParameterName, &calls.name, kPhaseValue},
    {{kIdValue, kIdScrambledValue}, only(kPhaseValue, 481), &calls.value, kPhaseParameters},
    {kIdRequestedParameter, kBehindHead, &calls.requested_parameter},
    {kIdXmlDocument, kBehindHead, &own<xml>, kPhaseParameters, {}, Rest::kTrailer},
    {kIdXmlPart, kBehindHead, &own<xml>, kPhaseParameters, {}, Rest::kTrailer},
    {kIdXmlLastPart, only(kPhaseCallHead, 441), &own<xml>, kSamePhase, ends(ZOPGET_OK),
     Rest::kNothing},

    // Tables.
    {kIdTableName, kTableName, &calls.name, kPhaseTableInfo},
    {{kIdTableIndex, kIdWideTableName}, kTableName, &calls.name, kPhaseTableInfo},
    {kIdTableInfo, only(kPhaseTableInfo, 535), &calls.table_info, kHandlersPhase},
    {kIdLine, only(kPhaseTableLines, 556), &calls.line, kHandlersPhase, {}, Rest::kTrailer},
    {kIdCutLine, only(kPhaseTableLines, 563), &calls.cut_line, kHandlersPhase, {}, Rest::kTrailer},
    {kIdUsedLength, only(kPhaseTableLines, 548), &calls.used_length},
    {kIdCompressedPiece, only(kPhaseTableLines, 570), &calls.compressed_piece},
    {kIdCompressedEnd, only(kPhaseTableLines, 578), &calls.compressed_piece, kPhaseParameters},
    {kIdTableReference, kBehindHead, &calls.table_reference, kPhaseParameters},

    // Changes of tables.
    {kIdTableObject, only(kPhaseTableInfo, 519), &calls.delta, kPhaseParameters},
    {kIdDeltaRequest, only(kPhaseTableInfo, 586), &calls.delta},
    {kIdDeltaConfirm, kBehindHead, &calls.delta},
    {kIdDeltaLog, only(kPhaseParameters, 596), &calls.delta},
    {kIdDeltaWithdraw, only(kPhaseParameters, 602), &calls.delta},
    {kIdDeltaFull, only(kPhaseParameters, 608), &calls.delta, kPhaseTableInfo},
    {kIdDeltaLogMore, only(kPhaseParameters, 615), &calls.delta, kPhaseDeltaData},
    {kIdDeltaData, only(kPhaseDeltaData, 622), &calls.delta, kPhaseParameters},

    // Exceptions and error messages.
    {kIdException, only(kPhaseParameters, 635), &calls.error_info, kSamePhase,
     ends(ZOPGET_EXCEPTION)},
    {kIdMessageText, only(kPhaseParameters, 659), &calls.error_info, kSamePhase,
     ends(ZOPGET_MESSAGE)},
    {{kIdErrorName, kIdErrorName2}, only(kPhaseParameters, 670), &calls.error_info},
    {{kIdMessageVariable1, kIdMessageNumber}, only(kPhaseParameters, 651), &calls.error_info},

    // The course of a conversation.
    {kIdReply,
     kAnyTime,
     &calls.reply,
     kSamePhase,
     {set_of(kPhaseReplyOrCall), ZOPGET_OK},
     Rest::kNothing},
    {kIdCall,
     kAnyTime,
     &own<skipped>,
     kSamePhase,
     {set_of(kPhaseParameters) | set_of(kPhaseReplyOrCall), ZOPGET_CALL}},
    {kIdReceiveMark, kMark, &calls.mark},
    {kIdAsynchronous, kMark, &calls.mark},
    {kIdInterrupt, kAnyTime, &own<skipped>, kSamePhase, ends(ZOPGET_INTERRUPTED)},
    {kIdClose, kAnyTime, &own<partner_closes>},
    {kIdAnswerEmpty, kAnyTime, &own<answer_empty>, kSamePhase, {}, Rest::kNothing},
    {kIdEnd, kAnyTime, &own<end_marker>, kSamePhase, ends(ZOPGET_OK), Rest::kNothing},
};

static_assert(std::ranges::none_of(kRules,
                                   [](const Rule& rule) {
                                     return (rule.allowed.phases & set_of(kPhaseCallHead)) != 0 &&
                                            rule.next != kSamePhase;
                                   }),
              "no container may lead out of a call's head");

constexpr u8 search_rule(u16 id) {
  u8 index = std::size(kRules) - 1;
  while (id < kRules[index].ids.first || id > kRules[index].ids.last) --index;
  return index;
}

// Nearly all ids are small, and found at once.
constexpr auto kRuleOfSmallId = [] {
  std::array<u8, 0x0700> indexes;
  for (u16 id = 0; id < indexes.size(); ++id) indexes[id] = search_rule(id);
  return indexes;
}();

const Rule& rule_of(u16 id) {
  return kRules[id < kRuleOfSmallId.size() ? kRuleOfSmallId[id] : search_rule(id)];
}

// ---- One container ------------------------------------------------------------------------------

[[gnu::cold]] GetCode wrong_length(ZOP_HANDLE handle, u16 id, u32 length, u64 bytes_read) {
  zop_error_printf(handle, u"Container 0x%04x has %u bytes, but %I64u belong in it\n", id, length,
                   bytes_read);
  return zopget_set_error(ZOPGET_CHAIN_BROKEN, kStepHandlerLength);
}

[[gnu::cold]] GetCode refuse(const Rule& rule, ReceivePhase phase) {
  zopget_set_error(ZOPGET_WRONG_PHASE, rule.allowed.step);
  // In place of a call, only a caller that gives up tells of an error.
  if (phase == kPhaseCallHead && rule.handler == &calls.error_info) {
    zop_set_message_quiet(u"connection closed without message");
  }
  return ZOPGET_WRONG_PHASE;
}

// All behind the head: the handler, then what it has left.
GetCode serve(const Rule& rule, ReceivedContainer& container, ZopCntl& connection, u32 serial) {
  const u16 id = container.id;
  const u32 length = container.length;
  const ContainerHandler handler = *rule.handler;
  if (handler == nullptr) [[unlikely]]
    return Skip(connection, id, length);

  const u64 start = connection.statistics.read_bytes;
  if (const GetCode result = handler(container)) return result;
  // A handler has hidden a failed read, or run code of the program meanwhile. The block may be
  // another connection's by now.
  if (!connection.in_use || connection.serial != serial) [[unlikely]] {
    zop_check_still_open({container.handle, serial});
    return zopget_set_error(ZOPGET_READ_ERROR, kStepConnectionLost);
  }

  const u64 bytes_read = connection.statistics.read_bytes - start;
  if (container.skip && bytes_read == 0) return Skip(connection, id, length);
  if (rule.rest != Rest::kLengthAndTrailer) [[unlikely]] {
    return rule.rest == Rest::kTrailer ? EndCheck(connection, container.id) : ZOPGET_OK;
  }
  // Else data could pass for a trailer, and what follows them for containers.
  if (bytes_read != length) [[unlikely]]
    return wrong_length(container.handle, id, length, bytes_read);
  return EndCheck(connection, id);
}

}  // namespace

GetCode get_run(ZOP_HANDLE handle, ReceivePhase phase, u32 raw_length, ZopRecvDesc* descriptor) {
  ZopThreadGlobals* const thread = zop_get_globals();
  const auto [connection, refusal] = zop_admit(thread, handle);
  if (connection == nullptr) return container_reader::refusal_of_head(handle, refusal);
  const u32 serial = connection->serial;
  ReceivedContainer container = {handle, connection, descriptor};
  for (;;) {
    if (phase == kPhaseParameters && calls.plain_parameters != nullptr) {
      calls.plain_parameters(*connection, descriptor);
    }
    ContainerHead head;
    if (const GetCode failure = GetHead(*thread, *connection, &head)) return failure;
    const u16 id = head.id();
    const u32 length = head.length();
    TRACE(3, u"get_run ID x%04x, len %d\n", id, length);
    if (id == kIdRawData) [[unlikely]] {
      if (length == raw_length) return ZOPGET_OK;
      return zopget_set_error(ZOPGET_UNEXPECTED_LENGTH, kStepRawLength);
    }

    const Rule& rule = rule_of(id);
    const PhaseSet now = set_of(phase);
    if ((rule.allowed.phases & now) == 0) [[unlikely]]
      return refuse(rule, phase);
    container.id = id;
    container.length = length;
    container.phase = phase;
    container.skip = false;
    if (const GetCode failure = serve(rule, container, *connection, serial)) return failure;

    if ((rule.ending.phases & now) != 0) return rule.ending.result;
    if (rule.next != kSamePhase) phase = rule.next == kHandlersPhase ? container.phase : rule.next;
  }
}

GetCode ox_zopget(ZOP_HANDLE handle, ReceivePhase phase, ZopRecvDesc* descriptor) {
  ZopThreadGlobals* const thread = zop_get_globals();
  if (thread == nullptr) return ZOPGET_NO_MEMORY;
  zop_set_current(*thread, handle);
  return get_run(handle, phase, 0, descriptor);
}

GetCode zopget_protocol(ZOP_HANDLE handle) {
  u8 bytes[4];
  if (const GetCode failure = zopget_read(handle, bytes, sizeof bytes)) return failure;
  const u32 offered = get32(bytes);
  const u32 level = zop_drv_option(handle, kOptionHandshakeReceived, offered);
  if (ZopCntl* connection = zop_get_cntl(handle)) {
    connection->compression_level = level;
    connection->format.packing_agreed = true;
  }
  return ZOPGET_OK;
}

GetCode zopget_Sso2(ZOP_HANDLE handle, u32 length) {
  if (const IoCode code = ox_zopread(handle, nullptr, length)) {
    ZOP_TRACE(handle, u"ZOP: Error %s > ox_zopread failed with rc %u\n", u"zopget_Sso2", code);
    return ZOPGET_READ_ERROR;
  }
  ZopCntl* const connection = zop_get_cntl(handle);
  if (connection == nullptr) {
    ZOP_TRACE(handle, u"ZOP: Error %s > Handle not referenced\n", u"zopget_Sso2");
    return ZOPGET_FAILED;
  }
  connection->logon.wants_ticket = true;
  return ZOPGET_OK;
}

GetCode zopget_rot_unregister(ZOP_HANDLE handle, u32 length) {
  Uuid object;
  if (length != object.size()) return zopget_read(handle, nullptr, length);
  if (const GetCode failure = zopget_read(handle, object.data(), length)) return failure;
  if (zop_receive_handlers.release_object != nullptr)
    zop_receive_handlers.release_object(handle, object);
  return ZOPGET_OK;
}
