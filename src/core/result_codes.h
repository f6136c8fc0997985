// result_codes.h
// The families of results below the interface. They use the same small numbers with other meanings,
// so each is a type of its own. The interface's own codes (ZOP_RC) stand in zop/types.h.
#pragma once

#include "platform/types.h"

// Of everything that opens, writes, reads or ends a connection.
enum IoCode : u32 {
  ZOPIO_OK = 0,
  ZOPIO_ERROR_TOOLONG = 1,
  ZOPIO_ERROR_NOMEM = 2,
  ZOPIO_ERROR_INTERNAL = 3,
  ZOPIO_ERROR_NOHANDLE = 4,  // unknown, free or another thread's
  ZOPIO_ERROR_SYSERROR = 5,  // a driver failed
  ZOPIO_ERROR_ALREADY_WAITING = 6,
  ZOPIO_ERROR_NO_DATA = 8,
  ZOPIO_ERROR_ILL_TYPE = 9,
  ZOPIO_ERROR_DEALLOCATED = 10,  // closed, by either side
  ZOPIO_WAITING = 11,            // no error: a wait has begun
  ZOPIO_ABORTED = 12,            // no error: an abort has been carried out
  ZOPIO_ERROR_NO_BUFFER = 15,
  ZOPIO_NOTHING_ARRIVED = 17,  // this and the next two are answered, but never recorded
  ZOPIO_NOT_SUPPORTED = 18,
  ZOPIO_REPLY_ARRIVED = 19,
  ZOPIO_ERROR_VEMTEMU_ILLEGAL = 20,
  ZOPIO_ERROR_VERSION_MISMATCH = 21,
  ZOPIO_ERROR_LOAD_BALANCING = 22,
  ZOPIO_ERROR_CANCELLED = 23,  // ended on request
  ZOPIO_ERROR_BUSY = 24,
  ZOPIO_ERROR_CONVERSION = 25,
  ZOPIO_ERROR_REPLACEMENT = 26,  // the partner's code page lacks the replacement character
  ZOPIO_ERROR_MESSAGE = 27,      // the partner sent a text instead of data
  ZOPIO_ERROR_LOCAL_LAYER = 28,
};

// Of the receive loop and of the handlers of single containers.
enum GetCode : u32 {
  ZOPGET_OK = 0,
  ZOPGET_FAILED = 1,
  ZOPGET_INVALID = 2,  // no stream of containers, or content that cannot be
  ZOPGET_READ_ERROR = 3,
  ZOPGET_CHAIN_BROKEN = 4,  // a trailer that is not its container's id
  ZOPGET_UNEXPECTED_LENGTH = 5,
  ZOPGET_WRONG_PHASE = 6,
  ZOPGET_MESSAGE = 7,  // from here to ZOPGET_CLOSED: what the partner said, and no fault of it
  ZOPGET_EXCEPTION = 8,
  ZOPGET_CALL = 9,
  ZOPGET_INTERRUPTED = 10,
  ZOPGET_CLOSED = 11,
  ZOPGET_NO_MEMORY = 12,
  ZOPGET_BAD_PARAMETER = 13,
  ZOPGET_CONVERSION = 14,
  ZOPGET_FIELD_CONVERSION = 15,
  ZOPGET_LINE_CONVERSION = 16,
  ZOPGET_STRUCTURE_CONVERSION = 17,
  ZOPGET_REPLACEMENT = 18,
  ZOPGET_INVALID_PROTOCOL = 19,
  ZOPGET_NO_HANDLE = 20,
  ZOPGET_LOCAL_LAYER = 21,
};

// Of a conversion of text between two code pages.
enum ConversionCode : u32 {
  CNVSTR_OK = 0,
  CNVSTR_NOTCONV = 1,
  CNVSTR_OVERFLOW = 2,  // what has been converted is good
  CNVSTR_BROKEN = 3,
  CNVSTR_ABORT = 4,
  CNVSTR_CALLERROR = 5,
  CNVSTR_BAD_SUBSTITUTE = 6,
};
