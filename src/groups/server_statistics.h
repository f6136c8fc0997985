// server_statistics.h
// No program's call leads here yet.
// The message server's statistics (MsGetStatistik) as labelled lines of text.
#pragma once

#include "groups/message_records.h"

constexpr i32 kMsStatisticsTextUnits = 7000;  // hold the text of any record

// Answers the length of the text with its terminator, and stores it in *length unless that is null.
u32 MsOpPrintStatistic(const u8* statistics, VEM_UC* text, u32* length);

// One line for a counter of two parts, none for 0; one line for a counter of four parts. Each part
// has four bytes and stands for six digits, the lowest first. They answer the units written.
u32 MsOpFmtCounter(VEM_UC* text, const u8* counter, const VEM_UC* label);
u32 MsOpFmtBigCounter(VEM_UC* text, const u8* counter, const VEM_UC* label);

const VEM_UC* MsAdOpcodeText(i32 opcode);  // good until the next call

namespace message_server {

bool is_whole_statistics(FieldReader statistics);  // holds all that its version has to print

}  // namespace message_server
