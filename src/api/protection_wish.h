// protection_wish.h
// Who asks for a protected connection, and for which. Connect strings, sections of vemzop.ini,
// options records and the arguments of registered servers fill in wishes, and these functions put
// them together, complete and check them. Started servers and side-info entries have rules of their
// own, in gateway/protected_conversation.cpp and gateway/partner_lookup.cpp.
#pragma once

#include <type_traits>

#include "api/partner_names.h"
#include "core/open_records.h"

struct ProtectionWish {
  bool is_asked_for = false;  // or the rest means nothing
  i32 quality = 0;            // a QapQop, or any number that somebody has written; 0 leaves it open
  TextView library;           // empty texts leave it open, too
  TextView own_name;
  TextView partner_name;
};

// What to say when nobody names them. Null: they may be missing.
struct MissingNames {
  const VEM_UC* library;
  const VEM_UC* partner_name;
  const VEM_UC* hint = u"";  // behind either
};

// An empty text leaves it open. The first digit of "03" or "10" would be a weaker one: -1.
i32 quality_in(TextView text);

// Adds what is asked for beside a destination to what its section says: names and a library that
// this leaves open, and a higher quality. False, with the thread's message, when the section gives
// no protection, or names somebody else.
bool add_wish(ProtectionWish& section, const ProtectionWish& asked, bool serves);

// Fills in what the environment and the library have for it. False, with the thread's message, when
// it cannot be heeded as it stands.
bool complete_wish(ProtectionWish& wish, const MissingNames& missing, bool serves);

// Whether an argument asks for protection, as "QAP_MODE=1" or one of -S, -Q and -L does, alone or
// with a value of theirs. Others, such as -Sales, belong to the program.
bool asks_for_protection(TextView argument);
// Whether something that nobody sees joins such a one to the text, or stands before it.
bool hides_protection(TextView text);

template <class Record>
constexpr bool kServes = std::is_same_v<Record, ZopRegistration>;

// Into the zeroed record of an open or a registration.
template <class Record>
bool take_protection(ProtectionWish wish, const MissingNames& missing, Record& record) {
  if (!complete_wish(wish, missing, kServes<Record>)) return false;
  if (!wish.is_asked_for) return true;
  record.qap_mode = 1;
  record.qap_qop = static_cast<u32>(wish.quality);
  set_text(record.qap_lib, wish.library);
  set_text(record.qap_myname, wish.own_name);
  if constexpr (!kServes<Record>) set_text(record.qap_partnername, wish.partner_name);
  return true;
}
