#include "tables/stream_files.h"

#include <new>

#include "tables/attempt.h"
#include "tables/table_streams.h"
#include "zop/tables.h"

struct VEMIsHandle {
  bool open;
  ItsStream stream;
  ITAB_H table;
};

namespace {

constexpr u32 kLineWidth = 1024;

i32 code_of(i32 result, i32 failure) {
  return result == ITS_OK ? VEMIS_OK : result == ITS_END ? VEMIS_END : failure;
}

}  // namespace

i32 VEMIsCreate(VEMIsHandle** stream) {
  if (!stream) return VEMIS_BAD_ARGUMENT;
  StreamFile file(new (std::nothrow) VEMIsHandle{});
  const i32 code = file ? VEMIsReopen(file.get()) : VEMIS_NO_MEMORY;
  *stream = code == VEMIS_OK ? file.release() : nullptr;
  return code;
}

i32 VEMIsWrite(VEMIsHandle* stream, const void* bytes, u32 count) {
  if (count == 0) return VEMIS_OK;
  if (!stream || !bytes) return VEMIS_BAD_ARGUMENT;
  i32 result = ITS_ERROR;
  const bool grown =
      tables::attempt_keeping_lines([&] { result = ItsWrite(&stream->stream, bytes, count); });
  return grown && result == ITS_OK ? VEMIS_OK : VEMIS_WRITE_ERROR;
}

i32 VEMIsRead(VEMIsHandle* stream, void* buffer, u32 count, u32* bytes_read) {
  if (!stream) return VEMIS_BAD_ARGUMENT;
  if (count == 0) return VEMIS_OK;
  if (!buffer || !bytes_read) return VEMIS_BAD_ARGUMENT;
  return code_of(ItsRead(&stream->stream, buffer, count, bytes_read), VEMIS_READ_ERROR);
}

i32 VEMIsSeek(VEMIsHandle* stream, i32 origin, i32 offset, u32* position) {
  if (!stream || !position || origin < VEMIS_FROM_START || origin > VEMIS_FROM_END ||
      (origin == VEMIS_FROM_END && offset > 0)) {
    return VEMIS_BAD_ARGUMENT;
  }
  const i32 result = ItsSeek(&stream->stream, static_cast<u32>(origin), offset);
  if (result == ITS_OK) *position = ItsTell(&stream->stream);
  return code_of(result, VEMIS_FAILED);
}

i32 VEMIsTell(VEMIsHandle* stream, u32* position) {
  if (!stream || !position) return VEMIS_BAD_ARGUMENT;
  *position = ItsTell(&stream->stream);
  return VEMIS_OK;
}

void VEMIsClear(VEMIsHandle* stream) {
  if (!stream) return;
  if (stream->open) ItsClose(&stream->stream);
  if (stream->table) ItDeleteU(stream->table);
  *stream = {};
}

void VEMIsFree(VEMIsHandle* stream) { delete stream; }

i32 VEMIsReopen(VEMIsHandle* stream) {
  if (!stream) return VEMIS_BAD_ARGUMENT;
  if (stream->open) return VEMIS_OK;
  if (!stream->table) stream->table = ItCreateU(u"ITAB_IS", kLineWidth, 0, 0);
  if (!stream->table) return VEMIS_NO_MEMORY;
  stream->open = ItsOpen(stream->table, kItsRead | kItsWrite, &stream->stream, nullptr) == ITS_OK;
  return stream->open ? VEMIS_OK : VEMIS_FAILED;
}

bool VEMIsIsOpen(const VEMIsHandle* stream) { return stream && stream->open; }

int32_t VEMIsCreateU(uint32_t, uint32_t, VEMIsHandle** stream) { return VEMIsCreate(stream); }

int32_t VEMIsWriteU(VEMIsHandle* stream, const void* bytes, uint32_t count) {
  return stream ? VEMIsWrite(stream, bytes, count) : VEMIS_NO_HANDLE;
}

int32_t VEMIsReadU(VEMIsHandle* stream, void* buffer, uint32_t count, uint32_t* bytes_read) {
  return stream ? VEMIsRead(stream, buffer, count, bytes_read) : VEMIS_NO_HANDLE;
}

int32_t VEMIsSeekU(VEMIsHandle* stream, int32_t origin, int32_t offset, uint32_t* position) {
  return stream ? VEMIsSeek(stream, origin, offset, position) : VEMIS_NO_HANDLE;
}

int32_t VEMIsTellU(VEMIsHandle* stream, uint32_t* position) { return VEMIsTell(stream, position); }

void VEMIsCloseU(VEMIsHandle* stream) {
  VEMIsClear(stream);
  VEMIsFree(stream);
}
