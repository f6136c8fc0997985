#include "call/receive_reply.h"

#include <source_location>

#include "call/delta_reader.h"
#include "call/parameter_reader.h"
#include "call/partner_fault.h"
#include "call/partner_format_reader.h"
#include "call/table_deltas.h"
#include "call/value_reader.h"
#include "core/call_statistics.h"
#include "core/connection_ending.h"
#include "core/connection_lifecycle.h"
#include "core/dialogue.h"
#include "core/last_error.h"
#include "core/receive_loop.h"
#include "core/thread_block.h"
#include "core/trace_files.h"
#include "text/formatted_text.h"

namespace {

constexpr TextView kSystemFailure = u"SYSTEM_FAILURE";
constexpr TextView kCommunicationFailure = u"COMMUNICATION_FAILURE";

template <std::size_t N>
GetCode read_counted(ZopCntl& connection, VEM_UC (&text)[N], u8* text_length, u32 length) {
  u32 units;
  const GetCode result = read_text(connection, text, length, &units);
  *text_length = static_cast<u8>(units);
  return result;
}

void set_message(ZopRecvDesc& descriptor, TextView text) {
  descriptor.message_length = static_cast<u8>(set_text(descriptor.message, text));
}

// Offers the keys in turn, until one is taken.
bool offer(ZopRecvDesc& descriptor, ZopErrorCallback on_error,
           std::initializer_list<TextView> keys = {kSystemFailure, kCommunicationFailure}) {
  return std::ranges::any_of(keys, [&](TextView key) {
    descriptor.exception_length = static_cast<u8>(set_text(descriptor.exception, key));
    return on_error && on_error(&descriptor) == 0;
  });
}

void trace_texts(ZOP_HANDLE handle, const ZopRecvDesc& descriptor) {
  ZOP_TRACE(handle, u" Error text: %.*s\n", descriptor.message_length, descriptor.message);
  ZOP_TRACE(handle, u" Error ID  : %.*s\n", descriptor.message_id_length, descriptor.message_id);
}

// Null once it has been freed, be its handle another connection's by now.
ZopCntl* connection_of(ZOP_HANDLE handle, const ZopRecvDesc& descriptor) {
  return descriptor.cntl ? ConnectionRef{handle, descriptor.serial}.get() : zop_get_cntl(handle);
}

ReceiveResult closed(ZOP_HANDLE handle, const ZopRecvDesc& descriptor, ReceiveResult result,
                     u32 line = std::source_location::current().line()) {
  if (connection_of(handle, descriptor)) ox_zopclose(handle, u"oxzoprcv", line);
  return result;
}

void trace_conversion_details(const ZopCntl& connection, GetCode code) {
  const PartnerFormat& format = connection.format;
  const CodePage& from =
      format.char_size == sizeof(VEM_UC) ? format.header_code_page : format.code_page;
  if (code == ZOPGET_REPLACEMENT) {
    VEM_UC replacement[12];
    sprintfU16(replacement, u"0x%hx", connection.conversion.replacement);
    zop_trace_printf_l3(u"Replacement charachter: %.11s\n", replacement);
  } else {
    if (code != ZOPGET_CONVERSION) {
      zop_trace_printf(u"Name:          %.*s\n", zop_get_field_name_len(), zop_get_field_name());
    }
    if (code == ZOPGET_LINE_CONVERSION || code == ZOPGET_STRUCTURE_CONVERSION) {
      zop_trace_printf(u"Number:        %u\n", zop_get_field_index());
    }
    zop_trace_printf(u"From codepage: %.4s\n", from.data());
  }
  zop_trace_printf(u"To codepage:   %.4s\n\n", connection.own_code_page.data());
}

GetCode run_loop(ZOP_HANDLE handle, ReceivePhase phase, ZopRecvDesc& descriptor) {
  const bool awaits_reply = descriptor.cntl && zop_awaits_reply(*descriptor.cntl);
  const AmidMessage receiving(descriptor.cntl, &OpenCalls::receiving);
  // A connection that has failed before has said why.
  if (descriptor.cntl && descriptor.cntl->error_state == ZOPIO_OK) zop_clear_last_failure();
  if (descriptor.cntl) {
    descriptor.cntl->calls.taking_reply = awaits_reply;
    zop_note_values_read(*descriptor.cntl);
  }
  delta_set_enabled(handle, true);
  ox_zopstartread(handle);
  if (descriptor.cntl) descriptor.bytes_before = descriptor.cntl->statistics.read_bytes;
  GetCode code = ox_zopget(handle, phase, &descriptor);
  // The message has ended within a table, which must not pass for a whole one.
  if (code == ZOPGET_OK && descriptor.table) {
    code = partner_fault(handle, u"CALL_FUNCTION_TABINFO", {descriptor.lines});
  }
  if (connection_of(handle, descriptor)) {
    const bool has_come = code == ZOPGET_OK || (code >= ZOPGET_MESSAGE && code < ZOPGET_CLOSED);
    const GetCode failure = has_come ? zop_play_back_changes(handle, descriptor) : ZOPGET_OK;
    if (failure) code = failure;
    code = delta_receive_done(handle, code, awaits_reply);
    delta_set_enabled(handle, false);
  }
  return code;
}

// Most handlers only answer their code, and the program would find no last error.
void record(GetCode code, u32 line = std::source_location::current().line()) {
  const ZopThreadGlobals* thread = zop_get_globals();
  if (thread && thread->last.get_error != code) zopget_set_error(code, line);
}

// Whoever waits for the answer to a call that could not be read.
void tell_caller(ZOP_HANDLE handle, const ZopRecvDesc& descriptor) {
  const ZopCntl* connection = connection_of(handle, descriptor);
  if (!connection || connection->type == kTypePlayback || zop_has_ended(*connection) ||
      connection->calls.owed == 0 || zop_awaits_reply(*connection)) {
    return;
  }
  const KeptFailure reason;  // the caller may have gone
  if (reason.message()[0] == 0) return;
  zop_tell_partner(handle, reason.message());
  if (connection_of(handle, descriptor)) ox_zopflush(handle);
}

ReceiveResult fail(ZOP_HANDLE handle, GetCode code, ZopRecvDesc* descriptor,
                   ZopErrorCallback on_error) {
  if (code != ZOPGET_CLOSED) record(code);
  if (code == ZOPGET_NO_MEMORY && zop_get_message()[0] == 0) zop_set_message_quiet(kNoMemory);
  if (code != ZOPGET_CLOSED && code != ZOPGET_READ_ERROR) tell_caller(handle, *descriptor);
  switch (code) {
    case ZOPGET_NO_MEMORY:
      return rcv_memory(handle, descriptor, on_error);
    case ZOPGET_BAD_PARAMETER:
      return rcv_param(handle, descriptor, on_error);
    case ZOPGET_CONVERSION:
    case ZOPGET_FIELD_CONVERSION:
    case ZOPGET_LINE_CONVERSION:
    case ZOPGET_STRUCTURE_CONVERSION:
    case ZOPGET_REPLACEMENT:
      return rcv_conversion_error(handle, code, descriptor, on_error);
    case ZOPGET_LOCAL_LAYER:
      return rcv_shm_plugin(handle, descriptor, on_error);
    default:
      return rcv_default(handle, code, descriptor, on_error);
  }
}

}  // namespace

ReceiveResult ZopExtendedReceive(ZOP_HANDLE handle, ZopNamedCallback named, ZopFindCallback find,
                                 void* context, ZopErrorCallback on_error, VEM_UC* exception_buffer,
                                 ZopReceiveState* state) {
  ZopRecvDesc descriptor;
  descriptor.find = find;
  descriptor.named = named;
  descriptor.context = context;
  descriptor.exception_buffer = exception_buffer;
  descriptor.cntl = zop_get_usable_cntl(handle);
  if (descriptor.cntl) descriptor.serial = descriptor.cntl->serial;

  const GetCode code = run_loop(handle, state ? state->phase : kPhaseParameters, descriptor);
  if (state) *state = {descriptor.mark_seen, kPhaseCallHead, descriptor.parameters_begun};
  switch (code) {
    case ZOPGET_OK:
      ox_zopendread(handle);
      take_pending_format(*descriptor.cntl);
      return RCV_OK;
    case ZOPGET_CALL:
      free_received_strings(descriptor);
      return RCV_CALL;
    case ZOPGET_INTERRUPTED:
      return RCV_INTERRUPTED;
    case ZOPGET_EXCEPTION:
      return rcv_exception(handle, &descriptor, on_error);
    case ZOPGET_MESSAGE:
      return rcv_message(handle, &descriptor, on_error);
    default:
      return fail(handle, code, &descriptor, on_error);
  }
}

ReceiveResult zop_extended_receive(ZOP_HANDLE handle, ZopFindCallback find, void* context,
                                   ZopErrorCallback on_error, VEM_UC* exception_buffer,
                                   ZopReceiveState* state) {
  if (state) state->phase = kPhaseParameters;
  return ZopExtendedReceive(handle, nullptr, find, context, on_error, exception_buffer, state);
}

GetCode zop_read_error_info(ZOP_HANDLE handle, ZopRecvDesc* descriptor, u32 id, u32 length) {
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return not_referenced(handle, u"zop_read_error_info");
  ZopRecvDesc& d = *descriptor;
  switch (id) {
    case kIdException:
      return read_counted(*connection, d.exception, &d.exception_length, length);
    case kIdMessageText: {
      const GetCode result = read_counted(*connection, d.message, &d.message_length, length);
      if (result == ZOPGET_OK) zop_set_partners_message(text_within(d.message, d.message_length));
      return result;
    }
    case kIdErrorName:
    case kIdErrorName2:
      return read_counted(*connection, d.message_id, &d.message_id_length, length);
    default:
      return zopget_read(*connection, nullptr, length);
  }
}

ReceiveResult rcv_exception(ZOP_HANDLE handle, ZopRecvDesc* descriptor, ZopErrorCallback on_error) {
  if (on_error && on_error(descriptor) == 0) {
    // A registered program ends the conversation with its reply, and only the rest of that is left.
    if (const ZopCntl* connection = connection_of(handle, *descriptor)) {
      connection->state.broken ? zop_reset_output(handle) : ox_zopflush(handle);
    }
    if (connection_of(handle, *descriptor)) ox_zopendread(handle);
    zop_clear_last_error();  // the exception is what has failed, however the connection fares
    return RCV_EXCEPTION;
  }
  VEM_UC key[std::extent_v<decltype(ZopRecvDesc::exception)> + 1];
  set_text(key, TextView(descriptor->exception, descriptor->exception_length));
  if (zop_settings.exception_is_fatal) OX_RAISE(u"RAISE_EXCEPTION", key);
  ZOP_TRACE(handle, u"\nError %s> Exception not caugth. Close connection\n", u"rcv_exception");
  ZOP_TRACE(handle, u" Exception: %s\n\n", key);
  zop_set_message(u"Exception: %s", key);
  return closed(handle, *descriptor, RCV_EXCEPTION);
}

ReceiveResult rcv_message(ZOP_HANDLE handle, ZopRecvDesc* descriptor, ZopErrorCallback on_error) {
  if (!offer(*descriptor, on_error)) {
    ZOP_TRACE(handle, u"\nError %s> No exception to handle an message defined\n", u"rcv_message");
    trace_texts(handle, *descriptor);
  }
  return closed(handle, *descriptor, RCV_SYSTEM_FAILURE);
}

ReceiveResult rcv_param(ZOP_HANDLE handle, ZopRecvDesc* descriptor, ZopErrorCallback on_error) {
  if (!offer(*descriptor, on_error)) {
    ZOP_TRACE(handle, u"Error %s> No exception to handle invalid parameter found\n", u"rcv_param");
    trace_texts(handle, *descriptor);
  }
  return closed(handle, *descriptor, RCV_BAD_PARAMETER);
}

ReceiveResult rcv_memory(ZOP_HANDLE handle, ZopRecvDesc* descriptor, ZopErrorCallback on_error) {
  const ZopRecvDesc& d = *descriptor;
  if (!offer(*descriptor, on_error)) {
    ZOP_TRACE(handle, u"Error %s> No exception for memory handling defined\n", u"rcv_memory");
    ZOP_TRACE(handle, u" Eror text: %.*s\n", d.message_length, d.message);
    ZOP_TRACE(handle, u" Error ID : %.*s\n", d.message_id_length, d.message_id);
  }
  return closed(handle, d, RCV_NO_MEMORY);
}

ReceiveResult rcv_shm_plugin(ZOP_HANDLE handle, ZopRecvDesc* descriptor,
                             ZopErrorCallback on_error) {
  set_message(*descriptor, zop_last_error_key());
  if (!offer(*descriptor, on_error, {kCommunicationFailure, kSystemFailure})) {
    ZOP_TRACE(handle, u"Error %s> No exception defined. Error in LCOM layer\n", u"rcv_shm_plugin");
    trace_texts(handle, *descriptor);
  }
  return closed(handle, *descriptor, RCV_LOCAL_LAYER);
}

ReceiveResult rcv_conversion_error(ZOP_HANDLE handle, GetCode code, ZopRecvDesc* descriptor,
                                   ZopErrorCallback on_error) {
  constexpr VEM_UC kName[] = u"rcv_conversion_error";
  ZOP_TRACE(handle, u"  ERROR %s [%u] ZOPGET_ERRORCODE: %d\n", kName, handle, code);
  set_message(*descriptor, zop_get_message());
  if (!offer(*descriptor, on_error) && zop_is_trace_on(handle)) {
    zop_trace_printf(u"Error %s> No exception for handle a conversion error defined\n", kName);
    if (const ZopCntl* connection = connection_of(handle, *descriptor)) {
      trace_conversion_details(*connection, code);
    }
  }
  return closed(handle, *descriptor, RCV_CONVERSION);
}

ReceiveResult rcv_default(ZOP_HANDLE handle, GetCode code, ZopRecvDesc* descriptor,
                          ZopErrorCallback on_error) {
  constexpr VEM_UC kName[] = u"rcv_default";
  ZOP_TRACE(handle, u"  ERROR %s [%u] ZOPGET_ERRORCODE: %d\n", kName, handle, code);
  const TextView text = zop_get_message();
  const ZopThreadGlobals* thread = zop_get_globals();
  const bool has_gone =
      code == ZOPGET_CLOSED || (thread && thread->last.io_error == ZOPIO_ERROR_DEALLOCATED);
  const bool has_closed = has_gone && text.empty();
  const bool is_communication = has_closed || text.find(u"/ CPI-C ") != text.npos;
  set_message(*descriptor, text);
  if (!offer(*descriptor, on_error, {is_communication ? kCommunicationFailure : kSystemFailure})) {
    ZOP_TRACE(handle, u"Error %s> No exception for default error case defined\n", kName);
  }
  return closed(handle, *descriptor, has_closed ? RCV_CLOSED : RCV_SYSTEM_FAILURE);
}
