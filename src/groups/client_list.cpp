#include "groups/client_list.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "groups/administration_requests.h"
#include "groups/message_errors.h"
#include "groups/message_names.h"
#include "network/address_texts.h"
#include "text/fields.h"
#include "text/formatted_text.h"

using namespace message_server;

namespace {

constexpr VEM_UC kTraceModule[] = u"msxxi";
constexpr VEM_UC kName[] = u"MsIClientList";

constexpr i32 kClientVersion = 2;
constexpr i32 kVersionOfRequests = 100;  // above it: an old server has left the request's in place
constexpr MsOpRecord kRequest = {MS_SERVER_LST, 0, kVersionOfRequests + kClientVersion, 3};

// An entry begins with name, host and service; types, address, port and perhaps the state follow.
struct EntryLayout {
  i32 name;
  i32 host;
  i32 service;
  i32 length;
};
constexpr EntryLayout layout_of(i32 version) {
  return version == 1 ? EntryLayout{20, 20, 20, 67} : EntryLayout{40, 32, 20, 115};
}

// The latest list. Its memory only grows.
constinit struct {
  vem_msxxlist* records;
  i32 room;
  i32 count;
} clients = {};

i32 make_room(i32 records) {
  constexpr i32 kMostRecords = 1 << 16;  // an answer without end must not use up the memory
  if (records <= clients.room) return 0;
  const i32 bytes = records * i32{sizeof(vem_msxxlist)};
  void* const grown = records <= kMostRecords ? std::realloc(clients.records, bytes) : nullptr;
  if (grown == nullptr) return report_no_memory(bytes);
  clients.records = static_cast<vem_msxxlist*>(grown);
  clients.room = records;
  return 0;
}

i32 add_entries(FieldReader entries, i32 version, bool servers_only) {
  const i32 length = layout_of(version).length;
  TRACE(2, u"%s: list version = %d\n", kName, version);
  TRACE(2, u"%s: entry length = %d\n", kName, length);
  if (const i32 rc = make_room(clients.count + 1 + entries.length() / length); rc != 0) return rc;
  for (; entries.has(0, length); entries = entries.from(length)) {
    vem_msxxlist& record = clients.records[clients.count];
    if (MsConvMsxxlist(&record, kClientVersion, entries.data(), version) != 0) continue;
    if (record.types != 0 || !servers_only) ++clients.count;
  }
  return 0;
}

// From a server that does not know the request.
i32 read_old_list(const platform::Deadline& deadline, bool servers_only) {
  constexpr i32 kLongestWait = 10000;
  VEM_UC receiver[kMsNameLength];
  strcpy_blankpadU16(receiver, u"clientinfo", kMsNameLength);
  if (const i32 rc = MsSndName(nullptr, 0, receiver, {}, MS_ONE_WAY); rc != 0) {
    TRACE_ERROR(u"%s: MsSndName failed (rc=%s)", kName, Name(MsErrorText, rc).text);
    return detach_unless_answered(rc);
  }
  const i32 timeout =
      deadline.unlimited() ? kLongestWait : std::min(deadline.remaining_ms(), kLongestWait);
  Message answer;
  if (const i32 rc = receive_until(timeout, &answer); rc != 0) {
    TRACE_ERROR(u"%s: MsReceive failed (rc=%s)", kName, Name(MsErrorText, rc).text);
    return detach_with(rc);
  }
  return add_entries({answer.body, answer.length}, 1, servers_only);
}

i32 read_list(const platform::Deadline& deadline, bool servers_only) {
  for (;;) {
    Message answer;
    const i32 rc = await_answer(deadline, &answer,
                                [](const Message& m) { return is_reply_to(MS_SERVER_LST, m); });
    if (rc == MSEPARTNERUNKNOWN) return read_old_list(deadline, servers_only);
    if (rc != 0 && rc != MSEMOREDATA) {
      TRACE(1, u"%s: MsReceive failed (rc=%s)\n", kName, Name(MsErrorText, rc).text);
      return rc;
    }
    if (answer.length < kMsOpHeadLength)
      return detach_with(report_destroyed_message(answer.length));

    MsOpRecord head;
    std::memcpy(&head, answer.body, sizeof head);
    if (head.rc == 0) {
      const FieldReader entries = FieldReader(answer.body, answer.length).from(kMsOpHeadLength);
      const i32 version = head.version > kVersionOfRequests ? 1 : head.version;
      if (const i32 error = add_entries(entries, version, servers_only); error != 0)
        return detach_with(error);
    } else {
      TRACE(1, u"%s: opcode %s failed, reason %s\n", kName, Name(MsOpcodeText, head.opcode).text,
            Name(MsErrorText, head.rc).text);
    }
    if (rc == 0) return head.rc;
    if (deadline.timeout_ms() > 0 && deadline.remaining_ms() == 0) return detach_with(MSENOMSG);
  }
}

}  // namespace

i32 MsClientList(const vem_msxxlist** list, i32* count, i32 timeout, bool servers_only) {
  return MsIClientList(list, count, timeout, servers_only, nullptr, nullptr);
}

i32 MsIClientList(const vem_msxxlist** list, i32* count, i32 timeout, bool servers_only,
                  u8* request, i32* request_length) {
  deliver(list, nullptr);
  deliver(count, 0);
  if (request != nullptr && request_length != nullptr) {
    std::memcpy(request, &kRequest, sizeof kRequest);
    *request_length = sizeof kRequest;
    TRACE(2, u"%s: buffer filled\n", kName);
    return 0;
  }
  if (const i32 rc = MsClientListAsync(); rc != 0) return detach_unless_answered(rc);
  clients.count = 0;
  const i32 rc = read_list(timeout, servers_only);
  if (rc >= 0) {
    allow_for_servers(clients.count);
    deliver(list, clients.records);
    deliver(count, clients.count);
  }
  return rc;
}

i32 MsClientListBuf(u8* request, i32* request_length) {
  return MsIClientList(nullptr, nullptr, 0, false, request, request_length);
}

i32 MsClientListAsync() {
  const i32 rc = MsSndName(&kRequest, sizeof kRequest, kMsServerName, {}, MS_REQUEST);
  if (rc != 0) TRACE(1, u"%s: MsSndName failed (rc=%s)\n", kName, Name(MsErrorText, rc).text);
  return rc;
}

i32 MsConvMsxxlist(vem_msxxlist* record, i32 client_version, const u8* entry, i32 entry_version) {
  if (entry_version > client_version) {
    TRACE(1, u"%s : server version %d > client version %d\n", u"MsConvMsxxlist", entry_version,
          client_version);
    return -1;
  }
  if (entry_version != 1 && entry_version != 2) {
    TRACE(1, u"%s : unsupported server version %d\n", u"MsConvMsxxlist", entry_version);
    return -1;
  }
  const EntryLayout layout = layout_of(entry_version);
  const FieldReader fields(entry, layout.length);
  fields.padded_at(0, layout.name, record->name, std::size(record->name));
  fields.padded_at(layout.name, layout.host, record->host, std::size(record->host));
  fields.padded_at(layout.name + layout.host, layout.service, record->service,
                   std::size(record->service));
  const FieldReader numbers = fields.from(layout.name + layout.host + layout.service);
  record->types = numbers.u8_at(0);
  std::copy_n(numbers.data() + 1, 4, record->address_bytes);
  std::copy_n(numbers.data() + 5, 2, record->port_bytes);
  record->state = numbers.u8_at(7);  // beyond the end of version 1
  MsPrintClient(record);
  return 0;
}

void MsPrintClient(const vem_msxxlist* record) {
  if (!trace::is_on(2)) return;
  VEM_UC text[kMsClientTextUnits];
  MsIPrintClient(record, text, nullptr, kMsPrintToTrace, nullptr);
}

void MsIPrintClient(const vem_msxxlist* record, VEM_UC* text, i32* length, u32 mode,
                    const VEM_UC* prefix) {
  if (prefix == nullptr) prefix = u"";
  VEM_UC* end = text;
  end += sprintfU16(end, u"%sclient name       : %-20.20s\n", prefix, record->name);
  end += sprintfU16(end, u"%sclient host       : %-20.20s\n", prefix, record->host);
  end += sprintfU16(end, u"%sclient address    : %s\n", prefix,
                    network::AddressText(record->address()).text);
  end += sprintfU16(end, u"%sclient services   : %-20.20s\n", prefix, record->service);
  end += sprintfU16(end, u"%sclient port       : %d\n", prefix, record->port());
  end +=
      sprintfU16(end, u"%smessage types     : %s\n", prefix, Name(MsTypesText, record->types).text);
  end +=
      sprintfU16(end, u"%sstatus            : %s\n", prefix, Name(MsStateText, record->state).text);
  if (mode & kMsPrintLength) deliver(length, static_cast<i32>(end - text));
  if (mode & kMsPrintToTrace) TRACE(2, u"%s", text);
}

void message_server::free_client_list() { std::free(std::exchange(clients, {}).records); }
