#include "call/table_delta_trace.h"

#include "call/delta_registry.h"
#include "call/table_deltas.h"
#include "core/trace_files.h"
#include "tables/runtime_data_ids.h"
#include "text/formatted_text.h"

namespace {

enum class Shows { kNothing, kHead, kAddress, kChange, kOperation, kName, kNumber };

struct EventText {
  Shows shows;
  const VEM_UC* without_record;
  const VEM_UC* with_record = nullptr;  // a format, or what stands before the line of a head
};

using enum Shows;
constexpr EventText kEvents[] = {
    {kHead, u"REG.  (dummy entry)\n", u"REG.             "},
    {kChange, u"LOG\n", u"LOG  %s LINE %ld INFO %ld\n"},
    {kChange, u"SEND\n", u"SEND %s LINE %ld INFO %ld\n"},
    {kOperation, u"SEND (URGENT MESSAGE)\n", u"SEND %s (URGENT MESSAGE)\n"},
    {kChange, u"PLAYBACK\n", u"PLAYBACK  %s LINE %ld INFO %ld\n"},
    {kNothing, u"CONFIRMATION REQUESTED\n"},
    {kNothing, u"CONFIRMED\n"},
    {kNothing, u"LOG DROPPED\n"},
    {kNothing, u"WITHDRAWN\n"},
    {kAddress, u"RELOCATED\n", u"RELOCATED TO %p\n"},
    {kChange, u"IGNORE\n", u"IGNORE %s LINE %ld INFO %ld\n"},
    {kHead, u"REG. head.  (dummy entry)\n", u"REGH             "},
    {kNothing, u"SEND TABLE-OBJECT\n"},
    {kHead, u"SEND DELTA-REQUEST\n", u"SEND DELTA-REQUE "},
    {kNothing, u"SEND DELTA-CONFIRM\n"},
    {kNothing, u"SEND DELTA-WITHDRAW\n"},
    {kHead, u"SEND DELTA-LOG\n", u"SEND DELTA-LOG   "},
    {kHead, u"SEND DELTA-LOGMORE\n", u"SEND DELT-LOGMOR "},
    {kHead, u"SEND DELTA-FULL\n", u"SEND DELTA-FULL  "},
    {kHead, u"SEND DELTA-DATA\n", u"SEND DELTA-DATA  "},
    {kName, u"SEND TAB_NAME    name = NULL\n", u"SEND TAB_NAME    %.*s \n"},
    {kNothing, u"SEND TAB_NAMEW \n"},
    {kNumber, u"SEND TAB_POS pos = NULL\n", u"SEND TAB_POS    %d \n"},
    {kHead, u"SEND TAB-INFO\n", u"SEND TAB-INFO    "},
    {kHead, u"SEND TAB-USED_LE\n", u"SEND TAB-USED_LE "},
    {kHead, u"SEND TAB-CONT\n", u"SEND TAB-CONT    "},
    {kHead, u"SEND TAB-COMPR\n", u"SEND TAB-COMPR   "},
    {kHead, u"SEND TAB-CONTLZ\n", u"SEND TAB-CONTLZ  "},
    {kHead, u"SEND TAB-ENDLZ\n", u"SEND TAB-ENDLZ   "},
    {kNumber, u"TAB_SEARCH_INIT  no mode\n", u"TAB_S_INIT       mode = %d\n"},
    {kHead, u"TAB_S_INIT CREATE TAB \n", u"TAB_S_INIT C TAB "},
    {kNothing, u"GET DELTA-REQ\n"},
    {kNothing, u"GET DELTA-CONF\n"},
    {kNothing, u"GET DELTA-WITHDRAW\n"},
    {kChange, u"GET DELTA_LOG\n", u"GET DELTA_LOG    %s LINE %ld INFO %ld\n"},
    {kChange, u"GET DELTA-FULL\n", u"GET DELTA-FULL   %s LINE %ld INFO %ld\n"},
    {kChange, u"GET DELTA-FULL\n", u"GET DELTA-FULL   %s LINE %ld INFO %ld\n"},
    {kChange, u"GET DELTA-DATA\n", u"GET DELTA-DATA   %s LINE %ld INFO %ld\n"},
    {kName, u"GET TAB_NAME     name = NULL\n", u"GET TAB_NAME     %.*s \n"},
    {kNothing, u"GET TAB_NAMEW  \n"},
    {kNumber, u"GET TAB_POS pos = NULL\n", u"GET TAB_POS %d \n"},
    {kNumber, u"GET TAB-USED_LEN  \n", u"GET TAB-USED_LEN %d \n"},
    {kHead, u"GET TAB-CONT x\n", u"GET TAB-CONT     "},
    {kHead, u"GET TAB-COMPR x\n", u"GET TAB-COMPR    "},
    {kHead, u"GET TAB-CONT_LZ DH=0\n", u"GET TAB-CONT_LZ  "},
    {kHead, u"GET TAB-END_LZ   DH=0\n", u"GET TAB-END_LZ   "},
};
static_assert(std::size(kEvents) == kDeltaGetPiecesEnd + 1);

using Line = std::array<VEM_UC, 256>;

template <class... A>
bool print(Line& line, Format<A...> format, A... arguments) {
  snprintfTruncU16(line.data(), line.size(), format, arguments...);
  return true;
}

template <class Record>
const Record* pointer_in(const DeltaRecord& record) {
  const auto* pointer = std::get_if<const Record*>(&record);
  return pointer ? *pointer : nullptr;
}

bool print_head(Line& line, DeltaEvent event, const DELTA_HEAD& head) {
  const platform::LockGuard guard(deltas::lock);
  const DELTA_INFO& info = head.info;
  Line lengths = {};
  if (event == kDeltaHeadRegistered) print(lengths, u" (len %d, val %d)", info.ulen, info.va_ulen);
  return print(line, u"%s%014lu ADDR %p hZop [%u], ID %u LOC %04x %s %u XTYP %02x%06x%08x%s\n",
               kEvents[event].with_record, table_of(&head)->number, &head, head.lgHANDLE,
               head.lgLOGO, info.locinfo, event == kDeltaGetCutLine ? u"lo" : u"l_o", u32{head.lo},
               runtime_data_kind(info.XTYP), runtime_data_index(info.XTYP),
               runtime_data_offset(info.XTYP), lengths.data());
}

// False when the record is not the one that the event shows.
bool print_record(Line& line, DeltaEvent event, const DeltaRecord& record) {
  const VEM_UC* format = kEvents[event].with_record;
  const auto* head = pointer_in<DELTA_HEAD>(record);
  const auto* change = pointer_in<DeltaLogEntry>(record);
  const auto* name = std::get_if<TextView>(&record);
  const auto* number = std::get_if<u32>(&record);
  switch (kEvents[event].shows) {
    case kHead:
      return head && print_head(line, event, *head);
    case kAddress:
      return head && print(line, format, head);
    case kChange:
      return change &&
             print(line, format, delta_op_name(change->operation), change->line, change->info);
    case kOperation:
      return change && print(line, format, delta_op_name(change->operation));
    case kName:
      return name && name->data() &&
             print(line, format, static_cast<u32>(name->size()), name->data());
    case kNumber:
      return number && print(line, format, *number);
    case kNothing:
      break;
  }
  return false;
}

void dump_object(u32 id, const DeltaObject& object) {
  zop_trace_printf(u"==== Delta index %i, nxH [%u] nxLOGO %u rb %u dc %u cf %u wd %u pb %u\n", id,
                   object.next.handle, object.next.id, u32{object.rebuild_pending},
                   u32{object.discarded}, u32{object.confirmation_requested}, u32{object.withdrawn},
                   u32{object.playback_running});
  const DELTA_HEAD& head = *object.head;
  zop_trace_printf(u"==== Delta    DELTA_HEAD %p lgHANDLE %u lgLOGO %u va %u lo %u\n", &head,
                   head.lgHANDLE, head.lgLOGO, u32{head.va}, u32{head.lo});
  zop_trace_printf(u"==== Delta    DELTA_INFO locinfo %u ulen %u va_ulen %u\n", head.info.locinfo,
                   head.info.ulen, head.info.va_ulen);
}

}  // namespace

void delta_trace(DeltaEvent event, u32 id, DeltaRecord record, ZOP_HANDLE handle) {
  Line line;
  const VEM_UC* text = u">> unknown type <<\n";
  if (event < std::size(kEvents)) {
    text = print_record(line, event, record) ? line.data() : kEvents[event].without_record;
  }
  zop_trace_printf_l3(u"==== Delta %u %3ld %s", handle, id, text);
}

const VEM_UC* delta_op_name(u32 operation) {
  static constexpr const VEM_UC* kNames[] = {
      u"CONFIRM", u"REJECT", u"PLAYBACK START", u"PLAYBACK END", u"APPEND",  u"DELETE",
      u"INSERT",  u"UPDATE", u"FREE",           u"DISCARD",      u"REBUILD", u"CORRECTION",
      u"POP"};
  return operation < std::size(kNames) ? kNames[operation] : u">> ILLEGAL OPERATION VALUE <<";
}

void delta_dump_all(const DeltaRegistry* current, ZOP_HANDLE handle) {
  if (const ZopCntl* connection = zop_get_cntl(handle); connection && !current) {
    current = connection->delta.registry;
  }
  zop_trace_printf(u"==== Delta Start Objects from All Handles\n");
  zop_iterate_handles(nullptr, kStatusInUse, 0, delta_dump_handle, nullptr,
                      const_cast<DeltaRegistry*>(current));
}

i32 delta_dump_handle(ZOP_HANDLE handle, ZopCntl* connection, void*, void* current) {
  const platform::LockGuard guard(deltas::lock);
  const DeltaRegistry* registry = connection->delta.registry;
  zop_trace_printf(u"==== Delta Handle [%u]%s\n", handle,
                   registry && registry == current ? u" (cur)" : u"");
  if (!registry) return 0;
  for (const auto& [id, object] : registry->objects) dump_object(id, object);
  return 0;
}
