#include "groups/server_choice.h"

#include <ctime>

#include "groups/group_lists.h"
#include "groups/group_table.h"
#include "groups/logon_operations.h"
#include "groups/secure_names.h"
#include "groups/server_settings.h"
#include "network/address_texts.h"
#include "network/network_calls.h"
#include "platform/clocks.h"
#include "platform/randomness.h"
#include "text/ascii_and_ebcdic.h"
#include "text/formatted_text.h"
#include "text/record_texts.h"

using namespace logon_groups;

namespace {

constexpr VEM_UC kTraceModule[] = u"lgxx";
constexpr VEM_UC kMe[] = u"LgIGroup";
constexpr VEM_UC kAnyGroup[] = u"_A_N_Y_";

struct Question {
  const VEM_UC* host;
  const VEM_UC* service;
  const VEM_UC* group;
  i32 version;
  u32 argument;
  bool wants_release, wants_qap, wants_name, wants_entry;
  i64 now;
  u16 service_number;

  bool is_routed() const { return TextView(host).size() > 3 && TextView(host).starts_with(u"/H/"); }
};

struct Choice {
  VEM_UC address[kLgAddressUnits];
  u16 port;
  VEM_UC release[kLgReleaseUnits];
  VEM_UC qap_name[kLgQapNameUnits];
  VEM_UC name[kLgNameUnits];
  bool is_balanced;
  LgGroupEntry* entry;
};

std::span<LgServerLbRec> members_of(const LgGroupEntry& entry) {
  return {entry.members.get(), static_cast<std::size_t>(entry.member_count)};
}

u16 port_of(TextView digits) {
  u16 port = 0;
  for (const VEM_UC digit : digits) port = port * 10 + digit_value(digit);
  return port;
}

struct TimeText {
  explicit TimeText(std::time_t seconds) { ctime_r(&seconds, text); }
  char text[32] = "";
};

i32 attach(const Question& question) {
  const i32 rc = LgIAttach(question.host, question.service);
  if (rc != 0) TRACE_ERROR(u"%s: LgIAttach(rc=%d)", kMe, rc);
  return rc;
}

// A question for a Qap name that has ended the attachment says nothing about the server.
bool is_unanswered(i32 rc) { return rc < 0 && !hooks.any && !MsIsAttached(); }

// The name is empty when the server has none.
i32 ask_for_qap_name(const VEM_UC* address, const VEM_UC* port, VEM_UC (&name)[kLgQapNameUnits]) {
  const VEM_UC* answer = nullptr;
  const i32 rc = LgIGetQapname(&answer, address, port);
  set_text(name, rc == 0 ? text_or_empty(answer) : u"");
  return is_unanswered(rc) ? fail_to_ask(kMe, u"LgIGetQapname", rc) : 0;
}

i32 ask_for_qap_name(LgServerLbRec& server) {
  if (const i32 rc = ask_for_qap_name(server.address, server.port, server.qap_name)) return rc;
  server.qap_state = server.qap_name[0] != 0 ? LG_QAP_FOUND : LG_QAP_NONE;
  return 0;
}

// ---- Finding a group in the table ------------------------------------------------------------
// Behind a router the service is that of another machine, and cannot be looked up here.
i32 find_service_number(Question& question) {
  if (question.is_routed()) {
    for (const VEM_UC unit : TextView(question.service))
      question.service_number += rscpb7_u16_to_byte(unit);
    TRACE(2, u"%s: connect via router use internal servno=%d\n", kMe, question.service_number);
    return 0;
  }
  const i32 rc = service_number_of(kMe, question.service, &question.service_number);
  if (rc == 0) return 0;
  NiErrSet(rc);
  return fail_in_network(rc);
}

bool holds(const LgGroupEntry& entry, const Question& question) {
  return entry.used && entry.service_number == question.service_number &&
         text_of(entry.name) == question.group && TextView(entry.host.get()) == question.host &&
         entry.version == question.version &&
         (!entry.routed_service || TextView(entry.routed_service.get()) == question.service);
}

void release_entry(const LgGroupEntry& entry) {
  LgIGroupFree(static_cast<i32>(&entry - table().data()));
}

LgGroupEntry* stored_group(const Question& question) {
  const auto entry = std::ranges::find_if(
      table(), [&](const LgGroupEntry& each) { return holds(each, question); });
  if (entry == table().end()) return nullptr;
  TRACE(2, u"%s: found stored logon group %s/%d/%s/%d\n", kMe, shown_host(question.host),
        entry->service_number, entry->name, entry->version);
  if (has_expired(*entry, question.now)) {
    TRACE(2, u"%s: timeout (%d secs) expired, force reread (first=%.24S / now=%.24S)\n", kMe,
          entry->timeout, TimeText(entry->first_read).text, TimeText(question.now).text);
  } else if (entry->logons_left < 1) {
    TRACE(2, u"%s: #logon (%d) reached, force reread\n", kMe, entry->logons_per_read);
  } else {
    return &*entry;
  }
  release_entry(*entry);
  return nullptr;
}

// ---- Reading a group -------------------------------------------------------------------------
i32 LgIGetAppSrv(LgGroupEntry& entry, bool wants_qap) {
  const VEM_UC* const me = u"LgIGetAppSrv";
  LgServerLbRec* rows;
  i32 count;
  if (const i32 rc = LgIAsListLb(&rows, &count)) {
    TRACE_ERROR(u"%s: LgIAsListLb (rc=%d)", me, rc);
    return rc;
  }
  if (count == 0) {
    TRACE_ERROR(u"%s: %s", me, LgErrorText(LGENOSERVER));
    return fail(me, LGENOSERVER);
  }
  const u32 bit = std::rotr(1u, entry.group_id);
  const auto is_member = [bit](const LgServerLbRec& server) {
    return (server.groups() & bit) != 0;
  };
  const auto members = static_cast<i32>(std::count_if(rows, rows + count, is_member));
  if (members == 0) {
    TRACE(2, u"%s: no server assigned to group %s\n", me, entry.name);
    return 0;
  }
  entry.members = zeroed_rows<LgServerLbRec>(me, members);
  if (!entry.members) return LGENOMEM;
  std::copy_if(rows, rows + count, entry.members.get(), is_member);
  entry.member_count = members;
  for (LgServerLbRec& server : members_of(entry)) {
    TRACE(2, u"%s: %s qual=%d delta=%d id=%s\n", me, server.name, server.quality(), server.delta(),
          MaskText(server.groups()).text);
    server.qap_state = LG_QAP_NOT_ASKED;
    if (const i32 rc = wants_qap ? ask_for_qap_name(server) : 0) return rc;
    if (server.qap_state == LG_QAP_FOUND) TRACE(2, u"qap=%s\n", server.qap_name);
  }
  TRACE(2, u"%s: %d app server in group %s\n", me, members, entry.name);
  return 0;
}

i32 LgIRandomKeyCmp(const LgServerLbRec& a, const LgServerLbRec& b) {
  return b.random_key - a.random_key;
}

// The random order keeps many processes from all beginning with the same server.
void begin_round_robin(std::span<LgServerLbRec> members) {
  TRACE(2, u"%s: use round robin, set to qual=1000, delta=-1\n", kMe);
  for (LgServerLbRec& server : members) {
    server.quality() = 1000;
    server.delta() = -1;
  }
  if (members.size() < 2) return;
  for (LgServerLbRec& server : members) {
    server.random_key = 1 + static_cast<i32>(platform::random_number() % 1000);
    TRACE(2, u"%s: (before) %s (random=%d)\n", kMe, server.name, server.random_key);
  }
  std::ranges::sort(members,
                    [](const auto& a, const auto& b) { return LgIRandomKeyCmp(a, b) < 0; });
  for (const LgServerLbRec& server : members)
    TRACE(2, u"%s: (after)  %s (random=%d)\n", kMe, server.name, server.random_key);
}

i32 read_members(const Question& question, LgGroupEntry& entry) {
  TRACE(2, u"%s: get app server info\n", kMe);
  if (const i32 rc = LgIGetAppSrv(entry, question.wants_qap)) {
    TRACE_ERROR(u"%s: LgIGetAppSrv failed (%s)", kMe, CodeName(LgRcText, rc).text);
    return rc;
  }
  TRACE(2, u"%s: fav type = %s\n", kMe, CodeName(LgLbModeText, entry.favourite_type).text);
  if (is_round_robin(entry.favourite_type)) begin_round_robin(members_of(entry));
  entry.first_read = question.now;
  TRACE(2, u"%s: first read = %I64d (%.24S)\n", kMe, entry.first_read,
        TimeText(entry.first_read).text);
  TRACE(2, u"%s: host=%s serv=%s group=%s id=%d, type=%d, #logon=%d,timeout=%d secs\n", kMe,
        shown_host(question.host), question.service, entry.name, entry.group_id,
        entry.favourite_type, entry.logons_left, entry.timeout);
  return 0;
}

// Only a group that was read whole comes into the table.
i32 read_group(const Question& question, LgGroupEntry** stored) {
  if (hooks.any) {
    TRACE(2, u"%s: %s not stored, retrieve info\n", kMe, question.group);
  } else {
    TRACE(2, u"%s: %s not stored, retrieve info from msg server (%s/%s)\n", kMe, question.group,
          shown_host(question.host), question.service);
  }
  if (const i32 rc = attach(question)) return rc;
  LgGroupEntry* rows;
  i32 count;
  if (const i32 rc = LgIClListLb(&rows, &count, question.group)) {
    TRACE_ERROR(u"%s: LgIClListLb (rc=%d)", kMe, rc);
    return rc;
  }
  LgGroupEntry* const row = std::find_if(rows, rows + count, [&](const LgGroupEntry& each) {
    return text_of(each.name) == question.group;
  });
  if (row == rows + count) {
    TRACE(2, u"%s: group <%s> not found in favorite list\n", kMe, question.group);
    return fail(kMe, LGEGRPNOTFOUND, question.group);
  }

  LgGroupEntry entry = std::move(*row);
  entry.used = true;
  entry.version = question.version;
  entry.service_number = question.service_number;
  if (!(entry.host = copy_of(kMe, question.host))) return LGENOMEM;
  if (question.is_routed() && !(entry.routed_service = copy_of(kMe, question.service)))
    return LGENOMEM;
  if (entry.group_id > 0 && entry.timeout > 0 && entry.logons_left > 0) {
    if (const i32 rc = read_members(question, entry)) return rc;
  }
  *stored = &(table()[LgIGetEntry(question.now)] = std::move(entry));
  return 0;
}

// ---- Choosing --------------------------------------------------------------------------------
// For a group that was read for an unprotected logon.
i32 complete_qap_names(const Question& question, const LgGroupEntry& entry) {
  bool is_attached = false;
  for (LgServerLbRec& server : members_of(entry)) {
    if (server.qap_state != LG_QAP_NOT_ASKED) continue;
    if (const i32 rc = std::exchange(is_attached, true) ? 0 : attach(question)) return rc;
    TRACE(2, u"%s: reread qapname %s\n", kMe, server.name);
    if (const i32 rc = ask_for_qap_name(server)) return rc;
    if (server.qap_state == LG_QAP_FOUND) {
      TRACE(2, u"%s: %s qapname=%s\n", kMe, server.name, server.qap_name);
    } else {
      TRACE(2, u"%s: %s no qapname\n", kMe, server.name);
    }
  }
  return 0;
}

LgServerLbRec* best_member(const Question& question, const LgGroupEntry& entry) {
  if (entry.member_count == 0) return nullptr;
  TRACE(2,
        is_round_robin(entry.favourite_type) ? u"%s: use round robin algorithm\n"
                                             : u"%s: use best of algorithm\n",
        kMe);
  const LgServerFilter accepts = question.version >= 0 ? hooks.accepts_server.function : nullptr;
  LgServerLbRec* best = nullptr;
  for (LgServerLbRec& server : members_of(entry)) {
    if (question.wants_qap && !question.wants_entry && server.qap_state == LG_QAP_NONE) continue;
    TRACE(3, u"%s: %s : group=%s qual=%d delta=%d\n", kMe, server.name,
          MaskText(server.groups()).text, server.quality(), server.delta());
    if (server.quality() <= (best != nullptr ? best->quality() : INT32_MIN)) continue;
    if (accepts == nullptr || accepts(&server, question.version, question.argument)) best = &server;
  }
  return best;
}

void lower_quality(LgServerLbRec& server) {
  i32& delta = server.delta();
  if (delta == 0) {
    delta = server.quality() / 10;
    if (delta == 0) delta = 1;  // else this server would get every logon
    TRACE(2, u"%s: delta quality = 0, adjust =%d\n", kMe, delta);
  }
  if (delta > 0) {
    delta = -delta;
    TRACE(2, u"%s: delta quality < 0, adjust =%d\n", kMe, delta);
  }
  const auto lowered = static_cast<i32>(std::max<i64>(i64{server.quality()} + delta, INT32_MIN));
  TRACE(2, u"%s: found %s , old qual=%d new qual=%d\n", kMe, server.name, server.quality(),
        lowered);
  server.quality() = lowered;
}

void take_member(const Question& question, LgServerLbRec& server, Choice& choice) {
  constexpr TextView kAddressMark = u"IP=";
  lower_quality(server);
  choice.is_balanced = true;
  choice.port = port_of(server.port);
  set_text(choice.name, server.name);
  set_text(choice.address, server.address);
  if (question.wants_qap) set_text(choice.qap_name, server.qap_name);
  const TextView text = server.has_alternative ? server.alternative : u"";
  if (const std::size_t mark = text.find(kAddressMark); mark != TextView::npos) {
    const TextView rest = text.substr(mark + kAddressMark.size());
    const TextView other = without_trailing_blanks(rest.substr(0, rest.find(u',')));
    if (!is_plain_host(other) || other.size() >= kLgAddressUnits) {
      TRACE_ERROR(u"%s: ignore address of %s, which is no host", kMe, server.name);
      return;
    }
    set_text(choice.address, other);
    TRACE(2, u"%s: replace %s with %s\n", kMe, server.address, choice.address);
  }
}

// LGENOQAPACTIVEG comes with all of the choice but its Qap name.
i32 take_favourite(const Question& question, const LgGroupEntry& entry, Choice& choice) {
  const LgFavouriteFilter accepts =
      question.version >= 0 ? hooks.accepts_favourite.function : nullptr;
  if (accepts != nullptr &&
      !accepts(entry.address, entry.port, question.version, question.argument))
    return fail(kMe, LGENOSERVER);
  if (question.wants_qap) {
    if (const i32 rc = attach(question)) return rc;
    if (const i32 rc = ask_for_qap_name(entry.address, entry.port, choice.qap_name)) return rc;
  }
  choice.port = port_of(entry.port);
  set_text(choice.address, entry.address);
  if (question.wants_name) {
    const VEM_UC* name = nullptr;
    const LgNameHook hook = hooks.server_name.function;
    const i32 rc = hook != nullptr
                       ? hook(entry.address, entry.port, &name)
                       : LgAdrPortToName(nullptr, nullptr, entry.address, entry.port, &name);
    if (rc == 0) set_text(choice.name, text_or_empty(name));
  }
  const bool lacks_qap_name = question.wants_qap && choice.qap_name[0] == 0;
  return lacks_qap_name ? fail(kMe, LGENOQAPACTIVEG, question.group) : 0;
}

// Answers whether the entry serves another choice.
bool count_logon(const Question& question, LgGroupEntry& entry, Choice& choice) {
  TRACE(2, u"%s: #logon_reread = %d\n", kMe, entry.logons_left);
  --entry.logons_left;
  entry.last_use = question.now;
  if (question.wants_entry) {
    choice.entry = &entry;
  } else if (entry.logons_left < 1) {
    TRACE(2, u"%s: #logon (%d) reached, force reread (next time)\n", kMe, entry.logons_per_read);
    return false;
  }
  return true;
}

void trace_choice(const LgGroupEntry& entry, const Choice& choice) {
  TRACE(2, u"%s: group=%s: addr=%s serv=%d release=%s\n", kMe, entry.name, entry.address,
        port_of(entry.port), entry.release);
  if (choice.is_balanced) TRACE(2, u"%s: lb=ACTIVE name=%s\n", kMe, choice.name);
  if (choice.qap_name[0] != 0) TRACE(2, u"%s: qapname=%s\n", kMe, choice.qap_name);
}

i32 choose_in_group(const Question& question, Choice& choice) {
  LgGroupEntry* entry = stored_group(question);
  if (const i32 rc = entry == nullptr ? read_group(question, &entry) : 0) return rc;
  if (const i32 rc = question.wants_qap ? complete_qap_names(question, *entry) : 0) return rc;

  i32 rc = 0;
  bool is_kept = false;  // a favourite never is: it may be another the next time
  if (LgServerLbRec* const server = best_member(question, *entry)) {
    take_member(question, *server, choice);
    is_kept = count_logon(question, *entry, choice);
  } else {
    rc = take_favourite(question, *entry, choice);
  }
  if (rc == 0 || rc == LGENOQAPACTIVEG) {
    set_text(choice.release, entry->release);
    trace_choice(*entry, choice);
  }
  if (!is_kept) release_entry(*entry);
  return rc;
}

// ---- The message server's own choice ---------------------------------------------------------
i32 fail_next_logon(const VEM_UC* me, const Question& question, i32 protocol, i32 rc) {
  if (rc == MSOP_NOTSET) {
    TRACE(2, u"%s: no server with %s connected to message server (%s/%s)\n", me,
          CodeName(MsLogonText, protocol).text, shown_host(question.host), question.service);
    return fail(me, LGENOSERVER);
  }
  if (rc == MSOP_UNKNOWN_CLIENT || rc == MSOP_UNKNOWN_OPCODE) {
    TRACE(2, u"%s: message server (%s/%s) doesn't support special logon group (%s)\n", me,
          shown_host(question.host), question.service, kAnyGroup);
    return fail(me, LGEGRPNOTFOUND, kAnyGroup);
  }
  TRACE(2, u"%s: message server (%s/%s) returns error (%s)\n", me, shown_host(question.host),
        question.service, CodeName(MsErrorText, rc).text);
  if (rc > 0) return fail(me, fail_in_client(rc), CodeName(MsErrorText, rc).text);
  return fail_to_ask(me, u"MsGetNextLogon", rc);  // what the client has recorded stays
}

i32 LgIGetNextLogon(const Question& question, Choice& choice) {
  const VEM_UC* const me = u"LgIGetNextLogon";
  const i32 protocol = question.wants_qap ? MS_LOGON_DIAGS : MS_LOGON_DIAG;
  u32 address = 0;
  if (const i32 rc = MsGetNextLogon(protocol, nullptr, 0, &address, &choice.port, nullptr, 0, true,
                                    timeout())) {
    return fail_next_logon(me, question, protocol, rc);
  }
  if (question.wants_release) {
    VEM_UC release[101] = {};
    MsGetProfileValue(u"VEM_RELEASE", release);
    set_text(choice.release, release);
  }
  set_text(choice.address, network::AddressText(address).text);
  TRACE(2, u"%s: group=%s, addr=%s serv=%d release=%s\n", me, kAnyGroup, choice.address,
        choice.port, choice.release);
  if (!question.wants_qap) return 0;

  VEM_UC port[8];
  sprintfU16(port, u"%d", choice.port);
  const VEM_UC* qap_name = nullptr;
  if (const i32 rc = LgIGetQapname(&qap_name, choice.address, port);
      rc != 0 || text_or_empty(qap_name).empty()) {
    TRACE(2, u"%s: LgIGetQapname failed (%d)\n", me, rc);
    return is_unanswered(rc) ? fail_to_ask(me, u"LgIGetQapname", rc)
                             : fail(me, LGENOQAPACTIVEG, kAnyGroup);
  }
  set_text(choice.qap_name, text_or_empty(qap_name));
  TRACE(2, u"%s: qapname = %s\n", me, choice.qap_name);
  return 0;
}

i32 choose(const Question& question, Choice& choice) {
  TRACE(2, u"%s: %s/%s/%s%s\n", kMe, shown_host(question.host), question.service, question.group,
        question.wants_qap ? u" (with QAP)" : u"");
  if (TextView(question.group) != kAnyGroup) return choose_in_group(question, choice);
  TRACE(2, u"%s: use special logon group %s\n", kMe, kAnyGroup);
  const i32 rc = attach(question);
  return rc != 0 ? rc : LgIGetNextLogon(question, choice);
}

void deliver(TextView text, VEM_UC* buffer) {
  if (buffer != nullptr) *std::ranges::copy(text, buffer).out = 0;
}

}  // namespace

i32 LgGroup(const VEM_UC* host, const VEM_UC* service, const VEM_UC* group, VEM_UC* address,
            u16* port, VEM_UC* release, bool* is_balanced, VEM_UC* name) {
  return LgGroupV(host, service, group, kLgAnyVersion, 0, address, port, release, is_balanced,
                  name);
}

i32 LgGroupQap(const VEM_UC* host, const VEM_UC* service, const VEM_UC* group, VEM_UC* address,
               u16* port, VEM_UC* release, VEM_UC* qap_name, bool* is_balanced, VEM_UC* name) {
  return LgGroupQapV(host, service, group, kLgAnyVersion, 0, address, port, release, qap_name,
                     is_balanced, name);
}

bool LgIsStored(const VEM_UC* host, const VEM_UC* service, const VEM_UC* group, bool wants_qap) {
  Question question = {.host = host,
                       .service = service,
                       .group = group,
                       .version = kLgAnyVersion,
                       .now = platform::wall_clock_seconds()};
  // A failure is left to the choice, which tells it.
  if (question.is_routed() ? find_service_number(question)
                           : NiServToNo(service, &question.service_number)) {
    return false;
  }
  const auto lacks_qap_name = [](const LgServerLbRec& server) {
    return server.qap_state == LG_QAP_NOT_ASKED;
  };
  return std::ranges::any_of(table(), [&](const LgGroupEntry& entry) {
    return holds(entry, question) && !has_expired(entry, question.now) &&
           !(wants_qap && std::ranges::any_of(members_of(entry), lacks_qap_name));
  });
}

i32 LgGroupV(const VEM_UC* host, const VEM_UC* service, const VEM_UC* group, i32 version,
             u32 argument, VEM_UC* address, u16* port, VEM_UC* release, bool* is_balanced,
             VEM_UC* name) {
  if (const i32 rc =
          require(u"LgGroup",
                  {{group, u"group = NULL"}, {address, u"addr = NULL"}, {port, u"port = NULL"}}))
    return rc;
  return LgIGroup(host, service, group, address, port, release, nullptr, is_balanced, name, nullptr,
                  version, argument);
}

i32 LgGroupQapV(const VEM_UC* host, const VEM_UC* service, const VEM_UC* group, i32 version,
                u32 argument, VEM_UC* address, u16* port, VEM_UC* release, VEM_UC* qap_name,
                bool* is_balanced, VEM_UC* name) {
  if (const i32 rc = require(u"LgGroupQap", {{group, u"group = NULL"},
                                             {qap_name, u"qapname = NULL"},
                                             {address, u"addr = NULL"},
                                             {port, u"port = NULL"}}))
    return rc;
  return LgIGroup(host, service, group, address, port, release, qap_name, is_balanced, name,
                  nullptr, version, argument);
}

i32 LgGroupNoChk(const VEM_UC* host, const VEM_UC* service, const VEM_UC* group, VEM_UC* address,
                 u16* port, VEM_UC* release, VEM_UC* qap_name, bool* is_balanced, VEM_UC* name,
                 LgGroupEntry** entry) {
  return LgIGroup(host, service, group, address, port, release, qap_name, is_balanced, name, entry,
                  kLgAnyVersion, 0);
}

i32 LgIGroup(const VEM_UC* host, const VEM_UC* service, const VEM_UC* group, VEM_UC* address,
             u16* port, VEM_UC* release, VEM_UC* qap_name, bool* is_balanced, VEM_UC* name,
             LgGroupEntry** entry, i32 version, u32 argument) {
  if (entry != nullptr) *entry = nullptr;
  if (const i32 rc = require(
          kMe, {{group, u"group = NULL"}, {service, u"msserv = NULL"}, {host, u"mshost = NULL"}}))
    return rc;
  Question question = {.host = host,
                       .service = service,
                       .group = group,
                       .version = version,
                       .argument = argument,
                       .wants_release = release != nullptr,
                       .wants_qap = qap_name != nullptr,
                       .wants_name = name != nullptr,
                       .wants_entry = entry != nullptr,
                       .now = platform::wall_clock_seconds()};
  if (const i32 rc = find_service_number(question)) return rc;
  Choice choice = {};
  const i32 rc = choose(question, choice);
  LgDetach();

  deliver(choice.address, address);
  deliver(choice.release, release);
  deliver(choice.qap_name, qap_name);
  deliver(choice.name, name);
  if (port != nullptr) *port = choice.port;
  if (is_balanced != nullptr) *is_balanced = choice.is_balanced;
  if (entry != nullptr) *entry = choice.entry;
  return rc;
}
