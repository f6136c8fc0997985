#include "core/transport_drivers.h"

#include <cstring>

#include "core/call_statistics.h"
#include "core/connection_buffer.h"
#include "core/connection_errors.h"
#include "core/connection_memory.h"
#include "core/connection_options.h"
#include "core/thread_block.h"
#include "core/trace_files.h"
#include "core/uuids.h"

namespace {

constexpr VEM_UC kTraceModule[] = u"oxzopio";

struct TypeDescription {
  const VEM_UC* name;
  bool layout_variant;
  bool wide_area;
  bool names_conversations;
  bool tells_own_name;
  bool is_channel;
};
// clang-format off
constexpr TypeDescription kTypes[] = {
    // name  layout wide   names  tells  channel
    {u"EXT", true,  false, true,  true,  false},  // kTypeGateway
    {u"TST", true,  false, true,  false, false},
    {u"SNA", false, false, true,  true,  false},  // kTypeSna
    {u"INT", false, false, true,  false, false},
    {u"Y/5", false, false, true,  false, false},
    {u"TCP", false, false, true,  false, false},
    {u"QUE", true,  false, true,  false, false},
    {u"XAB", false, true,  false, false, false},  // kTypeXab
    {u"GUI", false, true,  false, false, false},  // kTypeFrontEnd
    {u"DIA", true,  false, true,  false, false},
    {u"PBK", true,  false, true,  false, false},  // kTypePlayback
    {u"ASY", false, false, true,  false, false},  // kTypeAsynchronous
    {u"REG", true,  false, true,  true,  false},  // kTypeRegistered
    {u"GUI", true,  true,  false, false, true},   // kTypeChannel
    {u"BCK", false, false, true,  false, false},
    {u"ADO", true,  true,  true,  false, false},  // kTypeAdo
    {u"SHM", true,  false, true,  true,  false},  // kTypeSharedMemory
    {u"GUI", true,  true,  false, false, true},   // kTypeFrontEndChannel
    {u"VMC", true,  false, true,  false, false},  // kTypeSameProcess
    {u"???", true,  false, true,  false, false},
};
// clang-format on
static_assert(std::size(kTypes) == kConnectionTypes + 1);

// Here and above, the last entry stands for all unknown types. This one stays empty.
constinit ZopDriver drivers[kConnectionTypes + 1] = {};

u32 entry_of(u32 type) { return std::min(type, kConnectionTypes); }

ZopCntl* connection_of(const ZopDriverBlock* block) { return zop_get_cntl(block->own_handle); }

void use_one_byte_characters(ZopCntl& connection, CodePagePurpose purpose) {
  zop_set_partner_char_size(connection, 1);
  GetCodePage(purpose, connection.format.code_page.data());
}

void create_uuid(ZopCntl& connection) {
  zop_uuid_create(&connection.uuid);
  connection.has_uuid = true;
  if (!connection.traced) return;
  UuidText text;
  zop_trace_printf(u"UUID: ox_drvstate create uuid %s\n",
                   zop_format_uuid(connection.uuid, text, &connection));
}

void trace_by_wish(ZopCntl& connection) {
  if (!connection.traced) connection.follows_wish = true;
  connection.traced = true;
}

i32 make_type_information(ZopCntl& connection) {
  if (zop_make_type_information(connection)) return 0;
  zop_report_io_error(ZOPIO_ERROR_NOMEM);
  TRACE_ERROR(u"ZOP:ox_drvstate() no memory for type info\n.");
  return ZOPIO_ERROR_NOMEM;
}

i32 carry_out(DriverEvent event, ZopCntl& connection, ZopThreadGlobals& thread) {
  // clang-format off
  switch (event) {
    case kEventTraceOn:            trace_by_wish(connection); break;
    case kEventApplicationServer:  connection.partner.is_application_server = true; break;
    case kEventDeltaOff:           connection.delta.off = true; break;
    case kEventMessageEnded:       connection.state.message_started = false; break;
    case kEventCurrentHandle:      zop_set_current(thread, connection); break;
    case kEventStatisticsOff:      zop_stx_switch(connection.handle, 1); break;
    case kEventBroken:             connection.state.broken = true; break;
    case kEventFullLengths:        connection.full_lengths = connection.delta.off = true; break;
    case kEventOneByteCharacters:  use_one_byte_characters(connection, kPagePartner); break;
    case kEventTwoByteCharacters:  zop_set_partner_char_size(connection, 2); break;
    case kEventFourByteCharacters: zop_set_partner_char_size(connection, 4); break;
    case kEventFrontEndCharacters: use_one_byte_characters(connection, kPageFrontEnd); break;
    case kEventClient:             connection.role = kRoleClient; break;
    case kEventServer:             connection.role = kRoleServer; break;
    case kEventDefaultConversion:
    case kEventDefaultConversion2: zop_use_default_conversion(connection); break;
    case kEventCreateUuid:         create_uuid(connection); break;
    case kEventTypeInformation:    return make_type_information(connection);
  }
  // clang-format on
  return 0;
}

}  // namespace

u32 zopio_register_driver(u32 driver_id, const ZopDriver& driver) {
  if (driver_id < kConnectionTypes) drivers[driver_id] = driver;
  return driver.buffer_size;
}

const ZopDriver& zop_driver(const ZopCntl& connection) {
  return drivers[entry_of(connection.driver_id)];
}

const VEM_UC* zop_type_name(u32 type) { return kTypes[entry_of(type)].name; }
bool zop_type_layout(u32 type) { return kTypes[entry_of(type)].layout_variant; }
bool zop_type_wide_area(u32 type) { return kTypes[entry_of(type)].wide_area; }
bool zop_type_names_conversations(u32 type) { return kTypes[entry_of(type)].names_conversations; }
bool zop_type_tells_own_name(u32 type) { return kTypes[entry_of(type)].tells_own_name; }
bool zop_type_is_channel(u32 type) { return kTypes[entry_of(type)].is_channel; }

i32 zop_select_driver(ZOP_HANDLE handle) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) {
    zop_report_bad_handle(handle);
    return 1;
  }
  connection->driver_id = connection->type;
  const ZopDriver& driver = zop_driver(*connection);
  if (!driver.open) {
    zop_report_io_error(ZOPIO_ERROR_ILL_TYPE);
    return 1;
  }
  return driver.buffer_size != 0 ? zop_resize_io_buffer(connection, driver.buffer_size) : 0;
}

DriverInfo zop_driver_info(ZopCntl& connection) {
  DriverInfo info = {};
  if (const auto ask = zop_driver(connection).info) ask(&connection.driver, info.data());
  return info[0] != 0 ? info : DriverInfo{};
}

DriverText zop_driver_text(const DriverInfo& info) {
  DriverText text;
  std::ranges::transform(info, text.begin(), [](char byte) { return static_cast<u8>(byte); });
  return text;
}

i32 ox_drvstate(ZopDriverBlock* block, i32 event) {
  ZopCntl* connection = connection_of(block);
  ZopThreadGlobals* thread = zop_get_globals();
  if (thread && connection) return carry_out(static_cast<DriverEvent>(event), *connection, *thread);
  thread ? zop_report_bad_handle(block->own_handle) : zop_report_io_error(ZOPIO_ERROR_NOMEM);
  return 1;
}

i32 zop_drv_resize_buffer(ZopDriverBlock* block, u32 size) {
  return zop_resize_io_buffer(connection_of(block), size);
}

i32 zop_buffer_put(ZopCntl* connection, const void* bytes, u32 length) {
  if (!connection || connection->io.room < length) return 1;
  IoBuffer& io = connection->io;
  io.cursor = std::copy_n(static_cast<const u8*>(bytes), length, io.cursor);
  io.room -= length;
  return 0;
}

i32 zop_buffer_take(ZopCntl* connection, const u8** bytes, u32 length) {
  if (!connection || connection->io.unread < length) return 1;
  IoBuffer& io = connection->io;
  *bytes = io.cursor;
  io.cursor += length;
  io.unread -= length;
  return 0;
}

i32 zop_drv_buffer_put(ZopDriverBlock* block, const void* bytes, u32 length) {
  return zop_buffer_put(connection_of(block), bytes, length);
}

i32 zop_drv_buffer_take(ZopDriverBlock* block, const u8** bytes, u32 length) {
  return zop_buffer_take(connection_of(block), bytes, length);
}

i32 zop_drv_transport_head(ZopDriverBlock* block, u8 (&head)[8]) {
  const ZopCntl* connection = connection_of(block);
  if (!connection) return 1;
  const PartnerFormat& format = connection->format;
  head[0] = format.version;
  head[1] = format.byte_order;
  head[2] = format.float_format;
  head[3] = format.character_form;
  std::ranges::transform(format.header_code_page, head + 4,
                         [](VEM_UC digit) { return static_cast<u8>(digit & 0x0F); });
  return 0;
}

i32 zop_drv_trace_on(ZopDriverBlock* block) {
  if (const ZopCntl* connection = connection_of(block)) return connection->traced.get();
  zop_report_bad_handle(block->own_handle);
  return 0;
}

i32 zop_drv_wait_timeout(ZopDriverBlock* block) {
  const ZopCntl* connection = connection_of(block);
  return connection ? connection->wait_timeout : 0;
}

i32 zop_drv_test_flag(ZopDriverBlock* block) {
  const ZopCntl* connection = connection_of(block);
  return connection && connection->driver_flag;
}
