#include "trace/error_record_block.h"

#include <atomic>
#include <new>

#include "base/threads.h"
#include "trace/hex_dump.h"

using namespace std::literals;

namespace {

constinit ThrKey thread_key = kNoKey;

// Asking for a value would create the key too, but without its destructor.
bool has_key() {
  if (std::atomic_ref(thread_key).load(std::memory_order_acquire) != kNoKey) return true;
  const int rc = ThrKeyGet(&thread_key, ErrThrFree);
  return rc == THR_ERR_OK || rc == THR_ERR_EXISTS;
}

}  // namespace

const VEM_UC* const kFieldLabels[ERR_FIELDS] = {u"",
                                                u"",
                                                u"ERROR",
                                                u"RC",
                                                u"COMPONENT",
                                                u"RELEASE",
                                                u"VERSION",
                                                u"MODULE",
                                                u"LINE",
                                                u"DETAIL",
                                                u"TIME",
                                                u"SYSTEM CALL",
                                                u"ERRNO",
                                                u"ERRNO TEXT",
                                                u"COUNTER",
                                                u"LOCATION",
                                                u"DESCR MSG NO",
                                                u"DESCR VARGS",
                                                u"DETAIL MSG NO",
                                                u"DETAIL VARGS",
                                                u""};

ErrThrBlk* ErrIGetThrBlk() {
  if (!has_key()) return nullptr;
  if (void* block = ThrKeyVarGet(&thread_key)) return static_cast<ErrThrBlk*>(block);

  auto* block = new (std::nothrow) ErrThrBlk;
  if (block != nullptr && ThrKeyVarSet(&thread_key, block) != THR_ERR_OK) {
    delete block;
    return nullptr;
  }
  return block;
}

void ErrThrFree(void* block) {
  if (block == nullptr && has_key()) block = ThrKeyVarGet(&thread_key);
  if (block == nullptr) return;
  ThrKeyVarSet(&thread_key, nullptr);

  auto* own = static_cast<ErrThrBlk*>(block);
  if (own->message_file != nullptr) std::fclose(own->message_file);
  delete own;
}

void ErrKeyDelete() { ThrKeyDel(&thread_key); }

RecordFields split_record(std::u16string_view record) {
  RecordFields fields;
  for (const VEM_UC*& text : fields.text) text = u"";
  for (fields.count = 0; fields.count < ERR_FIELDS; fields.count++) {
    const std::size_t end = record.find(u'\0');
    if (end == record.npos) break;
    fields.text[fields.count] = record.data();
    record.remove_prefix(end + 1);
  }
  return fields;
}

bool has_eyecatchers(std::u16string_view record) {
  return record.starts_with(u"*ERR*"sv) && record.ends_with(u"*ERR*\0"sv);
}

void ErrTrcBadInfo(const VEM_UC* record, u32 length, const VEM_UC* title) {
  if (DpTraceLevel == 0) return;
  trace::LineBracket bracket(2);
  DpTrc(DpTrcHandle, u"\n");
  DpTrcHex(DpTrcHandle, title, record, length * u32{sizeof(VEM_UC)}, DP_HEX_PLAIN);
  DpTrc(DpTrcHandle, u"\n");
}
