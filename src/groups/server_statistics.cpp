#include "groups/server_statistics.h"

#include <algorithm>

#include "groups/administration_records.h"
#include "groups/message_names.h"
#include "text/formatted_text.h"

using message_server::FieldReader, message_server::Name;

namespace {

constexpr i32 kClientVersion = 3;

// ---- The record ------------------------------------------------------------------------------
constexpr i32 kActiveOffset = 0;
constexpr i32 kVersionOffset = 1;

constexpr i32 kPartBytes = 4;
constexpr i32 kCounterBytes = 2 * kPartBytes;

struct Counter {
  i32 offset;
  const VEM_UC* label;
  bool is_big = false;
};
constexpr Counter kFirstCounters[] = {
    {4, u"#total requests", true}, {20, u"#error"},        {28, u"#logins"},      {36, u"#logouts"},
    {44, u"#send by name"},        {52, u"#send by type"}, {60, u"#adm messages"}};
constexpr Counter kMiddleCounters[] = {{720, u"#mod types"}, {728, u"#opcodes received"}};
constexpr Counter kLastCounters[] = {{748, u"UNKNOWN"},
                                     {736, u"#opcodes send"},
                                     {1156, u"#send keepalive"},
                                     {1164, u"#rcvd keepalive"},
                                     {1172, u"#disc keepalive"},
                                     {1180, u"#bytes read", true},
                                     {1196, u"#bytes written", true}};

// A number, which version 1 lacks, and a counter for each opcode.
struct CounterArray {
  i32 offset;
  u32 number_in_version_1;
  u32 greatest_number;
};
constexpr CounterArray kAdOpcodes = {68, 50, 81};  // their count
constexpr CounterArray kOpcodes = {744, 19, 50};   // the highest of them

// From version 3 on.
constexpr i32 kClientsOffset = 1212;
constexpr i32 kTimeBytes = 30;
constexpr Counter kTimes[] = {{1216, u"start time"}, {1246, u"actual time"}};

i32 length_of_version(u8 version) {
  return version == kClientVersion ? kTimes[1].offset + kTimeBytes : kClientsOffset;
}

// ---- The text --------------------------------------------------------------------------------
u32 print_parts(VEM_UC* text, const u8* counter, i32 parts, const VEM_UC* label) {
  const FieldReader fields(counter, parts * kPartBytes);
  i32 part = parts - 1;
  while (part > 0 && fields.u32_at(part * kPartBytes) == 0) --part;
  VEM_UC* end = text + sprintfU16(text, u"%-20.20s : %u", label, fields.u32_at(part * kPartBytes));
  while (part-- > 0) end += sprintfU16(end, u"%06u", fields.u32_at(part * kPartBytes));
  end += sprintfU16(end, u"\n");
  return static_cast<u32>(end - text);
}

class Printer {
 public:
  Printer(const u8* statistics, VEM_UC* text)
      : version_(statistics[kVersionOffset]),
        record_(statistics, length_of_version(version_)),
        end_(text) {}

  // Answers the end of the text.
  VEM_UC* print() {
    print_number(u"server version", version_);
    print_number(u"client version", kClientVersion);
    if (record_.u8_at(kActiveOffset) == 0) return end_ + sprintfU16(end_, u"statistic not active");

    print_counters(kFirstCounters);
    for (i32 opcode = 0; opcode < number_of(kAdOpcodes); ++opcode) {
      print_element(kAdOpcodes, opcode, MsAdOpcodeText(opcode));
    }
    print_counters(kMiddleCounters);
    for (i32 opcode = 1; opcode <= number_of(kOpcodes); ++opcode) {
      const bool is_only_sent = opcode >= MS_SERVER_ADD && opcode <= MS_SERVER_MOD;
      if (!is_only_sent) print_element(kOpcodes, opcode, Name(MsOpcodeText, opcode).text);
    }
    print_counters(kLastCounters);
    if (version_ == kClientVersion) print_clients_and_times();
    return end_;
  }

 private:
  i32 number_of(const CounterArray& array) const {
    if (version_ == 1) return array.number_in_version_1;
    return std::min(record_.u32_at(array.offset), array.greatest_number);
  }

  void print_number(const VEM_UC* label, u32 number) {
    end_ += sprintfU16(end_, u"%-20.20s : %u\n", label, number);
  }

  void print_counters(std::span<const Counter> counters) {
    for (const Counter& counter : counters) {
      const auto format = counter.is_big ? MsOpFmtBigCounter : MsOpFmtCounter;
      end_ += format(end_, record_.data() + counter.offset, counter.label);
    }
  }

  void print_element(const CounterArray& array, i32 index, const VEM_UC* label) {
    end_ += MsOpFmtCounter(end_, record_.data() + array.offset + 4 + index * kCounterBytes, label);
  }

  void print_clients_and_times() {
    print_number(u"#no clients", record_.u32_at(kClientsOffset));
    for (const Counter& time : kTimes) {
      VEM_UC text[kTimeBytes + 1];  // brings its own line feed
      record_.string_at(time.offset, kTimeBytes, text);
      end_ += sprintfU16(end_, u"%-20.20s : %s", time.label, text);
    }
  }

  const u8 version_;
  const FieldReader record_;
  VEM_UC* end_;
};

}  // namespace

u32 MsOpPrintStatistic(const u8* statistics, VEM_UC* text, u32* length) {
  const u32 used = static_cast<u32>(Printer(statistics, text).print() - text) + 1;
  if (length != nullptr) *length = used;
  return used;
}

u32 MsOpFmtCounter(VEM_UC* text, const u8* counter, const VEM_UC* label) {
  const bool is_zero = std::count(counter, counter + kCounterBytes, 0) == kCounterBytes;
  return is_zero ? 0 : print_parts(text, counter, 2, label);
}

u32 MsOpFmtBigCounter(VEM_UC* text, const u8* counter, const VEM_UC* label) {
  return print_parts(text, counter, 4, label);
}

const VEM_UC* MsAdOpcodeText(i32 opcode) { return AdOpcodeText(opcode); }

namespace message_server {

bool is_whole_statistics(FieldReader statistics) {
  const bool is_active = statistics.u8_at(kActiveOffset) != 0;
  return statistics.has(0, is_active ? length_of_version(statistics.u8_at(kVersionOffset)) : 2);
}

}  // namespace message_server
