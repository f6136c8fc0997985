// test_fuzzed_calls.h
// For the two fuzzers of calls: a client and a server that use all that can be received, and a
// partner that says whatever the input holds. The input's first byte holds FuzzSwitch bits, the
// second the size of the pieces, and the rest the partner's messages.
#pragma once

#include "call/call_hooks.h"
#include "call/call_start.h"
#include "call/front_end_fields.h"
#include "call/served_tables.h"
#include "call/test_call_values.h"
#include "core/settings.h"
#include "core/test_drivers.h"
#include "core/text_conversion.h"
#include "platform/process.h"
#include "platform/test_folder.h"
#include "tables/runtime_error.h"

enum FuzzSwitch : u8 {
  kFuzzNarrow = 0x01,        // a client opens for one byte a character
  kFuzzLogonHandler = 0x02,  // a server has one
  kFuzzFrontEnd = 0x04,      // the partner's descriptions of types are kept
  kFuzzStrictTexts = 0x08,   // what cannot be converted is not replaced
  kFuzzTraced = 0xF0,        // all of these bits: tracing is slow
};

inline void require(bool condition) {
  if (!condition) std::abort();
}

// Each place is a block of the heap of its own, so that a sanitizer sees any byte beyond it.
class FuzzedPlaces {
 public:
  explicit FuzzedPlaces(u32 first_mode = 0) {
    static const ZOP_TYPEHANDLE flight = Flight::type();
    static const ZOP_TYPE_ELEMENT kTrip[] = {
        {u"LEGS", ZOPTYPE_INT2, 2}, {u"OUT", flight, sizeof(Flight)}, {u"AT", ZOPTYPE_TIME, 12}};
    static const ZOP_TYPEHANDLE trip = install_structure(kTrip);
    const struct {
      TextView name;
      u32 type, length;
    } kValues[] = {{u"STRING", ZOPTYPE_STRING, sizeof(char*)},
                   {u"XSTRING", ZOPTYPE_XSTRING, sizeof(ZOP_XSTRING)},
                   {u"BLOB", ZOPTYPE_BLOB, sizeof(ZOP_BLOB)},
                   {u"CHAR", ZOPTYPE_CHAR, 10},
                   {u"DATE", ZOPTYPE_DATE, 16},
                   {u"BCD", ZOPTYPE_BCD, 3},
                   {u"TIME", ZOPTYPE_TIME, 12},
                   {u"BYTE", ZOPTYPE_BYTE, 5},
                   {u"NUM", ZOPTYPE_NUM, 6},
                   {u"FLOAT", ZOPTYPE_FLOAT, 8},
                   {u"INT", ZOPTYPE_INT, 4},
                   {u"INT2", ZOPTYPE_INT2, 2},
                   {u"INT1", ZOPTYPE_INT1, 1},
                   {u"WIDE", ZOPTYPE_WIDE_2, 8},
                   {u"WSTRING", ZOPTYPE_WSTRING, 8},
                   {u"FLIGHT", flight, sizeof(Flight)},
                   {u"TRIP", trip, sizeof(Flight) + 24},
                   {u"DESCRIBED", ZOPTYPE_STRUCTURE, 12}},
      kTables[] = {{u"FLIGHTS", flight, sizeof(Flight)},
                   {u"NUMBERS", ZOPTYPE_INT, 4},
                   {u"TEXTS", ZOPTYPE_CHAR, 40}};
    space_ = ZopAllocParamSpaceU(0, std::size(kValues), std::size(kTables));
    for (u32 i = 0; const auto& [name, type, length] : kValues) {
      ZopDefineImportParamU(space_, i++, name.data(), static_cast<u32>(name.size()), type, length);
    }
    for (u32 i = 0; const auto& [name, type, length] : kTables) {
      ZopAddTableU(space_, i, name.data(), static_cast<u32>(name.size()), type, length, nullptr);
      tables()[i].itmode = (first_mode + i) % 3;
      ++i;
    }
    blob() = ZOP_BLOB_INIT;
  }
  ~FuzzedPlaces() {
    drop_string();
    ZopResizeXStringU(static_cast<ZOP_XSTRING*>(values()[1].addr), 0);
    ZopResizeBlobU(&blob(), 0);
    for (ZOP_TABLE& entry : table_entries()) {
      if (entry.newitab == kMadeToKeep) {
        kept.emplace_back(entry.ithandle);
      } else if (brought_) {
        ItDeleteU(entry.ithandle);
      }
    }
    ZopFreeParamSpaceU(space_);
  }
  FuzzedPlaces(const FuzzedPlaces&) = delete;
  FuzzedPlaces& operator=(const FuzzedPlaces&) = delete;

  ZOP_PARAMETER* values() const { return space_->import_params; }
  ZOP_TABLE* tables() const { return space_->table_params; }
  void drop_string() { ZopFreeStringU(std::exchange(*static_cast<char**>(values()[0].addr), {})); }

  // As a client does: one table long enough to be compressed, and two short ones.
  void bring_tables() {
    brought_ = true;
    for (u32 lines = 12; ZOP_TABLE & entry : table_entries()) {
      entry.ithandle = ItCreateU(entry.name, entry.leng, 0, 0);
      for (u32 n = 0; n < lines; ++n) *static_cast<u8*>(ItAppLineU(entry.ithandle)) = 'a' + n;
      lines = 3;
    }
  }

  void change_tables(u32 round) const {
    for (const ZOP_TABLE& entry : table_entries()) {
      if (void* line = ItGupLineU(entry.ithandle, 1)) *static_cast<u8*>(line) = 'A' + round;
      if (round % 2 == 0) ItInsLineU(entry.ithandle, 2);
      if (round % 3 == 2) ItDelLineU(entry.ithandle, 3);
      if (round % 4 == 3 && ItFreeU(entry.ithandle) == 0) ItAppLineU(entry.ithandle);
    }
  }

  // For ZopDynamicGetDataU: values one by one, and the arrays from the first table on.
  static i32 place_of(void* user, const VEM_UC* name, u32 units, ZOP_PARAMETER** value,
                      ZOP_TABLE** table) {
    const auto& places = *static_cast<FuzzedPlaces*>(user);
    const OwnedTable fields(ItCreateU(u"FIELDS", sizeof(FrontEndField), 0, 0));
    u32 lengths[3];
    ZOP_TYPEHANDLE type;
    if (places.front_end != 0) ZopGetMetaDaten4GUIU(places.front_end, fields.get(), lengths, &type);
    for (*value = places.values(); (*value)->name != nullptr; ++*value) {
      if ((*value)->name == TextView(name, units)) return ZOP_TAKE_PARAMETER;
    }
    *value = places.values();
    *table = places.tables();
    return (*table)->name == TextView(name, units) ? ZOP_TAKE_ARRAYS : ZOP_TAKE_NOTHING;
  }

  ZOP_HANDLE front_end = 0;
  static inline std::vector<OwnedTable> kept;  // until the connection ends

 private:
  std::span<ZOP_TABLE> table_entries() const { return {tables(), space_->tables}; }
  ZOP_BLOB& blob() const { return *static_cast<ZOP_BLOB*>(values()[2].addr); }

  ZOP_PARAM_SPACE* space_;
  bool brought_ = false;
};

// Serves one call; its name says how.
inline ZOP_RC serve_fuzzed_call(ZOP_HANDLE handle) {
  VEM_UC buffer[40];
  if (const ZOP_RC rc = ZopGetLongNameU(handle, buffer, std::size(buffer))) return rc;
  const TextView name = buffer;
  if (name == u"UNREAD") return ZopRaiseU(handle, u"UNREAD");

  FuzzedPlaces places(static_cast<u32>(name.size()) + 1);
  if (zop_get_cntl(handle)->type_information.data != nullptr) places.front_end = handle;
  const ZOP_RC rc = name == u"DYNAMIC" ? ZopDynamicGetDataU(handle, FuzzedPlaces::place_of, &places)
                                       : ZopGetDataU(handle, places.values(), places.tables());
  if (rc != ZOP_OK) return rc;
  places.change_tables(static_cast<u32>(name.size()));
  if (name == u"RAISE") return ZopRaiseErrorMessageU(handle, u"KEY", places.tables(), u"a text");
  if (name == u"BACK") {
    VEM_UC* key;
    ZopCallReceiveU(handle, u"ECHO", places.values(), nullptr, nullptr, &key);
  }
  return ZopSendDataU(handle, places.values(), places.tables());
}

// Calls with the same tables for as long as the partner answers, or up to the last name.
inline void make_fuzzed_calls(ZOP_HANDLE handle, std::span<const VEM_UC* const> names) {
  FuzzedPlaces places;
  places.bring_tables();
  for (u32 round = 0; const VEM_UC* name : names) {
    VEM_UC* key = nullptr;
    ZOP_RC rc = ZopCallU(handle, name, places.values(), places.tables());
    while (rc == ZOP_OK) {
      places.drop_string();
      rc = ZopReceiveExU(handle, places.values(), nullptr, places.tables(), &key);
      if (rc != ZOP_CALL) break;
      rc = serve_fuzzed_call(handle);
    }
    require(key == nullptr || TextView(key).size() < ZOP_KEY_UNITS);
    if (rc != ZOP_OK && rc != ZOP_EXCEPTION) return;
    places.change_tables(++round);
  }
}

class FuzzedPartner {
 public:
  FuzzedPartner(const u8* bytes, std::size_t size) : switches_(size > 0 ? bytes[0] : 0) {
    [[maybe_unused]] static const bool started = (start_library(), true);
    if (size < 2) return;
    // A side that answers drops the rest of its piece, so each message begins a new one.
    static constexpr u8 kEndMarker[] = {0xFF, 0xFF, 0, 0, 0xFF, 0xFF};
    const std::size_t piece_size = bytes[1] == 0 ? SIZE_MAX : bytes[1];
    for (std::span rest(bytes + 2, size - 2); !rest.empty();) {
      const auto end = std::ranges::search(rest, kEndMarker).end();
      transport_.serve({rest.begin(), end}, piece_size);
      rest = {end, rest.end()};
    }
  }
  // Whatever has happened, the failure can be told and the library's memory is whole.
  ~FuzzedPartner() {
    ZOP_ERROR_INFO_EX error;
    ZopLastErrorExU(&error);
    FuzzedPlaces::kept.clear();
    require(ZopHealthCheckU(nullptr) == 0);
  }

  ZOP_HANDLE open() {
    return set_up(transport_.open(is_on(kFuzzNarrow) ? ZopOpenInfo::blank() : unicode_open_info()));
  }
  ZOP_HANDLE accept() { return set_up(transport_.accept()); }

 private:
  static void start_library() {
    static const TestFolder folder;
    platform::set_environment("ZOP_TRACE_DIR", folder.path.c_str());
    platform::set_environment("ZOP_MAX_TRACE", "1000000");
    zop_settings.initialized = true;
    zop_settings.trace_dump_level = 1;
    ox_cnvrscp_init();
    zop_install_calls();
    zop_call_hooks.find_object = [](ZOP_HANDLE, const Uuid&, u32, void**, u32*) { return 1u; };
    ox_zenukSetHandler(
        [](const VEM_UC*, const VEM_UC* id, u32, const VEM_UC*, const VEM_UC* const*, u32) {
          for (; *id != 0; ++id) std::fputc(*id, stderr);
          std::abort();
        });
  }

  bool is_on(FuzzSwitch bits) const { return (switches_ & bits) == bits; }

  ZOP_HANDLE set_up(ZOP_HANDLE handle) const {
    ZopCntl& connection = *zop_get_cntl(handle);
    connection.traced = is_on(kFuzzTraced);
    connection.delta.trace_level = is_on(kFuzzTraced) ? 3 : 0;
    connection.conversion.ignore_errors = !is_on(kFuzzStrictTexts);
    if (is_on(kFuzzFrontEnd)) ox_drvstate(&connection.driver, kEventTypeInformation);
    if (is_on(kFuzzLogonHandler)) {
      connection.logon_handler = [](ZOP_HANDLE, const ZOP_AUTHORITY* call, VEM_UC*) {
        return i32{TextView(call->user) == u"EVE"};
      };
    }
    return handle;
  }

  const u8 switches_;
  ScriptedTransport transport_{4000};
};
