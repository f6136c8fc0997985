// Any bytes in any pieces, to a server that waits for a call or a client that waits for a reply:
// each receive ends, a failure says why, the head of a call reaches no parameter, and a second
// connection stays untouched. The first byte chooses side, tracing and handlers, the second the
// size of the pieces.

#include <cstdlib>

#include "core/container_reader.h"
#include "core/receive_loop.h"
#include "core/settings.h"
#include "core/test_drivers.h"
#include "core/varints.h"
#include "platform/test_folder.h"

struct ZopRecvDesc {
  bool in_head;
  bool careless;  // its handlers read what they like, and hide failures
};

namespace {

void require(bool condition) {
  if (!condition) std::abort();
}

GetCode read_data(ReceivedContainer& container) {
  u8 data[64];
  if (container.descriptor->careless) {
    zopget_read(container.handle, data, container.id % 16);
    container.skip = container.length % 2 != 0;
    return ZOPGET_OK;
  }
  const u32 kept = std::min<u32>(container.length, sizeof data);
  if (const GetCode failure = zopget_read(*container.connection, data, kept)) return failure;
  u32 number;
  for (const u8* next = data; next != nullptr;)
    next = zop_varint_get_ptr(next, data + kept, &number);
  return zopget_read(*container.connection, nullptr, container.length - kept);
}

GetCode read_parameter_data(ReceivedContainer& container) {
  require(!container.descriptor->in_head);
  if (container.id == kIdTableInfo) container.phase = kPhaseTableLines;
  if (container.id == kIdCutLine && container.length == 4) container.phase = kPhaseParameters;
  return read_data(container);
}

void start_library() {
  static const TestFolder folder;
  platform::set_environment("ZOP_TRACE_DIR", folder.path.c_str());
  platform::set_environment("ZOP_MAX_TRACE", "1000000");
  zop_settings.initialized = true;
  ReceiveHandlers& h = zop_receive_handlers;
  h.protocol_header = h.unicode_header = h.connect_data = h.sign_on = h.sign_on_mode = read_data;
  h.function_name = h.code_page_list = h.partner_flag = h.uuid = h.issued_ticket = h.xml =
      read_data;
  h.name = h.requested_parameter = h.parameter_type = h.value = h.mark = read_parameter_data;
  h.error_info = h.table_info = h.line = h.cut_line = h.used_length = read_parameter_data;
  h.compressed_piece = h.table_reference = h.delta = read_parameter_data;
}

bool says_why(GetCode result) {
  const LastError& last = zop_get_globals()->last;
  return result == ZOPGET_CLOSED || result == ZOPGET_BAD_PARAMETER || result == ZOPGET_MESSAGE ||
         (last.get_error == result && last.get_error_line != 0);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const u8* bytes, std::size_t size) {
  [[maybe_unused]] static const bool started = (start_library(), true);
  if (size < 3) return 0;
  const bool server = (bytes[0] & 1) != 0;
  const bool careless = (bytes[0] & 2) != 0;
  const bool traced = (bytes[0] & 0x80) != 0;

  ScriptedTransport bystander(64, kTypeRegistered);
  const ZOP_HANDLE other = bystander.accept();
  ScriptedTransport transport(256);
  const ZOP_HANDLE handle = server ? transport.accept() : transport.open();
  zop_get_cntl(handle)->traced = traced;
  transport.serve({bytes + 2, bytes + size}, bytes[1] + 1);

  ZopRecvDesc descriptor = {.in_head = server, .careless = careless};
  for (std::size_t receives = 0;; ++receives) {
    require(receives <= size);
    const GetCode result =
        ox_zopget(handle, descriptor.in_head ? kPhaseCallHead : kPhaseParameters, &descriptor);
    if (result != ZOPGET_OK && result != ZOPGET_CALL && result != ZOPGET_EXCEPTION &&
        result != ZOPGET_INTERRUPTED) {
      require(says_why(result));
      break;
    }
    descriptor.in_head = result == ZOPGET_CALL || (server && !descriptor.in_head);
  }
  require(zop_get_cntl(other) != nullptr && bystander.calls.size() == 1);
  return 0;
}
