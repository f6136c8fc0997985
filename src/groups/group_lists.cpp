#include "groups/group_lists.h"

#include <span>

#include "base/big_endian.h"
#include "groups/administration_executor.h"
#include "groups/logon_operations.h"
#include "groups/secure_names.h"
#include "groups/send_and_receive.h"
#include "network/address_texts.h"
#include "platform/lasting.h"
#include "text/formatted_text.h"
#include "text/record_texts.h"

using namespace logon_groups;
using named_value::kNameUnits, named_value::LgClassValue;

namespace {

constexpr VEM_UC kTraceModule[] = u"lgxx";

template <typename Row>
constinit platform::Lasting<std::unique_ptr<Row[]>> last_list;

// Null when memory is short.
template <typename Row>
Row* new_list(const VEM_UC* operation, i32 count) {
  last_list<Row>->reset();
  TRACE(2, u"%s: malloc %I64d bytes\n", operation, count * sizeof(Row));
  *last_list<Row> = zeroed_rows<Row>(operation, count);
  return last_list<Row>->get();
}

using NameOfCode = const VEM_UC* (*)(i32, VEM_UC*);

i32 fail_in(const VEM_UC* operation, const VEM_UC* call, NameOfCode name_of, i32 rc,
            const VEM_UC* detail = u"") {
  TRACE_ERROR(u"%s: %s (rc=%s)", operation, call, CodeName(name_of, rc).text);
  return fail(operation, LGEINTERN, detail);
}

constexpr VEM_UC kMalformed[] = u"malformed answer from message server";

// ---- Named values ----------------------------------------------------------------------------
// A block that is not sound counts as the answer, so that its reader reports it.
bool is_answer(const AdWireRec& question, const u8* message, i32 length) {
  if (!administration::is_block(message, length)) return false;
  const i32 records = (length - i32{sizeof(AdBlk)}) / i32{sizeof(AdWireRec)};
  for (i32 i = 0; i < records; ++i) {
    const AdWireRec record = administration::record_at(message, i);
    if (record.opcode != AD_SELFIDENT) return named_value::answers(question, record);
  }
  return true;
}

i32 exchange(const u8* request, i32 request_length, const u8** answer, i32* length) {
  const VEM_UC* const me = u"LgIGetAdm";
  if (const i32 rc = MsSndAdmin(request, request_length, {}))
    return fail_to_ask(me, u"MsSndAdmin", message_server::detach_unless_answered(rc));
  const AdWireRec question = administration::record_at(request, 0);
  const auto fits = [&](const message_server::Message& message) {
    return is_answer(question, message.body, message.length);
  };
  message_server::Message message;
  if (const i32 rc = message_server::await_whole_answer(timeout(), &message, fits))
    return fail_to_ask(me, u"MsReceive", rc);
  *answer = message.body;
  *length = message.length;
  return 0;
}

i32 ask(const VEM_UC* operation, const u8** block, i32* length, const VEM_UC* key,
        named_value::Type type) {
  const i32 rc = LgIGetAdm(block, length, key, type);
  if (rc != 0) TRACE_ERROR(u"%s: LgIGetAdm (rc=%s)", operation, CodeName(LgRcText, rc).text);
  return rc;
}

i32 read_value(const VEM_UC* operation, const VEM_UC* key, named_value::Type type,
               const AdRec** rec) {
  const u8* block;
  i32 length;
  if (const i32 rc = ask(operation, &block, &length, key, type)) return rc;
  u8 state = AD_FIRST;
  if (const i32 rc = AdReadRec(block, length, &state, rec))
    return fail_in(operation, u"AdReadRec", AdErrorText, rc, kMalformed);
  if (*rec == nullptr) return LGENOENT;
  if ((*rec)->error == 0) return 0;
  TRACE(2, u"%s: AdReadRec for key = %s (errno=%d)\n", operation, key, (*rec)->error);
  return LGENOENT;
}

struct NamedText {
  i32 read(const VEM_UC* operation, const AdRec& rec) {
    const i32 rc = AdtlStrgRspGetText(rec.body, &name, &name_max, &name_length, &value, &value_max,
                                      &value_length);
    return rc != 0 ? fail_in(operation, u"AdtlStrgRspGetText", AdStrgErrorText, rc, kMalformed) : 0;
  }

  const VEM_UC *name, *value;
  i32 name_max, name_length, value_max, value_length;
};

void trace_integers(const i32* values) {
  for (const i32 value : std::span(values, named_value::kIntegers))
    DpTrcBare(DpTrcHandle, u" [%d]", value);
}

// ---- Groups ----------------------------------------------------------------------------------
// Ends at the first result that is not 0.
template <typename Take>
i32 for_each_record(const VEM_UC* operation, const u8* block, i32 length, Take take) {
  for (u8 state = AD_FIRST; state != AD_LAST;) {
    const AdRec* rec;
    if (const i32 rc = AdReadRec(block, length, &state, &rec))
      return fail_in(operation, u"AdReadRec", AdErrorText, rc, kMalformed);
    if (const i32 rc = rec != nullptr ? take(*rec) : 0) return rc;
  }
  return 0;
}

constexpr i32 kSkipped = 1;

i32 fill(LgClassRec& row, const NamedText& text) {
  return LgIFillLgList(&row, text.name, text.name_length, text.value_max);
}
i32 fill(LgGroupEntry& row, const NamedText& text) {
  return LgIFillLgListLb(&row, text.name, text.name_length, text.value_max);
}

// 0 when the record holds a logon group.
i32 read_group(const VEM_UC* operation, i32 index, const AdRec& rec, NamedText* text) {
  if (rec.opcode != AD_KWB_STRG || rec.error != 0) {
    TRACE(2, u"%2d %2d %2d %2d %2d\n", index, rec.opcode, rec.serial, rec.executed, rec.error);
    return kSkipped;
  }
  const auto body = named_value::Body::of(rec.body);
  TRACE(2, u"%2d %2d %2d %2d %2d  |  %2d %2d %2d %2d\n", index, rec.opcode, rec.serial,
        rec.executed, rec.error, body.kind, body.name_length, body.value_offset, body.value_length);
  if (const i32 rc = text->read(operation, rec)) return rc;
  if (LgClassValue::begins(text->value)) return 0;
  TRACE(3, u"%s: eyecatcher destroyed\n", operation);
  return kSkipped;
}

template <typename Row>
i32 groups_of(const VEM_UC* operation, const u8* block, i32 length, Row** rows, i32* count) {
  *rows = nullptr;
  *count = 0;
  i32 values = 0;
  const auto count_value = [&](const AdRec& rec) {
    values += rec.error == 0;
    return 0;
  };
  if (const i32 rc = for_each_record(operation, block, length, count_value)) return rc;
  if (values == 0) {
    TRACE(2, u"%s: no entries in class list\n", operation);
    return 0;
  }
  *rows = new_list<Row>(operation, values);
  if (*rows == nullptr) return LGENOMEM;
  TRACE(2, u"R# Op S# Ex Er  |  Ty Nl Of Vl\n");
  TRACE(2, u"----------------+-------------\n");
  return for_each_record(operation, block, length, [&](const AdRec& rec) {
    NamedText text;
    i32 rc = read_group(operation, *count, rec, &text);
    if (rc == 0) rc = fill((*rows)[*count], text);
    *count += rc == 0;
    return rc == kSkipped ? 0 : rc;
  });
}

template <typename Row>
i32 read_groups(const VEM_UC* operation, Row** rows, i32* count, const VEM_UC* key) {
  *rows = nullptr;
  *count = 0;
  const u8* block;
  i32 length;
  const i32 rc = ask(operation, &block, &length, key, named_value::kText);
  return rc != 0 ? rc : groups_of(operation, block, length, rows, count);
}

i32 fill_favourite(const VEM_UC* operation, LgClassRec& row, TextView name, i32 value_max) {
  if (value_max < kNameUnits) {
    TRACE_ERROR(u"%s: ttotlen invalid (%d)", operation, value_max);
    return fail(operation, LGEINTERN);
  }
  TRACE(3, u"%s: name = >%.*s<\n", operation, static_cast<i32>(name.size()), name.data());
  const u32 length = set_text(row.name, without_trailing_blanks(name.substr(0, kNameUnits)));
  TRACE(3, u"%s: name(%d) = >%s<\n", operation, length, row.name);

  const LgClassValue value = LgClassValue::of(name.data() + kNameUnits);
  if (value.version != 1 && value.version != 2) {
    TRACE(2, u"%s: unknown version %d (ignore group %s)\n", operation, value.version, row.name);
    return kSkipped;
  }
  set_text(row.address, network::AddressText(std::bit_cast<u32>(value.address)).text);
  sprintfU16(row.port, u"%d", get16(value.port));
  set_text(row.release, up_to_blank(text_of(value.release)));
  return 0;
}

// ---- Servers ---------------------------------------------------------------------------------
i32 read_clients(const VEM_UC* operation, LgListHook hook, const vem_msxxlist** clients,
                 i32* count) {
  if (hook == nullptr) {
    const i32 rc = MsClientList(clients, count, timeout(), true);
    return rc != 0 ? fail_to_ask(operation, u"MsClientList", rc) : 0;
  }
  const i32 rc = hook(clients, count);
  if (rc == 0) return 0;
  TRACE_ERROR(u"%s: %s (rc=%s)", operation, hooks.client_list.name, CodeName(MsErrorText, rc).text);
  return fail_in_client(rc);
}

template <typename Row>
i32 read_servers(const VEM_UC* operation, Row** rows, i32* count, LgListHook hook = nullptr) {
  *rows = nullptr;
  *count = 0;
  const vem_msxxlist* clients = nullptr;
  i32 servers = 0;
  if (const i32 rc = read_clients(operation, hook, &clients, &servers)) return rc;
  if (servers == 0) {
    TRACE(2, u"%s: no entries in applserv list\n", operation);
    return 0;
  }
  *rows = new_list<Row>(operation, servers);
  if (*rows == nullptr) return LGENOMEM;
  for (; *count < servers; ++*count) LgIDumpServer(*rows + *count, clients + *count);
  return 0;
}

template <typename Row>
i32 read_probed_servers(const VEM_UC* operation, Row** rows, i32* count) {
  const i32 rc = read_servers(operation, rows, count);
  for (i32 i = 0; probes_j2ee() && i < *count && LgIGetJ2eeInfo(*rows + i);) ++i;
  return rc;
}

i32 read_load(LgServerLbRec& server) {
  const i32 rc = LgGetInteger(nullptr, nullptr, server.name, server.load.data());
  if (rc == 0 && trace::is_on(2)) {
    const trace::LineBracket line(2);
    DpTrc(DpTrcHandle, u"%s: %s", u"LgIAsListLb", server.name);
    trace_integers(server.load.data());
    DpTrcBare(DpTrcHandle, server.groups() != 0 ? u" (id=%s)\n" : u"\n",
              MaskText(server.groups()).text);
  }
  return rc;
}

i32 read_alternative(LgServerLbRec& server) {
  const i32 rc = LgGetShortText(nullptr, nullptr, server.name, server.alternative);
  server.has_alternative = rc == 0;
  if (rc == 0) TRACE(2, u"%s: %s (%s)\n", u"LgIAsListLb", server.name, server.alternative);
  return rc;
}

template <typename Server, typename Group>
i32 read_both(const VEM_UC* operation, const VEM_UC* host, const VEM_UC* service,
              i32 (*list_servers)(Server**, i32*), Server** servers, i32* server_count,
              i32 (*list_groups)(Group**, i32*, const VEM_UC*), Group** groups, i32* group_count) {
  if (server_count != nullptr) *server_count = 0;
  if (group_count != nullptr) *group_count = 0;
  const Attachment attachment(operation, host, service);
  if (attachment.rc != 0) return attachment.rc;
  if (servers != nullptr) {
    if (server_count == nullptr) return fail(operation, LGEINVAL, u"&ascount = NULL");
    if (const i32 rc = list_servers(servers, server_count)) return rc;
  }
  if (groups == nullptr) return 0;
  if (group_count == nullptr) return fail(operation, LGEINVAL, u"&clcount = NULL");
  return list_groups(groups, group_count, nullptr);
}

}  // namespace

i32 LgApplSrvInfo(const VEM_UC* host, const VEM_UC* service, LgServerRec** servers,
                  i32* server_count, LgClassRec** groups, i32* group_count) {
  return read_both(u"LgApplSrvInfo", host, service, LgIAsList, servers, server_count, LgIClList,
                   groups, group_count);
}

i32 LgApplSrvInfoWithQap(const VEM_UC* host, const VEM_UC* service, LgServerQapRec** servers,
                         i32* server_count, LgClassQapRec** groups, i32* group_count) {
  return read_both(u"LgApplSrvInfoWithQap", host, service, LgIAsListQap, servers, server_count,
                   LgIClListQap, groups, group_count);
}

i32 LgIFreeLists() {
  last_list<LgServerRec>->reset();
  last_list<LgServerQapRec>->reset();
  last_list<LgClassRec>->reset();
  last_list<LgClassQapRec>->reset();
  return 0;
}

void logon_groups::free_all_lists() {
  LgIFreeLists();
  last_list<LgServerLbRec>->reset();
  last_list<LgGroupEntry>->reset();
}

i32 LgGetInteger(const VEM_UC* host, const VEM_UC* service, const VEM_UC* key, i32* values) {
  const VEM_UC* const me = u"LgGetInteger";
  if (const i32 rc = require(me, {{key, u"key = NULL"}, {values, u"intg = NULL"}})) return rc;
  const Attachment attachment(me, host, service);
  if (attachment.rc != 0) return attachment.rc;
  const AdRec* rec;
  if (const i32 rc = read_value(me, key, named_value::kInteger, &rec)) return rc;
  const VEM_UC* name;
  i32 name_max, name_length;
  if (const i32 rc = AdtlStrgRspGetIntg(rec->body, &name, &name_max, &name_length, values)) {
    return fail_in(me, u"AdtlStrgRspGetIntg", AdStrgErrorText, rc, kMalformed);
  }
  if (trace::is_on(2)) {
    const trace::LineBracket line(2);
    DpTrc(DpTrcHandle, u"%s: AdtlStrgRspGetIntg %s =", me, key);
    trace_integers(values);
    DpTrcBare(DpTrcHandle, u"\n");
  }
  return 0;
}

i32 LgGetShortText(const VEM_UC* host, const VEM_UC* service, const VEM_UC* key, VEM_UC* text) {
  const VEM_UC* const me = u"LgGetShortText";
  if (const i32 rc = require(me, {{key, u"key = NULL"}, {text, u"text = NULL"}})) return rc;
  const Attachment attachment(me, host, service);
  if (attachment.rc != 0) return attachment.rc;
  const AdRec* rec;
  if (const i32 rc = read_value(me, key, named_value::kText, &rec)) return rc;
  NamedText answer;
  if (const i32 rc = answer.read(me, *rec)) return rc;
  *std::copy_n(answer.value, answer.value_length, text) = 0;
  TRACE(2, u"%s: AdtlStrgRspGetText %s = %s\n", me, key, text);
  return 0;
}

i32 LgIGetAdm(const u8** block, i32* length, const VEM_UC* key, named_value::Type mode) {
  const VEM_UC* const me = u"LgIGetAdm";
  AdRec rec = {.opcode = AD_KWB_STRG};
  VEM_UC name[kNameUnits];
  set_padded(name, text_or_empty(key));
  if (mode == named_value::kText) {
    key != nullptr ? AdtlStrgBldRqReadText(rec.body, name) : AdtlStrgBldRqReadallText(rec.body);
  } else if (mode == named_value::kInteger) {
    key != nullptr ? AdtlStrgBldRqReadIntg(rec.body, name) : AdtlStrgBldRqReadallIntg(rec.body);
  } else {
    TRACE_ERROR(u"%s: wrong mode (%d)", me, mode);
    return fail(me, LGEINTERN);
  }
  u8* request;
  i32 request_length;
  AdWriteRec(&rec, AD_FIRST, &request, &request_length);  // a first record always has room
  if (hooks.client_list.function == nullptr)
    return exchange(request, request_length, block, length);

  u8* answer = nullptr;
  const i32 rc = AdExecBlk(request, request_length, &answer, length);
  *block = answer;
  return rc != 0 ? fail_in(me, u"AdExecBlkConv", AdErrorText, rc) : 0;
}

i32 LgIClList(LgClassRec** rows, i32* count, const VEM_UC* key) {
  return read_groups(u"LgIClList", rows, count, key);
}

i32 LgIClListLb(LgGroupEntry** rows, i32* count, const VEM_UC* key) {
  return read_groups(u"LgIClListLb", rows, count, key);
}

i32 LgIClListQap(LgClassQapRec** rows, i32* count, const VEM_UC* key) {
  if (const i32 rc = read_groups(u"LgIClListQap", rows, count, key)) return rc;
  for (LgClassQapRec& group : std::span(*rows, *count)) {
    const VEM_UC* name = nullptr;
    if (LgAdrToQapName(nullptr, nullptr, nullptr, group.address, group.port, &name) == 0)
      set_text(group.qap_name, text_or_empty(name));
  }
  return 0;
}

i32 LgClListBuf(LgClassRec** rows, i32* count, const u8* block, i32 length) {
  return groups_of(u"LgClListBuf", block, length, rows, count);
}

i32 LgIFillLgList(LgClassRec* row, const VEM_UC* name, i32 name_length, i32 value_max) {
  if (const i32 rc = fill_favourite(u"LgIFillLgList", *row, TextView(name, name_length), value_max))
    return rc;
  TRACE(2, u"[%d] [%s] [%s] [%s] [%s]\n", LgClassValue::of(name + kNameUnits).version, row->name,
        row->address, row->port, row->release);
  return 0;
}

i32 LgIFillLgListLb(LgGroupEntry* row, const VEM_UC* name, i32 name_length, i32 value_max) {
  *row = {};
  row->version = kLgAnyVersion;
  if (const i32 rc =
          fill_favourite(u"LgIFillLgListLb", *row, TextView(name, name_length), value_max))
    return rc;
  const LgClassValue value = LgClassValue::of(name + kNameUnits);
  if (value.version == 1) {
    TRACE(2, u"[%d] [%s] [%s] [%s] [%s]\n", value.version, row->name, row->address, row->port,
          row->release);
    return 0;
  }
  row->timeout = static_cast<i16>(get16(value.timeout));
  row->logons_left = row->logons_per_read = static_cast<i16>(get16(value.logons));
  row->group_id = value.group_id;
  row->favourite_type = value.favourite_type;
  TRACE(2, u"[%d] [%s] [%s] [%s] [%s] [%d] [%d] [%d] [%d]\n", value.version, row->name,
        row->address, row->port, row->release, row->group_id, row->favourite_type, row->timeout,
        row->logons_left);
  return 0;
}

i32 LgIAsList(LgServerRec** rows, i32* count) {
  return read_probed_servers(u"LgIAsList", rows, count);
}

i32 LgIAsListLb(LgServerLbRec** rows, i32* count) {
  if (const i32 rc = read_servers(u"LgIAsListLb", rows, count, hooks.client_list.function))
    return rc;
  for (const auto read : {read_load, read_alternative}) {
    for (LgServerLbRec& server : std::span(*rows, *count)) {
      if (const i32 rc = read(server); rc != 0 && rc != LGENOENT) return rc;
    }
  }
  return 0;
}

i32 LgIAsListQap(LgServerQapRec** rows, i32* count) {
  if (const i32 rc = read_probed_servers(u"LgIAsListQap", rows, count)) return rc;
  for (LgServerQapRec& server : std::span(*rows, *count)) {
    const VEM_UC* name = nullptr;
    if (LgApplSrvQapname(nullptr, nullptr, nullptr, server.name, &name) == 0)
      set_text(server.qap_name, text_or_empty(name));
  }
  return 0;
}

void LgIDumpServer(LgServerRec* row, const vem_msxxlist* client) {
  set_text(row->name, up_to_blank(text_of(client->name)));
  set_text(row->host, up_to_blank(text_of(client->host)));
  set_text(row->address, network::AddressText(client->address()).text);
  set_text(row->service, up_to_blank(text_of(client->service)));
  sprintfU16(row->port, u"%d", client->port());
  set_text(row->service_types, CodeName(MsTypesText, client->types).text);
  TRACE(2, u"[%s] [%s] [%s] [%s] [%s] [%s]\n", row->name, row->host, row->address, row->service,
        row->port, row->service_types);
}

bool LgIGetJ2eeInfo(LgServerRec* row) {
  const VEM_UC* const me = u"LgIGetJ2eeInfo";
  const i32 rc = MsGetLogonSnd(row->name, MS_LOGON_J2EE, nullptr, 0, nullptr, nullptr, nullptr, 0,
                               true, timeout());
  if (rc == 0) {
    const std::size_t used = text_of(row->service_types).size();
    snprintfTruncU16(row->service_types + used, std::size(row->service_types) - used, u"J2EE ");
    TRACE(2, u"%s: J2EE Engine found on %s\n", me, row->name);
  } else if (rc == MSOP_NOTSET) {
    TRACE(2, u"%s: no J2EE Engine on %s found\n", me, row->name);
  } else {
    TRACE(2, u"%s: function not supported by msg server, switch off query for J2EE Engine\n", me);
  }
  return rc == 0 || rc == MSOP_NOTSET;
}

void LgIBitString(u32 mask, VEM_UC* text) {
  for (; mask != 0; mask <<= 1, ++text) {
    if (mask >> 31) *text = u'1';
  }
}
