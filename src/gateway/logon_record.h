// logon_record.h
// What a client sends in front of its first message, in EBCDIC: to an application server a marker,
// to any other partner a logon record.
#pragma once

#include <array>
#include <span>

#include "core/open_records.h"

using ServerMarker = std::array<u8, 12>;
ServerMarker zop_cpix_make_marker(const ZopOpenInfo& info);

using EbcdicLogonRecord = std::array<u8, 75>;
EbcdicLogonRecord zop_cpix_make_logon_record(const ZopOpenInfo& info);

// What a server finds at the beginning of its first data.
struct LogonPrefix {
  u32 length;  // of what is no part of the message; above that of the data when it is cut
  bool asks_for_trace;
};
LogonPrefix zop_cpix_find_logon_prefix(std::span<const u8> data);
