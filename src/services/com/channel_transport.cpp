#include "services/com/channel_transport.h"

#include <cstring>
#include <utility>

#include "api/service_hooks.h"
#include "core/code_page_files.h"
#include "core/connection_errors.h"
#include "core/connection_lifecycle.h"
#include "core/thread_block.h"
#include "core/trace_files.h"
#include "core/transport_drivers.h"
#include "core/transport_wait.h"
#include "platform/lock.h"
#include "services/com/com_objects.h"
#include "services/com/front_end_errors.h"
#include "tables/platform_description.h"
#include "tables/runtime_error.h"
#include "zop/settings.h"

namespace {

using namespace zop_com;

constexpr VEM_UC kModule[] = u"oxzopcom";

// What readers of traces know these failures by.
enum FailureLine : u32 {
  kNoChannel = 499,
  kNoInterface = 508,
  kOpenAsked = 641,
  kBadArgument = 699,
  kChannelThrew = 959,
};

i32 refuse(FailureLine line) {
  zop_report_io_error(ZOPIO_ERROR_VEMTEMU_ILLEGAL, kModule, line);
  return 1;
}

// From the accept to the close.
struct ChannelState {
  Reference<IVEMzopChannel> channel;
  u32 value = 0xFFFFFFFF;   // the program's, by ZopIoCtlU
  bool handed_out = false;  // the program has got the handle
};

ChannelState* state_of(ZopDriverBlock* block) { return static_cast<ChannelState*>(block->state); }

// ---- What the channel may call ------------------------------------------------------------------

// The channel may keep it beyond its connection, whose block then serves another.
class Callback final : public Counted<IVEMzopChannelCallback> {
 public:
  explicit Callback(const ZopCntl& connection) : connection_(ConnectionRef::of(connection)) {}

  HRESULT QueryInterface(const GUID& id, void** object) override {
    if (object == nullptr) return E_POINTER;
    *object = nullptr;
    if (id != IID_IUnknown && id != IID_IVEMzopChannelCallback) return E_NOINTERFACE;
    return hand_out<IVEMzopChannelCallback>(this, object);
  }

  ZOP_HANDLE GetHandle() override { return block() ? zop_drv_own_handle(block()) : 0; }
  i32 DriverState(u32 event) override {
    return block() && event <= kEventBroken ? ox_drvstate(block(), static_cast<i32>(event)) : 0;
  }
  i32 ResizeBuffer(u32 size) override { return block() ? zop_drv_resize_buffer(block(), size) : 1; }
  i32 PutData(const void* data, u32 length) override {
    return block() && data ? zop_drv_buffer_put(block(), data, length) : 1;
  }
  i32 IsTraceOn() override { return block() ? zop_drv_trace_on(block()) : 0; }

 private:
  ZopDriverBlock* block() const {
    ZopCntl* const connection = connection_.get();
    return connection != nullptr ? &connection->driver : nullptr;
  }

  const ConnectionRef connection_;
};

// ---- Calling the channel ------------------------------------------------------------------------

ChannelError take_error(IVEMZopTrZenuk* thrown) {
  static_assert(sizeof(ChannelError) == 548);
  const Reference<IVEMZopTrZenuk> exception(thrown);
  ChannelError copy = {};
  if (const ChannelError* const error = exception ? exception->GetError() : nullptr) {
    std::memcpy(&copy, error, std::min<std::size_t>(error->size, sizeof copy));
  }
  return copy;
}

thread_local constinit bool reporting = false;

// The report asks the channel for details, and that may throw again.
void report_exception() {
  if (std::exchange(reporting, true)) return;
  struct Report {
    ~Report() { reporting = false; }
  } report;
  zop_report_io_error(ZOPIO_ERROR_SYSERROR, kModule, kChannelThrew);
}

[[noreturn]] void translate(IVEMZopTrZenuk* thrown) {
  const ChannelError error = take_error(thrown);
  VEM_UC text[std::size(error.text) + 1];
  VEM_UC file[std::size(error.file) + 1];
  set_text(text, text_of(error.text));
  set_text(file, text_of(error.file));
  zop_trace_printf(u"%s, file %s, %d\n", text, file, error.line);
  report_exception();
  zop_throw_text(text);
}

template <class Operation>
i32 call(Operation operation) {
  try {
    return static_cast<i32>(operation());
  } catch (IVEMZopTrZenuk* thrown) {
    translate(thrown);
  }
}

// From another thread, which is about to end the connection. What the channel throws is no failure
// of that: the operation that it breaks off tells its own.
void break_off(i32 handle) {
  ZopDriverBlock* const block = zop_get_drvblock(static_cast<ZOP_HANDLE>(handle));
  const ChannelState* const state = block != nullptr ? state_of(block) : nullptr;
  if (state == nullptr) return;
  const auto channel = share(state->channel.get());
  try {
    channel->Abort();
  } catch (IVEMZopTrZenuk* thrown) {
    take_error(thrown);
  }
}

constexpr WaitKind kChannelWait = {break_off};

struct NoWait {
  explicit NoWait(const ZopDriverBlock&) {}
};
template <TransportWait::Direction kDirection>
struct PartnerWait : TransportWait {
  explicit PartnerWait(const ZopDriverBlock& block)
      : TransportWait(kDirection, &kChannelWait, static_cast<i32>(block.own_handle)) {}
};

// 1 after the close, which may also come in the middle of the operation.
template <auto kOperation, class Wait = NoWait, class... Arguments>
i32 forward(ZopDriverBlock* block, Arguments... arguments) {
  const ChannelState* const state = state_of(block);
  if (state == nullptr) return 1;
  const auto channel = share(state->channel.get());
  return call([&] {
    const Wait waiting(*block);
    return (*channel.*kOperation)(arguments...);
  });
}

template <auto kOperation, class... Arguments>
void tell(ZopDriverBlock* block, Arguments... arguments) {
  forward<kOperation>(block, arguments...);
}

i32 accept_channel(ZopDriverBlock* block, void* argument, u32 length) {
  Reference<IVEMzopChannel> channel;
  if (argument == nullptr || length < sizeof(IUnknown*) ||
      failed(query(*static_cast<IUnknown*>(argument), IID_IVEMzopChannel, &channel))) {
    return refuse(kBadArgument);
  }
  const auto callback = share<IVEMzopChannelCallback>(
      new (std::nothrow) Callback(*zop_get_cntl_any(block->own_handle)));
  block->state = callback ? new (std::nothrow) ChannelState{std::move(channel)} : nullptr;
  if (block->state == nullptr) {
    zop_report_io_error(ZOPIO_ERROR_NOMEM, kModule);
    return 1;
  }
  return forward<&IVEMzopChannel::Accept>(block, callback.get(), argument, length);
}

i32 read_channel(ZopDriverBlock* block, u8* buffer, u32 room, u32* received) {
  u32 length = *received = 0;  // nothing counts of a read that throws
  const i32 result = forward<&IVEMzopChannel::Read, PartnerWait<TransportWait::kReads>>(
      block, buffer, room, &length);
  *received = length;
  return result;
}

void close_channel(ZopDriverBlock* block) {
  const std::unique_ptr<ChannelState> state(state_of(block));
  block->state = nullptr;
  if (!state) return;
  const OthersTurn others(zop_get_cntl_any(block->own_handle));  // it may wait for their end
  try {
    call([&] { return state->channel->Close(); });
  } catch (const VEM_UC*) {
    // What a failed accept has left is closed by the thread's next open, or at the thread's end.
    if (state->handed_out) throw;
  }
}

u32 negotiate(ZopDriverBlock* block, u32 option, u32 value) {
  return static_cast<u32>(forward<&IVEMzopChannel::Handshake>(block, option, value));
}

// ---- The process as a front end -----------------------------------------------------------------

ZOP_RC control(ZOP_HANDLE handle, u32 code, i32 input_length, void* input, i32 output_length,
               void* output) {
  ZopCntl* const connection = zop_get_cntl(handle);
  if (connection == nullptr || connection->driver_id != kTypeChannel) return ZOP_FAILURE;
  ChannelState* const state = state_of(&connection->driver);
  if (state == nullptr) return ZOP_FAILURE;
  constexpr i32 kSize = sizeof state->value;
  if (code == ZOP_IOCTL_FRONT_END_1 && input != nullptr && input_length >= kSize) {
    std::memcpy(&state->value, input, kSize);
  } else if (code == ZOP_IOCTL_FRONT_END_2 && output != nullptr && output_length >= kSize) {
    std::memcpy(output, &state->value, kSize);
  } else {
    return ZOP_FAILURE;
  }
  return ZOP_OK;
}

constinit platform::Lock start_lock = {};
// With the work that it stands for.
constinit bool is_front_end GUARDED_BY(start_lock) = false;

}  // namespace

constinit const ZopDriver zop_com_ops = {
    .open = [](ZopCntl*, ZopOpenInfo*, ZopDriverBlock*,
               ZopOpenOptions*) { return refuse(kOpenAsked); },
    .accept = accept_channel,
    .write = forward<&IVEMzopChannel::Write, PartnerWait<TransportWait::kWrites>>,
    .read = read_channel,
    .flush_write = forward<&IVEMzopChannel::FlushWrite, PartnerWait<TransportWait::kWrites>>,
    .flush_read = forward<&IVEMzopChannel::FlushRead>,
    .close = close_channel,
    .wait = tell<&IVEMzopChannel::Wait>,
    .async_wait = tell<&IVEMzopChannel::AsyncWaitTest>,
    .abort = tell<&IVEMzopChannel::Abort>,
    .error_info = tell<&IVEMzopChannel::ErrorInfo>,
    .info = tell<&IVEMzopChannel::DriverInfo>,
    .option = negotiate,
};

void ox_zopcom_check_gui() {
  ZopInitU();
  const platform::LockGuard guard(start_lock);
  if (std::exchange(is_front_end, true)) return;
  zopio_register_driver(kTypeChannel, zop_com_ops);
  store_text(ox_GetSysFormat() + kInfoProgramKind.offset, kInfoProgramKind.length, u"DIRODI", u' ');
  ox_cnvchr_file_hook = ox_cnvstr_cdp;
  ox_zenukSetHandler(zop_com_error_box);
  zop_set_ioctl_hook(control);
}

ZOP_HANDLE ZopAcceptWithChannelU(zop_com::IUnknown* channel) {
  const CurrentConnection none(0);
  ox_zopcom_check_gui();
  const ZOP_ENV environment = {.error_hook = zop_throw_text};
  ZopEnvironmentU(&environment);
  if (Reference<IVEMzopChannel> found;
      channel == nullptr || failed(query(*channel, IID_IVEMzopChannel, &found))) {
    refuse(channel == nullptr ? kNoChannel : kNoInterface);
    return 0;
  }
  const ZOP_HANDLE handle = ox_zopaccept(kTypeChannel, channel, sizeof channel);
  ChannelState* const state = handle != 0 ? state_of(zop_get_drvblock(handle)) : nullptr;
  if (state != nullptr) state->handed_out = true;
  return zop_hand_out(handle);
}
