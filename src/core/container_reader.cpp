#include "core/container_reader.h"

#include "core/thread_block.h"
#include "core/trace_files.h"

namespace {

// Where a receive failed, as the last error tells it.
enum Step : u32 {
  kStepFreeMessage = 908,
  kStepLocalLayer = 913,
  kStepHead = 919,
  kStepLongLength = 936,
  kStepTrailer = 971,
  kStepChain = 982,
  kStepData = 1014,
  kStepInvalidId = 1053,
};

// The failures take a handle, since the block may be gone by then.
GetCode head_failure(ZOP_HANDLE handle, IoCode code) {
  if (code == ZOPIO_ERROR_MESSAGE) {
    ZOP_TRACE(handle, u"Received free message %d\n", code);
    return zopget_set_error(ZOPGET_MESSAGE, kStepFreeMessage);
  }
  if (code == ZOPIO_ERROR_LOCAL_LAYER) {
    ZOP_TRACE(handle, u"Error in LCOM layer occured %d\n", code);
    return zopget_set_error(ZOPGET_LOCAL_LAYER, kStepLocalLayer);
  }
  ZOP_TRACE(handle, u"GetHead cannot read container rc %d\n", code);
  return zopget_set_error(ZOPGET_READ_ERROR, kStepHead);
}

GetCode trailer_failure(ZOP_HANDLE handle, u32 id, IoCode code) {
  zop_error_printf(handle, u"EndCheck cannot read end container for 0x%04x rc:%d\n", id, code);
  return zopget_set_error(ZOPGET_READ_ERROR, kStepTrailer);
}

GetCode skip_failure(ZOP_HANDLE handle, u32 id) {
  zop_error_printf(handle, u"Skip cannot read data for 0x%04x rc:%d\n", id, ZOPGET_READ_ERROR);
  return container_reader::data_failure();
}

}  // namespace

GetCode container_reader::read_head_slowly(ZopThreadGlobals& thread, ZopCntl& connection,
                                           ContainerHead* head) {
  const ZOP_HANDLE handle = connection.handle;
  if (const IoCode code = zop_read(connection, &head->bytes[0], kShortHeadSize))
    return head_failure(handle, code);
  if (head->short_length() == kLongLengthMark) {
    if (const IoCode code = zop_read(connection, &head->bytes[kShortHeadSize], sizeof(u32))) {
      ZOP_TRACE(handle, u"GetHead cannot read container 0x%0x len rc %d\n", head->id(), code);
      return zopget_set_error(ZOPGET_READ_ERROR, kStepLongLength);
    }
  }
  thread.last.get_error_id = head->id();
  return ZOPGET_OK;
}

GetCode container_reader::check_trailer_slowly(ZopCntl& connection, u32 id) {
  const ZOP_HANDLE handle = connection.handle;
  ContainerHead trailer = {};
  if (const IoCode code = zop_read(connection, trailer.bytes.data(), kTrailerSize)) {
    return trailer_failure(handle, id, code);
  }
  if (trailer.id() == id) return ZOPGET_OK;
  zop_error_printf(
      handle, u"EndCheck container chain broken for container expected 0x%04x, received 0x%04x\n",
      id, trailer.id());
  return zopget_set_error(ZOPGET_CHAIN_BROKEN, kStepChain);
}

GetCode container_reader::data_failure() { return zopget_set_error(ZOPGET_READ_ERROR, kStepData); }

GetCode Skip(ZopCntl& connection, u16 id, u32 length) {
  const ZOP_HANDLE handle = connection.handle;
  if (id == 0) {
    zop_error_printf(handle, u"Skip Skiping invalid container\n");
    return zopget_set_error(ZOPGET_INVALID, kStepInvalidId);
  }
  if (zop_read(connection, nullptr, length) != ZOPIO_OK) return skip_failure(handle, id);
  return EndCheck(connection, id);
}

GetCode container_reader::refusal_of_head(ZOP_HANDLE handle, IoCode refusal) {
  if (thread_block::current != nullptr) return head_failure(handle, refusal);
  ZOP_TRACE(handle, u"TLS not referenced\n");
  return ZOPGET_NO_MEMORY;
}

GetCode GetHead(ZOP_HANDLE handle, ContainerHead* head) {
  ZopThreadGlobals* const thread = zop_get_globals();
  const auto [connection, refusal] = zop_admit(thread, handle);
  if (connection == nullptr) return container_reader::refusal_of_head(handle, refusal);
  return GetHead(*thread, *connection, head);
}

GetCode EndCheck(ZOP_HANDLE handle, u32 id) {
  const auto [connection, refusal] = zop_admit(zop_get_globals(), handle);
  return connection ? EndCheck(*connection, id) : trailer_failure(handle, id, refusal);
}

GetCode Skip(ZOP_HANDLE handle, const ContainerHead* head) {
  ZopCntl* const connection = zop_admit(zop_get_globals(), handle).connection;
  return connection ? Skip(*connection, head->id(), head->length())
                    : skip_failure(handle, head->id());
}

IoCode zop_find_ahead(ZopCntl& connection, bool (*is_wanted)(u16 id), u16* id) {
  const IoBuffer& io = connection.io;
  const auto await = [&](u64 size) {
    IoCode failure = ZOPIO_OK;
    while (failure == ZOPIO_OK && io.unread < size) failure = zop_read_ahead(connection);
    return failure;
  };
  *id = 0;
  for (u64 at = 0; at + kLongHeadSize <= io.size;) {
    if (const IoCode failure = await(at + kShortHeadSize)) return failure;
    const u16 next = get16(io.cursor + at);
    if (is_wanted(next)) {
      *id = next;
      break;
    }
    u64 size = kShortHeadSize + get16(io.cursor + at + 2);
    if (size == kShortHeadSize + kLongLengthMark) {
      if (const IoCode failure = await(at + kLongHeadSize)) return failure;
      size = kLongHeadSize + u64{get32(io.cursor + at + kShortHeadSize)};
    }
    at += size + kTrailerSize;
  }
  return ZOPIO_OK;
}

GetCode zopget_read(ZOP_HANDLE handle, void* data, u32 length) {
  return ox_zopread(handle, data, length) == ZOPIO_OK ? ZOPGET_OK
                                                      : container_reader::data_failure();
}

GetCode zopget_set_error(GetCode code, u32 step) {
  if (ZopThreadGlobals* thread = zop_get_globals()) {
    LastError& last = zop_failure_record(*thread);
    last.get_error = code;
    last.get_error_line = step;
  }
  return code;
}
