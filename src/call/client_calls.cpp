#include "call/client_calls.h"

#include "call/api_entry.h"
#include "call/call_message_writer.h"
#include "call/call_names.h"
#include "call/received_parameter_lookup.h"
#include "call/table_deltas.h"
#include "core/connection_buffer.h"
#include "core/connection_ending.h"
#include "core/last_error.h"
#include "core/shown_texts.h"
#include "core/thread_block.h"
#include "core/value_dump.h"

namespace {

// The functions with changing parameters also tell more reasons apart.
struct Form {
  const VEM_UC* call;
  const VEM_UC* receive;
  const VEM_UC* call_and_receive;
  bool with_changing;
};
constexpr Form kPlain = {u"ZopCall", u"ZopReceive", u"ZopCallReceive", false};
constexpr Form kEx = {u"ZopCallEx", u"ZopReceiveEx", u"ZopCallReceiveEx", true};

struct Arguments {
  const ZOP_PARAMETER* importing;
  const ZOP_PARAMETER* exporting;
  const ZOP_PARAMETER* changing;
  ZOP_TABLE* tables;
  VEM_UC** exception;
};

ZOP_RC check_arrays(const ZOP_PARAMETER* first, const ZOP_PARAMETER* second, ZOP_HANDLE handle,
                    const VEM_UC* function) {
  if (const ZOP_RC rc = zop_check_param_array(first, handle, function)) return rc;
  return zop_check_param_array(second, handle, function);
}

// ---- Sending ------------------------------------------------------------------------------------

// The server of a call that has left in part waits for the end, and for its turn to answer. Until
// then it could not serve the program's other connections.
IoCode give_turn_to_server(ZOP_HANDLE handle) {
  const ZopCntl& connection = *zop_get_cntl(handle);
  if (connection.statistics.sent_bytes <= connection.io.size) return ZOPIO_OK;
  const IoCode code = ox_zoplisten(handle);
  return code == ZOPIO_NOTHING_ARRIVED || code == ZOPIO_NOT_SUPPORTED ? ZOPIO_OK : code;
}

enum class Then { kReturn, kReceive };

ZOP_RC call(const Form& form, ZOP_HANDLE handle, const VEM_UC* function, const Arguments& with,
            Then then = Then::kReturn) {
  const ApiEntry entry(handle, form.call, kRefuseBroken, nullptr, Use::kCall);
  if (entry.refusal) return entry.answer(entry.refusal);
  if (entry.traced && form.with_changing) {
    zop_trc_call_ex(handle, function, with.importing, with.changing, with.tables);
  } else if (entry.traced) {
    zop_trc_call(handle, function, with.importing, with.tables);
  }
  if (function == nullptr || TextView(function).size() >= kCallNameUnits) {
    zop_note_refusal(u"The name of the function is missing or has more than %u characters",
                     kCallNameUnits - 1);
    return entry.answer(ZOP_INVALID_PARAMETER);
  }
  // Places for the reply are checked now too, or that reply would be left for the next call.
  if (check_arrays(with.importing, with.changing, handle, function) ||
      zop_check_param_array(with.exporting, handle, function)) {
    return entry.answer(ZOP_INVALID_PARAMETER);
  }

  IoCode code = zop_call_body(handle, function, static_cast<u32>(TextView(function).size()),
                              with.importing, with.changing, with.tables, kCallOrdinary);
  if (code == ZOPIO_OK && then == Then::kReturn) code = give_turn_to_server(handle);
  if (code == ZOPIO_OK) return entry.answer(ZOP_OK);
  zop_close_after_failure(entry.ref);
  return entry.answer(form.with_changing ? zop_map_receive_rc(code) : ZOP_FAILURE);
}

// ---- Receiving ----------------------------------------------------------------------------------

void trace_receive(const Form& form, ZOP_HANDLE handle, ReceiveResult result,
                   const Arguments& with) {
  // Otherwise the program's pointer holds anything.
  const bool has_key = result == RCV_EXCEPTION || result == RCV_SYSTEM_FAILURE;
  const VEM_UC* const no_key = nullptr;
  const VEM_UC* const* key = has_key || !with.exception ? with.exception : &no_key;
  if (form.with_changing) {
    zop_trc_receive_ex(handle, with.exporting, with.changing, with.tables, key);
  } else {
    zop_trc_receive(handle, with.exporting, with.tables, key);
  }
  if (result != RCV_OK && !has_key) return;
  const VEM_UC* const direction = result == RCV_OK          ? u"Received..."
                                  : result == RCV_EXCEPTION ? u"Received ZOP_EXCEPTION..."
                                                            : u"Received ZOP_SYS_EXCEPTION...";
  zop_trc_function(handle, form.receive, direction, with.exporting, with.changing, with.tables,
                   key);
}

ZOP_RC code_of(ReceiveResult result, const Form& form, const ApiEntry& entry) {
  // clang-format off
  switch (result) {
    case RCV_OK:             return ZOP_OK;
    case RCV_EXCEPTION:      return ZOP_EXCEPTION;
    case RCV_SYSTEM_FAILURE: return ZOP_SYS_EXCEPTION;
    case RCV_CLOSED:         return ZOP_CLOSED;
    case RCV_BAD_PARAMETER:  return ZOP_INVALID_PARAMETER;
    case RCV_CONVERSION:     return ZOP_CONVERSION;
    default:                 break;
  }
  // clang-format on
  if (result == RCV_NO_MEMORY && form.with_changing) return ZOP_MEMORY_INSUFFICIENT;
  if (entry.traced) {
    zop_trace_printf(u"Error %s> An unknown RCV_ERROR received: %u\n\n", entry.name, result);
  }
  return ZOP_FAILURE;
}

// ZOP_OK: an installed function has served it, and the reply is still to come. Behind its answer
// the function may have received or cancelled that.
ZOP_RC take_call_back(const ApiEntry& entry) {
  const ZOP_RC rc = zop_offer_call(entry.handle);
  if (rc == ZOP_NOT_FOUND) return ZOP_CALL;
  ZopCntl* const connection = entry.ref.get();
  if (rc == ZOP_OK) return connection ? zop_allow(*connection, Use::kReceiveReply) : ZOP_CLOSED;
  if (!zop_has_reason()) {
    zop_set_message(u"The function that served a call back has answered %s",
                    zop_return_code_name(rc));
  }
  // Whether the partner has been answered is not known, and its reply must not pass for that of a
  // later call.
  zop_close_after_failure(entry.ref);
  return rc == ZOP_CLOSED ? ZOP_CLOSED : ZOP_FAILURE;
}

ZOP_RC receive(const Form& form, ZOP_HANDLE handle, const Arguments& with) {
  const ApiEntry entry(handle, form.receive, kAcceptBroken, kNormalAfterReceive,
                       Use::kReceiveReply);
  if (entry.refusal) return entry.answer(entry.refusal);
  if (const ZOP_RC rc = check_arrays(with.exporting, with.changing, handle, nullptr)) {
    return entry.answer(rc);
  }
  for (;;) {
    const ReceiveResult result =
        zop_receive_body(handle, with.exporting, with.changing, with.tables, with.exception);
    if (entry.traced) trace_receive(form, handle, result, with);
    if (result == RCV_CALL) {
      if (const ZOP_RC rc = take_call_back(entry)) return entry.answer(rc);
      continue;
    }
    if (const ZopCntl* const connection = entry.ref.get()) {
      zop_note_reply(handle);
      if (result == RCV_OK && connection->front_end_mode == kFrontEndHidden) {
        zop_invisible_gui(handle);
      }
    }
    return entry.answer(code_of(result, form, entry));
  }
}

ZOP_RC call_and_receive(const Form& form, ZOP_HANDLE handle, const VEM_UC* function,
                        const Arguments& with) {
  const ApiEntry entry(handle, form.call_and_receive, kRefuseBroken, kNormalAfterReceive);
  if (entry.refusal) return entry.answer(entry.refusal);
  if (const ZOP_RC rc = call(form, handle, function, with, Then::kReceive)) return entry.answer(rc);
  return entry.answer(receive(form, handle, with));
}

// ---- The forms with one record ------------------------------------------------------------------

constexpr ZOP_EXT_PARAMETERS kNoArrays = {};

const ZOP_EXT_PARAMETERS& arrays_of(const ZOP_EXT_PARAMETERS* record) {
  return record != nullptr ? *record : kNoArrays;
}

void copy_key(VEM_UC* buffer, const VEM_UC* key) {
  if (buffer == nullptr || key == nullptr) return;
  buffer[TextView(key).copy(buffer, ZOP_KEY_UNITS - 1)] = 0;
}

}  // namespace

IoCode zop_call_body(ZOP_HANDLE handle, const VEM_UC* function, u32 function_length,
                     const ZOP_PARAMETER* first, const ZOP_PARAMETER* second,
                     const ZOP_TABLE* tables, CallKind kind) {
  zop_forget_name(handle);
  zop_clear_last_failure();
  ZopCallCtx context;
  IoCode code =
      ZopCallNew(&context, &kNoCallOps, handle, kind, kDetailPlain, 0, function, function_length);
  if (code == ZOPIO_OK) code = zop_send_param_list(&context, first, second, tables);
  return code == ZOPIO_OK ? ZopCallEnd(&context) : code;
}

ReceiveResult zop_receive_body(ZOP_HANDLE handle, const ZOP_PARAMETER* first,
                               const ZOP_PARAMETER* second, ZOP_TABLE* tables, VEM_UC** exception) {
  zop_forget_name(handle);
  delta_expect_reply(handle, tables);
  ZopFindCtx places = {.first = first, .second = second, .tables = tables};
  if (exception == nullptr) {
    return zop_extended_receive(handle, zop_find_param, &places, nullptr, nullptr, nullptr);
  }

  static constinit VEM_UC key_without_block[ZOP_KEY_UNITS];  // stays empty: no key can be taken
  ZopThreadGlobals* const thread = zop_get_globals();
  VEM_UC* const key = thread != nullptr ? thread->error_key : key_without_block;
  const ReceiveResult result =
      zop_extended_receive(handle, zop_find_param, &places, zop_clear_thread_call, key, nullptr);
  if (result == RCV_EXCEPTION || result == RCV_SYSTEM_FAILURE || result == RCV_CLOSED ||
      result == RCV_CONVERSION) {
    *exception = key;
  }
  return result;
}

void zop_set_gui_mode(ZOP_HANDLE handle, u32 mode, u32 otherwise) {
  if (ZopCntl* const connection = zop_get_cntl(handle)) {
    connection->front_end_mode = mode == kFrontEndShown ? mode : otherwise;
  }
}

u32 zop_get_gui_mode(ZOP_HANDLE handle) {
  const ZopCntl* const connection = zop_get_cntl(handle);
  return connection != nullptr ? connection->front_end_mode : kNoFrontEnd;
}

ZOP_RC zop_invisible_gui(ZOP_HANDLE handle) {
  zop_set_gui_mode(handle, kNoFrontEnd, kNoFrontEnd);  // or this call's reply would ask again
  const ZOP_RC rc =
      ZopCallReceiveU(handle, u"SYSTEM_INVISIBLE_GUI", nullptr, nullptr, nullptr, nullptr);
  zop_set_gui_mode(handle, kFrontEndHidden, kFrontEndHidden);
  return rc;
}

ZOP_RC ZopCallU(ZOP_HANDLE connection, const VEM_UC* function, const ZOP_PARAMETER* importing,
                ZOP_TABLE* tables) {
  return call(kPlain, connection, function, {.importing = importing, .tables = tables});
}

ZOP_RC ZopCallExU(ZOP_HANDLE connection, const VEM_UC* function, const ZOP_PARAMETER* importing,
                  const ZOP_PARAMETER* changing, ZOP_TABLE* tables) {
  return call(kEx, connection, function, {importing, nullptr, changing, tables});
}

ZOP_RC ZopReceiveU(ZOP_HANDLE connection, const ZOP_PARAMETER* exporting, ZOP_TABLE* tables,
                   VEM_UC** exception) {
  return receive(kPlain, connection, {nullptr, exporting, nullptr, tables, exception});
}

ZOP_RC ZopReceiveExU(ZOP_HANDLE connection, const ZOP_PARAMETER* exporting,
                     const ZOP_PARAMETER* changing, ZOP_TABLE* tables, VEM_UC** exception) {
  return receive(kEx, connection, {nullptr, exporting, changing, tables, exception});
}

ZOP_RC ZopCallReceiveU(ZOP_HANDLE connection, const VEM_UC* function,
                       const ZOP_PARAMETER* importing, const ZOP_PARAMETER* exporting,
                       ZOP_TABLE* tables, VEM_UC** exception) {
  return call_and_receive(kPlain, connection, function,
                          {importing, exporting, nullptr, tables, exception});
}

ZOP_RC ZopCallReceiveExU(ZOP_HANDLE connection, const VEM_UC* function,
                         const ZOP_PARAMETER* importing, const ZOP_PARAMETER* exporting,
                         const ZOP_PARAMETER* changing, ZOP_TABLE* tables, VEM_UC** exception) {
  return call_and_receive(kEx, connection, function,
                          {importing, exporting, changing, tables, exception});
}

ZOP_RC ZopCallExtU(ZOP_HANDLE connection, const ZOP_EXT_PARAMETERS* parameters,
                   const VEM_UC* function) {
  ZOP_TRACE(connection, u"\n>>> ZopCallExt ...\n");
  const ZOP_EXT_PARAMETERS& arrays = arrays_of(parameters);
  return ZopCallU(connection, function, arrays.send, arrays.tables);
}

ZOP_RC ZopReceiveExtU(ZOP_HANDLE connection, const ZOP_EXT_PARAMETERS* parameters,
                      VEM_UC exception[ZOP_KEY_UNITS]) {
  ZOP_TRACE(connection, u"\n>>> ZopReceiveExt ...\n");
  const ZOP_EXT_PARAMETERS& arrays = arrays_of(parameters);
  VEM_UC* key = nullptr;
  const ZOP_RC rc = ZopReceiveU(connection, arrays.receive, arrays.tables, &key);
  copy_key(exception, key);
  return rc;
}

ZOP_RC ZopCallReceiveExtU(ZOP_HANDLE connection, const ZOP_EXT_PARAMETERS* parameters,
                          const VEM_UC* function, VEM_UC exception[ZOP_KEY_UNITS]) {
  ZOP_TRACE(connection, u"\n>>> ZopCallReceiveExt ...\n");
  const ZOP_EXT_PARAMETERS& arrays = arrays_of(parameters);
  VEM_UC* key = nullptr;
  const ZOP_RC rc =
      ZopCallReceiveU(connection, function, arrays.send, arrays.receive, arrays.tables, &key);
  copy_key(exception, key);
  return rc;
}
