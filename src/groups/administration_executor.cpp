#include "groups/administration_executor.h"

#include <cstring>
#include <utility>

using administration::BlockArea;

namespace {

constexpr VEM_UC kTraceModule[] = u"adxx";

constexpr i32 kOpcodes = 100;
constexpr u8 kCannotExecute = 1;

struct Entry {
  AdRecordFunction function;
  AdCounters counters;
};
constinit Entry adfunctable[kOpcodes] = {};

constinit struct {
  bool is_counting;
  void (*observers[2])(i32 opcode);  // by AdMoment
} statistics = {};

constinit BlockArea answers;

void count(AdCounters& counters) {
  if (++counters.executions == 1'000'000) counters = {0, counters.millions + 1};
}

void observe(AdMoment moment, u8 opcode) {
  if (statistics.observers[moment] != nullptr) statistics.observers[moment](opcode);
}

AdWireRec next_answer(const AdRec& request, u8 serial, u8* state, bool ebcdic) {
  const AdRecordFunction function = adfunctable[request.opcode].function;
  const bool introduces = request.opcode == AD_SELFIDENT;
  if (introduces) TRACE(2, u"AD_SELFIDENT: >%.*s<\n", kAdBodyLength, request.body);

  AdWireRec wire = {request.opcode, serial, 1, 0};
  if (function == nullptr) {
    if (!introduces) {
      TRACE_ERROR(u"AdExecBlk: can't exec opcode %d", request.opcode);
      wire.error = kCannotExecute;
    }
    std::ranges::fill(wire.body, ' ');
    return wire;
  }
  AdRec answer = {request.opcode, serial, 1, 0};
  std::ranges::fill(answer.body, u' ');
  answer.error = static_cast<u8>(function(request.body, answer.body, state));
  administration::answering_in_ebcdic = ebcdic;
  AdCvtRecToExt(&answer, &wire);
  administration::answering_in_ebcdic = false;
  return wire;
}

i32 execute(const AdWireRec& wire, bool ebcdic) {
  if (statistics.is_counting) count(adfunctable[wire.opcode].counters);
  observe(AD_BEFORE_EXECUTION, wire.opcode);
  AdRec request;
  AdCvtRecToInt(&wire, &request);
  u8 state = AD_FIRST;
  u8 serial = 0;
  do {
    if (!answers.has_room()) {
      TRACE_ERROR(u"AdExecBlk: scratch area too small (%d), opcode %d", BlockArea::kBytes,
                  wire.opcode);
      return ADEBLKTOOLARGE;
    }
    answers.append(next_answer(request, serial++, &state, ebcdic));
  } while (state == AD_MORE);
  observe(AD_AFTER_EXECUTION, wire.opcode);
  return 0;
}

}  // namespace

i32 AdDefOpcode(i32 opcode, AdRecordFunction function) {
  static constinit bool has_echo = false;
  if (!std::exchange(has_echo, true)) adfunctable[AD_ECHO] = {AdExecEcho};
  if (opcode < 0 || opcode >= kOpcodes) {
    TRACE_ERROR(u"AdDefOpcode: illegal opcode (%d)", opcode);
    return ADEINVAL;
  }
  adfunctable[opcode] = {function};
  return 0;
}

i32 AdExecEcho(const VEM_UC* request, VEM_UC* answer, u8* state) {
  if (answer != nullptr) std::copy_n(request, kAdBodyLength, answer);
  *state = AD_LAST;
  return 0;
}

void AdClearFuncTable() {
  AD_TRACE(u"clear adfunctable\n");
  std::ranges::fill(adfunctable, Entry{});
}

i32 AdExecBlkConv(u8* block, i32 length, u8** answer, i32* answer_length, bool ebcdic) {
  if (block == answers.data()) {
    AD_TRACE(u"bufin == scratch_out, copy data to scratch_in\n");
    static constinit u8 copy[BlockArea::kBytes] = {};
    length = std::clamp(length, 0, BlockArea::kBytes);
    block = static_cast<u8*>(std::memcpy(copy, block, length));
  }
  if (ebcdic && length >= i32{sizeof(AdBlk)}) AdBlkHeadFromEbcdic(reinterpret_cast<AdBlk*>(block));
  const i32 records =
      administration::checked_record_count(u"AdExecBlk", u"received len", block, length);
  if (records < 0) return records;
  AdDumpBlk(block);

  answers.begin(AD_REPLY);
  for (i32 i = 0; i < records; ++i) {
    const AdWireRec request = administration::record_at(block, i);
    if (request.executed != 0) {
      AD_TRACE(u"skip record %d, already executed\n", i);
    } else if (request.opcode >= kOpcodes) {
      TRACE_ERROR(u"AdExecBlk: can't exec opcode %d", request.opcode);
    } else if (const i32 rc = execute(request, ebcdic)) {
      return rc;
    }
  }
  AdDumpBlk(answers.data());
  if (ebcdic) AdBlkHeadToEbcdic(answers.header());
  *answer = answers.data();
  *answer_length = answers.length();
  return 0;
}

i32 AdAccessOpcode(i32 opcode, i32 action, AdCounters* counters) {
  *counters = {};
  if (opcode < 0 || opcode >= kOpcodes) {
    TRACE_ERROR(u"AdAccessOpcode: illegal opcode (%d)", opcode);
    return ADEINVAL;
  }
  Entry& entry = adfunctable[opcode];
  if (entry.function == nullptr) return 0;
  if (action == AD_RESET_COUNTERS) {
    entry.counters = {};
  } else if (action == AD_GET_COUNTERS) {
    *counters = entry.counters;
  } else {
    TRACE_ERROR(u"AdAccessOpcode: illegal action (%d)", action);
    return ADEINVAL;
  }
  return 0;
}

void AdActivateStat() {
  AD_TRACE(u"AdActivateStat\n");
  statistics.is_counting = true;
}

void AdDeactivateStat() {
  AD_TRACE(u"AdDeactivateStat\n");
  statistics.is_counting = false;
}

i32 AdRegisterExtStat(void (*function)(i32 opcode), i32 which) {
  if (which != AD_BEFORE_EXECUTION && which != AD_AFTER_EXECUTION) return ADEINVAL;
  AD_TRACE(u"AdRegisterExtStat: register ext stat func for %s\n",
           which == AD_BEFORE_EXECUTION ? u"begin" : u"end");
  statistics.observers[which] = function;
  return 0;
}
