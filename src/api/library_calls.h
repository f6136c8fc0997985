// library_calls.h
// What the library's own functions, and its own calls of a partner's, have in common.
#pragma once

#include <utility>

#include "call/error_reports.h"
#include "call/served_tables.h"
#include "core/connection_table.h"
#include "core/thread_block.h"
#include "zop/client.h"
#include "zop/server.h"

// Finds no connection when the handle has none now.
inline ConnectionRef zop_connection_ref(ZOP_HANDLE handle) {
  const ZopCntl* const connection = zop_get_cntl(handle);
  return connection != nullptr ? ConnectionRef::of(*connection) : ConnectionRef{};
}

// A text to send, as long as it is.
inline ZOP_PARAMETER text_parameter(TextView name, TextView text) {
  return {name.data(), static_cast<u32>(name.size()), ZOPTYPE_CHAR,
          static_cast<u32>(text.size() * sizeof(VEM_UC)), const_cast<VEM_UC*>(text.data())};
}

// The place of a text to receive. Its last unit is left for a terminator.
template <std::size_t N>
ZOP_PARAMETER text_place(TextView name, VEM_UC (&place)[N], u32 type = ZOPTYPE_CHAR) {
  ZOP_PARAMETER parameter = text_parameter(name, {place, N - 1});
  parameter.type = type;
  return parameter;
}

// An exception leaves the connection open, and becomes the thread's last error.
inline ZOP_RC zop_call_partner(ZOP_HANDLE handle, const VEM_UC* function,
                               const ZOP_PARAMETER* importing = nullptr,
                               const ZOP_PARAMETER* exporting = nullptr,
                               ZOP_TABLE* tables = nullptr) {
  VEM_UC* exception = nullptr;
  return ZopCallReceiveU(handle, function, importing, exporting, tables, &exception);
}

// The two tables of a served call, or one. They are deleted also when no answer is given.
struct ServedTables {
  explicit ServedTables(ZOP_TABLE first, ZOP_TABLE second = {}) : entries{first, second, {}} {}
  ~ServedTables() { zop_delete_made_tables(entries); }
  ServedTables(const ServedTables&) = delete;
  ServedTables& operator=(const ServedTables&) = delete;

  // For the answer, whose array ends at the first table that has not come.
  ZOP_TABLE* received() { return entries[0].ithandle != nullptr ? entries : entries + 1; }

  ZOP_TABLE entries[3];
};

// While it lives, no value that travels on the connection stands in a trace.
class SecretCall {
 public:
  explicit SecretCall(ZOP_HANDLE handle) : ref_(zop_connection_ref(handle)) {
    if (ZopCntl* const connection = ref_.get()) {
      before_ = std::exchange(connection->secret_call, true);
    }
  }
  ~SecretCall() {
    if (ZopCntl* const connection = ref_.get()) connection->secret_call = before_;
  }
  SecretCall(const SecretCall&) = delete;
  SecretCall& operator=(const SecretCall&) = delete;

 private:
  const ConnectionRef ref_;
  bool before_ = false;
};

// ---- For exports with a record for the reason, which may be null. Both answer the code. ---------
inline ZOP_RC zop_fail_with_last_error(ZOP_RC code, ZOP_ERROR_INFO_EX* error) {
  if (error != nullptr) ZopLastErrorExU(error);
  return code;
}

// The text also becomes the thread's message.
inline ZOP_RC zop_fail_with(ZOP_RC code, ZOP_ERROR_INFO_EX* error, u32 group, const VEM_UC* text) {
  if (error != nullptr) zop_fill_error(*error, group, text);
  zop_set_message(u"%s", text);
  return code;
}
constexpr VEM_UC kNoSuchConnection[] = u"Invalid ZOP handle or connection already closed";
