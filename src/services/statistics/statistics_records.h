// statistics_records.h
// What the statistics library is told: about the program by ZopStaInitU (zop/services.h), and about
// its calls by two hooks. Every call runs both, so without the library each is a few comparisons.
#pragma once

#include "platform/types.h"
#include "zop/types.h"

// A call has got its name. Answers what staGetTime does, or 0 without a connection.
i32 zop_sta_set_start_time(ZOP_HANDLE handle);

// A call or reply has been written. Only a connection with a client id has records, and none while
// ZOP_NO_STA is set. Whatever fails drops them.
void zop_sta_write_call_record(ZOP_HANDLE handle);

struct StaRecordNode {
  enum Type : u32 { kMain = 1, kCert = 2, kCall = 3 } type;
  u8* record;
  StaRecordNode* next;
};
