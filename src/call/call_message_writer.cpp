#include "call/call_message_writer.h"

#include <utility>

#include "call/call_hooks.h"
#include "call/connect_header_writer.h"
#include "call/parameter_writer.h"
#include "call/plain_parameters.h"
#include "call/server_data.h"
#include "call/small_containers.h"
#include "call/table_deltas.h"
#include "call/table_writer.h"
#include "call/travelling_ids.h"
#include "call/type_codes.h"
#include "core/call_statistics.h"
#include "core/connection_memory.h"
#include "core/connection_options.h"
#include "core/dialogue.h"
#include "core/output_queue.h"
#include "core/thread_block.h"
#include "core/trace_files.h"
#include "tables/platform_description.h"

namespace {

constexpr TextView kObjectFunction = u"SYSTEM_INVOKE";
constexpr TextView kOwnProgram = u"(extern)";
constexpr u8 kXmlCallBit = 0x1;  // of ZopCntl::xml_options

IoCode no_connection(ZOP_HANDLE handle, const VEM_UC* function) {
  ZOP_TRACE(handle, u"ZOP Error> %s [%u] handle not refernced\n", function, handle);
  return ZOPIO_ERROR_NOHANDLE;
}

// The container that names the member of a remote object; 0 for the call of a function.
u16 member_container(u32 flags) {
  switch (flags & ~kCallWithoutAnswer) {
    case kCallMethod:
      return kIdMethodName;
    case kCallGetProperty:
      return kIdGetPropertyName;
    case kCallSetProperty:
      return kIdSetPropertyName;
    default:
      return 0;
  }
}

// ---- Heads -------------------------------------------------------------------------------------

IoCode put_call_head(const ZopCallCtx& context, ZopCntl& connection, TextView function) {
  const ZOP_HANDLE handle = context.handle;
  if (const IoCode failure = put_empty(handle, kIdCall)) return failure;
  if (context.kind == kCallQueued) {
    if (const IoCode failure = put_empty(handle, kIdQueuedCall)) return failure;
  }
  if (context.flags & kCallXml) connection.xml_options |= kXmlCallBit;
  if (const IoCode failure =
          context.flags & kCallXml
              ? put_byte(handle, kIdXmlOptions, connection.xml_options)
              : zop_put_function_name(handle, function.data(), units_in(function))) {
    return failure;
  }

  const bool asynchronous = connection.type == kTypeAsynchronous;
  if (asynchronous || (connection.xml_options & kXmlCallBit) || connection.delta.off) {
    // From here on the partner ignores deltas, and would lose the changes of a shared table.
    connection.delta.off = true;
    if (const IoCode failure = put_empty(handle, kIdDeltaOff)) return failure;
  }
  return asynchronous ? put_empty(handle, kIdAsynchronous) : ZOPIO_OK;
}

IoCode begin_body(ZopCallCtx* context) {
  if (const IoCode failure = delta_send_pending(context->handle)) return failure;
  return context->ops->begin(context);
}

IoCode put_member(const ZopCallCtx& context, TextView name, u32 id) {
  const ZOP_HANDLE handle = context.handle;
  if (const IoCode failure = put_integer(handle, kIdMemberId, id)) return failure;
  if (const IoCode failure = put_integer(handle, kIdCallFlags, context.flags)) {
    return failure;
  }
  return ox_zopput(handle, member_container(context.flags), name.data(), bytes_in(name));
}

IoCode put_uuid(const ZopCntl& connection, const VEM_UC* function) {
  if (!zop_sends_uuid(connection)) return ZOPIO_OK;
  VEM_UC text[39];
  ZOP_TRACE(connection, u"UUID:  %s send the uuid to the partner %s\n", function,
            zop_format_uuid(connection.uuid, text, &connection));
  return ox_zopput(connection.handle, kIdUuid, connection.uuid.data(), sizeof connection.uuid);
}

// ---- Parameters and tables ---------------------------------------------------------------------

IoCode put_parameter(ZopCallCtx* context, const ZOP_PARAMETER& parameter) {
  if (parameter.type == ZOPTYPE_XMLDATA) {
    return static_cast<IoCode>(zop_call_hooks.send_xml(context, &parameter));
  }
  const auto put = [&](u32 type, const ZopTypeDescription* description) {
    return ZopExportScalarField(context, nullptr, kNoParameterIndex, kNoParameterIndex,
                                context->direction, type, kNoDecimals, parameter.name,
                                parameter.nlen, parameter.addr, parameter.leng, parameter.type, 0,
                                description);
  };
  if (!zop_type_is_installed(parameter.type)) return put(parameter.type, nullptr);
  const ZopTypeDescription description = zop_describe_by_handle(parameter.type, parameter.leng);
  return put(ZOPTYPE_STRUCTURE, &description);
}

// A reply offers no new object: the caller has probably given the table that takes the lines an id
// of its own, and then must refuse another.
u32 send_mode(const ZopCallCtx& context, const ZOP_TABLE& table) {
  const bool with_deltas =
      context.direction == kDirectionCall || delta_is_shared(context.handle, table.ithandle);
  return with_deltas ? kSendWithDeltas : kSendWhole;
}

IoCode put_table(ZopCallCtx* context, const ZOP_TABLE& table) {
  const ZopTypeDescription description = zop_describe_by_handle(table.type, table.leng);
  return zop_send_tables(context, table.name, nullptr, table.nlen, kNoParameterIndex,
                         kNoParameterIndex, send_mode(*context, table),
                         zop_type_is_installed(table.type) ? &description : nullptr, table.ithandle,
                         nullptr, table.type, 0);
}

// ---- Tails -------------------------------------------------------------------------------------

IoCode put_changes_and_time(const ZopCallCtx& context) {
  if (const IoCode failure = ox_zopplog(context.handle)) return failure;
  if (context.write_time == 0) return ZOPIO_OK;
  return ox_zopput(context.handle, kIdExecutionTime, &context.write_time,
                   sizeof context.write_time);
}

IoCode end_body(ZopCallCtx* context, const ZopCntl& connection) {
  if (const IoCode failure = context->ops->end(context)) return failure;
  return connection.client_id.due_at_the_end ? zopext_ThConnect(context->handle) : ZOPIO_OK;
}

// A server only has the one that its caller has signed on with, who would take it for a new one.
IoCode put_issued_ticket(ZopCntl& connection) {
  if (connection.role == kRoleServer) return ZOPIO_OK;
  if (!connection.logon.wants_ticket || connection.logon.ticket.length == 0) return ZOPIO_OK;
  ZOP_TRACE(connection, u"Transport logon ticket (%u characters)\n",
            connection.logon.ticket.length);
  return zop_put_once(connection, kIdIssuedTicket, connection.logon.ticket);
}

// A server whose client has gone has no connection left after a failure.
IoCode end_write(ZOP_HANDLE handle, IoCode result) {
  if (result == ZOPIO_OK) ox_zopendwrite(handle);
  return result;
}

IoCode put_end_of_reply(ZopCallCtx* context) {
  if (context->is_silent()) return ZOPIO_OK;
  ZopCntl* const connection = zop_get_cntl(context->handle);
  if (!connection) return no_connection(context->handle, u"ZopBackEnd");
  if (const IoCode failure = put_changes_and_time(*context)) return failure;
  if (const IoCode failure = put_issued_ticket(*connection)) return failure;
  if (const IoCode failure = end_body(context, *connection)) return failure;
  return end_write(context->handle, ox_zopput_end(context->handle));
}

}  // namespace

IoCode ZopCallNew(ZopCallCtx* context, const ZopCallOps* ops, ZOP_HANDLE handle, CallKind kind,
                  CallDetail detail, u32 flags, const VEM_UC* name, u32 name_length,
                  const VEM_UC* member, u32 member_length, u32 member_id, u32 object_type,
                  const void* object, u32 object_size) {
  if (const IoCode failure = zop_drop_values(handle)) return failure;
  *context = {ops, kDirectionCall, handle, kind, flags, detail, ox_zopstartwrite(handle, u"Call")};
  const bool calls_object = member_container(flags) != 0;
  const TextView function = calls_object ? kObjectFunction : TextView(name, name_length);
  ox_zopqueue(handle, kind == kCallQueued ? kQueueStart : kQueueSend);
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return ZOPIO_ERROR_NOHANDLE;
  connection->calls.composing = true;
  connection->calls.thread = ThrGetCurrentId();
  zop_note_values_read(*connection);
  if (kind != kCallQueued) ++connection->calls.awaited;
  zop_stx_set_prog_func(handle, function.data(), units_in(function), kOwnProgram.data(),
                        units_in(kOwnProgram));

  delta_call_begins(handle);
  if (const IoCode failure = put_call_head(*context, *connection, function)) return failure;
  if (const IoCode failure = begin_body(context)) return failure;
  if (calls_object) {
    if (const IoCode failure =
            put_object(handle, kIdObject, object_type, object, object_size, u"this")) {
      return failure;
    }
    const TextView member_name = member ? text_within(member, member_length / sizeof(VEM_UC)) : u"";
    if (const IoCode failure = put_member(*context, member_name, member_id)) return failure;
  }
  return put_uuid(*connection, u"ZopCallNew");
}

IoCode ZopBackNew(ZopCallCtx* context, const ZopCallOps* ops, ZOP_HANDLE handle, CallKind kind,
                  CallDetail detail) {
  *context = {ops, kDirectionReply, handle, kind, 0, detail, 0};
  if (!context->is_silent()) ox_zopqueue(handle, kQueueSend);
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return no_connection(handle, u"ZopBackNew");
  if (context->is_silent()) {
    connection->incoming.silent = true;
    return ZOPIO_OK;
  }

  context->write_time = ox_zopstartwrite(handle, u"Back");
  if (connection->type == kTypeFrontEnd && connection->state.message_started) {
    if (const IoCode failure = zop_put_protocol_header(handle, nullptr)) return failure;
  }
  if (const IoCode failure = put_empty(handle, kIdReply)) return failure;
  if (const IoCode failure = begin_body(context)) return failure;
  return put_uuid(*connection, u"ZopBackNew");
}

IoCode zop_send_param_list(ZopCallCtx* context, const ZOP_PARAMETER* first,
                           const ZOP_PARAMETER* second, const ZOP_TABLE* tables) {
  if (context->is_silent()) return ZOPIO_OK;
  const AmidMessage composing(zop_get_cntl(context->handle), &OpenCalls::composing);
  for (const ZOP_PARAMETER* parameter : {first, second}) {
    for (; parameter != nullptr; ++parameter) {
      parameter = put_plain_parameters(*context, parameter);
      if (!parameter->name || !parameter->addr) break;
      if (const IoCode failure = put_parameter(context, *parameter)) return failure;
    }
  }
  if (context->direction == kDirectionReply) {
    for (const ZOP_TABLE* table = tables; table && table->name; ++table) {
      delta_check_answer(context->handle, table->ithandle, {table->name, table->nlen});
    }
  }
  for (const ZOP_TABLE* table = tables; table && table->name; ++table) {
    if (!table->ithandle) continue;
    if (const IoCode failure = put_table(context, *table)) return failure;
  }
  return ZOPIO_OK;
}

IoCode ZopCallEnd(ZopCallCtx* context) {
  const ZOP_HANDLE handle = context->handle;
  ZopCntl* connection = zop_get_cntl(handle);
  if (!connection) return no_connection(handle, u"ZopCallEnd");
  if (const IoCode failure = put_changes_and_time(*context)) return failure;
  if (const IoCode failure = end_body(context, *connection)) return failure;
  if (connection->idle_timeout_s > 0) {
    const auto seconds = static_cast<u32>(std::exchange(connection->idle_timeout_s, -1));
    if (const IoCode failure = put_numbers(handle, kIdIdleTimeout, seconds)) return failure;
  }
  connection->calls.composing = false;
  return end_write(handle, context->kind == kCallQueued ? put_empty(handle, kIdQueuedEnd)
                                                        : ox_zopput_end(handle));
}

IoCode ZopBackEnd(ZopCallCtx* context) {
  const IoCode result = put_end_of_reply(context);
  delta_note_call(context->handle);
  zop_note_answer(context->handle);
  return result;
}

IoCode zop_put_function_name(ZOP_HANDLE handle, const VEM_UC* name, u32 length) {
  const VEM_UC* const release = ox_GetSysFormat() + kInfoRelease.offset;
  const IoCode result = put_field(handle, kIdCallRelease, release, kInfoRelease.length, false);
  return result == ZOPIO_OK ? put_text(handle, kIdFunctionName, {name, length}) : result;
}
