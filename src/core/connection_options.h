// connection_options.h
// What an open asks for, taken over into the connection; what driver and partner agree on; and the
// code pages that hold when nothing else is said.
#pragma once

#include "core/transport_driver.h"

// Logon data, host, character size, treatment of conversion errors and switches. options may be
// null. Answers 0: digits that cannot be read count as 0.
i32 zopio_setopt(ZopCntl* connection, const ZopOpenInfo* info, const ZopOpenOptions* options);

// The further options in info->bitmask.
void read_bitmask(ZopCntl* connection, const ZopOpenInfo* info);
u32 zop_parse_partner_bitmask(const ZopOpenInfo* info);

// The decimal value of info->system_number.
u16 zop_system_number(const ZopOpenInfo& info);

// 1, 2 or 4 bytes a character.
void zop_set_partner_char_size(ZopCntl& connection, u8 size);
// As ZOP_IGNORE_CONV_ERROR and ZOP_REPL_CHAR say.
void zop_use_default_conversion(ZopCntl& connection);
// Statistics at the level of ZOP_TRACE_STATISTIC, or at the highest when that is 1 or less.
void zop_request_statistics(ZopCntl& connection);
// None unless ZOP_TRACE_STATISTIC asks for them on all connections.
void zop_use_default_statistics(ZopCntl& connection);

// Offers the driver a value and answers what to use. Handshakes are kept in the connection.
u32 zop_drv_option(ZOP_HANDLE handle, u32 option, u32 value);

// Whether structures travel with their full lengths. ZOPIO_ERROR_NOHANDLE is recorded.
IoCode zop_get_option7(ZOP_HANDLE handle, bool* full_lengths);

// Whether the partner may keep copies of tables; false for an unusable handle.
bool zop_delta_enabled(ZOP_HANDLE handle);
IoCode zop_get_delta_enabled(ZOP_HANDLE handle, bool* enabled);

// The next message carries the connect header again, unless the partner has answered one. Answers
// whether the message still counts as started.
bool zop_message_end_reset(ZopCntl* connection);

// A connection's UUID as the client shows it, whatever its byte order. Answers text.
VEM_UC* zop_format_uuid(const Uuid& uuid, VEM_UC (&text)[39], const ZopCntl* connection);

enum CodePagePurpose : u32 {
  kPageDefault = 0,
  kPageLogin = 1,
  kPageCurrent = 2,
  kPageFrontEnd = 3,
  kPagePartner = 4,  // of one byte a character: zop_settings.system_code_page; all others are 4103
};

// Stores four digits without a terminator. 0, or 2 when there is no place. Only the first traces.
i32 GetCodePage(u32 purpose, VEM_UC* digits);
i32 zop_fixed_code_page(u32 purpose, VEM_UC* digits);

// Out of a field of n units into a string with room for n and the terminator.
void zop_copy_until_blank(VEM_UC* target, const VEM_UC* field, u32 n);
void zop_copy_trimmed_field(VEM_UC* target, const VEM_UC* field, u32 n, bool keep_case);

const VEM_UC* zop_io_build_id();
