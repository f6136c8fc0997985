// transport_driver.h
// What a transport must supply. The core never touches a socket: it collects messages in the
// connection's buffer and calls these operations, always on the thread that uses the connection and
// with no lock held. A driver never keeps the buffer beyond a call.
//
// To fail, an operation records its reason (zop_set_io_error, zop_set_message) and answers a value
// above 0. ZOPIO_ERROR_DEALLOCATED tells that the partner has gone: the core then ends the
// connection. Printing an error may free the connection, and so close it, in the middle of an
// operation (connection_errors.h). An operation may throw; the core holds nothing that would be
// lost.
#pragma once

#include "core/control_block.h"
#include "zop/errors.h"

enum DriverOption : u32 {
  kOptionHandshakeToSend = 0,
  kOptionHandshakeReceived = 1,
  kOptionCompression = 3,
};

constexpr u32 kDriverInfoSize = 64;

struct ZopDriver {
  // Connects as a client; may block, and may write into the two records. options may be null.
  // Without this operation the driver counts as not registered.
  i32 (*open)(ZopCntl* connection, ZopOpenInfo* info, ZopDriverBlock* block,
              ZopOpenOptions* options);
  // Takes a connection as a server. What the argument is, is the driver's affair.
  i32 (*accept)(ZopDriverBlock* block, void* argument, u32 value);
  // A piece of a message; last is 1 for the piece that ends it.
  i32 (*write)(ZopDriverBlock* block, const u8* bytes, u32 length, u32 last);
  // Waits for the next piece and stores at most room bytes.
  i32 (*read)(ZopDriverBlock* block, u8* buffer, u32 room, u32* received);
  // A message has been written. Comes twice for most messages.
  i32 (*flush_write)(ZopDriverBlock* block);
  // This side is going to write; what is left of the partner's message is dropped.
  i32 (*flush_read)(ZopDriverBlock* block);
  // Optional. Comes once, also after a failed open.
  void (*close)(ZopDriverBlock* block);
  // Optional: as read, but failures are only recorded. The second must not block.
  void (*wait)(ZopDriverBlock* block, u8* buffer, u32 room, u32* received);
  void (*async_wait)(ZopDriverBlock* block, u8* buffer, u32 room, u32* received);
  // Optional: this side gives up; close follows.
  void (*abort)(ZopDriverBlock* block);
  // Optional: adds what the driver knows of the last failure. This and info also come after the
  // close.
  void (*error_info)(ZopDriverBlock* block, ZOP_ERROR_INFO* info);
  // Optional: as read within zop_drv_wait_timeout; below 0 when nothing has arrived.
  i32 (*listen)(ZopDriverBlock* block, u8* buffer, u32 room, u32* received);
  // Optional: a name of the conversation for traces, as an 8-bit string within kDriverInfoSize
  // bytes.
  void (*info)(ZopDriverBlock* block, char* text);
  // Optional: the value to use for a DriverOption; without it the one offered.
  u32 (*option)(ZopDriverBlock* block, u32 option, u32 value);
  // Optional: requests that only this kind of driver knows.
  i32 (*control)(ZopDriverBlock* block, u32 code, u32 value, u64 long_value, i32 output_length,
                 void* output);
  // Optional: breaks off the running call when a listen has found nothing; soft is 0 or 1. -1 when
  // that has ended the connection.
  i32 (*cancel)(ZopDriverBlock* block, u32 soft);

  // Of a new connection's buffer; with 0 the driver calls zop_drv_resize_buffer itself.
  u32 buffer_size;
};

// What a driver tells the core through ox_drvstate.
enum DriverEvent : i32 {
  kEventTraceOn = 0,
  kEventApplicationServer = 1,
  kEventDeltaOff = 2,
  kEventMessageEnded = 3,
  kEventCurrentHandle = 4,
  kEventStatisticsOff = 5,
  kEventBroken = 6,
  kEventFullLengths = 7,
  kEventOneByteCharacters = 8,
  kEventTwoByteCharacters = 9,
  kEventFourByteCharacters = 10,
  kEventFrontEndCharacters = 11,
  kEventClient = 12,
  kEventServer = 13,
  kEventDefaultConversion = 14,
  kEventDefaultConversion2 = 15,
  kEventCreateUuid = 16,
  kEventTypeInformation = 17,
};
