// thread_globals.h
// All that the protocol keeps for one thread; thread_block.h hands it out. Only its own thread
// touches it. Arrays of VEM_UC are strings with a terminator unless a length stands beside them.
#pragma once

#include <cstdio>

#include "base/threads.h"
#include "core/result_codes.h"
#include "zop/callbacks.h"
#include "zop/open_options.h"

struct ZopCntl;

// One connection, as opposed to its handle, which a later one may get. Hold one across whatever may
// free the connection: a driver, a handler of the program, the printing of an error.
struct ConnectionRef {
  ZOP_HANDLE handle;
  u32 serial;  // 0 is nobody's

  static ConnectionRef of(const ZopCntl& connection);
  ZopCntl* get() const;  // null once it has been freed
  bool operator==(const ConnectionRef&) const = default;
};

// What failed last, and where. Opening a connection, calling and asking for it clear it.
struct LastError {
  ConnectionRef failed;  // connection, which asking may free
  u32 group;             // a ZOP_ERROR_, or 0: what the codes mean
  IoCode io_error;
  u32 io_error_line;
  GetCode get_error;
  u32 get_error_line;
  u32 get_error_id;  // the container being read
  u32 put_error_line;
  u32 put_error_id;  // the container being written

  bool has_code() const { return io_error != ZOPIO_OK || get_error != ZOPGET_OK; }
};

// What the partner said of its last failure.
struct ExceptionInfo {
  VEM_UC message[128];
  u8 message_length;
  VEM_UC key[32];
  u8 key_length;
  VEM_UC name[32];
  u8 name_length;
};

// A file of the thread's own that is started anew when it grows too large.
struct ThreadTraceFile {
  std::FILE* file;  // null while closed
  VEM_UC name[256];
  u32 lines;        // since its size was last looked at
  bool by_wish;     // the last line was a partner's wish,
  i64 size_before;  // and this the file's size before it
};

// Memory that the thread keeps from call to call.
struct KeptBuffer {
  u8* data;
  u32 size;
  bool lent;

  // Null when memory is short. Growing loses the content.
  u8* with_room(u32 bytes);
  void release();
};

struct ConverterCache;

struct ZopThreadGlobals {
  ThrId thread;
  ConnectionRef current;  // on which it works: what fails now is that one's failure
  bool has_reason;        // the running function of the interface has recorded why it fails
  LastError last;
  ConnectionRef failed_open;  // or accept: nobody else knows it
  VEM_UC message[512];
  ExceptionInfo exception_info;
  VEM_UC error_key[128];  // handed out to the program
  void (*put_error_hook)();
  u32 transport_waits;  // inside one another; one that a longjmp has left still counts
  i32 patience_ms;      // what zop_share_patience has left; 0: it is not shared

  // The field whose conversion failed.
  VEM_UC field_name[132];
  i32 field_name_len;
  i32 field_index;

  ThreadTraceFile trace;
  ThreadTraceFile stx;  // statistics
  i32 max_trace_size;   // of either; 0: not yet read
  i64 last_trace_time;
  VEM_UC dump_line[128];

  ConverterCache* converters;  // made at the first conversion
  KeptBuffer conv_buffer[2];
  KeptBuffer import_buffer[2];
  KeptBuffer scratch[2];

  // The transactional unit being served.
  VEM_UC tid[25];
  ZOP_ON_TID tid_callback;
  ITAB_H playback_state;  // its STATE table; not owned
  VEM_UC playback_comment[73];
  VEM_UC playback_user[13];
  VEM_UC playback_partner[33];

  VEM_UC gui_route[101];  // for a front end that the last open may start
  ZOP_HANDLE last_opened;

  // For the interface: load balancing as the last command line has asked for it.
  ZOP_CONNOPT_VERSION_3 argv_options;
};
