// protection_wish.h
// Who asks for a protected connection, and for which. Connect strings, ini files, arguments and
// records only fill in wishes; one function puts them together, completes and checks them, for
// clients and servers.
#pragma once

#include "api/partner_names.h"

// As it is written there. Empty texts leave it open.
struct ProtectionWish {
  TextView mode;  // "1" protected, "0" in the clear
  TextView quality;
  TextView library;
  TextView own_name;
  TextView partner_name;
};

// What to say when nobody names them. Null: they may be missing.
struct MissingNames {
  const VEM_UC* library;
  const VEM_UC* partner_name;
};

// Adds what another place says. False, with the thread's message, when the two contradict each
// other about a connection that is to be protected.
bool add_wish(ProtectionWish& wish, const ProtectionWish& other);

// Fills in what the environment and the library have for it. False, with the thread's message, when
// it cannot be heeded as it stands.
bool complete_wish(ProtectionWish& wish, const MissingNames& missing);

inline bool asks_for_protection(const ProtectionWish& wish) { return wish.mode == u"1"; }

// Whether an argument begins with a keyword of protection or with -S, -Q or -L, and whether what
// nobody sees would hide it.
bool begins_protection(TextView argument);
bool hides_protection(TextView argument);

// Both, into the zeroed record of an open or a registration.
template <class Record>
bool take_protection(ProtectionWish wish, const ProtectionWish& other, const MissingNames& missing,
                     Record& record) {
  if (!add_wish(wish, other) || !complete_wish(wish, missing)) return false;
  if (!asks_for_protection(wish)) return true;
  record.qap_mode = 1;
  record.qap_qop = static_cast<u32>(quality_in(wish.quality));
  set_text(record.qap_lib, wish.library);
  set_text(record.qap_myname, wish.own_name);
  if constexpr (requires { record.qap_partnername; }) {
    set_text(record.qap_partnername, wish.partner_name);
  }
  return true;
}
