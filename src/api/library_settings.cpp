// The switches of the whole process that a program can set (zop/settings.h).

#include <cstring>

#include "api/fatal_error_report.h"
#include "api/library_start_stop.h"
#include "api/service_hooks.h"
#include "call/table_deltas.h"
#include "compression/compressor_lock.h"
#include "core/last_error.h"
#include "core/playback_driver.h"
#include "core/trace_files.h"
#include "platform/notices.h"
#include "tables/tagged_storage.h"
#include "text/formatted_text.h"

namespace {

// One of the two buffers of ZopIoCtlU, which need not be aligned.
struct Buffer {
  void* bytes;
  i32 length;

  template <class T>
  bool is_exactly() const {
    return bytes != nullptr && length == sizeof(T);
  }
  template <class T>
  bool put(const T& value) const {
    if (bytes == nullptr || length < i32{sizeof value}) return false;
    std::memcpy(bytes, &value, sizeof value);
    return true;
  }
  bool take(SharedValue<u32>& setting) const {
    if (!is_exactly<u32>()) return false;
    u32 value;
    std::memcpy(&value, bytes, sizeof value);
    setting = value;
    return true;
  }
};

bool tell_outer_handle(ZOP_HANDLE handle, Buffer output) {
  const ZOP_HANDLE outer = ox_ZopPlaybackOrgHandle(handle);
  return outer != 0 && output.put(outer);
}

bool tell_memory_in_use(Buffer output) {
  struct {
    u32 blocks, most_blocks, bytes, most_bytes;
  } use;
  return output.is_exactly<decltype(use)>() &&
         rstg_stat(&use.blocks, &use.bytes, &use.most_blocks, &use.most_bytes) == 0 &&
         output.put(use);
}

bool set_compressor_lock(Buffer input) {
  if (input.length != sizeof(ZopCompressLockFunction)) return false;
  zop_compress_set_lock_function(reinterpret_cast<ZopCompressLockFunction>(input.bytes));
  return true;
}

ZOP_RC code_of(bool done) { return done ? ZOP_OK : ZOP_FAILURE; }

}  // namespace

void ZopSetTraceU(ZOP_HANDLE connection, int32_t level) {
  platform::announce_thread();
  zop_set_trace(connection, level);
}

void ZopEnvironmentU(const ZOP_ENV* environment) {
  ZopInitU();
  if (environment == nullptr) return;
  if (environment->error_hook != nullptr) zop_application_error_hook = environment->error_hook;
  if (environment->allocate != nullptr) rstg_set_allocator(environment->allocate);
}

ZOP_RC ZopSetSystemCodePageU(const VEM_UC* code_page) {
  const TextView text = text_or_empty(code_page);
  CodePage page = zop_settings.system_code_page;
  if (text.empty() || text.size() > page.size()) {
    ZOP_TRACE(0, u"\n\nZOP error> Invalid codepage for ZopSetSystemCodePage\n\n");
    return ZOP_INVALID_PARAMETER;
  }
  std::ranges::copy(text, page.begin());
  zop_settings.system_code_page = page;
  if (const auto hook = zop_service_hooks.code_page_changed) hook(code_page);
  ZOP_TRACE(0, u"\n\nZopSetSystemCodePage %s\n\n", code_page);
  return ZOP_OK;
}

void ZopSetParameterU(const VEM_UC* name, const VEM_UC* value) {
  if (text_or_empty(name) != u"zop_repl_char" || value == nullptr) return;
  i32 character = 0;
  if (sscanfU16(value, u"%d", &character) == 1) zop_settings.replacement_char = character;
}

ZOP_RC ZopIoCtlU(ZOP_HANDLE connection, uint32_t code, int32_t input_bytes, void* input,
                 int32_t output_bytes, void* output) {
  const CurrentConnection current(connection);
  if (output != nullptr && output_bytes > 0) std::memset(output, 0, output_bytes);
  const Buffer in = {input, input_bytes};
  const Buffer out = {output, output_bytes};
  switch (code) {
    case ZOP_IOCTL_FRONT_END_1:
    case ZOP_IOCTL_FRONT_END_2:
      if (zop_service_hooks.front_end_control == nullptr) return ZOP_CALL_NOT_SUPPORTED;
      return zop_service_hooks.front_end_control(connection, code, input_bytes, input, output_bytes,
                                                 output);
    case ZOP_IOCTL_IS_TRACED:
      return code_of(out.put(zop_is_trace_on(connection) ? 'X' : ' '));
    case ZOP_IOCTL_OUTER_HANDLE:
      return code_of(tell_outer_handle(connection, out));
    case ZOP_IOCTL_DELTA_COMPACTION:
      return code_of(in.take(delta_compaction));
    case ZOP_IOCTL_OBJECT_TRACE:
      return in.take(zop_service_hooks.object_trace_option) ? ZOP_OK : ZOP_CALL_NOT_SUPPORTED;
    case ZOP_IOCTL_MEMORY_IN_USE:
      return code_of(tell_memory_in_use(out));
    case ZOP_IOCTL_COMPRESSOR_LOCK:
      return code_of(set_compressor_lock(in));
    default:
      return zop_with_reason(u"ZopIoCtl", ZOP_CALL_NOT_SUPPORTED);
  }
}
