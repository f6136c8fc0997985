// logon_ticket_check.h
// The value by which a trusted logon shows that its eight fields come from a holder of the shared
// key: the library's digest of the fields, the key and four zero bytes.
#pragma once

#include <array>
#include <span>

#include "text/record_texts.h"
#include "zop/types.h"

using TicketFields = std::array<TextView, 8>;
using TicketBytes = std::array<std::span<const u8>, 8>;

constexpr u32 kTicketCheckSize = 24;    // the digest and four zeros
constexpr u32 kTicketExtraRounds = 64;  // of the digest; whoever checks the value uses the same

struct TicketTrace {
  u32 reserved;
  u32 level;  // for a dump of the digested bytes, which this library has no writer for
};

// Over the fields in UTF-8, each up to a terminator. The key may be null. False, and nothing is
// written, when a field has more than 511 units or no such form, or all exceeds 1024 bytes.
[[nodiscard]] bool zop_make_ticket(const TicketFields& fields, const void* key, u32 key_length,
                                   u8* check);
[[nodiscard]] bool ox_MakeTicketSnd_core(const TicketFields& fields, const void* key,
                                         u32 key_length, u8* check, const TicketTrace* trace);

// The same over the fields as they go to a connection's partner, and as they came from one.
[[nodiscard]] bool ox_MakeTicketSnd(ZOP_HANDLE handle, const TicketFields& fields, const void* key,
                                    u32 key_length, u8* check);
[[nodiscard]] bool ox_MakeTicketRcv(const TicketBytes& fields, const void* key, u32 key_length,
                                    u8* check);
