#include "services/statistics/statistics_records.h"

#include <cstring>

#include "base/big_endian.h"
#include "core/call_statistics.h"
#include "core/trace_files.h"
#include "platform/process.h"
#include "services/statistics/statistics_library.h"
#include "text/utf8_strings_and_fields.h"
#include "zop/services.h"

namespace {

// ---- Looking for the library --------------------------------------------------------------------

constexpr double kRetryAfterMs = 1000;
constinit std::atomic<double> next_attempt_ms = 0;

// A search that fails costs more than a call, so the hooks seldom repeat it. The times that the
// connection has noted stand in for the clock.
bool has_library(const ZopCntl& connection) {
  if (zop_sta_is_loaded()) return true;
  const double lately =
      std::max(connection.statistics.start_write, connection.statistics.start_read);
  if (lately < next_attempt_ms.load(std::memory_order_relaxed)) [[likely]] {
    return false;
  }
  if (zop_sta_load() == 0) return true;
  next_attempt_ms.store(zop_stx_now_ms() + kRetryAfterMs, std::memory_order_relaxed);
  return false;
}

// ---- Records ------------------------------------------------------------------------------------

// The layouts are the statistics library's; only the places of some values are known here.
template <std::size_t kBytes>
struct Record {
  void put_text(u32 at, TextView text) {  // without a terminator
    std::memcpy(bytes + at, text.data(), text.size() * sizeof(VEM_UC));
  }
  template <class Number>
  void put_number(u32 at, Number number) {
    std::memcpy(bytes + at, &number, sizeof number);
  }
  void put_big_endian(u32 at, u64 number) { put32(bytes + at, static_cast<u32>(number)); }

  alignas(8) u8 bytes[kBytes] = {};
};

// A text of the client id. The library fills the buffer, or points elsewhere or nowhere.
template <std::size_t kBytes>
struct PassportText {
  static constexpr i32 kLongest = 32;

  bool convert() {
    if (place == nullptr) return true;
    buffer[kLongest] = 0;
    u32 written;
    return U16FromUtf8Str(text, kLongest + 1, &written, place) == 0;
  }

  char buffer[kBytes] = {};
  char* place = buffer;
  VEM_UC text[kLongest + 1] = {};
};

// What a client id holds. Only of the user is the meaning known.
struct Passport {
  bool read(const OwnedBytes& id) {
    // The library is told no length, and a partner may have sent less than a whole passport.
    u8 padded[256] = {};
    const bool is_short = id.length < sizeof padded;
    if (is_short) std::memcpy(padded, id.data, id.length);
    u8* const client_id = is_short ? padded : id.data;
    u64 unused;
    return staGetNetPassport(client_id, &a.place, &short_value, &user.place, &c.place, &unused,
                             &d.place, &e.place, &long_value) == 0 &&
           e.place != nullptr && a.convert() && user.convert() && d.convert() && e.convert();
  }

  PassportText<48> a, e;
  PassportText<40> user, d;
  PassportText<144> c;
  u16 short_value = 0;
  u32 long_value = 0;
};

[[gnu::noinline]] void write_records(const ZopCntl& connection, const OwnedBytes& id) {
  Passport passport;
  if (!passport.read(id)) return;
  const ZopCallStatistics& statistics = connection.statistics;
  const TextView own_user = text_of(connection.logon.user);
  const TextView user = own_user.empty() ? text_of(passport.user.text) : own_user;

  Record<1016> main, cert;
  Record<1032> call;
  staInitMainRec(main.bytes);
  staInitCertRec(cert.bytes);
  staInitCallRec(call.bytes);

  main.put_number(0x001, statistics.call_start[0]);
  main.put_number(0x005, statistics.call_start[1]);
  main.put_text(0x012, {statistics.start, 8});      // YYYYMMDD
  main.put_text(0x022, {statistics.start + 9, 6});  // HHMMSS
  main.put_text(0x04A, passport.e.text);
  main.put_text(0x08C, u"ZOP-Call");
  main.put_text(0x18E, user);
  main.put_big_endian(0x1CE, platform::process_number());
  main.put_big_endian(0x1D2, ThrGetCurrentId());

  cert.put_number(0x000, passport.long_value);
  cert.put_text(0x004, passport.a.text);
  cert.put_number(0x044, passport.short_value);
  cert.put_text(0x148, user);
  cert.put_text(0x188, passport.d.text);

  call.put_text(0x002, u"Middleware");
  call.put_text(0x016, u"ZOP-LIBRARY");
  call.put_text(0x056, text_of(connection.destination).substr(0, connection.destination_length));
  // The running counters have been moved into these by now. A client has read nothing yet.
  call.put_big_endian(0x15E, static_cast<u64>(statistics.sent_bytes));
  call.put_big_endian(0x162, static_cast<u64>(statistics.recv_bytes));
  call.put_number(0x166, static_cast<u16>(static_cast<u64>(statistics.calls)));

  StaRecordNode list[] = {{StaRecordNode::kMain, main.bytes, &list[1]},
                          {StaRecordNode::kCert, cert.bytes, &list[2]},
                          {StaRecordNode::kCall, call.bytes, nullptr}};
  staWrite(list);
}

}  // namespace

i32 zop_sta_set_start_time(ZOP_HANDLE handle) {
  ZopCntl* const connection = zop_get_cntl(handle);
  if (connection == nullptr) return 0;
  if (!has_library(*connection)) return statistics_library::kLongCodes.without_library;
  return staGetTime(&connection->statistics.call_start[0], &connection->statistics.call_start[1]);
}

void zop_sta_write_call_record(ZOP_HANDLE handle) {
  const ZopCntl* const connection = zop_get_cntl(handle);
  if (connection == nullptr) return;
  const ClientId& ids = connection->client_id;
  const OwnedBytes& id = ids.own.length != 0 ? ids.own : ids.bytes;
  if (id.data == nullptr || id.length == 0) return;
  if (has_library(*connection) && platform::environment("ZOP_NO_STA") == nullptr) {
    write_records(*connection, id);
  }
}

ZOP_RC ZopStaInitU(const VEM_UC* application, uint32_t statistics_on, uint32_t user_flag,
                   uint32_t /*unused*/, const VEM_UC* trace_path) {
  constexpr ZOP_HANDLE kNoConnection = 0;
  if (application == nullptr) {
    ZOP_TRACE(kNoConnection, u"ZopStaInit does not allow appName as NULL pointer");
    return ZOP_INVALID_PARAMETER;
  }
  Record<44336> record;  // its zeros end the texts
  record.put_text(0x000, u"WUX/ZOP-Layer");
  record.put_number(0x044, u32{2});
  record.put_number(0x048, u32{1});
  record.put_number(0x06C, u16{2});
  record.put_text(0x080, u"ZOP-Processing");
  record.put_text(0x224, u"Processing of remote function calls by the Zop library");
  record.put_text(0xC38, u"Middleware");
  record.put_text(0xC7A, u"Middleware");
  const i32 result = staInit(application, static_cast<u8>(statistics_on),
                             static_cast<u8>(user_flag), record.bytes, trace_path);
  if (result == 0) return ZOP_OK;
  ZOP_TRACE(kNoConnection,
            u"\nZOP Warning: staInit failed (%u)\n"
            u"    appName: %s, statOn: %u, userB: %u\n"
            u"    custTracePath: %s%s",
            result, application, statistics_on, user_flag, trace_path ? trace_path : u"NULL",
            trace_path ? u"\n\n" : u"\n");
  return ZOP_FAILURE;
}
