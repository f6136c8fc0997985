#include "gateway/conversation_table.h"

#include <atomic>
#include <cerrno>
#include <cstring>
#include <new>
#include <string_view>

#include "gateway/cpic_failures.h"
#include "gateway/cpic_setup.h"

using cpic::conv_proto_cs;
using platform::LockGuard;

namespace {

constexpr u64 kBlankId = 0x2020'2020'2020'2020;

// What other threads may know of an entry. A search reads only these, so it needs no lock, and they
// change only when a conversation begins or ends, under conv_proto_cs.
struct Label {
  std::atomic<u64> id = kBlankId;
  std::atomic<u32> resets = 0;
};

struct Table {
  i32 count;
  std::unique_ptr<Label[]> labels;
  std::unique_ptr<CpicConv[]> entries;
};
constinit std::atomic<Table*> table = nullptr;

struct ThreadRecord {
  bool is_made;
  CpicThreadGlob values;
};
constinit thread_local ThreadRecord thread_record = {};

u64 number_of(const u8* conversation_id) {
  u64 number;
  std::memcpy(&number, conversation_id, sizeof number);
  return number;
}

Label& label_at(i32 index) { return table.load()->labels[index]; }

void take_settings(CpicConv* conv) {
  const cpic::Settings& settings = cpic::settings;
  conv->connect_timeout = STIGetGlob()->connect_timeout;
  conv->buffer_state = settings.buffering.value_or(true) ? CPIC_BUFFER_EMPTY : CPIC_BUFFER_DISABLED;
  conv->trace_raw = settings.trace_raw.value_or(0);
  conv->trace_appchdr = settings.trace_appchdr.value_or(0);
}

CpicConv* take_free_entry() {
  const LockGuard guard(conv_proto_cs);
  for (i32 index = 0; CpicConv* conv = cpic::conversation_at(index); ++index) {
    if (conv->in_use != 0) continue;
    conv->in_use = 1;
    take_settings(conv);
    return conv;
  }
  return nullptr;
}

CpicConv* search(u64 id) {
  const Table* const all = table;
  if (all == nullptr || id == kBlankId) return nullptr;
  i32& last = STIGetGlob()->last_idx;
  if (last >= 0 && last < all->count && all->labels[last].id == id) {
    TRACE(3, u"%s: found conv without search\n", u"STISearchConv");
    return &all->entries[last];
  }
  for (i32 index = 0; index < all->count; ++index) {
    if (all->labels[index].id != id) continue;
    last = index;
    TRACE(3, u"%s: found conv after search (%d)\n", u"STISearchConv", index);
    return &all->entries[index];
  }
  return nullptr;
}

std::unique_ptr<VEM_UC[]> copy_of(std::u16string_view text) {
  std::unique_ptr<VEM_UC[]> copy(new (std::nothrow) VEM_UC[text.size() + 1]);
  if (copy != nullptr) copy[text.copy(copy.get(), text.size())] = 0;
  return copy;
}

void wipe_passwords(VEM_UC* route) {
  if (route != nullptr) wipe_bytes(route, std::u16string_view(route).size() * sizeof(VEM_UC));
}

bool passes_in_every_state(u8 function) {
  using namespace cpic_fn;
  return function == CMSRT || function == CM_QAPMODE ||
         (function >= CM_QAPNAME && function <= CM_ACLKEYTOQAPNAME);
}

bool may_follow(u8 interrupted, u8 function) {
  using namespace cpic_fn;
  return interrupted == CM_NO_FUNCTION || interrupted == CMRCV || function == interrupted ||
         function == CM_CANCEL || function == CMDEAL ||
         (function == CMSEND && interrupted == CM_VEM_SYNC);
}

u32 check_state(const u8* conversation_id, u8 function, CpicConv* conv) {
  constexpr VEM_UC kCall[] = u"STIR3LocCheckState";
  constexpr i32 kReceiveState = 4;  // as the standard counts
  if (passes_in_every_state(function)) return CM_OK;
  if (!may_follow(conv->interrupted_fn, function)) {
    TRACE(1, u"%s: continue with interrupted function %s instead of %s\n", kCall,
          cpic::Name(CpicFuncName, conv->interrupted_fn).text,
          cpic::Name(CpicFuncName, function).text);
    return CM_PRODUCT_SPECIFIC_ERROR;
  }
  if (conv->state != kStateAccepted || function == cpic_fn::CM_ACCPTP) return CM_OK;
  if (function == cpic_fn::CMRCV) {
    conv->state = kStateReceived;
    return CM_OK;
  }
  CPIC_LOG(u"S7E", kCall, u"state error", u"%2.2d%2.2d", function, kReceiveState);
  return cpic::wrong_state(conversation_id, cpic::Name(CpicFuncName, function).text, u"RECEIVE");
}

}  // namespace

CpicThreadGlob* STIGetGlob() {
  if (!thread_record.is_made) {
    thread_record = {
        true, {.connect_timeout = cpic::settings.connect_timeout, .timeout = -1, .last_idx = -1}};
  }
  return &thread_record.values;
}

void CpicThreadGlobFree(CpicThreadGlob*) { thread_record.is_made = false; }

u32 STIAllocConvMem(i32 count) {
  constexpr VEM_UC kCall[] = u"STIAllocConvMem";
  const LockGuard guard(conv_proto_cs);
  if (table != nullptr) {
    TRACE(2, u"%s: already allocated (%d)\n", kCall, cpic::conversation_count());
    return CM_OK;
  }
  try {
    const auto size = static_cast<std::size_t>(count);
    table = new Table{count, std::make_unique<Label[]>(size), std::make_unique<CpicConv[]>(size)};
    return CM_OK;
  } catch (const std::bad_alloc&) {
    return cpic::no_memory(CM_RESOURCE_FAILURE_NO_RETRY, u"malloc", count * sizeof(CpicConv));
  }
}

u32 VEM_CMMAXCONV(i32 count) {
  constexpr VEM_UC kCall[] = u"VEM_CMMAXCONV";
  if (table != nullptr) {
    TRACE(2, u"%s: already allocated\n", kCall);
    return CM_OK;
  }
  if (count < 0) {
    TRACE(1, u"%s: %d < 0\n", kCall, count);
    return CM_PARAMETER_ERROR;
  }
  const u32 code = STIAllocConvMem(count);
  if (code == CM_OK) {
    TRACE(2, u"%s: allocated %d conversation slots\n", kCall, count);
  } else {
    TRACE(1, u"%s: can't allocate memory for %d conversations\n", kCall, count);
  }
  return code;
}

u32 STINewConv(const VEM_UC* caller, i32* index) {
  std::unique_ptr<CpicQapData> qap_data(new (std::nothrow) CpicQapData);
  if (qap_data == nullptr) {
    CPIC_LOG(u"S71", caller, u"malloc qapdata failed", u"%3.3d", ENOMEM);
    return cpic::fail_in_call<C_NO_MEM>(CM_PRODUCT_SPECIFIC_ERROR, caller, ENOMEM,
                                        u32{sizeof(CpicQapData)});
  }
  CpicConv* const conv = take_free_entry();
  if (conv == nullptr) {
    CPIC_LOG(u"S8D", caller, u"max conv", u"%3.3d", cpic::conversation_count());
    return cpic::fail<C_MAX_CONV>(CM_PRODUCT_SPECIFIC_ERROR, cpic::conversation_count());
  }
  conv->qap_data = std::move(qap_data);
  cpic::set_buffer_state(caller, conv, conv->buffer_state);
  *index = STIGetGlob()->last_idx = cpic::index_of(conv);
  return CM_OK;
}

void STIInitConv(CpicConv* conv) {
  const LockGuard guard(conv_proto_cs);
  Label& label = label_at(cpic::index_of(conv));
  label.id = kBlankId;
  ++label.resets;
  wipe_passwords(conv->gwhost.get());
  *conv = {};
}

CpicConv* STISearchConv(const u8* conversation_id, u8 report) {
  CpicConv* const conv = search(number_of(conversation_id));
  if (conv == nullptr && report != 0) {
    const cpic::IdText id(conversation_id);
    CPIC_LOG(u"S98", u"STISearchConv", u"no conv", u"%8.8s", id.text);
    cpic::fail<C_NO_CONV>(CM_PARAMETER_ERROR, id.text);
  }
  return conv;
}

bool STICheckDupConv(const VEM_UC* gwhost, const VEM_UC* gwserv, const u8* conversation_id,
                     u8 report) {
  const LockGuard guard(conv_proto_cs);  // keeps the other entry's texts
  const CpicConv* const other = STISearchConv(conversation_id, 0);
  if (other == nullptr) return false;
  if (report == 0) {
    ErrClear();
    return true;
  }
  using cpic::HostText;
  cpic::fail<GW_DUPLICATE_CVID>(CM_DEALLOCATED_ABEND, cpic::IdText(conversation_id).text,
                                HostText(gwhost).text, HostText(gwserv).text,
                                HostText(other->gwhost.get()).text,
                                HostText(other->gwserv.get()).text);
  return true;
}

u32 STIR3LocCheckState(const u8* conversation_id, u8 function, CpicConv* conv, u32* rc) {
  return cpic::answer(rc, check_state(conversation_id, function, conv));
}

const VEM_UC* STIBufStateName(u32 state, VEM_UC* buffer) {
  static constexpr const VEM_UC* kNames[] = {u"BUFFER_DISABLED", u"BUFFER_EMPTY", u"BUFFER_DEACT",
                                             u"BUFFER_DATA2",    u"BUFFER_FLUSH", u"BUFFER_DATA"};
  return cpic::write_name(state < std::size(kNames) ? kNames[state] : nullptr, state, buffer);
}

namespace cpic {

i32 conversation_count() {
  const Table* const all = table;
  return all != nullptr ? all->count : -1;
}

CpicConv* conversation_at(i32 index) {
  return index >= 0 && index < conversation_count() ? &table.load()->entries[index] : nullptr;
}

i32 index_of(const CpicConv* conv) { return static_cast<i32>(conv - table.load()->entries.get()); }

i32 conversations_in_use() {
  const LockGuard guard(conv_proto_cs);
  i32 used = 0;
  for (i32 index = 0; const CpicConv* conv = conversation_at(index); ++index) used += conv->in_use;
  return used;
}

void free_conversation_table() { delete table.exchange(nullptr); }

bool claim_conversation_id(CpicConv* conv, const u8* conversation_id) {
  const u64 id = number_of(conversation_id);
  const LockGuard guard(conv_proto_cs);
  if (id == kBlankId || search(id) != nullptr) return false;
  std::memcpy(conv->convid, &id, sizeof id);
  label_at(index_of(conv)).id = id;
  return true;
}

u32 provide_buffer(CpicConv* conv) {
  if (conv->buffer != nullptr) return CM_OK;
  conv->buffer = make_secret_bytes(CpicConv::kBufferSize + CpicConv::kInboxSize);
  if (conv->buffer != nullptr) return CM_OK;
  return no_memory(CM_RESOURCE_FAILURE_NO_RETRY, u"malloc", CpicConv::kBufferSize);
}

u32 remember_gateway(CpicConv* conv, const VEM_UC* host, const VEM_UC* service) {
  const std::u16string_view host_text = host != nullptr ? host : u"";
  const LockGuard guard(conv_proto_cs);
  conv->gwhost = copy_of(host_text);
  conv->gwserv = copy_of(service != nullptr ? service : u"");
  if (conv->gwhost != nullptr && conv->gwserv != nullptr) return CM_OK;
  return no_memory(CM_RESOURCE_FAILURE_NO_RETRY, u"malloc", host_text.size() * sizeof(VEM_UC));
}

void set_buffer_state(const VEM_UC* caller, CpicConv* conv, u32 state) {
  conv->buffer_state = state;
  TRACE(2, u"%s: new buffer state = %s\n", caller, Name(STIBufStateName, state).text);
}

EntryWatch::EntryWatch(const CpicConv* conv)
    : index_(index_of(conv)), resets_(label_at(index_).resets) {}

bool EntryWatch::released() const {
  return index_ >= conversation_count() || label_at(index_).resets != resets_;
}

}  // namespace cpic
