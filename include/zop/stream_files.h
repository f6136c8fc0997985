/* stream_files.h
 * A stream file is a file in memory: bytes that are written and read at one cursor. It has nothing
 * to do with a connection, and belongs to one thread at a time.
 *
 *     VEMIsHandle *stream;
 *     VEMIsCreateU(0, 0, &stream);
 *     VEMIsWriteU(stream, "hello", 5);
 *     VEMIsSeekU(stream, VEMIS_FROM_START, 0, &position);
 *     VEMIsReadU(stream, buffer, sizeof buffer, &bytes_read);
 *     VEMIsCloseU(stream);
 */
#ifndef ZOP_STREAM_FILES_H
#define ZOP_STREAM_FILES_H

#include "zop/types.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct VEMIsHandle VEMIsHandle;

/* What the functions answer. A wrong handle or argument changes nothing. */
enum {
  VEMIS_OK = 0,
  VEMIS_END = 1,
  VEMIS_FAILED = 2,
  VEMIS_NO_HANDLE = 3, /* the stream is NULL */
  VEMIS_NO_MEMORY = 5,
  VEMIS_BAD_ARGUMENT = 6, /* another pointer is NULL, or a number out of range */
  VEMIS_WRITE_ERROR = 7,
  VEMIS_READ_ERROR = 8
};

/* Makes an empty stream.
 * Takes       two numbers that mean nothing, and the place for the stream.
 * Answers     VEMIS_OK; VEMIS_NO_MEMORY or VEMIS_FAILED, and the stream is NULL.
 * Frees       the caller, with VEMIsCloseU. */
ZOP_API int32_t VEMIsCreateU(uint32_t unused1, uint32_t unused2, VEMIsHandle** stream);

/* Writes at the cursor, over what is there and on beyond the end.
 * Answers     VEMIS_OK, or VEMIS_WRITE_ERROR when the stream cannot grow. */
ZOP_API int32_t VEMIsWriteU(VEMIsHandle* stream, const void* bytes, uint32_t byte_count);

/* Reads from the cursor. VEMIS_END comes together with the last bytes, so look at *bytes_read.
 * Answers     VEMIS_OK with all bytes; VEMIS_END with fewer, and from then on with none until the
 *             next seek. A count of 0 leaves *bytes_read as it is. */
ZOP_API int32_t VEMIsReadU(VEMIsHandle* stream, void* buffer, uint32_t byte_count,
                           uint32_t* bytes_read);

/* Moves the cursor within what has been written.
 * Takes       a VEMIS_FROM_, the distance from there in bytes, and a place for the new position.
 * Answers     VEMIS_OK, or VEMIS_END for a target outside the stream. A distance above 0 from the
 *             end is VEMIS_BAD_ARGUMENT. */
enum { VEMIS_FROM_START, VEMIS_FROM_CURSOR, VEMIS_FROM_END };
ZOP_API int32_t VEMIsSeekU(VEMIsHandle* stream, int32_t origin, int32_t offset_bytes,
                           uint32_t* position);

/* Tells the number of bytes in front of the cursor.
 * Answers     VEMIS_OK; VEMIS_BAD_ARGUMENT also when the stream is NULL. */
ZOP_API int32_t VEMIsTellU(VEMIsHandle* stream, uint32_t* position);

/* Frees a stream with its content. NULL is ignored. */
ZOP_API void VEMIsCloseU(VEMIsHandle* stream);

#ifdef __cplusplus
}
#endif

#endif
